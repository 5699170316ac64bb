/*
 * Turns stored program menus into lists of items and back. A file is read whole and loses its
 * signature, then its version, and the rest is unflattened; a resource starts at the version. On
 * the way items with removed tags are dropped, old tags are replaced, and levels are mended. The
 * writer makes just the cluster, so its caller has to put signature and version in front.
 */
#include "panelmenus/MenuFiles.h"

#include <algorithm>

#include "archives/QXFileContainer.h"
#include "menus/MenuItems.h"
#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/MenuTrees.h"
#include "qxrt/Errors.h"
#include "windows/Input.h"

namespace {

// The octal 15 is 13, the length of the text behind it, so the signature takes 14 bytes.
constexpr std::string_view kSignature = "\15Run-Time Menu";
constexpr uint32_t kVersionSize = 4, kFirstKnown = 0x01010000;
constexpr int32_t kMostItems = 65535, kMostLevels = 64;
constexpr int32_t kRenamedTags = 12004, kKeyNames = 503, kEnglishKeyNames = 11109;
enum StoredFlags : uint32_t { kHasShift = 4, kHasMenuKey = 16 };

// Reads the key of an item in old files: its name, and flags for the modifiers.
MenuShortcut OldShortcut(const std::string& key, uint32_t flags, uint32_t version, uint32_t language) {
    MenuShortcut shortcut = {};
    if (key.empty()) return shortcut;
    // In the first version the menu modifier holds for each key, whatever the flags say.
    if (version == kFirstKnown || flags & kHasMenuKey) shortcut.menuModifiers |= kMenuModifier;
    if (flags & kHasShift) shortcut.menuModifiers |= kShiftModifier;
    shortcut.virtualKey = RTMKeyNameToKeyCode(key, language);
    // A name that isn't a known key is taken as a character, which ShortcutCharacter then reads
    // from it.
    if (!shortcut.virtualKey) shortcut.virtualKey = vkAscii;
    if (shortcut.virtualKey == vkAscii) shortcut.character = ShortcutCharacter(key);
    return shortcut;
}

std::string RenamedTag(const std::string& tag) {  // the texts are pairs of an old and a new tag
    for (int32_t i = 1;; i += 2) {
        const std::string old = GetAppIndString(kRenamedTags, i), now = GetAppIndString(kRenamedTags, i + 1);
        // The first empty text ends the list, so a gap would hide the pairs behind it.
        if (old.empty() || now.empty()) return tag;
        if (StdStringCaseEqual(old, tag)) return now;
    }
}

// Mends levels: an item can be at most one level deeper than the one before.
void CloseGaps(ProgramMenu* menu) {
    // Stored levels 0, 1, 3, 3, 2 become 0, 1, 2, 2, 2. Entries as deep as the item or deeper are
    // popped first, so after the push the size is the item's true depth plus one.
    std::vector<uint32_t> stored;  // stored levels of the items that lead to the present one
    for (ProgramMenuItem& item : *menu) {
        while (!stored.empty() && stored.back() >= item.level) stored.pop_back();
        stored.push_back(item.level);
        item.level = uint32_t(stored.size()) - 1;
    }
}

// The view points into the handle, so it is good just as long as the handle lives and keeps its
// size.
std::string_view View(UHandle bytes) {
    return bytes ? std::string_view(reinterpret_cast<const char*>(*bytes), DSGetHandleSize(bytes)) : std::string_view();
}
// The caller has to check that four bytes are there. The cast keeps bytes above 127 from being
// sign-extended; 01 03 00 00 gives 0x01030000.
uint32_t VersionAt(std::string_view bytes) {
    uint32_t version = 0;
    for (uint32_t i = 0; i < kVersionSize; i++) version = version << 8 | uint8_t(bytes[i]);
    return version;
}
MgErr Unsigned(std::string_view* bytes) {
    if (!bytes->starts_with(kSignature)) return kErrNoMenuFile;
    bytes->remove_prefix(kSignature.size());
    return kErrNone;
}
MgErr ReadVersioned(std::string_view bytes, ProgramMenu* menu) {
    if (bytes.size() < kVersionSize) return kErrMenuFileVersion;
    return UnflattenRTMenuData(bytes.substr(kVersionSize), VersionAt(bytes), menu);
}

}  // namespace

uint32_t RTMKeyNameToKeyCode(const std::string& name, uint32_t language) {
    if (name.empty()) return 0;
    // The English list serves when the menu is English, the application is not, and the name is
    // longer than one character. Otherwise the list in the application's language is searched.
    const bool isCharacter = MBCharLength(name.data(), name.size()) == name.size(),
               isForeign = language != ApplicationLanguageCode,
               isEnglish = isForeign && !isCharacter && language == kLanguageEnglish;
    for (uint32_t key = 1; key <= vkF24; key++) {
        // The text of key n has the index n + 1, as in FlattenRTMenuData. The list is searched
        // before the test for a character, so a listed name of one character gives its own key.
        std::string known = GetAppIndString(isEnglish ? kEnglishKeyNames : kKeyNames, int32_t(key) + 1);
        if (isEnglish && known.starts_with('<')) known = known.substr(1, known.size() - 2);
        if (!known.empty() && StdStringCaseEqual(known, name)) return key;
    }
    if (isEnglish && StdStringCaseEqual(name, "Enter")) return vkEnter;  // the keypad's key in the list
    if (isCharacter) return vkAscii;
    if (isForeign)
        DbgMsg(kDWarnInternal) << "Could not convert Run-Time menu resource from language " << language
                               << ". Menu shortcuts may be incorrect.";
    return 0;
}

MgErr UnflattenRTMenuData(std::string_view bytes, uint32_t version, ProgramMenu* menu) {
    if (version != kMenuFormat && version != kFirstKnown && version != kMenuFormat12) {
        DbgMsg(kDPrintf) << "RTM Error : Unknown rtm file version";
        return kErrMenuFileVersion;
    }
    // An unknown version leaves the menu as it was; later errors leave it empty.
    menu->clear();
    MenuMgrGetMenuList();  // makes sure that the application's items are known
    MemInputBuf buffer(bytes.data(), bytes.size());
    BinDataReader in(&buffer, GetSwappingEndianizer());
    in.ReadInt32();
    const uint32_t language = in.ReadUInt32();
    for (int32_t i = 0; i < 2; i++) in.ReadInt32();  // skips kind and font flag, on which nothing here depends
    const int32_t count = in.ReadInt32();
    if (in.Status() || count < 0 || count > kMostItems) return kErrMenuFileVersion;
    for (int32_t i = 0; i < count && !in.Status(); i++) {
        ProgramMenuItem item;
        std::string key;
        item.level = in.ReadUInt32();
        in.ReadLStrString(item.name);
        in.ReadLStrString(item.tag);
        in.ReadInt32();
        const uint32_t flags = in.ReadUInt32();
        item.flags = flags & (kItemEnabled | kItemChecked);
        in.ReadLStrString(key);
        // From 1.3 on the numbers decide. The text of the key is read to stay in step, but not
        // used.
        if (version == kMenuFormat) {
            item.shortcut.virtualKey = uint16_t(in.ReadInt16());
            item.shortcut.character = in.ReadUInt32();
            item.shortcut.menuModifiers = in.ReadUInt32() & (kMenuModifier | kShiftModifier);
        } else {
            item.shortcut = OldShortcut(key, flags, version, language);
        }
        if (item.level > kMostLevels) in.SetStatus(kErrMenuFileVersion);
        // A dropped item can leave children two levels deeper than the item before them. CloseGaps
        // mends that, so it has to run after the loop.
        if (IsRemovedAppItemTag(item.tag)) continue;
        item.tag = RenamedTag(item.tag);
        menu->push_back(std::move(item));
    }
    if (in.Status()) {
        menu->clear();
        return kErrMenuFileVersion;
    }
    CloseGaps(menu);
    for (size_t i = 1; i < menu->size(); i++) GetAppItemName((*menu)[i].tag, &(*menu)[i].name);
    return kErrNone;
}

std::string FlattenRTMenuData(const ProgramMenu& menu, uint32_t version) {
    std::string bytes;
    // Writes the low bytes of the value, highest first: 0x0102 with size 2 gives 01 02.
    const auto add = [&bytes](uint32_t value, int32_t size = 4) {
        while (size--) bytes += char(value >> (8 * size));
    };
    const auto addText = [&](const std::string& text) {
        add(uint32_t(text.size()));
        bytes += text;
    };
    constexpr uint32_t kKind = 3;
    for (const uint32_t word : {0u, ApplicationLanguageCode, kKind, 1u, uint32_t(menu.size())}) add(word);
    for (const ProgramMenuItem& item : menu) {
        const MenuShortcut& key = item.shortcut;
        add(item.level);
        addText(item.name);
        addText(item.tag);
        add(MenuTagHash(item.tag));
        // The modifiers go into the flags as well, where OldShortcut looks for them.
        add(item.flags | (key.menuModifiers & kShiftModifier ? uint32_t{kHasShift} : 0) |
            (key.menuModifiers & kMenuModifier ? uint32_t{kHasMenuKey} : 0));
        // Before 1.3 a key that isn't a character is stored by its name. Otherwise the text is the
        // character's bytes up to the first zero, so a key without a character gives an empty
        // text.
        const bool hasName = version != kMenuFormat && key.virtualKey && key.virtualKey != vkAscii;
        addText(hasName ? GetAppIndString(kKeyNames, key.virtualKey + 1)
                        : std::string(reinterpret_cast<const char*>(&key.character), sizeof key.character).c_str());
        if (version != kMenuFormat) continue;
        add(key.virtualKey, 2);
        add(key.character);
        add(key.menuModifiers);
    }
    return bytes;
}

// Tests for the signature and room for a version, not whether the version is known, so loading may
// still fail.
bool IsRTMFile(const PathRef& path) {
    AutoDSHandle<UHandle> bytes;
    if (ReadFileUseContainer(path, 0, bytes.Var())) return false;
    std::string_view view = View(bytes.Get());
    return !Unsigned(&view) && view.size() >= kVersionSize;
}
MgErr LoadRTMenuData(const PathRef& path, ProgramMenu* menu) {
    AutoDSHandle<UHandle> bytes;
    MgErr err = ReadFileUseContainer(path, 0, bytes.Var());
    std::string_view view = View(bytes.Get());
    if (!err) err = Unsigned(&view);
    if (!err) err = ReadVersioned(view, menu);
    if (err) DbgMsg(kDPrintf) << "LoadRTMenuData: Error " << err << ", RTM file: " << path;
    return err;
}
MgErr LoadRTMenuDataFromResource(uint32_t file, int32_t id, ProgramMenu* menu) {
    const uint8_t* bytes = nullptr;
    uint32_t size = 0;
    RFReader reader(file);
    if (const MgErr err = reader.GetPtr(FourCC("RTMN"), id, &bytes, &size)) return err;
    return ReadVersioned({reinterpret_cast<const char*>(bytes), size}, menu);
}
