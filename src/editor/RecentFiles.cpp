/*
 * Keeps two lists of paths in one object, gLists, which All creates from the settings at the first
 * use. After a change to a list, RecentFilesHaveChanged takes in what other processes have stored
 * since, rebuilds the menus and writes the lists back. The copies in stored tell additions by
 * others from entries removed here, so once loaded they change only after a successful write.
 */
#include "editor/RecentFiles.h"

#include <algorithm>
#include <utility>

#include "dialogs/Alerts.h"
#include "editor/Documents.h"
#include "menus/MenuItems.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathAbbreviation.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/MenuTrees.h"
#include "qxrt/Strings.h"

namespace {

constexpr SettingNumber kListSettings[] = {kRecentFilesSetting, kRecentProjectsSetting};
constexpr uint32_t kUsualLength = 10;

struct Lists {
    RecentFileList lists[2];
    std::list<PathRef> stored[2];  // as they were in the settings last; other processes add to them
    int32_t maxLength = kUsualLength, fullPaths = 0;
};

std::string Key(SettingNumber setting) {
    return GetConfigTokenName(setting);
}
Lists* gLists;  // null until the settings are read
Lists& All() {
    if (gLists) return *gLists;
    Lists& all = *(gLists = new Lists);
    CfgGetDefault(FourCC("Bool"), Key(kRecentFilesFullPathsSetting).c_str(), &all.fullPaths);
    CfgGetDefault(FourCC("I32 "), Key(kRecentFilesMaxSetting).c_str(), &all.maxLength);
    for (const RecentFiles which : {kRecentFiles, kRecentProjects}) {
        all.lists[which].Load(Key(kListSettings[which]));
        // All paths, as those beyond the limit would come back as new ones.
        all.stored[which] = all.lists[which].Paths();
        // A negative setting becomes a huge unsigned number, which SetMaxLength cuts to kMost: -1
        // gives 1024. With 0 the list stays empty.
        all.lists[which].SetMaxLength(uint32_t(all.maxLength));
    }
    return all;
}

void BuildMenu(RecentFiles which, int32_t menuID, int32_t parentID, int32_t tagIndex) {
    BaseMenu* const menu = MenuMgrGetMenu(menuID);
    std::vector<std::string> names;
    const RecentFileList& list = GetRecentFiles(which);
    // The names are made first, so that the old items stay if that fails.
    if (!menu || list.GetDisplayNames(&names)) return;
    MenuDeleteAllItems(menu);
    const std::string tag = GetRTMReservedTag(tagIndex);
    uint8_t text[256];
    StdStringToPStr(tag, text);
    for (const std::string& name : names) {
        BaseMenuItem* item = nullptr;
        if (NewListMenuItem(&item, nullptr, 0, text)) return;
        uint8_t shown[256];
        AsListMenuItem(item)->SetName(StdStringToPStr(name, shown), 0);
        MenuInsertItem(menu, item, kLastMenuItem);
    }
    if (!names.empty()) MenuGroupItems(menu, 1, int32_t(names.size()), text);
    BaseMenu* const parent = MenuMgrGetMenu(parentID);
    int32_t position = 0;
    if (!MenuFindSubMenuItemPos(parent, menu, &position)) return;
    // Without entries the parent's item for this submenu is disabled, until a later build has
    // some.
    names.empty() ? MenuDisableItem(parent, position) : MenuEnableItem(parent, position);
}

// Stores only what differs from the usual value. A usual one is removed from the settings, so that
// reading falls back on the default; having nothing to remove counts as success.
template <class Value>
MgErr Keep(uint32_t type, SettingNumber setting, const Value& value, bool isUsual) {
    uint8_t key[256];
    StdStringToPStr(Key(setting), key);
    if (!isUsual) return CfgWrite(type, key, &value);
    const MgErr err = CfgRemove(type, key);
    return err == kErrNoSetting ? MgErr{kErrNone} : err;
}

}  // namespace

void RecentFileList::Trim() {
    while (m_paths.size() > m_maxLength) m_paths.pop_back();
}
void RecentFileList::SetMaxLength(uint32_t length) {
    m_maxLength = std::min(length, kMost);
    Trim();
}
void RecentFileList::Add(const PathRef& path) {
    const PathRef added = path;  // a copy, as the path may be in the list
    Remove(added);
    m_paths.push_front(added);
    Trim();
}
static auto Find(const std::list<PathRef>& paths, const PathRef& path) {
    return std::ranges::find_if(paths, [&](const PathRef& one) { return one.Compare(path, PathRef::kExact); });
}
void RecentFileList::Remove(const PathRef& path) {
    const auto found = Find(m_paths, path);
    if (found != m_paths.end()) m_paths.erase(found);
}
// Inserting into a std::list leaves the iterator valid, and each path goes in front of it, so the
// order of theirs is kept. With A, B in the list, B in before and C, D, B in theirs, the result is
// A, C, D, B. An entry removed here is still in before, and so doesn't come back.
void RecentFileList::AddNew(const std::list<PathRef>& theirs, const std::list<PathRef>& before) {
    const auto behind = m_paths.empty() ? m_paths.end() : std::next(m_paths.begin());
    for (const PathRef& path : theirs)
        if (Find(before, path) == before.end() && Find(m_paths, path) == m_paths.end()) m_paths.insert(behind, path);
    Trim();
}
void RecentFileList::Clear() {
    m_paths.clear();
}
MgErr RecentFileList::Load(const std::string& key) {
    Clear();
    const MgErr err = CfgGetDefault(FourCC("PRfL"), key.c_str(), &m_paths);
    Trim();
    return err == kErrNoSetting ? MgErr{kErrNone} : err;
}
MgErr RecentFileList::Save(const std::string& key) const {
    uint8_t name[256];
    return CfgWrite(FourCC("PRfL"), StdStringToPStr(key, name), &m_paths);
}
MgErr RecentFileList::GetDisplayNames(std::vector<std::string>* names) const {
    constexpr uint32_t kCharacters = 40;
    PathRef::TrimFromFrontAbbreviationStyle style;
    style.SetShowFullPaths(All().fullPaths);
    return PathRef::Abbreviate(m_paths, names, style, PathRef::CharCountMeasurementStyle(kCharacters));
}

RecentFileList& GetRecentFiles(RecentFiles which) {
    return All().lists[which];
}
void UpdateRecentFileMenus() {
    const MenuTreeLock lock;
    BuildMenu(kRecentFiles, kRecentFilesMenu, kFileMenu, kRecentFilesTag);
    BuildMenu(kRecentProjects, kRecentProjectsMenu, kFileMenu, kRecentProjectsTag);
}
MgErr RecentFilesHaveChanged() {
    // Built applications have no such menus, and their settings file is their own.
    if (MGGetIsBoundApp(nullptr)) return kErrNone;
    Lists& all = All();
    for (const RecentFiles which : {kRecentFiles, kRecentProjects}) {
        RecentFileList theirs;
        // Only additions are taken over: an entry that another process has removed stays here. If
        // reading fails, the own list is used as it is.
        if (!theirs.Load(Key(kListSettings[which]))) all.lists[which].AddNew(theirs.Paths(), all.stored[which]);
    }
    UpdateRecentFileMenus();
    MgErr err = kErrNone;
    for (const RecentFiles which : {kRecentFiles, kRecentProjects}) {
        const std::list<PathRef>& paths = all.lists[which].Paths();
        // The first error stops the later writes. The list's stored copy then keeps its old value,
        // so the next call still compares with the last known settings.
        if (!err) err = Keep(FourCC("PRfL"), kListSettings[which], paths, paths.empty());
        if (!err) all.stored[which] = paths;
    }
    if (!err) err = Keep(FourCC("Bool"), kRecentFilesFullPathsSetting, all.fullPaths, !all.fullPaths);
    return err ? err
               : Keep(FourCC("I32 "), kRecentFilesMaxSetting, all.maxLength, all.maxLength == int32_t(kUsualLength));
}

MgErr OpenRecentFile(RecentFiles which, uint32_t index, uint64_t context) {
    RecentFileList& list = GetRecentFiles(which);
    if (index >= list.Paths().size()) return kErrBadArg;
    // A copy, so that the path doesn't depend on the list, which Remove and Add change below.
    const PathRef path = *std::next(list.Paths().begin(), index);
    const MgErr err = OpenDocument(path, context, 0);
    // Other errors go to the caller and leave the list as it is. A missing file is reported to the
    // user here, so the result is kErrNone.
    if (err && err != kErrNotFound) return err;
    if (err) {
        ErrDialog(err, &path);
        list.Remove(path);
    } else {
        list.Add(path);
    }
    RecentFilesHaveChanged();
    return kErrNone;
}
// References from GetRecentFiles are invalid after this; the next call reads the settings anew.
void ForgetRecentFiles() {
    delete std::exchange(gLists, nullptr);
}
