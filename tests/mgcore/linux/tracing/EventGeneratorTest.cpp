/*
 * Checks how raw kernel trace pages turn into log events, and how the logging calls operate the
 * kernel's tracing files. A folder of ordinary files replaces the tracing file system; the fixture
 * writes the format files there and points SetTraceRoot at it before a test runs. The helpers
 * build binary input from the inside out, an entry within a Record within a Page, which Trace
 * stores for one processor; Events then reads everything back as text.
 */
#include "mgcore/linux/tracing/EventGenerator.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "DebugCapture.h"
#include "TestApp.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/linux/tracing/TraceFiles.h"
#include "qxrt/EventLog.h"

namespace LinuxTracing {
namespace {

using Bytes = std::string;

template <class T>
void Put(Bytes* out, T value) {
    out->append(reinterpret_cast<const char*>(&value), sizeof value);
}

// A data record: u32 type and time delta, then the data.
Bytes Record(uint32_t delta, Bytes data) {
    Bytes record;
    data.resize((data.size() + 3) / 4 * 4);
    // The low five bits of the first word hold the type, the rest the delta. Types 1 to 28 are the
    // length in words; longer data get type 0 and a length word that counts its own 4 bytes. A
    // Switch entry has 72 bytes, so with a delta of 10 the word is 10 << 5 | 18 = 338. Data must
    // not be empty, since type 0 promises a length word.
    if (data.size() <= 28 * 4) {
        Put<uint32_t>(&record, delta << 5 | static_cast<uint32_t>(data.size() / 4));
    } else {
        Put<uint32_t>(&record, delta << 5);
        Put<uint32_t>(&record, static_cast<uint32_t>(data.size() + 4));
    }
    return record + data;
}

Bytes Page(uint64_t time, const Bytes& records, uint64_t commit = 0) {
    Bytes page;
    Put(&page, time);
    Put<uint64_t>(&page, commit ? commit : records.size());
    page += records;
    page.resize(4096);
    return page;
}

Bytes Header(uint16_t type, int32_t thread) {
    Bytes entry;
    Put<uint32_t>(&entry, type);
    Put(&entry, thread);
    Put<uint64_t>(&entry, 0);
    return entry;
}

void PutName(Bytes* out, const char* name) {
    // A name fills exactly 16 bytes: resize pads it with zeros or cuts it.
    const size_t end = out->size() + 16;
    *out += name;
    out->resize(end);
}

Bytes Switch(const char* from, int32_t fromThread, bool sleeps, const char* to, int32_t toThread) {
    Bytes entry = Header(101, fromThread);
    PutName(&entry, from);
    Put(&entry, fromThread);
    Put<int32_t>(&entry, 120);
    // 1 marks a thread that went to sleep, 0 one that was replaced while it could still run.
    Put<int64_t>(&entry, sleeps);
    PutName(&entry, to);
    Put(&entry, toThread);
    Put<int32_t>(&entry, 5);
    return entry;
}

Bytes Own(int32_t thread, uint32_t code, const Bytes& data) {
    Bytes entry = Header(104, thread);
    Put<uint64_t>(&entry, 0x71787274);
    Put<uint64_t>(&entry, 0);
    Put(&entry, code);
    return entry + data;
}

class EventGeneratorTest : public testing::Test {
protected:
    EventGeneratorTest() {
        m_app.realTime = true;
        const char* const formats[] = {"sched/sched_switch", "sched/sched_pi_setprio", "ftrace/print", "ftrace/bprint"};
        // The IDs count up from 101 in the order of the list, and the 101 in Switch and the 104 in
        // Own depend on it.
        for (int i = 0; i < 4; i++)
            Write(std::string("/tracing/events/") + formats[i] + "/format",
                  "name: x\nID: " + std::to_string(101 + i) + "\n");
        SetTraceRoot(m_root.c_str());
    }
    ~EventGeneratorTest() override {
        SetTraceRoot("");
        std::filesystem::remove_all(m_root);
    }
    void Write(const std::string& name, const Bytes& bytes) {
        const std::string path = m_root + "/sys/kernel/debug" + name;
        std::filesystem::create_directories(std::filesystem::path(path).parent_path());
        std::ofstream(path) << bytes;
    }
    Bytes Read(const std::string& name) {
        std::ifstream file(m_root + "/sys/kernel/debug" + name);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    void Trace(int cpu, const Bytes& pages) {
        Write("/tracing/per_cpu/cpu" + std::to_string(cpu) + "/trace_pipe_raw", pages);
    }
    // All events as "id@time thread(parameters)cpu".
    std::vector<std::string> Events() {
        std::vector<std::string> all;
        const AutoDSHandle<uint32_t**> params(reinterpret_cast<uint32_t**>(DSNewHClr(4)));
        uint32_t id, high, low, thread, count;
        // Only the first call resets the enumeration. An ID of 0 ends it, and the limit on the
        // number of events stops a loop that would not end.
        for (int32_t reset = 1;; reset = 0) {
            if (!EventLoggingEnumLogEntry(reset, &id, &high, &low, &thread, &count, params.Get())) return {"none"};
            if (!id || all.size() > 100) return all;
            // The first word is the index of the last one, which is the processor; the parameters
            // lie in between. So 4, a, b, c, 0 is shown as (a,b,c,)0.
            const uint32_t* words = *params;
            std::string text = std::to_string(id & 0x7FFFFFFF) + "@" + std::to_string(uint64_t{high} << 32 | low) +
                               " " + std::to_string(static_cast<int32_t>(thread)) + "(";
            for (uint32_t i = 1; i < words[0]; i++) text += std::to_string(static_cast<int32_t>(words[i])) + ",";
            all.push_back(text + ")" + std::to_string(words[words[0]]));
        }
    }

    TestApp m_app;
    std::string m_root = testing::TempDir() + "trace" + std::to_string(getpid());
};

TEST_F(EventGeneratorTest, MergesTheProcessorsByTime) {
    // Deltas add up within a page: 1000 + 10 is the first switch, 1010 + 20 the second. A switch
    // yields 6 for the thread that gets the processor and 1286 for one that went to sleep; 1288
    // appears as thread 7 resumes. Thread 9 could still run, so it gets no 1286. The idle thread
    // of processor 1 is shown as -2, that of processor 0 as -1.
    Trace(0, Page(1000,
                  Record(10, Switch("work", 7, true, "other", 8)) + Record(20, Switch("other", 8, true, "work", 7))) +
                 Page(5000, Record(0, Own(7, 300, "0123456789"))));
    Trace(1, Page(1030, Record(0, Own(9, 301, "")) + Record(0, Switch("work", 9, false, "swapper/1", 0))));
    EXPECT_EQ((std::vector<std::string>{
                  "6@1010 8()0",
                  "1286@1010 7()0",
                  "6@1030 7()0",  // on equal times the lower processor comes first
                  "1288@1030 7()0",
                  "1286@1030 8()0",
                  "301@1030 9()1",
                  "6@1030 -2()1",
                  "300@5000 7(858927408,926299444,14648,)0",
              }),
              Events());
}

TEST_F(EventGeneratorTest, ShowsDamagedPagesAsAThread) {
    const Bytes good = Record(0, Own(7, 300, ""));
    Bytes tooLong = Record(5, Own(7, 301, ""));
    tooLong[0] = 28;  // words, of which the page has fewer
    // The second page claims 5000 bytes, more than a page holds, and is skipped whole; of the
    // third only the last record is lost. Thread 40000 covers the time from the last good event to
    // the next good page: 1000 to 3000, then 3000 to 4000.
    Trace(0, Page(1000, good) + Page(2000, good, 5000) + Page(3000, good + tooLong) + Page(4000, good));
    DebugCapture capture;
    EXPECT_EQ((std::vector<std::string>{"300@1000 7()0", "1288@1000 40000()0", "1286@3000 40000()0", "300@3000 7()0",
                                        "1288@3000 40000()0", "1286@4000 40000()0", "300@4000 7()0"}),
              Events());
    EXPECT_TRUE(capture.Has(kDWarn, "EventGenerator cpu=0 err=116 m_page.commit > PAGE_SIZE_BYTES"));
}

TEST_F(EventGeneratorTest, ReadsLongTimesAndTheThreadList) {
    Bytes extend;
    // Type 30 adds a long delta, 5 + (2 << 27) = 268435461, to the page time 1. Type 31 sets the
    // time outright: 7 + (100 << 27) = 13421772807, and the next delta of 1 gives the time of the
    // second event.
    Put<uint32_t>(&extend, 5 << 5 | 30);
    Put<uint32_t>(&extend, 2);
    Bytes stamp;
    Put<uint32_t>(&stamp, 7 << 5 | 31);
    Put<uint32_t>(&stamp, 100);
    Trace(0, Page(1, extend + Record(0, Switch("swapper", 0, false, "abcde", 7)) + stamp + Record(1, Own(7, 20, ""))));
    const std::vector<std::string> events = Events();
    ASSERT_EQ(2u, events.size());
    EXPECT_EQ("6@268435462 7()0", events[0]);
    // 7, class 15, "abcde (7)"; then the idle task, class -15, "Null Thread [CPU 0]".
    EXPECT_EQ(
        "20@13421772808 7(7,15,9,1684234849,925376613,41,-1,-15,19,1819047246,1919439904,543449445,1431323483,"
        "6107168,)0",
        events[1]);
}

TEST_F(EventGeneratorTest, ControlsTheKernel) {
    // The "?" shows later whether a call has written to a file or emptied it.
    for (const char* name :
         {"/tracing/buffer_size_kb", "/tracing/tracing_on", "/tracing/trace",
          "/tracing/events/sched/sched_switch/enable", "/tracing/events/sched/sched_pi_setprio/enable",
          "/tracing/events/ftrace/enable", "/tracing/trace_zd_vrq_marker"})
        Write(name, "?");
    Write("/tracing/per_cpu/cpu0/stats", "entries: 0\noverrun: 5\n");
    EventLoggingInit(1);
    int32_t size = 4096 * 1024;
    EventLoggingConfigure(1, 1, 0, &size);
    EXPECT_EQ(262144, size);  // applied before
    EventLoggingSetFlags(0, 2);
    EXPECT_EQ("1", Read("/tracing/events/sched/sched_switch/enable"));
    EXPECT_EQ("0", Read("/tracing/events/sched/sched_pi_setprio/enable"));
    // These flags replace the former ones, so the events of switches are turned off again.
    EventLoggingSetFlags(0x10000, 0);
    EXPECT_EQ("0", Read("/tracing/events/sched/sched_switch/enable"));
    EXPECT_EQ("1", Read("/tracing/events/sched/sched_pi_setprio/enable"));

    EventLoggingEnable(1);
    EXPECT_EQ("1", Read("/tracing/tracing_on"));
    EXPECT_EQ("", Read("/tracing/trace"));
    EXPECT_EQ(20u, EventLoggingLogUserEvent(100, 6, 1, 2, 3, 4, 5, 6));
    DebugCapture capture;
    EXPECT_EQ(UINT32_MAX, EventLoggingLogUserBuffer(100, 4077, ""));
    // The result counts 4 bytes more than the data. 4076 bytes are the most that one call takes;
    // with one more it returns UINT32_MAX.
    EXPECT_EQ(4080u, EventLoggingLogUserBuffer(100, 4076, Bytes(4076, 'x').data()));
    DSDisposePtr(DSNewPtr(5000));
    EXPECT_NE(Bytes::npos, Read("/tracing/trace_zd_vrq_marker").find(Bytes("\x06\2\0\0\x08\2\0\0", 8)));
    EventLoggingShutdown();
    EXPECT_EQ("0", Read("/tracing/tracing_on"));
    EXPECT_EQ(0u, EventLoggingLogUserEvent(100, 0));

    m_app.realTime = false;
    EXPECT_EQ((std::vector<std::string>{"none"}), Events());
}

TEST_F(EventGeneratorTest, AllocationsAreSilentWithoutAMarker) {
    EventLoggingInit(0);
    EventLoggingSetFlags(0x10000, 0);  // asks for the events of memory
    EventLoggingEnable(1);
    {
        // This test has not created the marker file, so the events of these two calls have nowhere
        // to go, which must not cause a message.
        DebugCapture capture;
        DSDisposePtr(DSNewPtr(5000));
        EXPECT_EQ(0u, DebugCapture::Messages().size());
    }
    EventLoggingShutdown();
}

}  // namespace
}  // namespace LinuxTracing
