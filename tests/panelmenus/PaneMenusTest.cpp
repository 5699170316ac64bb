/*
 * Checks what panes and splitters offer in their shortcut menus and what the choices do to their
 * flags. OfferOf and Choose both go through InternalPopUp with an ActionRecord: with an empty menu
 * in it the object adds its items, and with the phase kItemChosen it carries one out. The last two
 * tests use real input instead, with keys sent to an open menu and to a question.
 */
#include <X11/keysym.h>

#include "AppTexts.h"
#include "dialogs/DialogUser.h"
#include "menus/BaseMenu.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelOpening.h"
#include "panelmenus/MenuDefinitions.h"
#include "panelmenus/ShortcutMenus.h"
#include "panes/Above.h"
#include "panes/PaneHierarchy.h"
#include "panes/SplitPanel.h"
#include "vi/VIState.h"

namespace {

class PaneMenusTest : public WindowsFixture {
protected:
    void SetUp() override {
        WindowsFixture::SetUp();
        ShutDownQXMenuMgr();  // other tests have menus without texts
        split = std::make_unique<SplitPanel>();
        Furnish(split->a);
        split->vi->SetInstrState(split->vi->GetInstrState() | viPanelIsEdited);
    }
    void TearDown() override {
        // The panel goes first, while the menus and the window system it was made with are still
        // there.
        split.reset();
        ShutDownQXMenuMgr();
        WindowsFixture::TearDown();
    }
    // "Name*" is checked, "Name!" is off, and what is below an item stands in brackets.
    static std::string Text(const BaseMenu* menu) {
        std::string text;
        for (const auto& item : menu->items) {
            if (!text.empty()) text += ", ";
            text += PStrToStdString(item->GetName());
            if (item->GetFlag(kItemChecked)) text += '*';
            // A separator never gets the "!", whether it is enabled or not.
            if (!item->IsEnabled() && !item->GetFlag(kItemSeparator)) text += '!';
            if (item->GetSubMenu()) text += " (" + Text(item->GetSubMenu()) + ")";
        }
        return text;
    }
    static std::string OfferOf(BasicObject* object) {
        BaseMenu* menu = nullptr;
        // The menu is made here and only lent to the object through the record, so it is disposed
        // of here once its text has been taken.
        EXPECT_EQ(0, NewListMenu(&menu, nullptr, 0));
        ActionRecord record;
        record.popUp.menus[0] = menu;
        object->InternalPopUp(record);
        std::string text = Text(menu);
        DisposeMenu(menu);
        return text;
    }
    // Section 1 is the object's own.
    static uint32_t Choose(BasicObject* object, int32_t item, int32_t menuID = 0, int32_t section = 1) {
        ActionRecord record;
        // The record wants the section with its sign turned: section 1 goes in as -1, section 3 as
        // -3.
        record.popUp.section = -section;
        record.popUp.phase = kItemChosen;
        record.popUp.itemID = item;
        record.popUp.menuID = menuID;
        return object->InternalPopUp(record);
    }

    std::unique_ptr<SplitPanel> split;

private:
    AppTexts m_texts;
};

TEST_F(PaneMenusTest, PanesHaveBarsAndASizing) {
    EXPECT_EQ(
        "Visible Items (Label!), -, "
        "Horizontal Scrollbar (Always On*, Always Off, On While Edited), "
        "Vertical Scrollbar (Always On*, Always Off, On While Edited), "
        "Pane Sizing (Scale All Objects with Pane, Keep Out of Scaling of Panel, -, "
        "Keep Objects at Top*, Keep Objects at Bottom, -, Keep Objects at Left*, Keep Objects at Right)",
        OfferOf(split->a));
    // Both scrollbar menus have the same items, so the number of the menu has to say which bar is
    // meant. The other bar keeps its mode.
    EXPECT_EQ(uint32_t{kReplyLookChanged}, Choose(split->a, 462, 243));
    EXPECT_EQ(kBarNever, GetPaneScrollbarMode(split->a, true));
    EXPECT_EQ(kBarAlways, GetPaneScrollbarMode(split->a, false));
    EXPECT_EQ(uint32_t{kReplyLookChanged}, Choose(split->a, 1167));
    EXPECT_EQ(0u, Choose(split->a, 1167)) << "it is so already";
    // The mask leaves only the flags for the edges. Bottom has replaced Top, while Left, checked
    // from the start, stays, as the two directions are chosen separately.
    EXPECT_EQ(uint32_t{Pane::kKeepsBottom | Pane::kKeepsLeft}, split->a->paneFlags & 0xF0);
    Choose(split->a, 1164);
    EXPECT_TRUE(split->a->paneFlags & Pane::kScalesObjects);
}
TEST_F(PaneMenusTest, SplittersOfferWhatThePanesBesideThemDo) {
    // The panes on both sides of the splitter are alike here, so the text of one is expected for
    // both.
    const std::string ofPane = OfferOf(split->b);
    const std::string all = OfferOf(split->level);
    EXPECT_EQ(
        "Visible Items (Label!), "
        "Splitter Sizing (Upper Pane Keeps Its Size*, Lower Pane Keeps Its Size, Both Panes Keep Their Share), "
        "Locked, -, Remove Splitter, Join Panes, -, Upper Pane (" +
            ofPane + "), Lower Pane (" + ofPane + ")",
        all);
    Choose(split->level, 1156);
    EXPECT_EQ(uint32_t{Splitter::kBothScale}, split->level->splitterFlags);
    Choose(split->level, 1162);
    // Locking is a flag beside the sizing and must not wipe it out.
    EXPECT_EQ(uint32_t{Splitter::kBothScale} | Splitter::kLocked, split->level->splitterFlags);
    // The menus of the panes are sections of the splitter's own menu. Section 3 leads to c, so b
    // has to stay as it was.
    Choose(split->level, 1169, 0, 3);
    EXPECT_EQ(0u, split->b->paneFlags);
    EXPECT_EQ(uint32_t{Pane::kKeepsRight}, split->c->paneFlags);
}
TEST_F(PaneMenusTest, ARightClickOpensThemWhereThePanelIsEdited) {
    ASSERT_TRUE(OpenFrontPanel(split->vi.get(), true));
    Pump();
    // The posted procedure is a lambda without captures, which can still use a static variable.
    static WindHandle window;
    window = HeapGetWindow(split->panel->heap);
    // End goes to the menu of the second pane. Three steps up pass the first pane and Join Panes
    // and reach Remove Splitter, as separators are skipped.
    const auto removeIt = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        for (const KeySym key : {XK_End, XK_Up, XK_Up, XK_Up, XK_Return}) SendKey(window, key);
    };
    // Posted before the click, because handling the click does not return until the menu closes.
    // The last function holds the keys back as long as it gives true, that is until a menu is
    // tracked.
    PostUserProcEvent(removeIt, 0, 0, 0, 0, false,
                      [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
    Click(window, 102, 30, 3);
    Pump();
    EXPECT_EQ(split->a, GetHeapRootPane(split->panel->heap));
}

class PaneQuestionsThreadTest : public DialogUserTest {
    const AppTexts m_texts;
};

TEST_F(PaneQuestionsThreadTest, OneObjectFollowsThePaneInPlaceOfAll) {
    const auto vi = MakeVI();
    Pane* const pane = MakeFullPanel(*vi)->GetPane();
    auto* const object = AddToPane<Cosmetic>(pane, kCosmeticClass, {10, 10, 20, 20});
    pane->paneFlags |= Pane::kScalesObjects;
    const auto choose = [&](KeySym answer) {
        // The answer is prepared before the question opens, since ChooseGrowObject returns only
        // when it has been answered. Tab moves to the next button, which Space presses; Escape
        // gives up.
        Answer([=](WindHandle question) { SendKey(question, XK_Tab), SendKey(question, answer); });
        ChooseGrowObject(pane, object);
    };
    choose(XK_Escape);
    EXPECT_EQ(nullptr, pane->growObj);
    choose(XK_space);
    EXPECT_EQ(object, pane->growObj);
    // One object that grows and the scaling of all objects exclude each other.
    EXPECT_FALSE(pane->paneFlags & Pane::kScalesObjects);
    // Choosing the object that grows already takes the choice back, and no question needs an
    // answer this time.
    ChooseGrowObject(pane, object);
    EXPECT_EQ(nullptr, pane->growObj);
}

}  // namespace
