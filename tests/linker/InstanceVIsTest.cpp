/*
 * Pins how the identity of an instance is built from its owner and traced back, and how default
 * instance names are written and parsed. The first test goes from owner to instance and back, then
 * lets identities with outdated names be corrected from their paths.
 */
#include "linker/InstanceVIs.h"

#include "linker/LinkIds.h"
#include "tdcore/QualifiedName.h"

namespace {

std::string PathOf(const LinkIdentity& identity) {
    return PathRef(identity.GetPath()).ToString(PathRefFormatUnix());
}

TEST(InstanceVIsTest, InstancesAreNamedAfterTheirOwners) {
    const LinkIdentity owner = LinkId("L:a.vi", 1, "/x/a.vi"), one = GetInstanceVIIdentity(owner, "One");
    EXPECT_EQ("L:a.vi:Instance:One", one.GetDisplayString());
    EXPECT_EQ("/x/a.vi/One", PathOf(one));
    EXPECT_TRUE(GetOwnerIdentity(one).SameRecord(owner));
    EXPECT_TRUE(AreRelatedInstanceIdentities(one, owner));
    EXPECT_FALSE(AreRelatedInstanceIdentities(owner, owner));
    EXPECT_TRUE(GetOwnerIdentity(LinkId("a")).IsNull());
    // The path decides the owner's name. Two Instance levels in the third name mean that its owner
    // lies two elements above the end of /new.vi/X/Y, so a.vi becomes new.vi while L stays.
    // Without a name before Instance the call fails and leaves the identity as it was.
    const struct {
        const char *name, *path, *fixed;
        MgErr err;
    } cases[] = {{"a.vi:Instance:X", "/new.vi/X", "new.vi:Instance:X", 0},
                 {"L:a.vi:Instance:X:Instance:Y", "/new.vi/X/Y", "L:new.vi:Instance:X:Instance:Y", 0},
                 {"Instance:X", "/new.vi/X", "Instance:X", kErrGeneric},
                 {"a.vi", "/new.vi", "a.vi", 0}};
    for (const auto& c : cases) {
        LinkIdentity identity = LinkId(c.name, 1, c.path);
        EXPECT_EQ(c.err, FixInstanceVIIdentity(&identity)) << c.name;
        EXPECT_EQ(c.fixed, identity.GetDisplayString());
    }
}

TEST(InstanceVIsTest, DefaultNamesTellTheOwnerAndTheNumber) {
    std::string name, owner;
    int32_t id = 0;
    ASSERT_EQ(0, MakeDefaultInstanceName("Main.vi", 12, &name));
    EXPECT_EQ("Instance          12  7Main.vi .vi", name);
    EXPECT_TRUE(ParseDefaultInstanceName(name, &owner, &id));
    EXPECT_EQ("Main.vi", owner);
    EXPECT_EQ(12, id);
    // The parts take 8 + 12 + 3 + 229 + 4 = 256 characters here, which is refused.
    EXPECT_EQ(kErrGeneric, MakeDefaultInstanceName(std::string(229, 'a'), 1, &name));
    for (const char* wrong :
         {"", "Instance", "Other             12  7Main.vi .vi", "Instance           0  7Main.vi .vi",
          "Instance          12 99Main.vi .vi", "Instance          12  0Main.vi .vi"})
        EXPECT_FALSE(ParseDefaultInstanceName(wrong, &owner, &id)) << wrong;
}

}  // namespace
