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
    MgErr Initialize();  // for the UI thread
    void Close();        // from now on nobody gets a program; the rest follows on the UI thread
    void End();          // when the engine ends: waits for calls, then disposes of the programs. For the UI thread

    MgErr Reserve(uint32_t entry, QXCallRecord* record);
    MgErr Release(uint32_t entry, const QXCallRecord& record);
    MgErr Call(uint32_t entry, const QXCallRecord& record);
    const std::string& ErrorText() const { return m_errorText; }
    uint64_t Context();  // the application context of its programs; 0 when that could not be opened
    struct Parameters;  // the tables of a reserved caller, which call records point to

private:
    struct Programs;
    class Use;
    MgErr OpenEntry(const std::string& name, const std::string& library);
    Parameters& ParametersOf(ProxyCaller* caller, uint32_t entry);

    std::vector<std::string> m_names;  // the names of the entries, and the library's path
    bool m_servesUI = true;  // whether calls on the UI thread serve the user interface
    std::string m_errorText;
    std::shared_ptr<Programs> m_programs;
    std::atomic<uint32_t> m_uses{0};  // threads that are inside; with kClosed when no more may enter
    std::mutex m_mutex;  // guards m_parameters
    std::map<ProxyCaller*, std::unique_ptr<Parameters>> m_parameters;
};

// Call it when the main loop has ended: clients that hosts still hold become invalid. For the UI thread.
void EndClients();

// Waits until the client is ready. Null for a client of another kind, with error kErrUnspecified.
std::shared_ptr<LibraryClient> FindLibraryClient(QXClientRef client, MgErr* err);
