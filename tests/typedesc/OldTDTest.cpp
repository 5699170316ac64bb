/*
 * Checks the conversion between types and the old records that describe them in bytes. A record
 * starts with its size and a type code with flags, and contains the records of its elements. The
 * tests write records from types, read them back and compare the result with the canonical type;
 * the round trips and the fuzz test share one list of sample types. Others pin exact bytes, read
 * the layouts of earlier versions, convert saved values, and feed in records that are damaged, too
 * large or too deep.
 */
#include "typedesc/OldTD.h"

#include <string>

#include "../tdcore/Values.h"
#include "DebugCapture.h"
#include "Fuzz.h"
#include "Texts.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDAutoOMId.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDDotNetRefnum.h"
#include "tdcore/TDEventRegOMId.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDString.h"
#include "tdcore/TDSubString.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDUDClassInst.h"

using namespace std::string_literals;

namespace {

constexpr uint32_t kNow = kRunningVersion;

// Gives the record as a string, which compares and prints easily. A type that cannot be written
// fails the test here, but the caller goes on with whatever the record then holds.
std::string OldRecord(const TDImpPtr& type, uint32_t version = kNow) {
    std::vector<uint8_t> record;
    EXPECT_EQ(0, WriteOldTDRecord(type, version, 0, &record));
    return {record.begin(), record.end()};
}
// Passes the real length of the record as the limit, so that sizes inside it can be checked
// against it. A refused record gives a null type.
TDImpPtr ReadOld(const std::string& record, uint32_t version = kNow, uint64_t context = 0) {
    return ConvertOldTDToTDR(record.data(), context, version, record.size());
}

class OldTDTest : public testing::Test {
protected:
    static TDImpPtr OfKind(const TDOMIdImpPtr& id) { return MakeEphemeralRefnumTD(id); }
    // Names a copy, because the type handed in is often a shared one such as GetInt32TDR(), which
    // must not get a name for all its users.
    static TDImpPtr Named(const TDImpPtr& type, const char* name) {
        const TDImpPtr copy = type.StrippedCopy();
        EXPECT_EQ(0, copy.SetName(name));
        return copy;
    }
    // A pane with an element and a terminal entry for each of two parameters, in the same order.
    // Its timestamp, 7 and 8, and its terminal flags, 0x9000 and 0x0100, can be found again in the
    // bytes that RecordsAreLaidOutAsOthersReadThem expects.
    static TDImpPtr Pane() {
        const TDImpPtr pane = MakeEmptyFunctionTD();
        EXPECT_EQ(0, pane.AppendEltTD(GetInt32TDR()));
        EXPECT_EQ(0, pane.AppendEltTD(GetStringTDR()));
        SetFunctionPaneInfo(pane, PaneCode::Make(4815, 2));
        EXPECT_EQ(0, AppendFunctionPtabEntry(pane, kPtabDynamic | kPtabRequired));
        EXPECT_EQ(0, AppendFunctionPtabEntry(pane, kPtabOutput));
        SetFunctionFlags(pane, kFunctionHasTimestamp | kFunctionFlagBit9);
        SetFunctionTimestamp(pane, 7, 8);
        return pane;
    }
    // The two items take 2 + 3 bytes with their lengths. That sum is odd, so the record also needs
    // a byte of padding before the name.
    static TDImpPtr Enumeration() {
        const TDImpPtr type = MakeNumericTD(kTCUInt16, "mode");
        EXPECT_EQ(0, type.SetEnum((TDWEnum(TDEnumImpPtr(new TDEnumImp)) << "a"
                                                                        << "bc")
                                      .Get()));
        return type;
    }
    // One type of every kind that old records can describe.
    static std::vector<TDImpPtr> Kinds() {
        std::vector<TDImpPtr> types;
        // Only odd codes get a name, so that records with and without one both occur.
        for (uint16_t code = 1; code <= 14; code++) types.push_back(MakeNumericTD(code, code & 1 ? "odd" : nullptr));
        // Flavor 4 is left out because no such type exists; a record that has it is among those
        // refused further down.
        for (int16_t flavor = 1; flavor <= 20; flavor++)
            if (flavor != 4) types.push_back(MakeMeasureDataTD(flavor));
        const TDImpPtr units = MakeNumericTD(kTCFloat64);
        const TDUnitsImpPtr speed(new TDUnitsImp);
        speed->SetUnit(3, 1);
        speed->SetUnit(5, -1);
        units.SetUnits(speed);
        const TDImpPtr matrix = MakeArrayTDWithDims(2, GetFloat64TDR(), "matrix");
        matrix.SetDimSize(1, TDArrayBaseImp::Fixed(5));
        const TDWFixedPoint fixed = MakeFixedPointTD("fxp");
        fixed->SetEncoding(true, 20, 7);
        const TDImpPtr block = MakePtrToTD(GetInt32TDR());
        for (const TDImpPtr& type :
             std::initializer_list<TDImpPtr>{Enumeration(),
                                             units,
                                             GetVoidTDR(),
                                             GetBooleanTDR(),
                                             MakeStringTD("s", 12),
                                             GetPathTDR(),
                                             GetPictTDR(),
                                             GetSubStringTDR(),
                                             MakeTagTDWithName(4, "tag"),
                                             NewUserDefinedTagTD(ShortText("Scanner")),
                                             matrix,
                                             MakeSubArrayTD(1, GetInt8TDR()),
                                             MakeClusterTD("c") << GetInt32TDR() << Named(GetStringTDR(), "text"),
                                             GetVariantTDR(),
                                             fixed,
                                             MakeSetTD(GetInt32TDR()),
                                             MakeMapTD(GetStringTDR(), GetFloat64TDR()),
                                             Pane(),
                                             MakePtrTD(),
                                             block,
                                             MakePolyVITD(99)})
            types.push_back(type);

        // This id and those below are filled in after a type took them. That works because the
        // type holds the object itself, not a copy, and the raw pointer stays valid as long as the
        // type in the list does.
        auto* automation = new TDAutoOMIdImp;
        types.push_back(OfKind(TDOMIdImpPtr(automation)));
        automation->SetStatic(true);
        automation->SetGuid(kGuidClass, {1, 2, 3, {4}});
        automation->SetGuid(kGuidTypeLib, {5, 6, 7, {8}});
        automation->SetMajorVersion(1);
        automation->SetMinorVersion(2);
        auto* events = new TDEventRegOMIdImp;
        types.push_back(OfKind(TDOMIdImpPtr(events)));
        events->AppendEvent(1, 0x10002, GetInt32TDR());
        events->AppendEvent(2, 3, GetStringTDR());
        auto* object = new TDQXObjOMIdImp(5, GetInt32TDR());
        object->SetLibraryCode(FourCC("QXXC"));
        object->SetClassName(QualifiedName(ShortText("Lib")));
        types.push_back(Named(OfKind(TDOMIdImpPtr(object)), "object"));
        auto* dotNet = new TDDotNetOMIdImp(0);
        types.push_back(OfKind(TDOMIdImpPtr(dotNet)));
        EXPECT_EQ(0, dotNet->SetType("A.B", "Lib, Culture=en"));
        for (const TDImpPtr& type : std::initializer_list<TDImpPtr>{
                 MakeQXObjRefnumTD(), MakeQXObjRefnumTDWithType(2, Pane(), "vi"), NewRefnumTDOfKind(kRefnumIVI),
                 MakeUDClassInstTD(0, 0, ShortText("Valve.qxclass"), "valve"), GetRootUDClassInstTD(),
                 OfKind(MakeEphemeralUserDefinedOMId(kRefnumUserDefinedTag, "QUARV", "Task")),
                 OfKind(MakeEphemeralUserDefinedOMId(kRefnumUserDefined, "type", "class"))})
            types.push_back(type);
        // Some kind numbers give no refnum, hence the check for null before the others.
        for (uint16_t kind = 0; kind < kRefnumKinds; kind++)
            if (const TDImpPtr refnum = NewRefnumTDOfKind(kind);
                refnum && !refnum.IsRCRefnum() && !refnum.IsUDClassInst()) {
                // A container goes in twice, without and with an element type. Named copies the
                // refnum, so setting the element afterwards leaves the first one empty.
                if (refnum.IsContainerRefnum()) types.push_back(Named(refnum, "empty"));
                SetRefnumEltTD(refnum, GetFloat64TDR());
                types.push_back(Named(refnum, "refnum"));
            }
        return types;
    }
    StartTypes m_types;
};

// Writes and reads with the same version and compares with the canonical form, since that is what
// reading gives, while types in the list may be ephemeral.
TEST_F(OldTDTest, EveryKindReadsBack) {
    DebugCapture capture;
    for (const uint32_t version : {kNow, kOldTD7}) {
        for (const TDImpPtr& type : Kinds()) {
            const TDImpPtr read = ReadOld(OldRecord(type, version), version);
            // Names of classes that libraries define came later.
            const bool loses = version < kNow && (type.IsUserDefinedTag() || type.OMIdKind() == 5);
            // Where the older version drops names, only the type code can be compared.
            if (loses ? read.TypeCode() == type.TypeCode() : read.IsSame(type.Canonical())) continue;
            ADD_FAILURE() << version << " " << testing::PrintToString(OldRecord(type, version));
            type->Dump("-");
            if (read) read->Dump("+");
            // Prints what was logged since the last failure and then clears it, so that messages
            // are not shown again with the next one.
            for (const auto& message : capture.Messages()) std::cout << message.text << "\n";
            capture.Messages().clear();
        }
    }
}

TEST_F(OldTDTest, StoredFormsReadBack) {
    DebugCapture capture;
    for (const TDImpPtr& type : Kinds()) {
        std::string record = OldRecord(type);
        const std::string native = record;
        // Both passes work in place, and the second has to find its way by sizes and counts that
        // are already swapped. That is why the direction has to be given.
        EXPECT_EQ(0, StandardizeOldTD(record.data(), kOldTDToStandard, kNow));
        EXPECT_EQ(0, StandardizeOldTD(record.data(), kOldTDToNative, kNow));
        EXPECT_EQ(native, record) << testing::PrintToString(native);

        AutoDSHandle<> handle;
        EXPECT_EQ(0, TDRToOldTDHandle(type, handle.Var(), false));
        TDImpPtr read;
        const MgErr expected = type.IsUDClassInst() ? 1527 : 0;  // no class is loaded
        EXPECT_EQ(expected, OldTDHandleToTDR(handle.Get(), &read, 0)) << testing::PrintToString(native);
        // Sub-arrays and substrings come back from a handle with another type code, and classes do
        // not come back at all, so in these cases the codes must differ.
        const bool same = !expected && !type.IsSubArrayOrSubString();
        EXPECT_EQ(same, read.TypeCode() == type.TypeCode());

        for (const uint32_t version :
             {0x08002183u, 0x08002130u, 0x08002100u, 0x07000000u, 0x06000000u, 0x05000000u, 0x04008000u}) {
            HandleOutputBuf out(64);
            QXDataWriter writer(&out, version, GetSwappingEndianizer());
            writer.WriteTD(type);
            // A marker behind the type: it reads back as 77 only if the reader took exactly the
            // bytes that the writer wrote for the type.
            writer.WriteUInt8(77);
            EXPECT_EQ(0, writer.Status());
            AutoDSHandle<> bytes(out.ReleaseHandle(true));
            MemInputBuf in(*bytes, DSGetHandleSize(bytes.Get()));
            QXDataReader reader(&in, version, 0, GetSwappingEndianizer());
            const TDImpPtr back = reader.ReadTD();
            const bool wasReal = type.TypeCode() == kTCFixedPoint;  // in those versions
            EXPECT_EQ(wasReal ? uint16_t{kTCFloat64} : type.TypeCode(), back.TypeCode())
                << version << testing::PrintToString(native);
            EXPECT_EQ(RefnumKindOf(type), RefnumKindOf(back)) << version << testing::PrintToString(native);
            EXPECT_EQ(StrOf(type.GetName()), StrOf(back.GetName())) << version << testing::PrintToString(native);
            EXPECT_EQ(77, reader.ReadUInt8());
            const bool loses =
                wasReal || type.IsUserDefinedTag() || type.OMIdKind() == 5 || type.IsOldFloat64Waveform();
            // Full equality is asked only from 0x07000000 on, and only of types that lose nothing.
            // For the rest, the type code, refnum kind and name compared above have to do.
            if (version >= 0x07000000 && !loses) {
                EXPECT_TRUE(back.IsSame(type.Canonical())) << version << testing::PrintToString(native);
            }
        }
    }
}

TEST_F(OldTDTest, RecordsAreLaidOutAsOthersReadThem) {
    const TDImpPtr typed = Named(GetInt32TDR(), "x");
    // The typedef's record, code 0xF1, wraps the whole record of the Int32. Its 20 bytes are 4 for
    // size and code, 4 for the 7, 6 for T.ctl with its length, 4 for the Int32 and 2 for the name
    // x.
    typed.SetTypedefAttr(MakeTypedefAttr(QualifiedName(ShortText("T.ctl")), 7));
    const TDImpPtr marked = MakeBooleanTD(), ephemeral = MakeNumericTD(kTCInt8);
    SetBooleanFlag(marked, true);
    ephemeral.Ephemeralize();
    ephemeral.SetFlag3(true);
    // The queue is written with two adjacent versions: for 0x08002126 a void record stands in for
    // the element type it lacks, for 0x08002127 there is none.
    const TDImpPtr queue = NewRefnumTDOfKind(kRefnumQueue);
    // Records are made of 16-bit words, low byte first: the size, then the type code with flags in
    // the high byte, where 0x40 says that a name ends the record. The enumeration's 18 bytes are 4
    // for these, 2 for the count, 6 for the padded items and 6 for the padded name.
    const struct {
        TDImpPtr type;
        uint32_t version;
        // The literals need their suffix s, because a string made from a plain literal would end
        // at the first zero byte.
        std::string record;
    } cases[] = {
        {typed, kNow, "\x14\0\xF1\x40\7\0\0\0\5T.ctl\4\0\3\0\1x"s},
        {marked, kNow, "\4\0\x21\2"s},
        {ephemeral, kNow, "\4\0\1\x82"s},
        {Enumeration(), kNow, "\x12\0\x16\x40\2\0\1a\2bc\0\4mode\0"s},
        {MakeSetTD(GetInt32TDR()), kNow, "\x0A\0\x73\0\1\0\4\0\3\0"s},
        {Pane(), kNow,
         "\x28\0\xF0\x0A\2\0\x7A\0\0\x90\0\1\4\0\3\0\x08\0\x30\0\xFF\xFF\xFF\xFF\x08\0\xF2\0\7\0\0\0\x08\0\xF2\0\x08\0\0\0"s},
        {queue, 0x08002127, "\6\0\x70\0\x12\0"s},
        {queue, 0x08002126, "\x0A\0\x70\0\x12\0\4\0\0\0"s},
        {NewRefnumTDOfKind(kRefnumEventReg), kNow, "\x0A\0\x70\0\x17\0\4\0\0\0"s},
        {NewRefnumTDOfKind(kRefnumIVI), kNow, "\x0C\0\x70\0\x0F\0\5\3IVI\0"s},
        {OfKind(MakeEphemeralUserDefinedOMId(kRefnumUserDefined, nullptr, "ab")), kNow,
         "\x0C\0\x70\0\x14\0\0\0\2ab\0"s},
        {GetStringTDR(), kOldTD4, "\4\0\x30\0"s},
        {GetBooleanTDR(), kOldTD4, "\4\0\x20\0"s},
    };
    // Prints the index of the case, as the cases have no names.
    for (const auto& c : cases) EXPECT_EQ(c.record, OldRecord(c.type, c.version)) << &c - cases;
}

TEST_F(OldTDTest, EarlierLayoutsGiveTodaysTypes) {
    const TDImpPtr column = MakeArrayTDWithDims(1, GetInt32TDR());
    column.SetDimSize(0, TDArrayBaseImp::Fixed(3));
    const auto session = [](const char* name) { return OfKind(MakeCanonicalIOOMId(kRefnumVisa, name)); };
    // Equal bytes with adjacent versions mark where a meaning changes: code 0x20 is a plain
    // Boolean in 0x04502003 and one of 16 bits in 0x04502004. Some ids are replaced on reading,
    // such as class 45 (0x2D), which becomes 41. The last literal is split behind \x0B because the
    // hex escape would otherwise swallow the F that follows.
    const struct {
        std::string record;
        uint32_t version;
        TDImpPtr type;
    } cases[] = {
        {"\4\0\x30\0"s, 0x04502004, GetStringTDR()},
        {"\4\0\x37\0"s, 0x04502004, MakeTagTDWithName(1, nullptr)},
        {"\x08\0\x37\0\xFF\xFF\xFF\xFF"s, 0x06006011, MakeTagTDWithName(1, nullptr)},
        {"\x0A\0\x37\0\xFF\xFF\xFF\xFF\0\2"s, 0x07006053, MakeTagTDWithName(2, nullptr)},  // bytes in the other order
        {"\4\0\x20\0"s, 0x04502003, GetBooleanTDR()},
        {"\4\0\x20\0"s, 0x04502004, MakeBooleanU16TD()},
        {"\x0E\0\x40\0\1\0\3\0\0\0\4\0\3\0"s, 0x04502007, column},
        {"\6\0\x31\0\7\0"s, kNow, GetStringTDR()},
        {"\6\0\x84\0\1\0"s, 0x06002054, GetVariantTDR()},
        {"\6\0\x53\0\1\0"s, 0x06002054, GetVariantTDR()},
        {"\x0A\0\x54\0\1\0\4\0\0\0"s, 0x07004033, MakeFloat64WaveformTD()},
        {"\x0A\0\x54\0\1\0\4\0\0\0"s, 0x07004034, MakeOldFloat64WaveformTD()},
        {"\x0C\0\x70\1\x14\0\5class"s, 0x08002034,
         OfKind(MakeEphemeralUserDefinedOMId(kRefnumUserDefined, "", "class"))},
        {"\x0C\0\x70\0\6\0\5Instr"s, 0x05000000, session("Instr")},
        {"\x0E\0\x70\0\x0E\0\6PLIVEX\0"s, 0x06502041, session("KALDRO")},
        {"\x0E\0\x70\0\x0E\0\6PLIVEX\0"s, 0x06502042, session("PLIVEX")},
        {"\x0A\0\x70\0\x0A\0\3IVI"s, 0x05000000, NewRefnumTDOfKind(kRefnumIVI)},
        {"\x0E\0\x70\0\x15\0\5ZDACQ\0\0"s, kNow,
         OfKind(MakeEphemeralUserDefinedOMId(kRefnumUserDefinedTag, "QUARV", ""))},
        {"\x0C\0\x70\0\x08\0\x2D\0\4\0\0\0"s, 0x08002125, MakeQXObjRefnumTDW(41)},
        {"\x0E\0\x70\0\x08\0\5\0\0\1\4\0\3\0"s, 0x08002130,
         MakeQXObjRefnumTDWithType(5, GetInt32TDR(), "")},  // flags in the other order
        {"\x0E\0\x70\0\x08\0\5\0\1\0\4\0\3\0"s, 0x08002130, MakeQXObjRefnumTDWithType(5, GetInt32TDR(), "")},
        {"\x18\0\x70\0\x1E\0\0\0\1\0\0\0\x0B"
         "Flow Object"s,
         0x08006021, GetRootUDClassInstTD().StrippedCopy()},
    };
    DebugCapture capture;
    for (const auto& c : cases) {
        const TDImpPtr read = ReadOld(c.record, c.version);
        // For the root class only the ids are compared, not the types around them.
        if (c.type.IsUDClassInst()) {
            EXPECT_TRUE(GetOMIdPtr(read).IsSame(GetOMIdPtr(GetRootUDClassInstTD())));
            continue;
        }
        EXPECT_TRUE(read.IsSame(c.type.Canonical())) << &c - cases;
    }
}

TEST_F(OldTDTest, FixedPointNumbersInOldVariantsAreReal) {
    const TDWFixedPoint type = MakeFixedPointTD();
    type->SetEncoding(true, 16, 8);
    Value value(type.Canonical());
    // A sum of powers of two, which neither format has to round, so the comparison below can be
    // exact.
    const double number = -1.5;
    ASSERT_EQ(0, GetFloat64TDR().CopyDataConvert(value.Type(), &number, value.Data()));
    // Both start as null, since each call makes a new variant through the pointer. The test owns
    // them and destroys them at the end.
    QxVariant *variant = nullptr, *read = nullptr;
    ASSERT_EQ(0, QxVariantSetContents(&variant, value.Data(), &value.Type()));
    // The value is saved with an old version and read with the same one, so its type and its data
    // must both have become Float64 on the way.
    ASSERT_EQ(0, Load(GetVariantTDR(), Saved(GetVariantTDR(), &variant, 1, 0x08002183), &read, 1, 0x08002183));
    EXPECT_TRUE(QxVariantGetType(read)->IsSame(GetFloat64TDR()));
    EXPECT_EQ(number, *static_cast<double*>(QxVariantGetDataPtr(read)));
    QxVariantDestroy(variant);
    QxVariantDestroy(read);
}

TEST_F(OldTDTest, TerminalFlagsStayWhatTheyAre) {
    // The high byte 0xC2 has three bits set, of which only 0x02 arrives in the flags, as 0x0200.
    // The bit 0x40 announces a name in other records, but none follows here.
    const std::string record = "\x0E\0\xF0\xC2\1\0\xFF\xFF\0\x90\4\0\3\0"s;
    const TDImpPtr pane = ReadOld(record);
    EXPECT_EQ(0x9000u, FunctionPtabEntry(pane, 0));
    EXPECT_EQ(0x0200, FunctionFlags(pane));
    const TDImpPtr plain = MakeEmptyFunctionTD();  // nothing is known of its terminal
    plain.AppendEltTD(GetInt32TDR());
    // With neither pane info nor a terminal entry set, their words are written as 0xFFFF and 0.
    EXPECT_EQ("\x0E\0\xF0\0\1\0\xFF\xFF\0\0\4\0\3\0"s, OldRecord(plain));
}

TEST_F(OldTDTest, AutomationIdsKeepTheirClassesHoweverTheyAreFound) {
    auto* automation = new TDAutoOMIdImp;  // found out at run time
    const TDImpPtr type = OfKind(TDOMIdImpPtr(automation));
    // Only the type library is set here, whereas the id in Kinds() is static and has a class as
    // well.
    automation->SetGuid(kGuidTypeLib, {5, 6, 7, {8}});
    EXPECT_TRUE(ReadOld(OldRecord(type)).IsSame(type.Canonical()));
}

TEST_F(OldTDTest, CountsThatRecordsCannotHoldAreRefused) {
    std::vector<uint8_t> record;
    const auto row = MakeRepeatedBlockTD();
    row->SetEltTD(GetInt32TDR());
    // The largest count that a 16-bit word can hold. 65537 would be cut to 1, so writing it has to
    // fail rather than describe another type.
    row->SetRepeatCount(65535);
    EXPECT_EQ(0, WriteOldTDRecord(row, kNow, 0, &record));
    row->SetRepeatCount(65537);  // not one value
    EXPECT_EQ(kErrBadArg, WriteOldTDRecord(row, kNow, 0, &record));
}

TEST_F(OldTDTest, RecordsThatDoNotFitAreRefused) {
    // Each record must give a null type. An element of size 0 matters because a reader that
    // advances by that size would stay in place forever. The codes 0x5E, 0xA1 and 0x65 are the 94,
    // 161 and 101 in the messages looked for below.
    const struct {
        const char* what;
        std::string record;
    } cases[] = {
        {"cut short", "\4\0\3"s},
        {"odd size", "\5\0\3\0\0"s},
        {"larger than its block", "\6\0\3\0"s},
        {"an element of size 0", "\x0A\0\x50\0\1\0\0\0\0\0"s},
        {"an element past the end", "\x0A\0\x50\0\1\0\6\0\3\0"s},
        {"more elements than there are", "\x0A\0\x50\0\2\0\4\0\3\0"s},
        {"more dimensions than there are", "\x0A\0\x40\0\xFF\xFF\4\0\3\0"s},
        {"an item past the end", "\x0A\0\x16\0\1\0\4abc"s},
        {"a class name past the end", "\x0A\0\x70\0\x0E\0\4abc"s},
        {"a refnum kind that is none", "\6\0\x70\0\x27\0"s},
        {"a flavor that is none", "\x0A\0\x54\0\4\0\4\0\0\0"s},
        {"complex fixed point", "\x24\0\x5E\0"s + std::string(32, '\0')},
        {"an interface to data", "\4\0\xA1\0"s},
        {"a type code that is none", "\4\0\x65\0"s},
    };
    DebugCapture capture;
    for (const auto& c : cases) EXPECT_FALSE(ReadOld(c.record)) << c.what;
    for (const char* code : {"94", "161", "101"})
        EXPECT_TRUE(capture.Has(kDWarnInternal, "ConstructEltTD(): type code "s + code + " is invalid.")) << code;
    EXPECT_FALSE(ConvertOldTDToTDR(nullptr, 0, kNow));

    // Makes 300 records of 4 bytes, one inside the other: record i starts at 4 * i, and its size
    // reaches to the end of the string, from 1200 down to 4, low byte first.
    std::string deep(4 * 300, '\0');  // void blocks in void blocks
    for (size_t i = 0; i < 300; i++) {
        const size_t size = 4 * (300 - i);
        deep[4 * i] = static_cast<char>(size);
        deep[4 * i + 1] = static_cast<char>(size >> 8);
        deep[4 * i + 2] = i < 299 ? kTCVoidBlock : kTCVoid;
    }
    EXPECT_FALSE(ReadOld(deep));
    // Since sizes reach to the end, a tail that starts at a record is complete in itself. Without
    // the first 44 levels 256 remain, which is accepted while 300 is not.
    EXPECT_TRUE(ReadOld(deep.substr(4 * 44)));
}

TEST_F(OldTDTest, TypesTooLargeForARecordAreRefused) {
    const auto numbers = [](int count) {
        TDImpPtr type = MakeClusterTD();
        for (int i = 0; i < count; i++) type.AppendEltTD(GetInt32TDR());
        return type;
    };
    DebugCapture capture;
    // Size and code take 4 bytes, the count 2 and the elements 16382 * 4, together 65534. One more
    // element makes 65538, which a 16-bit size cannot hold.
    EXPECT_EQ(65534u, CalcOldTDSize(numbers(16382), kNow));
    EXPECT_TRUE(capture.Messages().empty());
    EXPECT_EQ(0u, CalcOldTDSize(numbers(16383), kNow));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "Can't flatten this type descriptor.  It would be too big!"));
    // The odd size of 3 serves as a marker: it shows that a failed conversion has not resized the
    // caller's handle.
    AutoDSHandle<> handle(DSNewHandle(3));
    EXPECT_EQ(kErrBadArg, TDRToOldTDHandle(numbers(16383), handle.Var(), false));
    EXPECT_EQ(3, DSGetHandleSize(handle.Get()));

    TDImpPtr doubled = GetInt32TDR(), deep = GetInt32TDR();
    // Each step holds the previous type twice, so 61 shared types stand for all those numbers.
    // Visiting every one would take practically forever; the answer has to come without that.
    for (int i = 0; i < 60; i++) doubled = (MakeClusterTD() << doubled << doubled).Canonical();  // 2^60 numbers
    EXPECT_EQ(0u, CalcOldTDSize(doubled, kNow));
    // By size this would fit, with 300 * 6 + 4 = 1804 bytes; it is the depth that is refused.
    for (int i = 0; i < 300; i++) deep = (MakeClusterTD() << deep).Canonical();
    EXPECT_EQ(nullptr, ConvertTDRToOldTD(deep, kNow));
    EXPECT_EQ(0u, CalcOldTDSize(TDImpPtr(), kNow));
}

TEST_F(OldTDTest, TypeStringsAreChecked) {
    const std::string number = "\x04\0\3\0"s;  // the words of a record in standard order, swapped
    // A type string starts with a 4-byte count of the 16-bit words behind it. Zeros after the
    // record are accepted as padding, other bytes there are not.
    const struct {
        const char* what;
        std::string bytes;
        MgErr expected;
    } cases[] = {
        {"whole", "\2\0\0\0"s + number, 0},
        {"zeros behind it", "\3\0\0\0"s + number + "\0\0"s, 0},
        {"something behind it", "\3\0\0\0"s + number + "\0\1"s, kErrBadFlattened},
        {"one word", "\1\0\0\0\4\0"s, kErrBadFlattened},
        {"a count beyond the handle", "\3\0\0\0"s + number, kErrBadFlattened},
        {"a negative count", "\xFF\xFF\xFF\xFF"s + number, kErrBadFlattened},
        {"a record beyond the words", "\2\0\0\0\x08\0\3\0"s, kErrBadFlattened},
        {"nothing", "", kErrBadFlattened},
    };
    for (const auto& c : cases) {
        // The handle is exactly as large as the bytes, so that a count of 3 with two words behind
        // it really points past the end.
        AutoDSHandle<> handle(DSNewHandle(c.bytes.size()));
        std::memcpy(*handle, c.bytes.data(), c.bytes.size());
        TDImpPtr type;
        EXPECT_EQ(c.expected, OldTDHandleToTDR(handle.Get(), &type, 0)) << c.what;
        // This also makes sure that a refused string does not leave the Int32 in the result.
        EXPECT_EQ(!c.expected, type.IsSame(GetInt32TDR())) << c.what;
    }
    TDImpPtr type = Named(GetInt32TDR(), "x");
    type.SetTypedefAttr(MakeTypedefAttr(QualifiedName(ShortText("T.ctl")), 7));
    AutoDSHandle<> handle;
    // With true the typedef is left out, and what remains is the type inside it with its name x.
    EXPECT_EQ(0, TDRToOldTDHandle(MakeClusterTD() << type, handle.Var(), true));
    EXPECT_EQ(0, OldTDHandleToTDR(handle.Get(), &type, 0));
    EXPECT_TRUE(type.IsSame((MakeClusterTD() << Named(GetInt32TDR(), "x")).Canonical()));
}

TEST_F(OldTDTest, SavedValuesChangeBetweenVersions) {
    const TDImpPtr type = MakeClusterTD()
                          << Named(GetBooleanTDR(), "on") << Named(GetStringTDR(), "text") << GetInt32TDR();
    // The type string keeps its words swapped even where they hold text: the name "on" with its
    // length and padding, 2 o n 0, is stored as o 2 0 n.
    AutoDSHandle<> now, then, again;
    ASSERT_EQ(0, TDRToOldTDHandle(type, now.Var(), false));
    // Flat data is big-endian and has no padding: the Boolean 1, the length 2 with "hi", then 7.
    // The older form gives the Boolean two bytes, 0x8000 for true, and so grows from 11 to 12
    // bytes.
    LongText value("\1\0\0\0\2hi\0\0\0\7"s);
    AutoDSHandle<LStrHandle> old, back;
    ASSERT_EQ(0, ConvertOldFlatData(now.Get(), then.Var(), value.Get(), old.Var(), true));
    EXPECT_EQ("\x80\0\0\0\0\2hi\0\0\0\7"s, StrOf(old.Get()));
    // A Boolean of 16 bits, and a string without its length class.
    EXPECT_EQ("\x0E\0\0\0\x1C\0\x50\0\3\0\x08\0\x20\x40o\2\0n\x0A\0\x30\x40t\4xe\0t\4\0\3\0"s,
              std::string(reinterpret_cast<char*>(*then), DSGetHandleSize(then.Get())));
    // The last argument gives the direction: true above converted to the older form, false
    // converts back, and both value and type must survive the trip.
    ASSERT_EQ(0, ConvertOldFlatData(then.Get(), again.Var(), old.Get(), back.Var(), false));
    EXPECT_EQ(value.Str(), StrOf(back.Get()));
    TDImpPtr read;
    EXPECT_EQ(0, OldTDHandleToTDR(again.Get(), &read, 0));
    EXPECT_TRUE(read.IsSame(type.Canonical()));

    // These three bytes end inside the length of the string.
    EXPECT_EQ(kErrBadArg, ConvertOldFlatData(now.Get(), nullptr, LongText("\1\0\0"s).Get(), old.Var(), true));
    EXPECT_EQ(kErrBadArg, ConvertOldFlatData(nullptr, nullptr, value.Get(), old.Var(), true));
}

TEST_F(OldTDTest, IdsAloneAreReadToo) {
    // The kind 0x12 and the record of an Int32 take 6 bytes. The size stops there and does not
    // count what follows.
    const std::string id = "\x12\0\4\0\3\0rest"s;
    EXPECT_EQ(6u, OldOMIdSize(id.data(), id.size(), kNow));
    // The string claims 5 characters where only 3 are left, and a size of 0 reports that.
    EXPECT_EQ(0u, OldOMIdSize("\x0E\0\5abc", 6, kNow));
    const TDOMIdImpPtr read = ConvertOldOMIdToTDOMId(id.data(), id.size(), 0, kNow);
    EXPECT_TRUE(read.IsSame(MakeCanonicalContainerOMId(kRefnumQueue, GetInt32TDR())));
    std::string stored = id;
    EXPECT_EQ(0, StandardizeOldOMId(stored.data(), stored.size(), kOldTDToStandard, kNow));
    EXPECT_EQ("\0\x12\4\0\3\0rest"s, stored);  // whose type stays as it is
    EXPECT_FALSE(ConvertOldOMIdToTDOMId("\x27\0", 2, 0, kNow));
}

// Whatever a record holds, reading it ends, and what comes out is a type like any other.
TEST_F(OldTDTest, FuzzedRecordsAreRefusedOrMakeSense) {
    constexpr uint32_t kVersions[] = {kNow, 0x08002130, 0x08002110, kOldTD7, 0x06102006, 0x05000000, kOldTD4};
    const std::vector<TDImpPtr> types = Kinds();
    uint32_t sound = 0, refused = 0;
    const uint32_t all = Fuzz(10000, [&](FuzzRandom& random) {
        const uint32_t version = kVersions[random() % std::size(kVersions)];
        std::string record = OldRecord(types[random() % types.size()], version);
        for (uint32_t changes = random() % 4 + 1; changes; changes--) {
            // Spares the first word: the outer size stays right, so that the damage gets past the
            // check of the size and reaches the contents.
            const size_t at = 2 + random() % (record.size() - 2);
            // About two of three new bytes are below 12, values that often pass for a size, count
            // or length and so lead deeper into the reader. The others can be anything.
            record[at] = static_cast<char>(random() % 3 ? random() % 12 : random());
        }
        // Gives up spare capacity where possible, so that a read past the end is more likely to be
        // noticed by a memory checker.
        record.shrink_to_fit();
        if (const TDImpPtr read = ReadOld(record, version)) {
            const TDImpPtr saved = LoadType(SavedType(read));  // without contexts and some versions, maybe deep inside
            EXPECT_TRUE(LoadType(SavedType(saved)).IsSame(saved)) << testing::PrintToString(record);
            std::vector<uint8_t> again;
            // The result is ignored, as the type may not fit into a record; the call only has to
            // end.
            WriteOldTDRecord(read, version, 0, &again);
            sound++;
        }
        ConvertOldOMIdToTDOMId(record.data(), record.size(), 0, version);
        const std::string before = record;
        const int32_t direction = random() % 2;
        // A refusal must leave the bytes as they were, although the swapping works in place. After
        // a success the record is turned back, which only has to end.
        if (StandardizeOldTD(record.data(), direction, version, record.size())) {
            EXPECT_EQ(before, record);
            refused++;
        } else {
            StandardizeOldTD(record.data(), !direction, version, record.size());
        }
        AutoDSHandle<> handle(DSNewHandle(4 + record.size()));
        const auto words = static_cast<int32_t>(record.size() / 2);
        // The handle needs its count of words in front. What follows is taken from the copy,
        // because the record itself may have been changed by the swapping.
        std::memcpy(*handle, &words, sizeof words);
        std::memcpy(*handle + sizeof words, before.data(), record.size());
        // The temporary takes the converted type and frees it at the end of the statement. No
        // value is passed, so only the type is converted.
        ConvertOldFlatData(handle.Get(), AutoDSHandle<>().Var(), nullptr, nullptr, random() % 2);
    });
    // Guards the test itself: if nearly all records were refused, or nearly none, it would show
    // little.
    EXPECT_GT(sound, all / 10);
    EXPECT_GT(refused, all / 10);
}

}  // namespace
