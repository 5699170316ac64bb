// The first client of a process starts a thread on which the engine lives, and some time after the last one has gone
// the engine ends. The thread keeps the library in memory: its very last instruction lets go of it, so that a host may
// close the library as soon as it has released its clients.
#include "qxrt/Client.h"

#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "UDClass/ClassCookies.h"
#include "appcore/LibraryClient.h"
#include "appcore/Main.h"
#include "context/UserProcTimer.h"
#include "editor/Quit.h"
#include "execsys/EContext.h"
#include "hosts/Above.h"
#include "hosts/HostBridge.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FloatControls.h"
#include "mgcore/ForkedChild.h"
#include "mgcore/HandlesAtEnd.h"
#include "mgcore/Lasting.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StaticObjects.h"
#include "mgcore/Time.h"
#include "mgcore/UncancelledScope.h"
#include "qxrt/Main.h"
#include "qxrt/Threads.h"
#include "saveload/VersionCompatibility.h"
#include "windows/AssimilatedWindows.h"
#include "windows/EventQueue.h"
#include "windows/MainLoop.h"

static std::atomic<int32_t> gClientsInUse;  // also counts released clients until their calls have ended
struct CQXClient {
    CQXClient() { gClientsInUse++; }
    ~CQXClient() {
        library.reset();  // the engine's end waits for what these two post
        values.reset();   // their classes end with the engine
        gClientsInUse -= !hasEnded;
    }
    CQXClient(const CQXClient&) = delete;
    CQXClient& operator=(const CQXClient&) = delete;

    uint32_t kind = 0;
    std::unique_ptr<LibraryClient> library;  // for the kinds with programs of their own
    std::shared_ptr<ClassJar> values;        // for assemblies
    bool isReady = false;                    // guarded by gMutex, like the next members
    bool isLoading = false;                  // on the UI thread
    bool isReleased = false;
    bool hasEnded = false;  // ended by the engine; the host may still hold it, and no other client gets its address
    MgErr status = kErrNone;
};
using ClientPtr = std::shared_ptr<CQXClient>;

namespace {

constexpr std::chrono::milliseconds kLongestWait(10000);

enum class Life { kAbsent, kStarting, kRuns, kEnding };

std::mutex gMutex;  // guards all variables below
std::condition_variable gChanged;
Life gLife = Life::kAbsent;
// Where the client that starts the engine waits for the result; null when it has been told.
std::optional<MgErr>* gStartResult;
bool gMayLoad;  // the engine's thread can load libraries, since none is being loaded by others
int32_t gClientCount;
uint32_t gEndings;  // how often the last client has gone
std::string gPrefPath;
pthread_t gThread;      // the engine's thread, while the engine runs
pthread_t gLastThread;  // the thread that ends the process; it alone may still start the engine
bool gProcessEnds;

std::map<QXClientRef, ClientPtr>& Clients() {
    static Lasting<std::map<QXClientRef, ClientPtr>> clients;
    return *clients;
}
std::vector<std::weak_ptr<CQXClient>>& Released() {  // clients whose calls may still be under way
    static Lasting<std::vector<std::weak_ptr<CQXClient>>> released;
    return *released;
}

std::weak_ptr<ClassJar>& JarOfAssemblies() {
    static Lasting<std::weak_ptr<ClassJar>> jar;
    return *jar;
}
std::shared_ptr<ClassJar> ShareJarLocked() {
    std::shared_ptr<ClassJar> jar = JarOfAssemblies().lock();
    if (!jar) JarOfAssemblies() = jar = std::make_shared<ClassJar>();
    return jar;
}

bool IsOwnThread() {  // a thread on which waiting for the engine would last for ever
    return gLife == Life::kAbsent ? IsUIThreadContext()
                                  : gLife == Life::kRuns && pthread_equal(gThread, pthread_self());
}
bool IsRunning() {  // for hosts, or as an application of its own
    const bool runs = gLife == Life::kRuns || (gLife == Life::kAbsent && GetEngineState() == EngineState::kRuns);
    return runs && !IsQuitRequested();
}

// Tells the client that has started the engine. It gets the result in a variable of its own: others may come, go and
// start the engine anew before it goes on.
void TellStartLocked(MgErr err) {
    if (std::optional<MgErr>* const result = std::exchange(gStartResult, nullptr)) *result = err;
    gChanged.notify_all();
}
void EngineHasStarted(MgErr err) {
    const std::lock_guard hold(gMutex);
    gThread = pthread_self();
    gLife = err ? Life::kEnding : Life::kRuns;
    if (!err) TellStartLocked(kErrNone);  // an error is told when the engine has ended
}

// Registered as soon as the library is loaded, since a fork may overlap the first start.
const int gAtFork = pthread_atfork([] { gMutex.lock(); }, [] { gMutex.unlock(); },
                                   [] {
                                       gIsForkedChild = gLife != Life::kAbsent;
                                       // Threads that wait for it have stayed in the parent.
                                       new (&gChanged) std::condition_variable;
                                       gMutex.unlock();
                                   });

// Programs are told of the end, unless it has begun already.
void EndForHosts() {
    if (!IsQuitRequested()) QuitMainLoop(kHostHasGone);
}

// Ends the engine when the last client has gone, and no other has come since.
void EndUnused(uint64_t ending, uint64_t, uint64_t, uint64_t) {
    {
        const std::lock_guard hold(gMutex);
        if (gClientCount || gEndings != ending || gLife != Life::kRuns) return;
        if (gClientsInUse) return void(PostUserProcAfterDelay(10, EndUnused, ending));
        gLife = Life::kEnding;
    }
    EndForHosts();
}

// A process that ends waits for the engine: programs must not outlive its static objects. Functions for the end are
// called in reverse order, and static objects register theirs when they are made; so this one is registered again
// whenever the engine may have made more.
void EndWithProcess() {
    if (gIsForkedChild) return;
    std::unique_lock hold(gMutex);
    gProcessEnds = true;
    gLastThread = pthread_self();
    if (gLife == Life::kAbsent || IsOwnThread()) return;
    gKeepsHandlesAtEnd = gHostHasEnded = true;
    if (gLife == Life::kRuns) {
        gLife = Life::kEnding;
        EndForHosts();
    }
    constexpr std::chrono::milliseconds kForHostsFunction(1000);
    const auto hasEnded = [] { return gLife == Life::kAbsent; };
    if (!gChanged.wait_for(hold, kForHostsFunction, hasEnded) && !IsInHostsFunction())
        gChanged.wait_for(hold, kLongestWait - kForHostsFunction, hasEnded);
}

}  // namespace

bool IsLeftBehind(pthread_t thread) {
    const std::lock_guard hold(gMutex);
    return gProcessEnds && !pthread_equal(gLastThread, thread);
}

// The library that the engine's thread closes last. Null when the process ends: the thread that waits for that is still
// in the library, which the host may have closed.
static void* LibraryToCloseLocked(void* library) {
    return gProcessEnds ? nullptr : library;
}

// Runs the engine from its start to its end. Answers the library, or null when that stays open.
extern "C" __attribute__((used, visibility("hidden"))) void* QXLiveInHost(void* library) {
    ResetFloatControls();  // the host may have chosen to end when it divides by zero
    if (void* const program = dlopen(nullptr, RTLD_NOW)) dlclose(program);
    std::string prefPath;
    {
        const std::lock_guard hold(gMutex);
        if (!gStartResult) {  // the client has stopped waiting
            gLife = Life::kAbsent;
            gChanged.notify_all();
            return LibraryToCloseLocked(library);
        }
        gMayLoad = true;
        gChanged.notify_all();
        prefPath = gPrefPath;
    }
    const MgErr err = RunEngine(0, nullptr, prefPath.empty() ? nullptr : prefPath.c_str(), EngineHasStarted);
    const std::lock_guard hold(gMutex);
    gLife = Life::kAbsent;
    TellStartLocked(err);
    return LibraryToCloseLocked(library);
}
// Calls QXLiveInHost, then jumps to dlclose, so that nothing of the library runs on this thread any more.
extern "C" __attribute__((visibility("hidden"))) void* QXEngineThread(void* library);
asm(R"(
    .text
    .type QXEngineThread, @function
    .hidden QXEngineThread
    .globl QXEngineThread
QXEngineThread:
    sub $8, %rsp
    call QXLiveInHost
    add $8, %rsp
    test %rax, %rax
    je 1f
    mov %rax, %rdi
    jmp *dlclose@GOTPCREL(%rip)
1:  ret
    .size QXEngineThread, .-QXEngineThread
)");

static MgErr StartThread() {
    Dl_info info;
    void* library = dladdr(reinterpret_cast<void*>(&QXLiveInHost), &info) ? dlopen(info.dli_fname, RTLD_NOW) : nullptr;
    if (!library) library = dlopen(nullptr, RTLD_NOW);  // the engine is linked into the program
    pthread_attr_t attributes;
    pthread_t thread;
    pthread_attr_init(&attributes);
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    constexpr size_t kStack = 16 << 20;  // programs run on it, too
    pthread_attr_setstacksize(&attributes, kStack);
    const int failed = pthread_create(&thread, &attributes, QXEngineThread, library);
    pthread_attr_destroy(&attributes);
    if (failed) dlclose(library);
    return failed ? MgErr{kErrNoMemory} : MgErr{kErrNone};
}

// Forking is the usual way of parallel work in some languages, and the error code alone wouldn't say what is wrong.
static MgErr RefuseForkedChild() {
    static std::atomic<bool> told{false};
    if (!told.exchange(true))
        std::fputs(
            "Qarnix cannot start in a process that was forked while it ran. Fork before it starts, or start a program "
            "anew (in Python the start method \"spawn\").\n",
            stderr);
    return kErrNotSupported;
}

static MgErr AddClient(const char* prefPath) {
    if (gIsForkedChild) return RefuseForkedChild();
    const UncancelledScope uncancelled;
    if (gAtFork) return kErrNoMemory;
    std::unique_lock hold(gMutex);
    // The engine is an application of its own.
    if (gLife == Life::kAbsent && GetEngineState() != EngineState::kAbsent) {
        if (!IsRunning()) return kErrCancelled;
        gClientCount++;
        return kErrNone;
    }
    const auto isSettled = [] { return gLife == Life::kAbsent || IsRunning(); };
    if (!gChanged.wait_for(hold, kLongestWait, isSettled))
        return gLife == Life::kStarting ? MgErr{kErrTimeout} : kErrCancelled;
    if (gLife == Life::kAbsent) {
        if (gProcessEnds && !pthread_equal(gLastThread, pthread_self())) return kErrCancelled;
        if (HaveStaticObjectsEnded()) return kErrCancelled;
        std::optional<MgErr> result;
        gStartResult = &result;
        gClientsInUse++;  // keeps the engine until this client is counted
        gLife = Life::kStarting;
        gMayLoad = false;
        gPrefPath = prefPath ? prefPath : "";
        hold.unlock();  // another thread that holds the loader's lock may want to start the engine, too
        const MgErr err = prefPath && !*prefPath ? MgErr{kErrBadArg} : StartThread();
        hold.lock();
        if (err) {
            gLife = Life::kAbsent;
            TellStartLocked(err);
        }
        // Static objects of a library that is just being loaded may start the engine. Its thread can't load anything
        // before they have been made, which would last for ever.
        if (gChanged.wait_for(hold, kLongestWait, [&] { return gMayLoad || result; })) {
            gChanged.wait(hold, [&] { return result.has_value(); });
        } else {
            gStartResult = nullptr;
            result = kErrTimeout;
        }
        gClientsInUse--;
        if (*result) return *result;
    }
    gClientCount++;
    if (gClientCount == 1) CallAtExit(EndWithProcess);
    return kErrNone;
}

static void RemoveClient(uint32_t delayMs) {
    const std::lock_guard hold(gMutex);
    if (gClientCount <= 0 || --gClientCount || gLife != Life::kRuns) return;
    PostUserProcAfterDelay(delayMs, EndUnused, ++gEndings);
    CallAtExit(EndWithProcess);
}

static void SetReady(const ClientPtr& client, MgErr status) {
    const std::lock_guard hold(gMutex);
    client->status = status;
    client->isReady = true;
    gChanged.notify_all();
}

// Makes a client ready. A library loads its programs on the UI thread, when no dialog is open there.
static void InitializeClient(uint64_t ref, uint64_t, uint64_t, uint64_t) {
    ClientPtr client;
    {
        const std::lock_guard hold(gMutex);
        const auto found = Clients().find(reinterpret_cast<QXClientRef>(ref));
        if (found != Clients().end()) client = found->second;
        if (!client || client->hasEnded || client->isReady || client->isLoading) return;
        client->isLoading = true;
    }
    if (!client->library) LoadProviders(true);
    SetReady(client, client->library ? client->library->Initialize() : MgErr{kErrNone});
}

static MgErr MakeClient(QXClientRef* out, uint32_t kindAndOptions, void* arguments) {
    const uint32_t kind = kindAndOptions & 0x00FFFFFF;
    uint32_t options = kindAndOptions & 0xFF000000;
    const bool wantsProviders = options & kCreateDefaultProjectWhichLoadsProviders;
    if (wantsProviders) {
        if (kind != kGenericClient) {
            DbgMsg(kDWarnInternal) << "Passing kCreateDefaultProjectWhichLoadsProviders into InitQXClient on "
                                      "non-generic client kind.";
            return kErrBadArg;
        }
        options &= ~kCreateDefaultProjectWhichLoadsProviders;
    }
    if (options) {
        DbgMsg(kDWarnInternal) << "Passing unknown options=" << static_cast<int32_t>(options) << " in InitQXClient.";
        return kErrBadArg;
    }
    // Hosts know this code for an unknown kind.
    if (kind < kLibraryClient || kind > kAssemblyClient) return kErrNoMemory;
    return TryMgErr([&]() -> MgErr {
        const auto client = std::make_shared<CQXClient>();
        client->kind = kind;
        if (kind == kLibraryClient || kind == kAssemblyClient)
            client->library = std::make_unique<LibraryClient>(static_cast<const QXLibraryArguments*>(arguments));
        client->isReady = !client->library && !wantsProviders;
        const std::lock_guard hold(gMutex);
        if (!IsRunning()) return kErrCancelled;
        if (kind == kAssemblyClient) client->values = ShareJarLocked();
        Clients()[client.get()] = client;
        const auto ref = reinterpret_cast<uint64_t>(client.get());
        const LoopKind loop = client->library ? LoopKind::kRoot : LoopKind::kAny;
        const MgErr err =
            client->isReady ? kErrNone : PostUserProcEvent(InitializeClient, ref, 0, 0, 0, false, nullptr, loop);
        if (err)
            Clients().erase(client.get());
        else
            *out = client.get();
        return err;
    });
}

MgErr InitQXClient2(QXClientRef* client, uint32_t kindAndOptions, void* arguments, const char* prefPath) {
    if (const MgErr err = AddClient(prefPath)) return err;
    if (!client) return kErrNone;
    *client = nullptr;
    const MgErr err = MakeClient(client, kindAndOptions, arguments);
    if (err) RemoveClient(0);
    return err;
}
MgErr InitQXClient(QXClientRef* client, uint32_t kindAndOptions, void* arguments) {
    return InitQXClient2(client, kindAndOptions, arguments, nullptr);
}

// Finds a client, and waits until it is ready; null when there is none. Every call of a built library comes here.
static ClientPtr FindReadyClient(QXClientRef ref, MgErr* err) {
    *err = kErrUnspecified;
    if (gIsForkedChild) return nullptr;
    const UncancelledScope uncancelled;
    std::unique_lock hold(gMutex);
    const auto found = Clients().find(ref);
    if (found == Clients().end() || found->second->hasEnded) return nullptr;
    ClientPtr client = found->second;
    const bool servesUI = !client->isReady && IsOwnThread();
    while (!client->isReady && !client->isReleased && IsRunning()) {
        if (!servesUI) {
            gChanged.wait(hold);
            continue;
        }
        const bool isLoading = client->isLoading;
        hold.unlock();
        if (isLoading || !WIsAtRootLevel()) {
            DbgMsg(kDWarn) << "Waiting for a library inside of a dialog or program would last for ever.";
            return client;
        }
        InitializeClient(reinterpret_cast<uint64_t>(ref), 0, 0, 0);  // a loop in here wouldn't be at the root level
        hold.lock();
    }
    if (client->isReady) *err = client->status;
    return client;
}
MgErr WaitQXClientReady(QXClientRef client) {
    MgErr err;
    FindReadyClient(client, &err);
    return err;
}
std::shared_ptr<LibraryClient> FindLibraryClient(QXClientRef client, MgErr* err) {
    ClientPtr found = FindReadyClient(client, err);
    LibraryClient* const library = found ? found->library.get() : nullptr;
    if (!library) *err = kErrUnspecified;
    return library ? std::shared_ptr<LibraryClient>(std::move(found), library) : nullptr;
}
MgErr GetClientQXContext(QXClientRef client, uint64_t* context) {
    if (!client || !context) return kErrGeneric;
    MgErr err = kErrNone;
    const std::shared_ptr<LibraryClient> library = FindLibraryClient(client, &err);
    *context = library ? library->Context() : 0;
    return err;
}
MgErr GetClientCookieJar(QXClientRef client, MagicCookieJar* jar) {
    if (!client || !jar) return kErrGeneric;
    if (gIsForkedChild) return kErrUnspecified;
    const std::lock_guard hold(gMutex);
    const auto found = Clients().find(client);
    if (found == Clients().end() || found->second->hasEnded) return kErrUnspecified;
    *jar = found->second->values ? found->second->values->Get() : GetSafeClassJar();
    return kErrNone;
}

// Releases a client. Calls that are under way keep it. A library's programs are closed on the UI thread.
static MgErr ReleaseClient(QXClientRef client, uint32_t delayMs) {
    if (gIsForkedChild) return kErrNone;
    ClientPtr owned;
    bool hasPrograms = false;
    if (client) {
        const std::lock_guard hold(gMutex);
        const auto found = Clients().find(client);
        if (found == Clients().end()) return kErrNone;
        owned = std::move(found->second);
        Clients().erase(found);
        if (owned->hasEnded) return kErrNone;
        owned->isReleased = true;
        hasPrograms = owned->library && owned->isReady;
        if (hasPrograms)
            TryMgErr([&] {
                std::erase_if(Released(), [](const auto& one) { return one.expired(); });
                Released().push_back(owned);
            });
        gChanged.notify_all();  // threads may wait for this client
    }
    if (hasPrograms) owned->library->Close();
    owned.reset();
    RemoveClient(delayMs);
    return kErrNone;
}
MgErr UninitQXClient(QXClientRef client) {
    constexpr uint32_t kDelayMs = 10;
    return ReleaseClient(client, kDelayMs);
}
MgErr UninitQXClientNoDelay(QXClientRef client) {
    return ReleaseClient(client, 1);
}

void EndClients() {
    std::vector<ClientPtr> left;
    {
        const std::lock_guard hold(gMutex);
        if (gLife == Life::kRuns) gLife = Life::kEnding;  // a program has ended the engine
        for (const auto& one : Clients()) {
            if (std::exchange(one.second->hasEnded, true)) continue;
            one.second->isReleased = true;
            left.push_back(one.second);
            gClientCount--;
            gClientsInUse--;
        }
        for (const auto& one : std::exchange(Released(), {}))
            if (const ClientPtr client = one.lock()) left.push_back(client);
        JarOfAssemblies().reset();
        gChanged.notify_all();
    }
    for (const ClientPtr& one : left) {
        if (one->library) one->library->End();
        if (one->values) one->values->Close();
    }
    left.clear();
    for (const int64_t start = MonotonicMs(); gClientsInUse && MonotonicMs() - start < kLongestWait.count(); ThSleep(1))
        WMainLoop(0, 0);
}

int32_t WaitQXShuttingDown(int32_t timeoutMs) {
    if (gIsForkedChild) return 1;
    const UncancelledScope uncancelled;
    std::unique_lock hold(gMutex);
    const auto hasEnded = [] { return gLife == Life::kAbsent && GetEngineState() == EngineState::kAbsent; };
    if (IsOwnThread()) return hasEnded();
    const auto limit =
        std::max<std::chrono::milliseconds>(kLongestWait, std::chrono::milliseconds(uint32_t(timeoutMs)));
    const auto end = std::chrono::steady_clock::now() + limit;
    // The end of an application of its own isn't signalled, so this looks for it.
    constexpr std::chrono::milliseconds kLook(10);
    while (!hasEnded() && std::chrono::steady_clock::now() < end) gChanged.wait_for(hold, kLook, hasEnded);
    return hasEnded();
}

int32_t _CompatibleWithQarnixVersion(uint32_t version, uint32_t* engineVersion) {
    constexpr uint32_t kOwn = 0x22308000, kFirstByRule = 0x17001FFF;
    if (engineVersion) *engineVersion = GetEngineState() == EngineState::kRuns ? kOwn : 0;
    if (version > kFirstByRule) return IsVersionLoadable(version, kOwn);
    constexpr uint32_t kMajorAndMinor = 0xFFF00000, kStage = 0xF000, kRelease = 0x8000;
    return (version & kStage) == kRelease && (version & kMajorAndMinor) == (kOwn & kMajorAndMinor);
}
int32_t InitUIThreadClient() {
    return 0;
}
