/*
 * Checks how new panel objects are made from templates and placed: labels round a control, number
 * formats, scales with their markers, sub-panels, decorations and texts. One fixture gives a panel
 * with a numeric control. The other adds a resource file in memory, into which tests write
 * templates byte by byte; a template can name others by class and ID, and NewPanelObject follows
 * these links. The tests then compare positions and values with numbers from the templates.
 */
#include "panel/NewObjects.h"

#include <bit>
#include <memory>

#include "TestApp.h"
#include "Texts.h"
#include "actions/PanelClick.h"
#include "controls/Slide.h"
#include "graphs/ColorMarkers.h"
#include "graphs/Scale.h"
#include "heapobjs/Adoption.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiLabel.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "panes/PaneObjects.h"
#include "tdcore/SharedTDs.h"
#include "vi/VIFactory.h"
#include "windows/EventQueue.h"

namespace {

class NewObjectsTest : public testing::Test {
protected:
    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    // Rectangles are top, left, bottom, right: the control is 40 high and 100 wide.
    DDO* control = AddToPane<DDO>(MakePanel(*vi), kNumericClass, {100, 100, 140, 200});
};

// Above, the label's top is 100 - 20 = 80, and centred its left is 150 - 20 = 130. At a corner it
// stands one pixel in: 101 on the left, 200 - 41 - 1 = 158 on the right. An unknown place such as
// 13 leaves it where it is.
TEST_F(NewObjectsTest, LabelsStandRoundTheirControl) {
    const struct {
        LabelPlace place;
        Point corner;  // of a label of 20 by 41 pixels
    } cases[] = {{kLabelStays, {5, 7}},           {kLabelAboveLeft, {80, 101}},   {kLabelAbove, {80, 130}},
                 {kLabelAboveRight, {80, 158}},   {kLabelRightTop, {101, 200}},   {kLabelRight, {110, 200}},
                 {kLabelRightBottom, {119, 200}}, {kLabelBelowRight, {140, 158}}, {kLabelBelow, {140, 130}},
                 {kLabelBelowLeft, {140, 101}},   {kLabelLeftBottom, {119, 59}},  {kLabelLeft, {110, 59}},
                 {kLabelLeftTop, {101, 59}},      {LabelPlace(13), {5, 7}}};
    for (const auto& c : cases) {
        // Every case starts with new parts and the old bounds, so that one place can't shift the
        // next.
        control->partsList = nullptr;
        control->bounds = {100, 100, 140, 200};
        auto* const label = AddPart<Label>(control, kLabelClass, kLabelPart, {5, 7, 25, 48});
        AddPart<Cosmetic>(control, kCosmeticClass, kFramePart, control->bounds);
        PlaceLabel(label, control, c.place);
        EXPECT_EQ(c.corner.v, label->bounds.top) << c.place;
        EXPECT_EQ(c.corner.h, label->bounds.left) << c.place;
    }
}

// A floating-point type leaves the format null; an integer one sets it.
TEST_F(NewObjectsTest, IntegersShowNoFraction) {
    auto* const text = AddPart<NumericLabel>(control, kNumericLabelClass, kNumberTextPart, {});
    EXPECT_EQ(0, SetDefaultFormat(control, GetFloat64TDR()));
    EXPECT_EQ(nullptr, text->format);
    EXPECT_EQ(0, SetDefaultFormat(control, GetInt32TDR()));
    EXPECT_EQ("%.0f", StrOf(text->format));
}

class ObjectTemplatesTest : public NewObjectsTest {
protected:
    // The manager must be there before the file. Template 101 is the plain part that the groups
    // and the scale below refer to.
    ObjectTemplatesTest() {
        EXPECT_EQ(0, GetResourceManagerService()->Acquire());
        EXPECT_EQ(0, RCreateMemFile(&app.resFile, 0, 0));
        AddTemplate(FourCC("Cosm"), 101);
    }
    // The reverse of the constructor: the file is closed while the manager still exists.
    ~ObjectTemplatesTest() override {
        EXPECT_EQ(0, RCloseFile(app.resFile));
        EXPECT_EQ(0, GetResourceManagerService()->Release());
    }
    void AddTemplate(uint32_t type, int32_t id) const {
        std::string frame(60, '\0');  // of 10 by 20 pixels, without colours, image and text
        // The numbers in a record have their high byte first, so these are the low bytes of the
        // 16-bit height and width.
        frame[17] = 10;
        frame[19] = 20;
        EXPECT_EQ(0, RFReadWrite(app.resFile).AddFromPtr(frame.data(), uint32_t(frame.size()), type, id, nullptr));
    }
    void AddTemplate(uint32_t type, int32_t id, const std::string& record) const {
        EXPECT_EQ(0, RFReadWrite(app.resFile).AddFromPtr(record.data(), uint32_t(record.size()), type, id, nullptr));
    }
    // Writes each number in the given count of bytes, high byte first: 300 in two bytes becomes 1
    // and 44.
    static std::string Numbers(int bytes, std::initializer_list<int64_t> numbers) {
        std::string record;
        for (const int64_t number : numbers)
            for (int i = bytes; i-- > 0;) record += char(number >> 8 * i);
        return record;
    }
    // A record that names one part by its class and the ID of that part's template.
    static std::string GroupOf(int32_t partClass, int16_t partTemplate) {
        return Numbers(4, {0}) + Numbers(2, {0, 0, 0, 1}) + Numbers(4, {partClass}) + Numbers(2, {partTemplate, 0});
    }
    TestApp app;
};

// The template's size is added to the given corner: the right edge is 60 + 20 = 80. A missing
// template and an unknown class name both give null.
TEST_F(ObjectTemplatesTest, TheClassHasAName) {
    const auto make = [&](const char* name, int16_t id) {
        return static_cast<Part*>(NewPanelObject(vi->GetFPHeap(), {50, 60}, AsPStr(name), id));
    };
    const Part* const made = make("Cosmetic", 101);
    ASSERT_NE(nullptr, made);
    EXPECT_EQ(50, made->bounds.top);
    EXPECT_EQ(80, made->bounds.right);
    EXPECT_EQ(nullptr, make("Cosmetic", 102)) << "no template";
    EXPECT_EQ(nullptr, make("Nope", 101));
}

TEST_F(ObjectTemplatesTest, SlidesBeginWithTheirScale) {
    ASSERT_EQ(0, NewTypeManager());
    std::string range;
    // The doubles are written as their 64 bits. The second one, 50, comes back as the maximum of
    // the scale.
    for (const double value : {0, 50, 0, 10, 5, 1, 0, 0, 0}) range += Numbers(8, {std::bit_cast<int64_t>(value)});
    AddTemplate(FourCC("Scal"), 7,
                Numbers(4, {Scale::kAnyTicks}) + Numbers(2, {kScalePart, 0, 0, 1, kLinearMapping, kTCFloat64, 0}) +
                    range + Numbers(2, {0, 0, 0}) + Numbers(4, {100, 0, kCosmeticClass}) + Numbers(2, {101, 0}));
    // Closes the chain: the slide's template 8 names scale template 7, and that names part 101,
    // which is why the scale's first part is 10 high.
    AddTemplate(FourCC("DDOD"), 8, GroupOf(kScaleClass, 7));
    // The integer type stored here makes the scale show whole numbers.
    AddTemplate(FourCC("SNUM"), 50, Numbers(2, {kTCInt32, 0}));
    auto* const slide = static_cast<StdSlide*>(NewPanelObject(vi->GetFPHeap(), {50, 60}, AsPStr("Slide"), 8));
    ASSERT_TRUE(slide);
    Scale* const scale = slide->GetScale();
    ASSERT_TRUE(scale);
    EXPECT_EQ(50, scale->map.maximum);
    EXPECT_EQ(100, scale->map.pixelStart - scale->map.pixelEnd);
    EXPECT_EQ(10, RectHeight(&static_cast<Part*>(scale->partsList->At(0))->bounds));
    EXPECT_EQ("%.0f", scale->Format()) << "whole numbers";
    EXPECT_EQ(nullptr, NewPanelObject(vi->GetFPHeap(), {50, 60}, AsPStr("Scale"), 9)) << "no template";
    // The VI goes first, while the type manager that its slide may still need exists.
    vi.reset();
    DisposeTypeManager();
}

TEST_F(ObjectTemplatesTest, ANewSubPanelLiesInItsGroup) {
    AddTemplate(FourCC("DDOD"), 8, GroupOf(kCosmeticClass, 101));
    SuperCluster* const panel = MakeFullPanel(*vi);
    BasicObject* const made = NewPanelObject(vi->GetFPHeap(), {50, 60}, AsPStr("SubPanelControl"), 8);
    ASSERT_TRUE(SubPanelInGroup(made));
    EXPECT_EQ(kAdopted, panel->GetPane()->AdoptAndAttach(made, ObjList::kAtEnd));
    EXPECT_EQ(made, panel->GetPane()->zPlaneList->At(0));
    EXPECT_EQ(0, panel->ElementCount()) << "it has no value";
    // The given point is the centre here, not the corner: a frame of 10 by 20 round {50, 60}
    // begins at 50 - 5 = 45 and ends at 60 + 10 = 70.
    const Rect place = static_cast<Part*>(SubPanelInGroup(made))->bounds;
    EXPECT_EQ(45, place.top);
    EXPECT_EQ(70, place.right);
}

TEST_F(NewObjectsTest, RampsBeginWithColours) {
    auto* const ramp = AddPart<Scale>(control, kScaleClass, kScalePart, {});
    ramp->objFlags |= Scale::kColorScale;
    ASSERT_EQ(0, SetFirstColorMarkers(ramp));
    EXPECT_EQ(3, ScaleMarkerCount(ramp));
    EXPECT_EQ(100, *ScaleMarkerValuePtr(ramp, kUpperMarker));
    ramp->objFlags |= Scale::kCircular;
    ramp->map.minimum = 10;
    ramp->map.maximum = 20;
    // The second call replaces the markers of the first: there are 4, not 7. They follow the
    // range, so the third inner one stands at 10 + 0.8 * 10 = 18.
    ASSERT_EQ(0, SetFirstColorMarkers(ramp));
    EXPECT_EQ(4, ScaleMarkerCount(ramp));
    EXPECT_EQ(18, *ScaleMarkerValuePtr(ramp, kFirstInnerMarker + 2));
    EXPECT_EQ(0xFFFF00u, *ScaleMarkerColorPtr(ramp, kFirstInnerMarker + 1));
}

TEST_F(ObjectTemplatesTest, NewObjectsArePlacedOnThePane) {
    AddTemplate(FourCC("Labl"), 136);
    const Pane* const pane = MakeFullPanel(*vi)->GetPane();
    ObjectHeap* const heap = vi->GetFPHeap();
    EXPECT_EQ(uint32_t{kReplyResized}, PlaceDecorationAt(heap, {50, 60}, false));
    ASSERT_EQ(1, pane->zPlaneList->count);
    const auto* const picture = static_cast<Part*>(pane->zPlaneList->At(0));
    EXPECT_EQ(kCosmeticClass, ObjClassId(picture));
    EXPECT_EQ(50, picture->bounds.top);
    EXPECT_EQ(60, picture->bounds.left);
    EXPECT_EQ(uint32_t{kReplyResized}, PlaceLabelWithText(heap, {10, 20}, "note", false));
    ASSERT_EQ(2, pane->zPlaneList->count);
    // The comparison gives the index of the other object, 1 if the picture comes first and 0 if
    // not, so the test holds for either order.
    const int32_t at = pane->zPlaneList->At(0) == picture;
    auto* const note = static_cast<Label*>(pane->zPlaneList->At(at));
    EXPECT_EQ("note", StrOf(note->GetText()));

    // One that is edited at once gets a click on all of its text.
    note->objFlags |= kEditedWhenPlaced;
    DoitPath path;
    ActionRecord record;
    // The path must lead from the owner to the note, and the record must hold a mouse click. An
    // end of INT32_MAX covers a text of any length.
    EXPECT_EQ(kReplyTrackOn | kReplyResized, AdoptFocusPath(note->owner, note, path.First(), record));
    EXPECT_EQ(at, path.First()->index);
    EXPECT_EQ(note, path.First().Peek()->object);
    EXPECT_EQ(weMouseDown, record.event.what);
    EXPECT_EQ(INT32_MAX, record.text.end);
    // The braces make the constant unsigned before its bits are turned round. Without the flag no
    // focus is asked for, and the reply is 0.
    note->objFlags &= ~uint32_t{kEditedWhenPlaced};
    EXPECT_EQ(0u, AdoptFocusPath(note->owner, note, path.First(), record));
}

}  // namespace
