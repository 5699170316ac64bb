/*
 * Checks refnum types from their record in a type list to their values. A refnum type gets its
 * kind from an object-manager id, which a factory registered for that kind creates; the tests
 * build such types, compare the saved bytes and load them again. Shared ids and types are
 * read-only, so changes are tried on types made for the purpose. The factories are shared by the
 * whole process, and a test that replaces one has to put it back.
 */
#include "tdcore/TDRefnumImp.h"

#include <string>

#include "DebugCapture.h"
#include "Values.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDSimpleRefnums.h"

using namespace std::string_literals;

namespace {

class TDRefnumTest : public testing::Test {
protected:
    // Makes a new type on each call, so a comparison of two results goes by their contents, and
    // Canonical is needed before IsSame.
    static TDImpPtr Refnum(uint16_t kind) { return MakeEphemeralRefnumTD(NewOMIdOfKind(kind)); }
    static TDImpPtr Queue(const TDImpPtr& element) { return MakeContainerRefnumTDW(kRefnumQueue, element); }

    StartTypes m_types;
};

TEST_F(TDRefnumTest, SimpleKindsAreTheirKindWord) {
    const struct { uint16_t kind; bool (TDImpPtr::*predicate)() const;
    } kinds[] = {
        {0, &TDImpPtr::IsGenericRefnum},
        {2, &TDImpPtr::IsByteStreamRefnum},
        {3, &TDImpPtr::IsDeviceRefnum},
        {4, &TDImpPtr::IsOccurrenceRefnum},
        {5, &TDImpPtr::IsTCPNetConnRefnum},
        {9, &TDImpPtr::IsMenuRefnum},
        {13, &TDImpPtr::IsKelvastRefnum},
        {16, &TDImpPtr::IsUDPNetConnRefnum},
        {19, &TDImpPtr::IsIrdaNetConnRefnum},
        {31, &TDImpPtr::IsBlueToothRefnum},
        {34, &TDImpPtr::IsKVRFFileRefnum},
        {35, &TDImpPtr::IsPythonSessionRefnum},
        {36, &TDImpPtr::IsTLSNetworkConfigRefnum},
        {37, &TDImpPtr::IsMATLABSessionRefnum},
        {38, &TDImpPtr::IsPythonObjectRefnum},
    };
    DebugCapture capture;
    for (const auto& c : kinds) {
        const TDImpPtr type = Refnum(c.kind);
        // One type in the list, a size of 6 for the size word, the type code 0x70 and the kind
        // word, and then one top-level type with index 0.
        const std::string record = "\0\0\0\1\0\6\0\x70\0"s + static_cast<char>(c.kind) + "\0\1\0\0"s;
        EXPECT_EQ(record, SavedType(type)) << c.kind;
        EXPECT_TRUE(LoadType(record).IsSame(type.Canonical())) << c.kind;
        EXPECT_TRUE(type.IsValid());
        int answers = 0;
        // Asks the predicates of all kinds in the table, so that one which also answers for a
        // foreign kind is found.
        for (const auto& other : kinds) answers += (type.*other.predicate)();
        EXPECT_TRUE((type.*c.predicate)() && answers == 1) << c.kind;
    }
    EXPECT_TRUE(capture.Messages().empty());
    // The order is the difference of the kind words, 0 - 9.
    EXPECT_EQ(-9, Refnum(0).Compare(Refnum(9)));
}

TEST_F(TDRefnumTest, RecordsOfUnknownKindsAreRefused) {
    DebugCapture capture;
    // The length is given because the kinds begin with a zero byte or may hold one, where a plain
    // C string would end. 0x27 and 0x28 lie just above 38, the highest kind of the table before,
    // and FFFE is read as the signed number -2.
    for (const char* kind : {"\0\6", "\0\x27", "\0\x28", "\xFF\xFE"})
        EXPECT_FALSE(LoadType("\0\0\0\1\0\6\0\x70"s + std::string(kind, 2) + "\0\1\0\0"s));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "ConstructEltTD(): refnum kind 6 is invalid."));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "ConstructEltTD(): refnum kind -2 is invalid."));
}

TEST_F(TDRefnumTest, OneFactoryForEachKind) {
    class Nothing final : public TDRefnumFactory {
        TDImpPtr NewTD(const TDOMIdImpPtr&, uint64_t) override { return {}; }
    } nothing;
    // Kept so that the real factory can be put back at the end.
    TDRefnumFactory* menus = GetRefnumFactory(kRefnumMenu);
    DebugCapture capture;
    RegisterRefnumFactory(40, &nothing);
    RegisterRefnumFactory(kRefnumMenu, menus);  // the same one again
    // The one message is for kind 40; registering the same factory again is silent.
    EXPECT_EQ(1u, capture.Messages().size());
    EXPECT_TRUE(capture.Has(kDWarn, "Registering an invalid refnum factory"));
    RegisterRefnumFactory(kRefnumMenu, &nothing);
    // The new factory takes effect despite the warning, and its empty result reaches the caller.
    EXPECT_FALSE(NewRefnumTDOfKind(kRefnumMenu));
    EXPECT_TRUE(capture.Has(kDWarn, "Reregistering a refnum factory"));
    // Without this the table would keep a pointer to a local object that is gone after the test.
    RegisterRefnumFactory(kRefnumMenu, menus);
    RegisterOMIdFactory(-1, nullptr);
    EXPECT_TRUE(capture.Has(kDWarn, "Registering an invalid OMId factory"));
}

TEST_F(TDRefnumTest, OldVersionsRefuseOrReplaceLaterKinds) {
    DebugCapture capture;
    // For each kind, the last version that refuses it; the next version must save it.
    const struct {
        uint16_t kind;
        uint32_t last;
    } kinds[] = {{38, 0x21008000}, {37, 0x20008000}, {35, 0x17008000}, {34, 0x08008005}};
    for (const auto& c : kinds) {
        SavedType(Refnum(c.kind), c.last, kErrGeneric);
        SavedType(Refnum(c.kind), c.last + 1);
    }
    // Up to 0x08208002 a data value refnum is written with the kind word of a queue, 18; from the
    // next version on it has its own, 32.
    for (const auto& [version, expected] : {std::pair<uint32_t, char>{0x08208002, 18}, {0x08208003, 32}}) {
        HandleOutputBuf out(16);
        PersistTDData persist(version);
        TDDataWriter writer(&persist, &out, GetSwappingEndianizer());
        EXPECT_EQ(0, NewOMIdOfKind(kRefnumDataValue)->FlattenOMId(writer));
        AutoDSHandle<> bytes(out.ReleaseHandle(true));
        // The id is flattened alone, so the second byte is the low half of its kind word.
        EXPECT_EQ(expected, (*bytes)[1]);
    }
}

TEST_F(TDRefnumTest, ContainersWriteTheirElementFirst) {
    const TDImpPtr element = MakeClusterTD() << GetInt32TDR();
    const TDImpPtr queue = Queue(element);
    DebugCapture capture;
    const std::string flat = SavedType(queue);
    // Three records: the number, the cluster that names it by index 0, and the queue with kind
    // 0x12, one element and index 1. The top-level type is index 2. Indices point back to earlier
    // records, so the element has to come before its refnum.
    EXPECT_EQ("\0\0\0\3" "\0\5\0\3\0" "\0\x08\0\x50\0\1\0\0" "\0\x0A\0\x70\0\x12\0\1\0\1" "\0\1\0\2"s, flat);
    EXPECT_TRUE(capture.Messages().empty());
    EXPECT_TRUE(LoadType(flat).IsSame(queue.Canonical()));
    EXPECT_TRUE(RefnumEltTD(LoadType(flat)).IsSame(element.Canonical()));
    EXPECT_FALSE(LoadType("\0\0\0\1\0\x0A\0\x70\0\x12\0\1\0\5\0\1\0\0"s));  // an element that the list does not have
}

TEST_F(TDRefnumTest, InternedIdsAreSharedAndNeverChange) {
    const TDImpPtr queue = Queue(GetInt32TDR()).Canonical();
    EXPECT_TRUE(queue.IsSame(Queue(GetInt32TDR()).Canonical()));
    // The new type starts out with the very id that the shared queue uses. Setting its element
    // must give it another id, or the queue's element would change too.
    const TDImpPtr writable = MakeEphemeralRefnumTD(GetOMIdPtr(queue));
    EXPECT_EQ(0, SetRefnumEltTD(writable, GetVoidTDR()));
    EXPECT_TRUE(RefnumEltTD(queue).IsNumeric());
    EXPECT_TRUE(RefnumEltTD(writable).IsVoid());
    EXPECT_EQ(kErrGeneric, SetRefnumEltTD(queue, GetVoidTDR()));

    DebugCapture capture;
    // An id of another kind is refused and the type keeps the one it had.
    EXPECT_EQ(kErrBadArg, SetOMIdOf(writable, NewOMIdOfKind(kRefnumMenu)));
    EXPECT_EQ(kRefnumQueue, RefnumKindOf(writable));
    // An id of another class with the same kind word is another id.
    EXPECT_FALSE(TDSetOMIdFromKind(0, nullptr, nullptr).IsSame(MakeCanonicalBasicOMId(0)));
}

TEST_F(TDRefnumTest, TypesCompare) {
    const TDImpPtr generic = Refnum(0), tcp = Refnum(5), udp = Refnum(16), number = GetInt32TDR();
    // Generic against a special kind gives 1 in both directions, and two special kinds 0x4000.
    // Queues also give 0x4000 when their elements differ or one has none; a type that is no refnum
    // gives 0x100.
    const struct { TDImpPtr a, b; uint32_t expected; } cases[] = {
        {tcp, Refnum(5), 0},      {generic, tcp, 1},    {tcp, generic, 1},
        {tcp, udp, 0x4000},       {tcp, number, 0x100}, {Queue(number), Queue(GetInt32TDR()), 0},
        {Queue(number), Queue(GetVoidTDR()), 0x4000}, {Queue(number), Queue(TDImpPtr()), 0x4000},
    };
    // The pointer difference is the row number, which tells the failing case.
    for (const auto& c : cases) EXPECT_EQ(c.expected, c.a.CmpTD(c.b)) << &c - cases;
}

TEST_F(TDRefnumTest, ValuesConvertByKind) {
    const TDImpPtr generic = Refnum(0), tcp = Refnum(5), queue = Queue(GetInt32TDR());
    const uint32_t from = 0x12345678;
    uint32_t to = 0;
    // A generic refnum may become a queue, but the way back is refused below, so the order of the
    // two types matters.
    EXPECT_EQ(0, generic.CopyDataConvert(queue, &from, &to));
    EXPECT_EQ(from, to);
    to = 0;
    // A number takes over the bits unchanged.
    EXPECT_EQ(0, tcp.CopyDataConvert(GetInt32TDR(), &from, &to));
    EXPECT_EQ(from, to);
    DebugCapture capture;
    to = 0;
    EXPECT_EQ(kErrBadArg, queue.CopyDataConvert(generic, &from, &to));
    EXPECT_EQ(kErrBadArg, generic.CopyDataConvert(GetVoidTDR(), &from, &to));
    EXPECT_TRUE(capture.Has(kDWarn, "CopyDataConvert refkind=0x00000000, refkindSrc=0x00000012"));
    EXPECT_TRUE(capture.Has(kDWarn, "CopyDataConvert tcDst=0x00000000, tcSrc=0x00000070"));
    EXPECT_EQ(0u, to);
}

TEST_F(TDRefnumTest, SavedValuesAreFourBytes) {
    const uint32_t values[2] = {1, 0xA0B0C0D0};
    const std::string saved = "\0\0\0\1\xA0\xB0\xC0\xD0"s;
    EXPECT_EQ(saved, Saved(Refnum(5), values, 2));
    EXPECT_EQ(4u, FlatSize(Refnum(5), values));
    // The same bytes are read for two versions: in the older one the second value comes out as 0.
    for (const auto& [version, second] : {std::pair<uint32_t, uint32_t>{kRunningVersion, values[1]}, {0x06001FFF, 0}}) {
        uint32_t read[3] = {7, 7, 7};
        EXPECT_EQ(0, Load(Refnum(5), saved, read, 2, version));
        EXPECT_EQ(second, read[1]);
        // Three values need twelve bytes and only eight are there.
        EXPECT_NE(0, Load(Refnum(5), saved, read, 3, version));
    }
}

TEST_F(TDRefnumTest, DumpShowsTheKindFirst) {
    DebugCapture capture;
    Refnum(0)->Dump("");
    // Stops here on a mismatch, since the next lines index the messages.
    ASSERT_EQ(2u, capture.Messages().size());
    EXPECT_EQ("\ttype = generic refnum", capture.Messages()[0].text);
    EXPECT_EQ("\tattributes = 0", capture.Messages()[1].text);
}

}  // namespace
