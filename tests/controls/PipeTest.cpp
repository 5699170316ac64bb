/*
 * Changes a pipe of flanges, elbows and segments on a panel and compares what becomes of its
 * pieces. The pipe is moved through the selection, dragged by the mouse, bent by Control-clicks or
 * sized part by part, and Shape then gives the outcome as text. Edges count from where the pipe
 * was placed, so pieces beyond that place come out negative. Within a test, later steps build on
 * the pipe that earlier ones left.
 */
#include "controls/Pipe.h"

#include "AppTexts.h"
#include "actions/DragMouse.h"
#include "actions/Grabbing.h"
#include "heapobjs/Actions.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/RectText.h"
#include "heapobjs/Selection.h"
#include "panel/TextOnPanel.h"
#include "qxrt/Errors.h"
#include "vi/VIFlags.h"
#include "windows/Input.h"

namespace {

class PipeThreadTest : public TextOnPanelTest {
protected:
    static constexpr int16_t kTemplate = 7000, kFirstElbowGlyph = 736, kTop = 10, kLeft = 20;

    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        HeapExtension(panel->heap)->selection = NewObjList(panel->heap, 0);
    }
    MultiSegmentPipe* NewPipe() {
        auto* const pipe = AddControl<MultiSegmentPipe>(panel, kPipeClass, GetBooleanTDR(), {});
        EXPECT_EQ(pipe, pipe->Init({kTop, kLeft}, kTemplate));
        return pipe;
    }
    // The edges of all pieces, as if the pipe had begun at 0: left, top, right, bottom. Elbows join what is at their
    // left and above (0), right and above (1), left and below (2), right and below (3).
    static std::string Shape(const MultiSegmentPipe* pipe) {
        std::string all;
        pipe->ForEachPart([&](BasicObject* object) {
            const auto& part = *static_cast<Part*>(object);
            if (part.partID == kContentPart) return;
            const Rect& r = part.bounds;
            all += "FES"[part.partID - kPipeFlangePart];
            // An elbow is known by its glyph: the third of the four adds a 2, so the text reads
            // E2. With none of these images it would stay a bare E and fail the comparison.
            for (int elbow = 0; elbow < 4 && part.partID == kPipeElbowPart; elbow++) {
                if (static_cast<const BigMultiCosmetic&>(part).image == GetPanelImage(kFirstElbowGlyph + elbow))
                    all += char('0' + elbow);
            }
            for (const int edge : {r.left - kLeft, r.top - kTop, r.right - kLeft, r.bottom - kTop})
                all += " " + std::to_string(edge);
            all += "\n";
        });
        return all;
    }
    void Move(MultiSegmentPipe* pipe, int32_t id, int32_t order, Point by) {
        ASSERT_EQ(0u, SetHeapSelectionTo(panel->heap, FindPart(pipe, id, order), true));
        MoveSelectionMessage message;
        message.by = by;
        oMessage(panel, kMoveSelectionMessage, message);
    }
    void ControlClick(Point where) {
        vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
        const ToolRecord tool = {4, where, kControlModifier};
        ActionRecord record;
        record.heap = panel->heap;
        record.where = where;
        record.event.input.modifiers = kControlModifier;
        NewDoEventContext context;
        const uint32_t action = panel->Mouse(tool, context.First(), record);
        EXPECT_EQ(uint32_t{kButtonAction}, action);
        panel->Doit(context.First(), action, record);
    }

    AppTexts m_texts;
};

// A flange follows just the horizontal distance, and the segment stretches: 107 + 10 gives 117. By
// -95 it would come to 12, but 3 of the segment must remain after the first flange's 17, so it
// stops at 20. The first flange stops likewise at 87, as 87 + 17 + 3 is 107. A moved segment takes
// the whole pipe down by 7, and its 50 to the right is dropped.
TEST_F(PipeThreadTest, PiecesThatAreMovedTakeThePipeAlong) {
    const struct {
        int32_t id, order;
        Point by;
        const char* shape;
    } cases[] = {
        {kPipeFlangePart, 1, {0, 0}, "F 0 0 17 78\nS 17 9 107 69\nF 107 0 124 78\n"},
        {kPipeFlangePart, 1, {5, 10}, "F 0 0 17 78\nS 17 9 117 69\nF 117 0 134 78\n"},
        {kPipeFlangePart, 1, {0, -95}, "F 0 0 17 78\nS 17 9 20 69\nF 20 0 37 78\n"},
        {kPipeFlangePart, 0, {0, 95}, "F 87 0 104 78\nS 104 9 107 69\nF 107 0 124 78\n"},
        {kPipeSegmentPart, 0, {7, 50}, "F 0 7 17 85\nS 17 16 107 76\nF 107 7 124 85\n"},
    };
    for (const auto& c : cases) {
        MultiSegmentPipe* const pipe = NewPipe();
        Move(pipe, c.id, c.order, c.by);
        EXPECT_EQ(c.shape, Shape(pipe));
    }
}

TEST_F(PipeThreadTest, APieceThatIsGrabbedTakesThePipeAlong) {
    MultiSegmentPipe* const pipe = NewPipe();
    Open();
    ActionRecord record;
    record.event.what = weMouseDown;
    record.event.input.where = record.event.input.globalWhere = {95, 195};
    WLocalToGlobal(window, &record.event.input.globalWhere);
    record.grab.object = FindPart(pipe, kPipeFlangePart, 1);
    // SendMouse takes x before y, whereas the points above have the vertical first. The drag from
    // 195 to 160 brings the flange from 107 to 72; its vertical way changes nothing.
    SendMouse(window, ButtonPress, 195, 95);
    WindowsFixture::Pump();
    SendMouse(window, MotionNotify, 160, 95);
    SendMouse(window, ButtonRelease, 160, 75);
    XSync(gDisplay, 0);
    EXPECT_EQ(0u, GrabObjects(panel->heap, record));
    EXPECT_EQ("F 0 0 17 78\nS 17 9 72 69\nF 72 0 89 78\n", Shape(pipe));
}

TEST_F(PipeThreadTest, AControlClickMakesTurns) {
    MultiSegmentPipe* const pipe = NewPipe();
    // The turn is centred on the click, as 62 lies midway between 32 and 92. The click at 30 is
    // above the pipe's middle, 39: the beginning goes down by 60 and the end goes up by 60.
    ControlClick({kTop + 30, kLeft + 62});
    EXPECT_EQ(
        "F 0 60 17 138\nS 17 69 32 129\nE0 32 69 92 129\nS 32 9 92 69\nE3 32 -51 92 9\nS 92 -51 107 9\n"
        "F 107 -60 124 18\n",
        Shape(pipe));
    ControlClick({kTop - 10, kLeft + 115});  // in the lower half of the flange
    EXPECT_EQ(
        "F 0 60 17 138\nS 17 69 32 129\nE0 32 69 92 129\nS 32 9 92 69\nE3 32 -51 92 9\nS 92 -51 107 9\n"
        "E2 107 -51 167 9\nS 107 9 167 99\nF 98 99 176 116\n",
        Shape(pipe));
    // The upright segment goes from 32 to 232 and passes the one at 107. The stretch between them
    // now runs from 167 to 232, so the elbows at its ends swap sides: 3 becomes 2, and 2 becomes
    // 3.
    Move(pipe, kPipeSegmentPart, 1, {0, 200});  // past the next but one
    EXPECT_EQ(
        "F 0 60 17 138\nS 17 69 232 129\nE0 232 69 292 129\nS 232 9 292 69\nE2 232 -51 292 9\nS 167 -51 232 9\n"
        "E3 107 -51 167 9\nS 107 9 167 99\nF 98 99 176 116\n",
        Shape(pipe));
    EXPECT_EQ(-51 + kTop, pipe->bounds.top);
    EXPECT_EQ(292 + kLeft, pipe->bounds.right);
}

TEST_F(PipeThreadTest, PiecesAreSizedWithinLimits) {
    MultiSegmentPipe* const pipe = NewPipe();
    // The segment's most, 76, leaves the flange's 78 one pixel on either side. The flange in turn
    // can't get lower than the segment's 60 plus 2.
    const struct {
        int32_t id, order;
        int16_t handle;
        Rect limits;  // least height and width, and most
        uint32_t modifiers;
    } cases[] = {{kPipeSegmentPart, 0, 4, {10, 5, 76, 9999}, 38},
                 {kPipeFlangePart, 1, 6, {5, 4, 9999, 50}, 17},     // its depth
                 {kPipeFlangePart, 1, 4, {62, 5, 1000, 9999}, 38},  // how far it reaches
                 {kPipeFlangePart, 1, 5, {5, 5, 9999, 9999}, 0}};   // the side of the pipe
    for (const auto& c : cases) {
        GrowRecord grow = {};
        grow.growPart = FindPart(pipe, c.id, c.order);
        grow.minHeight = grow.minWidth = 5;
        grow.maxHeight = grow.maxWidth = 9999;
        grow.handle = c.handle;
        pipe->GrowLimits(0, grow, false);
        const Rect limits = {grow.minHeight, grow.minWidth, grow.maxHeight, grow.maxWidth};
        EXPECT_EQ(::Text(c.limits), ::Text(limits)) << c.id << " " << c.handle;
        EXPECT_EQ(c.modifiers, grow.modifiers) << c.id << " " << c.handle;
    }

    const auto resize = [&](int32_t id, Rect r) {
        FindPart(pipe, id)->Size(&r, 0);
        NewDoEventContext context;
        EXPECT_TRUE(ObjBuildDoitPath(FindPart(pipe, id)));
        ActionRecord record;
        record.partID = int16_t(id);
        panel->Doit(context.First(), kResizeAction, record);
    };
    resize(kPipeSegmentPart, {kTop + 1, kLeft + 17, kTop + 77, kLeft + 107});
    // The field holds half of what the segment measures: 77 - 1 is 76, half of it 38. The flange
    // then stands out by 1 on each side.
    EXPECT_EQ(38u, pipe->multiSegPipeWidth);
    EXPECT_EQ(1u, pipe->multiSegPipeFlange1Size);
    resize(kPipeFlangePart, {kTop - 4, kLeft - 3, kTop + 82, kLeft + 17});
    // The flange is 82 + 4 = 86 high, which leaves 5 on each side of the pipe's 76; its depth is
    // 17 + 3. The other flange keeps its edges.
    EXPECT_EQ(5u, pipe->multiSegPipeFlange1Size);
    EXPECT_EQ(20u, pipe->multiSegPipeFlange1Depth);
    EXPECT_EQ("F -3 -4 17 82\nS 17 1 107 77\nF 107 0 124 78\n", Shape(pipe));
}

}  // namespace
