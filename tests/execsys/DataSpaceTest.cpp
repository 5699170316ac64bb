/*
 * Checks how a DataSpace lays out, counts, frees, clones, restores and extends the values that a
 * DSTM describes. The fixture holds the type map; a test fills it through Add first and creates
 * the data space afterwards, because the indexes that Add returns are the keys for Value. Strings
 * go in and out through handles that lie in the value memory itself, so "(null)" shows that a
 * value was freed or was not copied. Entries added as second form a part of their own, which a
 * clone can share with its master.
 */
#include "execsys/DataSpace.h"

#include <gtest/gtest.h>

#include "Texts.h"
#include "execsys/EContext.h"
#include "execsys/ExecContext.h"
#include "execsys/ProgramMemory.h"
#include "execsys/SelectiveDeallocation.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Strings.h"
#include "qxrt/Arrays.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDMeasureDataImp.h"
#include "typedesc/DSTM.h"
#include "typedesc/Table.h"
#include "vi/VIKinds.h"

using namespace std::string_literals;

namespace {

class DataSpaceTest : public testing::Test {
protected:
    // Index 0 goes to the header. Tests that use the second part add a void entry there as well,
    // before any value.
    DataSpaceTest() { Add(GetVoidTDR(), 0); }  // the header
    uint32_t Add(const TDImpPtr& type, uint32_t flags, bool second = false) {
        uint32_t index = 0;
        EXPECT_EQ(0, second ? types.AddSecondTD(type, flags, &index) : types.AddTD(type, flags, &index));
        return index;
    }
    static void SetString(const DataSpace& space, uint32_t index, const char* text) {
        CToLHStr(text, reinterpret_cast<LStrHandle*>(space.Value(index)));
    }
    static std::string String(const DataSpace& space, uint32_t index) {
        return StrOf(*reinterpret_cast<LStrHandle*>(space.Value(index)));
    }
    DSTM types;
    // Starts nonzero, so a 0 found later must have been stored by Create or Clone.
    MgErr err = -1;
};

TEST_F(DataSpaceTest, ValuesLieBehindTheHeader) {
    const uint32_t number = Add(GetInt32TDR(), 0), text = Add(GetStringTDR(), 0),
                   none = Add(GetStringTDR(), DSTMEntry::kTakesNoSpace);
    const auto space = DataSpace::Create(&err, nullptr, &types, nullptr);
    ASSERT_EQ(0, err);
    // The first entry after the header has no padding in front of it, so its offset is exactly
    // sizeof(DSHeader).
    EXPECT_EQ(reinterpret_cast<uint8_t*>(space->Header()) + sizeof(DSHeader), space->Value(number));
    EXPECT_EQ(nullptr, space->Value(none));
    EXPECT_EQ(reinterpret_cast<uint8_t*>(space->Header()), space->Header()->viInvariantDataSpacePtr);
    EXPECT_TRUE(IsValidQE(&space->Header()->auxQE) && IsValidQE(&space->Header()->entryQE));
    SetString(*space, text, "text");
    // Deflate releases the string and leaves a null handle behind, but the slot stays usable: the
    // text set afterwards is still owned when the data space is destroyed.
    EXPECT_LT(0, space->Deflate());
    EXPECT_EQ("(null)", String(*space, text));
    SetString(*space, text, "released with the data space");
}

TEST_F(DataSpaceTest, AllThatValuesOwnIsCountedWhereTheMapPutsThem) {
    const OpenTable table;
    const uint32_t waveform = Add(MakeFloat64WaveformTD(), 0), text = Add(GetStringTDR(), 0x4C000),
                   variant = Add(GetVariantTDR(), 0x20000);
    Add(GetInt32TDR(), 0x80000);
    Add(GetInt64TDR(), 0x40000);
    const auto space = DataSpace::Create(&err, nullptr, &types, nullptr);
    ASSERT_EQ(0, err);
    const ProgramMemory before = GetProgramMemory(*space, true);
    EXPECT_EQ(8u, before.structured);
    EXPECT_EQ(4u, before.padding);
    QXDataPtr its{MeasureElementTD(types.Get(waveform).type), space->Value(waveform)};
    constexpr int32_t kDouble = 10, kSamples = 2;
    EXPECT_EQ(0, NumericArrayResize(kDouble, 1, static_cast<UHandle*>(its.Element(kSamples).data), 10000));
    SetString(*space, text, "12345");
    QXLocalValue held(GetStringTDR());
    EXPECT_EQ(0, held.SetString(std::string(1000, 'x')));
    QxVariant*& changed = *reinterpret_cast<QxVariant**>(space->Value(variant));
    // The slot may still be null here, and SetContents needs an object to work on.
    if (!changed) changed = QxVariant::Create();
    EXPECT_EQ(0, changed->SetContents(held.data, held.type));
    const ProgramMemory after = GetProgramMemory(*space, true);
    // 10000 doubles of 8 bytes make 80000. It is a lower bound because the array also stores its
    // size.
    EXPECT_LE(80000u, after.stateful - before.stateful);
    // The string takes 4 bytes for its length and 5 for "12345", 9 together.
    EXPECT_EQ(9u, after.unstructured - before.unstructured);
    EXPECT_LE(1000u, after.invariant - before.invariant);
    // Filling the values changes what they own, not the room they take themselves, so this figure
    // stays at 8.
    EXPECT_EQ(8u, after.structured);
    EXPECT_LE(before.blocks + 2, after.blocks);
}

// Calls on which values are looked at: each one costs as much as there are values.
TEST_F(DataSpaceTest, LargeValuesAreFreedAfterCalls) {
    const uint32_t small = Add(GetStringTDR(), 0), large = Add(GetStringTDR(), 0), kept = Add(GetStringTDR(), 0x40);
    const auto space = DataSpace::Create(&err, nullptr, &types, nullptr);
    const std::string text(300, 'x');
    // The text of 300 characters exceeds the 200 given here and "small" does not. The value with
    // flag 0x40 keeps its text although it is just as long as the one that is freed.
    SelectiveDeallocation frees(space->Header(), 200, {5, 5, 10, 500});
    // Stands for one call of a program: the values are written, then Run may free some. The result
    // tells whether it freed anything.
    const auto call = [&](bool fills) {
        for (const uint32_t index : {small, large, kept})
            SetString(*space, index, index == small ? "small" : fills ? text.c_str() : "");
        return frees.Run(space->Header()) > 0;
    };
    EXPECT_TRUE(call(true));
    EXPECT_EQ("small", String(*space, small));
    EXPECT_EQ("(null)", String(*space, large));
    EXPECT_EQ(text, String(*space, kept));
    for (int32_t i = 2; i <= 6; i++) EXPECT_TRUE(call(true)) << i;
    std::string found;  // when there was nothing at the time that it looked, it looks again five calls later
    for (int32_t i = 7; i <= 10; i++) call(false);
    // Of these 50 calls only 11, 16, 21 and so on up to 56 leave the large value empty, and those
    // are the ones that look. The text written by the 40 others is never seen, so a '-' is
    // expected for each of the 50.
    for (int32_t i = 11; i <= 60; i++) found += call(i % 5 != 1) ? 'f' : '-';
    EXPECT_EQ(std::string(50, '-'), found);
}

TEST_F(DataSpaceTest, RunsInTheContextOfItsVI) {
    StandardVI vi(LinkIdentity::Intern(QualifiedName::Empty(), 7, nullptr));
    const auto space = DataSpace::Create(&err, &vi, &types, nullptr),
               none = DataSpace::Create(&err, nullptr, &types, nullptr);
    EXPECT_EQ(7u, DataSpaceContext(space->Header()));
    EXPECT_EQ(0u, DataSpaceContext(none->Header()));
    EXPECT_EQ(0u, DataSpaceContext(nullptr));
    EXPECT_EQ(0u, CurrentAppContext());
    EContext context;
    // The context is found through the current element: topQE leads to its header, and that to the
    // VI with context 7.
    context.currentElement = &space->Header()->topQE;
    SetCurrentEContext(&context);
    EXPECT_EQ(7u, CurrentAppContext());
    // The thread must not keep a pointer to the local context once the test returns.
    SetCurrentEContext(nullptr);
}

// The first part belongs to each instance, so own starts empty in a clone. With true the second
// part is the master's memory; with false it is new memory, into which the constant (0x2000) is
// copied but the plain value is not.
TEST_F(DataSpaceTest, ClonesShareOrCopyWhatTheMasterHas) {
    const uint32_t own = Add(GetStringTDR(), 0);
    Add(GetVoidTDR(), 0, true);
    const uint32_t constant = Add(GetStringTDR(), 0x2000, true), table = Add(GetStringTDR(), 0, true);
    const auto master = DataSpace::Create(&err, nullptr, &types, nullptr);
    ASSERT_EQ(0, err);
    for (const uint32_t index : {own, constant, table}) SetString(*master, index, "master's");
    const auto shares = DataSpace::Clone(&err, master.get(), true);
    auto copies = DataSpace::Clone(&err, master.get(), false);
    const auto last = DataSpace::Clone(&err, master.get(), true);
    ASSERT_EQ(0, err);
    EXPECT_EQ(master->Value(constant), shares->Value(constant));
    EXPECT_NE(master->Value(constant), copies->Value(constant));
    EXPECT_EQ("master's", String(*copies, constant));
    EXPECT_EQ("(null)", String(*copies, table));
    EXPECT_EQ("(null)", String(*shares, own));
    EXPECT_EQ(master.get(), copies->Master());
    // Instances are linked in the order of their creation: master, shares, copies, last.
    EXPECT_EQ(copies.get(), shares->NextParallel());
    copies.reset();
    // Destroying an instance in the middle must join its neighbours. Backwards the master leads to
    // the last instance, while forwards the chain ends with null.
    EXPECT_EQ(last.get(), shares->NextParallel());
    EXPECT_EQ(last->Header(), master->Header()->prevParallel);
    EXPECT_EQ(nullptr, last->NextParallel());
}

TEST_F(DataSpaceTest, ADamagedTypeGetsNoRoom) {
    Add(MakeAlignedBlockTD(0x30000000, 8), 0);
    // Failure shows in both results: no data space is returned, and err changes from -1 to 2.
    EXPECT_EQ(nullptr, DataSpace::Create(&err, nullptr, &types, nullptr));
    EXPECT_EQ(2, err);
}

TEST_F(DataSpaceTest, DefaultsComeFromTheFileAndGoToClones) {
    Add(GetVoidTDR(), 0, true);
    // A control has the value of its buffer, that of the diagram, and another one.
    const TDImpPtr values =
        (MakeClusterTD() << GetInt32TDR() << GetStringTDR() << GetStringTDR() << GetStringTDR()).Canonical();
    const uint32_t constant = Add(GetInt32TDR(), 0x2000, true), unsaved = Add(GetInt32TDR(), 0x2800, true),
                   control = Add(values, 0x40, true), all = Add(values, 0x210, true);
    const auto master = DataSpace::Create(&err, nullptr, &types, nullptr);
    // The s suffix keeps the zero bytes, at which a plain literal would end. The bytes are a 7 for
    // the constant, "d" for the control, then "d" and "e" for the last entry, each string behind a
    // 4-byte length: 4 + 3 * 5 = 19 bytes.
    const std::string saved = "\0\0\0\7"s + "\0\0\0\1d"s + "\0\0\0\1d"s + "\0\0\0\1e"s;
    MemInputBuf in(saved.data(), saved.size());
    QXDataReader reader(&in, kRunningVersion, 0, GetSwappingEndianizer());
    ASSERT_EQ(0, master->UnflattenDefaults(reader, kRunningVersion));
    // All 19 bytes must be used. If the entry with 0x2800 read something too, those after it would
    // get the wrong bytes.
    EXPECT_EQ(saved.size(), in.Position());
    EXPECT_EQ(7, *reinterpret_cast<int32_t*>(master->Value(constant)));
    EXPECT_EQ(0, *reinterpret_cast<int32_t*>(master->Value(unsaved)));
    // Made after the defaults are read, and without sharing, so the texts below must have been
    // copied from the master.
    const auto clone = DataSpace::Clone(&err, master.get(), false);
    ASSERT_EQ(0, err);
    const auto text = [&](uint32_t item, uint32_t element) {
        return StrOf(*reinterpret_cast<LStrHandle*>(clone->Value(item) + values.EltOffset(element)));
    };
    EXPECT_EQ("(null)", text(control, 1));
    EXPECT_EQ("d", text(control, 2));
    EXPECT_EQ("d", text(all, 2));
    EXPECT_EQ("e", text(all, 3));
}

TEST_F(DataSpaceTest, GrowsWhileItIsUsed) {
    const uint32_t text = Add(GetStringTDR(), 0);
    const auto master = DataSpace::Create(&err, nullptr, &types, nullptr);
    const auto clone = DataSpace::Clone(&err, master.get(), true);
    SetString(*clone, text, "kept");
    uint32_t index = 0;
    for (int i = 0; i < 1000; i++) {
        ASSERT_EQ(0, clone->AddValue(GetUInt64TDR(), 0, &index));
        // New values start as zero. The address is fetched anew each time, since growing may move
        // the memory.
        EXPECT_EQ(0, *clone->Value(index));
    }
    EXPECT_EQ("kept", String(*clone, text));
    EXPECT_EQ(clone.get(), master->NextParallel());
    // The elements and the list of instances hold pointers to the header, so they must still be
    // right after 1000 additions.
    EXPECT_EQ(clone->Header(), clone->Header()->topQE.owner);
    EXPECT_EQ(1, clone->AddValue(TDImpPtr(), 0, &index));
}

TEST_F(DataSpaceTest, WhatOneInstanceAddsTheOthersDoNotHave) {
    Add(GetVoidTDR(), 0, true);
    const uint32_t shared = Add(GetStringTDR(), 0, true);
    const auto master = DataSpace::Create(&err, nullptr, &types, nullptr);
    const auto clone = DataSpace::Clone(&err, master.get(), true);
    SetString(*master, shared, "shared");
    uint32_t own = 0, index = 0;
    // Additions alternate between the clone's own part and the invariant part, so each grows while
    // the other is in use.
    for (int i = 0; i < 1000; i++) {
        ASSERT_EQ(0, clone->AddValue(GetStringTDR(), 0, &own));
        ASSERT_EQ(0, master->AddValue(GetStringTDR(), kDSInvariant, &index));
    }
    SetString(*clone, own, "own");
    SetString(*clone, index, "of both");
    // Written through the clone and read through the master: an invariant value is one piece of
    // memory for both.
    EXPECT_EQ("of both", String(*master, index));
    EXPECT_EQ("shared", String(*clone, shared));
    // The index is known only to the clone. The master must answer null instead of the address of
    // some other value.
    EXPECT_EQ(nullptr, master->Value(own));
}

}  // namespace
