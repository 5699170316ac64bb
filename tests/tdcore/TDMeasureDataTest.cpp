/*
 * Loads, saves, converts and compares the measurement types: waveforms, time stamps, digital data
 * and dynamic data. The nothrow operator new is replaced by one that can refuse a chosen
 * allocation, and one test uses it to stop the building of a type at each possible point. The
 * fixture fills waveforms by composing their saved bytes and loading them, so tests that call
 * SetSamples lean on the loading code as well. Values that hold handles are mostly compared by
 * their saved bytes, as equal contents lie at different addresses.
 */
#include "tdcore/TDMeasureData.h"

#include <new>
#include <utility>

#include "Texts.h"
#include "Values.h"
#include "data/StartWaveforms.h"
#include "qxrt/Time.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCollection.h"
#include "typedesc/TypeText.h"

using namespace std::string_literals;

// Types are allocated by this operator. The number counts down to an allocation that fails; 0: none does.
static thread_local int gUntilFailure;
// The counter is tested before it is lowered, so 0 stays 0 and nothing fails. With 2, the first
// call lowers it to 1 and allocates, the second reaches 0 and returns null, and later calls
// allocate again: one setting fails one allocation. The function is noexcept, so without the
// handler around its body a bad_alloc from the ordinary operator would end the program.
void* operator new(size_t size, const std::nothrow_t&) noexcept try {
    return gUntilFailure && !--gUntilFailure ? nullptr : ::operator new(size);
} catch (const std::bad_alloc&) {
    return nullptr;
}

namespace {

class TDMeasureDataTest : public testing::Test {
protected:
    // A waveform with these samples, from its saved form.
    static void SetSamples(Value& waveform, const std::vector<double>& samples) {
        // The first 16 bytes are the start, whole seconds before the fraction, high byte first:
        // byte 7 is the lowest of the seconds and byte 8 the highest of the fraction. The other 8
        // bytes are the interval, which stays 0.
        std::string saved(24, '\0');
        saved[7] = 1;     // one second and a half
        saved[8] = '\x80';
        // The count takes four bytes but just the last one is filled in, so a caller may pass at
        // most 255 samples.
        saved += std::string{0, 0, 0, static_cast<char>(samples.size())};
        for (const double sample : samples) saved += Saved(GetFloat64TDR(), &sample);
        // The s suffix keeps the zero bytes; as a plain literal this text would end at its first
        // one.
        saved += "\0\0\0\0\0\0\0\0\0"s + Saved(GetVariantTDR(), &m_noVariant);
        // ASSERT_EQ returns from this helper alone. The test that called it is marked as failed
        // but runs on.
        ASSERT_EQ(0, Load(waveform.Type(), saved, waveform.Data()));
    }

    // Members are built in this order and destroyed in reverse, so m_types is there for the whole
    // life of m_waveforms.
    StartTypes m_types;
    StartWaveforms m_waveforms;
    // A variant's data is a pointer, so the address of this null pointer serves as the data of an
    // empty variant. It is static because SetSamples is.
    static inline void* const m_noVariant = nullptr;
};

TEST_F(TDMeasureDataTest, EveryFlavorIsSavedAndFoundAgain) {
    // The loop runs past both ends, so that the refusal of -1, 0 and 21 is tested too; 4 is a gap
    // within the range.
    for (int16_t flavor = -1; flavor <= 21; flavor++) {
        const TDImpPtr type = MakeMeasureDataTD(flavor).Canonical();
        if (flavor < 1 || flavor == 4 || flavor > 20) {
            EXPECT_FALSE(type);
            continue;
        }
        for (const uint32_t version : {kRunningVersion, 0x08006127u, 0x07004033u}) {
            PersistTDData persist(version);
            UHandle flat = nullptr;
            TDImpPtr back;
            ASSERT_EQ(0, FlattenOneType(persist, type, &flat)) << flavor;
            ASSERT_EQ(0, UnFlattenOneType(persist, flat, &back))
                << flavor << " " << version << " " << type.IsWaveform();
            DSDisposeHandle(flat);
            // The flavor is compared, not the identity of the type, so this does not claim that an
            // old version gives back the very same type.
            EXPECT_EQ(flavor, MeasureDataKind(back));
        }
    }
}

TEST_F(TDMeasureDataTest, WithoutMemoryATypeIsWholeOrNull) {
    for (int16_t flavor = 1; flavor <= 20; flavor++) {
        // The size is taken while the counter is 0, so this type is built with no forced failure.
        const uint32_t size = MakeMeasureDataTD(flavor).DataSize();
        bool hasFailed = true;
        // Each round lets the failure come one allocation later, until a build ends before
        // reaching it. If a type takes three nothrow allocations, rounds 1 to 3 fail and round 4
        // leaves 1 in the counter, which ends the loop.
        for (int at = 1; hasFailed; at++) {
            gUntilFailure = at;
            const TDImpPtr type = MakeMeasureDataTD(flavor);
            // A counter of 0 means that the failure happened. It must be cleared before the
            // expectations, or a leftover count could hit an allocation made outside the build.
            hasFailed = !std::exchange(gUntilFailure, 0);
            EXPECT_EQ(type ? size : 0, type.DataSize()) << flavor << " without allocation " << at;
            // Without its first allocation there can be no type. After a later failure either a
            // null or a complete type is accepted, but not one of another size.
            EXPECT_TRUE(at > 1 || !type);
        }
    }
}

TEST_F(TDMeasureDataTest, WaveformsLieAsTheirClusterSays) {
    Value waveform(MakeFloat64WaveformTD()), copy(waveform.Type());
    EXPECT_EQ(56u, waveform.Type().DataSize());
    double interval;
    // The interval follows the 16 bytes of the start time. A new waveform has an interval of 1,
    // not 0.
    std::memcpy(&interval, static_cast<uint8_t*>(waveform.Data()) + 16, 8);
    EXPECT_EQ(1, interval);

    SetSamples(waveform, {3, 5, 7});
    // In memory the fraction comes before the seconds, so this initializer means 1.5 seconds; the
    // seconds alone are compared.
    EXPECT_EQ((ATime128{uint64_t{1} << 63, 1}).seconds, waveform.As<ATime128>().seconds);
    ASSERT_EQ(0, waveform.Type().CopyData(waveform.Data(), copy.Data()));
    EXPECT_EQ(Saved(waveform.Type(), waveform.Data()), Saved(copy.Type(), copy.Data()));

    int32_t last = 0;
    EXPECT_EQ(0, waveform.Type().CopyDataConvert(GetInt32TDR(), waveform.Data(), &last));
    // A waveform becomes a number through its last sample: 3, 5, 7 gives 7.
    EXPECT_EQ(7, last);
    Value samples(GetFloat64ArrayTDR()), integers(MakeInt16WaveformTD());
    EXPECT_EQ(0, waveform.Type().CopyDataConvert(samples.Type(), waveform.Data(), samples.Data()));
    // Four bytes of count and three doubles make 28; start and interval are not carried over to a
    // plain array.
    EXPECT_EQ(4 + 8 * 3u, Saved(samples.Type(), samples.Data()).size());
    EXPECT_EQ(0, waveform.Type().CopyDataConvert(integers.Type(), waveform.Data(), integers.Data()));
    // The samples begin after 16 bytes of start and 8 of interval. The ten bytes are the count, 4,
    // and three int16 values of 2 each.
    EXPECT_EQ("\0\0\0\3\0\3\0\5\0\7"s, Saved(integers.Type(), integers.Data()).substr(24, 10));

    EXPECT_EQ(0, waveform.Type().ResetToDefaultData(waveform.Data()));
    EXPECT_EQ(Saved(waveform.Type(), Value(waveform.Type()).Data()), Saved(waveform.Type(), waveform.Data()));
}

TEST_F(TDMeasureDataTest, OldDataHoldTheStartAsANumber) {
    constexpr uint32_t kOld = 0x06002054;
    const double start = -0.5, interval = 2;
    // Here the start is a float64 of 8 bytes instead of 16. The sixteen 0x55 bytes must be passed
    // over exactly, or the second waveform, which follows directly, would be read from the wrong
    // place.
    std::string saved = Saved(GetFloat64TDR(), &start) + Saved(GetFloat64TDR(), &interval) + "\0\0\0\1\0\7"s +
                        "\0\0\0\0\0\0\0\0\0"s + std::string(16, '\x55') + Saved(GetVariantTDR(), &m_noVariant, 1, kOld);
    saved += saved;
    const TDImpPtr type = MakeInt16WaveformTD();
    Value pair(MakeArrayTD(1, type));
    ASSERT_EQ(0, Load(pair.Type(), "\0\0\0\2"s + saved, pair.Data(), 1, kOld));
    const auto* waves = ArrayElts(pair.Type(), pair.As<UHandle>());
    // Waveforms lie 56 bytes apart in the array, which is their size in memory and not their saved
    // length.
    for (const uint8_t* wave : {waves, waves + 56}) {
        ATime128 time;
        std::memcpy(&time, wave, sizeof time);
        // The fraction counts upwards from the whole second, so -0.5 is held as -1 second plus one
        // half.
        EXPECT_EQ(-1, time.seconds);
        EXPECT_EQ(uint64_t{1} << 63, time.fraction);
    }
    MgErr err = 0;
    MemInputBuf in(saved.data(), saved.size());
    QXDataReader reader(&in, kOld, 0, GetSwappingEndianizer());
    // With no destination the reader must still step over both values and report their full
    // length, since whatever follows in the stream is found by it.
    EXPECT_EQ(saved.size(), type.ReadData(reader, nullptr, 2, &err)) << "values that nobody wants are as long";
    Saved(type, waves, 1, kOld, &err);
    // This old form can be read but not written: saving to it reports an error.
    EXPECT_EQ(116, err);
    Value broken(pair.Type());
    // Forty bytes are the count and 36 bytes of the first waveform, so the data end in the middle
    // of a value.
    EXPECT_NE(0, Load(pair.Type(), ("\0\0\0\2"s + saved).substr(0, 40), broken.Data(), 1, kOld));
}

TEST_F(TDMeasureDataTest, TimeStampsAreOneNumber) {
    const ATime128 time{uint64_t{1} << 63, 1};
    EXPECT_EQ("\0\0\0\0\0\0\0\1\x80\0\0\0\0\0\0\0"s, Saved(GetTimestampTDR(), &time));
    // The entries start as 7, so one that loading leaves alone would show up below.
    ATime128 read[2] = {{7, 7}, {7, 7}};
    EXPECT_EQ(0, Load(GetTimestampTDR(), Saved(GetTimestampTDR(), &time), read, 2, 0x07004034));
    EXPECT_EQ(1, read[0].seconds);
    EXPECT_EQ(0, read[1].seconds);

    const ATime128 times[] = {time, {0, 5}};  // a program of today that asks for the form of version 4
    // The second value comes out right just when reading the first takes as many bytes as saving
    // it wrote.
    EXPECT_EQ(0, Load(GetTimestampTDR(), Saved(GetTimestampTDR(), times, 2, 0x04008000), read, 2, 0x04008000));
    EXPECT_EQ(5, read[1].seconds);
}

TEST_F(TDMeasureDataTest, SetsOfTimeStampsFollowTheClock) {
    // Listed in the order the set must have: seconds decide, then the fraction as an unsigned
    // number. Comparing the fields as they lie in memory would put {1, 7} first, and a signed
    // fraction would put 2^63 before 1.
    const ATime128 times[] = {{9, -2}, {1, 7}, {uint64_t{1} << 63, 7}};
    Value set(MakeSetTD(GetTimestampTDR()));
    auto*& value = *static_cast<GSet**>(set.Data());
    value = NewGSet(0, GetTimestampTDR(), 0);
    // The items go in out of order and one goes in twice. The second insertion succeeds too but
    // adds nothing, so the set counts 3.
    for (const int i : {1, 0, 2, 1}) {
        ATime128 time = times[i];
        EXPECT_EQ(0, value->Insert(&time, kGCopy, nullptr));
    }
    std::string sorted("\0\0\0\3", 4);
    for (const ATime128& time : times) sorted += Saved(GetTimestampTDR(), &time);
    EXPECT_EQ(sorted, Saved(set.Type(), set.Data()));
}

TEST_F(TDMeasureDataTest, DynamicDataHoldSignals) {
    const TDImpPtr dynamic = MakeExpressDynamicTD();
    Value value(dynamic), waveform(MakeFloat64WaveformTD()), back(waveform.Type());
    const double number = 3.5;
    ASSERT_EQ(0, GetFloat64TDR().CopyDataConvert(dynamic, &number, value.Data()));
    int32_t integer = 0;
    ASSERT_EQ(0, dynamic.CopyDataConvert(GetInt32TDR(), value.Data(), &integer));
    EXPECT_EQ(4, integer);
    uint16_t item = 0;
    ASSERT_EQ(0, dynamic.CopyDataConvert(TypeFromText("enum u16 { \"low\", \"high\" }"), value.Data(), &item));
    EXPECT_EQ(1, item) << "the last one that there is";
    SetSamples(waveform, {0.2, 0.7});
    ASSERT_EQ(0, waveform.Type().CopyDataConvert(dynamic, waveform.Data(), value.Data()));
    uint8_t high = 0;
    ASSERT_EQ(0, dynamic.CopyDataConvert(GetBooleanTDR(), value.Data(), &high));
    // Cutting 0.7 down to a whole number first would give 0, hence false.
    EXPECT_EQ(1, high);
    ASSERT_EQ(0, dynamic.CopyDataConvert(back.Type(), value.Data(), back.Data()));
    EXPECT_EQ(Saved(waveform.Type(), waveform.Data()), Saved(back.Type(), back.Data()));
}

TEST_F(TDMeasureDataTest, DynamicDataTakeWaveformsOfAnyLayout) {
    const TDImpPtr dynamic = MakeExpressDynamicTD().Canonical();
    for (const TDImpPtr& waveform : {MakeFloat64WaveformTD(), MakeOldFloat64WaveformTD()}) {
        const TDImpPtr array = MakeArrayTD(1, waveform);
        Value one(MakeFloat64WaveformTD()), signals(dynamic), waveforms(array), back(dynamic), held(array);
        SetSamples(one, {1, 2, 3});
        ASSERT_EQ(0, one.Type().CopyDataConvert(dynamic, one.Data(), signals.Data()));
        ASSERT_EQ(0, dynamic.CopyDataConvert(array, signals.Data(), waveforms.Data()));
        ASSERT_EQ(0, array.CopyDataConvert(dynamic, waveforms.Data(), back.Data()));
        EXPECT_EQ(Saved(dynamic, signals.Data()), Saved(dynamic, back.Data()));
        // Each request names another type than the one stored, so the variant has to convert,
        // first to dynamic data and then to the array.
        QxVariant variant;
        ASSERT_EQ(0, variant.SetContents(waveforms.Data(), array));
        EXPECT_EQ(0, QxVariantGetContents(&variant, back.Data(), &dynamic));
        EXPECT_EQ(Saved(dynamic, signals.Data()), Saved(dynamic, back.Data()));
        ASSERT_EQ(0, variant.SetContents(signals.Data(), dynamic));
        EXPECT_EQ(0, QxVariantGetContents(&variant, held.Data(), &array));
        EXPECT_EQ(Saved(array, waveforms.Data()), Saved(array, held.Data()));
    }
}

TEST_F(TDMeasureDataTest, ANumberInDynamicDataHasNoOldError) {
    Value dynamic(MakeExpressDynamicTD());
    const double number = 2;
    ASSERT_EQ(0, GetFloat64TDR().CopyDataConvert(dynamic.Type(), &number, dynamic.Data()));
    auto& signal = *reinterpret_cast<WaveformRec*>(*dynamic.As<UHandle>() + 8);
    signal.status = 1;
    signal.code = 7;
    ASSERT_EQ(0, GetFloat64TDR().CopyDataConvert(dynamic.Type(), &number, dynamic.Data()));
    // The handle is followed again because the second conversion may have moved the data. The
    // record must be written anew, not just given a new sample.
    const auto& fresh = *reinterpret_cast<WaveformRec*>(*dynamic.As<UHandle>() + 8);
    EXPECT_EQ(0, fresh.status);
    EXPECT_EQ(0, fresh.code);
    EXPECT_EQ(1, fresh.dt);
}

TEST_F(TDMeasureDataTest, TypesCompareByWhatConverts) {
    const TDImpPtr wave = MakeFloat64WaveformTD(), table = MakeDigitalTableTD(), digital = MakeDigitalWaveformTD(),
                   dynamic = MakeExpressDynamicTD();
    // The direction counts: from's values go to the type in to. With option 0x2000, dynamic data
    // to int16 gives 0x80010, while int16 to dynamic data gives plain 0x10; the added bit 0x80000
    // tells of a loss.
    const struct {
        TDImpPtr to, from;
        uint32_t options, result;
    } cases[] = {
        {digital, table, 0, 0x10},
        {digital, table, 0x10000, 0x100},
        {table, digital, 0, 0x10},
        {table, digital, 0x2000, 0x80010},
        {wave, GetInt32TDR(), 0x2000, 0x100},
        {GetVariantTDR(), wave, 0x2000, 0x10},
        {dynamic, GetInt16TDR(), 0x2000, 0x10},
        {GetInt16TDR(), dynamic, 0x2000, 0x80010},
        {GetFixedPointTDR(), wave, 0, 0x100},
        {GetTimestampTDR(), GetFloat64TDR(), 0, 0x100},
        {MakeArrayTD(1, wave), dynamic, 0x2000, 1},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.result, c.to.CmpTD(c.from, c.options))
            << c.to.TypeCode() << " " << c.from.TypeCode() << " " << c.options;
}

// Data that were saved before a field got another type.
TEST_F(TDMeasureDataTest, OnlyDigitalDataConvertToDigitalData) {
    Value samples(MakeFloat64WaveformTD()), old(MakeOldFloat64WaveformTD()), time(GetTimestampTDR()),
        table(MakeDigitalTableTD()), digital(MakeDigitalWaveformTD());
    SetSamples(samples, {1, 2, 3});
    // The old layout is filled by conversion, since the bytes that SetSamples writes are laid out
    // for the type of samples.
    ASSERT_EQ(0, samples.Type().CopyDataConvert(old.Type(), samples.Data(), old.Data()));
    for (Value* const from : {&samples, &old, &time, &table, &digital}) {
        for (Value* const to : {&table, &digital}) {
            Value converted(to->Type());
            // Both sides are truth values: an error is expected exactly when the source is neither
            // the table nor the digital waveform. Conversion between those two must work both
            // ways.
            EXPECT_EQ(from != &table && from != &digital,
                      from->Type().CopyDataConvert(to->Type(), from->Data(), converted.Data()) != 0)
                << MeasureDataKind(from->Type()) << " " << MeasureDataKind(to->Type());
        }
    }
}

}  // namespace
