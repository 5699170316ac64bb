/*
 * Builds small call graphs from real VIs and checks which of them a walk reaches, downwards or
 * upwards. New puts a VI into the test set and gives it a link object, Call then links two of
 * them, and Marked reads the marks of a walk and clears them for the next one. Both VIs need their
 * link objects before Call. The test of what is in use fills the lists of callers and callees by
 * hand instead, and the last test deals with data spaces alone.
 */
#include "vi/VIHierarchy.h"

#include <set>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "context/Contexts.h"
#include "execsys/LoadedVI.h"
#include "linker/AppMarks.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "vi/InUseMarks.h"
#include "vi/VIKinds.h"
#include "vi/VISet.h"

namespace {

// Bit 40 lies above the low 32 bits, so a walk that narrowed its mark to 32 bits would mark
// nothing.
constexpr uint64_t kMark = uint64_t{1} << 40;

class VIHierarchyTest : public ConfigTest {
protected:
    // A default argument can't name the member context, so 0 stands for it. The order of creation,
    // kept in vis, is the order of the letters in Marked.
    VirtualInstrument& New(const char* name, uint64_t in = 0, VITypes kind = kStandardVI) {
        QualifiedName qualified;
        EXPECT_EQ(0, qualified.SetFromString(name));
        auto* const vi = new StandardVI(LinkIdentity::Intern(qualified, in ? in : context, nullptr), kind);
        EXPECT_EQ(0, TestSetInsert(*vi));
        MgErr err = -1;
        CreateVILinkObj(&err, *vi, kVILink, vi->Identity(), nullptr);
        EXPECT_EQ(0, err);
        vis.push_back(vi);
        return *vi;
    }
    static void Call(VirtualInstrument& caller, VirtualInstrument& callee) {
        (new VIToVILinkRef(callee.Identity(), *caller.linkObj, FourCC("VIVI"), TDImpPtr()))->Load(nullptr);
        // The newest link is the last, so this checks that Load has found the callee by its
        // identity.
        EXPECT_EQ(callee.linkObj, caller.linkObj->GetHeldLinkRefs().back()->GetRefee());
    }
    std::string Marked() {  // and takes the marks away
        std::string names;
        for (VirtualInstrument* const vi : vis) {
            if (vi->linkObj->GetFlags() & kMark) names += vi->Identity().GetName()[0];
            vi->linkObj->ClearFlags(kMark);
        }
        return names;
    }
    void TearDown() override {
        for (VirtualInstrument* const vi : vis) RemoveLinkObjsOf(*vi);
    }
    TestContext context, other;
    std::vector<VirtualInstrument*> vis;
};

TEST_F(VIHierarchyTest, MarksEachMemberOnce) {
    // top calls left, right and instance; left and right call shared; shared calls old and, back
    // again, top; old calls below.
    VirtualInstrument &top = New("top"), &left = New("left"), &right = New("right"), &shared = New("shared"),
                      &old = New("old", 0, kUnsupportedVI), &below = New("below"),
                      &instance = New("top:Instance:instance");
    Call(top, left);
    Call(top, right);
    Call(left, shared);
    Call(right, shared);
    Call(shared, old);
    Call(old, below);
    Call(shared, top);  // in a circle
    Call(top, instance);
    // Two ways lead to shared and one leads back to top, yet both count once. The seventh VI,
    // instance, is left out.
    EXPECT_EQ(6u, MarkTreeMembers(top, kMark, 0, false, false));
    EXPECT_EQ("tlrsob", Marked());
    // Without the unsupported old, below is lost too, since only old leads to it: 6 - 2 = 4.
    EXPECT_EQ(4u, MarkTreeMembers(top, kMark, 0, true, false));
    EXPECT_EQ("tlrs", Marked());
    EXPECT_EQ(1u, MarkTreeMembers(below, kMark, 0, false, false));
    EXPECT_EQ("b", Marked());
    // With the last argument set, the walk from below takes in its callers as well, up to top.
    EXPECT_EQ(6u, MarkTreeMembers(below, kMark, 0, false, true));
    EXPECT_EQ("tlrsob", Marked());

    const DebugCapture messages;
    RemoveLinkObjsOf(below);
    EXPECT_EQ(0u, MarkTreeMembers(below, kMark, 0, false, false));
    EXPECT_TRUE(messages.Has(kDWarnInternal, "MarkTreeMembers: NULL"));
    // TearDown would otherwise remove the links of below a second time.
    vis.erase(std::find(vis.begin(), vis.end(), &below));
}

TEST_F(VIHierarchyTest, MarksWhatUsesAnItem) {
    VirtualInstrument &top = New("top"), &left = New("left"), &right = New("right"), &below = New("below"),
                      &alone = New("alone");
    Call(top, left);
    Call(left, below);
    Call(right, below);
    Call(below, top);
    Call(below, alone);
    // Counts below itself, its callers left and right, and top by way of left; alone is called by
    // below but doesn't use it.
    EXPECT_EQ(4u, MarkAppRefers({below.linkObj}, kMark));
    EXPECT_EQ("tlrb", Marked());
    EXPECT_EQ(5u, MarkAppRefers({alone.linkObj, below.linkObj}, kMark));
    EXPECT_EQ("tlrba", Marked());
}

TEST_F(VIHierarchyTest, CirclesMayLeadThroughReferences) {
    VirtualInstrument &a = New("a"), &b = New("b"), &c = New("c"), &beside = New("d");
    Call(a, b);
    (new VIToStaticVILinkRef(c.Identity(), *b.linkObj, TDImpPtr(), 0))->Load(nullptr);
    Call(c, a);
    Call(a, beside);
    // The circle from a over b and c consists of two calls and one static reference, so following
    // one kind alone doesn't close it.
    EXPECT_TRUE(FindRecursiveCycle(a).empty());
    EXPECT_TRUE(FindRecursiveCycle(a, kFollowStaticRefs).empty());
    const std::vector<VirtualInstrument*> cycle = FindRecursiveCycle(a, kFollowSubVIs | kFollowStaticRefs);
    EXPECT_EQ((std::set<VirtualInstrument*>{&a, &b, &c}), std::set<VirtualInstrument*>(cycle.begin(), cycle.end()));
}

TEST_F(VIHierarchyTest, MayStayWithinAContext) {
    VirtualInstrument &here = New("here"), &there = New("there", other);
    Call(here, there);
    EXPECT_EQ(1u, MarkTreeMembers(here, kMark, kMarkWithinContext, false, false));
    // The marks of the first walk are still set, and here is counted again all the same.
    EXPECT_EQ(2u, MarkTreeMembers(here, kMark, 0, false, false));
}

TEST_F(VIHierarchyTest, FlagsWhatIsBelow) {
    VirtualInstrument &above = New("above"), &top = New("top"), &callee = New("callee"), &below = New("below");
    Call(above, top);
    Call(top, callee);
    Call(callee, below);
    Call(below, top);
    FlagCalleeHierarchy(top);
    EXPECT_FALSE(above.flags2 & vi2InFlaggedHierarchy);
    for (const VirtualInstrument* const vi : {&top, &callee, &below}) EXPECT_TRUE(vi->flags2 & vi2InFlaggedHierarchy);
}

// Whose panel is open, or whom nobody calls, is in use with all below it.
TEST_F(VIHierarchyTest, KnowsWhatIsInUse) {
    VirtualInstrument &top = New("top"), &callee = New("callee"), &left = New("left"), &circle = New("circle");
    top.Settings().callees.Add(&callee);
    callee.Settings().callers.Add(&top);
    circle.Settings().callees.Add(&circle);
    circle.Settings().callers.Add(&circle);
    left.flags2 |= vi2PartOfApplication;
    circle.flags2 |= vi2InFlaggedHierarchy;  // from before
    // circle has a caller, though that is itself, so it is no root and loses its old flag. left
    // has no caller, but it is part of an application.
    UpdateVIInUseMarks();
    const auto isInUse = [](const VirtualInstrument& vi) { return bool(vi.flags2 & vi2InFlaggedHierarchy); };
    EXPECT_TRUE(isInUse(top) && isInUse(callee));
    EXPECT_FALSE(isInUse(circle) || isInUse(left));
    EXPECT_TRUE(IsInUseRootVI(top));
    for (const VirtualInstrument* const vi : {&callee, &left, &circle}) EXPECT_FALSE(IsInUseRootVI(*vi));
    top.Settings().callees.Remove(&callee);
    callee.Settings().callers.Remove(&top);
    circle.Settings().callees.Remove(&circle);
    circle.Settings().callers.Remove(&circle);
}

TEST(VIDataSpacesTest, ThoseOfOtherVIsAreNotItsOwn) {
    LoadedVI loaded(nullptr), another(nullptr);
    // No data block is set yet, and null must not match null.
    EXPECT_FALSE(IsParallelDSOfVI(loaded.vi, nullptr));
    loaded.vi.Execution().SetDataBlock(loaded.space.get());
    EXPECT_TRUE(IsParallelDSOfVI(loaded.vi, loaded.space.get()));
    EXPECT_FALSE(IsParallelDSOfVI(loaded.vi, another.space.get()));
    MgErr err = -1;
    const std::unique_ptr<DataSpace> clone = DataSpace::Clone(&err, loaded.space.get(), false);
    // A clone is another object, so the answer can't rest on the address of the data block alone.
    EXPECT_TRUE(clone && IsParallelDSOfVI(loaded.vi, clone.get()));
    EXPECT_FALSE(IsParallelDSOfVI(loaded.vi, nullptr));
}

}  // namespace
