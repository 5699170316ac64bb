/*
 * Exercises waveform objects through their tables of function pointers, and the conversion between
 * such objects and the waveform data of a program. An object is made with one reference, resized,
 * read into a record that points at its samples, and written back from that record. Client is a
 * second implementation of the same interface, and both directions of the conversion are tried
 * with it. Failures come back as COM codes from the tables, but as 1 from the functions that
 * create and convert.
 */
#include "data/WaveformObjects.h"

#include <gtest/gtest.h>

#include <vector>

#include "DebugCapture.h"
#include "data/StartWaveforms.h"
#include "mgcore/ATime128.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Strings.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureData.h"

namespace {

// The COM results E_FAIL and E_INVALIDARG. Their top bit is set, so the casts turn them into the
// negative int32_t values that the table functions return.
constexpr int32_t kFail = static_cast<int32_t>(0x80004005), kBadArg = static_cast<int32_t>(0x80070057);

// Owns its data from Allocate to Dispose, so hand it on by reference. Get, Samples and Numbers
// need the type of a single waveform; a value of an array type is reached through Element, as in
// the last test.
struct Value : QXDataPtr {  // a waveform of a program
    explicit Value(int16_t flavor) : QXDataPtr{GetMDTClass(flavor)->GetTDR(), nullptr} { EXPECT_EQ(0, Allocate()); }
    explicit Value(const TDImpPtr& anyType) : QXDataPtr{anyType, nullptr} { EXPECT_EQ(0, Allocate()); }
    ~Value() { Dispose(); }
    WaveformRec& Get() const { return *static_cast<WaveformRec*>(data); }
    QXDataPtr Samples() const {
        // Element 2 of the waveform's cluster type describes y, so it must stay paired with the
        // address of y. A type that is no waveform yields an empty type here.
        return {MeasureElementTD(type) ? GetEltTDR(MeasureElementTD(type), 2) : TDImpPtr(), &Get().y};
    }
    std::vector<double> Numbers() const {
        // Room for 8 numbers, cut afterwards to as many as were delivered.
        std::vector<double> all(8);
        int32_t count = 0;
        Samples().GetNumericArray(10, all.data(), 8, &count);
        all.resize(size_t(count));
        return all;
    }
};
void SetNumbers(const Value& value, std::vector<double> numbers) {
    EXPECT_EQ(0, value.Samples().SetNumericArray(10, numbers.data(), int32_t(numbers.size())));
}

// The caller owns the one reference and has to end with release.
QXWaveform* Make(int16_t flavor) {
    void* object = nullptr;
    EXPECT_EQ(0, CreateWaveformObject(flavor, false, &object));
    return static_cast<QXWaveform*>(object);
}

class WaveformObjectsTest : public testing::Test {
    StartWaveforms m_waveforms;
};

TEST_F(WaveformObjectsTest, AreReadAndWrittenInPlace) {
    QXWaveform* const object = Make(kMDTFloat64Waveform);
    const QXWaveformOperations& can = *object->operations;
    EXPECT_EQ(&can, GetComVTable(1));
    EXPECT_EQ(0, can.resize(object, 3));
    QXWaveformRecord record;
    ASSERT_EQ(0, can.read(object, 0, &record));
    EXPECT_EQ(3, record.count);
    EXPECT_EQ(6u, record.kind);
    EXPECT_EQ(1, record.dt);
    static_cast<double*>(record.samples)[2] = 7;
    // Written as doubles, the start time is kept as a 128-bit time: 10.5 becomes 10 seconds and a
    // fraction of 1 << 63, which is half of 2 to the power 64.
    record.t0 = 10.5;
    record.dt = 0.25;
    record.error = -3;
    EXPECT_EQ(0, can.write(object, &record));
    QXWaveformExtendedRecord whole;
    ASSERT_EQ(0, can.readExtended(object, 0, &whole));
    EXPECT_EQ(10, whole.t0.seconds);
    EXPECT_EQ(uint64_t{1} << 63, whole.t0.fraction);
    EXPECT_EQ(7, static_cast<double*>(whole.samples)[2]);
    // With kReadResizes the count is input as well: the object grows from 3 to 5 samples before it
    // is read. The error written earlier survives this.
    record.count = 5;
    EXPECT_EQ(0, can.read(object, kReadResizes, &record));
    EXPECT_EQ(5, record.count);
    EXPECT_EQ(-3, record.error);
    EXPECT_EQ(kBadArg, can.resize(object, -1));

    QXWaveform* const other = Make(kMDTFloat32Waveform);
    DebugCapture capture;
    EXPECT_EQ(kBadArg, other->operations->write(other, &record)) << "it belongs to another one";
    EXPECT_EQ(kFail, other->operations->read(other, 0, &record));
    // addRef and release return the count from before the change, unlike usual COM objects: 1
    // becomes 2 and gives 1, then 2 becomes 1 and gives 2, then the last reference goes and gives
    // 1.
    EXPECT_EQ(1u, other->operations->addRef(other));
    EXPECT_EQ(2u, other->operations->release(other));
    EXPECT_EQ(1u, other->operations->release(other));
    can.release(object);
    void* none;
    // A timestamp is no waveform. none was given no value, so nothing but the result is looked at.
    EXPECT_EQ(1, CreateWaveformObject(kMDTTimestamp, false, &none));
    EXPECT_EQ(nullptr, GetComVTable(4));
}

TEST_F(WaveformObjectsTest, KeepAttributes) {
    QXWaveform* const object = Make(kMDTFloat64Waveform);
    const QXWaveformOperations& can = *object->operations;
    int32_t number = 5, count = 0;
    // A missing attribute is not an error for the getters: the result is 0 and number keeps its 5,
    // so a default can be put there beforehand. Deleting a missing one does fail, as shown below.
    EXPECT_EQ(0, can.getInt32(object, "a", &number)) << "there are none at all";
    EXPECT_EQ(5, number);
    EXPECT_EQ(0, can.setInt32(object, "a", 12));
    EXPECT_EQ(0, can.getInt32(object, "a", &number));
    EXPECT_EQ(12, number);
    // Nonzero values are normalized, so 7 is read back as 1.
    EXPECT_EQ(0, can.setBoolean(object, "b", 7));
    EXPECT_EQ(0, can.getBoolean(object, "b", &number));
    EXPECT_EQ(1, number);
    EXPECT_EQ(0, can.deleteAttribute(object, "a"));
    EXPECT_EQ(kBadArg, can.deleteAttribute(object, "a"));
    const double values[] = {1, 2, 3};
    EXPECT_EQ(0, can.setArray(object, "c", 10, values, 3));
    // Without a buffer the call tells how many elements are stored, which is 3. With room for 2 it
    // delivers the first 2, and count is then the number delivered.
    EXPECT_EQ(0, can.getArray(object, "c", 10, nullptr, 0, &count));
    EXPECT_EQ(3, count);
    double room[2] = {};
    EXPECT_EQ(0, can.getArray(object, "c", 10, room, 2, &count));
    EXPECT_EQ(2, count);
    EXPECT_EQ(2, room[1]);
    int16_t tooSmall[3];
    EXPECT_EQ(kBadArg, can.getArray(object, "c", 2, tooSmall, 3, &count)) << "other elements than are stored";
    can.release(object);
}

TEST_F(WaveformObjectsTest, DigitalDataHaveRowsAndColumns) {
    QXWaveform* const object = Make(kMDTDigitalWaveform);
    const QXWaveformOperations& can = *object->operations;
    EXPECT_EQ(0, can.resizeDigital(object, 3, 2, 1));
    QXWaveformExtendedRecord record;
    ASSERT_EQ(0, can.readExtended(object, 0, &record));
    EXPECT_EQ(3, record.count);
    EXPECT_EQ(2, record.columns);
    // 3 rows of 2 columns make 6 samples, so index 5 is the last one, row 2 and column 1.
    static_cast<uint8_t*>(record.samples)[5] = 1;
    static_cast<uint32_t*>(record.transitions)[2] = 9;
    EXPECT_EQ(0, can.setInt32(object, "a", 1));
    // Digital data need a number of columns as well, so the plain resize refuses them and
    // resizeDigital has to be used.
    EXPECT_EQ(kFail, can.resize(object, 4));
    can.release(object);
}

// A waveform object as a client makes it.
struct Client : QXWaveform {
    explicit Client(uint32_t samplesKind) : QXWaveform{&kTable}, kind(samplesKind) {}
    static int32_t Resize(QXWaveform* self, int32_t count) {
        static_cast<Client*>(self)->samples.resize(size_t(count));
        return 0;
    }
    // Hands out a pointer into the vector, not a copy, so the record holds until the next Resize.
    // Samples are filled in through this pointer.
    static int32_t Read(QXWaveform* self, uint32_t, QXWaveformRecord* record) {
        auto& own = *static_cast<Client*>(self);
        *record = {.dt = own.dt,
                   .t0 = own.t0,
                   .flags = 0,
                   .count = int32_t(own.samples.size()),
                   .kind = own.kind,
                   .reserved28 = 0,
                   .samples = own.samples.data(),
                   .sampleSize = 8,
                   .error = own.error,
                   .reserved52 = 0,
                   .owner = nullptr,
                   .version = 4,
                   .reserved68 = 0,
                   .reserved72 = 0};
        return 0;
    }
    // Takes over the start time, interval and error. The samples are already in place through the
    // pointer from Read, and their number is set by Resize.
    static int32_t Write(QXWaveform* self, const QXWaveformRecord* record) {
        auto& own = *static_cast<Client*>(self);
        own.t0 = record->t0;
        own.dt = record->dt;
        own.error = record->error;
        return 0;
    }
    static inline const QXWaveformOperations kTable = [] {
        // The other entries stay null, so the conversions tried with a Client can call just these
        // three.
        QXWaveformOperations table = {};
        table.resize = Resize;
        table.read = Read;
        table.write = Write;
        return table;
    }();
    // What the object claims to hold. The samples are doubles whatever is claimed, so a Client of
    // another kind serves for refusals alone.
    uint32_t kind;
    double dt = 1, t0 = 0;
    int32_t error = 0;
    std::vector<double> samples;
};

TEST_F(WaveformObjectsTest, ProgramsAndClientsExchangeThem) {
    // The client holds doubles both times, so the second round has to convert the samples to and
    // from int16_t.
    for (const int16_t flavor : {kMDTFloat64Waveform, kMDTInt16Waveform}) {
        const Value given(flavor), back(flavor);
        SetNumbers(given, {1, 2, 3});
        given.Get().dt = 0.5;
        // The fraction comes first and the seconds second, so this is 100 seconds.
        given.Get().t0 = {0, 100};
        Client client(kWaveformFloat64);
        EXPECT_EQ(0, BldDllConvertQXDataToZDCOMTDR(given.data, &given.type, &client, kOneWaveform));
        EXPECT_EQ((std::vector<double>{1, 2, 3}), client.samples);
        EXPECT_EQ(100, client.t0);
        EXPECT_EQ(0.5, client.dt);
        // The fourth sample makes the conversion back resize as well. An error of -7 has to arrive
        // as code -7 with status 1.
        client.samples.push_back(4);
        client.error = -7;
        // An attribute and a source left over in the target must be cleared by the conversion, or
        // they would appear to belong to the new waveform.
        const int32_t channel = 3;  // of the waveform that was there before
        EXPECT_EQ(0, QxVariant::SetAttributeInHolder(&back.Get().attributes, "channel", &channel, GetInt32TDR()));
        EXPECT_EQ(0, CToLHStr("Scope.vi", &back.Get().source));
        EXPECT_EQ(0, BldDllConvertZDCOMToQXDataTDR(&client, back.data, &back.type, kOneWaveform));
        EXPECT_EQ((std::vector<double>{1, 2, 3, 4}), back.Numbers());
        EXPECT_EQ(-7, back.Get().code);
        EXPECT_EQ(1, back.Get().status);
        EXPECT_EQ(nullptr, back.Get().attributes);
        EXPECT_EQ("", LStrHandleToStdString(back.Get().source));
        // Refused even for the program's int16_t waveform, where the kinds would agree.
        Client other(kWaveformInt16);
        EXPECT_EQ(1, BldDllConvertQXDataToZDCOMTDR(given.data, &given.type, &other, kOneWaveform));
        DebugCapture capture;
        EXPECT_EQ(1, BldDllConvertQXDataToZDCOMTDR(given.data, &given.type, &client, 2));
    }
    // Arrays, with an object of the engine's own.
    void* all = nullptr;
    ASSERT_EQ(0, CreateWaveformObject(kMDTFloat64Waveform, true, &all));
    auto* const array = static_cast<QXWaveformArray*>(all);
    const QXWaveformArrayOperations& can = *array->operations;
    // Leaves 2 waveforms of 3 samples each.
    EXPECT_EQ(0, can.resize(array, 1, 2, 3));
    QXWaveformRecord records[2];
    ASSERT_EQ(0, can.readAll(array, 2, records));
    EXPECT_EQ(3, records[1].count);
    static_cast<double*>(records[1].samples)[0] = 9;
    records[1].dt = 4;
    EXPECT_EQ(0, can.writeAll(array, 2, records));
    // The number must equal that of the waveforms. The call has to fail before it stores anything,
    // since records has room for 2.
    EXPECT_EQ(kFail, can.readAll(array, 3, records));
    QXWaveform* one = nullptr;
    // Index 2 is one past the last waveform.
    EXPECT_EQ(kFail, can.element(array, 2, &one));
    for (const int16_t flavor : {kMDTFloat64Waveform, kMDTInt32Waveform}) {
        const Value taken(GetMDTClass(flavor)->GetArrayTDR());
        // all and array are the same object, so the single release after the loop ends it. Going
        // to int32_t waveforms converts the samples, and dt must still arrive.
        EXPECT_EQ(0, BldDllConvertZDCOMToQXDataTDR(all, taken.data, &taken.type, kArrayOfWaveforms));
        ASSERT_EQ(2, taken.ArrayElementCount());
        EXPECT_EQ(4, static_cast<WaveformRec*>(taken.Element(1).data)->dt);
    }
    can.release(array);
}

}  // namespace
