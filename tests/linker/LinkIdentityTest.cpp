/*
 * Checks the identities of linked items: a qualified name, a context and a path that are interned
 * as one shared record. The tests go from comparing and changing identities to where their files
 * lie, then to saving and reading them in the current and an older format. Saved and Load are the
 * two halves of the round trip and have to agree on the extra first byte. The last test makes and
 * drops the same record from several threads.
 */
#include "linker/LinkIdentity.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "TempFolder.h"
#include "Texts.h"
#include "linker/LinkIds.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"

namespace {

TEST(LinkIdentityTest, TheSameItemHasOneRecord) {
    const LinkIdentity one = LinkId("Lib.qxlib:Main.vi");
    EXPECT_EQ("Lib.qxlib:Main.vi", one.GetDisplayString());
    EXPECT_EQ("Main.vi", one.GetName());
    EXPECT_EQ("/a/b.vi", PathRef(one.GetPath()).ToString(PathRefFormatUnix()));
    EXPECT_TRUE(one.SameRecord(LinkId("Lib.qxlib:Main.vi")));
    EXPECT_FALSE(one.SameRecord(LinkId("Lib.qxlib:main.vi")));
    // The path belongs to the record but not to equality, so the same name and context with
    // another path are equal and still two records.
    const LinkIdentity elsewhere = LinkId("Lib.qxlib:Main.vi", 1, "/c.vi");
    EXPECT_FALSE(one.SameRecord(elsewhere));
    EXPECT_TRUE(one == elsewhere);
    EXPECT_FALSE(one == LinkId("Lib.qxlib:Main.vi", 2));
    EXPECT_EQ(-1, one.Compare(LinkId("Lib.qxlib:Main.vi", 2)));
    EXPECT_EQ(1, one.Compare(LinkId("A:Main.vi")));
}

// The names of clones are made of it.
TEST(LinkIdentityTest, TheHashIsThatOfTheNameInAnyCase) {
    EXPECT_EQ(414u, LinkId("L:Main.vi").GetHash());
    // Leading names, case, context and path do not count. The number above is fixed because
    // another hash would give clones other names.
    EXPECT_EQ(LinkId("MAIN.VI").GetHash(), LinkId("M:main.vi", 2, nullptr).GetHash());
}

TEST(LinkIdentityTest, NullEqualsNothingAndAnEmptyNameIsNotNull) {
    // A null identity equals nothing, not even itself, and its Compare gives -1 although operator<
    // says false, so neither can be used to detect null. An interned empty name is a real record
    // with one empty element.
    const LinkIdentity null, empty = LinkIdentity::Intern(QualifiedName(), 0, nullptr);
    EXPECT_FALSE(null == null);
    EXPECT_EQ(-1, null.Compare(null));
    EXPECT_FALSE(null < empty);
    EXPECT_EQ("", null.GetDisplayString());
    EXPECT_FALSE(empty.IsNull());
    EXPECT_EQ(1, empty.GetQualifiedName().Size());
    EXPECT_EQ(nullptr, empty.GetPath());
}

TEST(LinkIdentityTest, OneThingChanges) {
    const LinkIdentity one = LinkId("L:x"), null;
    // Each call returns another identity and leaves the one it is called on unchanged, which the
    // later lines rely on.
    EXPECT_TRUE(one.WithContext(2).SameRecord(LinkId("L:x", 2)));
    EXPECT_TRUE(one.WithPath(LinkId("y", 1, "/c").GetPath()).SameRecord(LinkId("L:x", 1, "/c")));
    EXPECT_EQ(nullptr, one.WithPath(nullptr).GetPath());
    EXPECT_TRUE(one.WithQualifiedName(LinkId("M:y").GetQualifiedName()).SameRecord(LinkId("M:y")));
    EXPECT_TRUE(null.WithContext(2).IsNull());
}

TEST(LinkIdentityTest, FilesLieOnTheDiskOrInOthers) {
    const TempFolder folder;
    folder.Write("archive.vpk", "");
    const auto kindOf = [&](const char* name) {
        const LinkIdentity identity =
            LinkIdentity::InitFromPath(AutoPath(PathRef(folder / name, PathRefFormatUnix())), 1);
        EXPECT_EQ("x.vi", identity.GetDisplayString());
        return identity.GetKind();
    };
    EXPECT_EQ(kPlainFile, kindOf("x.vi"));
    // archive.vpk was written as a file, so x.vi below it lies inside it. The folder nowhere does
    // not exist, and that still counts as a plain file.
    EXPECT_EQ(kInArchiveFile, kindOf("archive.vpk/x.vi"));
    EXPECT_EQ(kPlainFile, kindOf("nowhere/x.vi"));
    EXPECT_EQ(kNoLocation, LinkId("x", 1, nullptr).GetKind());
    // The leading name alone decides this, as there is no path.
    EXPECT_TRUE(LinkId("L.qxlibp:x", 1, nullptr).IsInPackedLibrary());
    EXPECT_FALSE(LinkId("L.qxlib:x", 1, nullptr).IsInPackedLibrary());
    EXPECT_EQ("", LinkIdentity::InitFromPath(nullptr, 1).GetDisplayString());
}

TEST(LinkIdentityTest, OwnNamesAndLeadingNames) {
    const LinkIdentity one = LinkId("L:x"), null;
    EXPECT_TRUE(one.SameNameAndPath(LinkId("M:x", 2)));
    EXPECT_FALSE(one.SameNameAndPath(LinkId("L:x", 1, "/c")));
    EXPECT_FALSE(null.SameNameAndPath(null));
    // Leading names may differ, but the context has to differ too, so an identity is not its own
    // counterpart.
    EXPECT_TRUE(one.IsSameItemInOtherContext(LinkId("M:x", 2)));
    EXPECT_FALSE(one.IsSameItemInOtherContext(one));
    EXPECT_EQ(0, one.CompareOwnNames(LinkId("M:x")));
    // Own names come first: x is before y although L is after A. With equal names the context
    // decides, as the next line shows.
    EXPECT_EQ(-1, one.CompareOwnNames(LinkId("A:y")));
    EXPECT_EQ(1, one.CompareOwnNames(LinkId("L:x", 0)));
    EXPECT_EQ(-1, null.CompareOwnNames(one));

    // With true only the direct owner counts; with false any leading part does, even the whole
    // name. The contexts have to agree either way.
    EXPECT_TRUE(LinkId("L").IsPrefixOf(one, true));
    EXPECT_FALSE(LinkId("L").IsPrefixOf(LinkId("L:M:x"), true));
    EXPECT_TRUE(LinkId("L").IsPrefixOf(LinkId("L:M:x"), false));
    EXPECT_TRUE(one.IsPrefixOf(one, false));
    EXPECT_FALSE(one.IsPrefixOf(LinkId("L"), false));
    EXPECT_FALSE(LinkId("L").IsPrefixOf(LinkId("L:x", 2), false));
    EXPECT_FALSE(LinkId("M").IsPrefixOf(one, false));
}

std::string Saved(const LinkIdentity& identity, const LinkIdentity& relativeTo) {
    HandleOutputBuf out(64);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    writer.WriteUInt8(7);  // what follows is aligned
    EXPECT_EQ(0, identity.Flatten(writer, relativeTo));
    // The handle now belongs to this object, which frees it after the bytes are copied into the
    // string.
    AutoDSHandle<> bytes(out.ReleaseHandle(true));
    return std::string(reinterpret_cast<char*>(*bytes), DSGetHandleSize(bytes.Get()));
}

MgErr Load(const std::string& bytes, const LinkIdentity& relativeTo, uint64_t context, LinkIdentity* out,
           uint32_t version = kRunningVersion) {
    MemInputBuf in(bytes.data(), bytes.size());
    QXDataReader reader(&in, version, 0, GetSwappingEndianizer());
    // Only bytes from Saved start with the extra byte; the old data below begins with the identity
    // itself.
    if (version == kRunningVersion) reader.ReadUInt8();
    return LinkIdentity::Unflatten(reader, relativeTo, context, out);
}

TEST(LinkIdentityTest, IsSavedAndReadBack) {
    const LinkIdentity one = LinkId("L.qxlib:x.vi", 1, "/qx-a/b/x.vi"), null;
    LinkIdentity read;
    const std::string bytes = Saved(one, null);
    // The count 2 ends at byte 7, and each name follows its length: 8 + 8 + 5 = 21 bytes, then a
    // zero brings the size to an even 22.
    EXPECT_EQ(std::string("\7\0\0\0\0\0\0\2\7L.qxlib\4x.vi\0", 22), bytes.substr(0, 22));
    EXPECT_EQ(0, Load(bytes, null, 1, &read));
    EXPECT_TRUE(read.SameRecord(one));

    const LinkIdentity caller = LinkId("c.vi", 5, "/qx-a/c.vi");
    // Context 0 takes over the caller's context, here 5, and a path saved relative to a caller is
    // read back as a relative one.
    EXPECT_EQ(0, Load(Saved(one, caller), caller, 0, &read));
    EXPECT_EQ(5u, read.GetContext());
    EXPECT_TRUE(FIsAPathOfType(read.GetPath(), kRelPathType));

    const LinkIdentity without = one.WithPath(nullptr);
    // A context that is given wins over the caller's 5, and a missing path stays missing.
    EXPECT_EQ(0, Load(Saved(without, caller), caller, 1, &read));
    EXPECT_TRUE(read.SameRecord(without));

    // Every shortened copy has to fail and also clear the result, which still holds the identity
    // of the load before.
    for (size_t size = 1; size < bytes.size(); size++) {
        EXPECT_NE(0, Load(bytes.substr(0, size), null, 1, &read)) << size;
        EXPECT_TRUE(read.IsNull());
    }
    // With neither a context nor a caller to take it from, reading fails.
    EXPECT_EQ(kErrGeneric, Load(bytes, null, 0, &read));
}

TEST(LinkIdentityTest, OldFilesHaveABlockOfNames) {
    const LinkIdentity null;
    const std::string path = Saved(LinkId("", 1, "/a/b.vi"), null).substr(10);  // behind one empty name and its padding
    // The block is 7 bytes long. The empty name ends the list, so y is passed over, and the size
    // tells where the path begins.
    const std::string names("\1L\1x\0\1y", 7);
    LinkIdentity read;
    EXPECT_EQ(0, Load(std::string("\0\0\0\7", 4) + names + path, null, 1, &read, 0x08002107));
    EXPECT_TRUE(read.SameRecord(LinkId("L:x")));
    EXPECT_EQ(0, Load(std::string(4, '\0') + path, null, 1, &read, 0x08002107));
    EXPECT_EQ(1, read.GetQualifiedName().Size());
    EXPECT_NE(0, Load(std::string("\0\0\0\2\5x", 6) + path, null, 1, &read, 0x08002107));  // beyond the block
}

TEST(LinkIdentityThreadTest, ManyMakeAndDropThem) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([] {
            for (int round = 0; round < 2000; round++) {
                // Both copies die in each round, so one thread may drop the last use of the record
                // while another looks it up.
                const LinkIdentity a = LinkId("x"), b = a;
                ASSERT_TRUE(b.SameRecord(LinkId("x")));
            }
        });
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
