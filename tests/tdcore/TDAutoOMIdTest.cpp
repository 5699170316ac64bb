/*
 * Checks which bytes the ids of automation refnums save to, how faulty bytes are refused, and when
 * equal ids end up as one shared object. Flat and Read go the two ways between an id and its
 * bytes, with the same version and byte order, so a test can compare with literal bytes or send an
 * id there and back. The fixture gives each test a fresh id to change.
 */
#include "tdcore/TDAutoOMId.h"

#include <string>

#include "Values.h"
#include "tdcore/TD80ReadWrite.h"

using namespace std::string_literals;

namespace {

constexpr QXGuidType kGuid = {0x01020304, 0x0506, 0x0708, {9, 10, 11, 12, 13, 14, 15, 16}};

// The saved form, checked against the size that the id foretells.
std::string Flat(const TDOMIdImpPtr& id) {
    HandleOutputBuf out(64);
    PersistTDData persist(kRunningVersion);
    TDDataWriter writer(&persist, &out, GetSwappingEndianizer());
    size_t size = 0;
    EXPECT_EQ(0, id->FlatOMIdSize(&size, writer));
    EXPECT_EQ(0, id->FlattenOMId(writer));
    EXPECT_EQ(size, out.Count());
    AutoDSHandle<> bytes(out.ReleaseHandle(true));
    return std::string(reinterpret_cast<char*>(*bytes), DSGetHandleSize(bytes.Get()));
}

TDAutoOMIdImpPtr Read(const std::string& bytes) {
    MemInputBuf in(bytes.data(), bytes.size());
    PersistTDData persist(kRunningVersion);
    TDDataReader reader(&persist, &in, GetSwappingEndianizer());
    return TDAutoOMIdImpPtr(ConstructEltOMId(reader));
}

class TDAutoOMIdTest : public testing::Test {
protected:
    StartTypes m_types;
    const TDAutoOMIdImpPtr m_id{GetOMIdFactory(kRefnumAuto)->NewOMId(kRefnumAuto, 0)};
};

TEST_F(TDAutoOMIdTest, SavesVersionsOnlyOfStaticOnes) {
    EXPECT_EQ("\0\7\0\0"s, Flat(m_id));
    const std::string guid = "\0\0\0\1\1\2\3\4\5\6\7\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F\x10"s;
    m_id.SetGuid(kGuidTypeLib, kGuid);
    m_id.SetMajorVersion(1);
    m_id.SetMinorVersion(0);
    EXPECT_EQ("\0\7\0\1"s + guid, Flat(m_id));
    m_id.SetStatic(true);
    // The third byte is the static flag and the fourth the number of GUIDs. Only a static id adds
    // its versions, here 1 and 0 in four bytes each; the id before had them set too but left them
    // out.
    const std::string saved = "\0\7\1\1"s + guid + "\0\0\0\1\0\0\0\0"s;
    EXPECT_EQ(saved, Flat(m_id));
    EXPECT_TRUE(Read(saved)->IsEqual(*m_id));
    EXPECT_FALSE(Read(saved.substr(0, saved.size() - 1)));
    // Kind 3 is refused in saved bytes just as SetGuid refuses it, and Read then gives a null id.
    EXPECT_FALSE(Read("\0\7\0\1\0\0\0\3"s + guid));
}

TEST_F(TDAutoOMIdTest, EqualIdsAreShared) {
    EXPECT_EQ(1, m_id.SetGuid(3, kGuid));
    EXPECT_EQ(0u, m_id.GuidCount());
    m_id.SetGuid(kGuidCoClass, kGuid);
    const TDAutoOMIdImpPtr copy(m_id->MakeEphemeral()), shared(m_id->MakeCanonical());
    copy.SetGuid(kGuidTypeLib, *QXGuidNull());  // all zeros are as good as none
    EXPECT_TRUE(copy->MakeCanonical().IsSame(shared));
    // A canonical id may be held by others, so it refuses changes with 42.
    EXPECT_EQ(42, shared.SetStatic(true));
    const uint32_t hash = copy->Hash();
    copy.SetMajorVersion(7);
    EXPECT_NE(hash, copy->Hash());
    EXPECT_FALSE(copy->MakeCanonical().IsSame(shared));
    EXPECT_EQ(0u, copy->Compare(shared.Get(), 0)) << "all serve for each other";
    EXPECT_EQ(-1, TDAutoOMIdImpPtr().MajorVersion());
}

}  // namespace
