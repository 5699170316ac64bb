/*
 * Drives real-time FIFOs through their whole life: loading the library, creating them by refnum,
 * moving scalars, arrays and waveforms through them, waiting, and deleting them. The fixture sets
 * the application path and holds the FIFO service while a test runs; RTFIFOSysInit must then
 * succeed before a FIFO can be created. Open, Read and Write turn the long library calls into
 * short values that can be compared at a glance. The later tests add a running program or a second
 * thread, because waits end through an abort, a timeout, the other side's transfer or deletion of
 * the refnum.
 */
#include "sync/RTFIFO.h"

#include <filesystem>
#include <thread>

#include "DebugCapture.h"
#include "Texts.h"
#include "data/StartWaveforms.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/Programs.h"
#include "mgcore/MGAppInterface.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/Values.h"

namespace {

class RTFIFOThreadTest : public ExecSystemThreadTest {
protected:
    RTFIFOThreadTest() {
        UseLibraryIn("standins/");
        EXPECT_EQ(0, GetRealTimeFIFOsService()->Acquire());
    }
    // The path is process-wide state, so it is reset here; otherwise the next user of it would
    // inherit this folder.
    ~RTFIFOThreadTest() override {
        GetRealTimeFIFOsService()->Release();
        MGSetAppPath(nullptr);
    }
    // The folder is resolved beside the running executable, not the working directory, so the
    // tests can be started from anywhere. /proc/self/exe ties this to Linux.
    static void UseLibraryIn(const std::string& folder) {
        MGSetAppPath((std::filesystem::read_symlink("/proc/self/exe").parent_path() / folder).c_str());
    }

    // What most tests leave as it is.
    struct FIFO {
        // Null means that no name is passed at all, which Open keeps apart from a name that is
        // passed.
        const char* name = nullptr;
        uint32_t kind = 1;
        int32_t elementBytes = 4, elements = 1, depth = 2;
        bool create = true;
        // Stays 0 for scalars. For arrays it is the distance from the start of the block to the
        // first element: 4 for int32 elements, which follow the int32 length directly.
        uint32_t arrayOffset = 0;
        uint16_t option = 0;
    };
    MgErr Open(const FIFO& f, uint32_t* refnum, uint8_t* created = nullptr) {
        const LongText text(f.name ? f.name : "");
        const LStrHandle name = text.Get();
        const uint16_t options[] = {0, f.option};
        return RTFIFOCreateCore(GetInt32TDR(), f.depth, f.elements, 0, f.name ? &name : nullptr, f.kind, f.elementBytes,
                                0, f.arrayOffset, f.create, false, created, refnum, options, false);
    }
    uint32_t New(const FIFO& f) {
        uint32_t refnum = 0;
        EXPECT_EQ(0, Open(f, &refnum));
        return refnum;
    }
    // "12": the element; "-": none; an error with its number in brackets.
    static std::string Read(uint32_t refnum) {
        int32_t value = 0;
        // Starts nonzero so that a successful read has to clear it; if it were left untouched, the
        // result would be "-" instead of the element.
        uint8_t none = 7;
        const MgErr err = RTFIFORead(&refnum, &value, 0, &none, 0, 0, 0);
        return err ? "(" + std::to_string(err) + (none ? "-)" : ")") : none ? "-" : std::to_string(value);
    }
    // The flag works both ways. Going in, nonzero lets a full FIFO drop its oldest element; coming
    // out, nonzero means the value was not stored. So "-" stands for a full FIFO that refused the
    // value.
    static std::string Write(uint32_t refnum, int32_t value, uint8_t losesOldest = 0) {
        const MgErr err = RTFIFOWrite(&refnum, &value, 0, &losesOldest, 0, 0, 0);
        return err ? "(" + std::to_string(err) + ")" : losesOldest ? "-" : "+";
    }
    static MgErr Delete(uint32_t refnum, bool all = false) { return RTFIFODelete(&refnum, all, 0); }
};

TEST_F(RTFIFOThreadTest, WithoutTheLibraryNothingIsMade) {
    uint32_t refnum = 9;
    // Before a successful RTFIFOSysInit, creation fails with -2200, and the refnum is set to 0
    // rather than left at 9.
    EXPECT_EQ(-2200, Open({}, &refnum));
    EXPECT_EQ(0u, refnum);
    UseLibraryIn("nowhere/");
    // Run twice because a failed start must not count as done: the second call has to fail as
    // well. Creation then reports -2209, no longer -2200, and a later start with the right folder
    // still succeeds.
    for (int32_t i = 0; i < 2; i++) EXPECT_NE(0, RTFIFOSysInit());
    EXPECT_EQ(-2209, Open({}, &refnum));
    EXPECT_EQ("(-2206-)", Read(0));
    EXPECT_EQ("(-2206)", Write(0, 1));
    UseLibraryIn("standins/");
    EXPECT_EQ(0, RTFIFOSysInit());
    EXPECT_EQ(0, Open({}, &refnum));
}

TEST_F(RTFIFOThreadTest, RefnumsOfOneNameShareAFIFO) {
    ASSERT_EQ(0, RTFIFOSysInit());
    uint8_t created = 9;
    uint32_t a = 0, b = 0, failed = 9;
    EXPECT_EQ(0, Open({.name = "loop"}, &a, &created));
    EXPECT_EQ(1, created);
    EXPECT_EQ(0, Open({.name = "loop", .create = false}, &b, &created));
    EXPECT_EQ(0, created);
    EXPECT_NE(a, b);
    // Each row differs from a valid request in one respect or two. The same mismatch of kind gives
    // -2201 when creation is allowed and -2204 when it is not. In the last row 2^30 bytes times 4
    // elements is 2^32, one more than 32 bits can hold.
    const struct { FIFO fifo; MgErr expected; } refused[] = {
        {{.name = "loop", .kind = 2}, -2201},
        {{.name = "loop", .kind = 2, .create = false}, -2204},
        {{.name = "loop", .elementBytes = 8}, -2201},
        {{.name = "loop", .option = 1}, -2211},
        {{.name = "other", .create = false}, -2202},
        {{.name = "", .create = false}, -2202},
        {{.create = false}, -2203},
        {{.elementBytes = 0}, 1},
        {{.depth = 0}, 1},
        {{.elementBytes = 1 << 30, .elements = 4}, 2},
    };
    for (const auto& c : refused) {
        // The pointer difference is the row's index, so a failure names the row.
        EXPECT_EQ(c.expected, Open(c.fifo, &failed)) << &c - refused;
        EXPECT_EQ(0u, failed);
    }

    // The FIFO has room for two. 1 and 2 fill it through different refnums, 3 is refused, then
    // accepted with the flag by dropping 1. That is why a reads 2 and, after a is deleted, b still
    // finds 3.
    EXPECT_EQ("-", Read(a));
    EXPECT_EQ("+", Write(a, 1));
    EXPECT_EQ("+", Write(b, 2));
    EXPECT_EQ("-", Write(b, 3));
    EXPECT_EQ("+", Write(b, 3, true));
    EXPECT_EQ("2", Read(a));
    EXPECT_EQ(0, Delete(a));
    EXPECT_EQ(-2206, Delete(a));
    EXPECT_EQ("(-2206-)", Read(a));
    EXPECT_EQ("3", Read(b));

    const uint32_t c = New({.name = "loop"}), other = New({.name = "other"});
    // With all set, deleting b also ends c, which shares its name, while the FIFO named "other"
    // stays usable.
    EXPECT_EQ(0, Delete(b, true));
    EXPECT_EQ("(-2206-)", Read(c));
    EXPECT_EQ("-", Read(other));
    EXPECT_EQ(0, Open({.name = "loop", .kind = 2}, &a, &created));  // the name went with the last refnum
    EXPECT_EQ(1, created);
}

TEST_F(RTFIFOThreadTest, ArraysGrowOnlyWhenTheyMust) {
    ASSERT_EQ(0, RTFIFOSysInit());
    const uint32_t refnum = New({.elements = 3, .arrayOffset = 4});
    // 20 bytes hold the int32 length and four int32 elements. The loop fills all five words, and
    // word 0 is then overwritten with the length to be tried.
    UHandle source = DSNewHandle(20), array = nullptr;
    auto* const values = reinterpret_cast<int32_t*>(*source);
    for (int32_t i = 0; i < 5; i++) values[i] = i + 10;
    uint8_t none = 0;
    values[0] = 4;
    EXPECT_EQ(1, RTFIFOWriteArray(&refnum, source, 0, nullptr, 0, 0, 0));  // there is no room for 4
    values[0] = 2;
    EXPECT_EQ(0, RTFIFOWriteArray(&refnum, source, 0, nullptr, 0, 0, 0));
    // A null handle is written as an empty array. It takes a place in the FIFO, so the second read
    // below succeeds with length 0.
    EXPECT_EQ(0, RTFIFOWriteArray(&refnum, nullptr, 0, nullptr, 0, 0, 0));
    ASSERT_EQ(0, RTFIFOReadArray(&refnum, &array, 0, &none, 0, 0, 0));
    EXPECT_EQ(0, none);
    EXPECT_EQ((std::vector<int32_t>{2, 11, 12}),
              std::vector<int32_t>(reinterpret_cast<int32_t*>(*array), reinterpret_cast<int32_t*>(*array) + 3));
    // Remembered after the first read has allocated the block. Reading a shorter array and reading
    // nothing must both leave the data at this address.
    const UPtr block = *array;
    EXPECT_EQ(0, RTFIFOReadArray(&refnum, &array, 0, &none, 0, 0, 0));
    EXPECT_EQ(0, *reinterpret_cast<int32_t*>(*array));
    *reinterpret_cast<int32_t*>(*array) = 1;
    EXPECT_EQ(0, RTFIFOReadArray(&refnum, &array, 0, &none, 0, 0, 0));  // nothing there: nothing changes
    EXPECT_EQ(1, none);
    EXPECT_EQ(1, *reinterpret_cast<int32_t*>(*array));
    EXPECT_EQ(block, *array);
    DSDisposeHandle(source);
    DSDisposeHandle(array);
}

TEST_F(RTFIFOThreadTest, WaveformsPassWithTheirTime) {
    const StartTypes types;
    const StartWaveforms waveforms;
    ASSERT_EQ(0, RTFIFOSysInit());
    const TDImpPtr type = MakeFloat64WaveformTD(), samples = MakeArrayTD(1, GetFloat64TDR()),
                   arrays = MakeArrayTD(1, type);
    // Errors are not returned; a refnum still 0 tells the caller that creation failed. Room is the
    // number of samples per waveform, 24 the bytes of one waveform record and 8 those of one
    // sample.
    const auto open = [&](int32_t count, uint32_t arrayOffset, int32_t room) {
        uint32_t refnum = 0;
        RTFIFOCreateCore(type, 2, count, room, nullptr, 1, 24, 8, arrayOffset, true, false, nullptr, &refnum, nullptr,
                         false);
        return refnum;
    };
    {
        DebugCapture capture;
        EXPECT_EQ(0u, open(1, 0, 0));  // no room for samples
    }
    Value value(type), back(type), many(arrays), manyBack(arrays);
    auto& waveform = *static_cast<WaveformRec*>(value.Data());
    waveform.dt = 0.5;
    ASSERT_EQ(0, SetArraySizeFromTDPtr(samples, &waveform.y, 3));
    *reinterpret_cast<int32_t*>(*waveform.y) = 3;
    auto* const y = reinterpret_cast<double*>(ArrayElts(samples, waveform.y));
    for (int32_t i = 0; i < 3; i++) y[i] = i + 1;

    // The first FIFO carries one bare waveform with room for 2 samples, the second an array of up
    // to 2 waveforms with 4 samples each. The same 3 samples are therefore cut short in one and
    // fit in the other.
    const uint32_t single = open(1, 0, 2), array = open(2, 8, 4);
    EXPECT_EQ(0, RTFIFOWriteWaveform(&single, value.Data(), 0, nullptr, 0, 0, 0));
    EXPECT_EQ(0, RTFIFOReadWaveform(&single, back.Data(), 0, nullptr, 0, 0, 0));
    const auto& read = *static_cast<const WaveformRec*>(back.Data());
    EXPECT_EQ(0.5, read.dt);
    EXPECT_EQ(2, *reinterpret_cast<int32_t*>(*read.y));  // the third has no room
    EXPECT_EQ(2.0, reinterpret_cast<double*>(ArrayElts(samples, read.y))[1]);

    auto& handle = *static_cast<UHandle*>(many.Data());
    ASSERT_EQ(0, SetArraySizeFromTDPtr(arrays, &handle, 1));
    *reinterpret_cast<int32_t*>(*handle) = 1;
    ASSERT_EQ(0, type.CopyData(value.Data(), ArrayElts(arrays, handle)));
    EXPECT_EQ(0, RTFIFOWriteWaveform(&array, many.Data(), 0, nullptr, 0, 0, 0));
    EXPECT_EQ(0, RTFIFOReadWaveform(&array, manyBack.Data(), 0, nullptr, 0, 0, 0));
    const UHandle result = *static_cast<UHandle*>(manyBack.Data());
    ASSERT_EQ(1, *reinterpret_cast<int32_t*>(*result));
    const auto& first = *reinterpret_cast<const WaveformRec*>(ArrayElts(arrays, result));
    const auto* const itsSamples = reinterpret_cast<const double*>(ArrayElts(samples, first.y));
    // Three samples were sent, but four are compared: the unused fourth place must read back as 0.
    EXPECT_EQ((std::vector<double>{1, 2, 3, 0}), std::vector<double>(itsSamples, itsSamples + 4));
    // A null refnum pointer gives the same error as a deleted refnum.
    EXPECT_EQ(-2206, RTFIFOReadWaveform(nullptr, back.Data(), 0, nullptr, 0, 0, 0));
}

TEST_F(RTFIFOThreadTest, WaveformsKeepTheirLengthWhateverTheirSamplesAre) {
    const StartTypes types;
    const StartWaveforms waveforms;
    ASSERT_EQ(0, RTFIFOSysInit());
    for (const int16_t kind :
         {kMDTInt8Waveform, kMDTInt16Waveform, kMDTFloat32Waveform, kMDTFloat64Waveform, kMDTComplexExtWaveform}) {
        const TDImpPtr type = MakeMeasureDataTD(kind).Canonical(), sample = WaveformSampleTD(type);
        uint32_t refnum = 0;
        // The record size stays 24 for every sample type; only the sample size passed after it
        // changes.
        ASSERT_EQ(0, RTFIFOCreateCore(type, 2, 1, 3, nullptr, 1, 24, sample.DataSize(), 0, true, false, nullptr,
                                      &refnum, nullptr, false))
            << kind;
        Value sent(type), read(type);
        UHandle* const y = &static_cast<WaveformRec*>(sent.Data())->y;
        // Going from 3 to 1 to 2 makes the reused target shrink and grow again, so a length left
        // over from an earlier read would show.
        for (const uint32_t count : {3, 1, 2}) {  // each takes the place of the one before
            ASSERT_EQ(0, SetArraySizeFromTDPtr(MakeArrayTD(1, sample), y, count));
            *reinterpret_cast<uint32_t*>(**y) = count;
            // Every byte is set to the count, for example 03 for three samples, so samples left
            // from an earlier round differ from the new ones.
            std::memset(ArrayElts(MakeArrayTD(1, sample), *y), int(count), count * sample.DataSize());
            EXPECT_EQ(0, RTFIFOWriteWaveform(&refnum, sent.Data(), 0, nullptr, 0, 0, 0));
            EXPECT_EQ(0, RTFIFOReadWaveform(&refnum, read.Data(), 0, nullptr, 0, 0, 0));
            // The record holds its samples through a handle, so comparing raw record bytes would
            // compare addresses instead of samples.
            EXPECT_EQ(Saved(type, sent.Data()), Saved(type, read.Data())) << kind;
        }
    }
}

TEST_F(RTFIFOThreadTest, ARefnumGoesWithItsProgram) {
    ASSERT_EQ(0, RTFIFOSysInit());
    ASSERT_EQ(0, InitCleanupProcManager());
    MgErr err;
    // The instrument pointer is merely a nonnull number and must not be dereferenced.
    const auto space = DataSpace::Create(&err, reinterpret_cast<VirtualInstrument*>(8), nullptr, nullptr);
    DSHeader* const header = space->Header();
    ASSERT_EQ(0, InitVIEntry(header));
    header->caller = &header->topQE;
    EContext context;
    context.currentElement = &header->topQE;
    SetCurrentEContext(&context);
    uint32_t refnums[2];
    for (uint32_t& refnum : refnums)
        EXPECT_EQ(0, RTFIFOCreate(header, 0, 2, 1, 0, nullptr, 0, 4, 0, 0, 1, nullptr, &refnum, nullptr));
    // One refnum is deleted by hand before the cleanup runs. Cleanup thus meets one that is
    // already gone and one still open, which it has to end.
    EXPECT_EQ(0, RTFIFODelete(&refnums[0], 0, 1));
    EXPECT_EQ(-2206, RTFIFODelete(&refnums[0], 0, 1));
    EXPECT_EQ("-", Read(refnums[1]));
    CallCleanupProcs(space.get());
    EXPECT_EQ("(-2206-)", Read(refnums[1]));
    // The context is a local variable, so it must stop being the current one before it goes out of
    // scope.
    SetCurrentEContext(nullptr);
    DisposeVIEntry(header);
    DisposeCleanupProcManager();
}

TEST_F(RTFIFOThreadTest, ProgramsWaitUntilTheyAreAborted) {
    ASSERT_EQ(0, RTFIFOSysInit());
    const uint32_t empty = New({.arrayOffset = 4}), full = New({.depth = 1, .arrayOffset = 4});
    EXPECT_EQ("+", Write(full, 1));
    using Transfer = MgErr (*)(uint32_t refnum, int32_t waitMs, uint8_t * noTransfer);
    const Transfer read = [](uint32_t refnum, int32_t waitMs, uint8_t* none) {
        int32_t value;
        return RTFIFORead(&refnum, &value, 0, none, waitMs, 0, 0);
    };
    const Transfer write = [](uint32_t refnum, int32_t waitMs, uint8_t* losesOldest) {
        const int32_t value = 2;
        return RTFIFOWrite(&refnum, &value, 0, losesOldest, waitMs, 0, 0);
    };
    const Transfer readArray = [](uint32_t refnum, int32_t waitMs, uint8_t* none) {
        UHandle array = nullptr;
        const MgErr err = RTFIFOReadArray(&refnum, &array, 0, none, waitMs, 0, 0);
        DSDisposeHandle(array);
        return err;
    };
    const Transfer writeArray = [](uint32_t refnum, int32_t waitMs, uint8_t* losesOldest) {
        return RTFIFOWriteArray(&refnum, nullptr, 0, losesOldest, waitMs, 0, 0);
    };
    const struct {
        Transfer transfer;
        uint32_t refnum;
    } waits[] = {{read, empty}, {write, full}, {readArray, empty}, {writeArray, full}};
    Program program({[](DSHeader*, QE*, int64_t) -> int64_t { return 0; }});
    const auto run = [&](Transfer transfer, uint32_t refnum, int32_t waitMs) {
        EContext context;
        context.currentElement = &program->topQE;
        SetCurrentEContext(&context);
        // For reads this is only a result. For writes the 1 also permits dropping the oldest
        // element, so an aborted write that still returns 1 proves it did not use that permission.
        uint8_t noTransfer = 1;
        EXPECT_EQ(0, transfer(refnum, waitMs, &noTransfer));
        SetCurrentEContext(nullptr);
        return noTransfer;
    };
    // -1 waits without limit and 1000000 ms is over 16 minutes, so in practice only the abort ends
    // either wait.
    for (const auto& [transfer, refnum] : waits)
        for (const int32_t waitMs : {-1, 1000000}) {
            // The previous round left this at 1, which would abort the new wait at once.
            program->topQE.rAction = 0;
            std::thread waiting([&] { EXPECT_EQ(1, run(transfer, refnum, waitMs)); });
            ThSleep(1);
            program->topQE.rAction = 1;
            waiting.join();
        }
    program->topQE.rAction = 0;
    // Running out of time on an empty FIFO is no error: the call returns 0 and only the flag tells
    // that nothing was read.
    EXPECT_EQ(1, run(read, empty, 150));
    EXPECT_EQ("1", Read(full)) << "aborted writers have left it";
    EXPECT_EQ("+", Write(full, 1));
    // Unlike an abort, a timeout does use the permission to drop: 2 replaces 1 in the single
    // place.
    EXPECT_EQ(0, run(write, full, 150)) << "it loses its oldest element when the time is over";
    EXPECT_EQ("2", Read(full));
}

TEST_F(RTFIFOThreadTest, LoopsPassAllElementsInOrder) {
    ASSERT_EQ(0, RTFIFOSysInit());
    constexpr int32_t kElements = 20000;
    // With 3 places for 20000 elements, the faster side keeps having to wait for the other.
    // Unlimited waits on both sides mean nothing is dropped, so the values must arrive as 0, 1, 2
    // and so on.
    const uint32_t refnum = New({.depth = 3});
    std::thread writer([refnum] {
        for (int32_t i = 0; i < kElements; i++) EXPECT_EQ(0, RTFIFOWrite(&refnum, &i, 0, nullptr, -1, 0, 0));
    });
    for (int32_t i = 0; i < kElements; i++) {
        int32_t value = -1;
        ASSERT_EQ(0, RTFIFORead(&refnum, &value, 0, nullptr, -1, 0, 0));
        ASSERT_EQ(i, value);
    }
    writer.join();

    // Who waits goes on when the refnum is deleted.
    std::atomic<bool> waits{false};
    std::thread reader([&] {
        int32_t value;
        waits = true;
        EXPECT_EQ(-2206, RTFIFORead(&refnum, &value, 0, nullptr, -1, 0, 0));
    });
    while (!waits) ThSleep(1);
    // The result does not depend on timing: a reader already waiting is released with -2206, and
    // one that arrives later finds the refnum gone and gets the same error.
    EXPECT_EQ(0, Delete(refnum));
    reader.join();
}

}  // namespace
