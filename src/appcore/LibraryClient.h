// The programs of a shared library that was built from VIs, for as long as the library is in use.
#pragma once
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "qxrt/BuiltLibraries.h"

class ProxyCaller;
class VIEntryPoint;

class LibraryClient {
public:
    explicit LibraryClient(const QXLibraryArguments* arguments);
    ~LibraryClient();
    LibraryClient(const LibraryClient&) = delete;
    LibraryClient& operator=(const LibraryClient&) = delete;
    MgErr Initialize();  // on the UI thread
    void Close();        // nobody gets a program any more; the rest follows on the UI thread
    void End();          // with the engine: its programs go when nobody calls them any more. On the UI thread

    MgErr Reserve(uint32_t entry, QXCallRecord* record);
    MgErr Release(uint32_t entry, const QXCallRecord& record);
    MgErr Call(uint32_t entry, const QXCallRecord& record);
    const std::string& ErrorText() const { return m_errorText; }
    uint64_t Context();  // of its programs; 0 when it could not be opened
    struct Parameters;  // of a reserved caller: what a record is made of

private:
    struct Programs;
    class Use;
    MgErr OpenEntry(const std::string& name, const std::string& library);
    Parameters& ParametersOf(ProxyCaller* caller, uint32_t entry);

    std::vector<std::string> m_names;  // of the entries, and the library's path
    bool m_servesUI = true;  // by calls on the thread of the user interface
    std::string m_errorText;
    std::shared_ptr<Programs> m_programs;
    std::atomic<uint32_t> m_uses{0};  // by threads that are inside; and kClosed when nobody may come
    std::mutex m_mutex;  // guards the next
    std::map<ProxyCaller*, std::unique_ptr<Parameters>> m_parameters;
};

// The main loop has ended: clients that hosts still hold are none any more. On the UI thread.
void EndClients();

// Waits until it is ready; null for a client of another kind, which is 1018.
std::shared_ptr<LibraryClient> FindLibraryClient(QXClientRef client, MgErr* err);
