#include "project/FileMonitor.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <utility>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/ThThread.h"
#include "project/DiskFolders.h"
#include "project/Project.h"
#include "project/WatchedFolder.h"
#include "windows/PostWork.h"

namespace {

struct Watched {
    QXGuidType item;
    PathRef folder;       // the text of the path is made only by a thread that holds the mutex
    DiskEntries entries;  // null until the folder has been read
    uint64_t reading;     // the number of the reading that gave the entries; earlier readings may end later
    bool isToBeRead = false, isToBeApplied = false;
};

// Threads hold the mutex only to look at the list. They read folders and change items without it.
struct Monitor {
    std::mutex mutex;
    std::condition_variable woken;
    std::vector<Watched> watched;
    ThThread thread = nullptr;
    bool ends = false, isPosted = false, isPending = false;
    int32_t delays = 0;
    uint64_t readings = 0;           // how many readings have begun
    uint32_t readers = 0;            // threads that are reading a folder
    std::vector<QXGuidType> queued;  // projects whose folders are to be read a little later; only for the UI thread
};
Monitor& Its() {
    static Monitor& monitor = *new Monitor;
    return monitor;
}

Watched* FindLocked(const QXGuidType& item) {
    std::vector<Watched>& all = Its().watched;
    const auto found = std::ranges::find_if(all, [&](const Watched& one) { return QXGuidEqual(one.item, item); });
    return found == all.end() ? nullptr : &*found;
}

// Applies what has been read. Items that no longer follow the disk are left alone.
void ProcessDiskChanges() {
    Monitor& its = Its();
    std::vector<Watched> ready;
    {
        const std::lock_guard hold(its.mutex);
        its.isPosted = false;
        its.isPending = its.delays > 0;
        if (its.isPending) return;
        for (Watched& one : its.watched)
            if (std::exchange(one.isToBeApplied, false)) ready.push_back(one);
    }
    for (const Watched& one : ready) {
        CProjectItem* const item = FindProjectItemByGUID(one.item);
        if (item && item->IsAutoPopulatingFolder()) ApplyDiskEntries(*item, one.folder, one.entries);
    }
}

void PostLocked() {
    Monitor& its = Its();
    if (its.delays > 0)
        its.isPending = true;
    else if (!its.isPosted)
        its.isPosted = !PostWork(ProcessDiskChanges, LoopKind::kRootNotBusy3);
}

// Reads the folders that are marked. A folder that can't be read keeps its old entries: its disk may be away for a
// moment.
void ReadWhatIsAsked(std::unique_lock<std::mutex>& hold) {
    Monitor& its = Its();
    const auto isAsked = [](const Watched& one) { return one.isToBeRead; };
    for (;;) {
        const auto next = std::ranges::find_if(its.watched, isAsked);
        if (next == its.watched.end() || its.ends) return;
        next->isToBeRead = false;
        const QXGuidType item = next->item;
        const std::string folder = next->folder.ToString(PathRefFormatUnix());
        const DiskEntries before = next->entries;
        const uint64_t reading = ++its.readings;
        its.readers++;
        hold.unlock();
        const DiskEntries now = ReadDiskEntries(PathRef(folder, PathRefFormatUnix()), before);
        hold.lock();
        if (!--its.readers) its.woken.notify_all();
        Watched* const found = FindLocked(item);
        if (!found || !now || reading < found->reading) continue;
        found->entries = now;
        found->reading = reading;
        found->isToBeApplied = true;
        PostLocked();
    }
}

void* FileMonitorThread(void*) {
    Monitor& its = Its();
    std::unique_lock hold(its.mutex);
    while (!its.ends) {
        ReadWhatIsAsked(hold);
        its.woken.wait(hold, [&] { return its.ends || std::ranges::any_of(its.watched, &Watched::isToBeRead); });
    }
    return nullptr;
}

void StopThread() {
    Monitor& its = Its();
    {
        const std::lock_guard hold(its.mutex);
        its.ends = true;
    }
    its.woken.notify_all();
    if (its.thread) ThThreadDestroy(std::exchange(its.thread, nullptr));
    its.ends = false;
    its.queued.clear();
}

}  // namespace

bool AddMonitoredItem(const PathRef& folder, const QXGuidType& item, bool mayBeAway) {
    Monitor& its = Its();
    const DiskEntries entries = ReadDiskEntries(folder, nullptr);
    if (!entries && !mayBeAway) return false;
    {
        const std::lock_guard hold(its.mutex);
        const Watched watched = {item, folder, entries, ++its.readings};
        if (Watched* const known = FindLocked(item))
            *known = watched;
        else
            its.watched.push_back(watched);
        if (!its.thread) ThThreadCreate(&its.thread, FileMonitorThread, nullptr, "File_Monitor");
    }
    if (!entries) return true;
    CProjectItem* const shown = FindProjectItemByGUID(item);
    return shown && ApplyDiskEntries(*shown, folder, entries);
}

void RemoveMonitoredItem(const QXGuidType& item) {
    Monitor& its = Its();
    {
        const std::lock_guard hold(its.mutex);
        std::erase_if(its.watched, [&](const Watched& one) { return QXGuidEqual(one.item, item); });
        if (!its.watched.empty()) return;
    }
    StopThread();
}

static void MarkToBeRead(const CProject* project) {
    Monitor& its = Its();
    const std::lock_guard hold(its.mutex);
    for (Watched& one : its.watched) {
        const CProjectItem* const item = FindProjectItemByGUID(one.item);
        one.isToBeRead |= item && (!project || item->GetProject() == project);
    }
}
void RequestRescan(CProject* project) {
    MarkToBeRead(project);
    Its().woken.notify_all();
}

void QueueProjectRescan(CProject& project) {
    std::vector<QXGuidType>& queued = Its().queued;
    const auto isIt = [&](const QXGuidType& one) { return QXGuidEqual(one, project.GetGUID()); };
    {
        const std::lock_guard hold(Its().mutex);
        if (Its().watched.empty() || std::ranges::any_of(queued, isIt)) return;
    }
    queued.push_back(project.GetGUID());
    if (queued.size() > 1) return;
    const auto request = [] {
        for (const QXGuidType& id : std::exchange(Its().queued, {}))
            if (const CProjectItem* const item = FindProjectItemByGUID(id)) RequestRescan(item->GetProject());
    };
    if (PostWork(request)) queued.clear();
}

void ProcessDiskChangesNow(CProject* project) {
    MarkToBeRead(project);
    {
        std::unique_lock hold(Its().mutex);
        ReadWhatIsAsked(hold);
        Its().woken.wait(hold, [] { return !Its().readers; });  // the other thread may be reading some of them
    }
    ProcessDiskChanges();
}

void DelayMonitorNotifications(bool delay) {
    Monitor& its = Its();
    const std::lock_guard hold(its.mutex);
    if (delay) {
        its.delays++;
    } else if (!its.delays) {
        DbgMsg(kDWarnInternal) << "delay count negative";
    } else if (!--its.delays && std::exchange(its.isPending, false)) {
        PostLocked();
    }
}
bool MonitorNotificationsDelayed() {
    const std::lock_guard hold(Its().mutex);
    return Its().delays > 0;
}
