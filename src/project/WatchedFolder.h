// Lists the files in a folder on disk and in all folders below it, without hidden files, links, pipes and devices. VI
// archives count as folders.
#pragma once
#include <memory>
#include <string>
#include <vector>

class PathRef;

struct DiskEntry {
    std::string name;
    // The contents of a folder, in the order of the disk; null for a file.
    std::shared_ptr<const std::vector<DiskEntry>> entries;
};
using DiskEntries = std::shared_ptr<const std::vector<DiskEntry>>;

// Reads a folder. before: the result of the last reading, or null; unchanged parts are shared with it, so that an equal
// pointer means that nothing below has changed. Null when the folder can't be read.
DiskEntries ReadDiskEntries(const PathRef& folder, const DiskEntries& before);
