#include "dialogs/TextStyleDialog.h"

#include "AppTexts.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "dialogs/DialogUser.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/TextStyles.h"
#include "menus/Menus.h"
#include "panel/NewObjects.h"
#include "panel/Toolbar.h"
#include "panel/VIWindows.h"
#include "panel/WindowAreas.h"
#include "panel/WindowPicture.h"
#include "vi/VIFactory.h"

namespace {

enum Item : int32_t {
    kCancel = 1,
    kOK,
    kName,
    kKnownSize,
    kSize,
    kPlain = 8,
    kUnderlined = 11,
    kStruckOut,
    kForPanels = 17
};

class TextStyleDialogThreadTest : public DialogUserTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(DialogUserTest::SetUp());
        m_texts = std::make_unique<AppTexts>();
    }
    void TearDown() override {
        SetDefaultTextStyle(kPanelTexts, {gStandardFonts.application, 0, 0});
        m_texts.reset();
        DialogUserTest::TearDown();
    }
    // The user clicks on these as soon as the dialog is there.
    static void ClickItems(const std::vector<int32_t>& items) {
        Answer([items](WindHandle window) {
            WindowsFixture::PumpUntil([window] { return WIsActive(window); });  // else a click only makes it that
            for (const int32_t item : items) {
                Rect r;
                DlgGetItemRect(HeapFromWindow(window), item, &r, 0);
                Click(window, r.left + 8, (r.top + r.bottom) / 2);
                WindowsFixture::Pump();
            }
        });
    }
    struct Look {
        int16_t size = 0, weight = 0;
        uint16_t style = 0;
    };
    static Look LookOf(int32_t font) {
        Look look;
        TGetFontInfo(font, nullptr, &look.size, &look.style, &look.weight);
        return look;
    }

private:
    std::unique_ptr<AppTexts> m_texts;
};

TEST_F(TextStyleDialogThreadTest, TheUserChoosesAFont) {
    const int32_t application = gStandardFonts.application;
    int32_t font = application;
    ClickItems({kUnderlined, kOK});
    EXPECT_TRUE(TextStyleDialog(&font, nullptr, nullptr, "Fonts"));
    EXPECT_TRUE(LookOf(font).style & kUnderline);
    EXPECT_EQ(application, GetDefaultTextStyle(kPanelTexts).font);
    const int32_t underlined = font;
    ClickItems({kPlain, kCancel});
    EXPECT_FALSE(TextStyleDialog(&font, nullptr, nullptr, {}));
    EXPECT_EQ(underlined, font);
    TDisposeFont(font);
    ClickItems({kForPanels, kOK});
    EXPECT_TRUE(TextStyleDialog(&font, nullptr, nullptr, {}));
    EXPECT_EQ(underlined, GetDefaultTextStyle(kPanelTexts).font);
    TDisposeFont(font);
    TDisposeFont(underlined);
}

TEST_F(TextStyleDialogThreadTest, TheArrowKeysGoOnChangingTheSize) {
    int32_t font = gStandardFonts.application;
    const int32_t before = LookOf(font).size;
    Answer([](WindHandle window) {
        DlgSetKbdFocus(HeapFromWindow(window), kSize, 0, INT_MAX);
        for (const KeySym key : {XK_Up, XK_Up, XK_Return}) SendKey(window, key), WindowsFixture::Pump();
    });
    EXPECT_TRUE(TextStyleDialog(&font, nullptr, nullptr, {}));
    EXPECT_EQ(before + 2, LookOf(font).size);
    TDisposeFont(font);
}

// Its menu has sizes, and behind them "Smaller" and "Larger".
TEST_F(TextStyleDialogThreadTest, SizesComeFromAMenu) {
    int32_t font = gStandardFonts.application;
    const int16_t before = LookOf(font).size;
    Answer([](WindHandle window) {
        WindowsFixture::PumpUntil([window] { return WIsActive(window); });
        const auto choose = [](uint64_t its, uint64_t, uint64_t, uint64_t) {
            for (const KeySym key : {XK_End, XK_Return}) SendKey(reinterpret_cast<WindHandle>(its), key);
        };
        PostUserProcEvent(choose, reinterpret_cast<uint64_t>(window), 0, 0, 0, false,
                          [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
        Rect r;
        DlgGetItemRect(HeapFromWindow(window), kKnownSize, &r, 0);
        Click(window, r.left + 8, r.top + 8);
        WindowsFixture::Pump();
        Press(window, vkReturn);
    });
    EXPECT_TRUE(TextStyleDialog(&font, nullptr, nullptr, {}));
    EXPECT_EQ(before + 1, LookOf(font).size);
    TDisposeFont(font);
}

TEST_F(TextStyleDialogThreadTest, TheToolbarsRingIsForNewTextsAndForTheEditedOne) {
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    const SuperCluster* const panel = MakeFullPanel(*vi, {0, 0, 200, 600});
    ObjectHeap* const heap = panel->heap;
    vi->windowFlags = kFrameStatePanel;
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    WindowsFixture::Pump();
    Rect toolbar, band;
    ASSERT_TRUE(GetStatePanelRect(heap, &toolbar, &band));
    WEvent press = {};
    press.what = weMouseDown;
    press.window = HeapGetWindow(heap);
    press.input.where = {int16_t(band.top + 10), int16_t(band.left + 160)};
    EXPECT_FALSE(ToolbarMouseDown(heap, press)) << "nobody edits the panel";
    vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);

    ClickItems({kUnderlined, kOK});
    EXPECT_TRUE(ToolbarMouseDown(heap, press));
    const int32_t underlined = GetDefaultTextStyle(kPanelTexts).font;
    EXPECT_TRUE(LookOf(underlined).style & kUnderline);
    EXPECT_EQ(0u, PixelsLeftBehind(HeapGetWindow(heap)));
    PlaceLabelWithText(heap, {100, 100}, "note", false);
    auto* const label = static_cast<Label*>(panel->GetPane()->zPlaneList->At(0));
    ASSERT_TRUE(ObjIsKindOf(label, kLabelClass));
    SelectTextRange(label, 0, INT32_MAX);
    ASSERT_EQ(label, EditedLabel(heap));
    EXPECT_EQ(underlined, TGetFont(label->textRec));

    ClickItems({kStruckOut, kOK});
    EXPECT_TRUE(ToolbarMouseDown(heap, press));
    EXPECT_TRUE(LookOf(TGetFont(label->textRec)).style & kStrikeout);
    EXPECT_EQ(underlined, GetDefaultTextStyle(kPanelTexts).font);
}

}  // namespace
