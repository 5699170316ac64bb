/*
 * Exercises the graph of link objects in memory and the references between them. Items become
 * findable through Complete and leave through Remove, and references attach to them or lose them
 * as that happens. Being broken is an item's own fault, while being bad also spreads to whoever
 * uses it, through circles and through parts. Further tests cover renaming, replacements found
 * during a load, and reading references from a stream. Items are shared by all tests in the
 * process, so each test removes its own.
 */
#include "linker/LinkObj.h"

#include <gtest/gtest.h>

#include <random>
#include <set>
#include <string>

#include "DebugCapture.h"
#include "linker/LinkIds.h"
#include "linker/LinkInfo.h"
#include "linker/LinkRef.h"
#include "linker/LoadState.h"
#include "mgcore/DataBuffers.h"
#include "tdcore/QXData.h"

namespace {

constexpr uint32_t kVI = FourCC("BSVI"), kData = FourCC("VIDS"), kCall = FourCC("test");

// An item whose own error is a switch. Setting isBroken has no effect until TestBroken asks
// FindOwnErrors again. It also records what it is told, so tests can see missed or needless
// notices.
class Item final : public LinkObj {
public:
    explicit Item(const LinkIdentity& identity, uint32_t type = kVI) : LinkObj(identity), m_type(type) {}
    uint32_t GetType() const override { return m_type; }
    bool isBroken = false, wasToldBad = false;
    int changes = 0;

private:
    bool FindOwnErrors() override { return isBroken; }
    void BadStateChanged() override {
        changes++;
        // IsBad has to give the new state already when the notice comes, or wasToldBad would lag
        // behind.
        wasToldBad = IsBad();
    }
    const uint32_t m_type;
};

// A reference of one kind to a VI. It enters itself in the list of the item that holds it, which
// is why tests create it with new and often drop the pointer.
class Call final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return kCall; }
    uint32_t GetRefeeType() const override { return kVI; }
};

// Returns an item that others can find. Its life ends with Remove, never with delete.
Item* Completed(const LinkIdentity& identity, uint32_t type = kVI) {
    Item* item = new Item(identity, type);
    EXPECT_EQ(0, item->Complete());
    return item;
}

TEST(LinkObjTest, IsFoundByItsIdentityAndKind) {
    Item *data = Completed(LinkId("L:x"), kData), *vi = Completed(LinkId("L:x")),
         *other = Completed(LinkId("L:x", 2, nullptr));
    EXPECT_EQ(data, LookupLinkObj(LinkId("L:x"), kAnyLinkKind));
    // Lookup goes by qualified name, context and kind, so another path does not matter, while a
    // missing leading name does.
    EXPECT_EQ(vi, LookupLinkObj(LinkId("L:x", 1, "/elsewhere"), kVI));
    EXPECT_EQ(other, LookupLinkObj(LinkId("L:x", 2), kVI));
    EXPECT_EQ(nullptr, LookupLinkObj(LinkId("x"), kVI));
    EXPECT_EQ(vi, FindMatchingLinkObj(LinkId("x"), kVI, false));  // by its path
    EXPECT_EQ(nullptr, FindMatchingLinkObj(LinkId("x", 1, nullptr), kVI, false));
    // The last argument also admits items of other contexts. Here own name and missing path fit
    // the item in context 2.
    EXPECT_EQ(other, FindMatchingLinkObj(LinkId("x", 1, nullptr), kVI, true));
    for (Item* item : {data, vi, other}) item->Remove();
    EXPECT_EQ(nullptr, LookupLinkObj(LinkId("L:x"), kAnyLinkKind));
}

TEST(LinkObjTest, ReferencesFollowWhatComesAndGoes) {
    Item* caller = new Item(LinkId("caller"));
    LinkRef* ref = new Call(LinkId("x"), *caller);
    new Call(LinkId("caller"), *caller);  // calls itself
    Item *data = Completed(LinkId("x"), kData), *first = Completed(LinkId("x"));
    EXPECT_EQ(nullptr, ref->GetRefee());  // the caller is still being made
    EXPECT_EQ(0, caller->Complete());
    EXPECT_EQ(first, ref->GetRefee());
    // Held references keep the order in which they were made, so index 1 is the call to itself.
    EXPECT_EQ(caller, caller->GetHeldLinkRefs()[1]->GetRefee());
    EXPECT_EQ(ref, FindLinkRef(first->GetReferringLinkRefs(), LinkId("x"), kCall));

    first->Remove();
    EXPECT_EQ(nullptr, ref->GetRefee());
    Item* moved = new Item(LinkId("L:x"));  // the same file, now in a library
    // An item that is not complete cannot be found yet. Completing it hands it the waiting
    // reference, which fits by own name and path and then takes over the new qualified name.
    EXPECT_EQ(nullptr, ref->FindRefee(nullptr));
    EXPECT_EQ(0, moved->Complete());
    EXPECT_EQ(moved, ref->GetRefee());
    EXPECT_EQ("L:x", ref->GetIdentity().GetDisplayString());

    Item* renamed = Completed(LinkId("y"));
    // Patching moves the reference to the other item's list and gives it that item's identity, so
    // after the removal it waits for y and no longer for L:x.
    EXPECT_EQ(0, ref->Patch(renamed));
    EXPECT_TRUE(moved->GetReferringLinkRefs().empty());
    renamed->Remove();
    renamed = Completed(LinkId("y"));  // found in the bucket of its new name
    EXPECT_EQ(renamed, ref->GetRefee());

    caller->Remove();
    EXPECT_TRUE(renamed->GetReferringLinkRefs().empty());
    for (Item* item : {data, moved, renamed}) item->Remove();
}

void SetBroken(Item* item, bool isBroken) {
    item->isBroken = isBroken;
    item->TestBroken();
}

TEST(LinkObjTest, WhoUsesSomethingBadIsBad) {
    // a -> b -> c -> b, and a -> d -> c
    Item *a = Completed(LinkId("a")), *b = Completed(LinkId("b")), *c = Completed(LinkId("c")),
         *d = Completed(LinkId("d"));
    const auto call = [](Item* from, const char* to) {
        LinkRef* ref = new Call(LinkId(to), *from);
        // The holder is already complete, so the reference has to be told to look for its target.
        ref->Load(nullptr);
        return ref;
    };
    LinkRef* toB = call(a, "b");
    call(b, "c");
    call(c, "b");
    a->changes = 0;
    SetBroken(c, true);
    EXPECT_TRUE(a->IsBad() && b->IsBad() && c->IsBad());
    // Leaving c out, nothing bad remains for a. And c does not count as using something bad when
    // the circle only leads back to itself.
    EXPECT_TRUE(!a->IsBad(c) && !c->UsesBad());
    EXPECT_EQ(1, a->changes);
    SetBroken(b, true);
    // Now c is mended but stays bad through b. As a was bad all along, it gets no second notice.
    SetBroken(c, false);
    EXPECT_TRUE(a->IsBad() && c->IsBad() && !c->IsBroken());
    EXPECT_EQ(1, a->changes);
    // Nothing in the circle is broken any more. If b and c only asked each other, both would stay
    // bad for good.
    SetBroken(b, false);
    EXPECT_FALSE(a->IsBad() || b->IsBad() || c->IsBad());
    EXPECT_EQ(2, a->changes);

    SetBroken(c, true);
    LinkRef* toD = call(a, "d");
    call(d, "c");
    toB->Dispose();
    EXPECT_TRUE(a->IsBad());  // by the other way
    toD->Patch(nullptr);
    EXPECT_FALSE(a->IsBad());
    // Patching with null detached the reference but kept its identity, so it finds d again.
    toD->Resolve(nullptr);
    EXPECT_TRUE(a->IsBad());
    c->Remove();
    EXPECT_FALSE(a->IsBad() || b->IsBad());
    for (Item* item : {a, b, d}) item->Remove();
}

TEST(LinkObjTest, APartMakesTheWholeBad) {
    Item *whole = Completed(LinkId("x")), *part = Completed(LinkId("x"), kData), *used = Completed(LinkId("y"));
    (new Call(LinkId("y"), *part))->Load(nullptr);
    SetBroken(used, true);
    // The part uses a broken item, and joining the whole passes that on until the part is removed.
    EXPECT_EQ(0, part->SetWhole(whole));
    EXPECT_TRUE(whole->IsBad() && part->IsBad());
    part->Remove();
    EXPECT_FALSE(whole->IsBad());
    whole->Remove();
    used->Remove();
}

// Works out the expected answer without the stored states: it walks over all references from the
// item and stops at the first broken one. Parts lend their references to the whole, but their own
// isBroken is not looked at, which is enough because the test never breaks the part. The set of
// seen items ends circles.
bool ReachesBroken(const LinkObj& from) {
    std::set<const LinkObj*> seen{&from};
    std::vector<const LinkObj*> open{&from};
    while (!open.empty()) {
        const LinkObj& item = *open.back();
        open.pop_back();
        if (static_cast<const Item&>(item).isBroken) return true;
        std::vector<const LinkObj*> holders{&item};
        holders.insert(holders.end(), item.GetParts().begin(), item.GetParts().end());
        for (const LinkObj* const holder : holders)
            for (const LinkRef* const ref : holder->GetHeldLinkRefs())
                if (ref->GetRefee() && seen.insert(ref->GetRefee()).second) open.push_back(ref->GetRefee());
    }
    return false;
}

// Whatever comes, goes, breaks and is mended, also in circles and in parts of items.
TEST(LinkObjTest, WhatIsBadIsWhatReachesSomethingBroken) {
    const char* const names[] = {"a", "b", "c", "d", "e", "f", "g"};
    // The seed is fixed, so a failure comes back at the same step.
    std::mt19937 random(7);
    std::vector<Item*> items;
    for (const char* const name : names) items.push_back(Completed(LinkId(name)));
    Item* const part = Completed(LinkId("part"), kData);
    for (int step = 0; step < 5000; step++) {
        const size_t i = random() % items.size(), to = random() % items.size();
        Item* const holder = random() % 4 ? items[i] : part;
        // Not to be used after the switch, since case 3 may remove the holder that owns this list.
        const std::vector<LinkRef*>& held = holder->GetHeldLinkRefs();
        switch (random() % 8) {
            case 0:
            case 1:
                // A second reference to the same item would be dropped while loading, so it is not
                // made.
                if (!FindLinkRef(held, LinkId(names[to]), kCall)) (new Call(LinkId(names[to]), *holder))->Load(nullptr);
                break;
            case 2:
                if (!held.empty()) held[random() % held.size()]->Dispose();
                break;
            case 3:
                // The part becomes its own whole again before the item that it belongs to goes
                // away.
                if (part->GetRealLinkObj() == items[i]) part->SetWhole(part);
                items[i]->Remove();
                // The same name comes back unbroken, and references that waited for it attach
                // again.
                items[i] = Completed(LinkId(names[i]));
                break;
            case 4:
                EXPECT_EQ(0, part->SetWhole(random() % 2 ? items[i] : part));
                break;
            default:
                SetBroken(items[i], random() % 3 == 0);
        }
        for (const Item* const item : items) {
            ASSERT_EQ(ReachesBroken(*item), item->IsBad()) << item->GetIdentity().GetName() << " at step " << step;
            ASSERT_EQ(item->IsBad(), item->wasToldBad) << item->GetIdentity().GetName() << " at step " << step;
        }
    }
    part->Remove();
    for (Item* const item : items) item->Remove();
}

TEST(LinkObjTest, ReferencesFollowARenamedItemOrLoseIt) {
    Item *caller = Completed(LinkId("caller")), *item = Completed(LinkId("x"));
    LinkRef *ref = new Call(LinkId("x"), *caller), *waiting = new Call(LinkId("L:z"), *caller);
    ref->Load(nullptr);
    // With true the references move along to the new name; with false, below, they are let go.
    EXPECT_EQ(0, item->UpdateName(LinkId("L:y"), true));
    EXPECT_EQ(item, ref->GetRefee());
    EXPECT_EQ("L:y", ref->GetIdentity().GetDisplayString());
    EXPECT_EQ(item, LookupLinkObj(LinkId("L:y"), kVI));
    // Own names are enough here, and a reference that still waits for z puts that name in use as
    // well.
    EXPECT_TRUE(IsIdentityInUse(LinkId("y")) && IsIdentityInUse(LinkId("z")));
    EXPECT_FALSE(IsIdentityInUse(LinkId("x")));
    EXPECT_EQ(nullptr, LookupLinkObj(LinkId("x"), kVI));
    EXPECT_EQ(0, item->UpdateName(LinkId("L:z"), false));  // another item, that somebody waits for
    EXPECT_EQ(nullptr, ref->GetRefee());
    EXPECT_EQ(item, waiting->GetRefee());
    caller->Remove();
    item->Remove();
}

TEST(LinkObjTest, WhatALoadFoundElsewhereServesThoseWhoWait) {
    Item* caller = Completed(LinkId("caller"));
    LinkRef* ref = new Call(LinkId("x"), *caller);
    LoadState load(LinkId("caller"));
    // The load notes that what was sought as x was found as y, so completing y with this load also
    // serves the reference to x.
    EXPECT_EQ(0, load.AddReplacement(LinkId("x"), LinkId("y")));
    Item* found = new Item(LinkId("y"));
    EXPECT_EQ(0, found->Complete(&load));
    EXPECT_EQ(found, ref->GetRefee());
    LinkRef* second = new Call(LinkId("x"), *caller);
    // Loading turns this reference into one to y, which the caller already holds, so it goes away
    // and must not be touched afterwards.
    second->Load(&load);  // the same as the first one now
    EXPECT_EQ(1u, caller->GetHeldLinkRefs().size());
    found->Remove();
    caller->Remove();
}

TEST(LinkObjTest, IsCompletedOnce) {
    DebugCapture capture;
    Item* item = Completed(LinkId("x", 0));
    // A second call succeeds but warns, and so does removing an item that was never completed.
    EXPECT_EQ(0, item->Complete());
    EXPECT_TRUE(capture.Has(kDWarn, "calling complete multiple times for [LinkIdentity \"x\" [ NULL Context]"));
    item->Remove();
    (new Item(LinkId("x", 0)))->Remove();
    EXPECT_TRUE(capture.Has(kDWarn, "never called complete for [LinkIdentity \"x\" [ NULL Context]"));
}

// Reads one reference of the registered kind. Context 0 makes the identity take the context of the
// item that refers, and the new reference belongs to that item.
MgErr MakeCall(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState*) {
    LinkIdentity identity;
    if (const MgErr err = LinkIdentity::Unflatten(reader, refer.GetIdentity(), 0, &identity)) return err;
    new Call(identity, refer);
    return kErrNone;
}

TEST(LinkInfoTest, ReferencesAreReadAndDamageIsRefused) {
    const LinkRefTypeRegistration registration(kCall, MakeCall);
    uint8_t bytes[256];
    StaticOutputBuf out(bytes, sizeof bytes);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    writer.WriteUInt16(1);
    writer.WriteFourCC(FourCC("QXIN"));
    writer.WriteUInt32(2);
    for (const char* name : {"x", "L:y"}) {
        writer.WriteUInt16(2);
        writer.WriteFourCC(kCall);
        EXPECT_EQ(0, LinkId(name).Flatten(writer, LinkIdentity()));
    }
    writer.WriteUInt16(3);
    ASSERT_EQ(0, writer.Status());
    const size_t size = out.Count();
    // Reads the first bytes into a fresh item. On an error the number of references is not
    // checked, and removing the item also clears what was read before the damage.
    const auto read = [&](size_t length, const std::vector<uint32_t>& offsets, size_t expected) {
        MemInputBuf in(bytes, length);
        QXDataReader reader(&in, kRunningVersion, 0, GetSwappingEndianizer());
        Item* item = Completed(LinkId("caller"));
        const MgErr err = UnflattenLinkRefs(*item, reader, offsets, nullptr);
        EXPECT_TRUE(err || item->GetHeldLinkRefs().size() == expected);
        item->Remove();
        return err;
    };
    EXPECT_EQ(0, read(size, {}, 2));
    EXPECT_EQ(0, read(size, {8, 16}, 2));
    // If offsets are given, there has to be one for each reference: two pass, one is refused.
    EXPECT_EQ(74, read(size, {8}, 0));
    for (size_t length = 1; length < size; length++) EXPECT_NE(0, read(length, {}, 0)) << length;
    for (const uint8_t count : {1, 3}) {
        // This is the low byte of the count, behind 2 bytes of number and 4 of code. The stream
        // holds two references, so 1 and 3 both contradict it.
        bytes[9] = count;
        EXPECT_EQ(74, read(size, {}, 0));
    }
    EXPECT_EQ(FourCC("VIVI"), TranslateLinkRefType(FourCC("QXIN"), FourCC("QXIN")));
}

}  // namespace
