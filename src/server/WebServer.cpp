/*
 * Runs up to three web servers from one shared library, each on its own worker thread.
 * WebServerSetStatus puts a request into the queue of a Kind; Work takes it out, starts or stops
 * the server and posts the answer to the requester. The settings are an immutable object that
 * SetWebServerSettings replaces as a whole. A Kind's serverMutex is held for a whole start or stop
 * and is taken before the Module's mutex, while the Kind's own mutex is held only briefly.
 * Functions that question the application's server only try for serverMutex, and give a fixed
 * answer without it.
 */
#include "server/WebServer.h"

#include <strings.h>
#include <unistd.h>

#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <deque>
#include <fstream>
#include <mutex>
#include <sstream>
#include <thread>

#include "context/ContextConfig.h"
#include "extcode/ExternalCode.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/DirectoryIterator.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "mgcore/WholeFile.h"
#include "protocols/AdoptedSockets.h"
#include "qxrt/Files.h"
#include "server/Above.h"
#include "server/References.h"
#include "server/WebServerModule.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"
#include "wuq_shared/HttpClient.h"
#include "wuq_shared/osdep/Thread.h"

namespace {

enum WebText : int32_t {  // names of files
    kWebTexts = 26000,
    kDefaultsName = 1,
    kFolderName,
    kPlugInsName,
    kModuleName,
    kDebugName,
    kServicesName,
    kConfigName
};

std::string TextOf(const PathRef& path) {
    return path.IsAPath() ? path.ToString(PathRefFormatUnix()) : std::string();
}
bool IsThere(const PathRef& file) {
    return file.IsAPath() && !access(TextOf(file).c_str(), F_OK);
}
PathRef Within(PathRef folder, const std::string& name) {
    if (folder.IsAPath() && !name.empty()) folder.Append(name);
    return folder;
}
PathRef SettingsFolder() {
    AutoPath file;
    return CfgGetConfigFilePath(file.Var()) ? PathRef() : PathRef(file).Parent();
}

struct Settings {
    std::mutex mutex;
    // Readers share this object and never see it change: new settings come as a new object, and
    // the old one lives until its last reader lets go.
    std::shared_ptr<const WebServerSettings> now = std::make_shared<WebServerSettings>();
};
Settings& TheSettings() {
    static Settings& settings = *new Settings;
    return settings;
}

struct Request {
    bool on;
    Held<AsyncRef> requester;
};
struct Kind {
    std::mutex mutex;  // guards requests, isWanted, works and configFile
    std::condition_variable changed;
    std::deque<Request> requests;
    // isWanted is what the last accepted request asked for, or false after a failed start with no
    // request behind it. works is true until the worker has found the queue empty.
    bool isWanted = false, works = false;
    PathRef configFile;
    std::thread worker;  // belongs to the UI thread

    std::mutex serverMutex;  // held while the server starts or stops
    // Guarded by serverMutex. Whenever that is free, a server here is one whose Start has
    // succeeded.
    IWebServer* server = nullptr;
};
struct Module {
    std::mutex mutex;  // guards the other members, and each start; is taken after a server's mutex
    ExtLib_t* library = nullptr;
    // The number of Kinds that have a server from the library.
    uint32_t uses = 0;
    GetIWebServerProc make = nullptr;
};
struct WebServers {
    Kind kinds[kWebServerKinds];
    Module module;
};
WebServers& TheServers() {
    // Never destroyed, as destroying a std::thread that is still joinable would end the program.
    static WebServers& servers = *new WebServers;
    return servers;
}

void Answer(Held<AsyncRef> requester, MgErr err) {
    // The posted function owns the reference, so the requester lives until Finish has run, even if
    // the request is gone by then.
    if (requester) PostWork([its = std::move(requester), err] { its->Finish(err, {}); });
}

// Functions for plug-ins.

int32_t MayHostCome(const char* host) {
    // Reads the settings anew for each call, so a changed access list counts from the next host
    // on.
    return host && HostAllowed(GetWebServerSettings()->tcpAccess, host);
}
// Filled by position, so the order must match WebServerCallbacks. Plug-ins get its address, which
// stays valid because it has static storage.
constexpr WebServerCallbacks kCallbacks = {1,           SnapshotAcquire,      SnapshotRelease, SnapshotGetData,
                                           MayHostCome, FPPHandOverConnection};

void LoadPlugIns() {
    const PathRef folder = Within(GetWebServerDirectory(), GetAppIndString(kWebTexts, kPlugInsName));
    const AutoPath path(folder);
    std::vector<std::string> files;
    ListDirectoryNames(path, false, nullptr, &files);
    for (const std::string& file : files) {
        ExtLib_t* library = nullptr;
        uint8_t text[256] = {};
        if (LoadExternalLib(TextOf(Within(folder, file)).c_str(), &library, text)) {
            DbgMsg(kDPrintf) << "Loading webserver failed to load module: " << PStrToStdString(text).c_str();
            continue;
        }
        // "mod_a.so" gives "SetQXCallback_mod_a". Only the last dot counts, and a name without one
        // is used whole, as substr then gets npos for the length.
        const std::string name = "SetQXCallback_" + file.substr(0, file.rfind('.'));
        ExtProc found = nullptr;
        if (LoadExternalFunc(name.c_str(), library, &found) || !found) continue;
        if (!reinterpret_cast<SetCallbackProc>(found)(&kCallbacks))
            DbgMsg(kDPrintf) << "Loading webserver failed to load module because of old version";
    }
}

// Writes the configuration from its template, in which "$PORT$" stands for the port. All other characters stay.
MgErr WriteDebugConfig(const PathRef& file, uint16_t port) {
    const std::string name = GetAppIndString(kWebTexts, kDebugName);
    std::ifstream in(TextOf(Within(GetWebServerDirectory(), name + ".template")), std::ios::binary);
    if (!in) return kErrNotFound;
    std::stringstream all;
    all << in.rdbuf();
    std::string text = all.str();
    const std::string mark = "$PORT$", number = std::to_string(port);
    // The search goes on behind the inserted number. With port 8015, "Listen $PORT$" has the mark
    // at 7 and becomes "Listen 8015"; the next search begins at 11.
    for (size_t at = 0; (at = text.find(mark, at)) != std::string::npos; at += number.size())
        text.replace(at, mark.size(), number);
    return WriteWholeFile(TextOf(file), text);
}

// Makes sure that the Kind has a server, and loads the library if it isn't loaded yet. The caller
// holds serverMutex; the module's mutex keeps two Kinds from loading the library at once.
MgErr GetServer(Kind& kind) {
    if (kind.server) return kErrNone;
    Module& module = TheServers().module;
    const std::lock_guard lock(module.mutex);
    if (!module.library) {
        const std::string file = GetAppIndString(kWebTexts, kModuleName) + ".so";
        PathRef path;
        {
            const AutoPath folder(PathRef{PathRef::kAbsolute});
            if (const MgErr err = FResDir(folder)) return err;
            path = Within(PathRef(folder), file);
        }
        uint8_t text[256] = {};
        if (const MgErr err = LoadExternalLib(TextOf(path).c_str(), &module.library, text)) {
            DbgMsg(kDWarn) << "Error loading webServer dll " << PStrToStdString(text).c_str();
            return err;
        }
        ExtProc make = nullptr;
        if (LoadExternalFunc("GetIWebServer", module.library, &make) || !make) {
            DbgMsg(kDPrintf) << "Error finding getIWebServer in web server dll.";
            // The pointer becomes null again, so that the next call tries to load the library
            // anew.
            UnloadExternalLib(std::exchange(module.library, nullptr));
            return kErrNotInFile;
        }
        module.make = reinterpret_cast<GetIWebServerProc>(make);
    }
    kind.server = module.make();
    if (kind.server) module.uses++;
    return kind.server ? kErrNone : kErrGeneric;
}
void ForgetServer(Kind& kind) {
    if (!kind.server) return;
    // Release runs code of the library, so it must come before the library may be unloaded.
    kind.server->Release();
    kind.server = nullptr;
    Module& module = TheServers().module;
    const std::lock_guard lock(module.mutex);
    // With two servers, the first call takes uses from 2 to 1 and the library stays; the second
    // brings 0 and unloads it.
    if (!--module.uses) UnloadExternalLib(std::exchange(module.library, nullptr));
}

// Makes the server object and the configuration file that it needs. If the file isn't there at the
// end, the answer is kErrGeneric, whatever failed before. The file for kWebServices isn't made
// here, so it must exist already.
MgErr PrepareWebServer(WebServerKind which, Kind& kind, const PathRef& configFile) {
    MgErr err = GetServer(kind);
    if (!err && which == kAppWebServer) {
        LoadPlugIns();
        // An existing file is left as it is; only a missing one can be filled from the defaults.
        if (configFile.Compare(GetWebServerSettings()->configFile, PathRef::kExact) && !IsThere(configFile)) {
            std::ifstream in(TextOf(GetWebServerDefaultsPath()), std::ios::binary);
            std::stringstream all;
            if (in) all << in.rdbuf();
            err = in ? WriteWholeFile(TextOf(configFile), all.str()) : MgErr{kErrNotFound};
        }
    }
    // Written at each start, also over an older file, so that it holds the port of the current
    // settings.
    if (!err && which == kDebugWebServer) err = WriteDebugConfig(configFile, GetWebServerSettings()->debugPort);
    if (err && kind.server)
        DbgMsg(kDWarn) << "The web server's configuration " << configFile << " cannot be made; err=" << err;
    return IsThere(configFile) ? err : MgErr{kErrGeneric};
}

MgErr StartWebServer(WebServerKind which, Kind& kind) {
    PathRef configFile;
    {
        // A copy is taken, since WebServerSetConfigFile may set another path while the server
        // starts.
        const std::lock_guard lock(kind.mutex);
        configFile = kind.configFile;
    }
    MgErr err = PrepareWebServer(which, kind, configFile);
    if (!err) {
        // Servers start one at a time. The lock must end with this block, because ForgetServer
        // below takes the same mutex, which a thread can't lock twice.
        const std::lock_guard lock(TheServers().module.mutex);
        err = kind.server->Start(TextOf(GetWebServerDirectory()).c_str(), TextOf(configFile).c_str(), 0);
        if (!err && which == kDebugWebServer) kind.server->DebugStarted();
    }
    if (err) {
        DbgMsg(kDPrintf) << "Web Server can't start; err=" << err;
        ForgetServer(kind);
    } else {
        DbgMsg(kDPrintf) << "Successfully Started Web Server";
    }
    return err;
}
void StopWebServer(WebServerKind which, Kind& kind) {
    // Has to precede ForgetServer, which may unload the code that the connections run.
    if (which == kAppWebServer) FPReleaseAdoptedConns();  // the connections are the module's objects
    kind.server->Stop();
    ForgetServer(kind);
}

// Does the requests for a server, one after the other, until none is left.
void Work(WebServerKind which, Kind& kind) {
    std::unique_lock lock(kind.mutex);
    while (!kind.requests.empty()) {
        const Request request = std::move(kind.requests.front());
        kind.requests.pop_front();
        // Unlocked while the server starts or stops, so that WebServerSetStatus can add requests
        // meanwhile.
        lock.unlock();
        zd::pemso::osdep::Thread::SetThreadName(request.on ? "WebServerStartupThread" : "WebServerShutdownThread");
        MgErr err = kErrNone;
        {
            const std::lock_guard hold(kind.serverMutex);
            // A request for the state that the server already has does nothing and is answered
            // with 0.
            if (request.on && !kind.server) err = StartWebServer(which, kind);
            if (!request.on && kind.server) StopWebServer(which, kind);
        }
        if (err && !request.requester)
            std::fprintf(stderr, "Nothing is served, as the web server can't start (error %d; the log may say why).\n",
                         err);
        lock.lock();
        // The server is off now, so a later request to start it must not look like no change to
        // WebServerSetStatus. If requests are left, isWanted belongs to the last of them.
        if (err && kind.requests.empty()) kind.isWanted = false;
        Answer(request.requester, err);
    }
    // Set under the same lock under which the queue was found empty. So a new request is either
    // seen by the loop or finds works false and gets a new thread; none is lost.
    kind.works = false;
    kind.changed.notify_all();
}

// The application's server, which doesn't start or stop as long as this exists.
class RunningServer {
public:
    // Only tries, so a slow start doesn't hold up the caller. A thread must not make a second one
    // while its first exists, as trying for a std::mutex that it already holds is undefined.
    RunningServer() : m_lock(TheServers().kinds[kAppWebServer].serverMutex, std::try_to_lock) {}
    IWebServer* Get() const { return m_lock ? TheServers().kinds[kAppWebServer].server : nullptr; }

private:
    const std::unique_lock<std::mutex> m_lock;
};

// Calls ask with the server, or answers otherwise when Get gives none. The type of otherwise
// follows from what ask returns, so a plain 0 or an error code fits. The setters pass kErrNone:
// without a server they change nothing and report no error.
template <class Ask>
auto AskServer(const char* what, decltype(std::declval<Ask>()(std::declval<IWebServer&>())) otherwise, Ask ask) {
    DbgMsg(kDPrintf) << "WebServer " << what;
    const RunningServer running;
    return running.Get() ? ask(*running.Get()) : otherwise;
}

void ReadWebServerSettings() {
    WebServerSettings its;
    const auto flag = [](const char* name, bool* value) {
        int32_t read = *value;
        if (!CfgGetDefault(FourCC("Bool"), name, &read)) *value = read != 0;
    };
    const auto path = [](const char* name, const PathRef& usual) {
        AutoPath read;
        if (CfgGetDefault(FourCC("Pthp"), name, read.Var())) return usual;
        const PathRef found(read);
        // A relative path counts from the folder of the configuration file, not from the working
        // directory.
        return found.IsOfRootKind(PathRef::kRelative) ? SettingsFolder().Append(found) : found;
    };
    flag("server.web.enabled", &its.isEnabled);
    if (ConfigManager* const settings = CfgGetConfigManager()) {
        ReadAccessList(*settings, "server.web.access", &its.tcpTexts);
        ReadAccessList(*settings, "server.web.viAccess", &its.viTexts);
    }
    std::string format = "png";
    CfgGetDefault(FourCC("NStr"), "server.web.imageFormat", &format);
    // Any text but "jpeg", in upper or lower case, gives PNGs; so does "jpg".
    its.makesJpegs = !strcasecmp(format.c_str(), "jpeg");
    CfgGetDefault(FourCC("I32 "), "server.web.imageDepth", &its.colorDepth);
    CfgGetDefault(FourCC("I32 "), "server.web.jpegQuality", &its.jpegQuality);
    CfgGetDefault(FourCC("I32 "), "server.web.pngCompression", &its.pngCompression);
    CfgGetDefault(FourCC("I32 "), "server.web.imageTimeout", &its.snapshotTimeoutMs);
    flag("server.web.wholePanels", &its.showsWholePanels);
    // Read as 32 bits and checked before it is narrowed, since 70000 would turn into 4464. A port
    // outside 1 to 65535 leaves the default.
    int32_t port = its.debugPort;
    CfgGetDefault(FourCC("I32 "), "server.web.debugPort", &port);
    if (port > 0 && port <= UINT16_MAX) its.debugPort = static_cast<uint16_t>(port);
    its.configFile = path("server.web.configFile", Within(SettingsFolder(), GetAppIndString(kWebTexts, kConfigName)));
    its.deployFolder = path("WebServices.DeployDirectory", Within(SettingsFolder(), "WebServices"));
    SetWebServerSettings(std::move(its));

    Kind* const kinds = TheServers().kinds;
    // Comes after SetWebServerSettings, because the path is taken from the stored settings.
    kinds[kAppWebServer].configFile = GetWebServerSettings()->configFile;
    kinds[kDebugWebServer].configFile = Within(GetWebServerDirectory(), GetAppIndString(kWebTexts, kDebugName));
    const AutoPath folder(PathRef{PathRef::kAbsolute});
    if (!FAppPath(folder))
        kinds[kWebServices].configFile = Within(PathRef(folder), GetAppIndString(kWebTexts, kServicesName));
}

class WebServer_Service final : public RefcountedServiceObject_T<WebServer_Service> {
    const char* GetName() const override { return "WebServer"; }
    void GetDependencies(IServiceDependencyList& list) override { list.Add(GetMainLoopService()); }
    MgErr Initialize() override {
        ReadWebServerSettings();
        // These calls only queue requests, so a server that can't start doesn't make Initialize
        // fail. As there is no requester, Work reports the error on stderr.
        if (GetWebServerSettings()->isEnabled) WebServerSetStatus(kAppWebServer, true);
        if (IsThere(TheServers().kinds[kWebServices].configFile)) WebServerSetStatus(kWebServices, true);
        return kErrNone;
    }
    MgErr Uninitialize() override {
        // All are told to stop before the first wait, so that they shut down side by side.
        for (const WebServerKind one : {kAppWebServer, kDebugWebServer, kWebServices}) WebServerSetStatus(one, false);
        for (const WebServerKind one : {kAppWebServer, kDebugWebServer, kWebServices}) WebServerWait(one);
        return kErrNone;
    }
};

}  // namespace

std::shared_ptr<const WebServerSettings> GetWebServerSettings() {
    Settings& its = TheSettings();
    const std::lock_guard lock(its.mutex);
    // The caller gets a share of the whole object. For values that must fit together, call this
    // once and keep the pointer.
    return its.now;
}
void SetWebServerSettings(WebServerSettings settings) {
    // For viewers who have control while others wait; 0: as long as they want.
    constexpr int32_t kUsualControlTimeS = 300;
    // Both lists are made before the lock is taken, so readers wait only for the exchange of a
    // pointer.
    settings.tcpAccess = BuildTCPAccessList(settings.tcpTexts);
    settings.viAccess = BuildVIAccessList(settings.viTexts, kUsualControlTimeS);
    const auto made = std::make_shared<const WebServerSettings>(std::move(settings));
    Settings& its = TheSettings();
    const std::lock_guard lock(its.mutex);
    its.now = made;
}
IServiceObject* GetWebServerService() {
    return WebServer_Service::Instance();
}

MgErr WebServerSetStatus(WebServerKind which, bool on, AsyncRef* requester) {
    DbgMsg(kDPrintf) << "WebServerSetStatus: " << on;
    if (which >= kWebServerKinds) {
        DbgMsg(kDWarnInternal) << "Unrecognized web server type" << which;
        return kErrBadArg;
    }
    Kind& kind = TheServers().kinds[which];
    const std::lock_guard lock(kind.mutex);
    // While the worker is busy, even a request for the wanted state is queued, as the one before
    // it may still fail. If a server is turned on twice, the second request finds it running, or
    // tries again.
    if (kind.isWanted == on && !kind.works) {
        Answer(Held<AsyncRef>(requester), kErrNone);
        return kErrNone;
    }
    kind.isWanted = on;
    kind.requests.push_back({on, Held<AsyncRef>(requester)});
    if (kind.works) return kErrNone;
    // Assigning to a joinable std::thread would end the program. Joining under the lock can't
    // block for good: the worker cleared works under this lock and doesn't need it again.
    if (kind.worker.joinable()) kind.worker.join();  // its work has ended
    try {
        kind.worker = std::thread(Work, which, std::ref(kind));
    } catch (const std::system_error&) {  // the system has no thread left
        // No worker was running, so isWanted was !on before and the queue held just this request.
        // Both are as they were.
        kind.isWanted = !on;
        kind.requests.clear();
        return kErrNoMemory;
    }
    // Still in time, because Work begins by waiting for the lock that is held here.
    kind.works = true;
    return kErrNone;
}
void WebServerWait(WebServerKind which) {
    Kind& kind = TheServers().kinds[which];
    std::unique_lock lock(kind.mutex);
    while (kind.works) {  // the worker may need the user interface
        // The limit is needed because newly posted work doesn't signal changed.
        kind.changed.wait_for(lock, std::chrono::milliseconds(5));
        // Posted work may call functions that take this mutex, such as WebServerSetStatus.
        lock.unlock();
        DeliverWhatIsPosted();
        lock.lock();
    }
    if (kind.worker.joinable()) kind.worker.join();
}
MgErr WebServerSetConfigFile(const PathRef* file, AsyncRef* requester) {
    const std::shared_ptr<const WebServerSettings> settings = GetWebServerSettings();
    Kind& kind = TheServers().kinds[kAppWebServer];
    {
        const std::lock_guard lock(kind.mutex);
        kind.configFile = file ? *file : settings->configFile;
    }
    // The block above has ended by now, as WebServerIsEnabled takes the same mutex. A server that
    // is neither enabled nor wanted stays off, and the new file counts at its next start.
    if (!settings->isEnabled && !WebServerIsEnabled()) return WebServerSetStatus(kAppWebServer, false, requester);
    // A restart takes two requests, since the path is read only at a start. The requester hears of
    // the second alone.
    WebServerSetStatus(kAppWebServer, false);
    return WebServerSetStatus(kAppWebServer, true, requester);
}

static bool IsWanted(WebServerKind which) {
    Kind& kind = TheServers().kinds[which];
    const std::lock_guard lock(kind.mutex);
    return kind.isWanted;
}
bool WebServerIsEnabled() {
    return IsWanted(kAppWebServer);
}
bool ServesOtherMachines() {
    return IsWanted(kAppWebServer) || IsWanted(kWebServices);
}
bool WebServerIsRunning() {
    const RunningServer running;
    return running.Get() && running.Get()->IsRunning();
}
MgErr WebServerGetRootPath(PathRef* path) {
    char text[512] = {};
    const MgErr err = AskServer("WebServerGetRootPath", kErrBadArg,
                                [&text](IWebServer& server) -> MgErr { return server.GetRootPath(text, sizeof text); });
    // strnlen stops at the end of the buffer if there is no zero in it. The caller's path changes
    // only on success.
    if (!err) *path = PathRef(std::string(text, strnlen(text, sizeof text)), PathRefFormatUnix());
    return err;
}
MgErr WebServerSetRootPath(const PathRef& path) {
    const std::string text = TextOf(path);
    return AskServer(("WebServerSetRootPath: " + text).c_str(), kErrNone,
                     [&text](IWebServer& server) -> MgErr { return server.SetRootPath(text.c_str()); });
}
uint16_t GetInUseWebServerPort() {
    return AskServer("GetInUseWebServerPort", 0, [](IWebServer& server) -> uint16_t { return server.GetPort(); });
}
MgErr SetInUseWebServerPort(uint16_t port) {
    return AskServer(("SetInUseWebServerPort: " + std::to_string(port)).c_str(), kErrNone,
                     [port](IWebServer& server) -> MgErr { return server.SetPort(port); });
}
MgErr WebServerGetServerLoggingInfo(PathRef* path, bool* logs) {
    char text[256] = {};
    int32_t status = 0;
    const MgErr err = AskServer("WebServerGetServerLoggingInfo", kErrBadArg, [&](IWebServer& server) -> MgErr {
        return server.GetLoggingInfo(text, sizeof text - 1, &status);
    });
    if (!err && path) *path = PathRef(std::string(text, strnlen(text, sizeof text)), PathRefFormatUnix());
    if (!err && logs) *logs = status != 0;
    return err;
}
MgErr WebServerSetLoggingPath(const PathRef& path) {
    return AskServer("WebServerSetLoggingPath", kErrNone,
                     [&path](IWebServer& server) -> MgErr { return server.SetLoggingPath(TextOf(path).c_str()); });
}
MgErr WebServerSetLoggingStatus(bool on) {
    return AskServer("WebServerSetLoggingStatus", kErrNone,
                     [on](IWebServer& server) -> MgErr { return server.SetLoggingStatus(on); });
}
int32_t WebServerGetNumericSetting() {
    return AskServer("WebServerGetNumericSetting", 0,
                     [](IWebServer& server) -> int32_t { return server.GetNumericSetting(); });
}
MgErr WebServerSetNumericSetting(uint32_t value) {
    return AskServer("WebServerSetNumericSetting", kErrNone,
                     [value](IWebServer& server) -> MgErr { return server.SetNumericSetting(value); });
}

PathRef GetWebServerDirectory() {
    const AutoPath folder(PathRef{PathRef::kAbsolute});
    return FResDir(folder) ? PathRef() : Within(PathRef(folder), GetAppIndString(kWebTexts, kFolderName));
}
PathRef GetWebServerDefaultsPath() {
    return Within(GetWebServerDirectory(), GetAppIndString(kWebTexts, kDefaultsName) + ".defaults");
}

static bool DebugServerRuns() {
    Kind& kind = TheServers().kinds[kDebugWebServer];
    // Unlike RunningServer, this waits until a start or stop is over.
    const std::lock_guard lock(kind.serverMutex);
    return kind.server && kind.server->IsRunning();
}
MgErr StartDebugWebServer(uint16_t* port) {
    if (!DebugServerRuns()) {
        WebServerSetStatus(kDebugWebServer, true);
        WebServerWait(kDebugWebServer);
        // WebServerSetStatus only queued the request, so whether the start worked shows here.
        if (!DebugServerRuns()) {
            if (port) *port = 0;
            return kErrGeneric;
        }
    }
    if (port) *port = GetWebServerSettings()->debugPort;
    return kErrNone;
}

MgErr UnregisterAllDebugWebServices() {
    using namespace zd::pemso;
    enum Option : int32_t { kTimeout = 13, kPost = 47, kPostSize = 60, kNoSignal = 99, kUrl = 10002, kWrite = 20011 };
    // Without a running server there is nobody to ask, which counts as success.
    if (!DebugServerRuns()) return kErrNone;
    void* const easy = HttpEasyInit();
    if (!easy) return kErrNone;
    const std::string url =
        "http://127.0.0.1:" + std::to_string(GetWebServerSettings()->debugPort) + "/QXWSDebugSvc/UnregisterAllDebugWS";
    // Reports all bytes as taken, so the body of the answer is dropped.
    size_t (*const forget)(char*, size_t, size_t, void*) = [](char*, size_t size, size_t count, void*) {
        return size * count;
    };
    HttpEasySetOpt(easy, kUrl, url.c_str());
    HttpEasySetOpt(easy, kPost, 1L);
    HttpEasySetOpt(easy, kPostSize, 0L);
    HttpEasySetOpt(easy, kNoSignal, 1L);
    // The caller waits for the answer, so this limits how long a server that hangs can hold it up.
    HttpEasySetOpt(easy, kTimeout, 5L);
    HttpEasySetOpt(easy, kWrite, forget);
    const int32_t result = HttpEasyPerform(easy);
    HttpEasyCleanup(easy);
    return result ? kErrGeneric : kErrNone;
}
