/*
 * Fills menus with the documents found in folders; each item carries the path of its document as
 * data, which MenuItemPath reads back. MakeDocumentMenus swaps placeholder items for such lists by
 * way of Replace and InsertDocuments, which runs a new Lister for each folder. Lister::Insert
 * reads a folder, sorts what it found and adds the items. A folder within it leads through
 * Describe and MenuOf back to Insert, so a submenu is filled before the menu above it gets its
 * item.
 */
#include "editor/DirectoryMenus.h"

#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <set>
#include <sstream>
#include <unordered_set>

#include "archives/ArchiveDirectory.h"
#include "archives/PseudoPaths.h"
#include "context/AddOns.h"
#include "context/ContextService.h"
#include "context/QXContext.h"
#include "dialogs/FolderList.h"
#include "help/HelpDocuments.h"
#include "menus/MenuItems.h"
#include "menus/MenuManager.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "mgcore/UTF8Mark.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/MenuTrees.h"
#include "qxrt/Files.h"
#include "qxrt/Strings.h"
#include "saveload/VIFileInfo.h"

namespace {

constexpr uint32_t kPathData = FourCC("Path"), kVI = FourCC("QXIN"), kArchive = FourCC("QXAR");
// Insert reads folders at depths 0 to 31 and answers 0 for a deeper one, which then gets no
// submenu.
constexpr size_t kMostDepth = 32;

// A file that can't be opened reads as empty text, so callers need no check for errors. Longer
// files are cut at the given number of bytes.
std::string ReadText(const PathRef& path, size_t most) {
    std::ifstream stream(path.ToString(PathRefFormatUnix()), std::ios::binary);
    std::string text(most, '\0');
    stream.read(text.data(), std::streamsize(most));
    text.resize(size_t(std::max<std::streamsize>(stream.gcount(), 0)));
    SkipUTF8Mark(&text);
    return text;
}
// With replaces, "Guide.vi" gives "Guide.txt". Without it the whole name is kept, as a dot in a
// folder's name needn't begin an extension.
PathRef WithExtension(PathRef path, bool replaces) {
    if (replaces) path.RemoveExtension();
    return path.AppendExtension("txt");
}

// In patterns, "?" stands for any character, and "*" for all characters up to the one that follows it in the pattern.
bool Fits(std::string_view name, std::string_view pattern) {
    // The match doesn't go back to try a later place for a star: "*.txt" fits "a.txt" but not
    // "a.b.txt", where the star stops at the first dot. Case is ignored.
    size_t at = 0;
    for (size_t i = 0; i < pattern.size(); i++) {
        if (pattern[i] == '*') {
            if (i + 1 == pattern.size()) return true;
            while (at < name.size() && ToUpper(uint8_t(name[at])) != ToUpper(uint8_t(pattern[i + 1]))) at++;
            // The star itself uses up no character beyond those skipped. The next turn compares
            // the one it stopped at, or fails when the name has ended.
            continue;
        }
        if (at == name.size()) return false;
        if (pattern[i] != '?' && ToUpper(uint8_t(name[at])) != ToUpper(uint8_t(pattern[i]))) return false;
        at++;
    }
    // Characters left over in the name mean that it doesn't fit.
    return at == name.size();
}

// The lines of an order file. The index of a line serves as the rank of the names that begin with
// it.
class Order {
public:
    // The greatest rank, so entries that no line names are sorted behind the listed ones.
    static constexpr int32_t kUnlisted = INT32_MAX;
    explicit Order(const std::string& text) {
        std::istringstream stream(text);
        std::string line;
        while (std::getline(stream, line)) {
            // A line of blanks gives npos here; the limit makes that its length, so the whole line
            // is erased. The next step then has npos + 1, which is 0, and erases nothing more.
            line.erase(0, std::min(line.find_first_not_of(" \t\r"), line.size()));
            line.erase(line.find_last_not_of(" \t\r") + 1);
            if (line == "-" && !m_lines.empty())
                m_lines.back().hasSeparator = true;
            else if (!line.empty())
                m_lines.push_back({line, false});
        }
    }
    // The first line that fits wins, and case matters: a line "Data" above a line "Data Log" also
    // takes "Data Log.vi". When no line fits, hasSeparator is left as it was.
    int32_t Find(const std::string& name, bool* hasSeparator) const {
        for (size_t i = 0; i < m_lines.size(); i++) {
            if (!name.starts_with(m_lines[i].start)) continue;
            *hasSeparator = m_lines[i].hasSeparator;
            return int32_t(i);
        }
        return kUnlisted;
    }

private:
    struct Line {
        std::string start;
        bool hasSeparator;
    };
    std::vector<Line> m_lines;
};

struct Entry {
    std::string title;
    PathRef path;
    // Set for folders alone; the menu already has its items by then.
    BaseMenu* submenu = nullptr;
    int32_t rank = Order::kUnlisted;
    bool hasSeparator = false;
};

bool EndsWith(const std::string& text, std::string_view end) {
    // The text must be longer than the ending, so a file named just ".vi" keeps its name and no
    // title becomes empty.
    return text.size() > end.size() && StdStringCaseEqual(text.substr(text.size() - end.size()), std::string(end));
}
std::string Opening(std::string title) {  // "..." replaces the extension
    constexpr size_t kLongest = 200;
    // Cut before the dots are added, which keeps the title well within the 255 bytes of a Pascal
    // string.
    title.resize(MBCutLength(title.data(), title.size(), kLongest));
    for (const std::string_view end : {".vi", ".hlp", ".chm"})
        if (EndsWith(title, end)) title.erase(title.size() - end.size());
    return title + "...";
}

// One object serves a whole tree of folders, as the recursion shares the set of folders seen and
// the depth. It keeps a reference to the options, which must outlive it.
class Lister {
public:
    explicit Lister(const DocumentMenuOptions& options) : m_options(options) {}

    // Answers how many items it has added to this menu, separators included. With behind = 4 the
    // first item gets position 5, its separator 6 and the next item 7.
    int32_t Insert(const PathRef& folder, BaseMenu* menu, int32_t behind) {
        struct stat info;
        // stat follows links, so the device and inode are those of the real folder, by whatever
        // path it was reached.
        if (m_depth >= kMostDepth || stat(folder.ToString(PathRefFormatUnix()).c_str(), &info)) return 0;
        if (!m_seen.emplace(info.st_dev, info.st_ino).second) return 0;
        // The depth is raised around List because the recursion happens in there.
        m_depth++;
        std::vector<Entry> entries = List(folder);
        m_depth--;
        // Listed entries come first, by rank. Those that share a line keep the order in which they
        // were found, as the sort is stable; unlisted ones go by title without regard to case.
        std::stable_sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
            if (a.rank != b.rank || a.rank != Order::kUnlisted) return a.rank < b.rank;
            return PStrCaseCmp(AsPStr(a.title), AsPStr(b.title)) < 0;
        });
        int32_t count = 0;
        for (const Entry& entry : entries) {
            const std::string path = entry.path.ToString(PathRefFormatUnix());
            BaseMenuItem* item = nullptr;
            // A failure ends the list, but items already inserted stay and are counted.
            if (NewListMenuItem(&item, nullptr, 0, nullptr, path.data(), path.size(), kPathData)) break;
            AsListMenuItem(item)->SetName(AsPStr(entry.title), 0);
            if (MenuInsertItem(menu, item, behind + count)) break;
            count++;
            // count already includes the new item, so behind + count is its position.
            if (entry.submenu) MenuSetItemSubMenu(menu, behind + count, entry.submenu);
            if (entry.hasSeparator && !MenuInsertSeparator(menu, behind + count)) count++;
        }
        return count;
    }

private:
    std::vector<Entry> List(const PathRef& folder) {
        constexpr size_t kLongestOrder = 1 << 20;
        const bool isBundle = IsHelpBook(folder);
        // The order file lies beside the folder and not in it. When it is missing the text is
        // empty and all entries are unlisted.
        const Order order(ReadText(WithExtension(folder, false), kLongestOrder));
        std::vector<FolderItem> found;
        std::vector<Entry> entries;
        if (ListFolder(folder, &found)) return entries;
        std::unordered_set<std::string> texts;  // text files, which may have the titles of documents
        for (const FolderItem& item : found)
            if (item.name.ends_with(".txt")) texts.insert(item.name);
        for (const FolderItem& item : found) {
            if (item.name.empty() || item.name[0] == '_' || item.name.ends_with(".txt") ||
                IsSkippedFolderName(item.name) || IsExcluded(item.name))
                continue;
            Entry entry;
            entry.path = folder;
            if (entry.path.AppendName(item.name)) continue;
            if (item.type == kArchive) {
                // Uses the same order and the same list, so the sort mixes these documents with
                // those of the folder.
                ListArchive(entry.path, order, &entries);
                continue;
            }
            // In a help book, files that aren't VIs are left out; folders still go on.
            if (isBundle && item.type != kVI && (item.flags & kDirEntryNoFolder)) continue;
            // "Guide.vi" looks for "Guide.txt". A name without a dot is taken whole, so "Tools"
            // looks for "Tools.txt".
            const std::string text = item.name.substr(0, item.name.rfind('.')) + ".txt";
            const bool hasText = texts.contains(text);
            if (!Describe(item, hasText, &entry)) continue;
            entry.rank = order.Find(item.name, &entry.hasSeparator);
            entries.push_back(std::move(entry));
        }
        return entries;
    }
    // The documents in an archive are listed among those beside it.
    static void ListArchive(const PathRef& archive, const Order& order, std::vector<Entry>* entries) {
        std::vector<FolderItem> items;
        if (ListFolder(archive, &items)) return;
        for (const FolderItem& item : items) {
            Entry entry;
            entry.path = archive;
            // Items without the shown flag are left out.
            if (!(item.flags & kShownFlag) || entry.path.AppendName(item.name)) continue;
            const std::string title = TitleOf(entry.path);
            entry.title = Opening(title.empty() ? item.name : title);
            entry.rank = order.Find(item.name, &entry.hasSeparator);
            entries->push_back(std::move(entry));
        }
    }
    // The reader fills the local buffer through the pointer. An error gives an empty title, and
    // callers then fall back on the file's name.
    static std::string TitleOf(const PathRef& vi) {
        uint8_t title[256] = {};
        VIDocumentation documentation;
        documentation.title = title;
        return ReadVIDocumentation(AutoPath(vi), documentation) ? std::string() : PStrToStdString(title);
    }
    bool IsExcluded(const std::string& name) const {
        return std::any_of(m_options.excluded.begin(), m_options.excluded.end(),
                           [&](const std::string& pattern) { return Fits(name, pattern); });
    }
    // Finds the title and kind of an entry. False: the menu doesn't show it.
    bool Describe(const FolderItem& item, bool hasText, Entry* entry) {
        constexpr size_t kLongestTitle = 200;
        const bool isFolder = !(item.flags & kDirEntryNoFolder);
        // A text that exists takes precedence over the title in the VI; control characters and
        // blanks at its end are cut off below.
        std::string title = hasText ? ReadText(WithExtension(entry->path, !isFolder), kLongestTitle) : std::string();
        while (!title.empty() && uint8_t(title.back()) <= ' ') title.pop_back();
        if (isFolder) {
            entry->title = title.empty() ? item.name : title;
            // A folder with nothing to show has no menu and is left out.
            return (entry->submenu = MenuOf(entry->path)) != nullptr;
        }
        if (item.type == kVI) {
            // The VI itself is read just when no text gave a title, which saves opening the file.
            if (title.empty()) title = TitleOf(entry->path);
        } else if (!m_options.helpDocuments ||
                   (title.empty() && !EndsWith(item.name, ".hlp") && !EndsWith(item.name, ".chm"))) {
            // Other files need the option helpDocuments, and either a title text or a help
            // extension: "notes.pdf" is shown if "notes.txt" beside it has a title, and is left
            // out otherwise.
            return false;
        }
        entry->title = Opening(title.empty() ? item.name : title);
        return true;
    }
    BaseMenu* MenuOf(const PathRef& folder) {
        const int32_t id = AllocMenuID(kApplicationMenu);
        BaseMenu* menu = nullptr;
        if (id < 0 || NewListMenu(&menu, AsPStr(" "), id)) {
            FreeMenuID(id);
            return nullptr;
        }
        gMenuManager.StoreMenu(id, menu);
        // Nothing inserted means that the folder is empty, too deep or already seen. The menu is
        // then disposed of, and Describe drops the entry.
        if (Insert(folder, menu, 0)) return menu;
        DisposeMenu(menu);
        return nullptr;
    }

    const DocumentMenuOptions& m_options;
    std::set<std::pair<dev_t, ino_t>> m_seen;  // folders that have been read, as links may lead to them again
    size_t m_depth = 0;
};

// A setting that can't be read counts as off.
bool IsOn(SettingNumber setting) {
    int32_t value = 0;
    return !CfgGetDefault(FourCC("Bool"), GetConfigTokenName(setting).c_str(), &value) && value;
}
// Answers a path for which IsAPath is false when the folder can't be found.
PathRef SpecialFolder(int32_t number) {
    PathRef none;
    AutoPath folder(none);
    return FGetSpecialDir(number, folder) ? none : PathRef(folder);
}
// The application's folder, and those of add-ons.
std::vector<PathRef> AllFolders(int32_t number, const PathRef& symbolic) {
    const PathRef own = SpecialFolder(number);
    // Without the application's own folder the add-ons' folders aren't looked for either.
    if (!own.IsAPath()) return {};
    if (!UsesAddOns()) return {own};
    const QXContext* const context = GetMainContext();
    return ResolvePseudoFolder(symbolic, context ? context->GetNumber() : 0);
}
std::vector<std::string> TextsOf(int32_t list) {
    std::vector<std::string> texts;
    // The strings of a list are numbered from 1, and the first empty one ends it.
    for (std::string text; !(text = GetAppIndString(list, int32_t(texts.size()) + 1)).empty();) texts.push_back(text);
    return texts;
}
// Replaces an item of a menu by the documents in folders, or deletes it when there are none.
void Replace(int32_t menuID, uint64_t item, const std::vector<PathRef>& folders, const DocumentMenuOptions& options,
             int32_t tag) {
    BaseMenu* const menu = MenuMgrGetMenu(menuID);
    const int32_t position = MenuFindItem(menu, item);
    if (!position) return;
    // The placeholder goes first, so position - 1 is the item before it. Each folder is inserted
    // at that same place, so the documents of a later folder stand above those of an earlier one.
    MenuDeleteItem(menu, position);
    int32_t count = 0;
    for (const PathRef& folder : folders) count += InsertDocuments(folder, menu, position - 1, options);
    if (count) MenuGroupItems(menu, position, count, AsPStr(GetRTMReservedTag(tag)));
}

}  // namespace

// Each call has its own Lister, so a folder may appear again in another call.
int32_t InsertDocuments(const PathRef& folder, BaseMenu* menu, int32_t behind, const DocumentMenuOptions& options) {
    return Lister(options).Insert(folder, menu, behind);
}
PathRef MenuItemPath(BaseMenu* menu, int32_t position) {
    // Asks for the size first, with no buffer. The size gives the length of the path, as the data
    // was stored without a closing zero.
    const int32_t size = MenuGetItemData(menu, position, nullptr, 0, kPathData);
    const BaseMenuItem* const item = MenuGetItem(menu, position);
    if (size <= 0 || !item || item->GetDataType() != kPathData) return {};
    return PathRef(std::string(static_cast<const char*>(item->GetData()), size_t(size)), PathRefFormatUnix());
}

void MakeDocumentMenus() {
    constexpr int32_t kProjectFolder = 4, kHelpFolder = 3;
    constexpr int32_t kNoProjectDocuments = 30002, kNoHelpDocuments = 30000;
    const bool skips = IsOn(kSkipDocumentMenusSetting);
    const std::vector<PathRef> none;
    const PathRef help = SpecialFolder(kHelpFolder);
    DocumentMenuOptions options;
    BaseMenu* const file = MenuMgrGetMenu(kFileMenu);
    // Without item 634 the search gives 0, and the wizards then go behind the first item.
    const int32_t open = std::max(MenuFindItem(file, 634), 1);
    // The folder "wizard" is a neighbour of the help folder, hence the step to its parent.
    const int32_t wizards =
        skips || !help.IsAPath() ? 0 : InsertDocuments(help.Parent().Append("wizard"), file, open, options);
    if (wizards) MenuGroupItems(file, open + 1, wizards, AsPStr(GetRTMReservedTag(kWizardsTag)));
    // The options are reused from here on, so the order matters: the wizards above were listed
    // with nothing excluded.
    options.excluded = TextsOf(kNoProjectDocuments);
    // With an empty list of folders, Replace just deletes the placeholder.
    Replace(36, 874, skips ? none : AllFolders(kProjectFolder, CreatePseudoPath(kPseudoLibDir, "project")), options,
            kProjectDocumentsTag);
    options.excluded = TextsOf(kNoHelpDocuments);
    options.helpDocuments = true;
    Replace(kHelpMenu, 876, skips ? none : AllFolders(kHelpFolder, CreatePseudoPath(kPseudoHelpDir)), options,
            kHelpDocumentsTag);
}
