/*
 * Keeps lists of names, one per kind and target, and decides which names a filter shows, in what
 * order and with which separators. RulesOf gives each kind its rules, and TagList follows them
 * when it rebuilds, sorts and filters its entries. Filtering doesn't copy names: it stores
 * positions into the entries, so these positions must go whenever the entries change. A list also
 * remembers which filters and clients have been served, so that unchanged names needn't be sent
 * again. One recursive mutex, held through TagListLock, guards all lists.
 */
#include "IO/TagList.h"

#include <algorithm>
#include <memory>

#include "IO/TagClassNames.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "mgcore/Time.h"

// The filter is replaced as a whole even when the conversion fails, so a caller may ignore the
// error and still have one to use. Only the lowest bit of mode counts: 3 gives 1, 2 gives 0.
MgErr MakeTagListFilter(const QxVariant* attributes, const char* tagClass, uint32_t mode, TagListFilter* filter) {
    TagInfo info;
    const MgErr err = ConvertTagAttrVarToTagInfo(attributes, &info);
    *filter = {
        GetTagTypeFromClass(tagClass), info.typeClass, info.displayFilter, info.subTypeClass, info.device, mode & 1};
    return err;
}

// The rules by which the kinds of names differ.

using Matches = bool (*)(const TagListEntry& entry, bool showAll, const TagListFilter& filter);
struct TagListRules {
    // The flag bits that order the entries and put separators between them.
    uint32_t categories;
    Matches matches;
    enum Symbols { kNoSymbols, kOfTasks, kOfSessions } symbols;
    bool canBrowse, canRefresh;
    // Whether Find tells names apart by letter case.
    bool hasExactNames;
    bool (*rebuild)(TagList& list, const TagListFilter& filter);  // null: the list is filled by others
};

enum Test : uint32_t {
    kType = TagListFilter::kOfTypeClass,
    kSub = TagListFilter::kOfSubTypeClass,
    kDevice = TagListFilter::kOfDevice
};
// A class is compared only if its bit is set both in the filter and in tests. With kType and
// kDevice in the filter and only kType in tests, an entry of another device still passes.
static bool PassesClasses(const TagListEntry& entry, const TagListFilter& filter, uint32_t tests) {
    const uint32_t bits = filter.bits & tests;
    return !(bits & kType && entry.typeClass != filter.typeClass) &&
           !(bits & kSub && entry.subTypeClass != filter.subTypeClass) &&
           !(bits & kDevice && entry.device != filter.device);
}
static bool IsShown(const TagListEntry& entry, bool showAll) {
    return showAll || entry.flags & TagListEntry::kUsual;
}
// Entries marked kAlways or of any class skip all tests. The rest must also share a category bit
// with the filter, so a filter without categories shows none of them.
static bool MatchesUsually(const TagListEntry& entry, bool showAll, const TagListFilter& filter) {
    if (entry.flags & TagListEntry::kAlways || entry.typeClass == TagListEntry::kAnyClass) return true;
    return PassesClasses(entry, filter, kType | kSub | kDevice) && IsShown(entry, showAll) &&
           filter.bits & TagListFilter::kCategories & entry.flags;
}
static bool MatchesPhysicalChannel(const TagListEntry& entry, bool showAll, const TagListFilter& filter) {
    if (entry.flags & TagListEntry::kAlways) return true;
    // The entry must share a bit with the filter in each of two groups, bits 12 to 20 and bits 21
    // to 31. Common bits 0x201000 pass, as they have one in each; 0x1000 alone fails.
    const uint32_t common = filter.bits & entry.flags;
    return PassesClasses(entry, filter, kDevice) && IsShown(entry, showAll) && common & 0x1FF000 && common & 0xFFE00000;
}
static bool MatchesSwitch(const TagListEntry& entry, bool showAll, const TagListFilter& filter) {
    if (entry.flags & TagListEntry::kAlways || entry.typeClass == TagListEntry::kAnyClass) return true;
    if (!PassesClasses(entry, filter, kType | kSub) || !IsShown(entry, showAll) ||
        !(filter.bits & TagListFilter::kCategories & entry.flags))
        return false;
    // Equal numbers settle it without taking the names apart.
    if (PassesClasses(entry, filter, kDevice)) return true;
    // A switch may belong to several devices.
    const char *const devices = TagClassStringAt(entry.device), *const wanted = TagClassStringAt(filter.device);
    // For an entry with "Dev1,Dev2" and a filter for "Dev2" the numbers differ, but the pieces
    // contain the wanted name, so the entry matches. An unknown number on either side gives no
    // match; wanted is tested first because a null can't be compared with a string.
    std::vector<std::string> each;
    SplitString(devices ? devices : "", ",", &each, kDropEmptyPieces);
    return wanted && std::count(each.begin(), each.end(), wanted);
}
// Categories play no part here, unlike in MatchesUsually.
static bool MatchesTraditional(const TagListEntry& entry, bool showAll, const TagListFilter& filter) {
    return PassesClasses(entry, filter, kType | kDevice) && IsShown(entry, showAll);
}
static bool MatchesRavelunt(const TagListEntry& entry, bool, const TagListFilter& filter) {
    return PassesClasses(entry, filter, kType | kSub | kDevice);
}
static bool MatchesMotion(const TagListEntry& entry, bool, const TagListFilter& filter) {
    return PassesClasses(entry, filter, kType);
}
static bool MatchesDriver(const TagListEntry& entry, bool, const TagListFilter& filter) {
    // A filter of class -1, the number for an empty name, or of class "IVI" accepts each entry.
    if (entry.typeClass == TagListEntry::kAnyClass || filter.typeClass == -1 ||
        filter.typeClass == TagClassStringIndex("IVI"))
        return true;
    // Either class of the entry may match, and the filter's class bits aren't consulted.
    const bool isOfClass = entry.subTypeClass == filter.typeClass || entry.typeClass == filter.typeClass;
    const bool withInstruments = filter.bits & TagListFilter::kWithInstruments;
    // The order matters: an entry that is both a driver name and a VISA resource is judged by its
    // class alone.
    if (entry.flags & TagListEntry::kDriverName) return isOfClass;
    if (entry.flags & TagListEntry::kVisaResource) return withInstruments;
    const bool isInstrument =
        entry.typeClass == TagListEntry::kInstrument || entry.subTypeClass == TagListEntry::kInstrument;
    // What remains must be an open session, either of the wanted class or of an instrument when
    // the filter includes those.
    return entry.flags & TagListEntry::kIsOpen && (isOfClass || (withInstruments && isInstrument));
}
static bool MatchesAll(const TagListEntry&, bool, const TagListFilter&) {
    return true;
}

// The result is null for a kind without rules. The rules are static, so the pointers stay valid.
static const TagListRules* RulesOf(uint32_t kind) {
    constexpr uint32_t kAll = TagListFilter::kCategories;
    // Being open or found must not split the list, so these two bits neither sort entries nor
    // cause separators.
    constexpr uint32_t kOfNames = kAll & ~uint32_t{TagListEntry::kIsOpen | TagListEntry::kFound};
    using R = TagListRules;
    static constexpr R kTasks{kAll, MatchesUsually, R::kOfTasks, true, false, false, nullptr};
    static constexpr R kChannels{kAll, MatchesPhysicalChannel, R::kOfTasks, true, false, false, nullptr};
    static constexpr R kSwitches{kAll, MatchesSwitch, R::kOfTasks, true, false, false, nullptr};
    static constexpr R kTraditional{kAll, MatchesTraditional, R::kNoSymbols, true, false, false, nullptr};
    static constexpr R kRavelunt{kAll, MatchesRavelunt, R::kNoSymbols, true, false, false, nullptr};
    // Reports a change each time without touching the entries, so each due query counts the names
    // as new.
    static constexpr R kMotion{
        kAll, MatchesMotion, R::kNoSymbols, true, false, false, [](TagList&, const TagListFilter&) { return true; }};
    static constexpr R kVisa{kOfNames, MatchesUsually, R::kOfSessions, false, true, false, ScanVisaResources};
    static constexpr R kIVI{kOfNames, MatchesDriver, R::kOfSessions, false, true, true, ScanIVINames};
    static constexpr R kOpen{kOfNames, MatchesAll, R::kNoSymbols, false, false, false, ScanOpenSessions};
    switch (kind) {
        case kTagOldDAQ:
            return &kTraditional;
        case kTagIVI:
            return &kIVI;
        case kTagVISA:
            return &kVisa;
        case kTagRavelunt:
            return &kRavelunt;
        case kTagMotion:
            return &kMotion;
        case kTagPhysicalChannel:
            return &kChannels;
        case kTagSwitch:
            return &kSwitches;
        case kTagVISAOpenSessions:
        case kTagIVIOpenSessions:
            return &kOpen;
        default:
            return kind >= kTagFirstPlivex && kind <= kTagTrigger ? &kTasks : nullptr;
    }
}

// A list.

TagList::TagList(const TagListFilter& theFilter, std::string theTarget)
    : filter(theFilter), target(std::move(theTarget)), lastScan(MilliSecs() - 501), m_kind(theFilter.kind) {}
// The pointer isn't tested, because FindOrMakeTagList makes no list for a kind without rules.
const TagListRules& TagList::Rules() const {
    return *RulesOf(m_kind);
}
bool TagList::CanBrowse() const {
    return Rules().canBrowse;
}
bool TagList::CanRefresh() const {
    return Rules().canRefresh;
}
// A list that others fill has nothing to search and reports no change.
bool TagList::Rebuild(const TagListFilter& wanted) {
    return Rules().rebuild && Rules().rebuild(*this, wanted);
}
// Must be called after entries are added, removed or moved, since the old positions would point to
// other names or past the end. GetCurrentTagList takes the empty result as a sign to filter again.
void TagList::EntriesChanged() {
    m_visible.clear();
}

bool TagList::FilterChanged(bool showAll, const TagListFilter& wanted) const {
    // Some kinds of names look at a class also where its bit isn't set.
    return !wanted.IsSame(filter) || showAll != m_showsAll;
}

MgErr TagList::ApplyFilter(bool showAll, const TagListFilter& wanted) {
    const TagListRules& rules = Rules();
    // The positions are built aside, so if memory runs out the old ones stay together with the
    // filter they belong to.
    std::vector<int32_t> visible;
    const MgErr err = TryMgErr([&] {
        uint32_t category = 0;
        for (size_t i = 0; i < entries.size(); i++) {
            if (!rules.matches(entries[i], showAll, wanted)) continue;
            const uint32_t own = entries[i].flags & rules.categories;
            // Entries of categories A, A, B become 0, 1, kSeparator, 2. Only shown entries count,
            // so no separator comes first, last or twice in a row. The entries should be sorted,
            // or a category that returns later gets a separator again.
            if (!visible.empty() && own != category) visible.push_back(kSeparator);
            visible.push_back(int32_t(i));
            category = own;
        }
    });
    if (err) return err;
    m_visible = std::move(visible);
    filter = wanted;
    m_showsAll = showAll;
    return kErrNone;
}

// Returns the first match. The pointer is good only until entries changes or is sorted.
TagListEntry* TagList::Find(const std::string& name) {
    const bool isExact = Rules().hasExactNames;
    const auto found = std::find_if(entries.begin(), entries.end(), [&](const TagListEntry& entry) {
        return isExact ? entry.name == name
                       : BytesCaseEqual(entry.name.data(), entry.name.size(), name.data(), name.size());
    });
    return found == entries.end() ? nullptr : &*found;
}

void TagList::Sort() {
    const uint32_t categories = Rules().categories;
    std::sort(entries.begin(), entries.end(), [categories](const TagListEntry& a, const TagListEntry& b) {
        // The lowest category bit in which the two differ decides. With flags 0x3000 and 0x5000,
        // if all these bits are categories, 0x6000 differs and 0x2000 is the lowest; the first
        // entry has it and comes first. Names are compared only when the categories are equal.
        const uint32_t differing = (a.flags ^ b.flags) & categories;
        // Entries of this category come first; those of the highest bit come last.
        const uint32_t lowest = differing & -differing;
        if (lowest) return lowest >> 31 ? !(a.flags & lowest) : (a.flags & lowest) != 0;
        return PtrLenStrCaseCmp(reinterpret_cast<const uint8_t*>(a.name.data()), int32_t(a.name.size()),
                                reinterpret_cast<const uint8_t*>(b.name.data()), int32_t(b.name.size())) < 0;
    });
    EntriesChanged();
}

// Sessions have a symbol only while open. Of the kinds with task symbols, only entries that aren't
// marked kUsual get one.
uint32_t TagList::SymbolOf(const TagListEntry& entry) const {
    enum : uint32_t { kTaskSymbol = 1082, kOtherSymbol = 2, kSessionSymbol = 1123 };
    switch (Rules().symbols) {
        case TagListRules::kNoSymbols:
            return 0;
        case TagListRules::kOfSessions:
            return entry.flags & TagListEntry::kIsOpen ? uint32_t{kSessionSymbol} : 0;
        case TagListRules::kOfTasks:
            break;
    }
    if (entry.flags & TagListEntry::kUsual) return 0;
    return m_kind == kTagFirstPlivex || m_kind == kTagPlivexChannel ? kTaskSymbol : kOtherSymbol;
}

// Which clients have the current entries.

bool TagList::Serve(const TagListFilter& wanted) {
    // Without a client there is nothing to remember, so the names count as new each time.
    if (!wanted.client) return true;
    const bool isNew = std::none_of(m_served.begin(), m_served.end(),
                                    [&wanted](const TagListFilter& each) { return each.IsSame(wanted); });
    // If this fails for lack of memory, the answer is still true; the client merely gets the same
    // names again next time.
    if (isNew) TryMgErr([&] { m_served.push_back(wanted); });
    return isNew;
}
// Tells whether this client needs the names: either they have changed, or it hasn't had them yet.
// If A asks after a change it gets true, then B gets true as a newcomer, and A asking again gets
// false.
bool TagList::RefreshForClient(const std::string& client, uint32_t id, const TagListFilter& wanted) {
    const bool changed = Rebuild(wanted);
    if (news) return false;  // a search goes on, and the client gets its names later
    // A change makes both records stale, so each client counts as new again, including the one
    // asking.
    if (changed) {
        m_clients.clear();
        m_served.clear();
    }
    const std::pair key(client, id);
    if (std::count(m_clients.begin(), m_clients.end(), key)) return changed;
    TryMgErr([&] { m_clients.push_back(key); });
    return true;
}
void TagList::ReleaseClient(const std::string& client, uint32_t id) {
    m_clients.erase(std::remove(m_clients.begin(), m_clients.end(), std::pair(client, id)), m_clients.end());
}

// All lists.

static std::recursive_mutex gMutex;
// The mutex is recursive, so a thread that holds it may call functions that take it too, such as
// ReleaseTagListClient.
TagListLock::TagListLock() : m_hold(gMutex) {}

// Each list has its own allocation, so pointers to it survive when the vector grows.
static std::vector<std::unique_ptr<TagList>>& Lists() {
    static auto* const lists = new std::vector<std::unique_ptr<TagList>>;
    return *lists;
}

// The caller must hold the lock, also for as long as it uses the result. Ravelunt names have a
// list for each type class; other kinds share one list per target, whatever their filter.
TagList* FindOrMakeTagList(const TagListFilter& filter, const std::string& target, bool create, bool* created) {
    if (created) *created = false;
    if (!RulesOf(filter.kind)) return nullptr;
    for (const auto& list : Lists())
        if (list->filter.kind == filter.kind && list->target == target &&
            (filter.kind != kTagRavelunt || list->filter.typeClass == filter.typeClass))
            return list.get();
    // Null means that the list doesn't exist and create is false, or that it couldn't be made.
    if (!create || TryMgErr([&] { Lists().push_back(std::make_unique<TagList>(filter, target)); })) return nullptr;
    if (created) *created = true;
    return Lists().back().get();
}
// Takes no lock; the caller must hold it.
void ForgetServedNames(const std::string& target, uint32_t kind) {
    for (const auto& list : Lists())
        if (list->filter.kind == kind && list->target == target) list->ForgetServed();
}
// Goes through all lists, as the client may have had names of several kinds and targets.
void ReleaseTagListClient(const std::string& client, uint32_t id) {
    const TagListLock hold;
    for (const auto& list : Lists()) list->ReleaseClient(client, id);
}
void CloseTagLists() {
    const TagListLock hold;
    // The order matters: scans are closed while the lists still exist, and the numbers of class
    // names go last, because entries and filters refer to them.
    CloseTagScans();
    Lists().clear();
    CloseTagClassNames();
}
