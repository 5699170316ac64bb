// The dialog that asks for a panel of another machine.
#include <poll.h>

#include "AppTexts.h"
#include "dialogs/DialogUser.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/OHExtension.h"
#include "network/connect.h"
#include "panel/VIWindows.h"
#include "protocols/PanelService.h"
#include "protocols/PanelsByName.h"
#include "protocols/PumpedSocket.h"

namespace {

using ConnectionDialogThreadTest = DialogUserTest;

TEST_F(ConnectionDialogThreadTest, ItSaysWhyAPanelCannotBeSeen) {
    constexpr int32_t kStatus = 7;
    const AppTexts texts;
    std::string status;
    // The answer has to be given before the dialog opens: FPShowConnectionDialog comes back when
    // Escape has closed it, and status is read after that.
    Answer([&status](WindHandle window) {
        ObjectHeap* const dialog = HeapFromWindow(window);
        const auto pump = [](auto condition) {
            // The difference of unsigned times stays right when the clock wraps, and after ten
            // seconds the wait ends, so a missing change fails the test and doesn't hang it.
            for (const uint32_t start = MilliSecs(); !condition() && MilliSecs() - start < 10000;)
                WindowsFixture::Pump();
        };
        pump([&] { return WIsVisible(window) && DlgGetKbdFocus(dialog) == 1; });
        // The x goes to the field with the focus, the v two fields further on, and Return tries to
        // connect.
        for (const KeySym key : {XK_x, XK_Tab, XK_Tab, XK_v, XK_Return}) SendKey(window, key), WindowsFixture::Pump();
        pump([&] { return !(status = DlgGetCtrlValText(dialog, kStatus)).empty(); });
        SendKey(window, XK_Escape);
        WindowsFixture::Pump();
    });
    FPShowConnectionDialog();
    EXPECT_NE("", status);
}

TEST_F(ConnectionDialogThreadTest, ItSaysThatItsUserHasCancelled) {
    constexpr int32_t kStatus = 7;
    ASSERT_EQ(0, GetConnectionManagerService()->Acquire());
    ASSERT_EQ(0, GetFPProtocolService()->Acquire());
    // It listens but accepts nobody, so the connection opens and no greeting follows. That keeps
    // the dialog waiting long enough to be cancelled.
    const int silent = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const std::string port = std::to_string(PumpedSocket::Listen(silent));
    const AppTexts texts;
    std::string status;
    Answer([&](WindHandle window) {
        ObjectHeap* const dialog = HeapFromWindow(window);
        const auto pump = [](auto condition) {
            for (const uint32_t start = MilliSecs(); !condition() && MilliSecs() - start < 10000;)
                WindowsFixture::Pump();
        };
        const auto type = [&](const std::string& keys) {
            for (const char key : keys) SendKey(window, key == '\t' ? XK_Tab : KeySym(key)), WindowsFixture::Pump();
        };
        pump([&] { return WIsVisible(window) && DlgGetKbdFocus(dialog) == 1; });
        type("127.0.0.1 \t" + port + "\tv");
        // The first Return connects, and the second one cancels what the first has begun. Each
        // round waits for its own word in the status.
        for (const char* const text : {"opened", "cancelled"}) {
            SendKey(window, XK_Return);
            pump([&] { return (status = DlgGetCtrlValText(dialog, kStatus)).find(text) != status.npos; });
            EXPECT_NE(status.npos, status.find(text)) << status;
            // A connection that waits to be accepted makes the listening socket readable. As
            // nobody accepts it, the second round expects to find it still there.
            pollfd called = {silent, POLLIN, 0};
            EXPECT_EQ(1, poll(&called, 1, 10000)) << "the blank behind the address is none of it";
        }
        SendKey(window, XK_Escape);
        WindowsFixture::Pump();
    });
    FPShowConnectionDialog();
    close(silent);
    // Released in the reverse order of their acquisition.
    GetFPProtocolService()->Release();
    GetConnectionManagerService()->Release();
}

}  // namespace
