/*
 * Builds clusters on a real front panel and checks how they share data, drawing, size, clicks and
 * keyboard focus with the elements in their pane. AddCluster makes the control with its frame,
 * content and pane, and AddElement or AddButton then fills it in the order of the type's fields.
 * Open shows the panel, after which tests send clicks and keys or call the cluster directly, and
 * Value reads the data where the owner keeps it. Radio clusters differ in that one number stands
 * for the state of their buttons.
 */
#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"

#include <atomic>

#include "AppTexts.h"
#include "actions/RunningPanel.h"
#include "controls/Boolean.h"
#include "controls/DataMenu.h"
#include "controls/Numeric.h"
#include "controls/RadioCluster.h"
#include "controls/TypeDef.h"
#include "graphs/Graph.h"
#include "graphs/GraphData.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/ClusterPane.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PreserveData.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/RectText.h"
#include "menus/Menus.h"
#include "panel/EventPanel.h"
#include "panelmenus/MenuDefinitions.h"
#include "tdcore/TDCluster.h"
#include "vi/Notifications.h"
#include "vi/VIFactory.h"
#include "windows/X11.h"

namespace {

constexpr int32_t kNotingClass = 391;
// It records what reaches it instead of showing it, and replies with whatever the test puts in
// answers. DisplayVal reads a double without looking at the type, so it only fits float64
// elements.
class NotingControl final : public DDO {  // how often it gets a value
public:
    uint32_t DisplayVal(const void*, const void* value, int32_t) override {
        shown++;
        last = *static_cast<const double*>(value);
        return answers;
    }
    void Draw(void*, int32_t mode) override { drawn = mode; }
    int32_t shown, drawn;
    double last;
    uint32_t answers;
};
const HeapClassRegistration<NotingControl> gNotingClass(kNotingClass, "Noting", kDDOClass, "DDO ");

// A cluster at (20, 10), with a frame of 5 pixels around its content. What lies there has coordinates of its own.
class ClusterTest : public PanelProgramsTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        panel = MakeFullPanel(*vi, {0, 0, 200, 300});
    }
    void TearDown() override {
        // The VI goes before the base class tears down, the reverse of SetUp.
        vi.reset();
        PanelProgramsTest::TearDown();
    }
    template <class T>
    T* AddCluster(int32_t classId, const TDImpPtr& type, int32_t partClass = kPartClass) {
        // A Rect is top, left, bottom, right. The content starts at (25, 15), so a point (x, y) in
        // the pane is clicked at (25 + x, 15 + y), which is how the tests write it.
        const Rect place = {10, 20, 110, 120}, inner = {15, 25, 105, 115};
        T* const cluster = AddControl<T>(panel, classId, type, place);
        AddContent(cluster, place, inner, partClass);
        return cluster;
    }
    // Only cosmetics grow and shrink without the user; they take the clicks.
    static void AddContent(StdCluster* cluster, const Rect& place, const Rect& inner, int32_t partClass = kPartClass) {
        Part* const content = AddPart<Part>(cluster, partClass, kContentPart, inner);
        content->masterPart = kFramePart;
        // The content is tied to the frame and stretches on all four sides, so it follows when the
        // frame is resized.
        content->howGrow = kStretchLeft | kStretchRight | kStretchTop | kStretchBottom;
        AddPart<Part>(cluster, partClass, kFramePart, place);
        GivePane(cluster, inner);
    }
    template <class T>
    static T* AddElement(StdCluster* cluster, int32_t classId, Rect place) {
        T* const element = AddToPane<T>(cluster->GetPane(), classId, place);
        const TDImpPtr type = ObjGetTDR(cluster);
        // The count is read before the insertion, so the new element gets the type of the next
        // field, and elements have to be added in field order. A radio cluster's type is a number
        // without fields, so its buttons get no type here.
        if (type.IsCluster())
            element->typeDesc = AddTypeToVI(cluster->heap, GetEltTDR(type, uint32_t(cluster->ElementCount())));
        EXPECT_EQ(0, ObjListInsert(&cluster->ddoList, element, ObjList::kAtEnd));
        return element;
    }
    static StdBool* AddButton(StdCluster* cluster, int16_t top) {
        const Rect place = {top, 5, int16_t(top + 20), 45};
        auto* const button = AddElement<StdBool>(cluster, kBooleanClass, place);
        // The button part covers the whole element, so a click anywhere in its bounds hits it.
        AddPart<MultiCosmetic>(button, kMultiCosmeticClass, kButtonPart, place);
        return button;
    }
    WindHandle Open() {
        EXPECT_TRUE(OpenFrontPanel(vi.get(), true));
        // Lets the window handle its first events before a test sends input to it.
        WindowsFixture::Pump();
        return HeapGetWindow(vi->GetFPHeap());
    }
    template <class T>
    T& Value(BasicObject* control) const {
        // The pointer comes from the control's owner and leads to the live data, so an assignment
        // changes the value without telling the control. T has to match the stored type, as
        // nothing checks it.
        return *static_cast<T*>(control->owner->DataPtr(control, 0));
    }
    static void Press(WindHandle window, KeySym symbol, unsigned state = 0) {
        SendKey(window, symbol, state);
        WindowsFixture::Pump();
    }

    std::unique_ptr<VirtualInstrument> vi;
    SuperCluster* panel = nullptr;
};

// Has the memory layout of the cluster in ElementsGetTheValuesThatHaveChanged: after the one byte
// of flag, padding puts first at offset 8.
struct Numbers {
    uint8_t flag;
    double first, second;
};

TEST_F(ClusterTest, AnElementGoesBackToItsDefaultAlone) {
    const TDImpPtr type = (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical();
    auto* const cluster = AddCluster<StdCluster>(kClusterClass, type);
    auto* const first = AddElement<NotingControl>(cluster, kNotingClass, {5, 5, 25, 45});
    auto* const second = AddElement<NotingControl>(cluster, kNotingClass, {30, 5, 50, 45});
    Open();
    *static_cast<double*>(cluster->GetPane()->DataPtr(second, 1)) = 7;
    // The 7 above went through DataPtr with 1, which leads to the default; Value passes 0 and so
    // sets the current value.
    Value<double>(first) = 1;
    Value<double>(second) = 2;
    // With false the default is copied to the value: the 2 becomes 7, and not the other way round.
    EXPECT_EQ(0, MakeCurValueDefault(second, false));
    EXPECT_EQ(1, Value<double>(first));
    EXPECT_EQ(7, Value<double>(second));
    // The control was shown the 7 as well, so data and display agree.
    EXPECT_EQ(7, second->last);
}

TEST_F(ClusterTest, BlinksWithItsElements) {
    auto* const cluster = AddCluster<StdCluster>(kClusterClass, (MakeClusterTD() << GetFloat64TDR()).Canonical());
    auto* const element = AddElement<NotingControl>(cluster, kNotingClass, {30, 5, 45, 45});
    Open();
    // drawn only changes in Draw, so this waits for a real redraw of the element and not just for
    // a changed state of the cluster.
    const auto becomes = [element](int32_t state) {
        return WindowsFixture::PumpUntil([&] { return element->drawn == state; });
    };
    EXPECT_EQ(kDrawAll, element->drawn);
    SetObjBlink(cluster, true);
    EXPECT_TRUE(becomes(kDrawBlinkOn));
    EXPECT_TRUE(becomes(kDrawAll));
    EXPECT_TRUE(becomes(kDrawBlinkOn));
    SetObjBlink(cluster, false);
    // Blinking stopped in the highlighted state, so one more redraw is needed to bring the normal
    // look back.
    EXPECT_TRUE(becomes(kDrawAll));
}

TEST_F(ClusterTest, ElementsGetTheValuesThatHaveChanged) {
    auto* const cluster = AddCluster<StdCluster>(
        kClusterClass, (MakeClusterTD() << GetBooleanTDR() << GetFloat64TDR() << GetFloat64TDR()).Canonical());
    AddButton(cluster, 5);
    auto* const first = AddElement<NotingControl>(cluster, kNotingClass, {30, 5, 45, 45});
    auto* const second = AddElement<NotingControl>(cluster, kNotingClass, {50, 5, 65, 45});
    Open();
    // The Boolean takes one byte, but the double after it is aligned to 8.
    EXPECT_EQ(8,
              static_cast<uint8_t*>(cluster->DataPtr(first, 0)) - static_cast<uint8_t*>(cluster->DataPtr(nullptr, 0)));
    // The panel is no element of this cluster and so has no data in it.
    EXPECT_EQ(nullptr, cluster->DataPtr(panel, 0));

    // Only the last field differs, 2 against 3, so only the second control should hear of it.
    const Numbers old = {0, 1, 2}, now = {0, 1, 3};
    // Opening the panel may have shown values already, so the counts start afresh.
    first->shown = second->shown = 0;
    DisplayObjNow(cluster, &old, &now, 0);
    EXPECT_EQ(0, first->shown);
    EXPECT_EQ(1, second->shown);
    EXPECT_EQ(3, second->last);
    // Without an old value there is nothing to compare with, and the unchanged first element is
    // shown too.
    DisplayObjNow(cluster, nullptr, &now, 0);
    EXPECT_EQ(1, first->shown);
    // A null value is refused with a reply rather than read.
    EXPECT_EQ(uint32_t{kReplyFailed}, cluster->DisplayVal(nullptr, nullptr, 0));
    cluster->objFlags |= kObjHidden;
    DisplayObjNow(cluster, nullptr, &now, 0);
    // Still 1: a hidden cluster passes no values on to its elements.
    EXPECT_EQ(1, first->shown);
}

TEST_F(ClusterTest, GraphsInItFitTheirScalesToWhatCameWhileTheyWereHidden) {
    const TDImpPtr plot = MakeArrayTD(1, GetFloat64TDR()), nested = (MakeClusterTD() << plot).Canonical();
    auto* const cluster = AddCluster<StdCluster>(kClusterClass, (MakeClusterTD() << nested).Canonical());
    auto* const inner = AddElement<StdCluster>(cluster, kClusterClass, {5, 5, 80, 80});
    AddContent(inner, inner->bounds, inner->bounds);
    auto* const graph = AddElement<StdGraph>(inner, kGraphClass, {0, 0, 60, 60});
    // Reads the flags and clears them in one step, so the second check cannot pass on a mark left
    // by the first.
    const auto isPending = [&] { return (std::exchange(graph->objFlags, 0) & kGraphDisplayPending) != 0; };
    const uint64_t value = 0;
    oDisplayVal(cluster->owner, nullptr, &value, 0);
    EXPECT_TRUE(isPending()) << "the panel is closed";
    cluster->objFlags |= kObjHidden;
    // The owner is called directly here, past oDisplayVal, and the graph two clusters down must
    // still be marked.
    cluster->owner->DisplayVal(nullptr, &value, 0);
    EXPECT_TRUE(isPending()) << "the cluster is hidden";
}

TEST_F(ClusterTest, ElementsThatHaveMovedKeepTheirValues) {
    const auto make = [&](std::initializer_list<TDImpPtr> types) {
        TDWMultiContainer type = MakeClusterTD();
        for (const TDImpPtr& one : types) type << one;
        auto* const cluster = AddCluster<StdCluster>(kClusterClass, type.Canonical());
        // AddElement picks the type by position, so one numeric per type gives matching elements.
        for (size_t i = 0; i < types.size(); i++) AddElement<StdNumeric>(cluster, kNumericClass, {5, 5, 25, 45});
        return cluster;
    };
    StdCluster* const old = make({GetInt32TDR(), GetFloat64TDR()});
    // The float64 moves from place 1 to 0, the int32 from 0 to 1 where it becomes an int16, and
    // the last field is new.
    StdCluster* const now = make({GetFloat64TDR(), GetInt16TDR(), GetInt32TDR()});
    Value<int32_t>(old->ElementAt(0)) = 5;
    Value<double>(old->ElementAt(1)) = 2.5;
    // The clusters are linked as old and new type, then the elements by the source of their data.
    // The third element gets no source on purpose.
    AddTransactInfo(now, old, kNewType);
    AddTransactInfo(now->ElementAt(0), old->ElementAt(1), kDataSource);
    AddTransactInfo(now->ElementAt(1), old->ElementAt(0), kDataSource);
    // The mark goes on the cluster's owner, not on the cluster itself.
    now->owner->objFlags |= kObjTypeChanged;
    EXPECT_EQ(0, PreserveData(vi.get()));
    EXPECT_EQ(2.5, Value<double>(now->ElementAt(0)));
    // The 5 is converted from int32 to int16 on its way and not copied byte by byte.
    EXPECT_EQ(5, Value<int16_t>(now->ElementAt(1)));
    // Without a source it stays 0, although the old cluster had an int32 as well.
    EXPECT_EQ(0, Value<int32_t>(now->ElementAt(2)));
}
TEST_F(ClusterTest, AClickChangesOneElement) {
    auto* const cluster =
        AddCluster<StdCluster>(kClusterClass, (MakeClusterTD() << GetBooleanTDR() << GetBooleanTDR()).Canonical());
    AddButton(cluster, 5);
    AddButton(cluster, 35);
    const WindHandle window = Open();
    // The second button spans 35 to 55 in the pane, so 40 is inside it and below the first, which
    // ends at 25.
    Click(window, 25 + 10, 15 + 40);
    WindowsFixture::Pump();
    // Both Booleans are read at once, one byte each. On a little-endian machine 0x0100 means that
    // the first is 0 and the second 1.
    EXPECT_EQ(0x0100, Value<uint16_t>(cluster));
    Click(window, 25 + 80, 15 + 80);  // nothing is there
    WindowsFixture::Pump();
    EXPECT_EQ(0x0100, Value<uint16_t>(cluster));

    // The flag is on the cluster alone, yet the same click as before no longer turns the button
    // back to 0.
    cluster->objFlags |= kObjDisabled;
    Click(window, 25 + 10, 15 + 40);
    WindowsFixture::Pump();
    EXPECT_EQ(0x0100, Value<uint16_t>(cluster));
}

TEST_F(ClusterTest, FitsItselfToItsElements) {
    auto* const cluster =
        AddCluster<StdCluster>(kClusterClass, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical());
    auto* const first = AddElement<NotingControl>(cluster, kNotingClass, {10, 10, 30, 50});
    auto* const second = AddElement<NotingControl>(cluster, kNotingClass, {40, 10, 60, 50});
    Open();
    cluster->objFlags |= StdCluster::kFitsHeight | StdCluster::kFitsWidth;
    // The answer tells whether anything changed. A second call has to give false, or a cluster
    // would go on resizing itself.
    EXPECT_TRUE(ClusterAutosize(cluster, false));
    // With 4 pixels around them, and the frame around that.
    EXPECT_EQ(50 + 8 + 10, RectHeight(&cluster->bounds));
    // The elements reach from 10 to 60 downwards and from 10 to 50 across, which is 50 by 40.
    // Adding 4 and 5 pixels on both sides gives 68 by 58.
    EXPECT_EQ(40 + 8 + 10, RectWidth(&cluster->bounds));
    // Compared in panel coordinates, since the fit may change the element's own coordinates while
    // it should stay where the user sees it.
    Rect place = first->bounds;
    ObjLocalToGlobalRect(first, &place);
    EXPECT_EQ(15 + 10, place.top);  // where it was
    EXPECT_EQ(25 + 10, place.left);
    EXPECT_FALSE(ClusterAutosize(cluster, false));

    cluster->objFlags |= StdCluster::kArrangesAside;
    EXPECT_TRUE(ClusterAutosize(cluster, false));
    EXPECT_EQ(first->bounds.top, second->bounds.top);
    // The gap is 8, the 4 pixels of one element and the 4 of its neighbour.
    EXPECT_EQ(first->bounds.right + 8, second->bounds.left);
    EXPECT_FALSE(ClusterAutosize(cluster, false));

    auto* const mark = AddToPane<Cosmetic>(cluster->GetPane(), kCosmeticClass, {0, 0, 6, 10});
    // With this part ID the cosmetic takes part in the arrangement and is put left of the first
    // element, 2 pixels away.
    mark->partID = 8026;
    EXPECT_TRUE(ClusterAutosize(cluster, false));
    EXPECT_EQ(mark->bounds.right + 2, first->bounds.left);
    // The element is 20 high and the mark 6, so (20 - 6) / 2 = 7 pixels are left above it.
    EXPECT_EQ(first->bounds.top + 7, mark->bounds.top) << "beside its middle";
    EXPECT_EQ(first->bounds.right + 8, second->bounds.left);
    EXPECT_FALSE(ClusterAutosize(cluster, false));

    // The element grows behind the cluster's back. Its reply kReplyResized is what makes the
    // cluster fit itself again, and the cluster hands the reply on to its own caller.
    second->bounds.right = int16_t(second->bounds.right + 20);
    second->answers = kReplyResized;
    const double values[] = {1, 2};
    const int32_t width = RectWidth(&cluster->bounds);
    EXPECT_EQ(uint32_t{kReplyResized}, DisplayObjNow(cluster, nullptr, values, 0));
    EXPECT_EQ(width + 20, RectWidth(&cluster->bounds));
}

// A window that is dragged by its corner grows by a pixel or two at a time.
TEST_F(ClusterTest, ElementsKeepTheirShareOfIt) {
    const TDImpPtr type = (MakeClusterTD() << GetBooleanTDR()).Canonical();
    Pane* const pane = panel->GetPane();
    pane->paneFlags = Pane::kKeepsTop | Pane::kKeepsLeft | Pane::kScalesObjects;
    // The pane's own edge flags must make no difference to the result, be they top left, bottom
    // right or none.
    for (const uint32_t edges : {Pane::kKeepsTop | Pane::kKeepsLeft, Pane::kKeepsBottom | Pane::kKeepsRight, 0u}) {
        // Clusters of earlier rounds stay on the panel; place looks only at the button of this
        // round.
        auto* const cluster = AddCluster<StdCluster>(kClusterClass, type, kCosmeticClass);
        cluster->GetPane()->paneFlags = edges;
        StdBool* const button = AddButton(cluster, 5);
        const auto place = [button] {
            Rect r = button->bounds;
            ObjLocalToGlobalRect(button, &r);
            return ::Text(r);
        };
        // Goes in steps of 2 in height and 3 in width, so 200 to 400 takes 100 resizes and
        // rounding errors could add up. The loop ends only when height meets to exactly, so the
        // two must be an even distance apart.
        const auto drag = [pane](int16_t from, int16_t to) {
            for (int16_t height = from; height != to;) {
                height = int16_t(height + (to > from ? 2 : -2));
                const Rect r = {0, 0, height, int16_t(height * 3 / 2)};
                pane->Size(&r, 0);
            }
        };
        const std::string before = place();
        drag(200, 400);
        // The cluster's corner goes from (20, 10) to (40, 20) and the frame stays 5 wide, so the
        // content starts at (45, 25). The button's 5, 5, 25 and 45 double to 10, 10, 50 and 90,
        // giving 35, 55, 75 and 135.
        EXPECT_EQ(::Text({35, 55, 75, 135}), place()) << edges;  // twice as far from the corner of the content
        drag(400, 200);
        // Coming back has to give the very same pixels, not nearly the same.
        EXPECT_EQ(before, place()) << edges;
    }
}

TEST_F(ClusterTest, OneRadioButtonIsPressed) {
    auto* const cluster = AddCluster<RadioCluster>(kRadioButtonsClass, GetUInt16TDR());
    // The tops are 25 apart, which the click below relies on.
    StdBool* const buttons[] = {AddButton(cluster, 5), AddButton(cluster, 30), AddButton(cluster, 55)};
    const WindHandle window = Open();
    const auto click = [&](int32_t i) {
        Click(window, 25 + 10, 15 + 10 + 25 * i);
        WindowsFixture::Pump();
        return Value<uint16_t>(cluster);
    };
    // Asks for the data of the buttons, which the cluster works out from its number, so the text
    // shows at once what a changed number means.
    const auto states = [&] {
        std::string text;
        for (StdBool* const button : buttons) text += Value<uint8_t>(button) ? '1' : '0';
        return text;
    };
    EXPECT_EQ("100", states());
    EXPECT_EQ(2, click(2));
    EXPECT_EQ("001", states());
    // A click on the pressed button does not release it while one has to be pressed.
    EXPECT_EQ(2, click(2));
    EXPECT_EQ(1, click(1));

    // From here 0 means none and button i has the number i + 1. The 1 left by the last click
    // therefore moves from the second button to the first.
    cluster->objFlags |= RadioCluster::kMayHaveNone;  // now 1 is the first one
    EXPECT_EQ("100", states());
    // Now the pressed button can be released, which gives 0, and button 2 afterwards gives 3.
    EXPECT_EQ(0, click(0));
    EXPECT_EQ("000", states());
    EXPECT_EQ(3, click(2));

    PropRequest allowed(GetBooleanTDR());
    // This property is true while kMayHaveNone is set.
    allowed.Read(cluster, {0x57ec2c00});
    EXPECT_TRUE(*static_cast<uint8_t*>(allowed.value.data));
    Value<uint16_t>(cluster) = 999;  // a program can write anything
    // A number beyond the last button presses none and reads nothing outside the cluster.
    EXPECT_EQ("000", states());

    ShutDownQXMenuMgr();  // other tests have menus without texts
    const AppTexts texts;
    BaseMenu* menu = nullptr;
    ASSERT_EQ(0, NewListMenu(&menu, nullptr, 0));
    ActionRecord record;
    // DataMenuPopUp adds its items to this menu, so it starts empty and the count is that of the
    // added ones.
    record.popUp.menus[0] = menu;
    DataMenuPopUp(buttons[0], record);
    EXPECT_EQ(1, MenuCountItems(menu)) << "its description: no button has a value of its own to be changed or copied";
    DisposeMenu(menu);
    // Shut down once more, so that no menu with these texts is left to the next test.
    ShutDownQXMenuMgr();
}

TEST_F(ClusterTest, ProgramsGetReferencesToWhatLiesThere) {
    auto* const cluster =
        AddCluster<StdCluster>(kClusterClass, (MakeClusterTD() << GetBooleanTDR() << GetBooleanTDR()).Canonical());
    AddButton(cluster, 5);
    AddButton(cluster, 35);
    AddToPane<Cosmetic>(cluster->GetPane(), kCosmeticClass, {60, 5, 70, 45});
    auto* const group = AddToPane<Grouper>(cluster->GetPane(), kGrouperClass, {70, 5, 90, 45});
    AddPart<Cosmetic>(group, kCosmeticClass, 0, {70, 5, 90, 45});
    const auto count = [&](BasicObject* object, uint32_t id) {
        // A new request for every call, so that no count is left over from the one before.
        PropRequest refs(MakeArrayTD(1, GetUInt32TDR()));
        refs.Read(object, {id});
        EXPECT_EQ(0, refs.error);
        return refs.value.ArrayElementCount();
    };
    EXPECT_EQ(2, count(cluster, 0x6347c02));
    EXPECT_EQ(2, count(cluster, 0x6347c03));
    // Two buttons, a cosmetic and a group make 4; the cosmetic within the group is not counted for
    // itself.
    EXPECT_EQ(4, count(cluster, 0x6347c04));
    // Only the cluster itself lies on the panel's pane, and its elements do not count there.
    EXPECT_EQ(1, count(panel->GetPane(), 0x18166801));
    EXPECT_EQ(0, count(panel->GetPane(), 0x18166802));
}

TEST_F(ClusterTest, ProgramsPressRadioButtons) {
    constexpr uint32_t kValue = 0x6332012;
    auto* const cluster = AddCluster<RadioCluster>(kRadioButtonsClass, GetUInt16TDR());
    StdBool* const buttons[] = {AddButton(cluster, 5), AddButton(cluster, 30)};
    uint32_t booleanType = 0;
    ASSERT_EQ(0, gTypeManager->AddType(vi->Settings(), GetBooleanTDR(), &booleanType));
    // AddElement leaves these buttons without a type, but a Boolean value is to be written to
    // them, so the type is registered and set by hand.
    for (StdBool* const button : buttons) button->typeDesc = booleanType;
    Open();
    PropRequest value(GetBooleanTDR());
    // Refers to the data inside the request, so an assignment changes what the next Write sends.
    auto& isPressed = *static_cast<uint8_t*>(value.value.data);
    isPressed = true;
    EXPECT_EQ(uint32_t{kReplyValueChanged}, value.Write(buttons[1], {kValue}));
    EXPECT_EQ(1, Value<uint16_t>(cluster));
    // The button is pressed already, so nothing changes and no change is reported.
    EXPECT_EQ(0u, value.Write(buttons[1], {kValue}));
    isPressed = false;
    EXPECT_EQ(0u, value.Write(buttons[1], {kValue}));
    EXPECT_EQ(1, Value<uint16_t>(cluster)) << "one is always pressed";
    cluster->objFlags |= RadioCluster::kMayHaveNone;  // now 1 is the first one
    // The number is still 1, which now stands for the first button. Writing false releases it, as
    // none may be pressed.
    EXPECT_EQ(uint32_t{kReplyValueChanged}, value.Write(buttons[0], {kValue}));
    EXPECT_EQ(0, Value<uint16_t>(cluster));
}

TEST_F(ClusterTest, KeysGoFromElementToElement) {
    auto* const cluster =
        AddCluster<StdCluster>(kClusterClass, (MakeClusterTD() << GetBooleanTDR() << GetBooleanTDR()).Canonical());
    StdBool* const buttons[] = {AddButton(cluster, 5), AddButton(cluster, 35)};
    const WindHandle window = Open();
    // A reference, so keyFocus is read anew after every key.
    const OHExtension& extension = *HeapExtension(panel->heap);
    // Tab stops at the cluster as a whole. Control with Down enters it, Tab then goes on among its
    // elements, and Control with Up comes out again.
    Press(window, XK_Tab);
    EXPECT_EQ(cluster, extension.keyFocus);
    Press(window, XK_Down, ControlMask);
    EXPECT_EQ(buttons[0], extension.keyFocus);
    Press(window, XK_Tab);
    EXPECT_EQ(buttons[1], extension.keyFocus);
    Press(window, XK_space);
    // Space toggled the second element, which had the focus, and left the first alone.
    EXPECT_EQ(0x0100, Value<uint16_t>(cluster));
    Press(window, XK_Up, ControlMask);
    EXPECT_EQ(cluster, extension.keyFocus);
}

TEST_F(ClusterTest, TabComesToThePressedRadioButtonAndOn) {
    auto* const cluster = AddCluster<RadioCluster>(kRadioButtonsClass, GetUInt16TDR());
    StdBool* const buttons[] = {AddButton(cluster, 5), AddButton(cluster, 35)};
    // Below the cluster, whose frame ends at 110.
    const Rect place = {120, 20, 140, 60};
    auto* const next = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), place);
    AddPart<MultiCosmetic>(next, kMultiCosmeticClass, kButtonPart, place);
    const WindHandle window = Open();
    const OHExtension& extension = *HeapExtension(panel->heap);
    Press(window, XK_Tab);
    EXPECT_EQ(buttons[0], extension.keyFocus);
    // Within radio buttons an arrow both moves the focus and presses the button it comes to.
    Press(window, XK_Down);
    EXPECT_EQ(buttons[1], extension.keyFocus);
    EXPECT_EQ(1, Value<uint16_t>(cluster));
    // Tab leaves the whole group, and back again it finds the pressed button, not the nearest or
    // the first.
    Press(window, XK_Tab);
    EXPECT_EQ(next, extension.keyFocus);
    Press(window, XK_Tab, ShiftMask);
    EXPECT_EQ(buttons[1], extension.keyFocus);

    cluster->objFlags |= DDO::kTakesFocusKeys;  // Tab skips it, but a program can still lead there
    // The first Tab goes on to next. The second would come round to the cluster if it were not
    // skipped, so next has the focus again.
    Press(window, XK_Tab);
    Press(window, XK_Tab);
    EXPECT_EQ(next, extension.keyFocus);
    PropRequest focus(GetBooleanTDR());
    constexpr uint32_t kKeyFocus = 0x6332002;
    uint8_t& hasFocus = *static_cast<uint8_t*>(focus.value.data);
    hasFocus = true;
    FinishKeyFocusEdit(panel->heap);
    // The pressed button is the only one that could take the focus for the cluster, so disabling
    // it leaves none.
    buttons[1]->objFlags |= kObjDisabled;
    focus.Write(cluster, {kKeyFocus});
    EXPECT_EQ(nullptr, extension.keyFocus) << "no other control gets it instead";
    buttons[1]->objFlags &= ~uint32_t{kObjDisabled};
    focus.Write(cluster, {kKeyFocus});
    EXPECT_EQ(buttons[1], extension.keyFocus);
    // Cleared first, so the true below can only come from Read.
    hasFocus = false;
    focus.Read(cluster, {kKeyFocus});
    EXPECT_TRUE(hasFocus);
    Press(window, XK_Up);
    EXPECT_EQ(0, Value<uint16_t>(cluster));
    hasFocus = false;
    // Writing false to the cluster takes the focus from the button inside it.
    focus.Write(cluster, {kKeyFocus});
    EXPECT_EQ(nullptr, extension.keyFocus);
}

// Programs that handle the event of one button read the number of the pressed one.
TEST_F(ClusterTest, TheProgramHasTheNewNumberWhenItHearsOfAButton) {
    // Stands for the diagram: it answers -state until the number it reads is 1, so the VI only
    // becomes idle once the click has reached the program.
    const auto untilItIsOne = [](DSHeader* header, QE*, int64_t state) -> int64_t {
        uint16_t pressed = 0;
        ReadDCOTransferData(header, 0, &pressed, kReadAlways, nullptr, nullptr);
        return pressed == 1 ? kEndOfDiagram : -state;
    };
    program = std::make_unique<LoadedVI>(untilItIsOne, std::vector<Terminal>{{GetUInt16TDR(), false}});
    program->Init();
    // AddCluster builds on panel, so from here it belongs to the program's VI and not to the one
    // from SetUp.
    panel = MakeFullPanel(program->vi, {0, 0, 200, 300});
    auto* const cluster = AddCluster<RadioCluster>(kRadioButtonsClass, GetUInt16TDR());
    const StdBool* const buttons[] = {AddButton(cluster, 5), AddButton(cluster, 30)};
    EXPECT_EQ(0, static_cast<FPDCO*>(cluster->owner)->ShareData());
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    ASSERT_EQ(0, program->vi.Execution().Go());
    // Waits for the first button, which changes because the click on the second one releases it.
    EventStructure events(program->vi.Execution().DataBlock()->Header(),
                          {{1, 0, kValueChangeEvent, kOfControl, buttons[0]->uid}});
    // Looks for the button's event at the moment the operated value is announced. Take gives -43
    // when there is none, so wasTold stays false if the number came first.
    struct Order : INotificationEventHandler {
        explicit Order(EventStructure& its) : events(its) {}
        void HandleEvent(const NotificationEvent&) override {
            // The exchange lets only the first notification look, so a later one cannot take the
            // event that the test expects at the end.
            if (!isGiven.exchange(true)) wasTold = events.Take() != -43;
        }
        EventStructure& events;
        std::atomic<bool> isGiven = false;
        bool wasTold = false;
    };
    const auto order = std::make_shared<Order>(events);
    constexpr NotificationKind kKinds[] = {kDCOOperateValueChanged};
    const MagicCookie notifier = CreateNotifier(order, kKinds);
    // Height 50 is 35 in the pane, inside the second button, so the number goes from 0 to 1.
    Click(HeapGetWindow(program->vi.GetFPHeap()), 35, 50);
    EXPECT_TRUE(WindowsFixture::PumpUntil([this] { return program->vi.GetExecState() == kVIIsIdle; }));
    // The notifier goes before the results are read, and order is still held here.
    EXPECT_EQ(0, DestroyNotifier(notifier));
    EXPECT_TRUE(order->isGiven);
    EXPECT_FALSE(order->wasTold);
    // The event does come, only after the number.
    EXPECT_EQ(1, events.Take());
    events.Done();
}

TEST_F(ClusterTest, ArrowKeysPressTheNextRadioButton) {
    auto* const cluster = AddCluster<RadioCluster>(kRadioButtonsClass, GetInt32TDR());
    for (int16_t i = 0; i < 3; i++) AddButton(cluster, int16_t(5 + 25 * i));
    const WindHandle window = Open();
    // Written straight into the data, so Tab has to find the pressed button from the number alone.
    Value<int32_t>(cluster) = 1;
    Press(window, XK_Tab);
    EXPECT_EQ(cluster->ElementAt(1), HeapExtension(panel->heap)->keyFocus);
    Press(window, XK_Down);
    EXPECT_EQ(2, Value<int32_t>(cluster));
    // Two steps from 2, by way of 1 to 0.
    Press(window, XK_Up);
    Press(window, XK_Up);
    EXPECT_EQ(0, Value<int32_t>(cluster));
}

// Wherever it lies.
TEST_F(ClusterTest, ATypeDefinitionWorksAsTheControlInIt) {
    // Puts a Boolean into the definition at the same place and with the same type, since the two
    // share one value.
    const auto fill = [](TypeDef* definition, Rect place) {
        auto* const inner = AddPart<StdBool>(definition, kBooleanClass, kTypeDefControlPart, place);
        AddPart<MultiCosmetic>(inner, kMultiCosmeticClass, kButtonPart, place);
        inner->typeDesc = definition->typeDesc;
        return inner;
    };
    const Rect place = {130, 20, 150, 60};
    auto* const onPanel = AddControl<TypeDef>(panel, kTypeDefClass, GetBooleanTDR(), place);
    fill(onPanel, place);
    auto* const cluster =
        AddCluster<StdCluster>(kClusterClass, (MakeClusterTD() << GetBooleanTDR() << GetBooleanTDR()).Canonical());
    AddButton(cluster, 5);
    auto* const inCluster = AddElement<TypeDef>(cluster, kTypeDefClass, {35, 5, 55, 45});
    StdBool* const inner = fill(inCluster, {35, 5, 55, 45});

    const WindHandle window = Open();
    Click(window, 30, 140);
    WindowsFixture::Pump();
    EXPECT_EQ(1, Value<uint8_t>(onPanel));
    // Height 45 in the pane is inside the definition, which spans 35 to 55.
    Click(window, 25 + 10, 15 + 45);
    WindowsFixture::Pump();
    EXPECT_EQ(0x0100, Value<uint16_t>(cluster));
    // The inner control is reached through the definition as its owner and sees the same byte as
    // the cluster.
    EXPECT_EQ(1, Value<uint8_t>(inner));

    PropRequest status(GetInt32TDR()), visible(GetBooleanTDR());
    status.Read(onPanel->Inner(), {0x633201A});
    EXPECT_EQ(1, status.value.GetInt32());
    // Nothing has been put into visible yet, so this writes false. The inner control is asked, but
    // the definition around it is what gets hidden.
    visible.Write(onPanel->Inner(), {0x6332000});
    EXPECT_TRUE(onPanel->IsHidden());
    *static_cast<uint8_t*>(visible.value.data) = true;
    visible.Write(onPanel->Inner(), {0x6332000});
    EXPECT_FALSE(onPanel->IsHidden());
    // Moving the definition takes the inner control along, both from 130 to 140.
    onPanel->OffsetBy({10, 10});
    EXPECT_EQ(140, onPanel->Inner()->bounds.top);
    EXPECT_EQ(140, onPanel->bounds.top);
    Press(window, XK_Tab);
    // The focus goes to the inner control and not to the definition, and Space then turns its 1
    // back to 0.
    EXPECT_EQ(onPanel->Inner(), HeapExtension(panel->heap)->keyFocus);
    Press(window, XK_space);
    EXPECT_EQ(0, Value<uint8_t>(onPanel));

    // Data is only given to the control that the definition regards as its inner one; a second
    // part with the same part ID gets null.
    EXPECT_NE(nullptr, onPanel->DataPtr(onPanel->Inner(), 0));
    EXPECT_EQ(nullptr, onPanel->DataPtr(fill(onPanel, place), 0));  // another one, as damaged panels have
}

}  // namespace
