/*
 * Checks whether an object counts as hidden or disabled, from its own saved flags and from what a
 * running program has set in its annex. Reserve() makes the VI look as if it were running or not,
 * without executing anything. The second argument of the state functions says whether the
 * program's wishes are asked for.
 */
#include "heapobjs/ObjectState.h"

#include <gtest/gtest.h>

#include "actions/PanelClick.h"
#include "execsys/LoadedVI.h"
#include "heapobjs/Annex.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"

namespace {

struct ObjectStateTest : testing::Test {
    LoadedVI program{[](DSHeader*, QE*, int64_t) { return kEndOfDiagram; }};
    DDO* control = AddToPane<DDO>(MakePanel(program.vi), kDDOClass, {0, 0, 10, 10});
    Annex* annex = AddPart<Annex>(control, kAnnexClass, kAnnexPart, {});
    // The data block is set either way; it is the state 0x1000 that makes the annex count, and 0
    // that makes it be ignored.
    void Reserve(bool on) {
        program.vi.Execution().SetDataBlock(program.space.get());
        program.vi.SetInstrState(on ? 0x1000 : 0);
    }
};

TEST_F(ObjectStateTest, WhatTheProgramWantsCountsWhileItRuns) {
    // For hidden, the program's 1 takes the place of the saved 2. For disabled, the higher of both
    // counts: a saved 1 with a greying program gives 2, and so does a saved 2 with a program that
    // only disables.
    const struct {
        uint32_t flags;
        uint8_t access;
        uint32_t saved[2], running[2];  // hidden, disabled
    } cases[] = {
        {0, 0, {0, 0}, {0, 0}},
        {kObjHidden, Annex::kHidden, {2, 0}, {1, 0}},
        {kObjHidden, 0, {2, 0}, {2, 0}},
        {kObjGreyed | kObjDisabled, 0, {0, 2}, {0, 2}},
        {kObjDisabled, Annex::kGreyed, {0, 1}, {0, 2}},
        {kObjGreyed, Annex::kDisabled, {0, 2}, {0, 2}},
        {0, Annex::kDisabled, {0, 0}, {0, 1}},
    };
    for (const auto& c : cases) {
        control->objFlags = c.flags;
        annex->access = c.access;
        Reserve(true);
        EXPECT_EQ(c.running[0], ObjHiddenState(control, true));
        EXPECT_EQ(c.running[1], ObjDisabledState(control, true));
        EXPECT_EQ(c.saved[0], ObjHiddenState(control, false));
        EXPECT_EQ(c.saved[1], ObjDisabledState(control, false));
        Reserve(false);
        EXPECT_EQ(c.saved[0], ObjHiddenState(control, true)) << "it doesn't run";
    }
}

TEST_F(ObjectStateTest, AnObjectShowsWhenAllAroundItDoes) {
    Part* const text = AddPart<Part>(control, kPartClass, kTextPart, {});
    EXPECT_TRUE(ObjIsShown(text));
    control->objFlags |= kObjHidden;
    EXPECT_FALSE(ObjIsShown(text));
    // Lasts to the end of the test. It overrides the saved flag but not the program, as the last
    // check shows.
    const PanelStateScope all(gPanelState.treatHiddenAsShown, true);
    EXPECT_TRUE(ObjIsShown(text));
    Reserve(true);
    annex->access = Annex::kHidden;
    EXPECT_FALSE(ObjIsShown(text)) << "the program hides it";
}

}  // namespace
