#include "linker/LinkObj.h"

#include <gtest/gtest.h>

#include <string>

#include "DebugCapture.h"
#include "linker/LinkIds.h"
#include "linker/LinkInfo.h"
#include "mgcore/DataBuffers.h"
#include "tdcore/QXData.h"

namespace {

constexpr uint32_t kVI = FourCC("BSVI"), kData = FourCC("VIDS"), kCall = FourCC("VIVI");

class Item final : public LinkObj {
public:
    explicit Item(const LinkIdentity& identity, uint32_t type = kVI) : LinkObj(identity), m_type(type) {}
    uint32_t GetType() const override { return m_type; }

private:
    const uint32_t m_type;
};

class Call final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return kCall; }
    uint32_t GetRefeeType() const override { return kVI; }
};

Item* Completed(const LinkIdentity& identity, uint32_t type = kVI) {
    Item* item = new Item(identity, type);
    EXPECT_EQ(0, item->Complete());
    return item;
}

TEST(LinkObjTest, IsFoundByItsIdentityAndKind) {
    Item *data = Completed(LinkId("L:x"), kData), *vi = Completed(LinkId("L:x")),
         *other = Completed(LinkId("L:x", 2, nullptr));
    EXPECT_EQ(data, LookupLinkObj(LinkId("L:x"), kAnyLinkKind));
    EXPECT_EQ(vi, LookupLinkObj(LinkId("L:x", 1, "/elsewhere"), kVI));
    EXPECT_EQ(other, LookupLinkObj(LinkId("L:x", 2), kVI));
    EXPECT_EQ(nullptr, LookupLinkObj(LinkId("x"), kVI));
    EXPECT_EQ(vi, FindMatchingLinkObj(LinkId("x"), kVI, false));  // by its path
    EXPECT_EQ(nullptr, FindMatchingLinkObj(LinkId("x", 1, nullptr), kVI, false));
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
    EXPECT_EQ(caller, caller->GetHeldLinkRefs()[1]->GetRefee());
    EXPECT_EQ(ref, FindLinkRef(first->GetReferringLinkRefs(), LinkId("x"), kCall));

    first->Remove();
    EXPECT_EQ(nullptr, ref->GetRefee());
    Item* moved = new Item(LinkId("L:x"));  // the same file, now in a library
    EXPECT_EQ(nullptr, ref->FindRefee());
    EXPECT_EQ(0, moved->Complete());
    EXPECT_EQ(moved, ref->GetRefee());
    EXPECT_EQ("L:x", ref->GetIdentity().GetDisplayString());

    Item* renamed = Completed(LinkId("y"));
    EXPECT_EQ(0, ref->Patch(renamed));
    EXPECT_TRUE(moved->GetReferringLinkRefs().empty());
    renamed->Remove();
    renamed = Completed(LinkId("y"));  // found in the bucket of its new name
    EXPECT_EQ(renamed, ref->GetRefee());

    caller->Remove();
    EXPECT_TRUE(renamed->GetReferringLinkRefs().empty());
    for (Item* item : {data, moved, renamed}) item->Remove();
}

TEST(LinkObjTest, IsCompletedOnce) {
    DebugCapture capture;
    Item* item = Completed(LinkId("x", 0));
    EXPECT_EQ(0, item->Complete());
    EXPECT_TRUE(capture.Has(kDWarn, "calling complete multiple times for [LinkIdentity \"x\" [ NULL Context]"));
    item->Remove();
    (new Item(LinkId("x", 0)))->Remove();
    EXPECT_TRUE(capture.Has(kDWarn, "never called complete for [LinkIdentity \"x\" [ NULL Context]"));
}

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
    EXPECT_EQ(74, read(size, {8}, 0));
    for (size_t length = 1; length < size; length++) EXPECT_NE(0, read(length, {}, 0)) << length;
    for (const uint8_t count : {1, 3}) {
        bytes[9] = count;
        EXPECT_EQ(74, read(size, {}, 0));
    }
    EXPECT_EQ(FourCC("VIVI"), TranslateLinkRefType(FourCC("QXIN"), FourCC("QXIN")));
}

}  // namespace
