// Damages saved values at random: whatever the bytes say, they are refused, or make values that can be verified,
// copied, saved, and read again.
#include "Fuzz.h"
#include "Values.h"
#include "data/StartWaveforms.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDPath.h"
#include "tdcore/TDString.h"
#include "tdcore/TDUtility.h"
#include "tdcore/TDUtilityCompare.h"

namespace {

// The saved form of a value with two elements in every array and something in every part.
std::string SavedSample(const TDImpPtr& type) {
    // Four bytes, the most significant first, as Load expects a count: count(2) is 00 00 00 02.
    const auto count = [](char n) { return std::string{0, 0, 0, n}; };
    // All bytes are zero but the last, which is 1, so an int16 becomes 00 01. The size is asked
    // without a value, so it has to follow from the type alone.
    if (type.IsNumeric()) return std::string(FlatSize(type, nullptr) - 1, '\0') + '\1';
    // Paths are left out although they count as strings here: they have no plain count and
    // letters, and get their saved form from a real value at the end.
    if (type.IsStringBase() && !type.IsPath()) return count(3) + "abc";
    if (type.IsTimestamp()) return std::string(16, '\1');
    if (type.IsMeasureData()) return SavedSample(MeasureElementTD(type));
    // One element and not two: the sample of a type is the same each time, so a second element
    // would be a duplicate, which a set does not hold. The count of 1 for a map has the same
    // reason.
    if (type.IsSetCollection()) return count(1) + SavedSample(GetEltTDRFromContainer(type));
    std::string saved = type.IsMapCollection() ? count(1) : "";
    // The counts of all dimensions come first, then the elements without anything between them.
    // Each dimension doubles the elements: three dimensions give three counts of 2 and 8 elements.
    if (type.IsArray()) {
        size_t elements = 1;
        for (uint32_t i = 0; i < type.NumDims(); i++, elements *= 2) saved += count(2);
        while (elements--) saved += SavedSample(GetEltTDRFromContainer(type));
        return saved;
    }
    // The parts of a cluster follow each other with no count. A map comes here too, with its count
    // of 1 already written, and adds one key and one value.
    for (uint32_t i = 0; i < type.NumElts(); i++) saved += SavedSample(GetEltTDR(type, i));
    if (type.NumElts()) return saved;
    // Types with no parts, such as paths and variants, are not spelled out by hand: a default
    // value is made and saved. A variant is given the number 3 first, so that there is something
    // inside it.
    Value value(type);
    const double number = 3;
    if (type.IsVariant()) GetFloat64TDR().CopyDataConvert(type, &number, value.Data());
    return Saved(type, value.Data());
}

// The types that all three tests share. They nest arrays, clusters, sets, maps, variants and
// waveforms in each other, so a damaged count or part is met at several depths. A type added here
// must have a sample that SavedSample can build and Load accepts, as the tests demand that before
// anything else.
std::vector<TDImpPtr> Kinds() {
    const TDImpPtr record =
        (MakeClusterTD() << GetInt8TDR() << GetStringTDR() << MakeArrayTD(1, GetBooleanTDR())).Canonical();
    // The bounds are 2 and 3, and the sample of SavedSample has the counts 2 and 2, so it fits.
    // With a smaller bound the undamaged sample would no longer suit the type.
    const TDImpPtr bounded = MakeArrayTDWithDims(2, MakeStringTD(nullptr, 3));
    bounded.SetDimSize(0, 2);
    bounded.SetDimSize(1, 3);
    // Signed, 12 bits with 5 of them before the point, which leaves 7 for the fraction. The
    // overflow flag is added to the flags already there, so the others are kept.
    const TDWFixedPoint number = MakeFixedPointTD();
    number->SetEncoding(true, 12, 5);
    number->SetEncodingFlags(number->EncodingFlags() | TDFixedPointImp::kIncludeOverflow);
    return {record,
            MakeArrayTD(1, record),
            MakeArrayTD(3, GetFloatExtTDR()),
            bounded.Canonical(),
            MakeArrayTD(1, number.Canonical()),
            MakeArrayTD(1, MakePtrTD().Canonical()),
            MakeArrayTD(2, GetPathTDR()),
            MakeSetTD(GetStringTDR()),
            MakeSetTD(record),
            MakeMapTD(GetInt16TDR(), record),
            MakeMapTD(GetVariantTDR(), MakeSetTD(GetUInt8TDR())),
            MakeArrayTD(1, GetVariantTDR()),
            MakeInt16WaveformTD(),
            MakeOldFloat64WaveformTD(),
            MakeDigitalWaveformTD(),
            MakeExpressDynamicTD()};
}

// Holds what the tests need while they run: the array switch, the type manager and the start
// waveforms. Members are made in the order they are declared and destroyed in reverse, so the type
// manager is there before the waveforms and outlasts them.
class TypedValuesFuzzTest : public testing::Test {
protected:
    TypedValuesFuzzTest() { gTDSwitches.arrayDimCheckEnabled = true; }  // as the engine has it: arrays may be bounded
    ~TypedValuesFuzzTest() override { gTDSwitches.arrayDimCheckEnabled = m_before; }

private:
    // Members are initialised before the constructor's body runs, so this still sees the old
    // setting. The destructor puts it back, or tests that run later in the same process would find
    // it changed.
    const bool m_before = gTDSwitches.arrayDimCheckEnabled;
    const StartTypes m_types;
    const StartWaveforms m_waveforms;
};

// Works in two steps. First each kind is saved in each version, as a stock of sound bytes. Then a
// random one of them is damaged and loaded in its own version, and the value that results must
// stand every operation, even where the load gave an error.
TEST_F(TypedValuesFuzzTest, NoValueDoesHarm) {
    constexpr uint32_t kVersions[] = {kRunningVersion, 0x07004034, 0x07004033, 0x06002054, 0x04502003};
    struct Sound {
        TDImpPtr type;
        uint32_t version;
        std::string bytes;
    };
    std::vector<Sound> all;
    for (const TDImpPtr& type : Kinds()) {
        const std::string sample = SavedSample(type);
        Value value(type);
        ASSERT_EQ(0, Load(type, sample, value.Data())) << type.TypeCode();
        for (const uint32_t version : kVersions) {
            MgErr err = kErrNone;
            const std::string saved = Saved(type, value.Data(), 1, version, &err);
            // Where a version cannot save the type, the bytes of the running version are kept
            // under the older number. Reading then meets a layout that does not belong to its
            // version, which must do no harm either.
            all.push_back({type, version, err ? sample : saved});
        }
    }
    uint32_t read = 0;
    const uint32_t values = Fuzz(2000, [&](FuzzRandom& random) {
        const Sound& sound = all[random() % all.size()];
        std::string bytes = sound.bytes;
        // None, one or two bytes are changed, so about a third of the values keep sound bytes. The
        // check for empty bytes also keeps the remainder below from dividing by zero.
        for (uint32_t times = random() % 3; times && !bytes.empty(); times--) {
            char& byte = bytes[random() % bytes.size()];
            // Half of the changes set any byte, the others move it by -2 to 2. Small steps matter
            // for counts: a 2 becomes something from 0 to 4, which is close enough to the truth to
            // get past coarse checks.
            byte = static_cast<char>(random() % 2 ? random() : byte + random() % 5 - 2);
        }
        // One in four is cut to a random length, from nothing to all of it. The 1 that is added
        // makes the full length possible and avoids a remainder by zero when there are no bytes.
        if (random() % 4 == 0) bytes.resize(random() % (bytes.size() + 1));
        const TDImpPtr& type = sound.type;
        Value value(type), copy(type), again(type);
        const MgErr err = Load(type, bytes, value.Data(), 1, sound.version);
        // Checked before the error is looked at: a load that fails halfway must also leave a value
        // that is whole, since it is copied, saved and released like any other.
        EXPECT_EQ(0u, type.VerifyData(value.Data()));
        SCOPED_TRACE(std::to_string(&sound - all.data()));  // which of them
        if (type.CopyData(value.Data(), copy.Data())) return;  // a variant may hold addresses, which are never copied
        // Counts only the values that were loaded without error and could be copied.
        read += !err;
        ASSERT_EQ(0, type.CopyData(copy.Data(), again.Data()));  // of no path the first copy is an empty one
        ASSERT_EQ(0, CompareDataTDR(type, copy.Data(), again.Data(), 1, 0));
        // Saved in the running version, whatever version the bytes came from. The size told
        // beforehand must be the size written, and a second round through Load must give the same
        // bytes.
        const std::string saved = Saved(type, value.Data());
        ASSERT_EQ(saved.size(), FlatSize(type, value.Data())) << type.TypeCode();
        ASSERT_EQ(0, Load(type, saved, again.Data())) << type.TypeCode();
        ASSERT_EQ(saved, Saved(type, again.Data()));
        // Without a place for the value the bytes are only passed over. This takes its own way
        // through damaged counts, so it runs as well; its error does not matter here.
        Load(type, bytes, nullptr, 1, sound.version);
    });
    // Guards the test itself: if more were refused, the checks after the load would hardly ever
    // run.
    EXPECT_GT(read, values / 4);
}

// Long arrays, too, whose counts are checked against the bytes that follow: extended numbers have 10 or 16 of them.
TEST_F(TypedValuesFuzzTest, EveryOrderReadsWhatItWrote) {
    std::vector<TDImpPtr> kinds = Kinds();
    for (const TDImpPtr& type : {GetFloatExtTDR(), GetComplexExtTDR(), GetTimestampTDR(), GetBooleanTDR()})
        kinds.push_back(type);
    for (const TDImpPtr& kind : kinds) {
        SCOPED_TRACE(kind.TypeCode());
        // An array cannot be the element of an array, so it is put in a cluster. The cluster adds
        // no bytes of its own, so SavedSample(kind) is still the saved form of one element.
        const TDImpPtr type =
            MakeArrayTD(1, kind.IsArray() ? (MakeClusterTD() << kind.StrippedCopy()).Canonical() : kind);
        // The count 100, which is 0x64. The length 4 has to be given, as the text would otherwise
        // end at its first zero byte.
        std::string sample("\0\0\0\x64", 4);
        for (int i = 0; i < 100; i++) sample += SavedSample(kind);
        Value values(type);
        ASSERT_EQ(0, Load(type, sample, values.Data()));
        for (const Endianizer* order : {GetNonSwappingEndianizer(), GetNativeEndianizer()}) {
            HandleOutputBuf out(64);
            QXDataWriter writer(&out, kRunningVersion, order);
            writer.WriteData(type, values.Data(), 1);
            EXPECT_EQ(0, writer.Status());
            // The size is worked out with the same writer, so that it goes by the same version and
            // byte order as the bytes just written.
            EXPECT_EQ(out.Count(), type.FlatDataSize(writer, values.Data()));
            // Declared before the input buffer and the reader, so the bytes are released after
            // both are gone.
            const AutoDSHandle<> bytes(out.ReleaseHandle(true));
            MemInputBuf in(*bytes, static_cast<size_t>(DSGetHandleSize(bytes.Get())));
            QXDataReader reader(&in, kRunningVersion, 0, order);
            Value read(type);
            reader.ReadData(type, read.Data(), 1);
            ASSERT_EQ(0, reader.Status());
            EXPECT_EQ(0u, reader.BytesLeft());
            // Compared in saved form, because two equal values hold different handles in memory.
            EXPECT_EQ(Saved(type, values.Data()), Saved(type, read.Data()));
        }
    }
}

// What the comparison of two types calls convertible is converted, into a sound value.
TEST_F(TypedValuesFuzzTest, TypesThatMatchConvert) {
    // Each pair is tried in both directions, and each type with itself.
    std::vector<TDImpPtr> kinds = Kinds();
    for (const TDImpPtr& type :
         {GetBooleanTDR(), GetInt8TDR(), GetUInt64TDR(), GetFloatExtTDR(), GetComplex64TDR(), GetStringTDR(),
          GetPictTDR(), GetTagTDR(), GetPathTDR(), GetVariantTDR(), GetTimestampTDR(), GetVoidTDR(), GetInt16ArrayTDR(),
          MakePtrTD().Canonical(), MakeDigitalTableTD(), MakeFloat64WaveformTD(), GetFixedPointTDR(),
          MakeArrayTD(1, MakeFloat64WaveformTD())})
        kinds.push_back(type);
    constexpr uint32_t kTellLosses = 0x2000, kCannotConvert = 0x7FC0;
    for (const TDImpPtr& from : kinds)
        for (const TDImpPtr& to : kinds) {
            // The comparison answers with bits. If one of kCannotConvert is set, no conversion is
            // promised and the pair is passed over; for the others the conversion below must
            // succeed.
            if (to.CmpTD(from, kTellLosses) & kCannotConvert) continue;
            if (from.IsArray() && to.IsMeasureData()) continue;  // refused: an array knows no start and no interval
            SCOPED_TRACE(std::to_string(from.TypeCode()) + " to " + std::to_string(to.TypeCode()));
            Value source(from), result(to), again(to);
            ASSERT_EQ(0, Load(from, SavedSample(from), source.Data()));
            ASSERT_EQ(0, from.CopyDataConvert(to, source.Data(), result.Data()));
            const std::string saved = Saved(to, result.Data());
            // Between equal types nothing may be lost, so the bytes must be the same. For other
            // pairs it is only asked that the result can be saved and read again unchanged.
            if (from.IsSame(to)) {
                EXPECT_EQ(Saved(from, source.Data()), saved);
            }
            EXPECT_EQ(0, Load(to, saved, again.Data()));
            EXPECT_EQ(saved, Saved(to, again.Data()));
        }
}

}  // namespace
