/*
 * Checks how types are turned into bytes and back: lists of type records, single types, types in
 * resource files and types inside data. A list is written as records in which elements come before
 * the types that use them, followed by entries that refer to records by index, or, with a shared
 * table, without records at all. Most tests spell out the bytes, so a change of the format shows
 * up even when writing and reading still agree with each other. Others feed damaged or hugely
 * nested lists, which must be refused, and use the cache that recognizes records read before. The
 * last tests cover the field encodings and version comparisons that the formats rest on.
 */
#include "tdcore/TD80ReadWrite.h"

#include <string>
#include <thread>

#include "DebugCapture.h"
#include "TestKinds.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/Errors.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDUtility.h"

using namespace std::string_literals;

namespace {

// Gives the tests the kinds of types they build, and persist data without a table, so that lists
// carry their own records.
class TypeRecords : public testing::Test {
protected:
    TestKinds m_kinds;
    PersistTDData m_persist{kRunningVersion};

    // Writes a list and returns its bytes. The handle is freed here, and the result is empty if
    // none was made.
    std::string Flat(const TMTypeList& list, const int32_t* extras = nullptr) {
        AutoDSHandle<> flat;
        EXPECT_EQ(0, FlattenListOfTypes(m_persist, list, extras, flat.Var(), false));
        return flat ? std::string(reinterpret_cast<char*>(*flat), DSGetHandleSize(flat.Get())) : "";
    }
    MgErr Read(const std::string& bytes, TMTypeList& list, std::vector<int32_t>* extras = nullptr) {
        return UnFlattenListOfTypesFromBuffer(m_persist, bytes.data(), bytes.size(), list, extras, false);
    }
};

TEST_F(TypeRecords, AListNamesEachTypeOnce) {
    const TDImpPtr number = TestKinds::Number();
    TMTypeList list, read;
    list.Append(TestKinds::List({number, number}, "ab"));
    // The number was already written as an element of the list above. The second entry must refer
    // to that record and not add a third one.
    list.Append(number);
    // One extra on each side of 32767: 5 fits into two bytes, while 40000 is 0x9C40 and takes four
    // with the top bit set, 80 00 9C 40.
    const int32_t extras[] = {5, 40000};
    const std::string expected =
        "\0\0\0\2"                          // two records
        "\0\5\0\3\0"                        // the number
        "\0\x0E\x40\x50\0\2\0\0\0\0\2ab\0"  // the list: two elements of index 0, its name
        "\0\2\0\1\0\5\0\0\x80\0\x9C\x40"s;  // two entries with their extras
    EXPECT_EQ(expected, Flat(list, extras));

    std::vector<int32_t> extrasRead;
    ASSERT_EQ(0, Read(expected, read, &extrasRead));
    ASSERT_EQ(2, read.Count());
    // Reading gives the canonical type, so the original has to be made canonical before the two
    // can be the same.
    EXPECT_TRUE(read.GetTD(0).IsSame(list.GetTD(0).Canonical()));
    EXPECT_TRUE(read.GetTD(1).IsSame(number.Canonical()));
    EXPECT_EQ((std::vector<int32_t>{5, 40000}), extrasRead);
}

TEST_F(TypeRecords, TypedefsAndFlagsSurvive) {
    QualifiedName name;
    // The colon separates the owner from the name, so the record has a count of 2 and then "lib"
    // and "T.ctl", each after its length.
    name.SetFromString("lib:T.ctl");
    const TDImpPtr type = TestKinds::Number("n");
    type.SetTypedefAttr(MakeTypedefAttr(name, 0x01020304));
    type.SetFlag3(true);
    type.SetGeneric(true);
    type.Ephemeralize();
    TMTypeList list, read;
    list.Append(type);
    const std::string flat = Flat(list);
    // The outer size 0x1D is 29: 22 bytes for the typedef with its two names, and the 7 bytes of
    // the number's own record inside it.
    EXPECT_EQ(
        "\0\0\0\1"
        "\0\x1D\0\xF1\1\2\3\4\0\0\0\2\3lib\5T.ctl\0\x0B\xC6\3\0\1n"
        "\0\1\0\0"s,
        flat);
    ASSERT_EQ(0, Read(flat, read));
    EXPECT_TRUE(read.GetTD(0).IsSame(type.Canonical()));
    EXPECT_TRUE(read.GetTD(0).IsEphemeral());
}

TEST_F(TypeRecords, SizeFieldsGrowTogether) {
    // A record just above the short limit: both sizes take four bytes.
    std::string owners;
    // Each owner takes 255 characters and a length byte, 256 together. 128 of them make 32768
    // bytes, one more than the 32767 that a two-byte size can hold.
    for (int i = 0; i < 128; i++) owners += std::string(255, 'a') + ':';
    QualifiedName name;
    name.SetFromString(owners);
    const TDImpPtr type = TestKinds::Number();
    type.SetTypedefAttr(MakeTypedefAttr(name, 0));
    TMTypeList list, read;
    list.Append(type);
    // A second record after the long one is found only if the size of the first is right.
    list.Append(TestKinds::Number());
    DebugCapture capture;
    ASSERT_EQ(0, Read(Flat(list), read));
    EXPECT_TRUE(capture.Messages().empty()) << capture.Messages()[0].text;
    EXPECT_TRUE(read.GetTD(0).IsSame(type.Canonical()));
    EXPECT_EQ(2, read.Count());
}

TEST_F(TypeRecords, RefusesDamagedLists) {
    // In the case with the element not read yet, record 0 names index 0, which is itself. A record
    // may only refer to those before it, and this also rules out types that contain themselves.
    const struct {
        const char* what;
        std::string bytes;
    } cases[] = {
        {"nothing", ""},
        {"more records than bytes", "\x40\0\0\0\0\5\0\3\0"s},
        {"no factory", "\0\0\0\1\0\4\0\7\0\0"s},
        {"element not read yet", "\0\0\0\1\0\x08\0\x50\0\1\0\0\0\0"s},
        {"more elements than bytes", "\0\0\0\1\0\x08\0\x50\xFF\xFF\xFF\xFF\0\0"s},
        {"entries missing", "\0\0\0\1\0\5\0\3\0\0\2\0\0"s},
        {"cut in an entry", "\0\0\0\1\0\5\0\3\0\0\1\0"s},
    };
    DebugCapture capture;
    for (const auto& c : cases) {
        TMTypeList read;
        EXPECT_NE(0, Read(c.bytes, read)) << c.what;
    }
}

// Reading a record again finds the type without parsing it.
class KnownTypeRecords : public TypeRecords {
protected:
    // The cache is shared by the whole process, so it is cleared and switched on for these tests
    // and both are undone at the end. Counts of what is known start at 0.
    KnownTypeRecords() {
        GetFlattenedTypeCache().Clear();  // of an engine that ran before
        gTDSwitches.flatTypeCacheEnabled = true;
    }
    ~KnownTypeRecords() override {
        gTDSwitches.flatTypeCacheEnabled = false;
        GetFlattenedTypeCache().Clear();
    }
    static uint32_t Known() { return GetFlattenedTypeCache().Count(); }
    // Reads a list and returns its last entry. The list must have at least one.
    TDImpPtr ReadLast(const std::string& bytes) {
        TMTypeList read;
        EXPECT_EQ(0, Read(bytes, read));
        return read.GetTD(read.Count() - 1);
    }
};

TEST_F(KnownTypeRecords, AreFoundByTheirElementsNotTheirBytes) {
    // A cluster of the first record, which is another type each time.
    const auto bytes = [](char code) {
        // The '#' is the byte at index 7, the type code of the first record, and is replaced
        // below. The cluster's own record has the same bytes each time.
        std::string record =
            "\0\0\0\2\0\5\0#\0\0\x08\0\x50\0\1\0\0"
            "\0\1\0\1"s;
        record[7] = code;
        return record;
    };
    const TDImpPtr first = ReadLast(bytes(2)), second = ReadLast(bytes(3));
    // Two numbers and two clusters. The clusters are kept apart although their records are equal
    // byte for byte, because index 0 stands for another type in each list.
    EXPECT_EQ(4u, Known());
    EXPECT_EQ(kTCInt16, GetEltTDR(first, 0).TypeCode());
    EXPECT_EQ(kTCInt32, GetEltTDR(second, 0).TypeCode());
    struct : TDTypeFactory {  // tells where the indices are, but makes nothing
        TDImpPtr Create(TDDataReader&, uint16_t, MgErr*) override { return {}; }
        TDImpPtr Prototype(uint16_t code) override {
            return code == kTCCluster ? GetEmptyClusterTDR() : GetScalarTDRByTypeCode(code);
        }
    } known;
    // From here on no type can be made from a record. Reading works only if each one is found in
    // the cache, and the count must stay at 4.
    ClearTypeFactories();
    for (uint16_t code : {kTCInt16, kTCInt32, kTCCluster}) RegisterTypeFactory(code, &known);
    EXPECT_TRUE(ReadLast(bytes(2)).IsSame(first));
    EXPECT_TRUE(ReadLast(bytes(3)).IsSame(second));
    EXPECT_EQ(4u, Known());
}

TEST_F(KnownTypeRecords, WithAWrongSizeAreParsed) {
    // A record whose size doesn't agree with what parsing used is read but not kept. In the first
    // case the size is 10 while the number ends after 5 bytes, so just the second record becomes
    // known.
    const struct {
        const char* what;
        std::string bytes;
        uint32_t known;
    } cases[] = {
        {"too long by the next record", "\0\0\0\2\0\x0A\0\3\0\0\5\0\2\0\0\1\0\1"s, 1},
        {"beyond the end", "\0\0\0\1\x7F\xFF\0\3\0\0\1\0\0"s, 0},
        {"ends among the indices", "\0\0\0\2\0\5\0\3\0\0\6\0\x50\0\2\0\0\0\0\0\1\0\1"s, 1},
    };
    for (const auto& c : cases) {
        GetFlattenedTypeCache().Clear();
        const TDImpPtr type = ReadLast(c.bytes);
        EXPECT_TRUE(type) << c.what;
        EXPECT_EQ(c.known, Known()) << c.what;
        // Reading again must give the same type even where the cache was of no help.
        EXPECT_TRUE(ReadLast(c.bytes).IsSame(type)) << c.what;
    }
}

TEST_F(KnownTypeRecords, GoWithTheirTypes) {
    // The name "zz" ends on an odd byte, and one byte of padding follows, which the size 9
    // includes: 2 + 2 + 1 + 3 + 1.
    const std::string named = "\0\0\0\1\0\x09\x40\3\0\2zz"s;
    TDImpPtr type = ReadLast(named + "\0\0\1\0\0"s);
    EXPECT_TRUE(ReadLast(named + "\1\0\1\0\0"s).IsSame(type));  // the padding is no part of the type
    // Records are told apart by all their bytes, so the two paddings make two cache entries that
    // lead to one type.
    EXPECT_EQ(2u, Known());
    // Nothing can be collected while type still holds on to what both entries lead to.
    EXPECT_EQ(0u, GetFlattenedTypeCache().GarbageCollect().removed);
    // Drops the last use outside the cache, after which both entries can go.
    type.Release();
    const auto collected = GetFlattenedTypeCache().GarbageCollect();
    EXPECT_EQ(2u, collected.visited);
    EXPECT_EQ(2u, collected.removed);
    EXPECT_EQ(0u, Known());
}

class KnownTypeRecordsThreadTest : public KnownTypeRecords {};

TEST_F(KnownTypeRecordsThreadTest, ThreadsThatReadTheSameRecordsShareTheTypes) {
    TMTypeList list;
    for (int i = 0; i < 100; i++)
        list.Append(TestKinds::List({TestKinds::Number(std::to_string(i).c_str()), TestKinds::Number()}, "shared"));
    const std::string bytes = Flat(list);
    TMTypeList read[8];
    std::vector<std::thread> threads;
    // Each thread has its own list and persist data. Only the bytes, which nobody changes, and the
    // cache are shared.
    for (TMTypeList& mine : read)
        threads.emplace_back([&mine, &bytes] {
            PersistTDData persist(kRunningVersion);
            for (int again = 0; again < 3; again++) {
                // Lets go of the types of the round before, so that collecting can really remove
                // entries while other threads look them up.
                mine.Clear();
                EXPECT_EQ(0, UnFlattenListOfTypesFromBuffer(persist, bytes.data(), bytes.size(), mine, nullptr, false));
                GetFlattenedTypeCache().GarbageCollect();
            }
        });
    // All threads must be done before their lists are looked at.
    for (std::thread& thread : threads) thread.join();
    for (const TMTypeList& mine : read)
        for (int i = 0; i < 100; i++) ASSERT_TRUE(mine.GetTD(i).IsSame(list.GetTD(i).Canonical())) << i;
}

TEST_F(TypeRecords, RefusesTypesThatGrowWithoutEnd) {
    // Each cluster holds the one before it twice: walks over it would take forever.
    std::string bytes = "\0\0\0\x1D\0\5\0\3\0"s;
    // Cluster i has index i twice, and the number is index 0. After 28 of them, a walk that visits
    // each element would meet 2^28 numbers from less than 300 bytes.
    for (char i = 0; i < 28; i++) bytes += "\0\x0A\0\x50\0\2\0"s + i + '\0' + i;
    TMTypeList read;
    EXPECT_NE(0, Read(bytes + "\0\0"s, read));
    // Sizes that multiply to more bytes than a value can have.
    RegisterBlockFactories();
    RegisterArrayFactories();
    // The first record is a double of 8 bytes. 2^30 of them in a row would be 2^33 bytes, which
    // must be refused before a value of the type is made.
    const std::string number = "\0\0\0\2\0\5\0\x0A\0"s, list = "\0\1\0\1"s;
    const struct {
        const char* what;
        std::string record;
        bool fits;
    } cases[] = {
        {"two doubles in a row", "\0\x0A\0\x64\0\0\0\2\0\0"s, true},
        {"2^30 doubles in a row", "\0\x0A\0\x64\x40\0\0\0\0\0"s, false},
        {"always 2 by 3", "\0\x10\0\x40\0\2\x80\0\0\2\x80\0\0\3\0\0"s, true},
        {"always 65536 by 65536", "\0\x10\0\x40\0\2\x80\1\0\0\x80\1\0\0\0\0"s, false},
        {"any number of 65536 by 65536", "\0\x14\0\x40\0\3\xFF\xFF\xFF\xFF\x80\1\0\0\x80\1\0\0\0\0"s, true},
    };
    for (const auto& c : cases) EXPECT_EQ(c.fits, Read(number + c.record + list, read) == 0) << c.what;
}

TEST_F(TypeRecords, AreWrittenOnceHoweverOftenATypeOccurs) {
    // Each list holds the one before it twice: 2^60 numbers, and 61 records.
    TDImpPtr type = m_kinds.Number().Canonical();
    // Both elements are the same canonical type, so one record serves for both and the list grows
    // by a single record in each round.
    for (int i = 0; i < 60; i++) type = m_kinds.List({type, type}).Canonical();
    TMTypeList list;
    list.Append(type);
    const std::string flat = Flat(list);
    EXPECT_EQ("\0\0\0\x3D"s, flat.substr(0, 4));
    // 4 bytes for the count of records, 5 for the number, 10 for each of the 60 lists, and 4 for
    // the count of entries and the one entry: 613.
    EXPECT_EQ(4 + 5 + 60 * 10 + 4u, flat.size());
}

TEST_F(TypeRecords, RefusesEndlessNesting) {
    // Each list holds the one before it.
    std::string bytes = "\0\0\x10\0\0\5\0\3\0"s;
    // With the number that makes 4096 records, 0x1000. The index is written high byte first: 300
    // becomes 1 and 44.
    for (int i = 0; i < 4095; i++) {
        bytes += "\0\x08\0\x50\0\1"s;
        bytes += static_cast<char>(i >> 8);
        bytes += static_cast<char>(i);
    }
    TMTypeList read;
    EXPECT_NE(0, Read(bytes + "\0\0"s, read));
}

TEST_F(TypeRecords, OneTypeOrNone) {
    AutoDSHandle<> flat;
    TDImpPtr type;
    ASSERT_EQ(0, FlattenOneType(m_persist, TestKinds::Number("x"), flat.Var()));
    ASSERT_EQ(0, UnFlattenOneType(m_persist, flat.Get(), &type));
    EXPECT_TRUE(type.IsSame(TestKinds::Number("x").Canonical()));
    flat.Reset();
    // No type at all can be written as a single type and reads back as none, replacing what type
    // held before. In a list it is refused with 42.
    ASSERT_EQ(0, FlattenOneType(m_persist, TDImpPtr(), flat.Var()));
    ASSERT_EQ(0, UnFlattenOneType(m_persist, flat.Get(), &type));
    EXPECT_FALSE(type);
    TMTypeList withNull;
    withNull.Append(TDImpPtr());
    flat.Reset();
    DebugCapture capture;
    EXPECT_EQ(42, FlattenListOfTypes(m_persist, withNull, nullptr, flat.Var(), false));
}

TEST_F(TypeRecords, StandInResourceFiles) {
    // The resource manager has to be acquired before its files are used, and is released at the
    // end.
    ASSERT_EQ(0, GetResourceManagerService()->Acquire());
    constexpr uint32_t kTypes = FourCC("Type");
    const TDImpPtr type = TestKinds::List({TestKinds::Number("x")}, "point");
    uint32_t file = 0;
    ASSERT_EQ(0, RCreateMemFile(&file, FourCC("test"), kTypes));
    EXPECT_EQ(0, FlattenOneTypeToResource(m_persist, 7, file, kTypes, type));
    TDImpPtr read;
    EXPECT_EQ(0, UnFlattenOneTypeFromResource(m_persist, 7, file, kTypes, &read));
    EXPECT_TRUE(read.IsSame(type.Canonical()));
    // Nothing was written under the number 8.
    EXPECT_EQ(kErrNotInFile, UnFlattenOneTypeFromResource(m_persist, 8, file, kTypes, &read));
    EXPECT_EQ(0, RCloseFile(file));
    // The file number is no longer valid after closing, so writing fails with an error.
    EXPECT_EQ(kErrWrongFileType, FlattenOneTypeToResource(m_persist, 7, file, kTypes, type));
    ASSERT_EQ(0, GetResourceManagerService()->Release());
}

TEST_F(TypeRecords, SharedTablesHoldTheTypes) {
    TMTypeList table, list, read;
    // The persist data keeps a pointer to the table, so types appended afterwards count and the
    // table must outlive it.
    PersistTDData persist(&table, 0, kRunningVersion);
    for (const char* name : {"a", "b", "c"}) table.Append(TestKinds::Number(name).Canonical());
    list.Append(table.GetTD(1));
    list.Append(table.GetTD(2));
    AutoDSHandle<> flat;
    ASSERT_EQ(0, FlattenListOfTypes(persist, list, nullptr, flat.Var(), false));
    // Neighbours in the table are written as a run, in four bytes and without any record.
    EXPECT_EQ("\0\2\0\2"s, std::string(reinterpret_cast<char*>(*flat), DSGetHandleSize(flat.Get())));
    ASSERT_EQ(0, UnFlattenListOfTypes(persist, flat.Get(), read, nullptr, false));
    EXPECT_TRUE(read.GetTD(1).IsSame(table.GetTD(2)));
    // Refers to more than the three types in the table and must be refused, not read past the end.
    EXPECT_EQ(74, UnFlattenListOfTypesFromBuffer(persist, "\0\2\0\3", 4, read, nullptr, false));
}

// Types inside data: written and read in place, by number, or not at all.
TEST_F(TypeRecords, TypesInsideData) {
    TMTypeList table;
    // The shared table starts out empty, so writing a type must also add it there for the reader
    // to find it by number.
    PersistTDData own(kRunningVersion), shared(&table, 0, kRunningVersion);
    for (PersistTDData* persist : {&own, &shared}) {
        HandleOutputBuf out(16);
        QXDataWriter writer(persist, &out, GetSwappingEndianizer());
        const TDImpPtr type = TestKinds::List({TestKinds::Number()}).Canonical();
        writer.WriteTD(type);
        writer.WriteTD(TDImpPtr());
        // A value after the missing type shows that reader and writer agree on how many bytes that
        // one takes.
        writer.WriteUInt8(77);
        ASSERT_EQ(0, writer.Status());
        // Owns the bytes while the input buffer reads from them, so it has to be declared before
        // that buffer.
        AutoDSHandle<> bytes(out.ReleaseHandle(true));
        MemInputBuf in(*bytes, DSGetHandleSize(bytes.Get()));
        QXDataReader reader(persist, &in, GetSwappingEndianizer());
        EXPECT_TRUE(reader.ReadTD().IsSame(type));
        EXPECT_FALSE(reader.ReadTD());
        EXPECT_EQ(77, reader.ReadUInt8());
        EXPECT_EQ(0, reader.Status());
    }
}

TEST(QXDataTest, VariableSizeFieldsAndBooleans) {
    HandleOutputBuf out(16);
    QXDataWriter writer(&out, 0x04502003, GetSwappingEndianizer());
    writer.WriteVariableSizeField(32767);
    writer.WriteVariableSizeField(32768);
    writer.WriteBool(1);
    DebugCapture capture;
    // A negative size can't be written: the call reports 0 bytes and the writer's status becomes
    // 116.
    EXPECT_EQ(0u, writer.WriteVariableSizeField(-1));
    EXPECT_EQ(116, writer.Status());

    // 32767 is the last size in two bytes. 32768 takes four with the top bit set, 80 00 80 00. In
    // this version a true boolean takes two bytes, 80 00.
    const std::string bytes = "\x7F\xFF\x80\0\x80\0\x80\0"s;
    MemInputBuf in(bytes.data(), bytes.size());
    QXDataReader reader(&in, 0x04502003, 0, GetSwappingEndianizer());
    EXPECT_EQ(32767, reader.ReadVariableSizeField());
    EXPECT_EQ(32768, reader.ReadVariableSizeField());
    EXPECT_EQ(1, reader.ReadBool());
}

TEST(QXVersionTest, JudgesChangesAcrossBranches) {
    // Versions can't simply be compared as numbers: 0x22301000 is above 0x21007000 and still needs
    // the change made there. A change later than the running version, as in the first case,
    // doesn't count.
    const struct {
        uint32_t data, change;
        bool expected;
    } cases[] = {
        {0x22308000, 0x22400000, false}, {0x22301000, 0x21007000, true},  {0x17002001, 0x16007000, false},
        {0x16005000, 0x17004000, true},  {0x15008050, 0x15008010, false}, {0x16002005, 0x15006070, true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.expected, VersionShouldMutate(c.data, c.change, 0x22308000)) << std::hex << c.data;
    // A version on a branch is mapped to the later one that matches it, while 0x20005000 has no
    // such counterpart and stays as it is.
    EXPECT_EQ(0x22302000u, GetBranchCompatibleVersion(0x21005000));
    EXPECT_EQ(0x20005000u, GetBranchCompatibleVersion(0x20005000));
}

}  // namespace
