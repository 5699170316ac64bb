/*
 * Measures shared variables, their URLs and refnums, variables in files, searches and network
 * streams, each against a plain equivalent from the standard library or the system. Variable
 * benchmarks build a Linked, take nodes from it, mostly one per thread, and dispose of these
 * before the Linked ends. Stream benchmarks between threads use StreamPrograms for the endpoints
 * and Signal to sleep until data arrives. Setup is mostly kept outside the measured lambdas, and
 * results go to Keep.
 */
#include <fcntl.h>
#include <ftw.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <semaphore>
#include <shared_mutex>
#include <string>
#include <thread>
#include <vector>

#include "Bench.h"
#include "Texts.h"
#include "execsys/DSHeader.h"
#include "execsys/ExecServices.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/DynamicVariables.h"
#include "qxrt/Occurrences.h"
#include "qxrt/Threads.h"
#include "tdcore/FlexData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"
#include "variable/NodeRoutines.h"
#include "variable/Status.h"
#include "variable/StreamConverters.h"
#include "variable/URL.h"
#include "variable/VariableManager.h"
#include "variable/dynamic/FileEngine.h"
#include "variable/dynamic/ObjectRefnums.h"
#include "variable/dynamic/Search.h"
#include "variable/dynamic/Streams.h"

using namespace zd::variable;
using namespace zd::variable::dynamic;

namespace {

// Runs the work on count threads, of which the caller is one, so a count of 1 starts none. Each
// thread gets its own copy of the callable, but what a lambda captured by reference is shared by
// all. Returns only when all have ended, so such locals stay valid.
template <class Work>
void InThreads(uint32_t count, Work work) {
    std::vector<std::thread> threads;
    for (uint32_t i = 1; i < count; i++) threads.emplace_back(work);
    work();
    for (std::thread& thread : threads) thread.join();
}

// A variable and the header of a program that uses it.
class Linked {
public:
    // Builds the least that a node needs: the service, a zeroed header whose type map holds the
    // type as its first entry, and the link to the variable. The header points to a member, so
    // this object has to stay where it is. The configuration is passed on as raw bytes with their
    // size.
    Linked(const zd::pemso::Guid& guid, const TDImpPtr& type, const void* config, uint32_t configBytes) {
        GetVariableService()->Acquire();
        uint32_t index;
        m_types.AddTD(type, 0, &index);
        m_memory.reset(new (std::align_val_t{64}) uint8_t[sizeof(DSHeader)]());
        header = reinterpret_cast<DSHeader*>(m_memory.get());
        header->typeMap = &m_types;
        LinkVariableNode(0, guid, type, "bench", config, configBytes, &m_info);
    }
    // Unlinks while the service is still held. All nodes have to be disposed of by then.
    ~Linked() {
        UnlinkVariableNode(m_info);
        GetVariableService()->Release();
    }
    // Makes a node for writing or reading and reserves it at offset 0 of the header's program.
    // Each has to go back through Dispose.
    VariableNode* NewNode(bool writes) const {
        VariableNode* node;
        NewVariableNode(writes, 0, 0, nullptr, m_info, &node);
        ReserveVariable(header, 0, node);
        return node;
    }
    // Undoes NewNode in reverse: the reservation ends before the node does.
    void Dispose(VariableNode* node) const {
        UnreserveVariable(header, 0, node);
        DisposeVariableNode(node);
    }
    DSHeader* header;

private:
    struct Delete {
        // Memory from the aligned form of new has to be freed with the same alignment, which the
        // default deleter of unique_ptr wouldn't pass for bytes.
        void operator()(uint8_t* memory) const { ::operator delete[](memory, std::align_val_t{64}); }
    };
    DSTM m_types;
    std::unique_ptr<uint8_t[], Delete> m_memory;
    const RunTimeInfo* m_info;
};

constexpr uint8_t kNoTime[1] = {0};

// Writes and reads one double under the variable's lock and then does the same under std::mutex.
// All threads share one variable, so with more than one thread this also measures how they contend
// for the lock.
void BenchLockedCopies(Bench& bench, uint32_t threads) {
    constexpr int32_t kCopies = 200'000;
    const Linked linked(kGlobalInterface, GetFloat64TDR(), kNoTime, 1);
    bench.Ours([&] {
        InThreads(threads, [&] {
            VariableNode* const node = linked.NewNode(true);
            void* value;
            // The address is fetched once and used for all copies, but only between LockVariable
            // and UnlockVariable.
            GetVariableDataPtr(node, &value);
            double own = 1;
            for (int32_t i = 0; i < kCopies; i++) {
                // The write and the read take the lock separately, 400,000 times in all per
                // thread, so another thread may come in between.
                LockVariable(node);
                std::memcpy(value, &own, sizeof own);
                UnlockVariable(node);
                LockVariable(node);
                std::memcpy(&own, value, sizeof own);
                UnlockVariable(node);
            }
            Keep(own);
            linked.Dispose(node);
        });
    });
    std::mutex mutex;
    double value = 0;
    bench.Against("std::mutex", [&] {
        InThreads(threads, [&] {
            double own = 1;
            for (int32_t i = 0; i < kCopies; i++) {
                {
                    // The inner block releases the mutex before the read locks it again. Locking a
                    // std::mutex twice on one thread is undefined.
                    const std::lock_guard lock(mutex);
                    std::memcpy(&value, &own, sizeof own);
                }
                const std::lock_guard lock(mutex);
                std::memcpy(&own, &value, sizeof own);
            }
            Keep(own);
        });
    });
}

BENCH(VariableLocked, "a number written and read 200,000 times under a variable's lock, against std::mutex") {
    BenchLockedCopies(bench, 1);
}
BENCH(VariableLocked8, "the same by 8 threads") {
    BenchLockedCopies(bench, 8);
}

// Puts a virtual call in front of the atomic word, as the yardstick for a variable that is reached
// through function calls.
struct IWord {
    virtual ~IWord() = default;
    virtual void Store(uint64_t value) = 0;
    virtual uint64_t Load() = 0;
};
struct Word final : IWord {
    // The release store pairs with the acquire load below: a thread that loads the value also sees
    // what was written before it was stored.
    void Store(uint64_t value) override { word.store(value, std::memory_order_release); }
    uint64_t Load() override { return word.load(std::memory_order_acquire); }
    std::atomic<uint64_t> word{0};
};

BENCH(Variable8Bytes, "8 threads write and read a variable of 8 bytes, against an atomic word behind a virtual call") {
    constexpr int32_t kCopies = 1'000'000;
    const Linked linked(kGlobal8ByteInterface, GetFloat64TDR(), kNoTime, 1);
    bench.Ours([&] {
        InThreads(8, [&] {
            // Each thread has a node of its own for the one variable, and uses it both to write
            // and to read.
            VariableNode* const node = linked.NewNode(true);
            double own = 1;
            uint32_t failed;
            for (int32_t i = 0; i < kCopies; i++) {
                WriteVariable(linked.header, 0, node, &own, &failed, 0);
                ReadVariable(linked.header, 0, node, &own, nullptr, &failed, 0);
            }
            Keep(own);
            linked.Dispose(node);
        });
    });
    const std::unique_ptr<IWord> word = std::make_unique<Word>();
    // The pointer itself is volatile, so it is read anew for each call and the compiler can't
    // settle on Word and drop the virtual call.
    IWord* volatile shared = word.get();
    // Ours is slower: the threads read back what they have just written, before the others see it. By then the
    // variable's word is on its way to these, and each read waits for its cache line.
    bench.Against("std::atomic", [&] {
        InThreads(8, [&] {
            uint64_t own = 1;
            for (int32_t i = 0; i < kCopies; i++) {
                shared->Store(own);
                own = shared->Load();
            }
            Keep(own);
        });
    });
}

BENCH(VariableRealTime, "1000 numbers through a real-time variable, against two copies") {
    constexpr int32_t kCopies = 20'000;
    constexpr uint32_t kNumbers = 1000;
    const TDImpPtr& type = GetFloat64ArrayTDR();
    // The fourth of these five words is the number of elements, the same 1000 that the source
    // array holds.
    const uint32_t config[] = {0, 0, 1, kNumbers, 0};
    const Linked linked(kRTGlobalInterface, type, config, sizeof config);
    // One node writes and the other reads, both on this thread, so each read follows its own
    // write.
    VariableNode *const writer = linked.NewNode(true), *const reader = linked.NewNode(false);
    // The source gets its size and count before the loop. The destination starts as null and is
    // left to the first read to fill.
    UHandle source = nullptr, destination = nullptr;
    SetArraySizeFromTDPtr(type, &source, kNumbers);
    *reinterpret_cast<int32_t*>(*source) = kNumbers;
    uint32_t failed;
    bench.Ours([&] {
        for (int32_t i = 0; i < kCopies; i++) {
            WriteVariable(linked.header, 0, writer, &source, &failed, 0);
            ReadVariable(linked.header, 0, reader, &destination, nullptr, &failed, 0);
        }
    });
    std::vector<double> a(kNumbers), between(kNumbers), b(kNumbers);
    bench.Against("two memcpy", [&] {
        for (int32_t i = 0; i < kCopies; i++) {
            std::memcpy(between.data(), a.data(), kNumbers * sizeof(double));
            // Hands over the middle buffer between the two copies, so that they aren't merged into
            // one.
            Keep(between);
            std::memcpy(b.data(), between.data(), kNumbers * sizeof(double));
            Keep(b);
        }
    });
    // Both nodes have to go before linked is destroyed at the end of the scope.
    linked.Dispose(reader);
    linked.Dispose(writer);
    for (UHandle* const array : {&source, &destination}) SetArraySizeFromTDPtr(type, array, 0);
}

BENCH(VariableURLs, "a million URLs parsed and written, against splitting and joining std::string") {
    constexpr int32_t kURLs = 1'000'000;
    const NarrowString text("zd.var.vbx://localhost/Plant/Line%201/Temp");
    bench.Ours([&] {
        uint64_t length = 0;
        for (int32_t i = 0; i < kURLs; i++) {
            Status status;
            // Adding up the lengths gives each parsed and rewritten URL a use.
            length += ParseURL(text, nullptr, &status)->ToString(true).Length();
        }
        Keep(length);
    });
    const std::string same = text.CStr();
    // Ours is slower: it decodes the scheme, the host and each segment to separate wide texts, and escapes them again.
    bench.Against("std::string", [&] {
        uint64_t length = 0;
        for (int32_t i = 0; i < kURLs; i++) {
            std::vector<std::string> parts;
            // Runs while begin is at most the size, so the last part is taken too. For this text
            // of 42 characters the parts are the scheme with its colon, an empty one between the
            // two slashes, localhost, Plant, Line%201 and Temp. After Temp, end is 42 and begin
            // 43, which stops the loop.
            for (size_t begin = 0; begin <= same.size();) {
                const size_t end = std::min(same.find('/', begin), same.size());
                parts.push_back(same.substr(begin, end - begin));
                begin = end + 1;
            }
            std::string joined;
            // Each part gets a slash, also the last, so the joined text has 43 characters.
            for (const std::string& part : parts) joined += part + '/';
            length += joined.size();
        }
        Keep(length);
    });
}

BENCH(VariableRefnums, "8 threads look up refnums of variables, against std::shared_mutex and a vector") {
    constexpr uint32_t kLookUps = 500'000, kObjects = 64;
    dynamic::ObjectRefnums<int32_t> refnums;
    std::vector<std::shared_ptr<int32_t>> list;
    // Both sides get 64 objects of value 1. The refnums looked up below are 1 to 64, while the
    // vector is indexed from 0 to 63.
    for (uint32_t i = 0; i < kObjects; i++) {
        refnums.Add(std::make_shared<int32_t>(1));
        list.push_back(std::make_shared<int32_t>(1));
    }
    std::atomic<uint32_t> next{0};
    bench.Ours([&] {
        InThreads(8, [&] {
            // Spreads the threads out: the first starts at 0, the second at 7, the third at 14.
            uint32_t at = next++ * 7;
            int32_t sum = 0;
            // The increment comes before the remainder, so from 0 the first refnum is 1 % 64 + 1 =
            // 2, and after 64 it goes on with 1.
            for (uint32_t i = 0; i < kLookUps; i++) sum += *refnums.Find(++at % kObjects + 1).Get();
            Keep(sum);
        });
    });
    std::shared_mutex mutex;
    bench.Against("std::shared_mutex", [&] {
        InThreads(8, [&] {
            uint32_t at = next++ * 7;
            int32_t sum = 0;
            for (uint32_t i = 0; i < kLookUps; i++) {
                // Readers share this lock, yet each of them still has to change the mutex's state
                // to take and release it.
                const std::shared_lock lock(mutex);
                sum += *list[++at % kObjects];
            }
            Keep(sum);
        });
    });
}

class Folder {  // a folder for this benchmark
public:
    Folder() { std::filesystem::create_directories(path); }
    ~Folder() { std::filesystem::remove_all(path); }
    // Puts an escaped colon behind the first folder of the path: /tmp/variables12 becomes
    // zd.var.file:/tmp%3A/variables12. The path needs a second slash, for without one insert would
    // get npos and throw.
    std::string URL() const {
        std::string text = path.string();
        return "zd.var.file:" + text.insert(text.find('/', 1), "%3A");
    }
    // The process number keeps the folders of processes that run at the same time apart. The
    // destructor deletes the whole folder.
    const std::filesystem::path path =
        std::filesystem::temp_directory_path() / ("variables" + std::to_string(getpid()));
};

dynamic::IObject::Ptr OpenFile(const std::string& text, const char* className) {
    Status status;
    return dynamic::OpenFileObject(*ParseURL(NarrowString(text.c_str()), nullptr, &status), className, &status);
}

BENCH(VariableFiles, "8 threads write and read 100 bytes of 8 files 50,000 times, against pwrite and pread") {
    constexpr int32_t kReads = 50'000, kBytes = 100;
    const Folder folder;
    // Creates the empty files 0 to 7, which the threads then open by name.
    for (int32_t i = 0; i < 8; i++) std::ofstream(folder.path / std::to_string(i));
    std::atomic<uint32_t> next{0};
    bench.Ours([&] {
        InThreads(8, [&] {
            // Eight threads draw eight successive numbers, so each gets a file of its own.
            const std::string name = std::to_string(next++ % 8);
            const auto file = OpenFile(folder.URL() + '/' + name, "FileVariable");
            Status status;
            LStrHandle text = nullptr;
            file->Open(dynamic::kReadWrite, GetStringTDR(), false, &status);
            LStrHandle written = nullptr;
            // 4 bytes for the count stand in front of the 100 bytes of text.
            DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(&written), kBytes + 4);
            (*written)->cnt = kBytes;
            for (int32_t i = 0; i < kReads; i++) {
                file->Write(&written, &status);
                file->Read(&text, nullptr, &status);
            }
            Keep(status.code);
            DSDisposeHandle(reinterpret_cast<UHandle>(text));
            DSDisposeHandle(reinterpret_cast<UHandle>(written));
        });
    });
    bench.Against("pwrite and pread", [&] {
        InThreads(8, [&] {
            // The prefix keeps these files, p0 to p7, apart from those of the other side.
            const std::string path = (folder.path / ("p" + std::to_string(next++ % 8))).string();
            const int file = open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC, 0600);
            char bytes[kBytes] = {};
            ssize_t all = 0;
            for (int32_t i = 0; i < kReads; i++) {
                // Each round writes the next 100 bytes and reads the same ones back. The last
                // offset is 4,999,900.
                all += pwrite(file, bytes, kBytes, off_t{i} * kBytes);
                all += pread(file, bytes, kBytes, off_t{i} * kBytes);
            }
            Keep(all);
            close(file);
        });
    });
}

BENCH(VariableSearch, "the files of a tree of 50,000, against nftw") {
    const Folder folder;
    for (int32_t i = 0; i < 500; i++) {
        // 500 folders are spread over 20 parents, 25 in each: number 43 becomes 3/43. With 100
        // files in each this makes the 50,000.
        const std::filesystem::path below = folder.path / std::to_string(i % 20) / std::to_string(i);
        std::filesystem::create_directories(below);
        for (int32_t k = 0; k < 100; k++) std::ofstream(below / std::to_string(k));
    }
    // Opened after the tree is complete and outside the measured part.
    const auto root = OpenFile(folder.URL(), "VariableContainer");
    bench.Ours([&] {
        Status status;
        Keep(dynamic::SearchDescendants(*root, {}, &status).size());
    });
    // Static because nftw takes a plain function pointer without a user argument, so the callback
    // can't capture a list.
    static std::vector<std::string> found;
    bench.Against("nftw", [&] {
        // Without this a repeated run would add its paths to those of the run before.
        found.clear();
        // At most 64 directories are held open at a time, and symbolic links are not followed.
        nftw(
            folder.path.c_str(),
            [](const char* path, const struct stat*, int kind, FTW*) {
                // Folders are reported too, but only files are collected. Returning 0 lets the
                // walk go on, as any other value would end it.
                if (kind == FTW_F) found.emplace_back(path);
                return 0;
            },
            64, FTW_PHYS);
        Keep(found.size());
    });
}

BENCH(StreamRing, "10 million numbers into the ring of a stream, bytes reversed, against a loop over them") {
    constexpr uint32_t kCount = 10'000'000;
    CZDLBlob type;
    // The converter is created from a flattened description of the element type, here a 32-bit
    // integer.
    FlattenToVIFlexData(&type, GetInt32TDR(), nullptr, true, false, true);
    zd::nwstreams::IDataConverter* converter = nullptr;
    GetDataConverterFactory()->CreateConverter(2, type.GetData(), static_cast<uint32_t>(type.GetLength()), &converter);
    UHandle array = nullptr;
    SetArraySizeFromTDPtr(GetInt32ArrayTDR(), &array, kCount);
    auto* const numbers = reinterpret_cast<uint32_t*>(*array);
    // The first word of the array is its count, so the numbers 1 to 10,000,000 stand at the same
    // indices.
    numbers[0] = kCount;
    for (uint32_t i = 1; i <= kCount; i++) numbers[i] = i;
    std::vector<uint32_t> ring(kCount);
    auto* const begin = reinterpret_cast<uint8_t*>(ring.data());
    auto* const end = reinterpret_cast<uint8_t*>(ring.data() + kCount);
    // Starts 4000 bytes into a ring that is exactly as large as the data. The last 1000 numbers no
    // longer fit before the end and have to wrap round to the beginning.
    bench.Ours([&] { Keep(converter->SerializeElementsToRing(kCount, &array, begin + 4000, begin, end)); });
    bench.Against("a loop", [&] {
        // Skips the count in front of the numbers. This loop starts at the beginning of the ring
        // and doesn't wrap.
        for (uint32_t i = 0; i < kCount; i++) ring[i] = __builtin_bswap32(numbers[i + 1]);
        Keep(ring.back());
    });
    converter->Release();
    DSDisposeHandle(array);
}

// Ends the whole program on any error, so no time is reported for calls that failed.
void Check(MgErr err) {
    if (!err) return;
    std::printf("network streams fail with %d\n", err);
    std::abort();
}

// Programs that use streams: these read their types from the head of the program's data space.
struct StreamPrograms {
    // The path is set before the service is acquired. The type map then gets the double first and
    // the array of doubles second, and the header points to this map.
    StreamPrograms() {
        const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
        MGSetAppPath((built / "tests/qxrt").c_str());  // the stand-in library of the tests is there
        GetVariableService()->Acquire();
        uint32_t index;
        for (const TDImpPtr& type : {GetFloat64TDR(), GetFloat64ArrayTDR()}) types.AddTD(type, 0, &index);
        program->typeMap = &types;
    }
    ~StreamPrograms() {
        GetVariableService()->Release();
        MGSetAppPath(nullptr);
    }
    // Creates an endpoint under the URL, resolves the URL and opens the result. The writer passes
    // 0 as the reader's size and the reader 0 as the writer's. Only the low 32 bits of the refnum
    // are returned, the form in which the calls for elements take it.
    uint32_t Open(const char* url, uint32_t readerSize, uint32_t writerSize) {
        LongText text(url);
        uint32_t failed = 0;
        uint64_t refnum = 0;
        Check(NetworkStreamCreateEndpoint(text.Var(), program, 0, 0, 0, 0, 0, readerSize, writerSize, 0, 0, &failed));
        LongText leaf, resolved;
        uint32_t isRemote = 0;
        zd_variable_dynamic_DataExchange_TagLeafClassForTag(text.Var(), "", nullptr, leaf.Var(), resolved.Var(),
                                                            &isRemote, nullptr, nullptr);
        Check(zd_variable_dynamic_DataExchange_TagOpen(nullptr, nullptr, resolved.Get(), &refnum));
        return static_cast<uint32_t>(refnum);
    }
    ExecServices services;
    DSTM types;
    // Declared before program, which is initialized from its address, and zeroed so that the
    // header starts out empty.
    alignas(64) uint8_t memory[sizeof(DSHeader)] = {};
    DSHeader* const program = reinterpret_cast<DSHeader*>(memory);
};

// Sleeps until an occurrence is raised, like the threads that run programs.
class Signal {
public:
    // The wake callback belongs to the thread that constructs this, so the same thread has to call
    // Await. The callback gets this object's address, so the object must not move.
    Signal() {
        OccSetThreadGroupWakeProc(
            m_group, [](void* signal, uint32_t) { static_cast<Signal*>(signal)->m_wakes.release(); }, this);
    }
    // Takes back both callbacks, since either would otherwise be left with the address of a
    // destroyed object.
    ~Signal() {
        DeallocOccurHdlr(m_handler);
        OccSetThreadGroupWakeProc(m_group, nullptr, nullptr);
    }
    // The handler is made in the first call and kept, so the occurrence passed to later calls
    // isn't looked at again.
    void Await(MagicCookie occurrence) {
        if (!m_handler)
            m_handler = AllocOccurHdlr(
                occurrence, [](void* signal) { static_cast<Signal*>(signal)->m_isRaised = true; }, this);
        // Cleared before the handler is armed. The other way round, an occurrence raised at once
        // would be wiped out and the wait might not end.
        m_isRaised = false;
        // A wake alone doesn't end the wait. Each one lets the thread service its occurrences, and
        // the loop ends only when the handler has set the flag.
        for (Check(OnOccurrence(m_handler, 0)); !m_isRaised; OccServiceCurrentThread()) m_wakes.acquire();
    }

private:
    const uint32_t m_group = ThThreadGetIndex(nullptr);  // each thread has a group of its own at first
    // Counts wakes, so one that comes before acquire isn't lost.
    std::counting_semaphore<> m_wakes{0};
    MagicCookie m_handler = 0;
    bool m_isRaised = false;
};

BENCH(StreamOfDoubles, "a million numbers through a network stream, one by one, from one thread to another") {
    constexpr int32_t kCount = 1'000'000;
    StreamPrograms programs;
    // Each side has room for all the million numbers, and the reader has to exist before the
    // writer connects to its URL.
    const uint32_t writer = programs.Open("zd.dex:/Out", 0, kCount), reader = programs.Open("zd.dex:/In", kCount, 0);
    const LongText other("zd.dex:/In");
    // A view of the text in other, which has to outlive the call that uses it.
    const LStrHandle url = other.Get();
    uint32_t linkFailed = 0;
    Check(NetworkStreamConnect(&writer, programs.program, &url, &linkFailed));
    bench.Ours([&] {
        std::thread writes([&] {
            for (int32_t i = 0; i < kCount; i++) {
                const double value = i;
                uint8_t timedOut = 1, mustWait = 0;
                uint32_t wait = 0, failed = 0;
                Check(SharedVariableDynamicWriteElements(0, &writer, programs.program, 0, 0, &value, &timedOut,
                                                         &mustWait, &wait, &failed, nullptr));
                if (timedOut) Check(kErrGeneric);  // impossible: there is room for all values
            }
        });
        Signal signal;
        // The loop doesn't count by itself: i advances only when a number has arrived, so a read
        // that timed out is tried again.
        for (int32_t i = 0; i < kCount;) {
            double value = 0;
            uint8_t timedOut = 1, mustWait = 0;
            uint32_t wait = 0, failed = 0;
            Check(SharedVariableDynamicReadElements(0, &reader, programs.program, 0, 0, 0, &value, nullptr, &timedOut,
                                                    &mustWait, &wait, &failed, nullptr));
            if (!timedOut) {
                // The numbers were written as 0, 1, 2 and so on, so this checks that none is
                // missing or out of order, and counts on.
                if (value != i++) Check(kErrGeneric);
                continue;
            }
            // Nothing was there to read, so the thread sleeps on the occurrence that the read left
            // in wait.
            signal.Await(wait);
        }
        // The writing thread uses locals by reference, so it has to end before they do.
        writes.join();
    });
    // Ours is slower: most of the time goes into the single lock of the streams' library, here the stand-in of the
    // tests.
    bench.Against("a deque under a mutex", [] {
        std::mutex mutex;
        std::condition_variable canRead;
        std::deque<double> queue;
        std::thread writes([&] {
            for (int32_t i = 0; i < kCount; i++) {
                {
                    // The lock ends before notify_one, so the reader doesn't wake up only to wait
                    // for the mutex.
                    const std::lock_guard hold(mutex);
                    queue.push_back(i);
                }
                canRead.notify_one();
            }
        });
        for (int32_t i = 0; i < kCount; i++) {
            std::unique_lock hold(mutex);
            // The condition is tested before sleeping and after each wake, so a number queued
            // earlier isn't missed and a spurious wake does no harm.
            canRead.wait(hold, [&] { return !queue.empty(); });
            Keep(queue.front());
            queue.pop_front();
        }
        writes.join();
    });
    // Both ends are closed while programs still holds the variable service, which its destructor
    // releases.
    for (const uint32_t end : {writer, reader}) zd_variable_dynamic_VariableObject_TagClose(end);
}

}  // namespace
