/*
 * Builds refnum types that carry an element type and checks what survives a round trip: a type is
 * saved to a record, loaded again and compared with the canonical form of the one it came from.
 * External data values exist only as a patched record here, so those tests start from bytes
 * instead of a factory call. The later tests look at changes made in place to data logs, at how
 * references to object classes compare, and at reading such references out of a variant.
 */
#include "tdcore/TDContainerRefnum.h"

#include <string>

#include "DebugCapture.h"
#include "Texts.h"
#include "Values.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDQXObjOMId.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/Table.h"

using namespace std::string_literals;

namespace {

class TDContainerRefnumTest : public testing::Test {
protected:
    // A data value reference; the last byte of its record tells whether it is external.
    static TDImpPtr DataValue(bool external) {
        std::string record = SavedType(MakeContainerRefnumTDW(kRefnumDataValue, GetInt32TDR()));
        const size_t flag = record.size() - 5;  // the list's end follows
        // Four bytes close the list, so the flag is the fifth byte from the end. Checking that it
        // is zero before patching shows a changed record layout here, not as an odd failure in a
        // later comparison.
        EXPECT_EQ('\0', record[flag]);
        record[flag] = external;
        return LoadType(record);
    }
    // gtest builds a new fixture for each test, so this member is set up before and torn down
    // after every test body.
    StartTypes m_types;
};

TEST_F(TDContainerRefnumTest, EveryKindHoldsItsElement) {
    // Notes which Visit method was called. VisitTD is the fallback, so a kind that does not reach
    // its own method gives "other" and fails the comparison.
    struct Asked final : TDVisitor {
        std::string name;
        void VisitTD(const TDRead<TDImp>&) override { name = "other"; }
#define ANSWER(kind) \
    void Visit##kind(const TDRead<TD##kind##Imp>&) override { name = #kind; }
        ANSWER(DataLogRefnum) ANSWER(NotifierRefnum) ANSWER(QueueRefnum) ANSWER(UserEventRefnum) ANSWER(DataValueRefnum)
        ANSWER(FIFORefnum) ANSWER(QXObjRefnum)
#undef ANSWER
    };
    // One row for each kind: its number, the predicate that must accept it, whether it counts as a
    // sync refnum, and what a visitor and a dump must call it. A null text fixes no wording for
    // the dump.
    const struct {
        uint16_t kind;
        bool (TDImpPtr::*predicate)() const;
        bool sync;
        const char *visited, *text;
    } kinds[] = {
        {1, &TDImpPtr::IsDataLogRefnum, false, "DataLogRefnum", "\ttype = datalog refnum"},
        {8, &TDImpPtr::IsQXObjRefnum, false, "QXObjRefnum", "\ttype = QX object refnum"},
        {17, &TDImpPtr::IsNotifierRefnum, true, "NotifierRefnum", "\ttype = notifier refnum"},
        {18, &TDImpPtr::IsQueueRefnum, true, "QueueRefnum", "\ttype = queue refnum"},
        {25, &TDImpPtr::IsUserEventRefnum, true, "UserEventRefnum", "\ttype = user event refnum"},
        {32, &TDImpPtr::IsDataValueRefnum, true, "DataValueRefnum", "\ttype = Data Value refnum"},
        {33, &TDImpPtr::IsFIFORefnum, true, "FIFORefnum", nullptr},
    };
    for (const auto& c : kinds) {
        const TDImpPtr type = NewRefnumTDOfKind(c.kind);
        EXPECT_TRUE(type.IsContainerRefnum() && (type.*c.predicate)()) << c.kind;
        EXPECT_EQ(c.sync, type.IsSyncRefnum());
        EXPECT_EQ(0, SetRefnumEltTD(type, GetInt32TDR()));
        // The element is set before saving, so the record has to carry it. The type made above is
        // not canonical yet, which is why the comparison takes its Canonical() form.
        const TDImpPtr read = LoadType(SavedType(type));
        EXPECT_TRUE(read.IsSame(type.Canonical())) << c.kind;
        EXPECT_TRUE(RefnumEltTD(read).IsSame(GetInt32TDR()));
        Asked visitor;
        EXPECT_TRUE(type.Accept(visitor) && read.Accept(visitor));
        EXPECT_EQ(c.visited, visitor.name);
        DebugCapture capture;
        type->Dump("");
        // With a text, the first message must equal it. With null, both sides are false only if
        // the message differs from the bare prefix, so the kind must print something after it.
        EXPECT_EQ(c.text != nullptr, capture.Messages()[0].text == (c.text ? c.text : "\ttype = ")) << c.kind;
    }
}

TEST_F(TDContainerRefnumTest, ExternalDataValuesAreTypesOfTheirOwn) {
    const TDImpPtr own = DataValue(false), external = DataValue(true);
    ASSERT_TRUE(own && external);
    EXPECT_TRUE(external.IsExternalDataValueRefnum());
    EXPECT_FALSE(own.IsExternalDataValueRefnum() || TDImpPtr().IsExternalDataValueRefnum());
    EXPECT_FALSE(own.IsSame(external));
    // The flag takes part in hashing, comparing and ordering alike: the external type hashes one
    // higher, differs by 0x100 and sorts after the plain one. If one of them ignored the flag, the
    // two could be merged into a single canonical type.
    EXPECT_EQ(own->Hash() + 1, external->Hash());
    EXPECT_EQ(0x100u, own.CmpTD(external));
    EXPECT_EQ(0u, external.CmpTD(DataValue(true)));
    EXPECT_EQ(1, external.Compare(own));
    EXPECT_TRUE(external.StrippedCopy().Canonical().IsSame(external));
    EXPECT_EQ(0x4100u, own.CmpTD(MakeContainerRefnumTDW(kRefnumQueue, GetInt32TDR())));

    // Version 0x11002195 writes the flag and 0x11002194 does not, hence the one byte of
    // difference. Read back from the older record, an external reference becomes a plain one; at
    // 0x08208002 even a plain one comes back as a queue refnum.
    const std::string newer = SavedType(external, 0x11002195), older = SavedType(external, 0x11002194);
    EXPECT_EQ(newer.size(), older.size() + 1);
    EXPECT_TRUE(LoadType(newer, 0x11002195).IsSame(external));
    EXPECT_TRUE(LoadType(older, 0x11002194).IsSame(own));
    EXPECT_TRUE(LoadType(SavedType(own, 0x08208002), 0x08208002).IsQueueRefnum());
    DebugCapture capture;
    external->Dump("");
    EXPECT_EQ("\ttype = External Data Value refnum", capture.Messages()[0].text);
}

TEST_F(TDContainerRefnumTest, RecordsOfDataLogsChangeTheirBooleans) {
    const TDImpPtr log = MakeDataLogRefnumTDW((MakeClusterTD() << GetBooleanTDR()).StrippedCopy());
    // Taken before the conversion because that changes the type in place: the result is the same
    // object, its element becomes a 16-bit boolean, and the hash has to follow.
    const uint32_t before = log->Hash();
    TDImpPtr result = log;
    EXPECT_TRUE(log->ConvertBooleanKind(&result, true));
    EXPECT_TRUE(result.IsSame(log));
    EXPECT_TRUE(GetEltTDR(RefnumEltTD(log), 0).IsBooleanU16());
    EXPECT_NE(before, log->Hash());
    // Nothing is left to convert the second time, so the answer is false.
    EXPECT_FALSE(log->ConvertBooleanKind(&result, true));
    EXPECT_TRUE(log.DataLogRefnumQuery());
    // A data log without an element has nothing to convert and does not pass the query; neither
    // call may trip over the missing element.
    const TDImpPtr empty = NewRefnumTDOfKind(kRefnumDataLog);
    EXPECT_FALSE(empty->ConvertBooleanKind(&result, true) || empty.DataLogRefnumQuery());
    // The copy of a canonical type must lead back to that same canonical type. Any other kind of
    // type, such as a number, gives null.
    EXPECT_TRUE(WritableDataLogRefnumCopy(log.Canonical()).Canonical().IsSame(log.Canonical()));
    EXPECT_FALSE(WritableDataLogRefnumCopy(GetInt32TDR()));
}

TEST_F(TDContainerRefnumTest, ObjectsCompareByClass) {
    const OpenTable classes;
    // Both refer to class 6, but only strict also carries an element type and a name. The name is
    // kept with its length in front, as the next check shows.
    const TDImpPtr plain = MakeQXObjRefnumTDW(6), strict = MakeQXObjRefnumTDWithType(6, GetInt32TDR(), "gauge");
    EXPECT_STREQ("\5gauge", reinterpret_cast<const char*>(strict.GetName()));
    // A void element counts as no element at all.
    EXPECT_FALSE(RefnumEltTD(MakeQXObjRefnumTDWithType(6, GetVoidTDR(), "")));
    EXPECT_EQ(6, strict.OMIdKind());
    EXPECT_EQ(3, MakeQXObjRefnumTD().OMIdKind());
    EXPECT_EQ(0, TDImpPtr().OMIdKind());
    EXPECT_TRUE(strict.QXObjRefnumQuery6() && plain.QXObjRefnumQuery5() && MakeQXObjRefnumTDW(1).QXObjRefnumQuery1());
    EXPECT_FALSE(plain.QXObjRefnumQuery6() || plain.QXObjRefnumQuery1() || plain.QXObjRefnumOMIdQuery());

    // The order of a pair matters: strict against plain gives 0x40, plain against strict 0x10. The
    // options change the answer for the same pair: 0x800000 turns that 0x10 into 0, 0x800 turns it
    // into 0x2, and 0x40000000 clears the 0x40.
    const struct { TDImpPtr a, b; uint32_t options, expected; } cases[] = {
        {strict, plain, 0, 0x40},      {plain, strict, 0, 0x10}, {plain, strict, 0x800000, 0},
        {plain, strict, 0x800, 0x2},   {strict, strict.StrippedCopy(), 0, 0},
        {strict, plain, 0x40000000, 0}, {plain, MakeQXObjRefnumTD(), 0, 0x40},
    };
    // The pointer difference is the index of the row, printed when a case fails.
    for (const auto& c : cases) EXPECT_EQ(c.expected, c.a.CmpTD(c.b, c.options)) << &c - cases;
}

// A program keeps references to all kinds of controls in variants, and reads them as references to controls.
TEST_F(TDContainerRefnumTest, VariantsGiveReferencesOfMoreGeneralClasses) {
    const OpenTable classes;
    const TDImpPtr controls = MakeQXObjRefnumTDW(kControlRefClass).Canonical(),
                   digitals = MakeQXObjRefnumTDW(kDigitalRefClass).Canonical(),
                   strict = MakeQXObjRefnumTDWithType(kControlRefClass, GetInt32TDR(), "").Canonical();
    // A reference can be read as one to a more general class, also inside an array, and a general
    // one as a more specific one. Unrelated classes do not fit, nor does a plain reference where
    // the target carries an element type.
    const struct {
        TDImpPtr from, to;
        bool fits;
    } cases[] = {{digitals, controls, true},
                 {digitals, MakeQXObjRefnumTD(), true},
                 {MakeArrayTD(1, digitals), MakeArrayTD(1, controls), true},
                 {controls, digitals, true},
                 {MakeQXObjRefnumTDW(kStringRefClass).Canonical(), digitals, false},
                 {digitals, strict, false}};
    for (const auto& c : cases) {
        Value value(c.from), read(c.to);
        // Marks the refnum so that the copy can be recognized. Arrays are left empty, because
        // their data start with a handle that must not be overwritten.
        if (c.from.IsRefnum()) static_cast<uint8_t*>(value.Data())[0] = 5;
        QxVariant variant;
        ASSERT_EQ(0, variant.SetContents(value.Data(), c.from));
        // A mismatch gives error 91, and the check below shows that the output then stays zero.
        EXPECT_EQ(c.fits ? 0 : 91, variant.GetContents(read.Data(), c.to)) << &c - cases;
        EXPECT_EQ(c.fits && c.from.IsRefnum() ? 5u : 0, read.As<uint32_t>());
    }
}

}  // namespace
