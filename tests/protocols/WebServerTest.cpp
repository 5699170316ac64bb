// The web server, which is a library of others, and the viewers of panels that come in through it.
#include "server/WebServer.h"

#include <arpa/inet.h>
#include <dlfcn.h>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "TempFolder.h"
#include "editor/Above.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/StringUtils.h"
#include "protocols/PanelViewer.h"
#include "protocols/PanelsByName.h"

namespace {

// Keeps the outcome of one asynchronous request. The result stays empty until Finish is called, so
// a test can tell "no answer yet" from an answer of 0.
class Requester final : public AsyncRef {
public:
    Requester() : AsyncRef(nullptr) {}
    const char* GetClassName() const override { return "Requester"; }
    void Finish(MgErr err, const std::string&) override { result = err; }
    std::optional<MgErr> result;
};

// Lays out an application folder in a temporary place, with the web server library and the gate
// plugin as links and the settings as small texts. The application path and the configuration
// entry are then pointed into it, which must happen before a test switches a server on.
class WebServerThreadTest : public PanelsThreadTest {
protected:
    WebServerThreadTest() {
        // The libraries lie in "tests" beside the running program, so the working directory
        // doesn't matter.
        const auto tests = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests";
        std::filesystem::create_directories(m_folder / "webserver/plugins");
        std::filesystem::create_symlink(tests / "qxwebserver.so", m_folder / "qxwebserver.so");
        std::filesystem::create_symlink(tests / "panelgate.so", m_folder / "webserver/plugins/panelgate.so");
        // Something in the plugins folder that can't be loaded; the server has to start in spite
        // of it.
        m_folder.Write("webserver/plugins/notes.txt", "no library");
        m_folder.Write("webserver/webserver.defaults", "8123\n");
        // The second marker directly follows a lone "$other", which must survive: with port 8015
        // the text becomes "8015 $other8015".
        m_folder.Write("webserver/debug.conf.template", "$PORT$ $other$PORT$\n");
        MGSetAppPath((m_folder / "engine").c_str());
        const std::string config = m_folder / "webserver.conf";
        EXPECT_EQ(0, CfgGetConfigManager()->Write(FourCC("NStr"), kConfigFile, &config, true));
        EXPECT_EQ(0, GetWebServerService()->Acquire());
        Allow({"+127.0.0.1"});
    }
    // Both servers are stopped while the service from the constructor is still held. The
    // configuration entry and the application path belong to the whole process, so they are taken
    // back last and the next test starts without them.
    ~WebServerThreadTest() override {
        EXPECT_EQ(0, Set(kAppWebServer, false));
        EXPECT_EQ(0, Set(kDebugWebServer, false));
        GetWebServerService()->Release();
        if (void* const gate = Gate()) reinterpret_cast<void (*)()>(dlsym(gate, "ClosePanelGate"))();
        EXPECT_EQ(0, CfgGetConfigManager()->Remove(FourCC("NStr"), kConfigFile, true));
        MGSetAppPath(nullptr);
    }
    // The value returned by WebServerSetStatus only says that the request was taken. The outcome
    // comes later through the requester, so messages are pumped until Finish has run; -1 means
    // that it didn't.
    static MgErr Set(WebServerKind kind, bool on) {
        const auto requester = Held<Requester>::Adopt(new Requester);
        EXPECT_EQ(0, WebServerSetStatus(kind, on, requester.get()));
        EXPECT_TRUE(PumpUntil([&] { return requester->result.has_value(); }));
        return requester->result.value_or(-1);
    }
    // RTLD_NOLOAD yields a handle only if the plugin is already in the process, so null tells that
    // no server has loaded it.
    void* Gate() const { return dlopen((m_folder / "webserver/plugins/panelgate.so").c_str(), RTLD_NOW | RTLD_NOLOAD); }

    static inline const std::string kConfigFile = "server.web.configFile";
    AppTexts m_texts;
    TempFolder m_folder;
};

TEST_F(WebServerThreadTest, ViewersComeInThroughIt) {
    EXPECT_FALSE(WebServerIsRunning());
    EXPECT_FALSE(ServesOtherMachines());
    EXPECT_EQ(0, Set(kAppWebServer, false)) << "nothing changes, and the requester hears of it";
    ASSERT_EQ(0, Set(kAppWebServer, true));
    EXPECT_TRUE(ServesOtherMachines()) << "an application without a panel stays for them";
    void* const gate = Gate();
    ASSERT_NE(nullptr, gate);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    // The gate gives its port in the host's byte order, and a socket address wants network order.
    address.sin_port = htons(reinterpret_cast<uint16_t (*)()>(dlsym(gate, "GetPanelGatePort"))());
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int viewer = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ASSERT_EQ(0, connect(viewer, reinterpret_cast<const sockaddr*>(&address), sizeof address));
    const std::string request = "GET /Qarnix.FrontPanelProtocol HTTP/1.0\r\nQXFPREQUEST:TRUE\r\n\r\n";
    send(viewer, request.data(), request.size(), 0);
    std::string answer(19, ' ');
    // This blocks without pumping, so the answer to the request has to come without the help of
    // this thread's messages.
    ASSERT_EQ(19, recv(viewer, answer.data(), answer.size(), MSG_WAITALL));
    EXPECT_EQ(FPWebReply::kAccepts, ParseWebServerReply(answer.data(), answer.size())) << answer;

    FPMsgInfo greeting;
    const auto content = std::make_shared<FPGreeting>();
    content->engineVersion = kRunningVersion;
    content->protocolVersion = 20;
    greeting.content = content;
    FPBytes bytes;
    FPAppendMessage(greeting, 0, false, &bytes);
    send(viewer, bytes.data(), bytes.size(), 0);
    uint8_t header[kFPHeaderSize] = {};
    // The hello needs this thread to pump, so the socket is polled with MSG_DONTWAIT. Until a
    // whole header can be read at once, recv gives another value and pumping goes on.
    ASSERT_TRUE(PumpUntil([&] { return recv(viewer, header, sizeof header, MSG_DONTWAIT) == sizeof header; }));
    EXPECT_EQ(kFPServerSaysHello, FPOpCodeOf(header));
    ASSERT_EQ(1u, AllFPServerConnections().size());
    // A Pascal string: one byte of length and up to 255 characters.
    uint8_t name[256];
    EXPECT_EQ(0, NCIPToStr2(INADDR_LOOPBACK, name, 0));
    EXPECT_EQ(PStrToStdString(name), AllFPServerConnections()[0]->peerName);

    EXPECT_EQ(0, Set(kAppWebServer, false));
    EXPECT_EQ(0, recv(viewer, header, sizeof header, 0)) << "closed before the library went";
    close(viewer);
}

TEST_F(WebServerThreadTest, ItLeadsToThePanelsOfOthers) {
    ASSERT_EQ(0, Set(kAppWebServer, true));
    const auto port = reinterpret_cast<uint16_t (*)()>(dlsym(Gate(), "GetPanelGatePort"))();
    // A port of 0 stands for the gate's own. The 55 comes at once and means that the opening goes
    // on; the lambda returns what the requester hears in the end.
    const auto open = [port](const char* server, uint16_t to) {
        const auto requester = Held<Requester>::Adopt(new Requester);
        EXPECT_EQ(55, FPOpenRemotePanel("Missing.vi", server, to ? to : port, true, requester.get()));
        EXPECT_TRUE(PumpUntil([&] { return requester->result.has_value(); }));
        return requester->result.value_or(-1);
    };
    EXPECT_EQ(1352, open("127.0.0.1", 0)) << "it is not there";
    // Waits for the failed connection to go, so that the next opening doesn't meet it.
    EXPECT_TRUE(PumpUntil([] { return AllFPClientConnections().empty(); }));
    // From here on the call that gave 1352 gives 1343: the server is reached, but this machine is
    // not let in.
    Allow({"-*"});
    EXPECT_EQ(1343, open("127.0.0.1", 0));
    EXPECT_EQ(63, open("127.0.0.1", 1)) << "nobody listens";
    EXPECT_EQ(63, open("LocalHost", 1)) << "a name that has to be looked up";
    const auto nobody = Held<Requester>::Adopt(new Requester);
    EXPECT_EQ(55, FPOpenRemotePanel("Missing.vi", "LocalHost", port, true, nobody.get()));
    EXPECT_EQ(0, FPCloseRemotePanel("Missing.vi", "LocalHost", port)) << "before that was done";
    // Nothing is pumped between opening and closing, so it is the close itself that must finish
    // the waiting requester.
    EXPECT_EQ(66, nobody->result);
    // This and the next call fail at once, so they need no requester.
    EXPECT_EQ(54, FPOpenRemotePanel("Missing.vi", "", port, true, nullptr));
    EXPECT_EQ(1347, FPOpenRemotePanel("Missing.vi", "127.0.0.1", GetInUseWebServerPort(), true, nullptr)) << "our own";
    EXPECT_EQ(1356, FPCloseRemotePanel("Missing.vi", "127.0.0.1", port));
}

TEST_F(WebServerThreadTest, ItsSettingsAreThoseOfItsLibrary) {
    PathRef path;
    EXPECT_EQ(1, WebServerGetRootPath(&path)) << "it doesn't run";
    EXPECT_EQ(0, GetInUseWebServerPort());
    // Without the defaults there is nothing to make webserver.conf from, so the start fails with
    // 42 while the log carries the inner error 7.
    std::filesystem::rename(m_folder / "webserver/webserver.defaults", m_folder / "defaults");
    {
        const DebugCapture log;
        EXPECT_EQ(42, Set(kAppWebServer, true));
        EXPECT_TRUE(log.Has(
            kDWarn, "The web server's configuration " + (m_folder / "webserver.conf") + " cannot be made; err=7"));
    }
    std::filesystem::rename(m_folder / "defaults", m_folder / "webserver/webserver.defaults");
    ASSERT_EQ(0, Set(kAppWebServer, true));
    EXPECT_EQ("8123\n", m_folder.Read("webserver.conf")) << "it begins with the usual settings";
    EXPECT_TRUE(WebServerIsRunning());
    EXPECT_EQ(8123, GetInUseWebServerPort());
    EXPECT_EQ(0, WebServerGetRootPath(&path));
    EXPECT_EQ("/srv", path.ToString());
    EXPECT_EQ(0, WebServerSetLoggingPath(PathRef("/tmp/log", PathRefFormatUnix())));
    EXPECT_EQ(0, WebServerSetLoggingStatus(true));
    bool logs = false;
    EXPECT_EQ(0, WebServerGetServerLoggingInfo(&path, &logs));
    EXPECT_TRUE(logs);
    EXPECT_EQ("/tmp/log", path.ToString());

    // The file is spoilt while the server runs: stopping still works, and only the next start,
    // which reads it again, fails with 6.
    m_folder.Write("webserver.conf", "broken");
    EXPECT_EQ(0, Set(kAppWebServer, false));
    EXPECT_EQ(6, Set(kAppWebServer, true));
    EXPECT_FALSE(WebServerIsRunning());
    const PathRef missing(m_folder / "missing.conf", PathRefFormatUnix());
    // A file that was named expressly and is absent gives 42, even though the defaults are back in
    // their place.
    EXPECT_EQ(0, WebServerSetConfigFile(&missing, nullptr));
    EXPECT_EQ(42, Set(kAppWebServer, true));

    ASSERT_EQ(0, Set(kDebugWebServer, true));
    EXPECT_EQ("8015 $other8015\n", m_folder.Read("webserver/debug.conf"));
    uint16_t port = 0;
    // The debug server is already on, so this answers with the port it has, the one written into
    // debug.conf.
    EXPECT_EQ(0, StartDebugWebServer(&port));
    EXPECT_EQ(8015, port);
}

}  // namespace
