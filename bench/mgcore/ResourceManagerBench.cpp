/*
 * Times the resource manager on a file of 10000 resources: reading them all as handles, against
 * copying them out of a mapped file, and asking the sizes of handles, against a locked hash map.
 * Both benchmarks get the file from BigFile, whose first call also acquires the services they
 * need, so it has to come before any other call to the resource manager.
 */
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <vector>

#include "Bench.h"
#include "appcore/QXMGAppInterface.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/MemoryManager.h"

namespace {

constexpr uint32_t kType = FourCC("Data");
constexpr int32_t kResources = 10000;
constexpr size_t kSize = 10000;  // the size of each; 100 MB in total
const char* const kName = "/tmp/qxrt-bench.res";

// A file of 100 MB, which is made once.
Path BigFile() {
    static bool made;
    if (!made) {
        MGSetApp(GetQXMGAppInterface());
        GetPathManagerService()->Acquire();
        GetResourceManagerService()->Acquire();
    }
    // A static local is built when control first gets here, so the path is made after the services
    // above have been acquired.
    static PathRef path(kName, PathRefFormatUnix());
    if (made) return &path;
    uint32_t file;
    RCreateFile(&path, 1, FourCC("QRNX"), FourCC("test"), 0600);
    ROpenFile(&path, 0, &file, nullptr, nullptr);
    // The ids run from 0 to 9999 without gaps, and the loops of both benchmarks count on that.
    for (int32_t id = 0; id < kResources; ++id) RAdd(DSNewHClr(kSize), file, kType, id, nullptr);
    RCloseFile(file);
    // The file has to outlast the first benchmark, as the second opens it again; so it is deleted
    // when the process exits.
    std::atexit([] { unlink(kName); });
    made = true;
    return &path;
}

}  // namespace

// Ours is slower: it looks up each resource, and makes handles.
BENCH(ResourcesGet, "all 10000 resources of a 100 MB file as handles") {
    Path path = BigFile();
    bench.Ours([=] {
        uint32_t file;
        UHandle data;
        ROpenFile(path, 1, &file, nullptr, nullptr);
        for (int32_t id = 0; id < kResources; ++id) {
            RGet(file, kType, id, &data);
            Keep(**data);
        }
        RCloseFile(file);
    });
    bench.Against("mmap, malloc, memcpy", [] {
        const int fd = open(kName, O_RDONLY);
        const size_t fileSize = static_cast<size_t>(lseek(fd, 0, SEEK_END));
        void* map = mmap(nullptr, fileSize, PROT_READ, MAP_SHARED, fd, 0);
        // The loop skips the first 32 bytes and then walks over records: a size of four bytes in
        // reversed order, then the data. With a size of 10000 the next record is 10004 bytes
        // further on.
        const char* from = static_cast<const char*>(map) + 32;
        std::vector<void*> copies;
        for (int32_t id = 0; id < kResources; ++id) {
            uint32_t size;
            std::memcpy(&size, from, 4);
            size = ReverseBytes(size);
            // The copies are freed after the loop, not in it, so all 100 MB are in memory at the
            // same time.
            copies.push_back(std::malloc(size));
            std::memcpy(copies.back(), from + 4, size);
            Keep(*static_cast<char*>(copies.back()));
            from += 4 + size;
        }
        for (void* copy : copies) std::free(copy);
        munmap(map, fileSize);
        close(fd);
    });
}

BENCH(ResourcesSize, "a worker thread asks the sizes of 10000 handles a hundred times") {
    Path path = BigFile();
    uint32_t file;
    ROpenFile(path, 1, &file, nullptr, nullptr);
    // The timed bodies capture by value; with pointers they share one vector and one map instead
    // of copying 10000 entries.
    auto* handles = new std::vector<UHandle>(kResources);
    auto* sizes = new std::unordered_map<UHandle, uint32_t>;
    for (int32_t id = 0; id < kResources; ++id) {
        RGet(file, kType, id, &(*handles)[static_cast<size_t>(id)]);
        (*sizes)[(*handles)[static_cast<size_t>(id)]] = kSize;
    }
    bench.Ours([=] {
        // Starting and joining the thread is timed too, but is spread over a million calls: 100
        // rounds of 10000 handles.
        std::thread([=] {
            for (int i = 0; i < 100; ++i)
                for (UHandle handle : *handles) {
                    uint32_t size;
                    RSize(handle, &size);
                    Keep(size);
                }
        }).join();
    });
    auto* mutex = new std::mutex;
    bench.Against("unordered_map under a mutex", [=] {
        std::thread([=] {
            for (int i = 0; i < 100; ++i)
                for (UHandle handle : *handles) {
                    std::lock_guard lock(*mutex);
                    // The result of find is used without a check, since the loop above has entered
                    // each handle in the map.
                    Keep(sizes->find(handle)->second);
                }
        }).join();
    });
    RCloseFile(file);
}
