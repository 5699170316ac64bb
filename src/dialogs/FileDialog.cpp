/*
 * Runs the modal dialog in which the user picks files or folders, and hands back the paths or an
 * error code. FileDialog refuses a nested call unless the request permits it, and Choose
 * alternates between FileChooser and the dialog for packed libraries until the answer is final. In
 * FileChooser, Begin loads the dialog and shows the first folder, Handle turns events into calls
 * of Hit, and accepting a choice fills m_chosen and quits the loop, after which Run copies the
 * paths out. gRemembered outlives the dialogs and carries folders from one to the next.
 */
#include "dialogs/FileDialog.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "archives/DefaultPaths.h"
#include "archives/QXFileContainer.h"
#include "archives/QXLibp.h"
#include "debugger/ErrorTools.h"
#include "dialogs/Alerts.h"
#include "dialogs/DialogLists.h"
#include "dialogs/Dialogs.h"
#include "dialogs/FolderList.h"
#include "dialogs/NameDialog.h"
#include "dialogs/PackedLibraryDialog.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "qxrt/Dialogs.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kTexts = 11500;
// Positions in the string list kTexts, so the numbers must agree with the resource.
enum Text : int32_t {
    kComputer = 2,
    kOpenButton = 5,
    kOKButton = 6,
    kReplaceFile = 7,
    kNotReplaceable = 8,
    kMissing = 9,
    kNoFolderFor = 10,
    kBadName = 15,
    kNoName = 20,
    kFolderNotMade = 21,
    kNoFilesAtTop = 22,
    kFolderIsGone = 23,
    kWrongKind = 24,
    kUnreadable = 25,
    kOnlyWithin = 26,
    kNotOpened = 27,
    kFileWord = 30,
    kFolderWord = 31,
    kLibraryWord = 32,
    kAllFiles = 33,
    kChosenPattern = 34,
    kNewFolderName = 35,
    kDamaged = 42,
};

// What one group of dialogs keeps from one run to the next. SaveRecentFolders saves recent, while
// folder stays in memory and is where a dialog begins when its request names no start.
struct Remembered {
    RecentFolders recent;
    PathRef folder = {};
};
// For the engine's own dialogs, and for those of programs (kInSecondFolder).
Remembered gRemembered[] = {{RecentFolders(kRecentFoldersSetting)}, {RecentFolders(kRecentFoldersOfProgramsSetting)}};
// Index into gRemembered of the group whose dialog was made last.
int32_t gLastRemembered;
// FileDialog sets this while a dialog runs, and puts the former value back afterwards.
bool gIsOpen;

// One run of the dialog. It refers to the request without copying it, so the request must live
// longer. Row n of the list shows m_items[n], and the row numbers that the methods pass around
// depend on that.
class FileChooser {
public:
    // Has reads m_request, which works in this initializer list because m_request is declared, and
    // therefore initialized, before m_remembered.
    explicit FileChooser(const FileDialogRequest& request)
        : m_request(request), m_remembered(gRemembered[Has(kInSecondFolder)]) {
        m_remembered.recent.Load();
        // Set before Begin asks for the default folder, so that a dialog without a start of its
        // own opens where its own group was last.
        gLastRemembered = Has(kInSecondFolder);
    }
    ~FileChooser() { DlgUnload(m_dialog); }
    FileChooser(const FileChooser&) = delete;
    FileChooser& operator=(const FileChooser&) = delete;
    MgErr Run(std::vector<PathRef>* chosen);

private:
    // The numbers must match the dialog's resource. Numbers 4 and 5 have no names here, and Hit
    // ignores items it doesn't know.
    enum Item : int32_t {
        kList = 1,
        kName,
        kPlaces,
        kNewItem = 6,
        kChoose,
        kOK,
        kCancel,
        kFilter,
        kPattern,
        kHelp,
    };

    // Needs all the given bits, while HasAny is content with one of them. Has(kChangesFolder |
    // kChoosesFolders) is therefore false when just one of the two is set.
    bool Has(uint32_t options) const { return (m_request.options & options) == options; }
    bool HasAny(uint32_t options) const { return m_request.options & options; }
    bool CanChoose(uint32_t kind) const;
    bool CanOpen(uint32_t kind) const;
    // The row for the folder already shown is left out, since opening it would lead nowhere.
    bool CanOpen(const FolderItem& item) const { return !item.IsHere() && CanOpen(item.Kind()); }
    // True when some items can be both opened and chosen: then a button of its own chooses them, and OK opens them.
    bool HasChooseButton() const {
        return Has(kChangesFolder | kChoosesFolders) || Has(kOpensArchives | kChoosesArchives);
    }
    PathRef Openable(PathRef path) const;  // the path, or the nearest folder around it that can be opened

    static int32_t Handle(WEvent* event, ObjectHeap* dialog, void* chooser);
    void Hit(int32_t item);
    void FollowFocus();
    MgErr Begin();
    MgErr FillFilter();
    FileFilter ChosenFilter() const;

    void List(const PathRef& folder, const std::string& select = {});
    bool Shows(const FolderItem& item, const FileFilter& filter) const;
    bool IsEnabled(const FolderItem& item) const;
    void FillPlaces();
    void GoToPlace();
    void Open(int32_t row);

    std::vector<int32_t> SelectedRows() const;
    void TakeNameFromList();
    void UpdateButtons();
    void PressReturnItem();
    void Accept();
    bool AcceptRows(const std::vector<int32_t>& rows);
    bool AcceptName();
    void OpenNamed();
    bool GoWithName(std::string* name);
    bool MayUse(const PathRef& path) const;
    void MakeFolder();
    void FocusOnName() { DlgSetKbdFocus(m_dialog, kName, 0, INT_MAX); }
    // Moves the key focus to the list when the file must exist, otherwise to the box for a name.
    void FocusOnChoice() { DlgSetKbdFocus(m_dialog, Has(kMustExist) ? kList : kName, 0, INT_MAX); }

    const FileDialogRequest& m_request;
    Remembered& m_remembered;
    // Null until Begin has loaded the dialog; Handle ignores events until then.
    ObjectHeap* m_dialog = nullptr;
    PathRef m_folder, m_root;  // m_root: the folder that the user can't leave; not-a-path for none
    std::vector<FolderItem> m_items;
    std::vector<FileFilter> m_filters;  // the first shows all files, the last is for the user's own pattern
    std::vector<PathRef> m_chosen;
    std::vector<PathRef> m_places;  // recently used folders, in the order of the ring
    // m_focus is the item that had the key focus when FollowFocus last looked. m_rowBeforeName is
    // the row that FollowFocus deselected, or -1.
    int32_t m_focus = 0, m_rowBeforeName = -1;
};

// A container counts as an ordinary file as long as the dialog can't go into it. With
// kChoosesFiles alone a zip can be chosen; with kOpensZips added it can't, unless kChoosesZips is
// set as well. For archives, either of the two opening options has this effect.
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
// Other kinds ask for all 32 option bits at once, which amounts to a no for ordinary sets of
// options.
bool FileChooser::CanOpen(uint32_t kind) const {
    return Has(kind == kFolderKind    ? kChangesFolder
               : kind == kZipKind     ? kOpensZips
               : kind == kArchiveKind ? kOpensArchives
                                      : UINT32_MAX);
}
// Climbs from the path outward. For /a/b/c.txt, where c.txt is a plain file and b a folder, the
// result is /a/b. A folder ends the climb even without kChangesFolder. If nothing fits, the result
// is the path without elements, which stands for the top.
PathRef FileChooser::Openable(PathRef path) const {
    while (path.Depth()) {
        const uint32_t kind = KindOfFile(path);
        if (kind == kFolderKind || CanOpen(kind)) break;
        path = path.Parent();
    }
    return path;
}

static void Tell(Text text, const PathRef& path) {
    PathMessageAlertStd(kTexts, text, path, true, {}, {}, 1);
}
static constexpr size_t kLongestName = 255;
// An empty name has a message of its own; otherwise the name takes the place of the first %s, if
// the text has one.
static void TellBadName(const std::string& name) {
    std::string text = GetAppIndString(kTexts, name.empty() ? kNoName : kBadName);
    if (const size_t at = text.find("%s"); at != text.npos) text.replace(at, 2, name);
    OneButtonAlertStd(text, {}, {});
}
static void TellWrongKind(const PathRef& path, uint32_t kind) {
    constexpr int32_t kMostShown = 200;
    std::string text = GetAppIndString(kTexts, kWrongKind);
    uint8_t name[256];
    // A length byte of zero makes an empty Pascal string, so the message still appears when the
    // path can't be shortened.
    if (ShortenPathForDisplay(path, kMostShown, name)) name[0] = 0;
    const std::string word = GetAppIndString(kTexts, kind == kFileKind     ? kFileWord
                                                     : kind == kFolderKind ? kFolderWord
                                                                           : kLibraryWord);
    if (const size_t at = text.find("%s"); at != text.npos) text.replace(at, 2, word);
    if (const size_t at = text.find("%p"); at != text.npos) text.replace(at, 2, PStrToStdString(name));
    OneButtonAlertStd(text, {}, {});
}

// The list of items in the folder.

bool FileChooser::Shows(const FolderItem& item, const FileFilter& filter) const {
    if (item.flags & kDirEntryHidden) return false;
    if (item.Kind() == kFolderKind || CanOpen(item.Kind())) return true;
    if (item.type == kPackedLibraryType && Has(kOpensPackedLibraries)) return true;
    if (!filter.Shows(item)) return false;
    PathRef file = m_folder;
    return !m_request.shows || (!file.AppendName(item.name) && m_request.shows(file));
}
// Decides whether a row that is shown can be used. With kKnownTypesOnly, an item without a type is
// disabled unless the dialog is for saving; folders are decided before that test.
bool FileChooser::IsEnabled(const FolderItem& item) const {
    const FileKind kind = item.Kind();
    if (kind == kFolderKind) return HasAny(kChangesFolder | kChoosesFolders);
    if (Has(kKnownTypesOnly) && !item.type && !Has(kForSaving)) return false;
    return CanChoose(kind) || CanOpen(kind);
}

// Shows a folder and renews what depends on it: the rows, the ring of places, the buttons and the
// key focus. The item called select gets selected, or the one named in the name box when select is
// empty. Callers may pass m_folder itself, hence the copy. After an error m_folder can differ from
// what was wanted, so a caller that depends on it must compare, as GoWithName does.
void FileChooser::List(const PathRef& wanted, const std::string& select) {
    PathRef folder = wanted;
    // Copied now, since it may be a name of the path in m_folder.
    const std::string name = select.empty() ? DlgGetCtrlValText(m_dialog, kName) : select;
    if (m_root.IsAPath() && !folder.Compare(m_root, PathRef::kExact)) return Tell(kOnlyWithin, m_root);
    // When the folder can't be read, the nearest one around it is shown.
    for (MgErr err = ListFolder(folder, &m_items); err; err = ListFolder(folder, &m_items)) {
        Tell(err == kErrArchiveTooNew || err == kErrTooNew ? kDamaged : kUnreadable, folder);
        // At the top there is nothing further out to try, and a root must not be left.
        if (!folder.Depth() || m_root.IsAPath()) break;
        folder = Openable(folder.Parent());
    }
    m_folder = folder;
    // The saved row belongs to the old rows and would select an unrelated item among the new ones.
    m_rowBeforeName = -1;
    const FileFilter filter = ChosenFilter();
    std::erase_if(m_items, [&](const FolderItem& item) { return !Shows(item, filter); });
    // The top has no elements to look up, so it is taken as a folder.
    const uint32_t kind = m_folder.Depth() ? KindOfFile(m_folder) : uint32_t{kFolderKind};
    // These two rows are added after the filtering, which would otherwise judge them as well. The
    // second insertion goes in front of the first, so ".." becomes row 0 and "." row 1; at the top
    // there is no "..".
    if (Has(kChangesFolder)) {
        const uint32_t isNoFolder = kind == kFolderKind ? 0 : uint32_t{kDirEntryNoFolder};
        if (CanChoose(kind))
            m_items.insert(m_items.begin(), {".", isNoFolder, isNoFolder ? HasRezExt(AutoPath(m_folder)) : 0});
        if (m_folder.Depth()) m_items.insert(m_items.begin(), {"..", 0, 0});
    }
    std::vector<DialogRow> rows;
    rows.reserve(m_items.size());
    for (const FolderItem& item : m_items) rows.push_back({item.name, item.Symbol(), !IsEnabled(item)});
    SetDialogRows(m_dialog, kList, rows);
    // An empty name matches nothing, and without a match row -1 leaves the list with no selection.
    const auto found = std::find_if(m_items.begin(), m_items.end(),
                                    [&](const FolderItem& item) { return !name.empty() && item.name == name; });
    DlgSetSelectedListItem(m_dialog, kList, found == m_items.end() ? -1 : int32_t(found - m_items.begin()), true);
    DlgGrayControl(m_dialog, kNewItem, kind == kArchiveKind ? 2 : 0);
    FillPlaces();
    UpdateButtons();
    DlgSetKbdFocus(m_dialog, kList, 0, INT_MAX);
}

// Fills the ring with the folders around this one, and with recently used ones.
void FileChooser::FillPlaces() {
    // GoToPlace depends on the order of the entries made here. With a folder of depth 3, rows 0 to
    // 2 are the folder and those around it, row 3 is the computer, row 4 the separator and row 5
    // the first recent folder.
    constexpr int32_t kMostShown = 50;
    DlgClearRingItems(m_dialog, kPlaces);
    const auto add = [this](const std::string& text) {
        DlgInsertRingItem(m_dialog, kPlaces, AsPStr(text), nullptr, INT_MAX, false);
    };
    for (PathRef at = m_folder; at.Depth(); at = at.Parent()) add(at.ElementName());
    add(GetAppIndString(kTexts, kComputer));
    m_places.clear();
    for (const PathRef& folder : m_remembered.recent.List()) {
        // If the type taken from the name gives kFileKind, the entry counts as a folder without
        // being looked up. It may therefore have gone meanwhile, which is why GoToPlace looks
        // before it goes there.
        const FolderItem byName = {"", kDirEntryNoFolder, HasRezExt(AutoPath(folder))};
        const bool isFolder = byName.Kind() == kFileKind || KindOfFile(folder) == kFolderKind;
        uint8_t text[256];
        if (!Has(kChangesFolder) || !(isFolder || CanOpen(byName)) || ShortenPathForDisplay(folder, kMostShown, text))
            continue;
        // Added together with the first recent folder that qualifies, so no separator is left at
        // the end when there are none. m_places must get the same folders in the same order as the
        // ring.
        if (m_places.empty()) DlgInsertRingItem(m_dialog, kPlaces, AsPStr("-"), nullptr, INT_MAX, true);
        DlgInsertRingItem(m_dialog, kPlaces, text, nullptr, INT_MAX, 0);
        m_places.push_back(folder);
    }
    // Row 0 is the folder shown, or the computer at the top.
    const int32_t here = 0;
    DlgSetCtrlVal(m_dialog, kPlaces, kRowValue, &here);
}
// A row up to the depth means that many steps outward. In /a/b/c, row 2 leads to /a, and the last
// name left behind, b, is passed on so that List selects it there. Later rows are the separator
// and the recent folders.
void FileChooser::GoToPlace() {
    int32_t place = 0;
    DlgGetCtrlVal(m_dialog, kPlaces, kRowValue, &place);
    const int32_t depth = int32_t(m_folder.Depth());
    PathRef folder = m_folder;
    std::string left;
    if (place > depth) {
        // At depth 3, row 5 gives 0, the first recent folder. The separator in row 4 gives -1,
        // which becomes a huge size_t and is turned away by the next line.
        const auto which = size_t(place - depth - 2);  // after the ring's separator
        if (which >= m_places.size()) return;
        folder = m_places[which];
        if (const uint32_t kind = KindOfFile(folder); kind != kFolderKind && !CanOpen(kind)) {
            Tell(kMissing, folder);
            // A recent folder that has gone is forgotten, and filling the ring again also sets it
            // back to the folder still shown.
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
// Goes into the item of a row, which must be a valid index of m_items. For "..", the folder just
// left is selected in the one around it.
void FileChooser::Open(int32_t row) {
    const std::string name = m_items[size_t(row)].name;
    if (name == "..") return List(Openable(m_folder.Parent()), m_folder.ElementName());
    PathRef folder = m_folder;
    if (name == "." || folder.AppendName(name)) return;
    // The box may still hold the name of the folder being entered. Left there, it would next be
    // taken for something inside that folder.
    if (DlgGetCtrlValText(m_dialog, kName) == name) DlgSetCtrlValText(m_dialog, kName, "");
    List(folder);
}

// The user's input.

std::vector<int32_t> FileChooser::SelectedRows() const {
    std::vector<int32_t> rows;
    for (int32_t row = -1; (row = DlgGetSelectedMultiListItem(m_dialog, kList, row)) >= 0;)
        if (size_t(row) < m_items.size()) rows.push_back(row);
    return rows;
}
// One selected item that can be chosen puts its name in the box, and several empty it. A folder
// that can just be opened leaves the box alone, so a name typed for saving survives a walk through
// folders.
void FileChooser::TakeNameFromList() {
    const std::vector<int32_t> rows = SelectedRows();
    if (rows.size() > 1) DlgSetCtrlValText(m_dialog, kName, "");
    if (rows.size() == 1) {
        const FolderItem& item = m_items[size_t(rows[0])];
        if (CanChoose(item.Kind()) && !item.IsHere() && !item.IsAbove()) DlgSetCtrlValText(m_dialog, kName, item.name);
    }
    UpdateButtons();
}

// Sets the texts of the buttons, which of them are gray and which one Return presses. Without a
// separate button for choosing, OK serves both purposes and changes its text; with one, OK reads
// as the button for opening throughout.
void FileChooser::UpdateButtons() {
    const std::vector<int32_t> rows = SelectedRows();
    const std::string name = DlgGetCtrlValText(m_dialog, kName);
    const bool hasChoose = HasChooseButton();
    bool opens = false, chooses = false;
    if (!rows.empty()) {
        const FolderItem& item = m_items[size_t(rows[0])];
        opens = rows.size() == 1 && CanOpen(item);
        // The first selected row decides; AcceptRows later skips the others that can't be chosen.
        chooses = CanChoose(item.Kind());
    } else if (hasChoose) {
        opens = chooses = true;  // the user may be typing a name: then the buttons tell him what is wrong with it
    } else if (PathRef path = m_folder; !name.empty() && !path.AppendName(name)) {
        // The name is looked up whenever the buttons are updated, so OK turns into the button for
        // opening as soon as the text names something that can be opened.
        const uint32_t kind = KindOfFile(path);
        opens = kind && CanOpen(kind);
    }
    const std::string& wanted = m_request.buttonText;
    const auto textOf = [&](bool isForOpening) {
        return isForOpening     ? GetAppIndString(kTexts, kOpenButton)
               : wanted.empty() ? GetAppIndString(kTexts, kOKButton)
                                : wanted;
    };
    DlgSetBoolTextStd(m_dialog, kOK, textOf(opens || hasChoose));
    if (!hasChoose) return SetReturnButton(m_dialog, kOK);
    if (!wanted.empty()) DlgSetBoolTextStd(m_dialog, kChoose, wanted);
    DlgGrayControl(m_dialog, kChoose, chooses ? 0 : 2);
    DlgGrayControl(m_dialog, kOK, opens ? 0 : 2);
    // With no row selected, Return chooses even though opens is true, since the user is then
    // working with the name box.
    SetReturnButton(m_dialog, opens && !rows.empty() ? kOK : kChoose);
}
// Presses whichever button SetReturnButton was given last, so a double click does the same as the
// Return key. UpdateButtons must have run for the current selection first.
void FileChooser::PressReturnItem() {
    const DialogKey returnKey = {vkReturn, 0, 0};
    Hit(DlgFindHotKeyItem(m_dialog, &returnKey));
}

// Tells whether the user may choose the file. If not, tells him why.
bool FileChooser::MayUse(const PathRef& path) const {
    const uint32_t kind = KindOfFile(path);
    if (!kind) {
        if (Has(kMustExist)) Tell(kMissing, path);
        // A path with nothing there is a new file, which is fine unless the file must exist.
        return !Has(kMustExist);
    }
    if (!CanChoose(kind)) {
        TellWrongKind(path, kind);
        return false;
    }
    if (!Has(kForSaving)) return true;
    // The user's answer to the question decides. Folders and archives can't be replaced, even
    // where they may be chosen.
    if (kind == kFileKind || kind == kZipKind) return PathMessageAlertStd(kTexts, kReplaceFile, path, false, {}, {}, 1);
    Tell(kNotReplaceable, path);
    return false;
}

// AcceptRows and AcceptName answer false when the choice was refused. The user has been told why.
bool FileChooser::AcceptRows(const std::vector<int32_t>& rows) {
    const FolderItem& first = m_items[size_t(rows[0])];
    // A single row that can be opened but not chosen counts as accepted: the dialog stays and
    // shows what is inside.
    if (rows.size() == 1 && !CanChoose(first.Kind()) && CanOpen(first)) return Open(rows[0]), true;
    m_chosen.clear();
    std::vector<PathRef> packed;
    for (const int32_t row : rows) {
        const FolderItem& item = m_items[size_t(row)];
        PathRef path = item.IsAbove() ? m_folder.Parent() : m_folder;
        if (!item.IsAbove() && !item.IsHere() && path.AppendName(item.name)) continue;
        if (rows.size() > 1 && !CanChoose(item.Kind())) continue;  // other selected items are still chosen
        if (!MayUse(path)) continue;
        const bool opensAlone = item.type == kPackedLibraryType && Has(kOpensPackedLibraries);
        (opensAlone ? packed : m_chosen).push_back(path);
    }
    // Packed libraries that open by themselves give way to other accepted items, and just the
    // first of them is kept, because Choose goes into a library when it is the sole path.
    if (m_chosen.empty() && !packed.empty()) m_chosen = {packed[0]};
    if (m_chosen.empty()) return false;
    DlgQuit(m_dialog, kErrNone);
    return true;
}

// Goes to the folder of a typed path, and leaves the last name. False: the folder doesn't exist, or may not be shown,
// and the user has been told.
bool FileChooser::GoWithName(std::string* name) {
    // Both "." and an empty name stand for the folder shown, which AcceptName then deals with.
    if (*name == ".") name->clear();
    if (name->empty()) return true;
    const std::string typed = *name;
    PathRef path(*name, PathRefFormatUnix());
    // A relative path begins at the folder shown. With /a shown, "b/c.txt" becomes /a/b/c.txt, so
    // List goes to /a/b and c.txt is left as the name.
    if (path.IsOfRootKind(PathRef::kRelative)) path = PathRef(m_folder).Append(path);
    const uint32_t kind = KindOfFile(path);
    // A container that can be chosen as well as opened isn't entered here; its name stays, so that
    // it can be chosen.
    const bool isFolder = kind == kFolderKind || (kind && CanOpen(kind) && !CanChoose(kind));
    const PathRef folder = isFolder ? path : path.Parent();
    *name = isFolder ? "" : path.ElementName();
    const uint32_t parent = KindOfFile(folder);
    // typed can't be empty here, so back() is valid. A slash at the end asks for a folder: "x/" is
    // refused when x is a plain file or doesn't exist.
    if (!path.IsAPath() || (parent != kFolderKind && !CanOpen(parent)) || (!isFolder && typed.back() == '/')) {
        Tell(kNoFolderFor, path);
        return false;
    }
    // A plain name in the folder already shown needs no new listing.
    if (!isFolder && folder.Compare(m_folder, PathRef::kExact)) return true;
    // Set before List, which selects the item named in the box and updates the buttons by it.
    DlgSetCtrlValText(m_dialog, kName, *name);
    List(folder);
    if (m_folder.Compare(folder, PathRef::kExact)) return true;
    DlgSetCtrlValText(m_dialog, kName, typed);  // another folder is shown now, where the name would be another file
    return false;
}
// Used when no row is selected. GoWithName may change m_folder and cut the name down to its last
// element, so the path is put together after it.
bool FileChooser::AcceptName() {
    std::string name = DlgGetCtrlValText(m_dialog, kName);
    const bool wasTyped = !name.empty();
    const PathRef before = m_folder;
    if (!GoWithName(&name)) return false;
    if (name.empty()) {
        // With a separate button for choosing, the typed folder is itself the choice, and the code
        // goes on to check it.
        if (wasTyped && !HasChooseButton()) return true;  // the typed name was a folder, which is shown now
        const uint32_t kind = KindOfFile(m_folder);
        // The folder has gone meanwhile, or, after a new pattern, Return shows the files that fit it.
        if (!kind || (!CanChoose(kind) && Has(kMustExist))) return List(m_folder), true;
        if (!CanChoose(kind)) return OneButtonAlertStd(GetAppIndString(kTexts, kNoName), {}, {}), false;
        if (!MayUse(m_folder)) {
            if (!before.IsWithin(m_folder)) List(m_folder.Parent());  // the next name is for something beside it
            return false;
        }
        m_chosen = {m_folder};
        DlgQuit(m_dialog, kErrNone);
        return true;
    }
    PathRef path = m_folder;
    if (path.AppendName(name)) return false;
    const uint32_t kind = KindOfFile(path);
    // When saving, an existing file counts as new too. The name is then completed before MayUse
    // looks at it, and the question about replacing concerns the file that would really be
    // written.
    const bool isNewFile = kind != kFolderKind && Has(kChoosesFiles) && (!kind || Has(kForSaving));
    // Where folders can be chosen too, a name without a dot may be meant as a folder, so it is
    // left as typed.
    if (isNewFile && !(Has(kChoosesFolders) && name.find('.') == name.npos)) {
        path = m_folder;
        if (path.AppendName(ChosenFilter().Complete(name))) return false;
    }
    // Measured after the name was completed, since what was added counts as well.
    if (path.ElementName().size() > kLongestName) return TellBadName(path.ElementName()), false;
    if (!MayUse(path)) return false;
    if (!m_folder.Depth() && Has(kForSaving) && !Has(kChoosesFolders)) return Tell(kNoFilesAtTop, m_folder), false;
    m_chosen = {path};
    DlgQuit(m_dialog, kErrNone);
    return true;
}
// Selected rows take precedence over the name box. This works because FollowFocus deselects them
// when the key focus moves to the box, so a row that is still selected was the user's latest
// choice. After a refusal the key focus goes back to where he can correct it.
void FileChooser::Accept() {
    const std::vector<int32_t> rows = SelectedRows();
    if (!rows.empty() && !AcceptRows(rows)) FocusOnChoice();
    if (rows.empty() && !AcceptName()) FocusOnName();
}
// Opens the folder whose name was typed.
void FileChooser::OpenNamed() {
    // If the name comes back empty, it was a folder that GoWithName has already shown, or nothing
    // was typed.
    std::string name = DlgGetCtrlValText(m_dialog, kName);
    const bool isThere = GoWithName(&name);
    if (isThere && name.empty()) return;
    PathRef path = m_folder;
    if (isThere && !path.AppendName(name)) {
        if (KindOfFile(path)) return Accept();  // a file is chosen, or he is told why not
        Tell(kNoFolderFor, path);
    }
    FocusOnName();
}

// Asks until a folder is made, making it fails or the user cancels. The name is kept outside the
// loop, so a refused one is still there for the next round.
void FileChooser::MakeFolder() {
    constexpr uint32_t kNewFolder = 1800;
    if (!KindOfFile(m_folder)) {
        Tell(kFolderIsGone, m_folder);
        return List(Openable(m_folder));
    }
    std::string name = GetAppIndString(kTexts, kNewFolderName);
    while (AskForName(kNewFolder, 4, &name)) {
        PathRef folder = m_folder;
        // A slash would make it a path through several folders, and "." and ".." already mean the
        // folder shown and the one around it.
        const bool isGood = !name.empty() && name != "." && name != ".." && name.find('/') == name.npos &&
                            name.size() <= kLongestName;
        if (!isGood || folder.AppendName(name)) {
            TellBadName(name);
        } else if (const uint32_t kind = KindOfFile(folder)) {
            kind == kFileKind ? TellWrongKind(folder, kind) : Tell(kNotReplaceable, folder);
        } else {
            constexpr uint32_t kUsualRights = 0777;
            // Inside a container the folder is made by CreateContainerDir instead of the call for
            // the disk. A nonzero answer from either means failure and ends the loop; after
            // success the new folder is shown.
            const bool isOnDisk = ContainerKindOfPath(folder) == kNoContainer;
            if (isOnDisk ? FNewDir(AutoPath(folder), kUsualRights) : CreateContainerDir(folder))
                return Tell(kFolderNotMade, m_folder);
            return List(folder);
        }
    }
}

// Does what an item stands for. Besides real changes of items, Handle calls this for cancel events
// and PressReturnItem for the button it found.
void FileChooser::Hit(int32_t item) {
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
            // List puts the key focus on the list, so after a new folder it has to be moved back
            // to the name box when the file needn't exist.
            FocusOnChoice();
            break;
        case kChoose:
            Accept();
            break;
        case kOK:
            // When choosing has its own button, OK just opens, either the first selected row or
            // the typed name. Otherwise OK accepts the choice.
            if (const std::vector<int32_t> rows = SelectedRows(); !HasChooseButton()) {
                Accept();
            } else if (!rows.empty()) {
                if (CanOpen(m_items[size_t(rows[0])])) Open(rows[0]);
            } else {
                OpenNamed();
            }
            break;
        case kCancel:
            DlgQuit(m_dialog, kErrCancelled);
            break;
        case kFilter: {
            // The last entry is the user's own pattern, and the box for it is visible for that
            // entry alone. The folder is then read again, because List erased the items that the
            // former filter hid.
            int32_t filter = 0;
            DlgGetCtrlVal(m_dialog, kFilter, kRowValue, &filter);
            (size_t(filter) + 1 == m_filters.size() ? DlgShowControl : DlgHideControl)(m_dialog, kPattern);
            List(m_folder);
            break;
        }
        case kPattern:
            // An emptied box falls back to the pattern that FillFilter starts with when the
            // request gives none.
            if (DlgGetCtrlValText(m_dialog, kPattern).empty()) DlgSetCtrlValText(m_dialog, kPattern, "*");
            List(m_folder);
            break;
        default:
            break;
    }
}

// Deselects the list's row while the user types a name, and selects it again when the key focus comes back to the list.
void FileChooser::FollowFocus() {
    const int32_t focus = DlgGetKbdFocus(m_dialog);
    // The exchange stores the new focus and compares the old one in one step, so the rest runs
    // just when the focus has changed.
    if (focus == std::exchange(m_focus, focus)) return;
    const std::vector<int32_t> rows = SelectedRows();
    if (focus == kName && !rows.empty()) {
        m_rowBeforeName = rows[0];
        DlgSetSelectedListItem(m_dialog, kList, -1, false);
    } else if (focus == kList && rows.empty() && m_rowBeforeName >= 0) {
        // Taking the saved row also clears it, so it is restored once.
        DlgSetSelectedListItem(m_dialog, kList, std::exchange(m_rowBeforeName, -1), false);
    } else {
        return;
    }
    UpdateButtons();
}

// Receives the dialog's events, with the chooser that Begin passed as data. Help, the keys for
// moving between folders and the wheel are dealt with first and answer 1; events that reach
// FollowFocus answer 0.
int32_t FileChooser::Handle(WEvent* event, ObjectHeap* dialog, void* data) {
    auto& self = *static_cast<FileChooser*>(data);
    if (!self.m_dialog) return 0;  // the dialog is still being made
    if (DlgHandleHelpEvent(event, dialog, kHelp)) return 1;
    if (event->what == weDlgCancel) self.Hit(kCancel);
    // With the menu key, Up goes to the folder around this one and selects the folder just left,
    // and Down opens the single selected item. Down is used up even if that item can't be opened.
    if (event->what == weKey && event->input.modifiers & kMenuModifier) {
        const std::vector<int32_t> rows = self.SelectedRows();
        if (event->input.virtualKey == vkUp && self.m_folder.Depth()) {
            self.List(self.Openable(self.m_folder.Parent()), self.m_folder.ElementName());
            return 1;
        }
        if (event->input.virtualKey == vkDown && rows.size() == 1) {
            if (self.CanOpen(self.m_items[size_t(rows[0])])) self.Open(rows[0]);
            return 1;
        }
    }
    if (event->what == weMouseWheel && !event->input.wheelAxis) {  // the wheel always scrolls the list
        ScrollDialogList(dialog, kList, event->input.wheelDelta > 0 ? -1 : 1);
        return 1;
    }
    // Comes before the item events, so that rows deselected by a move to the name box are gone
    // when Hit looks at the selection.
    self.FollowFocus();
    if (event->what != weDlgDoit) return 0;
    const DialogItemEvent hit = ItemEventOf(*event);
    int32_t row = -1;
    // A double click works as a selection followed by Return. TakeNameFromList comes first, since
    // it updates the buttons and with them the one that Return presses. Disabled rows do nothing.
    if (hit.item == kList && DlgGetDoubleClickListItem(dialog, kList, &row)) {
        if (size_t(row) >= self.m_items.size() || !self.IsEnabled(self.m_items[size_t(row)])) return 0;
        self.TakeNameFromList();
        self.PressReturnItem();
    } else if (ItemHasChanged(*event)) {
        self.Hit(hit.item);
    }
    return 0;
}

// Opening and closing.

MgErr FileChooser::FillFilter() {
    // The ring gets its entries in the order of m_filters, so a row of the ring is an index into
    // m_filters. Hit and ChosenFilter depend on that.
    if (m_request.filters != kNoFileFilters)
        if (const MgErr err = GetFileFilters(m_request.filters, &m_filters)) return err;
    const bool hasFilters = !m_filters.empty();
    m_filters.insert(m_filters.begin(), {.label = GetAppIndString(kTexts, kAllFiles),
                                         .usualType = PathStringTypeFromExtension(m_request.typeName)});
    const std::string& label = m_request.patternLabel;
    m_filters.push_back({.label = label.empty() ? GetAppIndString(kTexts, kChosenPattern) : label});
    DlgClearRingItems(m_dialog, kFilter);
    for (const FileFilter& filter : m_filters)
        if (const MgErr err = DlgInsertRingItem(m_dialog, kFilter, AsPStr(filter.label), nullptr, INT_MAX, false))
            return err;
    const bool hasPattern = !m_request.pattern.empty();
    constexpr uint32_t kAdaptingVI = FourCC("VIMA");
    // A given pattern selects the last entry, otherwise the first of the requested filters, or all
    // files when there are none. With two filters there are four entries: a pattern selects 3, and
    // no pattern selects 1.
    int32_t entry = hasPattern ? int32_t(m_filters.size()) - 1 : hasFilters;
    // Entry 0 shows all files, so 3 is the third filter from GetFileFilters. If the order of those
    // filters changes, this number must follow. It also overrides the entry for a given pattern.
    if (m_request.filters == kNewVIFilters && PathStringTypeFromExtension(m_request.name) == kAdaptingVI) entry = 3;
    DlgSetCtrlVal(m_dialog, kFilter, kRowValue, &entry);
    DlgSetCtrlValText(m_dialog, kPattern, hasPattern ? m_request.pattern : "*");
    if (size_t(entry) + 1 != m_filters.size()) DlgHideControl(m_dialog, kPattern);
    return kErrNone;
}
FileFilter FileChooser::ChosenFilter() const {
    int32_t entry = 0;
    DlgGetCtrlVal(m_dialog, kFilter, kRowValue, &entry);
    // A row outside the list, also a negative one, falls back to all files.
    if (size_t(entry) >= m_filters.size()) entry = 0;
    FileFilter filter = m_filters[size_t(entry)];
    // The user's pattern is read from its box at each call; the entry in m_filters has just a
    // label.
    if (size_t(entry) + 1 == m_filters.size()) filter.patterns = DlgGetCtrlValText(m_dialog, kPattern);
    return filter;
}

// Works out the start folder, loads the dialog, sets up its items and shows the folder. An error
// ends Run before the loop, and the destructor unloads what was loaded.
MgErr FileChooser::Begin() {
    PathRef start = m_request.start;
    if (!start.IsAPath()) start = GetDefaultDialogDirectory();
    if (start.IsOfRootKind(PathRef::kRelative)) start = GetDefaultDialogDirectory().Append(start);
    if (!Has(kChangesFolder)) {
        const uint32_t kind = KindOfFile(start);
        // The user couldn't go elsewhere from a start that can't be opened, so the dialog isn't
        // shown at all.
        if (kind != kFolderKind && !CanOpen(kind)) {
            Tell(kNotOpened, start);
            return kErrCancelled;
        }
        m_root = start;
    }
    ObjectHeap* const dialog = LoadEngineDialog(1700, Handle, this);
    if (!dialog) return kErrNoMemory;
    m_dialog = dialog;
    // A start that can't be opened is taken as the path of a file. For /a/b.txt, with /a a folder,
    // the dialog shows /a and proposes b.txt, unless the request has a name of its own.
    const bool isNamed = m_request.start.IsAPath() && !CanOpen(KindOfFile(start)) && !m_root.IsAPath();
    const std::string name = m_request.name.empty() && isNamed ? start.ElementName() : m_request.name;
    if (!m_request.prompt.empty()) DlgSetTitleStd(dialog, m_request.prompt);
    if (!Has(kChangesFolder)) DlgHideControl(dialog, kPlaces);
    if (!HasAny(kMakesFolders) || !Has(kChangesFolder)) DlgHideControl(dialog, kNewItem);
    if (!HasChooseButton()) DlgHideControl(dialog, kChoose);
    if (Has(kCannotCancel)) DlgHideControl(dialog, kCancel);
    SetDialogListIsSingle(dialog, kList, Has(kChoosesOne));
    // Must precede List, which selects the row with this name.
    DlgSetCtrlValText(dialog, kName, name);
    // Must precede List too: it asks ChosenFilter, which needs at least one entry in m_filters.
    if (const MgErr err = FillFilter()) return err;
    List(m_root.IsAPath() ? m_root : Openable(start));
    // List may have selected the row of the proposed name. For a file that needn't exist the row
    // is deselected, so that Accept goes by the name box.
    if (!Has(kMustExist)) DlgSetSelectedListItem(dialog, kList, -1, false);
    FocusOnChoice();
    UpdateButtons();
    return kErrNone;
}

MgErr FileChooser::Run(std::vector<PathRef>* chosen) {
    if (const MgErr err = Begin()) return err;
    // The loop's result is the code that was given to DlgQuit.
    const MgErr err = MgErr(DlgBoxLoop(m_dialog));
    // Remembered after cancelling as well, while the recent folders grow just when something was
    // chosen.
    m_remembered.folder = Openable(m_folder);
    if (err) return err;
    if (m_chosen.empty()) return kErrCancelled;  // the dialog was closed since the application ends
    // After a folder was chosen, the next dialog shows the folder around it, where it can be found.
    const bool isInside = !Has(kChoosesFiles) && m_chosen[0].Compare(m_folder, PathRef::kExact);
    if (isInside) m_remembered.folder = Openable(m_folder.Parent());
    m_remembered.recent.Add(m_remembered.folder);
    *chosen = m_chosen;
    return kErrNone;
}

// Shows the dialog. A packed library opens in a dialog of its own, from where the user can come back.
MgErr Choose(FileDialogRequest request, std::vector<PathRef>* chosen) {
    const bool opensPacked = request.options & kOpensPackedLibraries;
    PathRef library;
    // A start that already lies in a packed library skips the file dialog at first and goes
    // straight into that library.
    bool isInside = opensPacked && !QXLibpDivideQXLibpPath(request.start, &library, nullptr);
    for (;;) {
        if (isInside) {
            const MgErr err = ChooseInPackedLibrary(library, request, chosen, &isInside);
            // If isInside is still set, the answer was given in the library's dialog. If it was
            // cleared, the user has come back, and the file dialog starts from the library or from
            // the path handed over.
            if (err || isInside) return err;
            request.start = chosen->empty() ? library : (*chosen)[0];
        }
        // The temporary chooser is destroyed at the end of this call's expression, so its dialog
        // is unloaded before a library's dialog opens.
        if (const MgErr err = FileChooser(request).Run(chosen)) return err;
        isInside = opensPacked && chosen->size() == 1 && QXLibpPathNameIsPackedLibrary((*chosen)[0]);
        if (!isInside) return kErrNone;
        library = (*chosen)[0];
    }
}

}  // namespace

bool FileDialogIsOpen() {
    return gIsOpen;
}
MgErr FileDialog(const FileDialogRequest& request, std::vector<PathRef>* chosen) {
    if (gDebugSwitches.unattended || !WStartUserInterface()) return kErrCancelled;  // there is no user to choose
    if (gIsOpen && !request.opensOverOthers) {
        DbgMsg(kDPrintf) << "FileDialog: nested call - returning fIOErr";
        return kErrIO;
    }
    const class Open {
    public:
        // Keeps the former value, so closing a nested dialog leaves the flag set for the one
        // below, and closing the outermost clears it.
        Open() : m_isOver(std::exchange(gIsOpen, true)) {}
        ~Open() { gIsOpen = m_isOver; }
        Open(const Open&) = delete;
        Open& operator=(const Open&) = delete;

    private:
        const bool m_isOver;  // another file dialog is open below this one
    } open;
    return Choose(request, chosen);
}
MgErr FileDialogSinglePath(const FileDialogRequest& given, PathRef* chosen) {
    FileDialogRequest request = given;
    request.options |= kChoosesOne;
    // The first element is used on success without a check. Run keeps to this by answering
    // kErrCancelled when nothing was chosen.
    std::vector<PathRef> paths;
    if (const MgErr err = FileDialog(request, &paths)) return err;
    *chosen = paths[0];
    return kErrNone;
}

MgErr ChooseFileForLog(const std::string& prompt, const std::string& name, const PathRef& folder, PathRef* chosen) {
    FileDialogRequest request;
    // Neither kMustExist nor kForSaving is set, so a new name is accepted, and an existing file is
    // taken without the question about replacing it.
    request.options = kChoosesFiles | kChangesFolder | kMakesFolders | kChoosesOne;
    request.prompt = prompt;
    request.name = name;
    request.start = folder;
    request.opensOverOthers = true;  // otherwise the values of the finished run would be lost
    return FileDialogSinglePath(request, chosen);
}

// Takes Pascal strings, where null counts as empty. path gives the start and receives the choice;
// if the dialog is cancelled or fails, it stays as it was. Exceptions come back as error codes.
MgErr ExtFileDialog(ConstPStr prompt, Path path, ConstPStr name, ConstPStr pattern, uint32_t options, int32_t filters,
                    void* update) {
    constexpr uint32_t kHasUpdate = 0x1000;
    if (!path) return kErrBadArg;
    if (update && options & kHasUpdate)
        DbgMsg(kDWarn) << "ExtFileDialog: the update callers return value is no longer supported.";
    return TryMgErr([&] {
        const auto textOf = [](ConstPStr text) { return text ? PStrToStdString(text) : std::string(); };
        FileDialogRequest request;
        request.options = options;
        request.prompt = textOf(prompt);
        request.name = textOf(name);
        request.pattern = textOf(pattern);
        request.filters = filters < 0 ? int32_t{kNoFileFilters} : filters;
        request.start = PathRef(path);
        PathRef chosen;
        const MgErr err = FileDialogSinglePath(request, &chosen);
        return err ? err : FPathCpy(path, AutoPath(chosen));
    });
}

// The folder of the group used last comes first, then the application's default data folder, and
// the top when that one can't be found.
PathRef GetDefaultDialogDirectory() {
    const PathRef& last = gRemembered[gLastRemembered].folder;
    if (last.IsAPath()) return last;
    AutoPath folder(PathRef(PathRef::kNotAPath));
    return GetAppFolder(kDefaultDataFolder, folder) ? PathRef(PathRef::kAbsolute) : PathRef(folder);
}
// Sets the folder for both groups, so the next dialog of either begins there unless its request
// gives a start. A folder that doesn't exist changes nothing.
MgErr SetDefaultDialogDirectory(const PathRef& folder) {
    if (!folder.Exists()) return kErrNotFound;
    for (Remembered& one : gRemembered) one.folder = folder;
    gLastRemembered = 0;
    return kErrNone;
}
// An error in one group is logged, and the other is still saved.
void SaveRecentFolders() {
    for (Remembered& one : gRemembered)
        if (const MgErr err = one.recent.Save()) DbgMsg(kDWarn) << "Recent folders can't be saved: " << err;
}
