/*
 * Builds a panel by hand and checks the steps that ObjBuildDoitPath finds from the panel down to
 * an object. PathTo turns the steps into text that can be compared, or gives "none" where no path
 * exists. The fixture links its objects in both directions, since a path needs the lists of the
 * owners as well as the owner pointers. Further tests cover a control that grows with its part and
 * a running program that gets a default value.
 */
#include "heapobjs/DoitPaths.h"

#include <memory>

#include "DebugCapture.h"
#include "actions/RunningPanel.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/SuperCluster.h"
#include "vi/VIFactory.h"

namespace {

// A panel as they are saved: root, pane, data controller, control, text.
struct DoitPathsTest : testing::Test {
    DoitPathsTest() {
        panel = static_cast<SuperCluster*>(NewObject(pane->heap, 0, kFrontPanelClass));
        HeapExtension(pane->heap)->root = panel;
        panel->paneHierarchy = pane;
        pane->owner = panel;
        // Only here so that the controller added next gets index 1, which shows in the path as DDO
        // 1,1.
        AddToPane<FPDCO>(pane, kFPDCOClass);
        controller = AddToPane<FPDCO>(pane, kFPDCOClass);
        control = static_cast<DDO*>(NewObject(pane->heap, 0, kDDOClass));
        control->owner = controller;
        controller->ddo = control;
        AddPart<Part>(control, kPartClass, kFramePart, {});
        text = AddPart<Part>(control, kPartClass, kTextPart, {0, 0, 10, 10});
    }
    static std::string PathTo(BasicObject* object, const DoitPathOptions& options = {}) {
        // Has to be in place before the path is built: ObjBuildDoitPath is not handed the context,
        // yet the steps are read from it afterwards.
        NewDoEventContext context;
        if (!ObjBuildDoitPath(object, options)) return "none";
        std::string steps;
        for (DoitStep at = context.First(); at && at->kind; at = at.Peek()) {
            // The kind holds four characters, the first one in the lowest byte.
            for (int shift = 0; shift < 32; shift += 8) steps += char(at->kind >> shift);
            steps += std::to_string(at->part) + "," + std::to_string(at->index) + " ";
        }
        return steps;
    }

    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    Pane* pane = MakePanel(*vi);
    SuperCluster* panel;
    FPDCO* controller;
    DDO* control;
    Part* text;
};

TEST_F(DoitPathsTest, APathLeadsFromThePanelToAnyControl) {
    EXPECT_EQ("FPSC1,-1 DDO 1,1 DCO 0,0 DDO 2,0 ", PathTo(control));
    EXPECT_EQ("none", PathTo(panel));
    // Gets index 2, behind the frame and the text that the fixture has added.
    DDO* const inner = AddPart<DDO>(control, kDDOClass, kIndexDisplayPart, {});
    EXPECT_EQ("FPSC1,-1 DDO 1,1 DCO 0,0 DDO 0,2 DDO 2,0 ", PathTo(inner));

    bool hidden = false, disabled = false;
    // Hides the owner and not the object asked for: the flag has to be gathered along the path.
    control->objFlags |= kObjHidden;
    PathTo(inner, {&hidden, &disabled});
    EXPECT_TRUE(hidden);
    EXPECT_FALSE(disabled);

    DebugCapture messages;
    pane->zPlaneList->count = 0;
    EXPECT_EQ("none", PathTo(control)) << "nothing leads there";
}

TEST_F(DoitPathsTest, WhatIsTooDeepHasNoPath) {
    Grouper* inner = control;
    for (int i = 0; i < kMostDoitSteps; i++) inner = AddPart<DDO>(inner, kDDOClass, kIndexDisplayPart, {});
    EXPECT_EQ("none", PathTo(inner));
}

TEST_F(DoitPathsTest, AControlMakesRoomForAPartThatHasGrown) {
    EXPECT_EQ(0u, DDOCheckReply(control, kTextPart, 0));
    text->bounds.bottom = 50;
    EXPECT_EQ(kReplyResized, DDOCheckReply(control, kTextPart, kReplyResized));
    EXPECT_EQ(50, control->bounds.bottom);
    DebugCapture messages;
    EXPECT_EQ(kReplyResized, DDOCheckReply(control, 123, kReplyResized));
    EXPECT_TRUE(messages.Has(kDPrintf, "bad partID in DDOCheckReply -- partID 123"));
}

using DefaultValueThreadTest = RunningPanelTest;  // its program ends when it gets true

TEST_F(DefaultValueThreadTest, AControlThatGoesBackToItsDefaultTellsItsProgram) {
    SuperCluster* const panel = MakeFullPanel(program->vi);
    auto* const control = AddControl<DDO>(panel, kDDOClass, GetBooleanTDR(), {10, 10, 20, 20});
    Open();
    uint8_t* const shown = static_cast<uint8_t*>(control->owner->DataPtr(control, 0));
    *shown = 1;
    // With true the shown value becomes the default, with false the default is shown again. So the
    // 1 stored here returns below over the 0, and the program ends.
    EXPECT_EQ(0, MakeCurValueDefault(control, true));
    *shown = 0;
    ASSERT_EQ(0, program->vi.Execution().Go());
    WindowsFixture::Pump();
    EXPECT_TRUE(Runs());
    EXPECT_EQ(0, MakeCurValueDefault(control, false));
    EXPECT_EQ(1, *shown);
    EXPECT_TRUE(Ends());
}

}  // namespace
