/*
 * Checks how UndoItem turns a user's request into the action given to BeginTransaction, and when
 * no step may result. The record that goes with a request tells which menu item or part was used,
 * and NameOfUndoAction makes the action readable. The execution state of the VI matters as well:
 * while a caller has it reserved, changes still go through but leave nothing to undo.
 */
#include "undo/UndoActions.h"

#include "AppTexts.h"
#include "controls/String.h"
#include "panel/TextOnPanel.h"
#include "tdcore/SharedTDs.h"
#include "undo/Backups.h"
#include "undo/Transactions.h"

namespace {

class UndoActionsThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        TextOnPanelTest::SetUp();
        control = AddControl<DDO>(panel, kNumericClass, GetInt32TDR(), {10, 10, 30, 60});
    }
    DDO* control = nullptr;
};

TEST_F(UndoActionsThreadTest, StepsAreNamedForWhatWasDone) {
    const AppTexts texts;
    constexpr int32_t kObjectMenu = 109, kVisibleItemsMenu = 127, kChartMenu = 88, kReinitialize = 6, kXScale = 107;
    // An empty record will do for requests that need no details, such as the color action below.
    const auto action = [&](uint32_t request, const ActionRecord& record = {}) {
        return UndoItem(vi.get(), vi->GetFPHeap(), {}, request, &record);
    };
    const struct {
        int32_t menu, item;
        const char* name;
    } kChosen[] = {{kObjectMenu, kDescriptionItem, "Description"},
                   {kObjectMenu, kReinitialize, "Data Change"},
                   {kVisibleItemsMenu, kXScale, "Visible Items"},
                   {kChartMenu, 1, "Look Change"}};
    for (const auto& one : kChosen) {
        ActionRecord record;
        // Menu and item count together: two items of the object menu give different names.
        record.popUp.menuID = one.menu;
        record.popUp.itemID = one.item;
        EXPECT_EQ(one.name, NameOfUndoAction(action(kPopUpAction, record))) << one.menu;
    }
    ActionRecord record;
    record.partID = kThumbPart;
    EXPECT_EQ("Data Change", NameOfUndoAction(action(kTrackAction, record)));
    // Dragging the thumb changes the value, but a scroll bar only moves the view, so it gets no
    // record at all.
    record.partID = kVerticalBarPart;
    EXPECT_EQ(kNoUndoRecord, action(kTrackAction, record)) << "nothing changes but what shows";
    EXPECT_EQ("Color Change", NameOfUndoAction(action(kColorAction)));
}
TEST_F(UndoActionsThreadTest, WhatACallerHasReservedCanNotBeUndone) {
    ActionRecord record;
    const auto change = [&](int32_t action, int32_t value) {
        EXPECT_EQ(0, BeginTransaction(vi.get(), action, nullptr, kSingle));
        EXPECT_EQ(0, BkUpDSObject(control->heap, control, 0));
        *static_cast<int32_t*>(control->owner->DataPtr(control, 0)) = value;
        return EndTransaction(vi.get());
    };
    EXPECT_EQ(0u, change(UndoItem(vi.get(), vi->GetFPHeap(), {}, kTrackAction, &record), 1));
    vi->Execution().SetExecState(kVIIsReserved);
    // Beginning still answers 0 and the value is written, but ending reports 1 because nothing was
    // recorded.
    EXPECT_EQ(1u, change(UndoItem(vi.get(), vi->GetFPHeap(), {}, kTrackAction, &record), 2));
    vi->Execution().SetExecState(kVIIsIdle);
    // Not even the change made before the reservation can be undone now, although the VI is idle
    // again.
    EXPECT_EQ(1, UndoRedo(vi.get(), kUndo));
}

TEST_F(UndoActionsThreadTest, TypingGoesOnWhereNothingCanBeUndone) {
    auto* const string = AddControl<StdString>(panel, kStringClass, GetStringTDR(), {35, 10, 55, 110});
    Label* const text = AddText(string, kTextPart, string->bounds, kEditable);
    Open();
    // Set before the click, so that the whole of the editing runs without an undo record.
    vi->Execution().SetExecState(kVIIsReserved);  // another program calls it
    ClickAt(20, 45);
    Type("ab");
    EXPECT_EQ("ab", StrOf(text->GetText()));
    // Made idle again before the fixture takes the panel down.
    vi->Execution().SetExecState(kVIIsIdle);
}

}  // namespace
