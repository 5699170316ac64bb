#include "dialogs/FileDialog.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "QXManager/Alerts.h"
#include "archives/DefaultPaths.h"
#include "archives/QXFileContainer.h"
#include "debugger/ErrorTools.h"
#include "dialogs/DialogLists.h"
#include "dialogs/Dialogs.h"
#include "dialogs/FolderList.h"
#include "dialogs/NameDialog.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Files.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static constexpr int32_t kTexts = 11500;

namespace {

struct Remembered {
    RecentFolders recent;
    PathRef folder = {};
};
Remembered gRemembered[] = {{RecentFolders(92)}, {RecentFolders(93)}};  // see kInSecondFolder
int32_t gLastRemembered;
bool gIsOpen;

class FileChooser {
public:
    explicit FileChooser(const FileDialogRequest& request)
        : m_request(request), m_remembered(gRemembered[Has(kInSecondFolder)]) {
        gIsOpen = true;
        m_remembered.recent.Load();
        gLastRemembered = Has(kInSecondFolder);
    }
    ~FileChooser() {
        DlgUnload(m_dialog);
        gIsOpen = false;
    }
    FileChooser(const FileChooser&) = delete;
    FileChooser& operator=(const FileChooser&) = delete;
    MgErr Run(std::vector<PathRef>* chosen);

private:
    enum Item : int32_t {
        kList = 1,
        kName,
        kPlaces,
        kNewItem = 6,
        kChooseCurrent,
        kOK,
        kCancel,
        kFilter,
        kPattern,
        kHelp,
    };
    enum FilterEntry : int32_t { kAllFiles = 0, kByPattern = 1 };

    bool Has(uint32_t options) const { return (m_request.options & options) == options; }
    bool HasAny(uint32_t options) const { return m_request.options & options; }
    bool CanChoose(uint32_t kind) const;
    bool CanOpen(uint32_t kind) const;
    bool HasChooseCurrent() const {
        return Has(kChangesFolder | kChoosesFolders) || Has(kOpensArchives | kChoosesArchives);
    }
    PathRef Openable(PathRef path) const;  // or what it is in

    static int32_t Handle(WEvent* event, ObjectHeap* dialog, void* chooser);
    void Hit(int32_t item);
    MgErr Begin();
    void FillFilter();

    void List(const PathRef& folder, const std::string& select = {});
    bool Shows(const FolderItem& item, const std::string& patterns) const;
    bool IsEnabled(const FolderItem& item) const;
    void FillPlaces();
    void GoToPlace();
    void Open(int32_t row);

    std::vector<int32_t> SelectedRows() const;
    void TakeNameFromList();
    void UpdateButtons();
    void PressReturnItem();
    void Accept();
    void AcceptRows(const std::vector<int32_t>& rows);
    void AcceptName();
    bool GoWithName(std::string* name);
    bool MayUse(const PathRef& path) const;
    void MakeFolder();

    const FileDialogRequest& m_request;
    Remembered& m_remembered;
    ObjectHeap* m_dialog = nullptr;
    PathRef m_folder, m_root;  // the root: where the user has to stay; not-a-path for anywhere
    std::vector<FolderItem> m_items;
    std::vector<PathRef> m_chosen;
    int32_t m_focus = 0;
};

bool FileChooser::CanChoose(uint32_t kind) const {
    switch (kind) {
        case kFolderKind:
            return Has(kChoosesFolders);
        case kZipKind:
            return Has(kChoosesZips) || (Has(kChoosesFiles) && !Has(kOpensZips));
        case kArchiveKind:
            return Has(kChoosesArchives) || (Has(kChoosesFiles) && !HasAny(kOpensArchives | kOpensZips));
        default:
            return Has(kChoosesFiles);
    }
}
bool FileChooser::CanOpen(uint32_t kind) const {
    return Has(kind == kFolderKind    ? kChangesFolder
               : kind == kZipKind     ? kOpensZips
               : kind == kArchiveKind ? kOpensArchives
                                      : UINT32_MAX);
}
PathRef FileChooser::Openable(PathRef path) const {
    while (path.Depth()) {
        const uint32_t kind = KindOfFile(path);
        if (kind == kFolderKind || CanOpen(kind)) break;
        path = path.Parent();
    }
    return path;
}

// What is in the folder.

bool FileChooser::Shows(const FolderItem& item, const std::string& patterns) const {
    const FileKind kind = item.Kind();
    if (item.flags & kDirEntryHidden) return false;
    if (kind == kFolderKind || CanOpen(kind)) return true;
    if (!patterns.empty() && !FitsPatterns(item.name, patterns)) return false;
    PathRef file = m_folder;
    return !m_request.shows || (!file.AppendName(item.name) && m_request.shows(file));
}
bool FileChooser::IsEnabled(const FolderItem& item) const {
    const FileKind kind = item.Kind();
    if (kind == kFolderKind) return HasAny(kChangesFolder | kChoosesFolders);
    if (Has(kKnownTypesOnly) && !item.type && !Has(kForSaving)) return false;
    return CanChoose(kind) || CanOpen(kind);
}

void FileChooser::List(const PathRef& wanted, const std::string& select) {
    PathRef folder = wanted;
    if (m_root.IsAPath() && !folder.Compare(m_root, PathRef::kExact)) {
        PathMessageAlertStd(kTexts, 26, m_root, true, {}, {}, 1);
        return;
    }
    // Where nothing can be read, what it is in shows.
    for (MgErr err = ListFolder(folder, &m_items); err; err = ListFolder(folder, &m_items)) {
        constexpr MgErr kDamaged = 1438, kTooNew = 122;
        PathMessageAlertStd(kTexts, err == kDamaged || err == kTooNew ? 42 : 25, folder, true, {}, {}, 1);
        if (!folder.Depth() || m_root.IsAPath()) break;
        folder = Openable(folder.Parent());
    }
    m_folder = folder;
    int32_t filter = kAllFiles;
    DlgGetCtrlVal(m_dialog, kFilter, kRowValue, &filter);
    const std::string patterns = filter == kByPattern ? DialogItemText(m_dialog, kPattern) : std::string();
    std::erase_if(m_items, [&](const FolderItem& item) { return !Shows(item, patterns); });
    if (Has(kChangesFolder)) {
        const auto insert = [this](const char* name) { m_items.insert(m_items.begin(), {name, 0, 0}); };
        if (CanChoose(kFolderKind)) insert(".");
        if (m_folder.Depth()) insert("..");
    }
    std::vector<DialogRow> rows;
    rows.reserve(m_items.size());
    for (const FolderItem& item : m_items) rows.push_back({item.name, item.Symbol(), !IsEnabled(item)});
    SetDialogRows(m_dialog, kList, rows);
    const std::string name = select.empty() ? DialogItemText(m_dialog, kName) : select;
    const auto found = std::find_if(m_items.begin(), m_items.end(),
                                    [&](const FolderItem& item) { return !name.empty() && item.name == name; });
    DlgSetSelectedListItem(m_dialog, kList, found == m_items.end() ? -1 : int32_t(found - m_items.begin()), true);
    FillPlaces();
    UpdateButtons();
    DlgSetKbdFocus(m_dialog, kList, 0, INT_MAX);
}

// The folders around this one, and those where the user was.
void FileChooser::FillPlaces() {
    constexpr int32_t kMostShown = 50;
    DlgClearRingItems(m_dialog, kPlaces);
    const auto add = [this](const std::string& text) {
        DlgInsertRingItem(m_dialog, kPlaces, AsPStr(text), INT_MAX, false);
    };
    for (PathRef at = m_folder; at.Depth(); at = at.Parent()) add(at.ElementName());
    add(GetAppIndString(kTexts, 2));
    if (Has(kChangesFolder)) {
        for (const PathRef& folder : m_remembered.recent.List()) {
            uint8_t text[256];
            if (!ShortenPathForDisplay(folder, kMostShown, text))
                DlgInsertRingItem(m_dialog, kPlaces, text, INT_MAX, 0);
        }
    }
    const int32_t here = 0;
    DlgSetCtrlVal(m_dialog, kPlaces, kRowValue, &here);
}
void FileChooser::GoToPlace() {
    int32_t place = 0;
    DlgGetCtrlVal(m_dialog, kPlaces, kRowValue, &place);
    const int32_t depth = int32_t(m_folder.Depth());
    PathRef folder = m_folder;
    std::string left;
    if (place > depth) {
        const std::vector<PathRef>& recent = m_remembered.recent.List();
        if (size_t(place - depth - 1) >= recent.size()) return;
        folder = recent[size_t(place - depth - 1)];
        if (!KindOfFile(folder)) {
            PathMessageAlertStd(kTexts, 9, folder, true, {}, {}, 1);
            m_remembered.recent.Remove(folder);
            return FillPlaces();
        }
    }
    for (int32_t i = 0; place <= depth && i < place; i++) {
        left = folder.ElementName();
        folder = folder.Parent();
    }
    List(folder, left);
}
void FileChooser::Open(int32_t row) {
    const std::string name = m_items[size_t(row)].name;
    if (name == "..") return List(Openable(m_folder.Parent()), m_folder.ElementName());
    PathRef folder = m_folder;
    if (name == "." || folder.AppendName(name)) return;
    if (DialogItemText(m_dialog, kName) == name) SetDialogItemText(m_dialog, kName, "");
    List(folder);
}

// What the user does.

std::vector<int32_t> FileChooser::SelectedRows() const {
    std::vector<int32_t> rows;
    for (int32_t row = -1; (row = DlgGetSelectedMultiListItem(m_dialog, kList, row)) >= 0;)
        if (size_t(row) < m_items.size()) rows.push_back(row);
    return rows;
}
void FileChooser::TakeNameFromList() {
    const std::vector<int32_t> rows = SelectedRows();
    if (rows.size() > 1) SetDialogItemText(m_dialog, kName, "");
    if (rows.size() == 1 && CanChoose(m_items[size_t(rows[0])].Kind()) && m_items[size_t(rows[0])].name[0] != '.')
        SetDialogItemText(m_dialog, kName, m_items[size_t(rows[0])].name);
    UpdateButtons();
}

// In dialogs for folders one button chooses, and the other one opens what is selected.
void FileChooser::UpdateButtons() {
    const std::vector<int32_t> rows = SelectedRows();
    uint32_t kind = Has(kChoosesFiles) ? kFileKind : kFolderKind;
    if (!rows.empty()) {
        kind = m_items[size_t(rows[0])].Kind();
    } else if (const std::string name = DialogItemText(m_dialog, kName); !name.empty()) {
        PathRef path = m_folder;
        if (!path.AppendName(name)) kind = KindOfFile(path);
        if (!kind) kind = Has(kChoosesFolders) && !Has(kChoosesFiles) ? kFolderKind : kFileKind;
    }
    const bool opens = CanOpen(kind) && (!rows.empty() || !HasChooseCurrent());
    std::string text = GetAppIndString(kTexts, opens || HasChooseCurrent() ? 5 : 6);
    if (!opens && !HasChooseCurrent() && !m_request.buttonText.empty()) text = m_request.buttonText;
    DlgSetBoolText(m_dialog, kOK, AsPStr(text));
    const DialogKey returnKey = {vkReturn, 0, 0};
    if (!HasChooseCurrent()) return DlgSetHotKey(m_dialog, kOK, &returnKey, -1);
    DlgGrayControl(m_dialog, kChooseCurrent, CanChoose(kind) ? 0 : 2);
    DlgGrayControl(m_dialog, kOK, opens || CanChoose(kFileKind) ? 0 : 2);
    DlgSetHotKey(m_dialog, opens || CanChoose(kFileKind) ? kOK : kChooseCurrent, &returnKey, -1);
}
void FileChooser::PressReturnItem() {
    const DialogKey returnKey = {vkReturn, 0, 0};
    Hit(DlgFindHotKeyItem(m_dialog, &returnKey));
}

// Whether it may be what the user chooses; he is told why not.
bool FileChooser::MayUse(const PathRef& path) const {
    const uint32_t kind = KindOfFile(path);
    const auto tell = [&](int32_t text) {
        PathMessageAlertStd(kTexts, text, path, true, {}, {}, 1);
        return false;
    };
    if (kind && !CanChoose(kind)) return tell(8);
    if (!kind) return !Has(kMustExist) || tell(9);
    if (!Has(kForSaving)) return true;
    return kind == kFileKind || CanChoose(kind) ? PathMessageAlertStd(kTexts, 7, path, false, {}, {}, 1) : tell(8);
}

void FileChooser::AcceptRows(const std::vector<int32_t>& rows) {
    m_chosen.clear();
    for (const int32_t row : rows) {
        const FolderItem& item = m_items[size_t(row)];
        PathRef path = item.name == ".." ? m_folder.Parent() : m_folder;
        if (item.name[0] != '.' && path.AppendName(item.name)) continue;
        if (CanChoose(item.Kind()) && MayUse(path)) m_chosen.push_back(path);
    }
    if (!m_chosen.empty()) DlgQuit(m_dialog, kErrNone);
}

// A typed path leads to its folder. False: there is no such folder, or he may not go there, and the user knows.
bool FileChooser::GoWithName(std::string* name) {
    if (name->empty() || *name == ".") return true;
    const std::string typed = *name;
    PathRef path(*name, PathRefFormatUnix());
    if (path.IsOfRootKind(PathRef::kRelative)) path = PathRef(m_folder).Append(path);
    const uint32_t kind = KindOfFile(path);
    const bool isFolder = kind == kFolderKind || (kind && CanOpen(kind) && !CanChoose(kind));
    const PathRef folder = isFolder ? path : path.Parent();
    *name = isFolder ? "" : path.ElementName();
    const uint32_t parent = KindOfFile(folder);
    if (!path.IsAPath() || (parent != kFolderKind && !CanOpen(parent))) {
        PathMessageAlertStd(kTexts, 10, path, true, {}, {}, 1);
        return false;
    }
    if (!isFolder && folder.Compare(m_folder, PathRef::kExact)) return true;
    SetDialogItemText(m_dialog, kName, *name);
    List(folder);
    if (m_folder.Compare(folder, PathRef::kExact)) return true;
    SetDialogItemText(m_dialog, kName, typed);  // another folder shows, where that name would be another file
    return false;
}
void FileChooser::AcceptName() {
    std::string name = DialogItemText(m_dialog, kName);
    const bool wasTyped = !name.empty();
    if (!GoWithName(&name)) return;
    if (name.empty()) {
        if (wasTyped && !HasChooseCurrent()) return;  // it was a folder, which shows now
        if (!CanChoose(kFolderKind)) return void(OneButtonAlertStd(GetAppIndString(kTexts, 20), {}, {}));
        m_chosen = {m_folder};
        return void(DlgQuit(m_dialog, kErrNone));
    }
    // The pattern gives a name the ending that it lacks.
    int32_t filter = kAllFiles;
    DlgGetCtrlVal(m_dialog, kFilter, kRowValue, &filter);
    const std::string patterns = filter == kByPattern ? DialogItemText(m_dialog, kPattern) : std::string();
    const std::string first = patterns.substr(0, patterns.find(';')), ending = first.substr(first.rfind('.') + 1);
    if (Has(kForSaving) && !patterns.empty() && !FitsPatterns(name, patterns) && !ending.empty() &&
        ending.find_first_of("*?\\") == ending.npos)
        name += "." + ending;
    PathRef path = m_folder;
    if (path.AppendName(name) || !MayUse(path)) return;
    if (!m_folder.Depth() && Has(kForSaving) && !Has(kChoosesFolders))
        return void(PathMessageAlertStd(kTexts, 22, m_folder, true, {}, {}, 1));
    m_chosen = {path};
    DlgQuit(m_dialog, kErrNone);
}
void FileChooser::Accept() {
    const std::vector<int32_t> rows = SelectedRows();
    const std::string name = DialogItemText(m_dialog, kName);
    const bool isTyped = !name.empty() && (rows.size() != 1 || m_items[size_t(rows[0])].name != name);
    if (rows.empty() || isTyped) return AcceptName();
    if (rows.size() == 1 && !CanChoose(m_items[size_t(rows[0])].Kind())) return Open(rows[0]);
    AcceptRows(rows);
}

void FileChooser::MakeFolder() {
    constexpr uint32_t kNewFolder = 1800;
    std::string name = GetAppIndString(kTexts, 35);
    if (!AskForName(kNewFolder, 4, &name)) return;
    PathRef folder = m_folder;
    constexpr uint32_t kUsualRights = 0777;
    const bool isGood = !name.empty() && name.find('/') == name.npos && !folder.AppendName(name);
    const MgErr err = !isGood                                       ? MgErr{kErrBadArg}
                      : ContainerKindOfPath(folder) != kNoContainer ? CreateContainerDir(folder)
                                                                    : FNewDir(AutoPath(folder), kUsualRights);
    if (err) return void(PathMessageAlertStd(kTexts, 21, m_folder, true, {}, {}, 1));
    List(folder);
}

void FileChooser::Hit(int32_t item) {
    int32_t row = -1;
    switch (item) {
        case kList:
            TakeNameFromList();
            break;
        case kName:
            UpdateButtons();
            break;
        case kPlaces:
            GoToPlace();
            break;
        case kNewItem:
            MakeFolder();
            break;
        case kChooseCurrent:
            Accept();
            break;
        case kOK:
            if (const std::vector<int32_t> rows = SelectedRows(); HasChooseCurrent() && rows.size() == 1) row = rows[0];
            if (row >= 0 && CanOpen(m_items[size_t(row)].Kind()))
                Open(row);
            else
                Accept();
            break;
        case kCancel:
            DlgQuit(m_dialog, kFileDialogCancelled);
            break;
        case kFilter: {
            int32_t filter = kAllFiles;
            DlgGetCtrlVal(m_dialog, kFilter, kRowValue, &filter);
            (filter == kByPattern ? DlgShowControl : DlgHideControl)(m_dialog, kPattern);
            List(m_folder);
            break;
        }
        case kPattern:
            if (DialogItemText(m_dialog, kPattern).empty()) SetDialogItemText(m_dialog, kPattern, "*");
            List(m_folder);
            break;
        default:
            break;
    }
}

int32_t FileChooser::Handle(WEvent* event, ObjectHeap* dialog, void* data) {
    auto& self = *static_cast<FileChooser*>(data);
    if (!self.m_dialog) return 0;  // it is being made
    if (event->what == weDlgCancel) self.Hit(kCancel);
    if (event->what == weKey && event->input.modifiers & kMenuModifier) {
        const std::vector<int32_t> rows = self.SelectedRows();
        if (event->input.virtualKey == vkUp && self.m_folder.Depth()) {
            self.List(self.Openable(self.m_folder.Parent()), self.m_folder.ElementName());
            return 1;
        }
        if (event->input.virtualKey == vkDown && rows.size() == 1) {
            if (self.CanOpen(self.m_items[size_t(rows[0])].Kind())) self.Open(rows[0]);
            return 1;
        }
    }
    // A name that is being typed is no choice from the list.
    const int32_t focus = DlgGetKbdFocus(dialog);
    if (focus != std::exchange(self.m_focus, focus) && focus == kName && self.SelectedRows().size() == 1)
        DlgSetSelectedListItem(dialog, kList, -1, false);
    if (event->what != weDlgDoit) return 0;
    const DialogItemEvent hit = ItemEventOf(*event);
    int32_t row = -1;
    if (hit.item == kList && DlgGetDoubleClickListItem(dialog, kList, &row)) {
        if (size_t(row) >= self.m_items.size() || !self.IsEnabled(self.m_items[size_t(row)])) return 0;
        if (self.CanOpen(self.m_items[size_t(row)].Kind())) {
            self.Open(row);
        } else {
            self.TakeNameFromList();
            self.PressReturnItem();
        }
    } else if (ItemHasChanged(*event)) {
        self.Hit(hit.item);
    }
    return 0;
}

// Its beginning and end.

void FileChooser::FillFilter() {
    DlgClearRingItems(m_dialog, kFilter);
    DlgInsertRingItem(m_dialog, kFilter, AsPStr(GetAppIndString(kTexts, 33)), INT_MAX, false);
    const std::string label = m_request.patternLabel;
    DlgInsertRingItem(m_dialog, kFilter, AsPStr(label.empty() ? GetAppIndString(kTexts, 34) : label), INT_MAX, false);
    const int32_t entry = m_request.pattern.empty() ? kAllFiles : kByPattern;
    DlgSetCtrlVal(m_dialog, kFilter, kRowValue, &entry);
    SetDialogItemText(m_dialog, kPattern, entry == kAllFiles ? "*" : m_request.pattern);
    if (entry == kAllFiles) DlgHideControl(m_dialog, kPattern);
}

MgErr FileChooser::Begin() {
    PathRef start = m_request.start;
    if (!start.IsAPath()) start = GetDefaultDialogDirectory();
    if (!Has(kChangesFolder)) {
        const uint32_t kind = KindOfFile(start);
        if (kind != kFolderKind && !CanOpen(kind)) {
            PathMessageAlertStd(kTexts, 27, start, true, {}, {}, 1);
            return kFileDialogCancelled;
        }
        m_root = start;
    }
    ObjectHeap* const dialog = LoadEngineDialog(1700, Handle, this);
    if (!dialog) return kErrNoMemory;
    m_dialog = dialog;
    const bool isNamed = m_request.start.IsAPath() && KindOfFile(start) != kFolderKind && !m_root.IsAPath();
    const std::string name = m_request.name.empty() && isNamed ? start.ElementName() : m_request.name;
    if (!m_request.prompt.empty()) DlgSetTitle(dialog, AsPStr(m_request.prompt));
    if (!Has(kChangesFolder)) DlgHideControl(dialog, kPlaces);
    if (!HasAny(kMakesFolders) || !Has(kChangesFolder)) DlgHideControl(dialog, kNewItem);
    if (!HasChooseCurrent()) DlgHideControl(dialog, kChooseCurrent);
    if (Has(kCannotCancel)) DlgHideControl(dialog, kCancel);
    SetDialogListIsSingle(dialog, kList, Has(kChoosesOne));
    SetDialogItemText(dialog, kName, name);
    FillFilter();
    List(m_root.IsAPath() ? m_root : Openable(start));
    DlgSetKbdFocus(dialog, Has(kMustExist) ? kList : kName, 0, INT_MAX);
    return kErrNone;
}

MgErr FileChooser::Run(std::vector<PathRef>* chosen) {
    if (const MgErr err = Begin()) return err;
    const MgErr err = MgErr(DlgBoxLoop(m_dialog));
    m_remembered.folder = Openable(m_folder);
    if (err) return err;
    if (m_chosen.empty()) return kFileDialogCancelled;  // the application is ending
    m_remembered.recent.Add(m_remembered.folder);
    *chosen = m_chosen;
    return kErrNone;
}

}  // namespace

bool FileDialogIsOpen() {
    return gIsOpen;
}
MgErr FileDialog(const FileDialogRequest& request, std::vector<PathRef>* chosen) {
    if (gDebugSwitches.unattended) return kFileDialogCancelled;
    if (gIsOpen) {
        DbgMsg(kDPrintf) << "FileDialog: nested call - returning fIOErr";
        return kErrIO;
    }
    return FileChooser(request).Run(chosen);
}
MgErr FileDialogSinglePath(const FileDialogRequest& given, PathRef* chosen) {
    FileDialogRequest request = given;
    request.options |= kChoosesOne;
    std::vector<PathRef> paths;
    if (const MgErr err = FileDialog(request, &paths)) return err;
    *chosen = paths[0];
    return kErrNone;
}

PathRef GetDefaultDialogDirectory() {
    const PathRef& last = gRemembered[gLastRemembered].folder;
    if (last.IsAPath()) return last;
    AutoPath folder(PathRef(PathRef::kNotAPath));
    return GetAppFolder(kDefaultDataFolder, folder) ? PathRef(PathRef::kAbsolute) : PathRef(folder);
}
MgErr SetDefaultDialogDirectory(const PathRef& folder) {
    if (!folder.Exists()) return kErrNotFound;
    for (Remembered& one : gRemembered) one.folder = folder;
    gLastRemembered = 0;
    return kErrNone;
}
void SaveRecentFolders() {
    for (Remembered& one : gRemembered)
        if (const MgErr err = one.recent.Save()) DbgMsg(kDWarn) << "Recent folders can't be saved: " << err;
}
