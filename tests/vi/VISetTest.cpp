/*
 * Checks the order in which a context keeps its VIs, callees before callers, while they are
 * inserted, removed and moved. Call writes a call into the lists of both VIs, TestSetInsert finds
 * a place that suits these lists, and Order turns the set into a string with one letter for each
 * VI. A call that is added between two VIs in the set may put them out of order until TestSetOrder
 * is called. Further tests cover walks during disposal, clones, refused inserts and the making of
 * new names.
 */
#include "vi/VISet.h"

#include <algorithm>
#include <random>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "context/Contexts.h"
#include "linker/VILinkObj.h"
#include "mgcore/PathRef.h"
#include "vi/Clones.h"
#include "vi/VISettings.h"

namespace {

class VISetTest : public ConfigTest {
protected:
    VirtualInstrument* New(const std::string& name) { return NewTestVI(name, context); }
    static void Call(VirtualInstrument* caller, VirtualInstrument* callee) {
        EXPECT_EQ(0, caller->Settings().callees.Add(callee));
        EXPECT_EQ(0, callee->Settings().callers.Add(caller));
    }
    std::string Order() const {
        // The second walk comes from the other end and puts each letter in front, so equal strings
        // show that both directions agree.
        std::string names, backwards;
        for (TestSetIterator all(context); const VirtualInstrument* const vi = all.Next();)
            names += vi->Identity().GetDisplayString()[0];
        for (TopDownTestSetIterator all(context); const VirtualInstrument* const vi = all.Next();)
            backwards.insert(0, 1, vi->Identity().GetDisplayString()[0]);
        EXPECT_EQ(names, backwards);
        return names;
    }
    TestContext context;
};

TEST_F(VISetTest, CalleesStandBeforeTheirCallers) {
    VirtualInstrument *a = New("a"), *b = New("b"), *c = New("c"), *d = New("d"), *e = New("e");
    EXPECT_EQ(0, TestSetInsert(*a));
    EXPECT_EQ(0, TestSetInsert(*b));
    EXPECT_EQ("ab", Order());
    Call(b, a);
    Call(a, c);  // called, and calls nothing that is there
    EXPECT_EQ(0, TestSetInsert(*c));
    // a calls c, so the newcomer can't go to the end as b did.
    EXPECT_EQ("cab", Order());
    EXPECT_EQ(0, TestSetInsert(*d));
    EXPECT_EQ("cabd", Order());
    Call(a, e);  // a and its caller b move behind it, since it calls d
    Call(e, d);
    EXPECT_EQ(0, TestSetInsert(*e));
    EXPECT_EQ("cdeab", Order());
    // With kReorder the VI leaves the set for a moment but stays valid; a plain removal, as of b
    // below, makes it invalid though its memory is still there.
    EXPECT_TRUE(TestSetRemove(*d, TestSetChange::kReorder));
    EXPECT_TRUE(IsValidVI(d));
    EXPECT_FALSE(TestSetRemove(*d));
    EXPECT_EQ(0, TestSetInsert(*d, TestSetChange::kReorder));
    // Only e calls d and d calls nothing, so any place before e would do; it lands in front.
    EXPECT_EQ("dceab", Order());
    Call(d, c);
    // c stands behind its new caller d, and this call puts it right.
    EXPECT_EQ(0, TestSetOrder(*d, *c));
    EXPECT_EQ("cdeab", Order());
    EXPECT_TRUE(TestSetRemove(*b));
    EXPECT_FALSE(IsValidVI(b));
    EXPECT_FALSE(IsValidVI(nullptr));
    EXPECT_EQ(a, context->lastVI);
    // Takes the pointer to b out of the list of a before b is deleted.
    a->Settings().callers.Remove(b);
    delete b;
}

TEST_F(VISetTest, WhateverTheOrderInWhichTheyCome) {
    constexpr int32_t kVIs = 60;
    // A fixed seed gives the same graphs in each run.
    std::mt19937 random(7);
    for (int32_t round = 0; round < 20; round++) {
        const TestContext own;
        std::vector<VirtualInstrument*> vis;
        for (int32_t i = 0; i < kVIs; i++) vis.push_back(NewTestVI(std::to_string(i), own));
        // A VI calls two of those with lower numbers, so there are no circles: number 5 calls
        // among 0 to 4, and number 1 calls 0 twice.
        for (int32_t i = 1; i < kVIs; i++)
            for (int32_t calls = 0; calls < 2; calls++) Call(vis[i], vis[random() % i]);
        // From here on callers may come before their callees, and the order must hold after each
        // insert.
        std::shuffle(vis.begin(), vis.end(), random);
        for (VirtualInstrument* const vi : vis) {
            ASSERT_EQ(0, TestSetInsert(*vi));
            for (TestSetIterator all(own); const VirtualInstrument* const one = all.Next();)
                for (const VirtualInstrument* const callee : one->Settings().callees.All())
                    ASSERT_LE(callee->inSet.place, one->inSet.place);
        }
    }
}

TEST_F(VISetTest, ThereIsAlwaysRoomBetweenTwo) {
    VirtualInstrument *first = New("f"), *caller = New("c");
    ASSERT_EQ(0, TestSetInsert(*first));
    ASSERT_EQ(0, TestSetInsert(*caller));
    Call(caller, first);
    std::string expected = "fc";
    for (int32_t i = 0; i < 100; i++) {
        VirtualInstrument* const vi = New(i % 2 ? "x" : "y");
        Call(vi, first);
        Call(caller, vi);
        ASSERT_EQ(0, TestSetInsert(*vi));
        // Each newcomer calls f and is called by c, and it goes right behind f: fyc, then fxyc. A
        // hundred of them must fit into the same gap.
        expected.insert(1, i % 2 ? "x" : "y");
    }
    EXPECT_EQ(expected, Order());
}

TEST_F(VISetTest, AWalkGoesOnWhateverHappensToTheVIs) {
    std::vector<VirtualInstrument*> vis;
    for (const char* name : {"a", "b", "c", "d"}) vis.push_back(New(name));
    for (VirtualInstrument* const vi : vis) ASSERT_EQ(0, TestSetInsert(*vi));
    std::string met;
    for (TestSetIterator all(context); VirtualInstrument* const vi = all.Next();) {
        met += vi->Identity().GetDisplayString();
        if (vi != vis[1]) continue;
        // Disposes of the VI that the walk stands on and of the next one. The walk must still find
        // its way to d and must not give out c.
        EXPECT_TRUE(DisposeInstrument(*vis[1]));
        EXPECT_TRUE(DisposeInstrument(*vis[2]));
    }
    EXPECT_EQ("abd", met);
}

TEST_F(VISetTest, ClonesStandBehindTheirMaster) {
    VirtualInstrument *master = New("m"), *other = New("o");
    ASSERT_EQ(0, TestSetInsert(*master));
    ASSERT_EQ(0, TestSetInsert(*other));
    MgErr err = -1;
    const std::unique_ptr<VirtualInstrument> clone(NewCloneVI(&err, *master, {other->Identity(), 1, 1}));
    ASSERT_EQ(0, err);
    // NewCloneVI has put the clone into the set itself, between its master and o, which was there
    // before.
    EXPECT_EQ("mmo", Order());
    EXPECT_EQ(master, context->firstVI);
}

TEST_F(VISetTest, RefusesWhatDoesNotBelongThere) {
    const DebugCapture messages;
    const std::unique_ptr<VirtualInstrument> stray(NewTestVI("Stray.vi", 0));
    EXPECT_EQ(1, TestSetInsert(*stray));
    EXPECT_TRUE(messages.Has(kDWarnInternal, "VI doesn't have qxContext field set properly"));
    VirtualInstrument* const vi = New("Twice.vi");
    EXPECT_EQ(0, TestSetInsert(*vi));
    EXPECT_EQ(1, TestSetInsert(*vi));
    EXPECT_NE(std::string::npos, messages.Messages().back().text.find(" already on TestSet"));
    EXPECT_EQ(vi, context->lastVI);
}

TEST_F(VISetTest, NewVIsHaveNewNames) {
    const DebugCapture messages;
    const std::string first = NewUntitledName(kStandardVI, context), second = NewUntitledName(kUnsupportedVI, context);
    // The text from the last space on is the number; stoi skips the space itself.
    const auto number = [](const std::string& name) { return std::stoi(name.substr(name.rfind(' '))); };
    EXPECT_EQ(number(first) + 1, number(second));  // both kinds count together
    EXPECT_EQ("[1] Speed", NewUntitledName(kProbeVI, context, "Speed"));
    // This isn't the next number, which would be 3 or more after first and second, but a fixed
    // answer for a kind that is unknown.
    EXPECT_EQ("Untitled 1", NewUntitledName(99, context));
    EXPECT_TRUE(messages.Has(kDWarn, "Invalid viType passed to NewUntitledName"));

    const AutoPath path(PathRef("/a/Speed", PathRefFormatUnix()));
    EXPECT_EQ(0, NewUntitledPath(path.Get(), kProbeVI, context));
    EXPECT_EQ("[2] Speed", PathRef(path.Get()).ItemAt(-1));
    EXPECT_EQ(0, NewUntitledPath(path.Get(), kStandardVI, context));
    EXPECT_EQ("Untitled " + std::to_string(number(second) + 1), PathRef(path.Get()).ItemAt(-1));
    const AutoPath root(PathRef("/", PathRefFormatUnix()));
    // The new name replaces the last item of the path, and a root has none.
    EXPECT_EQ(1, NewUntitledPath(root.Get(), kStandardVI, context));
    EXPECT_EQ(1, NewUntitledPath(nullptr, kStandardVI, context));
}

TEST_F(VISetTest, TemporaryNamesAreNew) {
    const std::string first = MakeTempVIName("a.vi");
    const size_t digits = first.find("ZZTEMPZZa.vi");
    ASSERT_NE(std::string::npos, digits);
    // Up to 16 hexadecimal digits, 12 further characters and the ending zero make 29, so 32 are
    // enough.
    char next[32];
    snprintf(next, sizeof(next), "%lxZZTEMPZZa.vi", std::stoul(first.substr(0, digits), nullptr, 16) + 1);
    // Takes the name that would come next, so that MakeTempVIName has to pass over it.
    VirtualInstrument* const taken = New(next);
    ASSERT_EQ(0, TestSetInsert(*taken));
    MgErr err = -1;
    CreateVILinkObj(&err, *taken, kVILink, taken->Identity(), nullptr);
    ASSERT_EQ(0, err);
    const std::string second = MakeTempVIName("a.vi");
    EXPECT_NE(first, second);
    EXPECT_NE(next, second);
    RemoveLinkObjsOf(*taken);
}

}  // namespace
