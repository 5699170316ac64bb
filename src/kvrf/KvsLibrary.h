// The library that does all work on measurement files. It belongs to their maker, is loaded by the first node that
// needs it and unloaded when no file is open. Each of its functions is called through an object of the same name:
//
//     KvsFileBufFlush(0, file);  // throws the status when it is not 0
#pragma once
#include <string>

#include "kvrf/KvsEntryPoints.h"
#include "mgcore/MgTypes.h"

constexpr uint64_t kKvsNone = ~uint64_t{0};  // no file, no object, no property

class kvsException {
public:
    explicit kvsException(MgErr code) : m_code(code) {}
    virtual ~kvsException() = default;
    MgErr Code() const { return m_code; }

private:
    MgErr m_code;
};
[[noreturn]] void ThrowKvsError(MgErr code);
inline void CheckKvs(MgErr err) {
    if (err) ThrowKvsError(err);
}

// Loading and unloading; any thread.
void LocateKVRFLibrary();  // call it at start-up; a library that is installed later is found by its bare name only
void BindKVRFLibrary();    // call it first in every node
void UnloadKVRFLibrary();  // call it when no node runs
bool IsKVRFLibraryLoaded();
// Searches folders, separated by colons, for the file; empty when none has it. A folder that begins with a dot counts
// from that of the running program.
std::string FindLibraryInPathList(const char* list, const char* fileName);

enum KvsEntry : uint16_t {
#define X(name, ...) kEntry##name,
    KVS_CALLED(X)
#undef X
        kKvsEntries
};
void* GetKvsEntry(KvsEntry entry);  // throws kErrKvsNoLibrary while there is no library

template <class Function>
class KvsFunction;
template <class... Parameters>
class KvsFunction<int32_t(Parameters...)> {
public:
    constexpr explicit KvsFunction(KvsEntry entry) : m_entry(entry) {}
    int32_t Status(Parameters... parameters) const {
        return reinterpret_cast<int32_t (*)(Parameters...)>(GetKvsEntry(m_entry))(parameters...);
    }
    void operator()(Parameters... parameters) const { CheckKvs(Status(parameters...)); }
    bool Ask(Parameters... parameters) const {  // for functions that answer 0 for yes and -1 for no
        const int32_t status = Status(parameters...);
        if (status != -1) CheckKvs(status);
        return !status;
    }

private:
    KvsEntry m_entry;
};
#define X(name, ...) inline constexpr KvsFunction<int32_t(__VA_ARGS__)> name{kEntry##name};
KVS_CALLED(X)
#undef X

// Holds what the library allocated: KvsGetFilePathA(&path, file); use(path.Get()).
template <class T = char>
class KvsMemHolder {
public:
    KvsMemHolder() = default;
    ~KvsMemHolder() { Free(); }
    KvsMemHolder(const KvsMemHolder&) = delete;
    KvsMemHolder& operator=(const KvsMemHolder&) = delete;
    T** operator&() {
        Free();
        return &m_block;
    }
    T* Get() const { return m_block; }

private:
    void Free() {
        if (m_block) KvsMemFree.Status(reinterpret_cast<void**>(&m_block));
        m_block = nullptr;
    }
    T* m_block = nullptr;
};
using KvsText = KvsMemHolder<char>;
inline const char* TextOrEmpty(const KvsText& text) {
    return text.Get() ? text.Get() : "";
}
