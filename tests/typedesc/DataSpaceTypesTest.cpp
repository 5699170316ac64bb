/*
 * Checks the loading of data space type maps, their digests and the list of types built for a call
 * by reference. Maps are flattened from lists of types and flags, stored as a resource in a new
 * file and loaded from there, so a test decides what the saved entries are. MD5, whose digest of
 * no bytes is also that of an empty map, is checked against known values at the end.
 */
#include "typedesc/DataSpaceTypes.h"

#include "mgcore/ResFileIO.h"
#include "mgcore/qxresfile.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDFunction.h"
#include "tdcore/Values.h"
#include "typedesc/TypeText.h"

class DataSpaceTypes : public testing::Test {
protected:
    // A map of these types, each with its flags, and the words that end it.
    MgErr Load(std::initializer_list<std::pair<TDImpPtr, int32_t>> entries, DSTM* map) {
        TMTypeList types;
        std::vector<int32_t> flags;
        for (const auto& [type, flag] : entries) {
            types.Append(type);
            flags.push_back(flag);
        }
        PersistTDData persist(kRunningVersion);
        UHandle flat;
        EXPECT_EQ(0, FlattenListOfTypes(persist, types, flags.data(), &flat, false));
        QXResFile file;
        EXPECT_EQ(0, file.OpenNew(0, 0));
        EXPECT_EQ(0, file.Add(flat, FourCC("TM8D"), 3, nullptr));
        TypeMapOptions options;
        options.version = kRunningVersion;
        // Reset because one test loads several maps, and a later one must not inherit true from an
        // earlier one.
        m_mutated = false;
        const MgErr err = LoadDataSpaceTypeMap(map, 3, file, options, &m_mutated);
        file.Close();
        return err;
    }
    StartTypes m_types;
    bool m_mutated = false;
};

TEST_F(DataSpaceTypes, AMapIsLoaded) {
    DSTM map;
    // The void entry ends the map and is not counted; its flags 7 become the summary. The string
    // goes to the second table by its flag, which leaves two entries in the first.
    EXPECT_EQ(
        0, Load({{GetDataSpaceHeaderTDR(), 0}, {GetInt32TDR(), 2}, {GetStringTDR(), kDSSecondTable}, {GetVoidTDR(), 7}},
                &map));
    EXPECT_FALSE(m_mutated);
    EXPECT_EQ(2u, map.Count());
    EXPECT_EQ(1u, map.SecondCount());
    EXPECT_EQ(2u, map.Get(1).flags);
    EXPECT_EQ(7u, map.SummaryFlags());
    EXPECT_EQ(792u, map.Offset(1));
}

TEST_F(DataSpaceTypes, AnotherHeaderIsReplacedAndNothingElseTaken) {
    DSTM mutated, wrong, empty;
    // A block of 100 bytes where the header belongs is replaced and reported as a mutation,
    // whereas an Int32 in that place, further down, fails with 74.
    EXPECT_EQ(0, Load({{MakeAlignedBlockTD(100, 8), 0}, {GetVoidTDR(), 0}}, &mutated));
    EXPECT_TRUE(m_mutated);
    EXPECT_TRUE(mutated.Get(0).type.IsSame(GetDataSpaceHeaderTDR()));
    DSTM other;  // of the right size: it stays
    const TDImpPtr block = MakeAlignedBlockTD(DSTM::kHeaderSize, 8);
    EXPECT_EQ(0, Load({{block, 0}, {GetVoidTDR(), 0}}, &other));
    EXPECT_FALSE(m_mutated);
    EXPECT_TRUE(other.Get(0).type.IsSame(block));
    EXPECT_EQ(74, Load({{GetInt32TDR(), 0}, {GetVoidTDR(), 0}}, &wrong));
    EXPECT_EQ(15, Load({}, &empty));
}

TEST_F(DataSpaceTypes, TheDigestTellsLayoutsApart) {
    DSTM a, b, c, empty;
    a.AddTD(GetInt32TDR(), 0, nullptr);
    b.AddTD(GetInt32TDR(), 0x800, nullptr);  // a flag of running programs
    c.AddTD(GetInt16TDR(), 0, nullptr);
    EXPECT_EQ(DataSpaceTypeMapDigest(a), DataSpaceTypeMapDigest(b));
    EXPECT_NE(DataSpaceTypeMapDigest(a), DataSpaceTypeMapDigest(c));
    EXPECT_EQ(MD5Of(nullptr, 0), DataSpaceTypeMapDigest(empty));
}

TEST_F(DataSpaceTypes, ACallByReferenceHasATableOfParameters) {
    const TDImpPtr pane = MakeEmptyFunctionTD();
    // Each parameter needs an element and a terminal entry, appended in the same order, because
    // both are found by index.
    for (uint32_t flags : {0u, uint32_t{kPtabInPlace}}) {
        pane.AppendEltTD(GetStringTDR());
        AppendFunctionPtabEntry(pane, flags);
    }
    const std::unique_ptr<DSTM> map = BuildCallByRefTypeList(pane);
    // These two are assertions because the lines below dereference the map and ask for entry 3.
    ASSERT_TRUE(map);
    ASSERT_EQ(4u, map->Count());
    EXPECT_EQ(14u, map->Get(1).type.NumElts());
    EXPECT_TRUE(map->Get(3).type.IsSame(TypeFromText("cluster { string, void }")));
    EXPECT_EQ(2u, map->Get(3).flags);
}

TEST(MD5, KnownDigests) {
    const auto digest = [](const std::string& text) {
        std::string hex;
        char byte[3];
        // The buffer holds two hex digits and the terminating zero. The comma keeps both steps
        // inside the one statement of the loop.
        for (uint8_t b : MD5Of(text.data(), text.size())) snprintf(byte, 3, "%02x", b), hex += byte;
        return hex;
    };
    EXPECT_EQ("d41d8cd98f00b204e9800998ecf8427e", digest(""));
    EXPECT_EQ("900150983cd24fb0d6963f7d28e17f72", digest("abc"));
    // The 80 bytes exceed MD5's block of 64, so this input also covers carrying the state from one
    // block to the next.
    EXPECT_EQ("57edf4a22be3c955ac49da2e2107b67a",
              digest("12345678901234567890123456789012345678901234567890123456789012345678901234567890"));
}
