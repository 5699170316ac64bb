/*
 * Checks that a control's value, range and scroll position survive when another control replaces
 * it or its type changes. AddTransactInfo notes for a control where its data comes from,
 * GetTransactInfo looks that up, PreserveData carries the data over for one VI and uses the note
 * up, and ProcessTransactions drops notes by VI, heap or control. The notes are shared by all
 * panels, so one VI's note can name a control of another. The tests change types and flags by hand
 * and then call PreserveData.
 */
#include "heapobjs/PreserveData.h"

#include "controls/ArrayOnPanel.h"
#include "controls/DataRanges.h"
#include "controls/String.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "undo/Transactions.h"

namespace {

class PreserveDataThreadTest : public TextOnPanelTest {
protected:
    template <class T>
    T* Add(int32_t classId, const TDImpPtr& type) const {
        return AddControl<T>(panel, classId, type, {10, 10, 30, 60});
    }
    // The range is given in the order of RangeItem: minimum, maximum, increment. MakeRange has to
    // come first, as it makes the items that are then filled; those beyond the end of a shorter
    // list keep what it gave them.
    StdNumeric* AddNumber(const TDImpPtr& type, const std::vector<double>& range = {}) const {
        auto* const number = Add<StdNumeric>(kNumericClass, type);
        EXPECT_EQ(0, number->MakeRange());
        for (size_t i = 0; i < range.size(); i++) number->GetRangeItem(StdNumeric::RangeItem(i)).SetDouble(range[i]);
        return number;
    }
    // Mode 0 and mode 1 address two separate values of the same control. The pointer leads into
    // the live data, so tests ask for it anew after each PreserveData.
    static QXDataPtr Value(DDO* of, int32_t mode = 0) { return {ObjGetTDR(of), of->owner->DataPtr(of, mode)}; }
    // A note alone isn't all that a replacement leaves behind: the owner's flag says that a type
    // below it changed. ANewTypeKeepsWhatItCan sets just the flag, without a note.
    static void Note(DDO* control, DDO* source, uint32_t flags = kDataSource) {
        EXPECT_EQ(0, AddTransactInfo(control, source, flags));
        control->owner->objFlags |= kObjTypeChanged;
    }
};

TEST_F(PreserveDataThreadTest, NotesAreFoundUntilTheirPanelIsDone) {
    DDO *const a = AddNumber(GetInt32TDR()), *const b = AddNumber(GetInt32TDR()), *const c = AddNumber(GetInt32TDR());
    EXPECT_EQ(uint32_t{kNoTransact}, GetTransactInfo(a).flags);
    AddTransactInfo(a, b, kNewType);
    // A second note for the same control adds to the first: the extra 77 is taken over, and the
    // null source doesn't wipe out b.
    AddTransactInfo(a, nullptr, 0, 77);
    EXPECT_EQ(b, GetTransactInfo(a).source);
    EXPECT_EQ(77u, GetTransactInfo(a).extra);
    AddTransactInfo(b, nullptr, kReplacement);
    AddTransactInfo(b, c, kDataSource);
    EXPECT_EQ(nullptr, GetTransactInfo(b).source) << "what comes later doesn't count";

    // This control belongs to another VI but names one of the first panel as its source, so its
    // note must outlive the first VI's own notes and go only when the source's heap does.
    const std::unique_ptr<VirtualInstrument> other(CreateVI(kStandardVI, {}, nullptr));
    DDO* const elsewhere = AddControl<DDO>(MakeFullPanel(*other), kBooleanClass, GetBooleanTDR(), {});
    AddTransactInfo(elsewhere, a, kDataSource);
    EXPECT_TRUE(IsTransactSourceHeap(panel->heap));
    EXPECT_EQ(0, ProcessTransactions(vi.get()));
    EXPECT_EQ(uint32_t{kNoTransact}, GetTransactInfo(a).flags);
    EXPECT_EQ(a, GetTransactInfo(elsewhere).source);
    EXPECT_EQ(0, ProcessTransactions(nullptr, panel->heap));
    EXPECT_EQ(nullptr, GetTransactInfo(elsewhere).source) << "nor as a source";
    EXPECT_EQ(1, ProcessTransactions(nullptr));
}
TEST_F(PreserveDataThreadTest, ASourceHeapGoesWithTheLastThatNeedsIt) {
    DDO *const a = AddNumber(GetInt32TDR()), *const b = AddNumber(GetInt32TDR());
    ObjectHeap* const kept = NewObjHeap(kPanelHeap, 0, 10);
    auto* const source = static_cast<DDO*>(NewObject(kept, 0, kBooleanClass));
    // Only a's note owns the heap, yet b's needs it too. Dropping a's note must therefore leave
    // the heap alive, and the heap is freed with b's, although that one was never marked as its
    // owner.
    AddTransactInfo(a, source, kDataSource | kOwnsSourceHeap);
    AddTransactInfo(b, source, kDataSource);
    EXPECT_EQ(0, ProcessTransactions(nullptr, nullptr, a));
    EXPECT_TRUE(IsValidObjHeap(kept));
    EXPECT_EQ(source, GetTransactInfo(b).source);
    EXPECT_EQ(0, ProcessTransactions(vi.get()));
    EXPECT_FALSE(IsValidObjHeap(kept));
}

TEST_F(PreserveDataThreadTest, AnotherControlTakesOverValueAndRange) {
    StdNumeric *const old = AddNumber(GetFloat64TDR(), {-20.5, 300, 0.5}), *const now = AddNumber(GetInt32TDR());
    Value(old).SetDouble(7);
    Value(old, 1).SetDouble(3);
    Note(now, old);
    // With this flag PreserveData succeeds without doing anything and keeps the note, so that the
    // same call works once the flag is cleared.
    vi->flags3 |= vi3KeepsNothing;
    EXPECT_EQ(0, PreserveData(vi.get()));
    EXPECT_EQ(old, GetTransactInfo(now).source) << "for later";
    vi->flags3 &= ~vi3KeepsNothing;
    EXPECT_EQ(0, PreserveData(vi.get()));
    EXPECT_EQ(7, Value(now).GetInt32());
    EXPECT_EQ(3, Value(now, 1).GetInt32());
    // Converting to integers turns -20.5 into -20, but the increment of 0.5 becomes 1 and not 0.
    EXPECT_EQ(-20, now->GetRangeItem(StdNumeric::kMinimum).GetInt32());
    EXPECT_EQ(300, now->GetRangeItem(StdNumeric::kMaximum).GetInt32());
    EXPECT_EQ(1, now->GetRangeItem(StdNumeric::kIncrement).GetInt32());
    EXPECT_EQ(uint32_t{kNoTransact}, GetTransactInfo(now).flags);
    Value(old).SetDouble(9);
    EXPECT_EQ(0, PreserveData(vi.get()));
    EXPECT_EQ(7, Value(now).GetInt32()) << "that was once";

    // Neither range was narrowed, so the new control gets the full range of its own type, 0 to
    // 65535, rather than the limits of an 8-bit integer.
    StdNumeric *const small = AddNumber(GetInt8TDR()), *const large = AddNumber(GetUInt16TDR());
    Note(large, small);
    EXPECT_EQ(0, PreserveData(vi.get()));
    EXPECT_EQ(0, large->GetRangeItem(StdNumeric::kMinimum).GetInt32());
    EXPECT_EQ(65535, large->GetRangeItem(StdNumeric::kMaximum).GetInt32()) << "the whole type, as before";
}
TEST_F(PreserveDataThreadTest, ANewTypeKeepsWhatItCan) {
    StdNumeric* const number = AddNumber(GetFloat64TDR());
    Value(number).SetDouble(7.25);
    // No other control is involved here: the type is exchanged in place, and the old value has to
    // be converted from the type it had before. 7.25 becomes 7, read as raw 16 bits to prove that
    // the storage changed too. A number then can't become a string by this way, which ends up
    // empty.
    number->typeDesc = AddTypeToVI(panel->heap, GetInt16TDR());
    number->owner->objFlags |= kObjTypeChanged;
    EXPECT_EQ(0, PreserveData(vi.get()));
    EXPECT_EQ(7, *static_cast<int16_t*>(Value(number).data));
    number->typeDesc = AddTypeToVI(panel->heap, GetStringTDR());
    number->owner->objFlags |= kObjTypeChanged;
    EXPECT_EQ(0, PreserveData(vi.get()));
    EXPECT_EQ("", TextIn(number));
}
TEST_F(PreserveDataThreadTest, WhatWasTypedBecomesTheValue) {
    constexpr uint32_t kHasNewText = 0x8000000;
    StdNumeric* const number = AddNumber(GetFloat64TDR());
    Label* const text = AddText(number, kNumberTextPart, {10, 10, 30, 60}, kOneLine | kEditable, kNumericLabelClass);
    EXPECT_EQ(0, text->SetText(reinterpret_cast<const uint8_t*>("12.5"), 4));
    // The flag marks text that was typed but not yet taken as the value. The data itself is never
    // set in this test, so 12.5 can only come from the label.
    number->objFlags |= kHasNewText;
    number->owner->objFlags |= kObjTypeChanged;
    EXPECT_EQ(0, PreserveData(vi.get()));
    EXPECT_EQ(12.5, Value(number).GetDouble());
}
TEST_F(PreserveDataThreadTest, ArraysKeepTheirElements) {
    IndexArray *const old = AddNumberArray(panel, 2, 2, 2), *const now = AddNumberArray(panel, 2, 2, 2);
    IndexArray* const row = AddNumberArray(panel, 1, 1, 2);
    // Array, owner and element each hold a type of their own. All three must agree on doubles
    // before ShareData is called.
    now->typeDesc = static_cast<FPDCO*>(now->owner)->typeDesc =
        AddTypeToVI(panel->heap, MakeArrayTD(2, GetFloat64TDR()));
    now->Element()->typeDesc = AddTypeToVI(panel->heap, GetFloat64TDR());
    EXPECT_EQ(0, static_cast<FPDCO*>(now->owner)->ShareData());
    QXDataPtr value = Value(old);
    EXPECT_EQ(0, value.SetArraySize2D(2, 2));
    // Fills the rows {1, 2} and {3, 4}. The array of doubles must end with 4 as its fourth
    // element, and the one-dimensional one keeps {1, 2}.
    for (int32_t i = 0; i < 4; i++) static_cast<int32_t*>(value.ArrayElementPtr().data)[i] = i + 1;
    // The first visible indices are 3 for rows and 4 for columns. They lie beyond the 2 by 2
    // elements, which is allowed, and a single row takes over the 4.
    old->SetFirstIndices({3, 4});
    Note(now, old);
    Note(now->Element(), old->Element());
    Note(row, old, kNewType);
    EXPECT_EQ(0, PreserveData(vi.get()));
    ASSERT_EQ(4, Value(now).ArrayElementCount());
    EXPECT_EQ(4, static_cast<double*>(Value(now).ArrayElementPtr().data)[3]);
    ASSERT_EQ(2, Value(row).ArrayElementCount()) << "the first row";
    EXPECT_EQ(2, Value(row).Element(1).GetInt32());
    EXPECT_EQ(3, now->IndexInCell(0, {0, 0}));
    EXPECT_EQ(4, row->IndexInCell(0, {0, 0})) << "that of the last dimension";
}

}  // namespace
