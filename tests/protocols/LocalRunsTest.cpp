// Pages in a browser want VIs of this machine.
#include "debugger/ErrorTools.h"
#include "project/InstalledProject.h"
#include "protocols/PluginPanels.h"
#include "saveload/SavedVI.h"
#include "windows/X11.h"

namespace {

// Asks FPCreateNewPluginClient for a panel of a local VI, as a page in a browser would, and checks
// which settings allow it. Each case writes the settings, makes a real X window as the page and
// fills in a PluginInstance that points to it. The returned error, the error in the instance, the
// shown panel and the loaded context must then agree. At last the page is destroyed, and the panel
// must reach kPluginClosed by itself.
class LocalRunsTest : public InstalledProjectTest {
protected:
    void SetUp() override {
        folder.Write("engine.conf", "[QXRT]\ndefaultDataDir=\"" + folder.Path().string() + "\"\n");
        settingsFile = folder / "engine.conf";
        InstalledProjectTest::SetUp();
        gDebugSwitches.unattended = 1;  // nobody says that he trusts the server
    }
    void TearDown() override {
        gDebugSwitches.unattended = 0;
        InstalledProjectTest::TearDown();
    }
};

TEST_F(LocalRunsTest, ShowOnlyForServersThatTheUserTrusts) {
    SaveVI<LoadedVI::Run>(folder, "a.vi", 1, nullptr, 0, true);
    const AutoPath path(P(folder / "a.vi"));
    Display* const browser = XOpenDisplay(nullptr);
    ASSERT_TRUE(browser);
    // Without permission the answer is 53, even if the server is listed. With it, a server that
    // isn't listed gives 43: "lab" doesn't cover "lab7", as whole names count. "lab:LAB7" is a
    // list of two names, and case doesn't matter.
    const struct {
        const char* settings;
        MgErr expected;
        const char* server = "lab7";
    } cases[] = {{"", 53},
                 {"AllowBrowserToRunVIsLocally=False\nTrustedServers=\"lab7\"\n", 53},
                 {"AllowBrowserToRunVIsLocally=True\n", 43},
                 {"AllowBrowserToRunVIsLocally=True\nTrustedServers=\"lab\"\n", 43},
                 {"AllowBrowserToRunVIsLocally=True\nTrustedServers=\"lab:\"\n", 1, ""},
                 {"AllowBrowserToRunVIsLocally=True\nTrustedServers=\"lab:LAB7\"\n", 0}};
    for (const auto& [settings, expected, server] : cases) {
        folder.Write("QXBrowserPlugin.ini", std::string("[QXRT]\n") + settings);
        const Window page = XCreateSimpleWindow(browser, DefaultRootWindow(browser), 0, 0, 300, 200, 0, 0, 0);
        XMapWindow(browser, page);
        // Xlib buffers requests. The window must exist at the X server before its ID goes to code
        // that may use another connection.
        XSync(browser, 0);
        BrowserWindow window = {};
        window.window = reinterpret_cast<void*>(page);
        window.width = window.height = 200;
        PluginInstance panel = {};
        panel.browserWindow = &window;
        std::strcpy(panel.viName, "a.vi");
        panel.server = const_cast<char*>(server);
        panel.localPath = path;
        panel.flags = kPluginMakesWindow | kPluginOwnsInstance | kPluginRunsHere | kPluginLoadsFromPath;
        EXPECT_EQ(expected, FPCreateNewPluginClient(&panel)) << settings;
        EXPECT_EQ(uint32_t(expected), panel.error) << settings;
        EXPECT_EQ(!expected, panel.isPanelShown && panel.childWindow) << settings;
        EXPECT_EQ(!expected, panel.context != nullptr) << "it isn't even loaded " << settings;
        XDestroyWindow(browser, page);
        XSync(browser, 0);
        // The panel learns of its page's end while events are pumped, so it takes some turns. Its
        // status changes through the address given above, so it must be closed before this turn's
        // variables go.
        for (int turn = 0; turn < 100 && panel.status != kPluginClosed; turn++) Pump();
        EXPECT_EQ(uint32_t{kPluginClosed}, panel.status) << settings;
    }
    XCloseDisplay(browser);
}

}  // namespace
