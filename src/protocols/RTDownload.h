// Programs on their way to a real-time target. The target gets the files of a VI and of all that the VI uses, callees
// first. It keeps them in a folder of its own, in the same places relative to each other as on the host: so files find
// each other there, too.
//
//     an offered file   u32 size of its path | the names of the path, with "/" between them | 16 bytes of its digest
#pragma once
#include <map>

#include "mgcore/AutoDescriptor.h"
#include "mgcore/MD5.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"

class LinkIdentity;
class VirtualInstrument;

struct DownloadItem {
    std::string path;  // the path of the file on the host: "home/me/count.vi"
    MD5Bytes digest = {};
    AutoDSHandle<> bytes;
};
MgErr CollectDownload(const VirtualInstrument& vi, std::vector<DownloadItem>* items);
bool UsesFile(const VirtualInstrument& vi, const PathRef& file);  // also through others
std::string DownloadPathOf(const VirtualInstrument& vi);          // empty when the VI has no file

std::vector<uint8_t> WriteOffer(const std::vector<DownloadItem>& items);
bool ReadOffer(const std::vector<uint8_t>& bytes, std::vector<DownloadItem>* items);  // false: damaged

// The files that a target got over one line. They are removed when the line ends, or by the next target when the
// process was killed.
class DownloadFolder {
public:
    DownloadFolder() : m_lock(-1) {}
    ~DownloadFolder();
    DownloadFolder(const DownloadFolder&) = delete;
    DownloadFolder& operator=(const DownloadFolder&) = delete;
    bool Has(const DownloadItem& item) const;
    MgErr Store(const DownloadItem& item, const std::vector<uint8_t>& bytes);  // kErrBadArg: other bytes than offered
    // Answers not-a-path when the path leads out of the folder.
    PathRef Locate(const std::string& path) const;
    // Searches all of the folder; not-a-path for none.
    PathRef FindByName(const std::string& name) const;
    // Finds an item by the path that it has on the host.
    PathRef FindByPath(const LinkIdentity& item) const;
    // True when the item's file is in the folder.
    bool Holds(const LinkIdentity& item) const;

    static void RemoveThoseOfTheDead();

private:
    MgErr Make();

    PathRef m_folder;
    std::string m_text;
    AutoDescriptor m_lock;  // keeps the folder locked as long as the process lives
    std::map<std::string, MD5Bytes> m_files;
};
