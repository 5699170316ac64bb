// A disk that takes nothing until it is told to: what would a power failure leave?
#pragma once
#include <string>
#include <vector>

class DiskWatch {  // one at a time
public:
    explicit DiskWatch(bool canSync = true);  // false: as some disks of other machines
    ~DiskWatch();
    DiskWatch(const DiskWatch&) = delete;
    DiskWatch& operator=(const DiskWatch&) = delete;
    std::vector<std::string> Synced() const;  // what files held each time one was brought to the disk
    // The files that were replaced, with "!" in front where the disk had not all of the new content.
    std::vector<std::string> Replaced() const;
};

class RemoteDisk {  // while it lives all disks are said to be another machine's
public:
    explicit RemoteDisk(bool isRemote = true);
    ~RemoteDisk();
    RemoteDisk(const RemoteDisk&) = delete;
    RemoteDisk& operator=(const RemoteDisk&) = delete;
};
