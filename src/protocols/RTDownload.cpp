/*
 * Collects the files that a program needs, checks them before they are sent, and keeps them on the
 * target. CollectUsed walks the links between objects; CollectDownload makes items with bytes and
 * digests from its list, and WriteOffer writes down their paths and digests, without the bytes. On
 * the target ReadOffer reads that list, and DownloadFolder stores the files below a temporary
 * folder that the first Store makes and locks. Paths from the line must pass IsSound before they
 * become places on the disk.
 */
#include "protocols/RTDownload.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "archives/ArchiveReading.h"
#include "context/ContextParts.h"
#include "context/QXTarget.h"
#include "heapobjs/OHExtension.h"
#include "libraries/QXLibrary.h"
#include "linker/FileLocator.h"
#include "linker/LinkRef.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "protocols/RTTargets.h"
#include "qxrt/FileIO.h"
#include "vi/BadVI.h"
#include "vi/VI.h"

namespace {

constexpr size_t kDeepest = 100, kLongestName = 255, kLongestPath = 4096;

// Finds the file on the disk: the item itself, or the archive or library that contains it.
PathRef FileOf(const PathRef& path) {
    // For a VI inside an archive, the path goes up from the VI to the archive, which is a file. A
    // folder ends the search too, but then the answer is not-a-path.
    PathRef file = path;
    while (file.Depth() && !file.IsFile() && !file.IsFolder()) file = file.Parent();
    return file.Depth() && file.IsFile() ? file : PathRef();
}
std::string TextOf(const PathRef& path) {
    std::string text;
    // No "/" comes first: the names home, me and count.vi give "home/me/count.vi". IsSound relies
    // on this form, as it refuses empty names.
    for (uint32_t i = 0; i < path.Depth(); i++) text += (i ? "/" : "") + path.ItemAt(static_cast<int32_t>(i));
    return text;
}
bool IsSound(const std::string& path) {
    if (path.empty() || path.size() > kLongestPath || path.find('\0') != std::string::npos) return false;
    size_t depth = 0;
    // The end of the text counts as a last separator, hence "<=": "a/" gives the names "a" and "",
    // and is refused for the empty one, as "/a" and "a//b" are.
    for (size_t begin = 0; begin <= path.size(); depth++) {
        const size_t end = std::min(path.find('/', begin), path.size());
        const std::string name = path.substr(begin, end - begin);
        if (name.empty() || name == "." || name == ".." || name.size() > kLongestName) return false;
        begin = end + 1;
    }
    return depth <= kDeepest;
}

// Lists everything that a program uses, also indirectly, callees first.
void CollectUsed(LinkObj& object, uint64_t mark, std::vector<LinkObj*>* found) {
    LinkObj* const whole = object.GetRealLinkObj() ? object.GetRealLinkObj() : &object;
    if (whole->walkMark == mark) return;
    // Marked before its links are followed, so that a recursive VI or a library that links back to
    // its members doesn't make the walk endless.
    whole->walkMark = mark;
    std::vector<LinkObj*> all = whole->GetParts();
    all.push_back(whole);
    for (const LinkObj* const part : all)
        for (const LinkRef* const ref : part->GetHeldLinkRefs())
            if (ref->GetRefee() && ref->IsDeploymentDependency()) CollectUsed(*ref->GetRefee(), mark, found);
    const VirtualInstrument* const vi = whole->GetVI();
    if (QXLibrary* const library = vi ? GetOwningLibrary(*vi) : nullptr) CollectUsed(*library, mark, found);
    // Added after everything it uses, which gives the order callees first. Within a cycle, the
    // object where the walk entered comes last.
    found->push_back(whole);
}

}  // namespace

// Gives the same text as CollectDownload gives the VI's item, also for a VI in an archive, so it
// can be used to look up what has been sent.
std::string DownloadPathOf(const VirtualInstrument& vi) {
    const LinkIdentity& identity = vi.GetMasterVI()->Identity();
    return identity.GetPath() ? TextOf(RealPath(identity)) : std::string();
}

static std::vector<LinkObj*> ListUsedBy(const VirtualInstrument& vi) {  // and the VI itself
    std::vector<LinkObj*> used;
    // One mark serves all the starting objects, so what several of them use is listed once.
    const uint64_t mark = TakeWalkMarks(1);
    for (LinkObj* const object : ListLinkObjsOf(*vi.GetMasterVI())) CollectUsed(*object, mark, &used);
    return used;
}
bool UsesFile(const VirtualInstrument& vi, const PathRef& file) {
    const auto isInFile = [&file](const LinkObj* object) {
        const LinkIdentity& identity = object->GetIdentity();
        return !identity.IsNull() && identity.GetPath() && PathRef(identity.GetPath()).IsWithin(file);
    };
    return std::ranges::any_of(ListUsedBy(vi), isInFile);
}

MgErr CollectDownload(const VirtualInstrument& vi, std::vector<DownloadItem>* items) {
    std::map<std::string, bool> taken;
    for (const LinkObj* const object : ListUsedBy(vi)) {
        const LinkIdentity& identity = object->GetIdentity();
        if (identity.IsNull() || !identity.GetPath()) continue;
        const PathRef path = RealPath(identity), file = FileOf(path);
        const VirtualInstrument* const its = object->GetVI();
        if (!file.IsAPath() && object->IsKindOf(FourCC("XFun"))) continue;  // the target has the library
        DownloadItem item;
        // True when the path leads into a file instead of being one. Such a VI keeps its own path
        // and is flattened; another object there stands for the whole file around it. With neither
        // a VI nor a file the path becomes empty, and the object is skipped.
        const bool isInImage = !file.IsAPath() || !file.Compare(path, PathRef::kExact);
        item.path = TextOf(isInImage && its ? path : file);
        // Several objects may live in one file, which is sent once, at the place of the first of
        // them.
        if (item.path.empty() || !taken.emplace(item.path, true).second) continue;
        MgErr err = kErrNotFound;
        if (isInImage && its) {  // a VI in a built application or an archive is sent by itself
            err = FlattenVIForTarget(*its, GetOwnPlatform().GetCode(), item.bytes.Var());
        } else if (file.IsAPath()) {
            const AutoPath plain(file);
            err = ReadWholeFile(plain, item.bytes.Var());
        }
        if (err) {
            DbgMsg(kDWarn) << "The file of " << identity << " can't be sent to the target: " << err;
            return err;
        }
        // Taken from the bytes that will travel, not from the file on the disk, since a flattened
        // VI differs from its file. Store compares the same bytes.
        item.digest = MD5Of(*item.bytes, static_cast<size_t>(DSGetHandleSize(item.bytes.Get())));
        items->push_back(std::move(item));
    }
    // Nothing to send is an error, as for a VI that was never saved.
    return items->empty() ? MgErr{kErrNotFound} : MgErr{kErrNone};
}

// Checks before sending.

enum DownloadText : int32_t { kIsBroken = 1, kLibraryIsBroken = 2, kHasSubPanel = 3 };

static void Report(const LinkObj& item, DownloadText text, std::string* reason) {
    constexpr int32_t kDownloadTexts = 7001;
    const LinkIdentity& identity = item.GetIdentity();
    std::string line = GetAppIndString(kDownloadTexts, text);
    if (const size_t at = line.find("%s"); at != line.npos) line.replace(at, 2, identity.GetDisplayString());
    DbgMsg(kDWarn) << line.c_str();
    const QXContext* const context = QXContext::Find(identity.GetContext());
    // A caller that asks for the reason shows it himself; otherwise the text goes to the error
    // list of the context.
    if (reason)
        *reason = line;
    else if (context)
        context->Parts().errors.Add(kErrNone, line);
}
static bool HasSubPanel(const VirtualInstrument& vi) {
    bool found = false;
    if (vi.GetFPHeap())
        BroadcastCall(vi.GetFPHeap(), [&](BasicObject* object) { found |= ObjIsKindOf(object, kSubPanelClass); });
    return found;
}

bool ValidateItemForDownload(const LinkObj& item, std::string* reason) {
    const VirtualInstrument* const vi = item.IsKindOf(kAnyVILink) ? item.GetVI() : nullptr;
    bool isHeld = false;
    // A VI that the target already holds needs no further checks. Without a line the call fails,
    // and the checks go on.
    if (vi && !RTTargetHoldsVI(*vi, &isHeld) && isHeld) return true;
    if (vi && IsVIBad(*vi, kAnyBadReason)) return Report(item, kIsBroken, reason), false;
    if (item.IsKindOf(kLibraryLink) && item.IsBroken()) return Report(item, kLibraryIsBroken, reason), false;
    // The reason isn't passed on, because the item is still accepted and a caller would take the
    // text for a refusal.
    if (vi && HasSubPanel(*vi)) Report(item, kHasSubPanel, nullptr);  // only a warning: the subpanel stays empty
    return true;
}
bool ValidateDownloadHierarchy(LinkObj& root, std::string* reason) {
    std::vector<LinkObj*> used;
    CollectUsed(root, TakeWalkMarks(1), &used);
    return std::all_of(used.begin(), used.end(), [&](const LinkObj* one) {
        // The root is left out, since CanDownloadApp checks it first. The first item that fails
        // ends the search, so one refusal is reported.
        return one == root.GetRealLinkObj() || ValidateItemForDownload(*one, reason);
    });
}

// An item "a.vi" takes 24 bytes: 4 for the size, 4 for the path and 16 for the digest. The order
// matters, because the target asks for files by their index in this list.
std::vector<uint8_t> WriteOffer(const std::vector<DownloadItem>& items) {
    std::vector<uint8_t> bytes;
    for (const DownloadItem& item : items) {
        const uint32_t size = __builtin_bswap32(static_cast<uint32_t>(item.path.size()));
        const auto* const length = reinterpret_cast<const uint8_t*>(&size);
        bytes.insert(bytes.end(), length, length + sizeof size);
        bytes.insert(bytes.end(), item.path.begin(), item.path.end());
        bytes.insert(bytes.end(), item.digest.begin(), item.digest.end());
    }
    return bytes;
}
bool ReadOffer(const std::vector<uint8_t>& bytes, std::vector<DownloadItem>* items) {
    for (size_t at = 0; at < bytes.size();) {
        uint32_t size = 0;
        DownloadItem item;
        if (bytes.size() - at < sizeof size) return false;
        std::memcpy(&size, &bytes[at], sizeof size);
        size = __builtin_bswap32(size);
        at += sizeof size;
        // Both the path and the digest must fit into what is left before either is read. On
        // failure the items read so far stay in the list, so the caller must go by the result.
        if (size > kLongestPath || bytes.size() - at < size + item.digest.size()) return false;
        item.path.assign(reinterpret_cast<const char*>(&bytes[at]), size);
        at += size;
        std::copy_n(&bytes[at], item.digest.size(), item.digest.begin());
        at += item.digest.size();
        if (!IsSound(item.path)) return false;
        items->push_back(std::move(item));
    }
    return true;
}

DownloadFolder::~DownloadFolder() {
    std::error_code ignored;
    // The lock is a member and is released after this body, so no other process takes the folder
    // while it is being removed.
    if (!m_text.empty()) std::filesystem::remove_all(m_text, ignored);
}
bool DownloadFolder::Has(const DownloadItem& item) const {
    const auto found = m_files.find(item.path);
    return found != m_files.end() && found->second == item.digest;
}
PathRef DownloadFolder::Locate(const std::string& path) const {
    if (m_text.empty() || !IsSound(path)) return {};
    PathRef located = m_folder;
    for (size_t begin = 0; begin <= path.size();) {
        const size_t end = std::min(path.find('/', begin), path.size());
        located.Append(path.substr(begin, end - begin));
        begin = end + 1;
    }
    return located;
}
PathRef DownloadFolder::FindByName(const std::string& name) const {
    // The "/" keeps "count.vi" from matching "recount.vi". If several folders have the name, the
    // first path in the order of the map wins.
    const std::string end = "/" + name;
    for (const auto& [path, digest] : m_files)
        if (path.size() >= end.size() && !path.compare(path.size() - end.size(), end.size(), end)) return Locate(path);
    return {};
}
PathRef DownloadFolder::FindByPath(const LinkIdentity& item) const {
    const std::string path = m_files.empty() || !item.GetPath() ? std::string() : TextOf(RealPath(item));
    // An empty path is never among the files, as Store refuses it, so items without a path are not
    // found.
    return m_files.count(path) ? Locate(path) : PathRef();
}
bool DownloadFolder::Holds(const LinkIdentity& item) const {
    return !m_text.empty() && item.GetPath() && PathRef(item.GetPath()).IsWithin(m_folder);
}

static constexpr char kFolderName[] = "qxtarget-";
static std::string FolderForTargets() {
    const AutoPath folder(FEmptyPath(nullptr));
    return FTmpDir(folder) ? std::string() : PathRef(folder).ToString(PathRefFormatUnix());
}
// Locks the folder of a target. 5: another process has it. Some file systems have no such locks: then nobody gets one.
static MgErr LockFolder(const std::string& text, AutoDescriptor* lock) {
    struct stat made;
    // The lock belongs to the open descriptor and ends with the process, even a killed one. It
    // isn't passed on to programs started from here, which would otherwise keep it. Links and
    // folders of other users are refused.
    lock->Reset(open(text.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!*lock || fstat(*lock, &made) || made.st_uid != geteuid()) return kErrNotFound;
    if (flock(*lock, LOCK_EX | LOCK_NB)) return errno == EWOULDBLOCK ? MgErr{kErrFileBusy} : MgErr{kErrNotSupported};
    return fstat(*lock, &made) || !made.st_nlink ? MgErr{kErrNotFound} : MgErr{kErrNone};  // no longer there
}
void DownloadFolder::RemoveThoseOfTheDead() {
    std::error_code error;
    for (std::filesystem::directory_iterator at(FolderForTargets(), error), end; !error && at != end;
         at.increment(error)) {
        AutoDescriptor lock(-1);
        // Getting the lock shows that no living process holds the folder. Any failure, also a file
        // system without locks, leaves it alone.
        if (!at->path().filename().string().starts_with(kFolderName) || LockFolder(at->path(), &lock)) continue;
        std::error_code ignored;
        std::filesystem::remove_all(at->path(), ignored);
    }
}
MgErr DownloadFolder::Make() {
    constexpr int kTries = 100;  // another target may remove the folder before it is locked
    const std::string where = FolderForTargets();
    if (where.empty()) return kErrIO;
    for (int i = 0; i < kTries; i++) {
        std::string text = where + "/" + kFolderName + "XXXXXX";
        if (!mkdtemp(text.data())) return kErrIO;
        const MgErr err = LockFolder(text, &m_lock);
        if (err && err != kErrNotSupported) {
            // If the folder could still be removed, nobody else had taken it, and another try
            // would fail the same way. If it is busy or already gone, another process is cleaning
            // up, and a new name is tried.
            if (err != kErrFileBusy && !rmdir(text.c_str())) return kErrIO;
            continue;
        }
        m_text = text;
        m_folder = PathRef(text, PathRefFormatUnix());
        return kErrNone;
    }
    return kErrIO;
}
MgErr DownloadFolder::Store(const DownloadItem& item, const std::vector<uint8_t>& bytes) {
    if (!IsSound(item.path) || MD5Of(bytes.data(), bytes.size()) != item.digest) return kErrBadArg;
    if (m_text.empty())
        if (const MgErr err = Make()) return err;
    const std::filesystem::path file = std::filesystem::path(m_text) / item.path;
    std::error_code error;
    std::filesystem::create_directories(file.parent_path(), error);
    // Forgotten before the file is overwritten: if writing fails halfway, Has must not report the
    // old digest.
    m_files.erase(item.path);
    std::ofstream out(file, std::ios::binary | std::ios::trunc);
    out.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    out.close();
    // Tested after closing, since the last bytes may be written only then. A folder that couldn't
    // be created shows here as well, as the file didn't open.
    if (!out) return kErrIO;
    m_files[item.path] = item.digest;
    return kErrNone;
}
