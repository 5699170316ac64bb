/*
 * Opens the table of fixed types with OpenTable and checks its entries, its error codes for
 * damaged files, and the types built on top of it. LazyInitTDRTableEntry answers an index with a
 * reference to an entry, and GetCompatibilityTableTDR leads other numbers to those same entries.
 * Event data types and matrix names are there only between opening and release. DebugCapture
 * collects the messages, so a test can ask for a warning or show that there was none.
 */
#include "typedesc/TDTable.h"

#include <fstream>
#include <map>
#include <thread>

#include "DebugCapture.h"
#include "TempFolder.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDString.h"
#include "tdutils/TDColor.h"
#include "typedesc/CompatibilityTypes.h"
#include "typedesc/Table.h"
#include "typedesc/TypeText.h"

TEST(TDTableThread, AnswersOneTypeForAnIndex) {
    OpenTable open;
    const TDImpPtr *first, *second;
    // Both threads ask for entry 908 with no order between them. Comparing addresses, not just
    // types, shows that they share one entry. The join has to come before the comparison, because
    // the other thread writes second.
    std::thread other([&] { second = &LazyInitTDRTableEntry(908); });
    first = &LazyInitTDRTableEntry(908);
    other.join();
    EXPECT_EQ(first, second);
    EXPECT_TRUE(first->IsSame(MakeArrayTD(1, GetStringTDR()).Canonical()));
}

TEST(TDTable, ReportsWhatIsNotThere) {
    DebugCapture capture;
    EXPECT_FALSE(LazyInitTDRTableEntry(3));
    // A find result of 0 means that the message begins with this text. The call above ran before
    // any table was open.
    EXPECT_EQ(0u, DebugCapture::Messages().back().text.find("LazyInitTDRTableEntry : TDRTableLoader not properly"));
    OpenTable open;
    for (int32_t index : {-1, 9999}) {
        EXPECT_FALSE(LazyInitTDRTableEntry(index));
        EXPECT_TRUE(
            capture.Has(kDWarn, "LazyInitTDRTableEntry : Unable to load TDR. err=42 index=" + std::to_string(index)));
    }
}

TEST(TDTable, ADamagedFileIsRefused) {
    DebugCapture capture;
    std::ifstream stream(BuiltFolder() + "tdtable.tdr", std::ios::binary);
    const std::string good(std::istreambuf_iterator<char>(stream), {});
    const TempFolder folder;
    // The folder is still empty here, so 7 is the error for a file that is not there. OpenTable
    // adds "qxrt" directly to its argument, so the folder must end in a separator.
    EXPECT_EQ(7, OpenTable(folder / "").Error());
    // Each call changes a fresh copy of the good file, so damages do not add up. The temporary
    // OpenTable is destroyed when the return statement ends, which closes the table before the
    // next file is written.
    const auto open = [&](size_t at, const std::string& bytes) {
        std::string changed = good;
        changed.replace(at, bytes.size(), bytes);
        folder.Write("tdtable.tdr", changed);
        return OpenTable(folder / "").Error();
    };
    // These bytes equal the ones they replace, which shows that a rewritten file opens and that
    // later errors come from the damage alone.
    EXPECT_EQ(0, open(0, "TDRG"));
    const struct {
        // Each entry overwrites the bytes from this offset on. Where the bytes contain zeros, the
        // string needs its length given, since a plain literal would end at the first zero.
        size_t at;
        std::string bytes;
    } kDamages[] = {
        {0, "tdrg"},
        {4, std::string("\x22\x31\x80\x05")},
        {12, std::string("\0\0\0\0", 4)},
        {12, "\xFF\xFF\xFF\xFF"},
        {12, "\x7F\xFF\xFF\xFF"},
        {20, good.substr(16, 4)},  // not after the first
        {16, "\xFF\xFF\xFF\xFF"},
        {20, "\x7F\xFF\xFF\xFF"},
    };
    for (const auto& damage : kDamages) EXPECT_EQ(1, open(damage.at, damage.bytes)) << damage.at;
    folder.Write("tdtable.tdr", "TDRG");
    // Four correct bytes and nothing more give 4 instead of 1, so a file that ends early is told
    // apart from one with wrong contents.
    EXPECT_EQ(4, OpenTable(folder / "").Error());
}

// Every number that programs may use leads to a type, or is known to have none.
TEST(CompatibilityTypes, MapsNumbers) {
    OpenTable open;
    DebugCapture capture;
    EXPECT_TRUE(GetCompatibilityTableTDR(0).IsVoid());
    // Comparing addresses proves that number 152 leads to entry 908 itself and not to an equal
    // type. Some numbers, such as 358, lead to the entry of the same index.
    EXPECT_EQ(&LazyInitTDRTableEntry(908), &GetCompatibilityTableTDR(152));
    EXPECT_EQ(&LazyInitTDRTableEntry(358), &GetCompatibilityTableTDR(358));
    EXPECT_EQ(&LazyInitTDRTableEntry(433), &GetCompatibilityTableTDR(500));
    EXPECT_EQ(5u, GetEltTDRFromContainer(GetCompatibilityTableTDR(215)).NumElts());
    EXPECT_EQ(10u, GetCompatibilityTableTDR(217).NumElts());
    // This has to stand before the loop, which provokes warnings.
    EXPECT_TRUE(DebugCapture::Messages().empty());
    uint32_t nothing = 0;
    for (uint32_t i = 0; i <= GetCompatibilityTableSize(); i++) {
        GetCompatibilityTableTDR(i);
        // Going upward keeps the count right even if Has matches parts of a message: the warning
        // for 15 contains the text for 1, but 1 was looked up before that warning existed.
        nothing += capture.Has(kDWarn, "Accessing invalid index: " + std::to_string(i));
    }
    EXPECT_EQ(30u, nothing);
}

TEST(CompatibilityTypes, EveryClassHasAReferenceOfItsOwn) {
    OpenTable open;
    DebugCapture capture;  // numbers without a type report themselves
    std::map<uint16_t, uint32_t> classes;
    for (uint32_t i = 0; i < GetCompatibilityTableSize(); i++) {
        const TDImpPtr& type = GetCompatibilityTableTDR(i);
        if (!type.IsQXObjRefnum()) continue;
        // emplace does not replace an entry, so second is false when an earlier number already has
        // this class, and the failure text names both numbers.
        EXPECT_TRUE(classes.emplace(type.OMIdKind(), i).second) << i << " and " << classes[type.OMIdKind()];
    }
    EXPECT_EQ(129u + 4, classes.size());  // and what stands on diagrams
    const std::map<uint16_t, uint32_t> kTold = {{1, 34},   {2, 35},   {3, 33},    {5, 68},   {6, 51},  {36, 55},
                                                {37, 73},  {38, 70},  {74, 45},   {81, 61},  {91, 38}, {104, 460},
                                                {121, 91}, {131, 28}, {135, 151}, {136, 436}};
    // A class that was not found would read as 0 here, because operator[] adds it. That is also
    // why the number of classes is checked first.
    for (const auto& [id, index] : kTold) EXPECT_EQ(index, classes[id]) << id;
}

// Code reads these records as structures.
TEST(TDTable, RecordsHaveTheSizesThatCodeCountsOn) {
    OpenTable open;
    const TDImpPtr& graph = LazyInitTDRTableEntry(452);
    // A wrong count stops the test here, because the list below takes elements up to index 15.
    ASSERT_EQ(16u, graph.NumElts());
    const struct {
        TDImpPtr type;
        uint32_t elements, size;
    } kRecords[] = {
        {GetEltTDRFromContainer(GetEltTDR(graph, 0)), 23, 88},
        {GetEltTDRFromContainer(GetEltTDR(graph, 11)), 3, 16},
        {GetEltTDRFromContainer(GetEltTDR(graph, 13)), 3, 104},
        {GetEltTDRFromContainer(GetEltTDR(graph, 14)), 4, 16},
        {GetEltTDRFromContainer(GetEltTDR(graph, 15)), 10, 32},
        {GetEltTDRFromContainer(LazyInitTDRTableEntry(161)), 5, 88},
        {GetEltTDRFromContainer(LazyInitTDRTableEntry(162)), 8, 80},
        {GetEltTDRFromContainer(LazyInitTDRTableEntry(206)), 10, 48},
        {GetEltTDRFromContainer(LazyInitTDRTableEntry(363)), 2, 16},
        {GetEltTDRFromContainer(LazyInitTDRTableEntry(473)), 10, 40},
        {LazyInitTDRTableEntry(230), 2, 48},
        {LazyInitTDRTableEntry(367), 8, 32},
    };
    for (const auto& record : kRecords) {
        EXPECT_EQ(record.elements, record.type.NumElts()) << &record - kRecords;
        // DataSize is the size of a record in memory, padding included, so a changed element type
        // can break this even when the number of elements stays the same.
        EXPECT_EQ(record.size, record.type.DataSize()) << &record - kRecords;
    }
}

TEST(TDTable, TypesThatStandForSomethingAreLikeNoOther) {
    OpenTable open;
    DebugCapture capture;
    // The comparison must be true for index 181 alone, so the loop also shows that no other entry
    // from 0 to 916 equals it.
    for (int32_t i = 0; i < 917; i++)  // 181 stands for the type of whoever asks
        EXPECT_EQ(i == 181, LazyInitTDRTableEntry(i).IsSame(LazyInitTDRTableEntry(181))) << i;
    for (int32_t i : {497, 498}) EXPECT_TRUE(LazyInitTDRTableEntry(i).IsPlivexRefnum()) << i;
    const TDEnumImpPtr events = LazyInitTDRTableEntry(178).GetEnum();
    ASSERT_EQ(67u, events->NumItems());
    const std::map<uint32_t, std::string> kEvents = {
        {1, "Timeout"}, {26, "Drop"}, {44, "Mouse Wheel"}, {49, "Panel Resize"}, {66, "Value Change"}};
    for (const auto& [number, name] : kEvents) {
        const ConstPStr item = events->ItemName(number);
        // The first byte of the item is its length and the characters follow it, with no reliance
        // on a closing zero.
        EXPECT_EQ(name, std::string(reinterpret_cast<const char*>(item) + 1, item[0]));
    }
}

TEST(BuiltinTypes, EventDataContinueTheirBase) {
    EXPECT_FALSE(gEventDataTDs);
    OpenTable open;
    // Entry 0 is the base with 13 elements. The others must repeat those in the same order and add
    // at least one of their own.
    for (int32_t i = 1; i < kEventDataTDs; i++) {
        ASSERT_GT(gEventDataTDs[i].NumElts(), 13u) << i;
        for (uint32_t element = 0; element < 13; element++)
            EXPECT_TRUE(GetEltTDR(gEventDataTDs[i], element).IsSame(GetEltTDR(gEventDataTDs[0], element)));
    }
    EXPECT_EQ(gEventDataTDs[4].NumElts() + 1, gEventDataTDs[8].NumElts());
    EXPECT_EQ(16u, gEventDataTDs[28].NumElts());
    EXPECT_TRUE(gEventDataTDs[15].IsSame(gEventDataTDs[32]));
    EXPECT_EQ("RealMatrix.ctl", RealMatrixTypedefName().Last());
    const TDImpPtr plain = MakeArrayTD(2, GetFloat64TDR());
    for (const bool isReal : {true, false})
        for (const QualifiedName& name :
             isReal ? std::array{RealMatrixTypedefName(), RealMatrixSilverTypedefName()}
                    : std::array{ComplexMatrixTypedefName(), ComplexMatrixSilverTypedefName()}) {
            // The name is set on a copy, so plain keeps none and can show below that the shape
            // alone does not put an array on the list.
            const TDImpPtr matrix = plain.StrippedCopy();
            matrix.SetTypedefAttr(MakeTypedefAttr(name, 1));
            EXPECT_EQ(isReal, TDIsListedTypedef2DArrayA(matrix));
            EXPECT_EQ(!isReal, TDIsListedTypedef2DArrayB(matrix));
        }
    EXPECT_FALSE(TDIsListedTypedef2DArrayA(plain));
    // The destructor of open releases these types again, so a second release has to be possible.
    ReleaseEventDataTDs();
    EXPECT_EQ(0, RealMatrixTypedefName().Size());
}

TEST(TDColor, DynamicDataHaveOneOfTheirOwn) {
    EXPECT_EQ(kNoTypeColor, GetTDColor(TypeFromText("dynamicdata")));  // nobody knows measurement data yet
    OpenTable open;
    EXPECT_EQ(0x00007Fu, GetTDColor(TypeFromText("array dynamicdata")));
}

TEST(BuiltinTypes, SharedTypesAreWhole) {
    OpenTable open;
    DebugCapture capture;
    EXPECT_EQ(12u, GetMutationRecordTDR().NumElts());
    EXPECT_TRUE(GetEltTDRFromContainer(GetMutationHistoryTDR()).IsSame(GetMutationRecordTDR()));
    EXPECT_EQ(2u, GetLibraryVersionStateTDR().NumElts());
    EXPECT_TRUE(GetRootClassInstTDR().IsUDClassInst());
    EXPECT_TRUE(GetNetworkStreamRefnumTDR().IsUDTagRefnum());
    EXPECT_FALSE(GetNetworkStreamRefnumTDR().IsSame(GetVariableObjectRefnumTDR()));
    EXPECT_TRUE(GetStringUserEventRefnumTDR().IsRefnum());
    // The text after << is evaluated only when the check fails, so there is a first message to
    // index.
    EXPECT_TRUE(DebugCapture::Messages().empty()) << DebugCapture::Messages()[0].text;
}
