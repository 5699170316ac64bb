/*
 * Times work on VIs kept in one image file against plainer means, such as separate files, hash
 * maps, a locked queue, zlib on one thread and XML. Input is built once, before the timed lambdas,
 * and the results of loading, finding, unpacking and parsing are checked inside them, so that a
 * failure doesn't pass as a fast run. Ours only stores its lambda; Against later runs both in
 * turns, so what the lambdas capture by reference must live until Against returns. The services
 * are declared outside an inner block, and so outlive everything made within it.
 */
#include <zlib.h>

#include <atomic>
#include <deque>
#include <mutex>
#include <thread>
#include <unordered_map>

#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "BIMG/SavedImage.h"
#include "Bench.h"
#include "context/Contexts.h"
#include "libraries/BinaryLibrary.h"
#include "libraries/ProjectDataWriter.h"
#include "linker/LoadState.h"
#include "linker/VILoad.h"
#include "saveload/LoadingServices.h"
#include "vi/SaveRecord.h"
#include "vi/VISet.h"

namespace {

// The template argument for each VI saved here. It touches none of its arguments and returns
// kEndOfDiagram at once.
int64_t Nothing(DSHeader*, QE*, int64_t) {
    return kEndOfDiagram;
}

// Gives the name under which a VI is saved and later looked up, so both uses have to go through
// here: 7 becomes "vi7.vi".
std::string NameOf(int32_t i) {
    return "vi" + std::to_string(i) + ".vi";
}

}  // namespace

BENCH(ImageLoad, "1000 small VIs loaded from the image of an application, and unloaded") {
    constexpr int32_t kVIs = 1000;
    const LoadingServices services;
    {
        const TempFolder folder;
        const TestContext context;
        SavedImage image("Tools.qxlibp");
        for (int32_t i = 0; i < kVIs; i++) {
            // Each VI goes into the image and, under the same name, into a file of its own, so
            // both sides load the same set.
            image.Save<Nothing>(NameOf(i).c_str(), 1);
            SaveVI<Nothing>(folder, NameOf(i).c_str(), 1);
        }
        folder.Write("Tools.qxlibp", image.Bytes());
        const LinkIdentity file = LinkId("Tools.qxlibp", context, (folder / "Tools.qxlibp").c_str());
        bench.Ours([&] {
            // Starts as true, so that the check below passes only if LoadFromImage has cleared it.
            // A load that fell back would otherwise be timed as one from the image.
            bool fallback = true;
            LoadState load(file, kLoadQuietly | kLoadSearchesNot);
            MustBe(!LoadFromImage(file, file, load, &fallback) && !fallback);
            // Unloading is part of the measured time, and it also lets the next turn begin without
            // the VIs of this one.
            MustBe(CleanUpTestSet(context));
            // Done in every turn, so that the next one doesn't begin with the loader of this one.
            RemoveBIMGLoader(file);
        });
        bench.Against("the same VIs in as many files", [&] {
            for (int32_t i = 0; i < kVIs; i++) {
                // A value other than 0, so that the check below holds only if the call itself
                // reports success.
                MgErr err = -1;
                const LinkIdentity one = LinkId(NameOf(i).c_str(), context, (folder / NameOf(i)).c_str());
                MustBe(LoadVIByIdentity(one, kLoadQuietly | kLoadSearchesNot, &err) && !err);
            }
            MustBe(CleanUpTestSet(context));
        });
    }
}

BENCH(ImageFindVI, "each of 1000 VIs of an image found by its path, and one of its resources read") {
    constexpr int32_t kVIs = 1000;
    const LoadingServices services;
    {
        const TempFolder folder;
        const TestContext context;
        SavedImage image("Tools.qxlibp");
        for (int32_t i = 0; i < kVIs; i++) image.Save<Nothing>(NameOf(i).c_str(), 1);
        folder.Write("Tools.qxlibp", image.Bytes());
        const LinkIdentity file = LinkId("Tools.qxlibp", context, (folder / "Tools.qxlibp").c_str());
        // Declared before the loader's pointer, and so destroyed after it.
        const BIMGLoaderManagerUser user;
        const std::shared_ptr<BIMGLoader> loader = GetBIMGLoader(file);
        // Done before the timing starts, so that the loop measures finding and not loading.
        MustBe(!loader->LoadTo(BIMGLoader::kAllResources));
        std::vector<PathRef> paths;
        std::unordered_map<std::string, int32_t> plain;
        for (int32_t i = 0; i < kVIs; i++) {
            // The path of a VI is that of the image file followed by the VI's name, as if the file
            // were a folder: Tools.qxlibp/vi7.vi.
            paths.push_back(P(folder / "Tools.qxlibp/" + NameOf(i)));
            plain[paths.back().ToString(PathRefFormatUnix())] = i;
        }
        bench.Ours([&] {
            for (int32_t i = 0; i < kVIs; i++) {
                const int32_t found = loader->FindVIIndex(paths[static_cast<size_t>(i)]);
                Resource* record;
                // VIs are found at the index at which they were saved, so VI 7 must come back as
                // 7. The index is compared before the resource is asked for.
                MustBe(found == i && !loader->GetVIs()[static_cast<size_t>(i)].resources->Get(kSaveRecord, 0, &record));
            }
        });
        std::mutex mutex;
        std::unordered_map<uint32_t, std::string> resources = {{kSaveRecord, "record"}};
        bench.Against("std::unordered_map of path texts, and one of types under a lock", [&] {
            for (int32_t i = 0; i < kVIs; i++) {
                // The text is made from the path again for each lookup, as the map can't be
                // searched by a PathRef. That conversion is part of the time of this side.
                MustBe(plain.at(paths[static_cast<size_t>(i)].ToString(PathRefFormatUnix())) == i);
                const std::lock_guard hold(mutex);
                Keep(resources.at(kSaveRecord));
            }
        });
    }
}

BENCH(ImageTasks, "100000 empty tasks through the pool with 8 threads") {
    constexpr int32_t kTasks = 100000, kThreads = 8;
    // Counts the tasks that haven't run yet. It is static because the member functions of a local
    // class can't use automatic variables of the function around it.
    static std::atomic<int32_t> left;
    class Task final : public TaskToDo {
    public:
        Task() : TaskToDo(nullptr) {}
        // This is all the work of a task, so what is measured is handing tasks to threads.
        void Run() override { left--; }
        int32_t GetPriority() const override { return 0; }
        bool ShouldDiscard() const override { return false; }
    };
    const ExecServices services;
    {
        MultiThreadEngine engine(kThreads);
        std::deque<Task> tasks(kTasks);
        bench.Ours([&] {
            // Set before the first task is added, since the threads count down while later tasks
            // are still being added.
            left = kTasks;
            for (Task& task : tasks) engine.AddTask(task);
            while (left) std::this_thread::yield();
        });
        // These threads are started and joined within each turn, and so are part of the time; the
        // engine above is made once, outside it.
        bench.Against("std::deque under a mutex with 8 std::threads", [&] {
            left = kTasks;
            std::mutex mutex;
            std::condition_variable changed;
            std::deque<Task*> queue;
            bool ends = false;
            std::vector<std::thread> threads;
            for (int32_t i = 0; i < kThreads; i++) {
                threads.emplace_back([&] {
                    for (;;) {
                        std::unique_lock hold(mutex);
                        // The condition is tested under the mutex before sleeping, so a
                        // notification sent while no thread was waiting isn't lost: the thread
                        // finds the queue filled and doesn't sleep.
                        changed.wait(hold, [&] { return ends || !queue.empty(); });
                        // An empty queue after the wait means that ends is set. Tasks still queued
                        // at that point are run first.
                        if (queue.empty()) return;
                        Task* const task = queue.front();
                        queue.pop_front();
                        // Released before the task runs; otherwise the threads would run tasks one
                        // at a time.
                        hold.unlock();
                        task->Run();
                    }
                });
            }
            for (Task& task : tasks) {
                const std::lock_guard hold(mutex);
                queue.push_back(&task);
                changed.notify_one();
            }
            while (left) std::this_thread::yield();
            {
                const std::lock_guard hold(mutex);
                // Changed under the mutex, so that it can't fall between a thread's test of the
                // condition and its sleep, which would leave that thread asleep and the join below
                // waiting for ever.
                ends = true;
            }
            changed.notify_all();
            for (std::thread& thread : threads) thread.join();
        });
    }
}

BENCH(ImageSections, "200 MB of sections unfolded by 8 threads") {
    // A section unfolds to 5 << 20 = 5,242,880 bytes, and 40 of them make the 200 MB.
    constexpr size_t kSections = 40, kSize = size_t{5} << 20;
    // Counts the sections that aren't complete and ends the pumping. Completion of the last
    // section brings left to 0 and wakes the pumps, and ShouldStopPumping then answers true.
    struct Loader final : ILoadSectionComplete, IShouldStopPumpingUITasks {
        void SectionComplete(uint32_t, uint32_t) override {
            // The atomic decrement returns the new value, so just one of the completing threads
            // sees 0, even if several finish together.
            if (!--left) engine->WakePumps();
        }
        bool IsReadyToDecompress(uint32_t) const override { return true; }
        int32_t GetLoadPriority() const override { return 0; }
        bool HasLoadFailed() const override { return false; }
        bool ShouldStopPumping() override { return !left; }
        std::atomic<size_t> left{0};
        MultiThreadEngine* engine = nullptr;
    };
    const ExecServices services;
    {
        MultiThreadEngine engine(8);
        std::string content(kSize, '\0');
        uint32_t random = 1;
        // Keeps the top 4 of 32 bits, so the bytes range from 0 to 15: content that can be
        // compressed, though not to almost nothing as a run of equal bytes would be.
        for (char& byte : content) byte = static_cast<char>((random = random * 1664525 + 1013904223) >> 28);
        const std::string packed = Packed(content);
        // A section in the image is the size of its packed data, followed by that data.
        const std::string image = SavedImage::Word(static_cast<uint32_t>(packed.size())) + packed;
        const std::span<const uint8_t> bytes(reinterpret_cast<const uint8_t*>(image.data()), image.size());
        bench.Ours([&] {
            Loader loader;
            loader.left = kSections;
            loader.engine = &engine;
            std::deque<LoadSection> sections;
            for (size_t i = 0; i < kSections; i++) {
                // Every section reads the same bytes through a reader of its own, so one packed
                // copy serves all 40.
                SectionReader in(bytes);
                // A deque doesn't move its elements when it grows at the end, so sections that are
                // already queued keep their addresses.
                LoadSection& section = sections.emplace_back(loader, &loader, 0, 0, true);
                MustBe(!section.Take(in));
                section.QueueIfReady(engine);
            }
            // Returns control here once the loader says stop. The sections and the loader are
            // locals of this lambda and must last until then.
            engine.PumpUITasks(loader);
            // Comes before the loader and the sections are destroyed, so that the engine keeps no
            // task that belongs to them.
            engine.PurgeTasksOf(&loader);
        });
        bench.Against("zlib on one thread", [&] {
            std::string out(kSize, '\0');
            for (size_t i = 0; i < kSections; i++) {
                // Set again for each call, because uncompress reads the room in out from it and
                // overwrites it with the length produced.
                uLongf size = kSize;
                // The zlib stream begins after the first four bytes of the packed data.
                MustBe(!uncompress(reinterpret_cast<Bytef*>(out.data()), &size,
                                   reinterpret_cast<const Bytef*>(packed.data()) + 4, packed.size() - 4));
            }
        });
    }
}

BENCH(BinaryLibrary, "a library of 20000 VIs as images hold it") {
    const LoadingServices services;
    {
        SavedImage image("Tools.qxlibp");
        for (int32_t i = 0; i < 20000; i++) image.AddMember(NameOf(i));
        const std::string strings = image.Strings(), library = image.LibraryElement();
        const auto bytesOf = [](const std::string& text) {
            return std::span<const uint8_t>(reinterpret_cast<const uint8_t*>(text.data()), text.size());
        };
        const PathRef path("/lab/Tools.qxlibp", PathRefFormatUnix());
        ObjectConsolidatorReader tables(1);
        // The tables are filled in this order, and && stops at the first step that reports an
        // error.
        MustBe(!tables.ReadTexts(bytesOf(strings)) && !tables.AddBasePath(path) && !tables.ReadPaths());
        MustBe(!tables.ReadNames());
        for (uint32_t i = 0; i < kQuartiles; i++) MustBe(!tables.ReadIdentities(i));
        std::shared_ptr<CProjectData> document;
        // Read once outside the timing, to get the document from which the XML for the other side
        // is written. Both sides thus parse the same library.
        MustBe(!ReadBinaryLibrary(bytesOf(library), tables, path, &document));
        std::string text;
        WriteDocument(*document, kRunningVersion, &text);
        // Uses the tables filled above, so the time to fill them isn't part of this measurement.
        bench.Ours([&] { MustBe(!ReadBinaryLibrary(bytesOf(library), tables, path, &document)); });
        bench.Against("the same library as XML", [&] { MustBe(!LoadDomFromBuffer(path, text, &document)); });
    }
}
