/*
 * Checks what a control on a panel does with the mouse, keys, its own geometry and adoption by a
 * panel. Mouse and Key call the control directly, without a window, and leave their ActionRecord
 * in the fixture for a test to look at. Wheel and focus state stay in the control or its heap
 * between calls, so the order of calls in a test matters.
 */
#include "actions/PanelClick.h"
#include "controls/Boolean.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/PanelState.h"
#include "tdcore/SharedTDs.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VIFactory.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

class ControlTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(0, NewTypeManager());
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        panel = MakeFullPanel(*vi);
        control = AddControl<DDO>(panel, kNumericClass, GetInt32TDR(), {10, 10, 60, 90});
        // The frame starts 10 below the top of the control, which leaves a strip that is on the
        // control but not on its main part.
        frame = AddPart<Cosmetic>(control, kCosmeticClass, kFramePart, {20, 10, 60, 90});
    }
    void TearDown() override {
        vi.reset();
        DisposeTypeManager();
    }
    uint32_t Mouse(int32_t tool, Point where) {
        NewDoEventContext context;
        // A new record each time, so nothing of an earlier action is left. The scroll is only of
        // use to the wheel tool.
        record = ActionRecord();
        record.scroll.vertical = 1;
        return control->Mouse({tool, where, 0}, context.First(), record);
    }
    uint32_t Key(uint16_t key) {
        NewDoEventContext context;
        InitDoitRec(context.First(), control, FourCC("DDO "), kObjectItself, 0);
        record = ActionRecord();
        record.event.what = weKey;
        record.event.input.virtualKey = key;
        return control->Doit(context.First(), kEventAction, record);
    }

    std::unique_ptr<VirtualInstrument> vi;
    SuperCluster* panel = nullptr;
    DDO* control = nullptr;
    Cosmetic* frame = nullptr;
    ActionRecord record;
};

// Scrolling a panel moves controls under the pointer, which must not change their values.
TEST_F(ControlTest, TheWheelIsForAControlOnlyWhenTheMouseHasMovedToIt) {
    control->mouseWheelSupport = 3;
    // The pointer has not been seen moving here, so the wheel is swallowed, however often it is
    // turned.
    EXPECT_EQ(uint32_t{kSwallowedAction}, Mouse(kWheelTool, {30, 30}));
    EXPECT_EQ(uint32_t{kSwallowedAction}, Mouse(kWheelTool, {30, 30}));
    Mouse(kOtherTool, {30, 40});
    EXPECT_EQ(uint32_t{kSwallowedAction}, Mouse(kWheelTool, {30, 40})) << "it has hardly moved";
    // Now 40 pixels from where the wheel was first turned, against 10 before, which is enough.
    Mouse(kOtherTool, {30, 70});
    EXPECT_EQ(uint32_t{kWheelAction}, Mouse(kWheelTool, {30, 70}));
    // Outside the control. Coming back in from there counts as a move of the mouse, even to the
    // old place.
    Mouse(kOtherTool, {90, 150});
    Mouse(kOtherTool, {30, 30});
    EXPECT_EQ(uint32_t{kWheelAction}, Mouse(kWheelTool, {30, 30})) << "it came in by itself";

    auto* const name = AddPart<Cosmetic>(control, kCosmeticClass, kLabelPart, {10, 10, 25, 60});
    name->masterPart = kFramePart;
    // In front of the frame, so that it is the name that gets hit where both lie.
    ASSERT_TRUE(ObjListBringToFront(control->partsList, name));
    EXPECT_EQ(uint32_t{kSwallowedAction}, Mouse(kWheelTool, {15, 30})) << "on its name, beside it";
    EXPECT_EQ(uint32_t{kWheelAction}, Mouse(kWheelTool, {22, 30})) << "on its name, but also on the control";

    const struct {
        // Each row has one reason to refuse: a flag with support 3 that was accepted above, or no
        // flag with support 2.
        uint32_t flags;
        int32_t support;
    } refusing[] = {{DDO::kIgnoresWheel, 3}, {kObjIndicator, 3}, {kObjDisabled, 3}, {0, 2}};
    for (const auto& c : refusing) {
        control->objFlags = c.flags;
        control->mouseWheelSupport = c.support;
        EXPECT_EQ(uint32_t{kSwallowedAction}, Mouse(kWheelTool, {30, 30})) << c.flags;
    }
}

TEST_F(ControlTest, ARightClickIsForTheControlAndNotForItsParts) {
    EXPECT_EQ(uint32_t{kPopUpAction}, Mouse(kPopUpTool, {30, 30}));
    // The point is on the frame, but the menu is for the control that owns it.
    EXPECT_EQ(control, record.popUp.object);
    control->objFlags = kObjNoPopUp;
    EXPECT_EQ(uint32_t{kSwallowedAction}, Mouse(kPopUpTool, {30, 30}));
}

// An answer without kReplyNotTaken would end the search for the next control.
TEST_F(ControlTest, TabPassesOverControlsThatCannotBeOperated) {
    for (const uint32_t flags : {uint32_t{kObjDisabled}, uint32_t{kObjHidden}, uint32_t{kObjIndicator}}) {
        control->objFlags = flags;
        EXPECT_TRUE(Key(vkFocusForward) & kReplyNotTaken) << flags;
    }
    control->objFlags = kObjHasFocus;
    // The flag and the heap's keyFocus have to agree for the control to count as focused. Tab then
    // takes the focus away and still answers kReplyNotTaken, so the search goes on.
    HeapExtension(control->heap)->keyFocus = control;
    EXPECT_TRUE(Key(vkFocusForward) & kReplyNotTaken);
    EXPECT_FALSE(control->objFlags & kObjHasFocus);
}

TEST_F(ControlTest, ItsPlaceIsThatOfItsMainPartWithWhatBelongsToIt) {
    auto* const inside = AddPart<Cosmetic>(control, kCosmeticClass, kHousingPart, {5, 80, 15, 100});
    auto* const name = AddPart<Cosmetic>(control, kCosmeticClass, kLabelPart, {0, 0, 5, 5});
    inside->masterPart = name->masterPart = kFramePart;
    // The label belongs to the frame too but lacks this flag, which is why it is left out below.
    inside->objFlags = 0x10;
    Rect main, whole, all;
    // 2 asks for the main part alone, 3 for it with what belongs to it and 0 for the whole
    // control.
    control->GetRect(&main, 2);
    control->GetRect(&whole, 3);
    control->GetRect(&all, 0);
    EXPECT_TRUE(DEqualRect(&frame->bounds, &main));
    // The frame {20, 10, 60, 90} and the inside part {5, 80, 15, 100} together span {5, 10, 60,
    // 100}, and one pixel more on every side gives this. With the label the top would be above 0.
    const Rect expected = {4, 9, 61, 101};
    EXPECT_TRUE(DEqualRect(&expected, &whole));
    EXPECT_TRUE(DEqualRect(&control->bounds, &all));

    GrowRecord grow = {};
    control->PrepareGrow(0, grow);
    EXPECT_EQ(frame, grow.growPart);
    EXPECT_NE(0u, grow.growable);
}

TEST_F(ControlTest, AControlThatComesToAPanelGetsAValueThere) {
    auto* const guest = static_cast<DDO*>(NewObject(panel->heap, 0, kNumericClass));
    guest->typeDesc = control->typeDesc;
    BasicObject* adopted = nullptr;
    constexpr int32_t kBoth = SuperCluster::kAmongShown | SuperCluster::kAmongValues;
    // The panel puts a new object between its pane and the guest: that one owns the guest, holds
    // its data and is what comes back in adopted.
    ASSERT_EQ(1u, panel->Adopt(guest, 0, kBoth, &adopted));
    ASSERT_EQ(kFPDCOClass, ObjClassId(adopted));
    EXPECT_EQ(adopted, guest->owner);
    EXPECT_EQ(panel->GetPane(), adopted->owner);
    EXPECT_EQ(adopted, panel->GetPane()->zPlaneList->At(0));
    ASSERT_NE(nullptr, guest->DataPtr(guest, 0));
    EXPECT_EQ(guest->DataPtr(guest, 0), vi->FPData().GetOperateDataPtr(0)) << "it is the VI's, too";
    // Adopting it again succeeds but adds nothing: the list holds the first control and the guest.
    EXPECT_EQ(1u, panel->Adopt(guest, 0, kBoth, nullptr));
    EXPECT_EQ(2, panel->ddoList->count) << "once";
    // A list is not a control, so nothing is adopted.
    EXPECT_EQ(0u, panel->Adopt(panel->ddoList, 0, kBoth, nullptr));

    constexpr uint32_t kRevertToDefaults = 42, kMakeDefault = 43;
    auto& value = *static_cast<int32_t*>(guest->DataPtr(guest, 0));
    NewDoEventContext context;
    // The order matters: the first round makes 5 the default, and the second sets 7 and has to get
    // the 5 back.
    for (const uint32_t action : {kMakeDefault, kRevertToDefaults}) {
        InitDoitRec(context.First(), panel, FourCC("FPSC"), kObjectItself, 0);
        value = action == kMakeDefault ? 5 : 7;
        panel->Doit(context.First(), action, record);
        EXPECT_EQ(5, value);
    }
}

}  // namespace
