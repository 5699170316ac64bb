/*
 * Checks on real pixels whether a panel carries a picture in its corner, for several flags of its
 * VI. Each case makes a new VI and panel, opens the window and looks, then scrolls and looks
 * again.
 */
#include "protocols/PanelNotices.h"

#include "AppTexts.h"
#include "context/Contexts.h"
#include "panel/TextOnPanel.h"
#include "panes/Pane.h"
#include "vi/VIFlags.h"

namespace {

struct PanelNoticesThreadTest : TextOnPanelTest {
    // Compares two points of the same row, 16 and 60 pixels from the right edge: a picture covers
    // the first but not the second, so different colors mean a mark.
    bool IsMarked() const {
        const Rect content = HeapWindowRect(panel->heap);
        return WindowsFixture::PixelAt(window, content.right - 16, content.bottom - 16) !=
               WindowsFixture::PixelAt(window, content.right - 60, content.bottom - 16);
    }
};

TEST_F(PanelNoticesThreadTest, APictureInTheCornerMarksSomePanels) {
    const AppTexts texts;
    const TestContext context;
    const struct {
        VIFlags flags;
        bool isOfApplication, isMarked;
    } cases[] = {{{}, false, false},
                 {MakeVIFlags(0x10000000), false, true},
                 {MakeVIFlags(0x8000000), false, true},
                 {MakeVIFlags(0x8000000), true, false}};
    for (const auto& c : cases) {
        vi.reset(NewTestVI("Marked.vi", context));
        panel = MakeFullPanel(*vi, {0, 0, 200, 300});
        vi->flags |= c.flags;
        if (c.isOfApplication) vi->flags2 |= vi2PartOfApplication;
        Open();
        EXPECT_EQ(c.isMarked, IsMarked());
        SetPaneOrigin(panel->GetPane(), {0, 0});
        ScrollPane(panel->GetPane(), 10, 0);
        WindowsFixture::Pump();
        EXPECT_EQ(c.isMarked, IsMarked()) << "it stays there";
    }
    // The fixture's VI would outlive the local context it was made with, so it goes first.
    vi.reset();
}

}  // namespace
