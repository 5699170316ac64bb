/*
 * Checks undo and redo of changes to front panel controls. A change is made between
 * BeginTransaction and EndTransaction, and BkUpDSObject must run before the new value is written,
 * because what it keeps is what UndoRedo puts back. EndTransaction answers 0 when a step was
 * recorded and 1 when there was nothing to record; UndoRedo answers 0 for a step taken and 1 when
 * none is left. The cases go from whole steps and groups, through the limits on count and memory,
 * to single array elements and the events a running program gets.
 */
#include "panelmenus/Above.h"
#include "undo/Transactions.h"

#include "AppTexts.h"
#include "controls/ArrayBlock.h"
#include "controls/ArrayOnPanel.h"
#include "controls/Boolean.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/ObjectData.h"
#include "menus/BaseMenu.h"
#include "menus/MenuItems.h"
#include "menus/Menus.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "panel/EventPanel.h"
#include "panel/TextOnPanel.h"
#include "panelmenus/MenuDefinitions.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "undo/Backups.h"
#include "undo/History.h"
#include "vi/VIKinds.h"

namespace {

constexpr int32_t kDataChange = 12, kEditItemsMenu = 42;

class UndoThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        TextOnPanelTest::SetUp();
        control = AddControl<DDO>(panel, kNumericClass, GetInt32TDR(), {10, 10, 30, 60});
        other = AddControl<DDO>(panel, kNumericClass, GetInt32TDR(), {40, 10, 60, 60});
    }
    // A reference into the panel's data, reached through the owner of the control. It is looked up
    // anew on every call, so it also holds after undo or a resize has moved the data.
    static int32_t& Value(DDO* of) { return *static_cast<int32_t*>(of->owner->DataPtr(of, 0)); }
    void Set(DDO* which, int32_t value) {
        // The backup has to come first: taken after the write, it would keep the new value and
        // undo would change nothing.
        EXPECT_EQ(0, BkUpDSObject(which->heap, which, 0));
        Value(which) = value;
    }
    // One complete transaction around one write. The mode decides whether it becomes a step of its
    // own or part of a group.
    void Change(DDO* which, int32_t value, int32_t mode = kSingle) {
        EXPECT_EQ(0, BeginTransaction(vi.get(), kDataChange, nullptr, mode));
        Set(which, value);
        EXPECT_EQ(0u, EndTransaction(vi.get()));
    }
    DDO *control = nullptr, *other = nullptr;
};

TEST_F(UndoThreadTest, StepsAreTakenBackAndDoneAgain) {
    for (const int32_t value : {1, 2, 3}) Change(control, value);
    // The values were 0, 1, 2, 3, so three undos show 2, 1 and 0, and a fourth finds nothing.
    for (const int32_t expected : {2, 1, 0}) {
        EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
        EXPECT_EQ(expected, Value(control));
    }
    EXPECT_EQ(1, UndoRedo(vi.get(), kUndo)) << "there is nothing more";
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo));
    EXPECT_EQ(1, Value(control));

    // An empty transaction records no step and must leave the redo list alone. Only the first
    // backup inside a transaction drops it, which the second half checks by asking for the redo
    // name before and after Set.
    BeginTransaction(vi.get(), kDataChange, nullptr, kSingle);
    EXPECT_EQ(1u, EndTransaction(vi.get())) << "nothing has changed";
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo)) << "so there is still something to redo";
    EXPECT_EQ(2, Value(control));
    BeginTransaction(vi.get(), kDataChange, nullptr, kSingle);
    std::string name;
    EXPECT_TRUE(GetRedoItemName(vi.get(), &name));
    Set(other, 7);
    EXPECT_FALSE(GetRedoItemName(vi.get(), &name)) << "but not after a change";
    EXPECT_EQ(1, UndoRedo(vi.get(), kRedo));
}

TEST_F(UndoThreadTest, AGroupIsOneStepAndAFailedActionNone) {
    Change(control, 1);
    // Three transactions on two controls make one step: a single undo takes control from 3 to 1
    // and other from 5 to 0. The change to 1 before them stays a step of its own.
    Change(control, 2, kFirstOfGroup);
    Change(other, 5, kOneMoreOfGroup);
    Change(control, 3, kOneMoreOfGroup);
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_EQ(1, Value(control));
    EXPECT_EQ(0, Value(other));
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo));
    EXPECT_EQ(3, Value(control));
    EXPECT_EQ(5, Value(other));

    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    BeginTransaction(vi.get(), kDataChange, nullptr, kSingle);
    // Two changes of the same control in one transaction. Aborting must bring back 1, the value
    // before the first, and not 9, the value before the second.
    Set(control, 9);
    Set(control, 10);
    AbortTransaction(vi.get());
    EXPECT_EQ(1, Value(control)) << "from before the first change";
    // A change makes redo unavailable, as the case above shows, but an aborted one has to give it
    // back: the group is redone and control is 3 again.
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo)) << "what was undone can still be redone";
    EXPECT_EQ(3, Value(control));
}

struct UndoOfMethodsThreadTest : PanelProgramsTest {};
TEST_F(UndoOfMethodsThreadTest, TheSignatureFollowsAControlThatBecomesAnIndicator) {
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kMethodVI, {}, nullptr));
    auto& method = static_cast<MethodVI&>(*vi);
    DDO* const control = AddControl<DDO>(MakeFullPanel(*vi), kNumericClass, GetInt32TDR(), {10, 10, 30, 60});
    auto* const terminal = static_cast<FPDCO*>(control->owner);
    terminal->conNum = 2;
    method.signature = std::make_unique<MethodSignature>();
    // A pair holds the terminal number of the input and of the output, with -1 for none. Terminal
    // 2 starts as an input.
    method.signature->pairs = {{2, -1}};
    EXPECT_EQ(0, BeginTransaction(vi.get(), kDataChange, nullptr, kSingle));
    // The case makes no backup itself, so SetIndicator has to record both the change and the
    // signature that follows from it. Otherwise EndTransaction would answer 1.
    terminal->SetIndicator(true);
    EXPECT_EQ(-1, method.signature->pairs[0].input);
    EXPECT_EQ(2, method.signature->pairs[0].output);
    EXPECT_EQ(0u, EndTransaction(vi.get()));
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_EQ(2, method.signature->pairs[0].input);
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo));
    EXPECT_EQ(2, method.signature->pairs[0].output);
}

TEST_F(UndoThreadTest, EachClickIsAStepOfItsOwn) {
    DDO* buttons[2];
    for (const int16_t i : {0, 1}) {
        // The order is top, left, bottom, right. The buttons span 10 to 40 and 50 to 80 across, so
        // clicks at 25 and 65 hit the first and the second. The casts are needed because braces do
        // not allow an int to be narrowed.
        const Rect place = {70, int16_t(10 + 40 * i), 90, int16_t(40 + 40 * i)};
        buttons[i] = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), place);
        AddPart<MultiCosmetic>(buttons[i], kMultiCosmeticClass, kButtonPart, place);
    }
    const auto isOn = [&](int i) { return *static_cast<uint8_t*>(buttons[i]->owner->DataPtr(buttons[i], 0)) != 0; };
    Open();
    // First on, second on, first off again. Undo goes back through them in reverse: first on,
    // second off, first off.
    for (const int x : {25, 65, 25}) ClickAt(x, 80);
    EXPECT_FALSE(isOn(0));
    EXPECT_TRUE(isOn(1));
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_TRUE(isOn(0));
    EXPECT_TRUE(isOn(1));
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_TRUE(isOn(0));
    EXPECT_FALSE(isOn(1));
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_FALSE(isOn(0));
}

TEST_F(UndoThreadTest, OnlyTheLastStepsAreKept) {
    constexpr int32_t kMost = 99;
    // Makes 104 changes, of which the last 99 are kept. Undoing them all takes the value from 104
    // down to 5, since the steps that led to 1 through 5 have been dropped.
    for (int32_t i = 1; i <= kMost + 5; i++) Change(control, i);
    int32_t steps = 0;
    while (!UndoRedo(vi.get(), kUndo)) steps++;
    EXPECT_EQ(kMost, steps);
    EXPECT_EQ(5, Value(control));
    // At this point 99 steps could be redone, so this shows that purging clears the redo side too.
    PurgeUndo(vi.get());
    EXPECT_EQ(1, UndoRedo(vi.get(), kRedo));
}

TEST_F(UndoThreadTest, LargeValuesDoNotFillTheMemory) {
    // 104857600 bytes, so each backup of the text weighs about as much as the whole text.
    constexpr int32_t kBytes = 100 << 20;
    auto* const large = AddControl<DDO>(panel, kStringClass, GetStringTDR(), {70, 10, 90, 60});
    // Points at the place of the handle in the panel's data and not at the text itself. Reading
    // through it gives the current text even if undo has put another handle there.
    auto* const text = static_cast<LStrHandle*>(large->owner->DataPtr(large, 0));
    *text = reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t) + kBytes));
    (**text)->cnt = kBytes;
    for (uint8_t i = 1; i <= 5; i++) {
        EXPECT_EQ(0, BeginTransaction(vi.get(), kDataChange, nullptr, kSingle));
        EXPECT_EQ(0, BkUpDSObject(large->heap, large, 0));
        (**text)->str[0] = i;
        EXPECT_EQ(0u, EndTransaction(vi.get()));
    }
    int steps = 0;
    while (!UndoRedo(vi.get(), kUndo)) steps++;
    // The limit here is memory and not the count of 99: of five steps only the newest two remain.
    // They take the first byte from 5 to 4 and then to 3.
    EXPECT_EQ(2, steps);
    EXPECT_EQ(3, (**text)->str[0]);
}

TEST_F(UndoThreadTest, ManySmallTextsCountWithTheirMemory) {
    // A text of one character has just 5 bytes of content, a count and the character. The backup
    // must also count what each separate block costs, or many small texts would slip past the
    // memory limit.
    constexpr int32_t kTexts = 1000;
    auto* const table = AddControl<DDO>(panel, kTableControlClass, MakeArrayTD(1, GetStringTDR()), {70, 10, 90, 60});
    QXDataPtr value = {ObjGetTDR(table), table->owner->DataPtr(table, 0)};
    ASSERT_EQ(0, value.SetArraySize(kTexts));
    for (int32_t i = 0; i < kTexts; i++) ASSERT_EQ(0, value.Element(i).SetString("1"));
    EXPECT_EQ(0, BeginTransaction(vi.get(), kDataChange, nullptr, kSingle));
    EXPECT_EQ(0, BkUpDSObject(table->heap, table, 0));
    EXPECT_EQ(0u, EndTransaction(vi.get()));
    // Looks into the history itself, as the size is not visible through undo. The bound is more
    // than 60000 bytes for 1000 texts.
    EXPECT_LT(size_t{60 * kTexts}, HistoryOf(vi.get())->done.back().backups.at(0).Bytes());
}

// What a program has written to the rest of a value meanwhile stays.
class UndoPartsThreadTest : public UndoThreadTest {
protected:
    using Numbers = std::vector<int32_t>;

    void MakeArray(int32_t dimensions, const Numbers& sizes, const Numbers& values) {
        array = AddNumberArray(panel, dimensions, 3, 3);
        Write(sizes, values);
    }
    // Writes as a running program does, straight into the data and with no backup, so the history
    // knows nothing of it. The sizes need one or two entries, and there must be as many values as
    // their product.
    void Write(const Numbers& sizes, const Numbers& values) {
        QXDataPtr all = All();
        EXPECT_EQ(0, sizes.size() == 1 ? all.SetArraySize(sizes[0]) : all.SetArraySize2D(sizes[0], sizes[1]));
        // The element pointer is fetched after the resize, because growing an array can move its
        // data.
        std::ranges::copy(values, static_cast<int32_t*>(all.ArrayElementPtr().data));
    }
    // GoToCell makes the array's one element object stand for the given cell, row first, so that
    // Change then works on that cell. For a 1-D array the row is 0.
    void ChangeIn(Point cell, int32_t value) {
        array->GoToCell(cell);
        Change(array->Element(), value);
    }
    QXDataPtr All() const { return {ObjGetTDR(array), array->owner->DataPtr(array, 0)}; }
    Numbers Sizes() const { return ArraySizes(All()); }
    Numbers Values() const {
        const auto* const values = static_cast<const int32_t*>(All().ArrayElementPtr().data);
        return {values, values + All().ArrayElementCount()};
    }
    IndexArray* array = nullptr;
};
TEST_F(UndoPartsThreadTest, AnElementComesBackByItself) {
    MakeArray(1, {3}, {1, 2, 3});
    ChangeIn({0, 1}, 7);
    // The array was 1, 7, 3 after the change, and the program has since replaced everything but
    // the 7. Undo may only turn index 1 back into 2 and must leave 10, 30 and 40.
    Write({4}, {10, 7, 30, 40});
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_EQ((Numbers{10, 2, 30, 40}), Values());
    Write({2}, {5, 2});
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo));
    EXPECT_EQ((Numbers{5, 7}), Values());
    // Index 1 no longer exists. The step still counts as taken, with answer 0, but it must not
    // write or grow anything.
    Write({1}, {6});
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo)) << "the element has gone";
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo));
    EXPECT_EQ(Numbers{6}, Values());
}
TEST_F(UndoPartsThreadTest, AnArrayThatGrewForAnElementLosesOnlyThat) {
    MakeArray(2, {1, 2}, {1, 2});
    // Row 1, column 2 lies outside the 1 by 2 array, so it grows to 2 by 3. The new value lands at
    // 1 * 3 + 2 = 5, and the other new cells are 0.
    ChangeIn({1, 2}, 7);
    const Numbers grown = {1, 2, 0, 0, 0, 7};
    EXPECT_EQ(grown, Values());
    Write({2, 3}, {10, 2, 0, 0, 0, 7});
    // The size is still the one the change made, so undo shrinks the array back to 1 by 2. The 10
    // that the program wrote into the part that remains is kept.
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_EQ((Numbers{1, 2}), Sizes());
    EXPECT_EQ((Numbers{10, 2}), Values());
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo));
    EXPECT_EQ((Numbers{2, 3}), Sizes());
    EXPECT_EQ((Numbers{10, 2, 0, 0, 0, 7}), Values());
    // The array is 3 by 3 now, a size the change did not make. Undo therefore leaves the size and
    // only sets index 5 back to 0.
    Write({3, 3}, {1, 2, 3, 4, 5, 7, 8, 9, 10});
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo)) << "the program has another size for it now";
    EXPECT_EQ((Numbers{1, 2, 3, 4, 5, 0, 8, 9, 10}), Values());
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo));
    EXPECT_EQ((Numbers{1, 2, 3, 4, 5, 7, 8, 9, 10}), Values());
}
TEST_F(UndoPartsThreadTest, EarlierChangesOfTheSameStepComeBackToo) {
    MakeArray(1, {2}, {1, 2});
    EXPECT_EQ(0, BeginTransaction(vi.get(), kDataChange, nullptr, kSingle));
    // Index 1 is changed twice, with a growth to index 2 between: 2 becomes 7 and then 12, and the
    // new element becomes 5.
    for (const int16_t column : {1, 2, 1}) {
        array->GoToCell({0, column});
        Set(array->Element(), 5 + Value(array->Element()));
    }
    Set(control, 3);
    QXDataPtr old;
    // Must give the whole array as it was before the transaction: two elements, with 2 at index 1
    // and not the 7 from halfway. The copy belongs to the caller, hence Dispose below.
    EXPECT_EQ(0, GetBkUpData(panel->heap, array, &old));
    EXPECT_EQ(2, old.ArrayElementCount());
    EXPECT_EQ(2, old.Element(1).GetInt32());
    EXPECT_EQ(0, old.Dispose());
    EXPECT_EQ(0u, EndTransaction(vi.get()));
    EXPECT_EQ((Numbers{1, 12, 5}), Values());
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_EQ((Numbers{1, 2}), Values());
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo));
    EXPECT_EQ((Numbers{1, 12, 5}), Values());
}

// Programs hear of it as of any other change.
using UndoEventsThreadTest = EventPanelTest;
TEST_F(UndoEventsThreadTest, TheProgramGetsTheOldValueBack) {
    EventStructure events(Header(), {{1, 0, kValueChangeEvent, kOfControl, boolean->uid}});
    ::Click(window, 25, 15);
    EXPECT_TRUE(Ends());
    ASSERT_EQ(1, events.TakeAndFinish());
    const AppTexts texts;
    std::string name;
    // The history gives the bare name of the action. The menu item puts Undo in front of it, which
    // is checked further down.
    EXPECT_TRUE(GetUndoItemName(&program->vi, &name));
    EXPECT_EQ("Data Change", name);
    ASSERT_EQ(kErrNone, MakeAppMenu(kEditItemsMenu));
    BaseMenu* const menu = MenuMgrGetMenu(kEditItemsMenu);
    UpdateAppCommands(boolean->heap, menu);
    EXPECT_EQ("Undo Data Change", PStrToStdString(menu->At(1)->GetName()));
    EXPECT_EQ(0, UndoRedo(&program->vi, kUndo));
    EXPECT_EQ(0, *static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0)));
}
TEST_F(UndoEventsThreadTest, WhatAProgramAnswersIsUndoneByItself) {
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    constexpr Rect place = {40, 20, 60, 80};
    auto* const button = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), place);
    AddPart<MultiCosmetic>(button, kMultiCosmeticClass, kButtonPart, place);
    auto* const number = AddControl<DDO>(panel, kNumericClass, GetInt32TDR(), {70, 20, 90, 80});
    const auto isOn = [&] { return *static_cast<uint8_t*>(button->owner->DataPtr(button, 0)) != 0; };
    auto* const value = static_cast<int32_t*>(number->owner->DataPtr(number, 0));
    ::Click(window, 25, 50);
    WindowsFixture::Pump();
    EXPECT_TRUE(isOn());
    // No transaction is open here, yet the backup must become a step of its own and not join the
    // click before it. The first undo then resets the number and leaves the button on.
    EXPECT_EQ(0, BkUpDSObject(Panel(), number, 0));  // as for a value that raises an event
    *value = 5;
    EXPECT_EQ(0, UndoRedo(&program->vi, kUndo));
    EXPECT_EQ(0, *value);
    EXPECT_TRUE(isOn());
    EXPECT_EQ(0, UndoRedo(&program->vi, kUndo));
    EXPECT_FALSE(isOn());
    EndProgram();
}

TEST_F(UndoEventsThreadTest, TheProgramHearsOfTheElementThatComesBack) {
    IndexArray* const array = AddNumberArray(static_cast<SuperCluster*>(HeapExtension(Panel())->root), 1, 1, 2);
    EventStructure events(Header(), {{1, 0, kValueChangeEvent, kOfControl, array->element->uid},
                                     {2, 0, kValueChangeEvent, kOfControl, array->uid}});
    constexpr int32_t kDataChange = 12;
    array->GoToCell({0, 1});
    EXPECT_EQ(0, BeginTransaction(&program->vi, kDataChange, nullptr, kSingle));
    void* const value = array->DataPtr(array->element, 0);
    ASSERT_EQ(0, BkUpDSObject(Panel(), array->element, 0));
    *static_cast<int32_t*>(value) = 5;
    EXPECT_TRUE(RaiseValueChange(array));
    EXPECT_EQ(0u, EndTransaction(&program->vi));
    // The element's own case comes first, then that of the array, and then -43 instead of a third
    // event.
    for (const int32_t expected : {1, 2, -43}) EXPECT_EQ(expected, events.TakeAndFinish());
    // Scrolls the changed element out of the place where it was edited. The event raised by undo
    // must still be about that element.
    array->SetFirstIndices({3});
    EXPECT_EQ(0, UndoRedo(&program->vi, kUndo));
    // Take and not TakeAndFinish, since the old and new values have to be read before Done. Undo
    // reports them the other way round: 5 is old and 0 is new.
    ASSERT_EQ(1, events.Take());
    EXPECT_EQ(5, *static_cast<const int32_t*>(events.Event<ValueChangedD>().oldValue));
    EXPECT_EQ(0, *static_cast<const int32_t*>(events.Event<ValueChangedD>().newValue));
    events.Done();
    for (const int32_t expected : {2, -43}) EXPECT_EQ(expected, events.TakeAndFinish());
    EndProgram();
}

}  // namespace
