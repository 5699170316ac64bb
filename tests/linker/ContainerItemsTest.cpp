/*
 * Checks references from a holder to container items, both made by hand and read from saved
 * records. The first test looks references up among those the holder has and follows one to its
 * item. The second writes records field by field into SavedLinks and checks the error that reading
 * returns and that no reference stays behind.
 */
#include "linker/ContainerItems.h"

#include <gtest/gtest.h>

#include "linker/LinkIds.h"
#include "linker/SavedLinks.h"

namespace {

class Variable final : public ContainerItemLinkObj {
    using ContainerItemLinkObj::ContainerItemLinkObj;
};
class Holder final : public LinkObj {
public:
    using LinkObj::LinkObj;
    uint32_t GetType() const override { return FourCC("QXIN"); }
};

void WriteText(SavedLinks& to, const std::string& text) {
    to.writer.WriteLStrString(text);
}

TEST(ContainerItemsTest, AreFoundByIdentityAndName) {
    LinkObj* const holder = new Holder(LinkId("main.vi"));
    holder->Complete();
    const LinkIdentity speed = LinkId("L:speed", 1, nullptr);
    LinkObj* const variable = new Variable(speed);
    variable->Complete();
    auto* const first = new VIToContainerItemLinkRef(speed, *holder, "speed", "", {});
    auto* const second = new VIToContainerItemLinkRef(speed, *holder, "alias", "", {});
    first->Load(nullptr);
    second->Load(nullptr);
    // Both references have the same identity, so the name decides. An empty name matches neither
    // rather than the first one.
    EXPECT_EQ(FindVIToCItemRef(holder->GetHeldLinkRefs(), speed, "alias"), second);
    EXPECT_EQ(FindVIToCItemRef(holder->GetHeldLinkRefs(), speed, ""), nullptr);
    EXPECT_EQ(second->GetRefee(), variable);
    EXPECT_TRUE(second->IsKindOf(FourCC("VI2X")) && !second->IsKindOf(FourCC("VIVI")));
    holder->Remove();
    variable->Remove();
}

// What only editors follow is dropped, and reading goes on behind it.
TEST(ContainerItemsTest, DamagedRecordsAreRefused) {
    const std::string guid = "{9BA597C5-4996-4622-B9BB-444431834D0D}";
    // An empty item type is accepted, one that is cut off gives 74. A count of -1 reads like 0,
    // while 1 << 30 claims far more numbers than the record holds and must be refused.
    const struct {
        const char* type;
        std::string itemType;
        int32_t count;
        MgErr expected;
    } kCases[] = {{"XVPR", guid, 0, 0}, {"XVPR", "", 0, 0},    {"XVPR", "{9BA597C5-4996", 0, 74},
                  {"XHPR", guid, 2, 0}, {"XHPR", guid, -1, 0}, {"XHPR", guid, 1 << 30, 74}};
    for (const auto& one : kCases) {
        LinkObj* const holder = new Holder(LinkId("main.vi"));
        holder->Complete();
        SavedLinks links(1);
        links.AddBasic(one.type, "speed", 0);
        WriteText(links, "a");
        WriteText(links, "b");
        WriteText(links, one.itemType);
        // Of the two types XHPR alone has a count. At most two numbers follow it, so a count of 2
        // is honest, and -1 writes none.
        if (one.type[1] == 'H') links.writer.WriteInt32(one.count);
        for (int i = 0; i < one.count && i < 2; i++) links.writer.WriteInt32(i);
        links.writer.WriteUInt8(1);
        EXPECT_EQ(links.Read(*holder), one.expected) << one.type << one.itemType << one.count;
        // Holds for the accepted records too: they are read past without leaving a reference.
        EXPECT_TRUE(holder->GetHeldLinkRefs().empty());
        holder->Remove();
    }
}

}  // namespace
