#include "dialogs/FolderList.h"

#include <algorithm>
#include <cstring>
#include <list>
#include <utility>

#include "archives/QXFileContainer.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Archives.h"
#include "qxrt/Files.h"

FileKind FolderItem::Kind() const {
    if (!(flags & kDirEntryNoFolder)) return kFolderKind;
    return type == kInArchive ? kArchiveKind : type == kInZip ? kZipKind : kFileKind;
}
int32_t FolderItem::Symbol() const {
    constexpr int32_t kPlainFile = 13, kFolder = 14, kUp = 15, kArchiveItself = 27;
    static constexpr struct {
        uint32_t type;
        int32_t symbol;
    } kSymbols[] = {{FourCC("QXIN"), 21}, {FourCC("QXDL"), 22}, {FourCC("QXCC"), 23},
                    {FourCC("QXSB"), 24}, {kInArchive, 26},     {kInZip, 26},
                    {FourCC("sVIN"), 35}, {FourCC("sVCC"), 36}, {FourCC("VIMA"), 41}};
    if (Kind() == kFolderKind) return IsAbove() || IsHere() ? kUp : kFolder;
    if (IsHere()) return kArchiveItself;
    for (const auto& one : kSymbols)
        if (one.type == type) return one.symbol;
    return kPlainFile;
}

MgErr ListFolder(const PathRef& folder, std::vector<FolderItem>* items) {
    items->clear();
    uint32_t container = 0;
    const AutoPath path(folder);
    const int32_t exists = FExistsUseContainer(path, &container, 0);
    if (!exists) return kErrNotFound;
    const AutoDSHandle<> names(DSNewHClr(sizeof(int32_t))), records(DSNewHandle(0));
    if (!names.Get() || !records.Get()) return kErrNoMemory;
    const bool isOnDisk = exists == 2 && !container;
    constexpr uint32_t kReading = 1;
    if (const MgErr err = isOnDisk ? FListDirOpt(path, names.Get(), records.Get(), 0)
                                   : ListContainerDirectory(folder, names.Get(), records.Get(), exists, kReading, 0))
        return err;

    const uint8_t* at = *names.Get();
    const uint8_t* const end = at + DSGetHandleSize(names.Get());
    int32_t count;
    std::memcpy(&count, at, sizeof count);
    at += sizeof count;
    const size_t recordCount = size_t(DSGetHandleSize(records.Get())) / 8;
    items->reserve(size_t(std::max(count, 0)));
    for (size_t i = 0; i < size_t(std::max(count, 0)) && i < recordCount && at < end; i++) {
        FolderItem item;
        if (end - at < 1 + at[0]) break;
        item.name.assign(reinterpret_cast<const char*>(at + 1), at[0]);
        at += 1 + at[0];
        std::memcpy(&item.flags, *records.Get() + 8 * i, 4);
        std::memcpy(&item.type, *records.Get() + 8 * i + 4, 4);
        items->push_back(std::move(item));
    }
    return kErrNone;
}

uint32_t KindOfFile(const PathRef& path) {
    uint32_t container = 0;
    const AutoPath of(path);
    const int32_t exists = FExistsUseContainer(of, &container, 0);
    if (!exists) return 0;
    if (exists == 2) return kFolderKind;
    return FolderItem{path.ElementName(), kDirEntryNoFolder, HasRezExt(of)}.Kind();
}

void RecentFolders::Load() {
    if (std::exchange(m_isLoaded, true)) return;
    std::list<PathRef> kept;
    const MgErr err = CfgGetDefault(FourCC("PRfL"), GetConfigTokenName(m_setting).c_str(), &kept);
    if (err && err != kErrNoSetting) DbgMsg(kDWarn) << "Recent folders can't be read: " << err;
    for (const PathRef& folder : kept)
        if (KindOfFile(folder) & (kFolderKind | kArchiveKind)) Add(folder);
    m_isChanged = false;
}
MgErr RecentFolders::Save() {
    const std::list<PathRef> folders(m_folders.begin(), m_folders.end());
    m_folders.clear();
    m_isLoaded = false;
    if (!std::exchange(m_isChanged, false)) return kErrNone;
    uint8_t name[256];
    StdStringToPStr(GetConfigTokenName(m_setting), name);
    if (!folders.empty()) return CfgWrite(FourCC("PRfL"), name, &folders);
    const MgErr err = CfgRemove(FourCC("PRfL"), name);
    return err == kErrNoSetting ? MgErr{kErrNone} : err;
}
void RecentFolders::Add(const PathRef& folder) {
    constexpr size_t kMost = 7;
    if (!folder.Depth()) return;
    for (const PathRef& known : m_folders)
        if (known.Compare(folder, PathRef::kExact)) return;
    if (m_folders.size() == kMost) m_folders.erase(m_folders.begin());
    m_folders.push_back(folder);
    m_isChanged = true;
}
void RecentFolders::Remove(const PathRef& folder) {
    const PathRef removed = folder;  // copied, since the parameter may be an element of the list
    if (std::erase_if(m_folders, [&](const PathRef& known) { return known.Compare(removed, PathRef::kExact); }))
        m_isChanged = true;
}
