// Project folders that follow a folder on disk.
#include <filesystem>
#include <fstream>

#include "Bench.h"
#include "TempFolder.h"
#include "mgcore/PathRef.h"
#include "project/WatchedFolder.h"

// The files lie in 100 folders of 1000 each. They are empty, as only the listing matters.
BENCH(ReadFolderAgain, "a folder with 100000 files that are as they were") {
    const TempFolder folder;
    for (int32_t i = 0; i < 100; i++) {
        const std::string below = folder / std::to_string(i);
        std::filesystem::create_directory(below);
        for (int32_t file = 0; file < 1000; file++) std::ofstream(below + "/" + std::to_string(file) + ".vi");
    }
    const PathRef path(folder / "", PathRefFormatUnix());
    // The first reading has nothing to compare with. Its result is handed to each measured one,
    // which must come out equal to it as nothing on disk changes in between.
    const DiskEntries before = ReadDiskEntries(path, nullptr);
    bench.Ours([&] { Keep(ReadDiskEntries(path, before) == before); });
    bench.Against("std::filesystem::recursive_directory_iterator", [&] {
        size_t count = 0;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(folder / ""))
            count += entry.is_regular_file();
        Keep(count);
    });
}
