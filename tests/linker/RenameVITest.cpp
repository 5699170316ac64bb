/*
 * Checks what follows a VI when its name changes: the references of its callers, the names of its
 * clones, its link objects and the lookup by identity. The fixture makes VIs in memory, the tests
 * tie them with call references, rename them, and compare GetRefee with the link object of the VI
 * that should be bound. One test collects the names of what an item needs through several levels,
 * and another reads the name in a second thread while it changes.
 */
#include "linker/RenameVI.h"

#include <atomic>
#include <thread>

#include "../context/Contexts.h"
#include "ConfigFixture.h"
#include "InUTF8.h"
#include "linker/RefeeNames.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "vi/Clones.h"
#include "vi/NewVI.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

namespace {

class RenameVITest : public ConfigTest {
protected:
    // Makes a VI with both a link object, which references bind to, and a place in the set of VIs.
    VirtualInstrument* New(const char* name) {
        VirtualInstrument* const vi = NewTestVI(name, context);
        MgErr err = -1;
        CreateVILinkObj(&err, *vi, kVILink, vi->Identity(), nullptr);
        EXPECT_EQ(0, err);
        EXPECT_EQ(0, TestSetInsert(*vi));
        return vi;
    }
    TestContext context;
};

TEST_F(RenameVITest, CallersAndClonesFollow) {
    VirtualInstrument *caller = New("caller.vi"), *callee = New("L:old.vi"), *other = New("L:other.vi");
    auto* const call = new VIToVILinkRef(callee->Identity(), *caller->linkObj, FourCC("VIVI"), TDImpPtr());
    call->Load(nullptr);
    MgErr err = -1;
    const std::unique_ptr<VirtualInstrument> clone(NewCloneVI(&err, *callee, {caller->Identity(), 1, 1}));
    ASSERT_EQ(0, err);
    const LinkIdentity old = callee->Identity();
    // A bare name stays in the VI's library, so other.vi means L:other.vi here, which is taken. A
    // refused name must leave the very same identity record in place.
    EXPECT_EQ(kErrBadArg, ChangeVINameFromString(*callee, "other.vi", nullptr));
    EXPECT_EQ(kErrBadArg, ChangeVINameFromString(*callee, "", nullptr));
    EXPECT_TRUE(callee->Identity().SameRecord(old));
    EXPECT_EQ(0, ChangeVINameFromString(*callee, "new.vi", nullptr));
    EXPECT_EQ("L:new.vi", GetVIDisplayName(callee));
    EXPECT_EQ(callee, FindVIByIdentity(callee->Identity()));
    EXPECT_EQ(nullptr, FindVIByIdentity(old));
    EXPECT_EQ(callee->linkObj, call->GetRefee());
    EXPECT_EQ("L:new.vi", call->GetIdentity().GetDisplayString());
    EXPECT_TRUE(GetVIDisplayName(clone.get()).starts_with("L:new.vi:"));

    // These two flags make the VI count as a new copy of a template. RenameTemplates gives it a
    // number and ends that state, while L:other.vi, without the flags, keeps its name.
    callee->flags4 |= vi4HasTemplatesName;
    callee->flags7 |= vi7TemplateCopy;
    EXPECT_TRUE(IsNewFromTemplate(*callee));
    EXPECT_EQ(0, RenameTemplates(context));
    EXPECT_TRUE(GetVIDisplayName(callee).starts_with("L:new ")) << "and a number";
    EXPECT_EQ("L:other.vi", GetVIDisplayName(other));
    EXPECT_FALSE(IsNewFromTemplate(*callee));
}

using RenameInUTF8Test = InUTF8<RenameVITest>;
TEST_F(RenameInUTF8Test, LongNamesOfTemplatesAreCutBetweenTwoLetters) {
    // The two bytes of the last letter follow 195 others. A cut that counted bytes alone could
    // split them, so the name must end before the letter and go on with a space.
    const std::string kept(195, 'a');
    VirtualInstrument* const vi = New((kept + "\xC3\xA9.vit").c_str());
    EXPECT_EQ(0, NameNewTemplateCopy(*vi));
    EXPECT_TRUE(GetVIDisplayName(vi).starts_with(kept + " ")) << GetVIDisplayName(vi);
}

TEST_F(RenameVITest, WhatKeepsItsNameGoesWithTheVI) {
    VirtualInstrument* const vi = New("old.vi");
    MgErr err = -1;
    const LinkObj* const panel = CreateHeapLinkObj(&err, *vi, kPanelLink, vi->Identity(), nullptr);
    ASSERT_EQ(0, err);
    // With this flag the panel's link object keeps the old name. It must still be found through
    // its VI, and go when the VI's link objects are removed.
    vi->flags7 |= vi7ShowsRemoteVI;  // loaded to be shown only
    EXPECT_EQ(0, ChangeVINameFromString(*vi, "new.vi", nullptr));
    EXPECT_EQ("old.vi", panel->GetIdentity().GetDisplayString());
    EXPECT_EQ(panel, FindHeapLinkObj(*vi, kPanelLink));
    RemoveLinkObjsOf(*vi);
    EXPECT_TRUE(ListLinkObjs(kPanelLink, context).empty());
}

TEST_F(RenameVITest, AVIStepsAsideForOneThatIsLoadedAnew) {
    VirtualInstrument *caller = New("caller.vi"), *old = New("callee.vi");
    const LinkIdentity name = old->Identity();
    auto* const call = new VIToVILinkRef(name, *caller->linkObj, FourCC("VIVI"), TDImpPtr());
    call->Load(nullptr);
    ASSERT_EQ(old->linkObj, call->GetRefee());
    // The caller's name is taken, so this fails and must not leave a hold on the old VI.
    EXPECT_EQ(kErrBadArg, ChangeVINameForRevert(*old, caller->Identity(), true));
    EXPECT_EQ(0, old->purgeHoldCount);
    EXPECT_EQ(0, ChangeVINameForRevert(*old, MakeNewNameIdentity(*old, "old.vi", nullptr), true));
    EXPECT_EQ(1, old->purgeHoldCount);
    // The reference loses its refee but keeps the name callee.vi, which is how it binds to the new
    // VI as soon as that is made.
    EXPECT_EQ(nullptr, call->GetRefee());
    EXPECT_EQ(name, call->GetIdentity());
    VirtualInstrument* const anew = New("callee.vi");
    EXPECT_EQ(anew->linkObj, call->GetRefee());
    // The new VI has to give up the name first, because a name that is taken is refused, as above.
    // The old one then takes it back, gets its caller again and loses its hold.
    EXPECT_EQ(0, ChangeVINameForRevert(*anew, MakeNewNameIdentity(*old, "bad.vi", nullptr), true));
    EXPECT_EQ(0, ChangeVINameForRevert(*old, name, false));
    EXPECT_EQ(old->linkObj, call->GetRefee());
    EXPECT_EQ(0, old->purgeHoldCount);
}

// Two that need each other are listed once, too.
TEST_F(RenameVITest, WhatAnItemNeedsIsKnownByItsNames) {
    VirtualInstrument *top = New("top.vi"), *a = New("L:a.vi"), *b = New("b.vi"), *last = New("last.vi");
    const auto call = [](VirtualInstrument* from, const VirtualInstrument* to) {
        (new VIToVILinkRef(to->Identity(), *from->linkObj, FourCC("VIVI"), TDImpPtr()))->Load(nullptr);
    };
    call(top, a);
    call(top, last);
    call(a, b);
    call(b, a);
    call(b, last);
    std::vector<std::string> names;
    EXPECT_EQ(0, CollectRefeeNames("top.vi", context, kVILink, FourCC("VIVI"), &names));
    // What an item needs comes before the item. From top the way goes to a, b and last, so last.vi
    // is listed first, then b.vi, then L:a.vi. The calls from b back to a and from top to last add
    // nothing, and top itself isn't listed.
    EXPECT_EQ((std::vector<std::string>{"last.vi", "b.vi", "L:a.vi"}), names);
    // Now two references have no refee, so the collecting fails and must leave the list empty.
    RemoveLinkObjsOf(*last);
    names.clear();
    EXPECT_EQ(kErrBadArg, CollectRefeeNames("top.vi", context, kVILink, FourCC("VIVI"), &names));
    EXPECT_TRUE(names.empty());
}

// Programs that run ask all the time.
using RenameVIThreadTest = RenameVITest;
TEST_F(RenameVIThreadTest, OtherThreadsMayAskForTheNameMeanwhile) {
    VirtualInstrument* const vi = New("Lib:0.vi");
    std::atomic<bool> ends{false};
    std::thread asks([&] {
        while (!ends) {
            // A copy of the identity keeps one record for the checks below, though the VI may have
            // another by then.
            const LinkIdentity now = vi->Identity();
            EXPECT_EQ(uint64_t{context}, ContextOfVI(vi));
            EXPECT_TRUE(GetVIDisplayName(vi).starts_with("Lib:"));
            EXPECT_TRUE(now.GetName().ends_with(".vi"));
        }
    });
    // Each name differs from the one before: the VI starts as 0.vi, goes from 1.vi to 49.vi, and
    // then to 0.vi again.
    for (int32_t i = 1; i < 2000; i++)
        EXPECT_EQ(0, ChangeVINameFromString(*vi, std::to_string(i % 50) + ".vi", nullptr));
    ends = true;
    asks.join();
}

}  // namespace
