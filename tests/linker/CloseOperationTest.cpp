/*
 * Builds small programs in memory, closes parts of them in several ways and checks which VIs and
 * libraries are left. New puts a VI with its link object into the test set, Link and NewLibrary
 * tie these objects together by references, and a test then closes something and asks IsValidVI.
 * Libraries are no VIs, so they report their end through a counter in the fixture. The ways of
 * closing range from one CloseVI call over nested AutoCloseOperation scopes to deferred requests
 * that the main loop carries out. The last test lets a running program close itself.
 */
#include "linker/CloseOperation.h"

#include <bitset>
#include <random>

#include "../context/Contexts.h"
#include "ConfigFixture.h"
#include "linker/SavedLinks.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "server/CallVI.h"
#include "server/CalledVIs.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "windows/MainLoop.h"

namespace {

class Library final : public LinkObj {
public:
    Library(const LinkIdentity& identity, int* count) : LinkObj(identity), m_count(count) { ++*m_count; }
    uint32_t GetType() const override { return FourCC("lib "); }

private:
    // Private, so that a test can neither delete a library nor put it on the stack: the count
    // falls when the linker code itself lets go of the object.
    ~Library() override { --*m_count; }
    int* const m_count;
};
class Use final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return FourCC("use "); }
    uint32_t GetRefeeType() const override { return FourCC("lib "); }
};

class CloseOperationTest : public ConfigTest {
protected:
    // The main loop service is held for the whole test, since deferred closes are carried out by
    // WMainLoop.
    CloseOperationTest() { EXPECT_EQ(0, GetMainLoopService()->Acquire()); }
    ~CloseOperationTest() override { GetMainLoopService()->Release(); }
    VirtualInstrument* New(const char* name, uint16_t kind = kStandardVI) {
        VirtualInstrument* const vi = NewTestVI(name, context, kind);
        // Starts as an error, so that a call which leaves err untouched fails the test.
        MgErr err = -1;
        CreateVILinkObj(&err, *vi, kind == kControlVI ? kControlLink : kVILink, vi->Identity(), nullptr);
        EXPECT_EQ(0, err);
        EXPECT_EQ(0, TestSetInsert(*vi));
        return vi;
    }
    static void Link(VirtualInstrument* from, const char* type, VirtualInstrument* to) {
        // FourCC takes four letters with their closing zero, which a plain pointer can't offer, so
        // the letters are copied one by one.
        const uint32_t code = FourCC({type[0], type[1], type[2], type[3], 0});
        (new VIToVILinkRef(to->Identity(), *from->linkObj, code, TDImpPtr()))->Load(nullptr);
    }
    // Each user gets a Use reference to the library. With no users, nothing holds the library from
    // the start.
    LinkObj* NewLibrary(const char* name, std::vector<LinkObj*> users) {
        QualifiedName qualified;
        EXPECT_EQ(0, qualified.SetFromString(name));
        auto* const library = new Library(LinkIdentity::Intern(qualified, context, nullptr), &libraries);
        library->Complete();
        for (LinkObj* const user : users) (new Use(library->GetIdentity(), *user))->Load(nullptr);
        return library;
    }
    TestContext context;
    int libraries = 0;
};

TEST_F(CloseOperationTest, AVIGoesWithWhatOnlyItKeptInMemoryAndNothingElse) {
    // The graph: a calls b and c, c calls d, b uses control and used, and user calls used too.
    // Closing a may thus take b and control, but not used.
    VirtualInstrument *a = New("a.vi"), *b = New("b.vi"), *c = New("c.vi"), *d = New("d.vi"), *user = New("user.vi");
    VirtualInstrument *used = New("used.vi"), *control = New("t.ctl", kControlVI), *alone = New("alone.vi");
    Link(a, "VIVI", b);
    Link(a, "VIVI", c);
    Link(c, "VIVI", d);
    Link(b, "VICC", control);
    Link(b, "VIVI", used);
    Link(user, "VIVI", used);
    VirtualInstrument* const ofData = New("data.ctl", kControlVI);  // of a value alone: nobody misses it
    // This reference of b comes from a saved record rather than from Link, so that the type of a
    // value counts as a use like the others.
    SavedLinks types(1);
    types.Add("TDCC", "data.ctl", 0, TDImpPtr()).writer.WriteUInt32(0);
    types.writer.WritePath(nullptr);
    EXPECT_EQ(0, types.Read(*b->linkObj));
    // d stays with c, so ofBoth outlives a. Both users of ofA go, and it goes with them: the count
    // falls from 2 to 1.
    NewLibrary("ofBoth", {a->linkObj, d->linkObj});
    NewLibrary("ofA", {a->linkObj, b->linkObj});
    // An open panel holds c though its caller goes, and c in turn holds d.
    c->IncrementPanelUse();
    EXPECT_FALSE(CloseVI(*b)) << "a calls it";
    EXPECT_TRUE(CloseVI(*a));
    EXPECT_FALSE(IsValidVI(a) || IsValidVI(b) || IsValidVI(control) || IsValidVI(ofData));
    EXPECT_TRUE(IsValidVI(c) && IsValidVI(d) && IsValidVI(user) && IsValidVI(used) && IsValidVI(alone));
    EXPECT_EQ(1, libraries);
    EXPECT_EQ(std::vector{user}, used->Settings().callers.All());
    // With the panel use gone nothing holds c. It takes d along, the last user of ofBoth, and the
    // count reaches 0.
    c->DecrementPanelUse();
    EXPECT_TRUE(CloseVI(*c));
    EXPECT_EQ(0, libraries);
}

TEST_F(CloseOperationTest, ScopesJoinAndWhatHasGoneMeanwhileIsForgotten) {
    VirtualInstrument *a = New("a.vi"), *b = New("b.vi"), *c = New("c.vi");
    LinkObj* const library = NewLibrary("lib", {});
    LinkObj* const held = NewLibrary("held", {});
    held->SetPurgeability(false);
    {
        const AutoCloseOperation outer;
        {
            AutoCloseOperation inner;
            // Within a scope a close is noted for later, so TryClose answers false. Even the inner
            // Execute closes nothing while the outer scope is open.
            EXPECT_FALSE(TryClose(*a));
            EXPECT_FALSE(TryClose(*b));
            EXPECT_FALSE(TryClose(*library));
            EXPECT_FALSE(TryClose(*held));
            EXPECT_EQ(0, inner.Execute());
        }
        EXPECT_TRUE(IsValidVI(a) && IsCloseStateBusy());
        EXPECT_TRUE(CloseAnyway({a}));
        // Both were noted above: the library goes before its turn and must not be touched again,
        // and b has come into use, so it has to be checked anew when the outer scope ends.
        library->Remove();
        b->IncrementPanelUse();
    }
    EXPECT_FALSE(IsValidVI(a) || IsCloseStateBusy());
    EXPECT_TRUE(IsValidVI(b));
    EXPECT_EQ(1, libraries);
    b->DecrementPanelUse();

    // b is asked for twice, and c is closed directly before the loop gets to it. Neither a
    // duplicate nor a request for something gone may do harm.
    EXPECT_EQ(0, RequestDeferredClose(*b->linkObj));
    EXPECT_EQ(0, RequestDeferredClose(*b->linkObj));
    EXPECT_EQ(0, RequestDeferredClose(*c->linkObj));
    EXPECT_TRUE(CloseVI(*c));
    held->SetPurgeability(true);
    EXPECT_EQ(0, RequestDeferredClose(*held));
    EXPECT_TRUE(IsDeferredClosePending());
    WMainLoop(false);
    EXPECT_FALSE(IsDeferredClosePending() || IsValidVI(b));
    EXPECT_EQ(0, libraries);
}

// Whoever calls whom: what the closed one reaches goes, but for what is held or used from elsewhere, with all below
// that.
TEST_F(CloseOperationTest, OnlyWhatNobodyElseNeedsGoes) {
    constexpr size_t kCount = 9;
    // The fixed seed gives the same 300 programs each time, so the run number in a failure message
    // is enough to find the case again.
    std::mt19937 random(1);
    for (int run = 0; run < 300; run++) {
        std::vector<VirtualInstrument*> vis;
        std::vector<std::bitset<kCount>> calls(kCount);
        std::bitset<kCount> held, reached, kept;
        for (size_t i = 0; i < kCount; i++) vis.push_back(New(("v" + std::to_string(i) + ".vi").c_str()));
        for (uint32_t links = random() % (2 * kCount); links; links--) {
            const size_t from = random() % kCount, to = random() % kCount;
            if (from != to && !calls[from][to]) Link(vis[from], "VIVI", vis[to]);
            if (from != to) calls[from][to] = true;
        }
        // One of 27 values is drawn and 9 of them name a VI, so about every third program has one
        // that is held.
        if (const size_t one = random() % (3 * kCount); one < kCount) held[one] = true, vis[one]->IncrementPanelUse();
        const auto close = [&](std::bitset<kCount>* set) {  // with all that they call
            // Each pass follows the calls at least one step further. The longest way between nine
            // VIs has eight steps, so nine passes are enough, also with cycles.
            for (size_t again = 0; again < kCount; again++)
                for (size_t i = 0; i < kCount; i++)
                    if ((*set)[i]) *set |= calls[i];
        };
        const size_t closed = random() % kCount;
        reached[closed] = true;
        close(&reached);
        // If v0 calls v1 and v2, and v3 calls v2, closing v0 reaches 0, 1 and 2. Kept starts with
        // 3 to 8 and gains 2 through v3, so v0 and v1 go. Were v0 itself called by v3, all would
        // stay.
        kept = ~reached | (held & reached);
        close(&kept);
        EXPECT_EQ(!kept[closed], CloseVI(*vis[closed])) << run;
        for (size_t i = 0; i < kCount; i++) EXPECT_EQ(kept[i], IsValidVI(vis[i])) << run << ": " << i;
        // Held VIs are part of kept, so these pointers are still valid.
        for (size_t i = 0; i < kCount; i++)
            if (held[i]) vis[i]->DecrementPanelUse();
        // The next run uses the names v0.vi to v8.vi again, so what is left must go first.
        CleanUpTestSet(context);
    }
}

bool gClosed;
// Runs as the code of the program. Closing its own VI can't succeed before this function returns,
// so CloseAnyway has to give up waiting and set rAction, which ends the program afterwards.
int64_t CloseItself(DSHeader* program, QE* element, int64_t) {
    const int64_t start = MonotonicMs();
    gClosed = CloseAnyway({program->vi->GetMasterVI()});
    EXPECT_GT(5000, MonotonicMs() - start) << "it waits for its own end";
    EXPECT_TRUE(element->rAction) << "it ends afterwards";
    return kEndOfDiagram;
}
using ClosingProgramsThreadTest = CallsThreadTest;
TEST_F(ClosingProgramsThreadTest, AProgramThatClosesItselfEndsAfterwards) {
    // Starts as true, so that false afterwards proves that CloseItself has run and was refused.
    gClosed = true;
    CalledVI program(CloseItself, *context);
    const uint32_t refnum = Open(program, 0);
    EXPECT_NE(0, CallVIRef(refnum, 0, {}));
    EXPECT_FALSE(gClosed);
    VIRefRelease(refnum);
}

}  // namespace
