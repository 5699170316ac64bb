/*
 * Writes values through the engine's file calls, reads them back and compares elements, sizes,
 * times and attributes. Most tests read through the refnum they wrote with, so the data needn't go
 * through a close; the first one closes the file and opens it again. Arrays are handles to a block
 * that starts with int32 sizes, followed by the elements, and several checks look straight into
 * that block. Among the expected codes, -2514 refuses a type on writing, -2525 refuses one on
 * reading, -2529 refuses names that occur twice, and -2533 reports data that were written, but not
 * in one block.
 */
#include <cmath>

#include "Fuzz.h"
#include "KvrfFixture.h"
#include "kvrf/Waveforms.h"
#include "mgcore/ATime128.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/Values.h"
#include "typedesc/TypeText.h"

namespace {

class KvrfReadWriteTest : public KvrfFixture {};

const std::vector<double> kFive = {1.5, -2, 3e300, 0, 5};

TEST_F(KvrfReadWriteTest, ThousandNumbersAndTheirUnitComeBackFromTheDisk) {
    std::vector<double> numbers(1000);
    // Sines fill the mantissa, and the comparison below is exact, so a detour through a narrower
    // type or through text with too few digits would show.
    for (size_t i = 0; i < numbers.size(); i++) numbers[i] = std::sin(static_cast<double>(i));
    // The unit belongs to the element type and not to the data. It is set before the array type is
    // made from it, and comes back as the channel's property unit_string although the numbers are
    // read with a plain type.
    const TDImpPtr volts = MakeNumericTD(kTCFloat64);
    const TDUnitsImpPtr units = volts.GetUnits();
    units->SetUnit(5, 1);  // amperes
    ASSERT_EQ(0, volts.SetUnits(units));
    PlainArray<double> written({1000}, numbers), read;
    uint32_t file = Open("run");
    ASSERT_EQ(0, Write(file, MakeArrayTD(1, volts), written.Var(), {"current"}));
    ASSERT_EQ(0, KVSFileClose(file));
    // The first close has used up the refnum, so a second one is an error and not a repeated
    // success.
    EXPECT_EQ(-2501, KVSFileClose(file));

    file = Open("run", 0);
    ASSERT_EQ(0, Read(file, GetFloat64ArrayTDR(), read.Var()));
    EXPECT_EQ(numbers, read.Elements());
    EXPECT_EQ(1, atEnd);
    LongText group("group"), channel("current"), name("unit_string"), unit;
    uint8_t found = 0;
    ASSERT_EQ(0, KVSFileGetProperties(file, group.Var(), channel.Var(), &found, unit.Var(), name.Var(), &types,
                                      Index(GetStringTDR())));
    EXPECT_EQ("A", unit.Str());
    EXPECT_EQ(1, found);
    EXPECT_EQ(0, KVSFileClose(file));
    EXPECT_EQ(0u, OpenFiles());
    // The engine lets go of the library with its last file, even though the fixture still holds a
    // handle of its own until its destructor.
    EXPECT_FALSE(IsKVRFLibraryLoaded());
}

TEST_F(KvrfReadWriteTest, PartsOfAChannelTellWhereItEnds) {
    const uint32_t file = Open("parts");
    PlainArray<double> written({5}, kFive);
    ASSERT_EQ(0, Write(file, GetFloat64ArrayTDR(), written.Var()));
    // atEnd is 1 once nothing follows the part. Of five samples, offset 1 and count 2 stop before
    // the fourth, so it is 0; offset 3 and count 9 are cut to the two that are left, so it is 1. A
    // count of 0 at offset 2 leaves samples behind and gives 0. An offset at or past the end is no
    // error, even one that needs more than 32 bits.
    struct {
        int64_t offset, count;
        std::vector<double> expected;
        int end;
    } const cases[] = {{0, -1, kFive, 1}, {1, 2, {-2, 3e300}, 0}, {3, 2, {0, 5}, 1},     {3, 9, {0, 5}, 1},
                       {5, 1, {}, 1},     {2, 0, {}, 0},          {1LL << 40, -1, {}, 1}};
    for (const auto& c : cases) {
        // The 77 is there to be replaced: where nothing is expected, an array that was left
        // untouched would fail the comparison.
        PlainArray<double> read({1}, {77});
        EXPECT_EQ(0, Read(file, GetFloat64ArrayTDR(), read.Var(), {{}, c.offset, c.count}));
        EXPECT_EQ(c.expected, read.Elements()) << c.offset << ' ' << c.count;
        EXPECT_EQ(c.end, atEnd) << c.offset << ' ' << c.count;
    }
    PlainArray<double> read({1}, {77});
    // A negative offset, or a count below -1, is refused with error 1. The array is emptied
    // nevertheless, so the caller can't take the old 77 for a result.
    EXPECT_EQ(1, Read(file, GetFloat64ArrayTDR(), read.Var(), {{}, -1, 1}));
    EXPECT_EQ(nullptr, read.Get());
    EXPECT_EQ(1, Read(file, GetFloat64ArrayTDR(), read.Var(), {{}, 0, -2}));
    KVSFileClose(file);
}

TEST_F(KvrfReadWriteTest, ValuesBecomeTheTypeThatIsAskedFor) {
    const uint32_t file = Open("types");
    PlainArray<double> doubles({3}, {1.6, -300, 1e10});
    PlainArray<uint8_t> booleans({3}, {1, 0, 1});
    // The last text has a zero byte in its middle. It comes back with 3 bytes only if lengths are
    // kept and no step stops at the zero.
    TextArray texts({3}, {"one", "", std::string("a\0b", 3)});
    // The fraction is the first field of ATime128, so this is 9 seconds and a fraction of 5. Only
    // the seconds are compared below.
    PlainArray<ATime128> times({1}, {ATime128{5, 9}});
    const TDImpPtr timeArray = MakeArrayTD(1, GetTimestampTDR()), booleanArray = MakeArrayTD(1, GetBooleanTDR()),
                   textArray = MakeArrayTD(1, GetStringTDR());
    ASSERT_EQ(0, Write(file, GetFloat64ArrayTDR(), doubles.Var(), {"d"}));
    ASSERT_EQ(0, Write(file, booleanArray, booleans.Var(), {"b"}));
    ASSERT_EQ(0, Write(file, textArray, texts.Var(), {"s"}));
    ASSERT_EQ(0, Write(file, timeArray, times.Var(), {"t"}));

    PlainArray<int16_t> shorts;
    EXPECT_EQ(0, Read(file, GetInt16ArrayTDR(), shorts.Var(), {{"d"}}));
    // Numbers are rounded and then limited to the range of the target: 1.6 becomes 2, -300 fits,
    // and 1e10 becomes 32767 instead of wrapping round.
    EXPECT_EQ((std::vector<int16_t>{2, -300, 32767}), shorts.Elements());
    PlainArray<uint8_t> flags;
    EXPECT_EQ(0, Read(file, booleanArray, flags.Var(), {{"b"}}));
    EXPECT_EQ((std::vector<uint8_t>{1, 0, 1}), flags.Elements());
    TextArray strings({0});
    EXPECT_EQ(0, Read(file, textArray, strings.Var(), {{"s"}}));
    EXPECT_EQ((std::vector<std::string>{"one", "", std::string("a\0b", 3)}), strings.Texts());
    PlainArray<ATime128> moments;
    EXPECT_EQ(0, Read(file, timeArray, moments.Var(), {{"t"}}));
    ASSERT_EQ(1u, moments.Elements().size());
    EXPECT_EQ(9, moments.Elements()[0].seconds);

    // What does not fit is refused, and leaves nothing.
    PlainArray<double> wrong({1}, {77});
    for (const char* name : {"s", "t"})
        EXPECT_EQ(-2525, Read(file, GetFloat64ArrayTDR(), wrong.Var(), {{name}})) << name;
    EXPECT_EQ(nullptr, wrong.Get());
    EXPECT_EQ(-2525, Read(file, textArray, strings.Var(), {{"d"}}));

    // Fixed-point numbers have room for a status that files have not.
    const TDImpPtr plain = GetFixedPointTDR().StrippedCopy(), withStatus = plain.StrippedCopy();
    auto* const format = static_cast<TDFixedPointImp*>(withStatus.Get());
    format->SetEncodingFlags(format->EncodingFlags() | TDFixedPointImp::kIncludeOverflow);
    PlainArray<int64_t> fixed({2}, {5, -6});
    EXPECT_EQ(0, Write(file, MakeArrayTD(1, plain), fixed.Var(), {"f"}));
    // The same type is refused in both directions, but with different codes: -2514 here on
    // writing, and -2525 further down when channel f is read into it.
    EXPECT_EQ(-2514, Write(file, MakeArrayTD(1, withStatus), fixed.Var(), {"g"}));
    PlainArray<int64_t> again;
    EXPECT_EQ(0, Read(file, MakeArrayTD(1, plain), again.Var(), {{"f"}}));
    EXPECT_EQ((std::vector<int64_t>{5, -6}), again.Elements());
    Value statuses(MakeArrayTD(1, withStatus));
    EXPECT_EQ(-2525, Read(file, statuses.Type(), statuses.Data(), {{"f"}}));
    double scalar = 1;
    // A single number is refused like a type that files can't hold; the samples of a channel have
    // to come as an array or a waveform.
    EXPECT_EQ(-2514, Write(file, GetFloat64TDR(), &scalar));
    KVSFileClose(file);
}

TEST_F(KvrfReadWriteTest, TablesAreRowsOrInOneBlockColumns) {
    const uint32_t file = Open("tables");
    const TDImpPtr matrix = MakeArrayTD(2, GetInt32TDR());
    // In layout 0 each row is a channel, so a gets 1, 2, 3 and b gets 4, 5, 6.
    PlainArray<int32_t> written({2, 3}, {1, 2, 3, 4, 5, 6}), read(2);
    ASSERT_EQ(0, Write(file, matrix, written.Var(), {"a", "b"}));
    ASSERT_EQ(0, Read(file, matrix, read.Var()));
    EXPECT_EQ((std::vector<int32_t>{2, 3}), read.Sizes());
    EXPECT_EQ((std::vector<int32_t>{1, 2, 3, 4, 5, 6}), read.Elements());
    // Writing to a name that exists appends: b now has 4, 5, 6, 7 while a still has three samples.
    // A table needs rows of one length, so the row of a is filled up to four when both are read.
    PlainArray<int32_t> more({1}, {7});
    ASSERT_EQ(0, Write(file, GetInt32ArrayTDR(), more.Var(), {"b"}));
    ASSERT_EQ(0, Read(file, matrix, read.Var(), {{"b", "a"}}));
    EXPECT_EQ((std::vector<int32_t>{4, 5, 6, 7, 1, 2, 3, 0}), read.Elements())
        << "in the order of the names, filled up with 0";
    // The last 1 is fileOrder: the names then choose the channels but no longer their order, and a
    // comes first again.
    ASSERT_EQ(0, Read(file, matrix, read.Var(), {{"b", "a"}, 0, -1, 1}));
    EXPECT_EQ((std::vector<int32_t>{1, 2, 3, 0, 4, 5, 6, 7}), read.Elements()) << "in that of the file";
    KVSFileClose(file);

    const uint32_t block = Open("block");
    // In layout 1 the columns are the channels: x gets 1, 4, y gets 2, 5 and z gets 3, 6. One call
    // of KvsSgmtRawSet takes the whole table. Reading has no such layout and gives a row for each
    // channel, so the 2 by 3 table comes back as 3 by 2.
    ASSERT_EQ(0, Write(block, matrix, written.Var(), {"x", "y", "z"}, 1));
    EXPECT_EQ(1, Calls("KvsSgmtRawSet"));
    ASSERT_EQ(0, Read(block, matrix, read.Var()));
    EXPECT_EQ((std::vector<int32_t>{3, 2}), read.Sizes());
    EXPECT_EQ((std::vector<int32_t>{1, 4, 2, 5, 3, 6}), read.Elements());
    EXPECT_EQ(-2529, Write(block, matrix, written.Var(), {"x", "x", "z"}, 1));
    // A channel without a name gets one with its position counted from 0, so the third becomes
    // \"Untitled 2\" and collides with the name that was given to the second.
    EXPECT_EQ(-2529, Write(block, matrix, written.Var(), {"x", "Untitled 2"}, 1)) << "as the third would be named";
    TextArray texts({2}, {"p", "q"});
    // The code is a warning in effect: the read below finds both texts under their name.
    EXPECT_EQ(-2533, Write(block, MakeArrayTD(1, GetStringTDR()), texts.Var(), {"texts"}, 1))
        << "written, but not in one block";
    TextArray strings({0});
    EXPECT_EQ(0, Read(block, MakeArrayTD(1, GetStringTDR()), strings.Var(), {{"texts"}}));
    EXPECT_EQ((std::vector<std::string>{"p", "q"}), strings.Texts());
    KVSFileClose(block);
}

TEST_F(KvrfReadWriteTest, ViewsAreWrittenAsTheyLook) {
    const uint32_t file = Open("views");
    int32_t numbers[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    // A view is a pointer followed by a size and a step in bytes for each dimension. The rows are
    // 24 bytes apart, which is six numbers, and the columns 8 bytes, which is two. So the first
    // row is 1, 3, 5 and the second 7, 9, 11.
    struct {
        uint8_t* data;
        SubArrayDim dims[2];
    } const everySecond{reinterpret_cast<uint8_t*>(numbers), {{2, 24}, {3, 8}}};
    const TDImpPtr view = MakeSubArrayTD(2, GetInt32TDR()), matrix = MakeArrayTD(2, GetInt32TDR());
    PlainArray<int32_t> read(2);
    ASSERT_EQ(0, Write(file, view, &everySecond, {"a", "b"}));
    ASSERT_EQ(0, Read(file, matrix, read.Var()));
    EXPECT_EQ((std::vector<int32_t>{1, 3, 5, 7, 9, 11}), read.Elements());
    ASSERT_EQ(0, Write(file, view, &everySecond, {"x", "y", "z"}, 1));
    // The names are needed here, since a and b from the first write are in the same file and would
    // come along.
    ASSERT_EQ(0, Read(file, matrix, read.Var(), {{"x", "y", "z"}}));
    EXPECT_EQ((std::vector<int32_t>{1, 7, 3, 9, 5, 11}), read.Elements());
    KVSFileClose(file);
}

// A waveform of doubles.
void Fill(void* value, int64_t seconds, double dt, const std::vector<double>& samples, const std::string& name) {
    auto& wave = *static_cast<WaveformRec*>(value);
    wave.t0 = {0, seconds};
    wave.dt = dt;
    // Take hands the block over to the waveform, which from then on owns it. The former y is
    // overwritten without being freed, so the waveform must be a fresh one.
    wave.y = PlainArray<double>({static_cast<int32_t>(samples.size())}, samples).Take();
    // An empty name leaves the waveform without attributes, and the engine has to find a name for
    // its channel. Otherwise there are two, name and gain.
    if (name.empty()) return;
    const LongText text(name);
    EXPECT_EQ(0, QxVariantCStrSetStringAttr(&wave.attributes, "name", text.Get()));
    EXPECT_EQ(0, QxVariantCStrSetDoubleAttr(&wave.attributes, "gain", 2.5));
}
std::vector<double> SamplesOf(const void* wave) {
    const PlainArray<double> borrowed;
    const UHandle y = static_cast<const WaveformRec*>(wave)->y;
    if (!y) return {};
    // The samples begin at byte 8 and not at 4, because doubles are aligned to 8 bytes behind the
    // int32 count. An empty waveform may have no block at all, which is why y is checked first.
    const auto* first = reinterpret_cast<const double*>(*y + 8);
    return {first, first + *reinterpret_cast<int32_t*>(*y)};
}

TEST_F(KvrfReadWriteTest, WaveformsKeepTheirTimeAndAttributes) {
    const uint32_t file = Open("waves");
    const TDImpPtr array = MakeArrayTD(1, MakeFloat64WaveformTD());
    Value waves(array);
    auto& handle = *static_cast<UHandle*>(waves.Data());
    // This makes room for three elements; the count at the front of the block is written by hand
    // after it.
    ASSERT_EQ(0, SetArraySizeFromTDPtr(array, &handle, 3));
    *reinterpret_cast<int32_t*>(*handle) = 3;
    const size_t size = MakeFloat64WaveformTD().DataSize();
    uint8_t* const first = ArrayElts(array, handle);
    Fill(first, 100, 0.25, {1, 2, 3, 4}, "left");
    Fill(first + size, 200, 0.5, {5, 6}, "");
    // A waveform without samples must still take its place in the list, as the count of 3 below
    // shows.
    Fill(first + 2 * size, 300, 1, {}, "");
    ASSERT_EQ(0, Write(file, array, waves.Data()));

    Value one(MakeFloat64WaveformTD());
    // Two samples are left from offset 2 on, although 9 are asked for. The start moves by 2 * 0.25
    // s, from 100 to 100.5, and the half second is 2^63 in a fraction that counts 2^-64 s.
    ASSERT_EQ(0, Read(file, one.Type(), one.Data(), {{"left"}, 2, 9}));
    const auto& wave = *static_cast<const WaveformRec*>(one.Data());
    EXPECT_EQ((std::vector<double>{3, 4}), SamplesOf(one.Data()));
    EXPECT_EQ(100, wave.t0.seconds);
    EXPECT_EQ(uint64_t{1} << 63, wave.t0.fraction) << "the start moves with the first sample";
    EXPECT_EQ(0.25, wave.dt);
    ASSERT_TRUE(wave.attributes);
    // The two are name and gain. Whatever else the file keeps about start and step must not turn
    // up among the attributes.
    EXPECT_EQ(2u, wave.attributes->GetAttributeCount()) << "what tells of the time axis is none";
    double gain = 0;
    EXPECT_EQ(0, wave.attributes->GetAttribute("gain", &gain, GetFloat64TDR()));
    EXPECT_EQ(2.5, gain);

    Value all(array);
    ASSERT_EQ(0, Read(file, array, all.Data()));
    const UHandle read = *static_cast<UHandle*>(all.Data());
    ASSERT_TRUE(read);
    ASSERT_EQ(3, *reinterpret_cast<int32_t*>(*read));
    EXPECT_EQ((std::vector<double>{1, 2, 3, 4}), SamplesOf(ArrayElts(array, read)));
    EXPECT_EQ((std::vector<double>{5, 6}), SamplesOf(ArrayElts(array, read) + size));
    EXPECT_EQ(200, reinterpret_cast<WaveformRec*>(ArrayElts(array, read) + size)->t0.seconds);
    EXPECT_EQ(std::vector<double>(), SamplesOf(ArrayElts(array, read) + 2 * size));
    Value table(MakeArrayTD(2, MakeFloat64WaveformTD()));
    // The read succeeds, yet the handle stays null: a table with two dimensions isn't filled with
    // waveforms.
    ASSERT_EQ(0, Read(file, table.Type(), table.Data()));
    EXPECT_FALSE(*static_cast<UHandle*>(table.Data())) << "waveforms are a list";

    // Later samples go on where the first ended.
    Value more(one.Type());
    // The start 999 and the step 7 differ from those of the channel on purpose: the sample 8 is
    // appended, while the start of the channel stays 100. wave still refers to the record inside
    // one, so it shows what the latest read has put there.
    Fill(more.Data(), 999, 7, {8}, "left");
    ASSERT_EQ(0, Write(file, more.Type(), more.Data()));
    ASSERT_EQ(0, Read(file, one.Type(), one.Data(), {{"left"}}));
    EXPECT_EQ((std::vector<double>{1, 2, 3, 4, 8}), SamplesOf(one.Data()));
    EXPECT_EQ(100, wave.t0.seconds);
    KVSFileClose(file);
}

TEST_F(KvrfReadWriteTest, SpectraKeepTheirStartWhenMoreSamplesFollow) {
    const uint32_t file = Open("spectrum");
    // Both passes write two samples to the same channel, so the reads find 2 and then 4. The start
    // must be 100 after either write.
    for (const size_t count : {2, 4}) {
        Value written(MakeFloat64WaveformTD()), read(written.Type());
        Fill(written.Data(), 100, 0.5, {1, 2}, "left");
        const LongText frequency("f");
        EXPECT_EQ(0, QxVariantCStrSetStringAttr(&static_cast<WaveformRec*>(written.Data())->attributes,
                                                "ZD_ExpXDimension", frequency.Get()));
        ASSERT_EQ(0, Write(file, written.Type(), written.Data()));
        ASSERT_EQ(0, Read(file, read.Type(), read.Data(), {{"left"}}));
        EXPECT_EQ(count, SamplesOf(read.Data()).size());
        EXPECT_EQ(100, static_cast<const WaveformRec*>(read.Data())->t0.seconds);
    }
    KVSFileClose(file);
}

TEST_F(KvrfReadWriteTest, TheNamesOfObjectsAreNoAttributes) {
    const uint32_t file = Open("second", 1, 0, 1);  // in the second version each object has a property for its name
    Value written(MakeFloat64WaveformTD()), read(written.Type());
    Fill(written.Data(), 1, 1, {1}, "left");
    ASSERT_EQ(0, Write(file, written.Type(), written.Data()));
    ASSERT_EQ(0, Read(file, read.Type(), read.Data(), {{"left"}}));
    const QxVariant* const attributes = static_cast<const WaveformRec*>(read.Data())->attributes;
    ASSERT_TRUE(attributes);
    EXPECT_TRUE(attributes->HasAttribute("gain"));
    // Only gain is left. In a file of the default version the same Fill gives two attributes, but
    // here name is the property that the object has anyway.
    EXPECT_EQ(1u, attributes->GetAttributeCount());
    KVSFileClose(file);
}

TEST_F(KvrfReadWriteTest, DynamicDataAreWaveforms) {
    const uint32_t file = Open("dynamic");
    Value written(MakeExpressDynamicTD()), read(written.Type());
    // Dynamic data hold an array of waveforms as their first element, so a pointer to the data is
    // also one to the handle of that array.
    const TDImpPtr array = GetEltTDR(MeasureElementTD(written.Type()), 0);
    auto& handle = *static_cast<UHandle*>(written.Data());
    ASSERT_EQ(0, SetArraySizeFromTDPtr(array, &handle, 1));
    *reinterpret_cast<int32_t*>(*handle) = 1;
    Fill(ArrayElts(array, handle), 5, 2, {1, 2}, "");
    ASSERT_EQ(0, Write(file, written.Type(), written.Data()));
    ASSERT_EQ(0, Read(file, read.Type(), read.Data()));
    ASSERT_TRUE(*static_cast<UHandle*>(read.Data()));
    EXPECT_EQ((std::vector<double>{1, 2}), SamplesOf(ArrayElts(array, *static_cast<UHandle*>(read.Data()))));
    KVSFileClose(file);
}

// It matches the front of the engine's record but leaves out the attributes. Use it only through
// pointers into engine data, and step from one element to the next by DataSize(), not by sizeof.
struct DigitalWaveform {
    ATime128 t0;
    double dt;
    KvsDigitalTable y;
};

TEST_F(KvrfReadWriteTest, DigitalLinesComeBackSampleBySample) {
    const uint32_t file = Open("digital");
    const std::vector<uint8_t> states = {0, 1, 2, 3, 4, 5};  // three samples of two lines
    for (const bool compressed : {false, true}) {
        for (const int16_t layout : {0, 1}) {
            SCOPED_TRACE(testing::Message() << compressed << layout);
            Value written(MakeDigitalTableTD()), read(written.Type());
            auto& table = *static_cast<KvsDigitalTable*>(written.Data());
            if (compressed) table.transitions = PlainArray<uint32_t>({3}, {0, 7, 9}).Take();
            table.data = PlainArray<uint8_t>({3, 2}, states).Take();
            // The name tells the passes apart, for example \"10\" for compressed data in layout 0.
            // All four passes write to one file, and equal names would append.
            const std::string name = std::to_string(compressed) + std::to_string(layout);
            // Compressed data need three channels, one for the transitions and one for each of the
            // two lines. Without compression there are just the lines, so the read below asks for
            // the first two names.
            const std::vector<std::string> names = {name + "a", name + "b", name + "c"};
            EXPECT_EQ(compressed && layout ? -2533 : 0, Write(file, written.Type(), written.Data(), names, layout));
            // Writing must not rearrange the caller's table in place. The states start at byte 8,
            // behind the two sizes.
            EXPECT_EQ(0, std::memcmp(states.data(), *table.data + 8, 6)) << "the caller's own";
            ASSERT_EQ(0, Read(file, read.Type(), read.Data(),
                              {compressed ? names : std::vector<std::string>{names[0], names[1]}}));
            const auto& got = *static_cast<KvsDigitalTable*>(read.Data());
            ASSERT_TRUE(got.data);
            EXPECT_EQ(0, std::memcmp((std::vector<int32_t>{3, 2}).data(), *got.data, 8));
            EXPECT_EQ(0, std::memcmp(states.data(), *got.data + 8, 6));
            ASSERT_EQ(compressed, got.transitions != nullptr);
            if (compressed) {
                // Index 0 is the count, so index 3 is the third transition, 9.
                EXPECT_EQ(9u, reinterpret_cast<uint32_t*>(*got.transitions)[3]);
            }
        }
    }
    KVSFileClose(file);
}

TEST_F(KvrfReadWriteTest, SeveralDigitalWaveformsStayApart) {
    const uint32_t file = Open("digitals");
    const TDImpPtr array = MakeArrayTD(1, MakeDigitalWaveformTD());
    Value written(array), read(array);
    auto& handle = *static_cast<UHandle*>(written.Data());
    ASSERT_EQ(0, SetArraySizeFromTDPtr(array, &handle, 2));
    *reinterpret_cast<int32_t*>(*handle) = 2;
    const size_t size = MakeDigitalWaveformTD().DataSize();
    // The step is the size of the engine's record, which is why the index isn't applied to a
    // DigitalWaveform pointer.
    const auto wave = [&](UHandle waves, size_t i) {
        return reinterpret_cast<DigitalWaveform*>(ArrayElts(array, waves) + i * size);
    };
    wave(handle, 0)->y.data = PlainArray<uint8_t>({2, 2}, {0, 1, 2, 3}).Take();
    wave(handle, 1)->y.data = PlainArray<uint8_t>({1, 3}, {4, 5, 6}).Take();
    wave(handle, 1)->t0.seconds = 50;
    ASSERT_EQ(0, Write(file, array, written.Data()));
    ASSERT_EQ(0, Read(file, array, read.Data()));
    const UHandle got = *static_cast<UHandle*>(read.Data());
    ASSERT_TRUE(got);
    ASSERT_EQ(2, *reinterpret_cast<int32_t*>(*got));
    // Two int32 sizes and the states are compared: 8 + 2 * 2 = 12 bytes for the first waveform and
    // 8 + 1 * 3 = 11 for the second.
    EXPECT_EQ(0, std::memcmp(*wave(handle, 0)->y.data, *wave(got, 0)->y.data, 12));
    EXPECT_EQ(0, std::memcmp(*wave(handle, 1)->y.data, *wave(got, 1)->y.data, 11));
    EXPECT_EQ(50, wave(got, 1)->t0.seconds);
    LongText names;
    const KvsWaveform<void> second(MakeDigitalWaveformTD(), wave(got, 1));
    ASSERT_EQ(0, QxVariantCStrGetStringAttr(second.Attributes(), "ZD_LineNames", names.Var()));
    // The numbers run on over the whole write: the first waveform has used positions 0 and 1 for
    // its two lines, so the three lines of the second begin at 2.
    EXPECT_EQ("Untitled 2,Untitled 3,Untitled 4", names.Str());
    KVSFileClose(file);
}

TEST_F(KvrfReadWriteTest, TextsBetweenDigitalWaveformsAreLeftOut) {
    const uint32_t file = Open("mixed");
    const TDImpPtr bytes = MakeArrayTD(1, GetUInt8TDR());
    PlainArray<uint32_t> transitions({1}, {0});
    PlainArray<uint8_t> line({1}, {1}), later({100}, std::vector<uint8_t>(100, 5));
    TextArray text({1}, {"text"});
    // The channels are written one by one, and the properties below make a compressed waveform of
    // the first two. The text is marked as a digital line too, but its type doesn't fit. The bytes
    // after it form a waveform of their own, which gives 2 in all.
    ASSERT_EQ(0, Write(file, MakeArrayTD(1, GetUInt32TDR()), transitions.Var(), {"transitions"}));
    ASSERT_EQ(0, Write(file, bytes, line.Var(), {"line"}));
    ASSERT_EQ(0, Write(file, MakeArrayTD(1, GetStringTDR()), text.Var(), {"text"}));
    ASSERT_EQ(0, Write(file, bytes, later.Var(), {"later"}));
    for (const auto& [of, property] :
         {std::pair("transitions", "ZD_DigitalCompression"), std::pair("transitions", "ZD_DigitalNumberOfLines"),
          std::pair("text", "ZD_DigitalLine")}) {
        LongText group("group"), channel(of), name(property);
        int32_t one = 1;
        ASSERT_EQ(0, KVSFileSetProperties(file, group.Var(), channel.Var(), nullptr, nullptr, name.Var(), &one, &types,
                                          Index(GetInt32TDR()), Index(GetStringTDR())));
    }
    const TDImpPtr array = MakeArrayTD(1, MakeDigitalWaveformTD());
    Value read(array);
    ASSERT_EQ(0, Read(file, array, read.Data()));
    const UHandle got = *static_cast<UHandle*>(read.Data());
    ASSERT_TRUE(got);
    ASSERT_EQ(2, *reinterpret_cast<int32_t*>(*got));
    const auto* second = reinterpret_cast<DigitalWaveform*>(ArrayElts(array, got) + MakeDigitalWaveformTD().DataSize());
    // The text has one value and the last channel 100. Count and last state together show that the
    // second waveform was sized and filled from the right channel.
    ASSERT_EQ(100, *reinterpret_cast<int32_t*>(*second->y.data));
    EXPECT_EQ(5, (*second->y.data)[8 + 99]);
    KVSFileClose(file);
}

TEST_F(KvrfReadWriteTest, AFailedWriteLeavesNothing) {
    const uint32_t file = Open("failed");
    PlainArray<double> written({5}, kFive), read;
    // The failure comes when the samples are stored. The write has to take back what it has made
    // for channel a by then, or the list below would name it.
    Fail("KvsObjRawSet", -9, 1);
    EXPECT_EQ(-9, Write(file, GetFloat64ArrayTDR(), written.Var(), {"a"}));
    ASSERT_EQ(0, Write(file, GetFloat64ArrayTDR(), written.Var(), {"b"}));
    UHandle groups = nullptr;
    TextArray names({0});
    const LongText group("group");
    ASSERT_EQ(0, KVSFileListContents(file, group.Get(), &groups, names.Var()));
    EXPECT_EQ((std::vector<std::string>{"b"}), names.Texts());
    KVSFileClose(file);
}

// Values of any type, read as any other, while the library fails now and then.
TEST_F(KvrfReadWriteTest, FuzzedFilesAndAFailingLibraryDoNoHarm) {
    std::vector<TDImpPtr> kinds;
    for (const char* text : {"array dbl", "array 2 i32", "array string", "array bool", "array time", "waveform",
                             "array waveform", "digitalwaveform", "dynamicdata", "array i16", "array cdb",
                             "array 2 string", "dbl", "cluster { i32, string }"})
        kinds.push_back(TypeFromText(text));
    constexpr const char* kFunctions[] = {"KvsObjRawSet", "KvsFileClose", "KvsFileInMemDumpToDiskA",
                                          "KvsFileDefragmentA"};
    uint32_t read = 0;
    const uint32_t all = Fuzz(150, [&](FuzzRandom& random) {
        // With four names for all the passes, files from earlier passes are met again.
        const std::string name = "file" + std::to_string(random() % 4);
        const uint32_t file = Open(name);
        if (random() % 4 == 0) Fail(kFunctions[random() % 4], -9, 1, static_cast<int32_t>(random() % 8));
        for (uint32_t left = random() % 6 + 1; left; left--) {
            const TDImpPtr& type = kinds[random() % kinds.size()];
            Value value(type);
            if (type.IsArray() && random() % 2)
                QXDataPtr{type, value.Data()}.SetArraySize(static_cast<int32_t>(random() % 5));
            // There is either no name or the single name a, so values of different types keep
            // meeting in one channel.
            const std::vector<std::string> names(random() % 2, "a");
            if (random() % 2) {
                // The result is ignored, because many of these writes are refused rightly, such as
                // those of a lone number or a cluster.
                Write(file, type, value.Data(), names, static_cast<int16_t>(random() % 4));
            } else {
                // The count runs from -1, for the rest of the channel, to 4, and the offset from 0
                // to 3. Both often reach past the at most four elements of a dimension that was
                // resized.
                const int64_t offset = random() % 4, count = static_cast<int64_t>(random() % 6) - 1;
                read += !Read(file, type, value.Data(), {names, offset, count, static_cast<uint8_t>(random() % 2)});
                // This holds for failed reads as well: whatever the call returns, the value must
                // still be valid for its type.
                EXPECT_EQ(0u, type.VerifyData(value.Data()));
            }
        }
        // An injected failure happens once, so if it hits the first close, the second must
        // succeed. That is possible only if the refnum outlives the error.
        const MgErr err = KVSFileClose(file);
        EXPECT_TRUE(!err || !KVSFileClose(file)) << "what cannot be written stays open";
    });
    // This guards against a run in which nearly everything is refused and nothing is tested. A
    // count of 150 asks for at least 8 successful reads.
    EXPECT_LT(all / 20, read);
    EXPECT_EQ(0u, OpenFiles());
}

}  // namespace
