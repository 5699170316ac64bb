#include "tables/Listbox.h"

#include "tables/TableOnPanel.h"

namespace {

class ListboxThreadTest : public TextOnPanelTest {
protected:
    static constexpr int kRowHeight = 16;

    void Make(bool several, std::vector<std::string> items) {
        const Rect outer = {10, 10, 90, 130};
        const TDImpPtr type = several ? MakeArrayTD(1, GetInt32TDR()) : GetInt32TDR();
        listbox = AddControl<Listbox>(panel, kListboxControlClass, type, outer);
        AddTableParts(listbox, outer, false);
        listbox->tableFlags = BaseTable::kNoRowLines | BaseTable::kNoColumnLines;
        listbox->listboxFlags = several ? uint32_t{BaseListbox::kSeveral} : 0;
        listbox->selectionColor = 0x3060C0;
        listbox->focusRow = listbox->lastSelRow = -1;
        ItemTexts& texts = listbox->Data().texts;
        texts.Resize(int32_t(items.size()), 1);
        for (size_t i = 0; i < items.size(); i++) texts.At(int32_t(i), 0) = std::move(items[i]);
        if (!several) *static_cast<int32_t*>(listbox->owner->DataPtr(listbox, 0)) = -1;
        Open();
    }
    void ClickRow(int row, unsigned state = 0) {
        XEvent event = {};
        event.xbutton.window = WGetXWindow(window);
        event.xbutton.x = 40;
        event.xbutton.y = 10 + row * kRowHeight + 6;
        event.xbutton.button = 1;
        event.xbutton.time = m_time += 2000;  // no double click
        for (const int type : {ButtonPress, ButtonRelease}) {
            event.type = type;
            event.xbutton.state = state | (type == ButtonRelease ? unsigned(Button1Mask) : 0u);
            XSendEvent(gDisplay, event.xbutton.window, 0, 0, &event);
        }
        WindowsFixture::Pump();
    }
    std::vector<int32_t> Selected() const { return listbox->SelectedRows(); }
    using Rows = std::vector<int32_t>;

    Listbox* listbox = nullptr;

private:
    Time m_time = 5000;
};

TEST_F(ListboxThreadTest, ChoosesOneItem) {
    Make(false, {"Apple", "Banana", "Blueberry", "Cherry", "Date", "Elderberry", "Fig", "Grape"});
    EXPECT_EQ(Rows{}, Selected());
    ClickRow(1);
    EXPECT_EQ(Rows{1}, Selected());
    ClickRow(1, ControlMask);
    EXPECT_EQ(Rows{}, Selected()) << "it may be empty";
    ClickRow(2);
    Key(XK_Up);
    EXPECT_EQ(Rows{1}, Selected());
    Key(XK_End);
    EXPECT_EQ(Rows{7}, Selected());
    EXPECT_GT(listbox->indexPosRow, 0) << "it is in view";
    listbox->listboxFlags |= BaseListbox::kAnyCase;
    Type("b");  // and again: the next one with it
    EXPECT_EQ(Rows{1}, Selected());
    Type("b");
    EXPECT_EQ(Rows{2}, Selected());
}

TEST_F(ListboxThreadTest, ChoosesSeveral) {
    Make(true, {"a", "b", "c", "d", "e"});
    listbox->Data().disabled = {2};
    ClickRow(1);
    ClickRow(4, ShiftMask);
    EXPECT_EQ((Rows{1, 3, 4}), Selected()) << "but not the disabled one";
    ClickRow(3, ControlMask);
    EXPECT_EQ((Rows{1, 4}), Selected());
    ClickRow(2);
    EXPECT_EQ(Rows{}, Selected());
    Key(XK_a, ControlMask);
    EXPECT_EQ((Rows{0, 1, 3, 4}), Selected());
    listbox->listboxFlags |= BaseListbox::kAtLeastOne;
    ClickRow(0);
    ClickRow(0, ControlMask);
    EXPECT_EQ(Rows{0}, Selected()) << "the last one stays";
}

// A click on the selected item opens it a little later, unless something else happens first.
TEST_F(ListboxThreadTest, ItemsAreEditedInPlace) {
    Make(false, {"one", "two", "three"});
    listbox->listboxFlags |= BaseListbox::kEditsItems;
    ClickRow(1);
    ClickRow(1);
    EXPECT_FALSE(listbox->IsCellEdited());
    ASSERT_TRUE(WindowsFixture::PumpUntil([this] { return listbox->IsCellEdited(); }));
    Type("x");
    Key(XK_KP_Enter);
    EXPECT_EQ("x", listbox->CellText({1, 0}));
    EXPECT_FALSE(listbox->IsCellEdited());
    // Programs change the rows while the user types.
    listbox->EditCell({2, 0});
    Type("y");
    listbox->MoveItems(0, 1);
    listbox->EndCellEdit();
    EXPECT_EQ("y", listbox->CellText({3, 0}));
    EXPECT_EQ("x", listbox->CellText({2, 0}));
    EXPECT_TRUE(listbox->SetCellText({1 << 23, 1 << 20}, "far away") & kReplyFailed);
}

}  // namespace
