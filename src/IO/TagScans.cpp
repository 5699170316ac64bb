// Searches for instruments, names of drivers and open sessions. The caller has the lock of the lists.
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

#include "IO/IVIConfiguration.h"
#include "IO/SessionRecords.h"
#include "IO/TagClassNames.h"
#include "IO/TagList.h"
#include "IO/VisaLibrary.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "mgcore/SystemWait.h"

using Entry = TagListEntry;

// What the library has found since the last question.
struct LibraryNews {
    bool hasLibrary = false, hasChanged = false, wasSearched = false;
    bool isWhole = true;  // false: the search broke off
    std::vector<std::string> names = {};
    bool isThere = false;  // written and read by atomic operations, since another thread asks
};

// A VISA boolean has 16 bits, so only the low 16 of the zeroed buffer count. Without a session, or
// when the attribute can't be read, the answer is false.
static bool HaveResourcesChanged(ViSession session) {
    uint64_t changed[2] = {};
    return session && !VGetAttributeCover(session, kViResourcesChanged, changed) && uint16_t(changed[0]);
}

// Finds the resources that a setting selects. False when the search broke off.
static bool FindResources(ViSession session, int32_t selection, std::vector<std::string>* names) {
    enum : uint32_t { kFindAll = 3, kFindKnown = 6, kFindUsual = 2 };
    // Selection 1 takes only names that end in INSTR, such as "GPIB0::2::INSTR"; the others take
    // every resource.
    const char* const pattern = selection == 1 ? "?*INSTR" : "?*";
    uint64_t before[2] = {};
    VGetAttributeCover(session, kViFindMode, before);
    // Selection 0 asks for kFindAll, the others for kFindKnown. A library that refuses the mode
    // gets kFindUsual.
    if (VSetAttributeCover(session, kViFindMode, selection ? kFindKnown : kFindAll))
        VSetAttributeCover(session, kViFindMode, kFindUsual);
    char name[4096] = {};
    ViSession list = 0;
    uint32_t count = 0;
    // A failed search counts as a whole one without results, so the function answers true with no
    // names added.
    if (VFindRsrcCover(session, pattern, &list, &count, name)) count = 0;
    bool isWhole = true;
    for (uint32_t i = 0; i < count; i++) {
        // VFindRsrcCover has already put the first name into the buffer. With a count of 3,
        // VFindNextCover is called twice, for the second and third.
        if (i) {
            std::memset(name, 0, sizeof name);
            if (VFindNextCover(list, name)) {
                // The names found so far stay in the list. The caller learns from the answer that
                // some are lacking.
                isWhole = false;
                break;
            }
        }
        name[sizeof name - 1] = 0;
        DbgMsg(kDPrintf) << "Resource #" << i << ": " << name;
        names->push_back(name);
    }
    if (list) VCloseCover(list);
    // Puts back the mode read at the start, after a broken search as well.
    VSetAttributeCover(session, kViFindMode, uint32_t(before[0]));
    return isWhole;
}

// A search for instruments on the network takes seconds, and one that hangs may keep the library for ever: so another
// thread asks the library. Null: the search goes on, and the client may take the names later.
static std::shared_ptr<LibraryNews> AskLibrary(SessionKind kind, TagList& list, const TagListFilter& filter,
                                               bool searches) {
    constexpr int32_t kMostMs = 300, kPauseUs = 1000;
    std::shared_ptr<LibraryNews>& its = list.news;
    const auto isThere = [&its] { return __atomic_load_n(&its->isThere, __ATOMIC_ACQUIRE); };
    for (;;) {
        if (!its) {
            // The thread holds a pointer of its own, so the news outlives a list that drops it
            // while the library still works.
            const auto news = its = std::make_shared<LibraryNews>();
            const auto ask = [news, kind, searches, selection = GetSetting("VisaSelectionIndex")] {
                const VisaLibraryUse use;
                ViSession session = 0;
                const MgErr err = (kind == kIVISessions ? VGetIVIListRMSesn : VGetVisaListRMSesn)(&session);
                news->hasLibrary = err >= 0 && session;
                news->hasChanged = news->hasLibrary && HaveResourcesChanged(session);
                // True for a demanded search even without a library. Otherwise the loop below
                // would discard the news and ask for ever.
                news->wasSearched = searches || news->hasChanged;
                if (news->hasLibrary && news->wasSearched)
                    TryMgErr([&] { news->isWhole = FindResources(session, selection, &news->names); });
                // Must come last: a thread that reads true by the acquiring load then sees all
                // other fields as well.
                __atomic_store_n(&news->isThere, true, __ATOMIC_RELEASE);
            };
            if (filter.takesLater)
                EndsWithin(kMostMs, ask);
            else
                ask();
        }
        // The news stays in list.news, so the next question takes up the same search instead of
        // starting another.
        if (!isThere() && filter.takesLater) return nullptr;
        while (!isThere()) usleep(kPauseUs);
        // Taken out of the list, so that the next question starts afresh.
        const std::shared_ptr<LibraryNews> news = std::exchange(its, nullptr);
        // The pending news may come from a question that only asked about changes. If this caller
        // needs a search and none was made, the news is dropped and the second round asks with
        // searches set.
        if (!searches || news->wasSearched) return news;
    }
}

static bool ListsInstruments(uint32_t kind) {
    return kind == kTagVISA || kind == kTagVISAOpenSessions;
}
// A new list holds UINT32_MAX as its count, so it differs from the count of sessions at the first
// question.
bool HaveSessionsChanged(const TagList& list) {
    return list.sessionsSeen != VOpenSesnsChanged(ListsInstruments(list.filter.kind) ? kVisaSessions : kIVISessions);
}

// Marks the listed names that are open, and adds the others.
static void MergeOpenSessions(TagList& list, const TagListFilter& filter) {
    const bool isVisa = ListsInstruments(filter.kind);
    const bool hasNames = filter.kind == kTagVISA || filter.kind == kTagIVI;
    // Lists of names keep what the last search found and lose the sessions added by an earlier
    // merge, which lack kFound. Lists of sessions are emptied and built anew from the refnums.
    list.entries.erase(
        std::remove_if(list.entries.begin(), list.entries.end(),
                       [hasNames](const Entry& entry) { return !hasNames || !(entry.flags & Entry::kFound); }),
        list.entries.end());
    for (Entry& entry : list.entries) entry.flags &= ~uint32_t{Entry::kIsOpen};
    list.EntriesChanged();
    // Read before the refnums are visited: a session opened meanwhile raises the count above the
    // stored one, and the next question merges again. Read afterwards, it could be missed.
    list.sessionsSeen = VOpenSesnsChanged(isVisa ? kVisaSessions : kIVISessions);
    if (!IsRefObjListInitialised()) return;

    const ThReadScope hold(GetRefObjMutex(kDefaultRefObjList));
    const RefObjList* const objects = GetRefObjList(kRefObjVisa, nullptr, false);
    for (int32_t i = 0; i < (*objects->objects)->cnt; i++) {
        auto* const object = static_cast<RefObject*>((*objects->objects)->obj[i]);
        const IORefObject* const io = AsIORefObject(object);
        // Skips refnums of other kinds and those without an open session.
        if (!io || io->kind != (isVisa ? kRefObjVisa : kRefObjIVI) || (!OpenSessionOf(*io) && !io->iviSession))
            continue;
        const std::string name = LStrHandleToStdString(io->name);
        if (name.empty()) continue;
        if (Entry* const listed = list.Find(name)) {
            listed->flags |= Entry::kIsOpen;
            continue;
        }
        // Has no kFound, so the next merge removes it if the session has been closed.
        Entry entry{name, -1, Entry::kIsOpen | Entry::kVisaResource | Entry::kUsual};
        if (!isVisa) {
            const RefObject* const root = GetOwningUserDefinedRefObj(object);
            entry.origin = LStrHandleToStdString(root->name);
            // The pointer is used only before the push_back below, which may move the entries.
            const Entry* const origin = list.Find(entry.origin);
            entry.typeClass = origin ? origin->typeClass : Entry::kAnyClass;
            entry.subTypeClass = origin ? origin->subTypeClass : Entry::kAnyClass;
            // Takes the category bits of the origin but not kFound, or the next merge would keep
            // the session as a found name. Origin flags 0x21000 give 0x1000, and the entry then
            // gets 0x11001.
            const uint32_t category = origin ? origin->flags & TagListFilter::kCategories & ~uint32_t{Entry::kFound}
                                             : uint32_t{Entry::kDriverName};
            entry.flags = Entry::kIsOpen | Entry::kUsual | category;
        }
        list.entries.push_back(std::move(entry));
    }
}

// Answers true even if the merge broke off, because the entries may already have changed by then.
static bool Finish(TagList& list, const TagListFilter& filter) {
    TryMgErr([&] { MergeOpenSessions(list, filter); });
    list.Sort();
    return true;
}

// Count the news of the libraries. Each list remembers the last count that it has seen.
static uint32_t gVisaChanges = 1, gIVIChanges = 1;
static bool gIVIWasScanned;

bool ScanVisaResources(TagList& list, const TagListFilter& filter) {
    const auto news = AskLibrary(kVisaSessions, list, filter, filter.rescan || list.resourcesSeen != gVisaChanges);
    if (!news) return false;
    // Without the library there may still be sessions that others have opened.
    if (!news->hasLibrary) return HaveSessionsChanged(list) && Finish(list, filter);
    // Other lists still hold the older count and so search at their next question. If the count
    // goes from 1 to 2, this list stores 2 and a list with 1 searches.
    if (news->hasChanged) gVisaChanges++;
    if (!news->wasSearched) return HaveSessionsChanged(list) && Finish(list, filter);
    list.resourcesSeen = news->isWhole ? gVisaChanges : 0;  // otherwise the next search finds the rest
    TryMgErr([&] {
        list.entries.clear();
        for (std::string& name : news->names)
            list.entries.push_back({std::move(name), -1, Entry::kFound | Entry::kVisaResource | Entry::kUsual});
    });
    return Finish(list, filter);
}

bool ScanIVINames(TagList& list, const TagListFilter& filter) {
    if (!IviIniOpen()) return HaveSessionsChanged(list) && Finish(list, filter);
    // Counted before the comparison in the next line, so that a changed configuration makes this
    // very question search. Before the first scan there is nothing to renew.
    if (gIVIWasScanned && IviIniConfigurationChanged()) gIVIChanges++;
    const auto news = AskLibrary(kIVISessions, list, filter, filter.rescan || list.resourcesSeen != gIVIChanges);
    // resourcesSeen is still the old count, so the next question demands the search again and can
    // take its result.
    if (!news) return false;
    if (gIVIWasScanned && news->hasChanged) gIVIChanges++;
    if (!news->wasSearched) return HaveSessionsChanged(list) && Finish(list, filter);
    if (gIVIWasScanned) IviIniReloadConfiguration();
    gIVIWasScanned = true;
    // Stored after both increments; otherwise this list would search again for news that it
    // already has.
    list.resourcesSeen = gIVIChanges;
    TryMgErr([&] {
        list.entries.clear();
        // Logical names and modular instruments get the driver's class as type class and its
        // prefix as subtype class, both as numbers.
        for (const auto& found : {IviIniLogicalNames(), IviIniModularInstruments()})
            for (const IVIName& each : found)
                list.entries.push_back({each.name, TagClassStringIndex(each.driverClass.c_str()),
                                        Entry::kFound | Entry::kDriverName,
                                        TagClassStringIndex(each.driverPrefix.c_str())});
        // Instruments carry kInstrument in both class fields, which tells them from the names of
        // drivers.
        for (std::string& name : news->names)
            list.entries.push_back(
                {std::move(name), Entry::kInstrument, Entry::kFound | Entry::kVisaResource, Entry::kInstrument});
    });
    return Finish(list, filter);
}

// Needs no library: the merge alone fills these lists.
bool ScanOpenSessions(TagList& list, const TagListFilter& filter) {
    return (filter.rescan || HaveSessionsChanged(list)) && Finish(list, filter);
}

void CloseTagScans() {
    IviIniClose();
    // The next scan then counts as the first one, which neither counts changes nor reloads the
    // configuration.
    gIVIWasScanned = false;
}
