#include "controls/Ring.h"

#include "controls/NumberEditing.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/PropCallHelper.h"
#include "menus/Menus.h"
#include "panel/DataRanges.h"
#include "panel/KeyFocus.h"
#include "panel/TextOnPanel.h"
#include "tdcore/TDArray.h"

namespace {

class RingThreadTest : public TextOnPanelTest {
public:
    using TextOnPanelTest::SendKey;

protected:
    StdRing* Add(const TDImpPtr& type, Rect place, const std::vector<const char*>& items) {
        auto* const ring = AddControl<StdRing>(panel, kRingClass, type, place);
        auto* const text = static_cast<MultiLabel*>(AddText(ring, kRingTextPart, place, kWrapWords, kMultiLabelClass));
        EXPECT_EQ(0, CPStrSetEmptyCount(&text->buf, int32_t(items.size())));
        for (int32_t i = 0; i < int32_t(items.size()); i++) EXPECT_EQ(0, text->SetEntry(i, items[size_t(i)]));
        text->index = -1;
        Rect hidden = place;
        AddText(ring, kNumberTextPart, hidden, kWrapWords | kEditable, kNumericLabelClass)->objFlags |= kObjHidden;
        EXPECT_EQ(0, ring->InspectState());
        return ring;
    }
    static void Set(StdRing* ring, double value) {
        StoreNumber(SingleNumberType(ring), value, ring->owner->DataPtr(ring, 0));
        ShowNewNumber(ring);
    }
    static double Value(const StdRing* ring) { return double(NumberAt(SingleNumberType(ring), ShownNumber(ring))); }
    static std::string Shown(const StdRing* ring) { return StrOf(ring->ItemText()->GetText()); }
};

TEST_F(RingThreadTest, AValueShowsItsItem) {
    StdRing* const ring = Add(GetInt32TDR(), {10, 10, 30, 110}, {"off", "slow", "fast"});
    Open();
    const struct {
        int32_t value;
        const char* shown;
    } cases[] = {{0, "off"}, {2, "fast"}, {7, "<7.00>"}, {1, "slow"}, {-1, "<-1.00>"}, {0, "off"}};
    for (const auto& c : cases) {
        Set(ring, c.value);
        EXPECT_EQ(c.shown, Shown(ring)) << c.value;
    }
}

TEST_F(RingThreadTest, TheMenuAndTheKeysChooseAnItem) {
    StdRing* const ring = Add(GetUInt16TDR(), {10, 10, 30, 110}, {"off", "slow", "fast"});
    ASSERT_EQ(0, ring->DisableItem(1, true));
    Open();
    const auto chooseNext = [](uint64_t test, uint64_t, uint64_t, uint64_t) {  // while the menu is open
        for (const KeySym key : {XK_End, XK_Return}) reinterpret_cast<RingThreadTest*>(test)->SendKey(key);
    };
    PostUserProcEvent(chooseNext, reinterpret_cast<uint64_t>(this), 0, 0, 0, false,
                      [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
    ClickAt(50, 20);
    EXPECT_EQ(2, Value(ring));
    EXPECT_EQ("fast", Shown(ring));

    ASSERT_EQ(0, SetKeyFocus(ring->heap, ring, 0, nullptr));
    Key(XK_Up);  // past the one that is disabled
    EXPECT_EQ(0, Value(ring));
    Key(XK_Up);
    EXPECT_EQ(2, Value(ring));
    Key(XK_Down);
    EXPECT_EQ(0, Value(ring));
}

TEST_F(RingThreadTest, ProgramsGiveItemsValuesOfTheirOwn) {
    constexpr uint32_t kValues = 0x633E001, kStrings = 0x633C807, kDisabled = 0x633C808, kCount = 0x633C809;
    StdRing* const ring = Add(GetFloat64TDR(), {10, 10, 30, 110}, {"a", "b", "c"});
    PropRequest values(MakeArrayTD(1, GetFloat64TDR()));
    const auto write = [&](std::initializer_list<double> numbers) {
        values.value.SetNumericArray(kTCFloat64, numbers.begin(), int32_t(numbers.size()));
        values.Write(ring, {kValues});
        return values.error;
    };
    EXPECT_EQ(0, write({0, 1, 2}));
    EXPECT_EQ(nullptr, ring->itemValues);
    EXPECT_EQ(1129, write({1, 1, 2}));
    EXPECT_EQ(0, write({0.1, 0.2, 0.3}));
    Set(ring, 0.2);
    EXPECT_EQ("b", Shown(ring));
    ring->RingSelectItem(2);
    EXPECT_EQ(0.3, Value(ring));
    EXPECT_EQ(0, write({0.1, 0.2, 0.3, 5}));
    EXPECT_EQ(4, ring->RingItemCount());

    PropRequest strings(MakeArrayTD(1, GetStringTDR()));
    strings.Read(ring, {kStrings});
    ASSERT_EQ(4, strings.value.ArrayElementCount());
    std::string last;
    strings.value.Element(3).GetString(&last);
    EXPECT_EQ("<5.000000>", last);

    PropRequest disabled(MakeArrayTD(1, GetInt32TDR()));
    const int32_t items[] = {-1, 1, 99};
    disabled.value.SetNumericArray(kTCInt32, items, 3);
    disabled.Write(ring, {kDisabled});
    disabled.Read(ring, {kDisabled});
    EXPECT_EQ(1, disabled.value.ArrayElementCount());
    PropRequest count(GetUInt32TDR());
    count.Write(ring, {kCount});
    EXPECT_EQ(kPropReadOnly, count.error);
}

}  // namespace
