// Programs that share variables through their nodes, as compiled code does: by the routines of module 45.
#include <cstring>
#include <thread>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "Texts.h"
#include "data/StartWaveforms.h"
#include "execsys/Above.h"
#include "execsys/GencodeCallbacksRegistry.h"
#include "execsys/Programs.h"
#include "qxrt/RealTimeFIFOs.h"
#include "qxrt/Variables.h"
#include "sync/RTFIFO.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/Values.h"
#include "typedesc/DSTM.h"
#include "variable/NetworkVariable.h"
#include "variable/NodeRoutines.h"
#include "variable/TaggerForTests.h"
#include "variable/VariableManager.h"

namespace {

using namespace zd::variable;

// Finds a routine by its number and calls it. The reference has the module in its upper half, so
// index 7 gives 45 * 65536 + 7 = 2949127. The function type is made from the arguments as they are
// passed, so their types must match the routine's exactly; this is why callers write 0u or
// uint64_t{0} and not a plain 0.
template <class... Arguments>
MgErr Call(uint32_t index, Arguments... arguments) {
    const uint32_t reference = 45 << 16 | index;
    gencode::Routine routine;
    EXPECT_EQ(0, ResolveGencodeCallback(&reference, &routine));
    return reinterpret_cast<MgErr (*)(Arguments...)>(routine)(arguments...);
}

// A node of a program, from loading to unloading.
class Node {
public:
    // Links, creates and reserves the node. The results of linking and reserving are kept and not
    // checked here, since some tests want them to fail. Creating must answer 0 even after a failed
    // link, and it may then leave no node, in which case nothing is reserved.
    Node(DSHeader* program, const zd::pemso::Guid& guid, const TDImpPtr& type, const char* url, const void* config,
         uint32_t configBytes, bool writes)
        : m_program(program) {
        m_linked = LinkVariableNode(1, guid, type, url, config, configBytes, &m_info);
        const uint64_t configuration = 0;
        EXPECT_EQ(0, Call(0, uint32_t{writes}, 0u, 0u, &configuration, m_info, &m_node));
        if (m_node) m_reserved = Call(3, program, 0u, m_node);
    }
    ~Node() {
        if (m_node) {
            // Releasing a reservation has to give the same answer as making it did: 0 after
            // success, and 1072 for the time-triggered node that couldn't be reserved.
            EXPECT_EQ(m_reserved, Call(4, m_program, 0u, m_node));
            EXPECT_EQ(0, Call(2, m_node));
        }
        UnlinkVariableNode(m_info);
    }
    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;
    MgErr Read(void* value, ATime128* time = nullptr) {
        // The 0u is the index of the value's type in the program's type map. NewProgram adds one
        // type, so it is the first.
        return Call(7, m_program, 0u, m_node, value, time, &failed, uint64_t{0});
    }
    MgErr Write(const void* value) { return Call(8, m_program, 0u, m_node, value, &failed, uint64_t{0}); }
    VariableNode* operator->() const { return m_node; }
    VariableNode* Get() const { return m_node; }
    MgErr Linked() const { return m_linked; }
    MgErr Reserved() const { return m_reserved; }
    // Starts at 7, so that a test can tell a stored 0 or 1 from no answer at all.
    uint32_t failed = 7;

private:
    DSHeader* const m_program;
    const RunTimeInfo* m_info = nullptr;
    VariableNode* m_node = nullptr;
    MgErr m_linked = 0, m_reserved = 0;
};

// Gives tests the routines, the variable service and programs with a type map. The callbacks are
// set up in the constructor because Call resolves its routines through them.
class SharedVariablesThreadTest : public ExecSystemThreadTest {
protected:
    SharedVariablesThreadTest() {
        MGSetAppPath((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/qxrt").c_str());
        EXPECT_EQ(0, InitGencodeCallbacks());
        EXPECT_EQ(0, GetVariableService()->Acquire());
    }
    ~SharedVariablesThreadTest() override {
        // Running programs use variables, so the execution system ends before the variable service
        // is released.
        FinishExec();
        GetVariableService()->Release();
        MGSetAppPath(nullptr);
    }
    // A program whose values are of one type.
    std::unique_ptr<Program> NewProgram(RunProc code, const TDImpPtr& type) {
        auto program = std::make_unique<Program>(std::vector<RunProc>{code});
        uint32_t index;
        // The program gets a bare pointer to its type map, so the fixture owns the map. Each one
        // is allocated separately and keeps its address when the vector grows.
        m_maps.push_back(std::make_unique<DSTM>());
        EXPECT_EQ(0, m_maps.back()->AddTD(type, 0, &index));
        (*program)->typeMap = m_maps.back().get();
        return program;
    }
    StartTypes m_types;
    StartWaveforms m_waveforms;
    std::vector<std::unique_ptr<DSTM>> m_maps;
};

// Code for programs that aren't run: the test calls the routines itself and needs the program just
// for its header and types.
int64_t DoNothing(DSHeader*, QE*, int64_t) {
    return 0;
}

// ---- Two programs run at the same time: one writes texts and numbers that belong together, the other reads.

std::atomic<bool> gStop;
// The node's configuration of one byte. 0 means a value without a time, and the test that sets it
// to 1 gets room for the time behind the value.
constexpr uint8_t kNoTime[1] = {0};

// The code of both programs. Run procedures are plain functions without a context, so the nodes
// reach them through static pointers, set before the programs are queued. A negative result makes
// the program run again with that number as its next state, and 0 ends it.
struct Texts {
    static Node* node;  // of the writer, then of the reader
    static Node* reader;
    static int64_t Write(DSHeader*, QE*, int64_t state) {
        void* value = nullptr;
        Call(1, node->Get(), &value);
        // A text repeats one letter, and length and letter both follow from the state: state 42
        // gives 42 * 7 % 300 = 294 times the letter 'a' + 16, which is 'q'. Pieces of two texts
        // would show as different letters.
        const std::string text(static_cast<size_t>(state) * 7 % 300, static_cast<char>('a' + state % 26));
        LongText made(text);
        // Calls 5 and 6 enclose the access to the shared value. The new text is made before and
        // just swapped in here, so the reader waits briefly. The old text passes to made, which
        // goes out of scope after call 6.
        Call(5, node->Get());
        std::swap(*static_cast<LStrHandle*>(value), *made.Var());
        Call(6, node->Get());
        if (state < 3000) return -(state + 1);
        // Set when the last text is in place. The reader runs until it sees this, so it overlaps
        // with the writer's whole run.
        gStop = true;
        gDone++;
        return 0;
    }
    static int64_t Read(DSHeader*, QE*, int64_t state) {
        void* value = nullptr;
        Call(1, reader->Get(), &value);
        Call(5, reader->Get());
        // The text is copied between calls 5 and 6, as the writer may swap its handle away right
        // after. The check can then take its time.
        const std::string text = StrOf(*static_cast<LStrHandle*>(value));
        Call(6, reader->Get());
        // Holds when no character differs from the first one. "(null)" is what StrOf gives as long
        // as nothing has been written.
        EXPECT_TRUE(text == "(null)" || text.find_first_not_of(text.substr(0, 1)) == std::string::npos) << text;
        if (!gStop) return -state;
        gDone++;
        return 0;
    }
};
Node *Texts::node, *Texts::reader;

TEST_F(SharedVariablesThreadTest, TwoRunningProgramsShareAText) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    // The flag is global and may still be set if the test runs more than once in a process.
    gStop = false;
    const TDImpPtr type = GetStringTDR();
    const auto writer = NewProgram(Texts::Write, type), reader = NewProgram(Texts::Read, type);
    // Both nodes name the same path, and this alone makes them share one value.
    Node written(writer->Get(), kGlobalInterface, type, "\\\\.\\Lib\\Text", kNoTime, 1, true);
    Node read(reader->Get(), kGlobalInterface, type, "\\\\.\\Lib\\Text", kNoTime, 1, false);
    Texts::node = &written;
    Texts::reader = &read;
    EnQRunQ(&(*writer)->topQE);
    EnQRunQ(&(*reader)->topQE);
    // Waits for the end of both programs. The nodes are locals whose addresses the programs use,
    // so they mustn't go out of scope earlier.
    WaitFor(2);
    void* value = nullptr;
    Call(1, read.Get(), &value);
    // The value must be the one of the last state, 3000, since the writer stops there and nobody
    // writes afterwards.
    EXPECT_EQ(std::string(3000 * 7 % 300, 'a' + 3000 % 26), StrOf(*static_cast<LStrHandle*>(value)));
}

// Four threads write and read one number through nodes of their own, without calls 5 and 6. A
// reader may get the value of another thread, but it has to be a whole one.
TEST_F(SharedVariablesThreadTest, ValuesOf8BytesAreNeverTorn) {
    const TDImpPtr type = GetFloat64TDR();
    const auto program = NewProgram(DoNothing, type);
    std::vector<std::thread> threads;
    for (uint64_t i = 1; i <= 4; i++) {
        threads.emplace_back([&, i] {
            Node node(program->Get(), kGlobal8ByteInterface, type, "\\\\.\\Lib\\Number", kNoTime, 1, true);
            // Both halves hold the thread's number, 0x0000000300000003 for thread 3. Halves that
            // differ would come from two different writes.
            const uint64_t own = i << 32 | i;
            for (int32_t n = 0; n < 5000; n++) {
                // Starting from 1, the halves are 0 and 1, so a read that stores nothing fails the
                // comparison too.
                uint64_t read = 1;
                EXPECT_EQ(0, node.Write(&own));
                EXPECT_EQ(0, node.Read(&read));
                EXPECT_EQ(read >> 32, read & 0xFFFFFFFF);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    const Node text(program->Get(), kGlobal8ByteInterface, GetStringTDR(), "\\\\.\\Lib\\Text", kNoTime, 1, true);
    // A text isn't a value of 8 bytes, so this interface refuses it while linking.
    EXPECT_EQ(42, text.Linked());
    const Node shortRecord(program->Get(), kNetworkInterface, type, "\\\\.\\Lib\\Text", kNoTime, 1, true);
    // The type is fine here, but one byte is too short for the configuration record of a network
    // variable, which other tests pass with 16 bytes.
    EXPECT_EQ(42, shortRecord.Linked());
}

TEST_F(SharedVariablesThreadTest, AValueMayHaveItsTimeBehindIt) {
    const auto program = NewProgram(DoNothing, GetInt8TDR());
    const uint8_t config[] = {1};
    const Node node(program->Get(), kGlobalInterface, GetInt8TDR(), "\\\\.\\Lib\\Small", config, 1, false);
    void* value = nullptr;
    Call(1, node.Get(), &value);
    // The number takes one byte, rounded up to 8, and the time behind it 16, which makes 24. A new
    // variable has zeros in both.
    EXPECT_EQ(24, std::count(static_cast<uint8_t*>(value), static_cast<uint8_t*>(value) + 24, 0));
}

TEST_F(SharedVariablesThreadTest, NodesWithoutAVariableAnswer42) {
    const auto program = NewProgram(DoNothing, GetInt8TDR());
    DebugCapture capture;
    // A typed null pointer, because Call derives the parameter's type from it. The routines must
    // notice it themselves: they answer 42, and the read also sets failed.
    VariableNode* const none = nullptr;
    uint32_t failed = 0;
    int64_t value = 0;
    MagicCookie handler = 1;
    EXPECT_EQ(42, Call(3, program->Get(), 0u, none));
    EXPECT_TRUE(capture.Has(3, "SharedVariableNode didn't get patched to DS, nodeP=0x0000000000000000"));
    EXPECT_EQ(42, Call(7, program->Get(), 0u, none, &value, nullptr, &failed, uint64_t{0}));
    EXPECT_EQ(1u, failed);
    EXPECT_EQ(42, Call(10, none, &handler, nullptr));
    const Node triggered(program->Get(), kTimeTriggeredInterface, GetInt8TDR(), "x", kNoTime, 1, false);
    // Such a node can be linked and created, and it is the reservation that fails.
    EXPECT_EQ(1072, triggered.Reserved());
}

// ---- Real-time variables of one value

struct RTConfig {
    uint8_t hasTime = 1, reserved[7] = {};
    uint32_t bufferLength = 1, arrayLength = 0, points = 0;
};

// Whatever is written, the reader gets arrays of the configured 10 elements: longer ones are cut
// and shorter ones are filled up with zeros.
TEST_F(SharedVariablesThreadTest, RealTimeArraysHaveOneLength) {
    const TDImpPtr type = GetFloat64ArrayTDR();
    const auto program = NewProgram(DoNothing, type);
    RTConfig config;
    config.arrayLength = 10;
    const auto node = [&](bool writes) {
        return std::make_unique<Node>(program->Get(), kRTGlobalInterface, type, "\\\\.\\Lib\\Row", &config, 20, writes);
    };
    const auto writer = node(true), reader = node(false);
    Value four(type), read(type);
    auto* const source = static_cast<UHandle*>(four.Data());
    auto* const result = static_cast<UHandle*>(read.Data());
    // Sets the room and then the count, which SetArraySizeFromTDPtr leaves to the caller. The
    // elements are 1, 2, 3 and so on, so a sum shows which of them arrived.
    const auto fill = [&](int32_t count) {
        ASSERT_EQ(0, SetArraySizeFromTDPtr(type, source, static_cast<size_t>(count)));
        *reinterpret_cast<int32_t*>(**source) = count;
        for (int32_t i = 0; i < count; i++) reinterpret_cast<double*>(ArrayElts(type, *source))[i] = i + 1;
    };
    const auto sum = [&] {
        double all = 0;
        for (int32_t i = 0; i < *reinterpret_cast<int32_t*>(**result); i++)
            all += reinterpret_cast<double*>(ArrayElts(type, *result))[i];
        return std::pair(*reinterpret_cast<int32_t*>(**result), all);
    };
    ATime128 time = {};
    // Reading before any write gives a code, but not a failure: failed is 0 and the array still
    // arrives with 10 zeros.
    EXPECT_EQ(static_cast<MgErr>(0x8BBB0006), reader->Read(result));  // nobody has written
    EXPECT_EQ(0u, reader->failed);
    EXPECT_EQ(std::pair(10, 0.0), sum());
    fill(12);
    EXPECT_EQ(0, writer->Write(source));
    EXPECT_EQ(0, reader->Read(result, &time));
    // Twelve elements were written and the first ten arrive: 1 + 2 + ... + 10 = 55.
    EXPECT_EQ(std::pair(10, 55.0), sum());
    EXPECT_NE(0, ATime128GetSeconds(&time));
    // The program has shortened its array, and the room for it.
    ASSERT_EQ(0, DSSetHandleSize(*result, 16));
    *reinterpret_cast<int32_t*>(**result) = 1;
    fill(4);
    EXPECT_EQ(0, writer->Write(source));
    EXPECT_EQ(0, reader->Read(result));
    // 1 + 2 + 3 + 4 = 10 over ten elements. Had the last six kept their values from the earlier
    // write, the sum would be 55 again.
    EXPECT_EQ(std::pair(10, 10.0), sum());
}

// Three writers and three readers use one array at once. What counts is that a successful read
// returns the row of a single write.
TEST_F(SharedVariablesThreadTest, RealTimeWritersAndReadersDontWait) {
    const TDImpPtr type = GetFloat64ArrayTDR();
    const auto program = NewProgram(DoNothing, type);
    RTConfig config;
    config.arrayLength = 64;
    std::atomic<int32_t> writersLeft{3};
    std::vector<std::thread> threads;
    // Keeps the variable in use for the whole test, while the nodes of the threads come and go.
    const Node holds(program->Get(), kRTGlobalInterface, type, "\\\\.\\Lib\\Row", &config, 20, true);
    for (int32_t i = 0; i < 6; i++) {
        threads.emplace_back([&, i] {
            const bool writes = i < 3;
            Node node(program->Get(), kRTGlobalInterface, type, "\\\\.\\Lib\\Row", &config, 20, writes);
            Value value(type);
            auto* const array = static_cast<UHandle*>(value.Data());
            EXPECT_EQ(0, SetArraySizeFromTDPtr(type, array, 64));
            *reinterpret_cast<int32_t*>(**array) = 64;
            auto* row = reinterpret_cast<double*>(ArrayElts(type, *array));
            // Writers do 3000 rounds. Readers go on until the last writer has finished, so they
            // read under load for as long as there is any.
            for (int32_t n = 0; writes ? n < 3000 : writersLeft > 0; n++) {
                if (writes) {
                    // The row gets one number that names round and writer: round 7 of writer 2
                    // gives 72. A row made of two writes would hold two different numbers.
                    std::fill(row, row + 64, n * 10 + i);
                    EXPECT_EQ(0, node.Write(array));
                } else if (!node.Read(array)) {
                    // The read may have moved the array, so the address of its first element is
                    // taken again.
                    row = reinterpret_cast<double*>(ArrayElts(type, *array));
                    for (int32_t k = 1; k < 64; k++) ASSERT_EQ(row[0], row[k]);
                }
            }
            // Subtracts 1 for a writer and 0 for a reader.
            writersLeft -= writes;
        });
    }
    for (std::thread& thread : threads) thread.join();
}

// Runs the same steps on a single waveform and on an array of one waveform, since both must keep
// the configured number of points.
TEST_F(SharedVariablesThreadTest, RealTimeWaveformsAndArraysOfOne) {
    const TDImpPtr waveform = MakeFloat64WaveformTD(), samples = GetFloat64ArrayTDR();
    for (const TDImpPtr& type : {waveform, MakeArrayTD(1, waveform)}) {
        const auto program = NewProgram(DoNothing, type);
        RTConfig config;
        config.arrayLength = 1;
        config.points = 3;
        Node writer(program->Get(), kRTGlobalInterface, type, "\\\\.\\Lib\\Wave", &config, 20, true);
        Node reader(program->Get(), kRTGlobalInterface, type, "\\\\.\\Lib\\Wave", &config, 20, false);
        Value written(type), read(type);
        // Gives the waveform inside a value: the first element of the array, or the value itself.
        // For an array it has to be called after the size is set, because the elements may move.
        const auto first = [&](Value& value) {
            return type.IsArray()
                       ? reinterpret_cast<WaveformRec*>(ArrayElts(type, *static_cast<UHandle*>(value.Data())))
                       : static_cast<WaveformRec*>(value.Data());
        };
        if (type.IsArray()) {
            auto* const array = static_cast<UHandle*>(written.Data());
            ASSERT_EQ(0, SetArraySizeFromTDPtr(type, array, 1));
            *reinterpret_cast<int32_t*>(**array) = 1;
        }
        WaveformRec* const source = first(written);
        source->dt = 0.25;
        // Five samples, 0 to 4, go into a variable of three points. The reader gets 0, 1 and 2, so
        // the sample at index 2 is 2.0.
        ASSERT_EQ(0, SetArraySizeFromTDPtr(samples, &source->y, 5));
        *reinterpret_cast<int32_t*>(*source->y) = 5;
        for (int32_t i = 0; i < 5; i++) reinterpret_cast<double*>(ArrayElts(samples, source->y))[i] = i;
        EXPECT_EQ(0, writer.Write(written.Data()));
        EXPECT_EQ(0, reader.Read(read.Data()));
        const WaveformRec* const result = first(read);
        EXPECT_EQ(0.25, result->dt);
        EXPECT_EQ(3, *reinterpret_cast<int32_t*>(*result->y));
        EXPECT_EQ(2.0, reinterpret_cast<double*>(ArrayElts(samples, result->y))[2]);
    }
    const TDImpPtr many = MakeArrayTD(1, waveform);
    const auto program = NewProgram(DoNothing, many);
    // (2^30 - 3) samples of 8 bytes and 24 bytes for the rest of a waveform make 2^33 bytes, and
    // 2^31 of them make 2^64. A 64-bit size would wrap round to 0, so linking must notice this and
    // answer 2.
    RTConfig wraps;  // 2^64 bytes
    wraps.arrayLength = 0x80000000;
    wraps.points = 0x3FFFFFFD;
    const Node none(program->Get(), kRTGlobalInterface, many, "\\\\.\\Lib\\Huge", &wraps, 20, true);
    EXPECT_EQ(2, none.Linked());
}

// ---- Variables of the network

class NetworkVariablesThreadTest : public SharedVariablesThreadTest {
protected:
    // Comes before m_counts, whose initial value is taken from it. The counts let tests see when
    // connections and subscriptions are opened and given up.
    const TaggerForTests m_tagger;
    const GetTaggerCountsProc m_counts = m_tagger.counts;
    const NetworkConfig m_config = {nullptr, 0xFFFFFFFF, 1};
};

TEST_F(NetworkVariablesThreadTest, ProgramsShareValuesByPath) {
    const TDImpPtr type = GetStringTDR();
    const auto program = NewProgram(DoNothing, type), other = NewProgram(DoNothing, GetFloat64TDR());
    {
        // The localhost path and the one with a dot lead to the same variable, as the reader gets
        // what this node writes.
        Node writer(program->Get(), kNetworkInterface, type, "\\\\localhost\\Lib\\Text", &m_config, 16, true);
        Node reader(program->Get(), kNetworkInterface, type, "\\\\.\\Lib\\Text", &m_config, 16, false);
        Node number(other->Get(), kNetworkInterface, GetFloat64TDR(), "\\\\.\\Lib\\Text", &m_config, 16, false);
        Node away(program->Get(), kNetworkInterface, type, "\\\\192.0.2.1\\Lib\\Text", &m_config, 16, false);
        // Four nodes make three connections. After the block, when the nodes are gone, the count
        // has to be 0.
        EXPECT_EQ(4u, m_counts().connections + 1);
        LongText sent("hello"), got;
        ATime128 time = {};
        double none = 5;
        EXPECT_EQ(0, writer.Write(sent.Var()));
        EXPECT_EQ(0, reader.Read(got.Var(), &time));
        EXPECT_EQ("hello", got.Str());
        EXPECT_NE(0, ATime128GetSeconds(&time));
        // A node of another type can be linked to the variable. The mismatch shows when the text
        // is read as a number, and failed is set.
        EXPECT_EQ(static_cast<MgErr>(0x8BBB004B), number.Read(&none));
        EXPECT_EQ(1u, number.failed);
        EXPECT_EQ(static_cast<MgErr>(0x8BBB0061), away.Read(got.Var()));
        EXPECT_EQ(1u, away.failed);
        MagicCookie handler = 0;
        // Registers the program's queue element with the node and gets a handler other than 0,
        // which call 11 then takes back.
        EXPECT_EQ(0, Call(10, reader.Get(), &handler, &(*program)->topQE));
        EXPECT_NE(0u, handler);
        EXPECT_EQ(0, Call(11, handler));
    }
    EXPECT_EQ(0u, m_counts().connections);
}

TEST_F(NetworkVariablesThreadTest, RealTimeVariablesGoThroughTheirFIFO) {
    // The path is switched for setting up the FIFOs and then put back to the folder that the
    // fixture uses for the variables.
    MGSetAppPath((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "standins/qxrt").c_str());
    EXPECT_EQ(0, GetRealTimeFIFOsService()->Acquire());
    EXPECT_EQ(0, RTFIFOSysInit());
    MGSetAppPath((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/qxrt").c_str());
    const TDImpPtr type = GetFloat64TDR();
    const auto program = NewProgram(DoNothing, type);
    const uint32_t config[10] = {0, 0, 1, 1, 0, 0, 4, 0, 0};
    // Does one transfer with a new node: call 12 gives a FIFO's refnum, the value goes through
    // that FIFO, and call 13 gives it back. The subscription exists in between.
    const auto pass = [&](bool writes, double* value) {
        Node node(program->Get(), kRTNetworkInterface, type, "\\\\.\\Lib\\Level", config, 36, writes);
        uint32_t refnum = 0, failed = 7;
        MgErr error = 7;
        EXPECT_EQ(0, Call(12, program->Get(), 0u, node.Get(), nullptr, &refnum, &failed, &error, uint8_t{0}, 0u));
        EXPECT_EQ(1u, m_counts().subscriptions);
        EXPECT_EQ(0, writes ? RTFIFOWrite(&refnum, value, 0, nullptr, 0, 0, 0)
                            : RTFIFORead(&refnum, value, 0, nullptr, 0, 0, 0));
        EXPECT_EQ(0, Call(13, node.Get(), refnum));
        EXPECT_EQ(0, Call(13, node.Get(), refnum));  // a second release finds nothing
    };
    // Holds the variable by a plain network node. The node of the first pass is gone before the
    // second starts, and the 2.5 has to last until then.
    const Node keeps(program->Get(), kNetworkInterface, type, "\\\\.\\Lib\\Level", &m_config, 16, false);
    double level = 2.5, read = 0;
    pass(true, &level);
    pass(false, &read);
    EXPECT_EQ(2.5, read);
    // The subscriptions ended with the passes, although this test still has a node for the
    // variable.
    EXPECT_EQ(0u, m_counts().subscriptions);
    GetRealTimeFIFOsService()->Release();
}

TEST_F(NetworkVariablesThreadTest, DeployingTellsThatItCant) {
    Variable variable = VariableManager::Instance().NewVariable();
    variable.SetName("Level");
    variable.SetAttribute("Network:UseBinding", "True");
    variable.SetAttribute("Network:ProjectBinding", "True");
    variable.SetAttribute("Network:ProjectPath", "Lib/Other");
    // Applied after the attributes are set, so the type finds the binding already in place.
    ASSERT_EQ(0, VariableManager::Instance().GetVarType("Network")->ApplyTo(&variable));
    const uint32_t handle = VariableManager::Instance().Register(variable);
    uint32_t deployType = 0;
    EXPECT_EQ(0, zd_variable_GetDeployType(handle, &deployType));
    EXPECT_EQ(1u, deployType);
    // No provider is known for "project" yet. After one is registered below, the same call gets
    // further and fails with another code, so the order of these steps matters.
    EXPECT_EQ(static_cast<MgErr>(0x8BBB0047), zd_variable_DeployMultiple(&handle, 1, "\\\\localhost\\Lib", "project"));
    EXPECT_EQ(0, zd_variable_RegisterProviderCallback("project", [](const char*, LStrHandle*) -> MgErr { return 0; }));
    EXPECT_EQ(static_cast<MgErr>(0x8BBB0020), zd_variable_DeployMultiple(&handle, 1, "\\\\localhost\\Lib", "project"));
    EXPECT_EQ(0, zd_variable_Delete(handle));
}

}  // namespace
