// The names of resources that the engine finds itself: instruments, logical names of drivers, open sessions. There is a
// list for each kind and machine, which all controls share: each asks with a filter of its own.
//
// One mutex guards all lists; TagListLock takes it. That of refnums may be taken after it, never before.
#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "IO/TagVariants.h"

struct TagListFilter {
    uint32_t kind = 0;       // a TagKind
    int32_t typeClass = -1;  // names are stored as numbers, here and below: see TagClassNames.h
    enum Bits : uint32_t {
        kOfTypeClass = 1,
        kOfSubTypeClass = 2,
        kOfDevice = 4,
        kShowAll = 8,
        kWithInstruments = 0x2000,  // drivers' names include those of instruments
        kCategories = 0xFFFFF000,
    };
    uint32_t bits = 0;
    int32_t subTypeClass = -1, device = -1;
    uint32_t rescan = 0;
    bool takesLater = false;  // the client takes names that aren't there soon at a later question
    uint64_t client = 0;      // who keeps the names until the next question; 0: nobody, who gets them each time
    static constexpr uint64_t kHosts = UINT64_MAX;
    bool IsSame(const TagListFilter& other) const {
        return kind == other.kind && typeClass == other.typeClass && bits == other.bits &&
               subTypeClass == other.subTypeClass && device == other.device && client == other.client;
    }
};
MgErr MakeTagListFilter(const QxVariant* attributes, const char* tagClass, uint32_t mode, TagListFilter* filter);

struct TagListEntry {
    static constexpr int32_t kAnyClass = -3, kInstrument = -4;
    enum Flags : uint32_t {
        kUsual = 1,  // shown without "show all"
        kAlways = 4,
        kDriverName = 0x1000,
        kVisaResource = 0x2000,
        kIsOpen = 0x10000,
        kFound = 0x20000,  // the last search has found it
    };
    std::string name;
    int32_t typeClass = -1;
    uint32_t flags = 0;
    int32_t subTypeClass = -1, device = -1;
    int32_t extra = -1;
    std::string origin{};  // the name by which an open session of a driver was opened
};

struct LibraryNews;
struct TagListRules;
class TagList {
public:
    TagList(const TagListFilter& filter, std::string target);

    bool Rebuild(const TagListFilter& filter);  // answers whether the entries have changed
    bool FilterChanged(bool showAll, const TagListFilter& filter) const;
    MgErr ApplyFilter(bool showAll, const TagListFilter& filter);
    // The entries that the filter lets through, as positions; kSeparator stands between categories.
    static constexpr int32_t kSeparator = -1;
    const std::vector<int32_t>& Visible() const { return m_visible; }
    TagListEntry* Find(const std::string& name);
    void Sort();
    uint32_t SymbolOf(const TagListEntry& entry) const;
    bool CanBrowse() const;   // whether the menu begins with "Browse"
    bool CanRefresh() const;  // whether the menu ends with "Refresh"
    void EntriesChanged();    // call it when positions no longer fit the entries

    bool Serve(const TagListFilter& filter);  // false when the client has had all entries since the last change
    void ForgetServed() { m_served.clear(); }
    bool RefreshForClient(const std::string& client, uint32_t id, const TagListFilter& filter);
    void ReleaseClient(const std::string& client, uint32_t id);

    std::vector<TagListEntry> entries;
    TagListFilter filter;  // the filter of the last question
    const std::string target;
    uint32_t lastScan;                   // when the last search was made, as MilliSecs tells it
    uint32_t sessionsSeen = UINT32_MAX;  // the count of VOpenSesnsChanged at the last search
    uint32_t resourcesSeen = 0;          // the count of news in TagScans.cpp at the last search
    std::shared_ptr<LibraryNews> news;   // of a search that goes on for clients that take the names later; else null
    enum RemoteState { kIdle, kAsked, kAnswered } remoteState = kIdle;

private:
    const TagListRules& Rules() const;
    uint32_t m_kind;
    bool m_showsAll = false;
    std::vector<int32_t> m_visible;
    std::vector<TagListFilter> m_served;
    std::vector<std::pair<std::string, uint32_t>> m_clients;  // the clients that have all entries
};

class TagListLock {
public:
    TagListLock();

private:
    std::unique_lock<std::recursive_mutex> m_hold;
};

// FindOrMakeTagList answers null for a kind without lists. Call all of these with the lock, unless a line says
// otherwise.
TagList* FindOrMakeTagList(const TagListFilter& filter, const std::string& target, bool create,
                           bool* created = nullptr);
void ForgetServedNames(const std::string& target, uint32_t kind);
void ReleaseTagListClient(const std::string& client, uint32_t id);  // takes the lock
void CloseTagLists();                                               // call it when the engine ends

// These search, and answer whether the entries have changed. See TagScans.cpp.
bool ScanVisaResources(TagList& list, const TagListFilter& filter);
bool ScanIVINames(TagList& list, const TagListFilter& filter);
bool ScanOpenSessions(TagList& list, const TagListFilter& filter);
bool HaveSessionsChanged(const TagList& list);  // since the list was last filled
void CloseTagScans();
