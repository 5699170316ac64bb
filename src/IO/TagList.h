// The names of resources that the engine finds itself: instruments, logical names of drivers, open sessions. There is a
// list for each kind and machine, which all controls share: each asks with a filter of its own.
//
// One mutex guards all lists; TagListLock takes it. That of refnums may be taken after it, never before.
#pragma once
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "IO/TagVariants.h"

struct TagListFilter {
    uint32_t kind = 0;       // a TagKind
    int32_t typeClass = -1;  // names as numbers, here and below: see TagClassNames.h
    enum Bits : uint32_t {
        kOfTypeClass = 1,
        kOfSubTypeClass = 2,
        kOfDevice = 4,
        kShowAll = 8,
        kWithInstruments = 0x2000,  // among the names of drivers
        kCategories = 0xFFFFF000,
    };
    uint32_t bits = 0;
    int32_t subTypeClass = -1, device = -1;
    uint32_t rescan = 0;
    bool takesLater = false;  // who asks: names that aren't there soon
    bool IsSame(const TagListFilter& other) const {
        return kind == other.kind && typeClass == other.typeClass && bits == other.bits &&
               subTypeClass == other.subTypeClass && device == other.device;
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
        kFound = 0x20000,  // by the last search
    };
    std::string name;
    int32_t typeClass = -1;
    uint32_t flags = 0;
    int32_t subTypeClass = -1, device = -1;
    int32_t extra = -1;
    std::string origin{};  // of an open session of a driver: the name that it was opened by
};

struct TagListRules;
class TagList {
public:
    TagList(const TagListFilter& filter, std::string target);

    bool Rebuild(const TagListFilter& filter);  // whether the entries have changed
    bool FilterChanged(bool showAll, const TagListFilter& filter) const;
    MgErr ApplyFilter(bool showAll, const TagListFilter& filter);
    // What the filter let through, as positions in entries; kSeparator between categories.
    static constexpr int32_t kSeparator = -1;
    const std::vector<int32_t>& Visible() const { return m_visible; }
    TagListEntry* Find(const std::string& name);
    void Sort();
    uint32_t SymbolOf(const TagListEntry& entry) const;
    bool CanBrowse() const;   // the first command of its menu
    bool CanRefresh() const;  // the last one
    void EntriesChanged();    // positions are no longer those of entries

    bool Serve(const TagListFilter& filter);  // false when it was served since the last change
    void ForgetServed() { m_served.clear(); }
    bool RefreshForClient(const std::string& client, uint32_t id, const TagListFilter& filter);
    void ReleaseClient(const std::string& client, uint32_t id);

    std::vector<TagListEntry> entries;
    TagListFilter filter;  // the last one
    const std::string target;
    uint32_t lastScan;                   // a tick of MilliSecs
    uint32_t sessionsSeen = UINT32_MAX;  // as VOpenSesnsChanged counts
    uint32_t resourcesSeen = 0;          // as TagScans.cpp counts
    bool isSearching = false;            // for who takes the names later
    enum RemoteState { kIdle, kAsked, kAnswered } remoteState = kIdle;

private:
    const TagListRules& Rules() const;
    uint32_t m_kind;
    bool m_showsAll = false;
    std::vector<int32_t> m_visible;
    std::vector<TagListFilter> m_served;
    std::vector<std::pair<std::string, uint32_t>> m_clients;  // that have all entries
};

class TagListLock {
public:
    TagListLock();

private:
    std::unique_lock<std::recursive_mutex> m_hold;
};

// Null for a kind without lists. The rest with the lock.
TagList* FindOrMakeTagList(const TagListFilter& filter, const std::string& target, bool create,
                           bool* created = nullptr);
void ForgetServedNames(const std::string& target, uint32_t kind);
void ReleaseTagListClient(const std::string& client, uint32_t id);  // takes the lock
void CloseTagLists();                                               // at the end

// Searches; whether the entries have changed. TagScans.cpp.
bool ScanVisaResources(TagList& list, const TagListFilter& filter);
bool ScanIVINames(TagList& list, const TagListFilter& filter);
bool ScanOpenSessions(TagList& list, const TagListFilter& filter);
bool HaveSessionsChanged(const TagList& list);  // since it was last made
void CloseTagScans();
