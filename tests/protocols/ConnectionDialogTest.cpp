// The dialog that asks for a panel of another machine.
#include "AppTexts.h"
#include "dialogs/DialogUser.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/OHExtension.h"
#include "panel/VIWindows.h"
#include "protocols/ViewedPanels.h"

namespace {

using ConnectionDialogThreadTest = DialogUserTest;

TEST_F(ConnectionDialogThreadTest, ItSaysWhyAPanelCannotBeSeen) {
    constexpr int32_t kStatus = 7;
    const AppTexts texts;
    std::string status;
    Answer([&status](WindHandle window) {
        ObjectHeap* const dialog = HeapFromWindow(window);
        const auto pump = [](auto condition) {
            for (const uint32_t start = MilliSecs(); !condition() && MilliSecs() - start < 10000;)
                WindowsFixture::Pump();
        };
        pump([&] { return WIsVisible(window) && DlgGetKbdFocus(dialog) == 1; });
        for (const KeySym key : {XK_x, XK_Tab, XK_Tab, XK_v, XK_Return}) SendKey(window, key), WindowsFixture::Pump();
        pump([&] { return !(status = DlgGetCtrlValText(dialog, kStatus)).empty(); });
        SendKey(window, XK_Escape);
        WindowsFixture::Pump();
    });
    FPShowConnectionDialog();
    EXPECT_NE("", status);
}

}  // namespace
