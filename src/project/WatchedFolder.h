// Names of what lies in a folder on disk and in all folders below it, without links, pipes and devices. VI archives
// count as folders.
#pragma once
#include <memory>
#include <string>
#include <vector>

class PathRef;

struct DiskEntry {
    std::string name;
    std::shared_ptr<const std::vector<DiskEntry>> entries;  // of a folder, in the order of the disk; null for a file
};
using DiskEntries = std::shared_ptr<const std::vector<DiskEntry>>;

// What is as it was is shared with the reading before, which may be null: the same pointer says that nothing has
// changed below. Null when the folder cannot be read.
DiskEntries ReadDiskEntries(const PathRef& folder, const DiskEntries& before);
