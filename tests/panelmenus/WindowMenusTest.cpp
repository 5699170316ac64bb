/*
 * Checks which of the cut, copy, paste and delete items are enabled as the caret, the selection,
 * the clipboard and a flag of the control change. A menu bar with the four command numbers is hung
 * on the panel's heap. After each change the test has the window update its menus and joins the
 * names of the items that are then enabled.
 */
#include "panelmenus/WindowMenus.h"

#include "controls/String.h"
#include "menus/BaseMenu.h"
#include "menus/MenuItems.h"
#include "panel/TextOnPanel.h"
#include "windows/Selections.h"

namespace {

class WindowMenusThreadTest : public TextOnPanelTest {};

TEST_F(WindowMenusThreadTest, EditCommandsNeedSomethingToWorkOn) {
    constexpr struct {
        const char* name;
        uint32_t number;
    } kCommands[] = {{"cut ", 667}, {"copy ", 668}, {"paste ", 669}, {"delete ", 670}};
    constexpr Rect kPlace = {10, 10, 30, 110};
    auto* const control = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kPlace);
    Label* const text = AddText(control, kTextPart, kPlace, kOneLine | kEditable);
    Open();
    BaseMenu* bar = nullptr;
    ASSERT_EQ(0, NewMenuBar(&bar, nullptr, 0));
    for (const auto& command : kCommands) {
        BaseMenuItem* item = nullptr;
        ASSERT_EQ(0, NewListMenuItem(&item, ShortText(command.name), command.number));
        ASSERT_EQ(0, MenuInsertItem(bar, item, kLastMenuItem));
    }
    SetHeapMenuBar(panel->heap, bar);
    const auto offered = [&] {
        EXPECT_EQ(1, UpdateMenusForWindow(window));
        std::string names;
        for (int32_t i = 0; i < 4; i++) names += MenuGetItem(bar, i + 1)->IsEnabled() ? kCommands[i].name : "";
        return names;
    };
    EXPECT_EQ("", offered());
    // Four cleared bytes make a string of length 0, which leaves nothing to paste.
    const AutoDSHandle<LStrHandle> none(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
    TSetClipboard(none.Get());
    ClickAt(50, 20);
    Type("abc");
    EXPECT_EQ("", offered()) << "only a caret";
    SelectTextRange(text, 0, 3);
    EXPECT_EQ("cut copy delete ", offered());
    CopyTextToClipboard("x");
    EXPECT_EQ("cut copy paste delete ", offered());
    // With this flag the text can be copied but not changed, so copy alone remains.
    control->objFlags |= kObjIndicator;
    EXPECT_EQ("copy ", offered());
    // The heap must let go of the bar before it is disposed.
    SetHeapMenuBar(panel->heap, nullptr);
    DisposeMenu(bar);
}

}  // namespace
