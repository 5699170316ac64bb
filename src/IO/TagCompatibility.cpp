/*
 * Answers queries for VISA, IVI and open session names from lists that outlive the query, so most
 * of the work is deciding whether a list is still good enough. A query becomes a TagListFilter,
 * the TagListLock is taken, and GetCurrentTagList finds the list, searches again when that is due
 * and applies the filter. The caller then copies names out of the list while it still holds the
 * lock, because other threads share the same lists. Controls get rows mixed with commands and
 * separators; callers for open sessions get plain arrays.
 */
#include "IO/TagCompatibility.h"

#include "IO/Above.h"
#include "IO/TagList.h"
#include "IO/TagTransfer.h"
#include "context/Above.h"
#include "context/QXContext.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Time.h"
#include "qxrt/Instruments.h"

// The comparison is exact: "visa" is not accepted, although the numbers of class names ignore
// letter case.
bool IsCompatibilityTagClass(const std::string& tagClass) {
    return tagClass == "VISA" || tagClass == "VISAOpenSessions" || tagClass == "IVI" || tagClass == "IVIOpenSessions";
}
TagCompatibilityNameProvider* TagCompatibilityNameProvider::Instance() {
    static TagCompatibilityNameProvider provider;
    return &provider;
}

// Finds the list, and searches again when it is too old, but at most twice a second. Answers whether the filter gets
// other names than before. The caller has the lock.
static MgErr GetCurrentTagList(uint64_t context, const TagListFilter& filter, bool rescan, TagList** out) {
    // With an empty target the search runs within this call. Any other target is only asked, in
    // the last step, and its names reach a later query.
    const std::string target = RemoteTargetName(context);
    bool isNew = false;
    TagList* const list = *out = FindOrMakeTagList(filter, target, true, &isNew);
    if (!list) return kErrNotFound;
    const bool showAll = filter.bits & TagListFilter::kShowAll;
    // A new list is due at once. An older one needs the caller's rescan plus one reason: 501 ms
    // have passed, the filter demands it, or local sessions have changed; the last two don't wait
    // for the time to pass.
    const bool isDue = isNew || (rescan && (MilliSecs() - list->lastScan > 500 || filter.rescan ||
                                            (target.empty() && HaveSessionsChanged(*list))));
    bool changed = isNew;
    if (target.empty() && isDue) {
        changed |= list->Rebuild(filter);
        // Leaving before lastScan is set keeps the list due, so the next query with rescan looks
        // again without waiting. A new list starts 501 ms in the past, which makes this hold for
        // it too.
        if (list->news) return NameProvider::kNamesNotReady;
        list->lastScan = MilliSecs();
        if (changed) list->ForgetServed();
    }
    // Serve also records the filter as served, so it must run once per query and after
    // ForgetServed, which would otherwise wipe the new record.
    const bool isUnserved = list->Serve(filter);
    if (!target.empty() && list->remoteState == TagList::kAnswered && isUnserved) {
        changed = true;
        list->remoteState = TagList::kIdle;
    }
    MgErr status = isUnserved ? kErrNone : MgErr{NameProvider::kNamesUnchanged};
    // Empty positions may mean that EntriesChanged dropped them, so the filter is applied again
    // then, even if it is the same one as before.
    if (isUnserved && (changed || list->Visible().empty() || list->FilterChanged(showAll, filter)))
        if (const MgErr err = list->ApplyFilter(showAll, filter)) status = err;
    // The request goes out last, so this query is answered from the entries at hand. If it fails,
    // lastScan stays as it was and the next query with rescan asks again.
    if (!target.empty() && isDue && !RequestRemoteTagNames(context, filter)) {
        list->remoteState = TagList::kAsked;
        list->lastScan = MilliSecs();
    }
    return status;
}

// A row with a command carries no text, and its name is ignored. A row without one must have its
// text, so a failed conversion counts as lack of memory.
static MgErr AddEntry(VariantArrayHandle* entries, int32_t at, const std::string& name, uint32_t symbol,
                      int32_t command) {
    AutoDSHandle<LStrHandle> text;
    if (!command) text.Reset(StdStringToLStrHandle(name));
    if (!command && !text) return kErrNoMemory;
    return SetNameEntryAttributes(&(**entries)->elt[at], text ? *text : nullptr, symbol, command);
}

MgErr TagCompatibilityNameProvider::GetIOControlNames(const NameQuery& query, uint32_t mode, TagNames* out) {
    enum Command : int32_t { kBrowse = 2, kRefresh = 3, kSeparator = -1 };
    DbgMsg(kDPrintf) << "GetIOControlNames tagType=" << query.tagClass.c_str() << " -- in";
    TagListFilter filter;
    if (!QXContext::Find(query.context) || MakeTagListFilter(query.attributes, query.tagClass.c_str(), mode, &filter))
        return kErrNotFound;
    // MakeTagListFilter overwrites the whole filter, so these fields can only be set after it.
    filter.takesLater = query.takesLater;
    filter.client = query.client;
    const TagListLock hold;
    TagList* list = nullptr;
    // Any status, including kNamesUnchanged, returns before out is touched, so the caller's
    // earlier names stay valid.
    if (const MgErr status = GetCurrentTagList(query.context, filter, true, &list)) return status;

    struct Row {
        const TagListEntry* entry;
        int32_t command;
    };
    // The rows are gathered first because the array needs its final size. Two VISA names of
    // different categories have the positions 0, kSeparator, 1; with a separator and the refresh
    // command that makes 5 rows. With no names, the refresh command stands alone.
    std::vector<Row> rows;
    const std::vector<int32_t>& visible = list->Visible();
    const auto addCommand = [&rows](int32_t command) { rows.push_back({nullptr, command}); };
    if (list->CanBrowse()) {
        addCommand(kBrowse);
        if (!visible.empty()) addCommand(kSeparator);
    }
    // A separator is no index into entries and must be caught before the lookup. It becomes a row
    // without entry or command, which later gets the name "-".
    for (const int32_t position : visible)
        rows.push_back({position == TagList::kSeparator ? nullptr : &list->entries[size_t(position)], 0});
    if (list->CanRefresh()) {
        if (!visible.empty()) addCommand(kSeparator);
        addCommand(kRefresh);
    }
    if (const MgErr err = VariantArraySetSize(&out->attributes, int32_t(rows.size()))) return err;
    for (size_t i = 0; i < rows.size(); i++) {
        const TagListEntry* const entry = rows[i].entry;
        const MgErr err = AddEntry(&out->attributes, int32_t(i), entry ? entry->name : "-",
                                   entry ? list->SymbolOf(*entry) : 0, rows[i].command);
        if (err) return err;
    }
    return kErrNone;
}

// The call reaches each list of this kind and target, whichever client released its names.
// ForgetServedNames takes no lock itself, hence the one here.
void TagCompatibilityNameProvider::ReleasingIOControlNameList(const NameQuery& query) {
    const TagListLock hold;
    ForgetServedNames(RemoteTargetName(query.context), GetTagTypeFromClass(query.tagClass.c_str()));
}

MgErr TagCompatibilityNameProvider::GetIOControlRtClickMenuItems(const NameQuery& query, uint32_t, uint32_t options,
                                                                 VariantArrayHandle* items) {
    constexpr int32_t kAllowOtherNames = 6;
    const uint32_t kind = GetTagTypeFromClass(query.tagClass.c_str());
    const bool isVisa = kind == kTagVISA;
    if (!isVisa && kind != kTagIVI && kind != kTagRavelunt && kind != kTagMotion) {
        if (kind != kTagOldDAQ && (kind < kTagFirstPlivex || kind > kTagLastPlivex)) VariantArraySetSize(items, 0);
        return kErrNone;
    }
    if (!items) return kErrNotFound;
    // For VISA either option suppresses the item; for the other three kinds only kSubMenu does.
    if (options & kSubMenu || (isVisa && options & kMenuOnceMore)) return kErrNone;
    const MgErr err = VariantArraySetSize(items, 1);
    return err ? err : AddEntry(items, 0, "", 0, kAllowOtherNames);
}

MgErr TagCompatibility_GetOpenSessions(const NameQuery& query, uint32_t mode, LStrArrayHandle* names,
                                       VariantArrayHandle* entries) {
    DbgMsg(kDPrintf) << "TagCompatibility_GetOpenSessions for " << query.tagClass.c_str() << " -- in";
    const uint32_t kind = GetTagTypeFromClass(query.tagClass.c_str());
    if (kind != kTagIVI && kind != kTagVISA) DbgMsg(kDWarn) << "Requesting Open Sessions for unsupported tag type";
    // Any kind other than IVI is answered with the VISA sessions, after the warning.
    const char* const sessions = GetTagClass(kind == kTagIVI ? kTagIVIOpenSessions : kTagVISAOpenSessions);
    TagListFilter filter;
    if (!QXContext::Find(query.context) || MakeTagListFilter(query.attributes, sessions, mode, &filter))
        return kErrNotFound;
    filter.bits |= TagListFilter::kShowAll;
    // All callers of this function share one client value, so Serve can't tell one from another.
    filter.client = TagListFilter::kHosts;
    const TagListLock hold;
    TagList* list = nullptr;
    if (const MgErr status = GetCurrentTagList(query.context, filter, true, &list)) return status;
    const std::vector<int32_t>& visible = list->Visible();
    const auto count = int32_t(visible.size());
    MgErr err = names ? LStrArraySetSize(names, count) : kErrNone;
    if (!err && entries) err = VariantArraySetSize(entries, count);
    for (int32_t i = 0; !err && i < count; i++) {
        const int32_t position = visible[size_t(i)];
        // A separator yields an empty entry instead of being skipped, so both arrays keep the size
        // and order of the visible positions. The conditional makes a copy, which lives as long as
        // the reference.
        const TagListEntry& entry = position == TagList::kSeparator ? TagListEntry{} : list->entries[size_t(position)];
        if (names) err = StdStringToLStrHandleSafe(entry.name, &(**names)->elt[i]);
        // An error from the name also lands here; the loop condition then ends the loop.
        if (err || !entries) continue;
        QxVariant** const to = &(**entries)->elt[i];
        AutoDSHandle<LStrHandle> name(StdStringToLStrHandle(entry.name)), origin(StdStringToLStrHandle(entry.origin));
        err = QxVariantCStrSetStringAttr(to, "n", name.Get());
        if (!err) err = QxVariantCStrSetStringAttr(to, "orig", origin.Get());
        if (!err) err = QxVariantCStrSetUI32Attr(to, "f", entry.flags & TagListEntry::kVisaResource ? 1 : 2);
    }
    return err;
}
MgErr GetIOControlOpenSessions(uint32_t application, ConstPStr tagClass, const QxVariant* attributes, uint32_t mode,
                               LStrArrayHandle* names) {
    return TagCompatibility_GetOpenSessions({ContextOfAppRefnum(application), PStrToStdString(tagClass), attributes},
                                            mode, names, nullptr);
}
MgErr GetIOControlOpenSessionsEx(uint32_t application, ConstPStr tagClass, const QxVariant* attributes, uint32_t mode,
                                 UHandle* entries) {
    return TagCompatibility_GetOpenSessions({ContextOfAppRefnum(application), PStrToStdString(tagClass), attributes},
                                            mode, nullptr, reinterpret_cast<VariantArrayHandle*>(entries));
}

MgErr TagListNamesForControl(uint64_t context, uint32_t kind, const TagVariantUser& control, bool rescan,
                             LStrArrayHandle* names) {
    if (!names) return kErrBadArg;
    TagListFilter filter;
    // A failed conversion is no obstacle, as the filter is filled in either way and only picks the
    // list here, not the names. The kind comes from the caller, since no class name is passed.
    MakeTagListFilter(control.variantIndex < 0 ? nullptr : GetTagVariant(control.variantIndex), nullptr, 0, &filter);
    filter.kind = kind;
    const TagListLock hold;
    TagList* list = nullptr;
    // The status is not needed: the code below reads entries rather than the visible positions, so
    // names already served or a search still going on give what the list holds now. Only a missing
    // list is an error.
    GetCurrentTagList(context, filter, rescan, &list);
    if (!list) return 2;
    MgErr err = LStrArraySetSize(names, int32_t(list->entries.size()));
    for (size_t i = 0; !err && i < list->entries.size(); i++)
        err = StdStringToLStrHandleSafe(list->entries[i].name, &(**names)->elt[i]);
    // Emptying the array keeps a caller from seeing a partly filled one.
    if (err) LStrArraySetSize(names, 0);
    return err;
}
