/*
 * Finds the measurement library on disk, loads it with dlopen and keeps the addresses of its
 * functions, which the function objects of the header fetch through GetKvsEntry. LocateKVRFLibrary
 * only stores a path; loading waits for BindKVRFLibrary. One binding object holds path, handle and
 * addresses for the whole process. Its mutex serialises loading and unloading, but calls check
 * just an atomic flag, so a caller must keep the library from being unloaded while it uses an
 * entry.
 */
#include "kvrf/KvsLibrary.h"

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>
#include <string>
#include "qxrt/Errors.h"

namespace {

constexpr char kFileName[] = "libkvrf.so";
constexpr char kUsualPlace[] = "/usr/lib/x86_64-linux-gnu/libkvrf.so";
constexpr char kFolders[] =
    "/usr/lib/x86_64-linux-gnu:./../share/KVRF:/usr/local/lib64:/usr/lib64:/lib64:/usr/local/zuldix/lib64";

// KvsEntry comes from the same macro list, so the name at position i belongs to entry i.
constexpr const char* kCalled[] = {
#define X(name, ...) #name "_NT",
    KVS_CALLED(X)
#undef X
};
// These names must exist for a library to be accepted, but their addresses are not kept.
constexpr const char* kPresent[] = {
#define Y(name) #name "_NT",
    KVS_PRESENT(Y)
#undef Y
};
static_assert(std::size(kCalled) == 83 && std::size(kCalled) + std::size(kPresent) == 210);

class KvsLibraryBinding {
public:
    ~KvsLibraryBinding() {
        if (m_library) dlclose(m_library);
    }
    void SetLibraryPath(const std::string& path) {
        const std::lock_guard hold(m_mutex);
        m_path = path;
    }
    // The acquire pairs with the release in Load: a thread that sees true also sees the filled
    // m_entries.
    bool IsLoaded() const { return m_bound.load(std::memory_order_acquire); }
    void* Entry(KvsEntry entry) const { return m_entries[entry]; }

    void Load() {
        if (IsLoaded()) return;
        const std::lock_guard hold(m_mutex);
        // Another thread may have finished loading while this one waited for the mutex.
        if (m_library) return;
        // The bare name uses the system's own search first; the stored path is the fallback.
        void* library = dlopen(kFileName, RTLD_LAZY);
        if (!library && !m_path.empty()) library = dlopen(m_path.c_str(), RTLD_LAZY);
        if (!library) ThrowKvsError(kErrKvsNoLibrary);
        if (!Resolve(library)) {
            dlclose(library);
            ThrowKvsError(kErrKvsNoLibrary);
        }
        m_library = library;
        m_bound.store(true, std::memory_order_release);
    }

    void Unload() {
        const std::lock_guard hold(m_mutex);
        if (!m_library) return;
        // When dlclose fails, handle and flag keep their values and the library still counts as
        // loaded.
        if (dlclose(m_library)) ThrowKvsError(kErrKvsNotUnloaded);
        m_bound.store(false, std::memory_order_release);
        m_library = nullptr;
    }

private:
    bool Resolve(void* library) {
        for (const char* name : kPresent)
            if (!dlsym(library, name)) return false;
        for (size_t i = 0; i < std::size(kCalled); i++)
            if (!(m_entries[i] = dlsym(library, kCalled[i]))) return false;
        return true;
    }

    std::mutex m_mutex;  // guards loading and unloading
    std::string m_path = kUsualPlace;
    void* m_library = nullptr;
    std::atomic<bool> m_bound{false};
    void* m_entries[kKvsEntries] = {};
};
KvsLibraryBinding gBinding;

// The folder of the running program, or an empty text.
std::string ProgramFolder() {
    char link[4096];
    const ssize_t length = readlink("/proc/self/exe", link, sizeof link);
    // readlink adds no terminator, and a full buffer may mean a cut path, so that length counts as
    // a failure.
    if (length <= 0 || static_cast<size_t>(length) >= sizeof link) return {};
    const std::string program(link, static_cast<size_t>(length));
    return program.substr(0, program.rfind('/'));
}

}  // namespace

void ThrowKvsError(MgErr code) {
    throw kvsException(code);
}

std::string FindLibraryInPathList(const char* list, const char* fileName) {
    for (std::string_view rest = list ? list : ""; !rest.empty();) {
        const size_t end = std::min(rest.find(':'), rest.size());
        std::string place(rest.substr(0, end));
        rest.remove_prefix(std::min(end + 1, rest.size()));
        if (place.empty()) continue;
        if (place[0] == '.') {
            const std::string folder = ProgramFolder();
            if (folder.empty()) continue;
            // With the program in /opt/app, "." gives /opt/app, "./../share" gives
            // /opt/app/../share and "../lib" gives /opt/app/../lib.
            place = place == "." || place[1] == '/' ? folder + place.substr(1) : folder + '/' + place;
        }
        if (fileName) place += std::string("/") + fileName;
        if (access(place.c_str(), F_OK) == 0) return place;
    }
    return {};
}

void LocateKVRFLibrary() {
    std::string place = access(kUsualPlace, F_OK) == 0 ? kUsualPlace : FindLibraryInPathList(kFolders, kFileName);
    // getenv gives null for an unset variable, which the search takes as an empty list.
    if (place.empty()) place = FindLibraryInPathList(std::getenv("LD_LIBRARY_PATH"), kFileName);
    gBinding.SetLibraryPath(place.empty() ? kUsualPlace : place);
}

void BindKVRFLibrary() {
    gBinding.Load();
    // Runs at every bind, also when the library was loaded before, and needs Load to have
    // succeeded.
    KvsSetAPIFlags(4);
}
void UnloadKVRFLibrary() {
    gBinding.Unload();
}
bool IsKVRFLibraryLoaded() {
    return gBinding.IsLoaded();
}

void* GetKvsEntry(KvsEntry entry) {
    if (!gBinding.IsLoaded()) ThrowKvsError(kErrKvsNoLibrary);
    return gBinding.Entry(entry);
}
