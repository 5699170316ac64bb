/*
 * Builds, copies, refreshes and searches menus that programs may change, and keeps a description
 * of the application's own menu bar. BuildAppMenuDescription fills that description, and until it
 * has run the lookups by tag find nothing. Building and copying go item by item into a new menu;
 * items taken from the application are linked to their source, and RefreshLinkedRTMItems later
 * carries changes over. MenuTags keeps tags unique while items are added, and its set and the
 * description's maps ignore case because their keys go through Upper. The description is used only
 * under one recursive mutex, so functions that hold the lock can call each other.
 */
#include "panelmenus/MenuTrees.h"

#include <algorithm>
#include <mutex>

#include "menus/BaseMenu.h"
#include "menus/MenuManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Lasting.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/MenuDefinitions.h"
#include "panelmenus/WindowMenus.h"
#include "qxrt/Errors.h"
#include "qxrt/Strings.h"
#include "windows/Input.h"

namespace {

constexpr int32_t kKindWord = 2;         // index in a menu's user data
constexpr uint32_t kIsRunTimeMenu = 32;  // a bit in that word
// Tags and names are stored as Pascal strings, whose length is a single byte.
constexpr size_t kLongestText = 255;
constexpr int32_t kReservedTagCount = 9, kReservedTags = 18200, kRemovedTags = 12003;

// It must be recursive: BuildRunTimeMenu, for example, holds it while the lookups by tag take it
// again.
std::recursive_mutex& TreeMutex() {
    static Lasting<std::recursive_mutex> mutex;
    return *mutex;
}

// Makes the keys for the maps and for MenuTagHash. The cast to uint8_t matters: where char is
// signed, bytes from 0x80 up would be negative and would skip ToUpper.
std::string Upper(const std::string& text) {
    std::string upper = text;
    for (char& c : upper)
        if (uint8_t(c) >= 'a') c = char(ToUpper(uint8_t(c)));  // most tags have only upper-case letters
    return upper;
}
std::string TagOf(const BaseMenuItem* item) {
    return item && item->GetTag() ? PStrToStdString(item->GetTag()) : std::string();
}

// byTag holds indexes into items, so the two must be renewed together. The values in reserved are
// the numbers that RTMReservedTagIndex answers, counted from 1.
struct AppDescription {
    ProgramMenu items;
    std::unordered_map<std::string, size_t> byTag;  // the tags are in upper case
    std::unordered_map<std::string, int32_t> reserved;
    std::unordered_set<std::string> removed;
};
// The object is never deleted, so code that runs while the process ends can still use it.
AppDescription& Description() {
    static auto& description = *new AppDescription;
    return description;
}

// These tags stand for a run of items and not for a single one, so InsertAppItem hands them to
// InsertAppGroup.
bool IsGroupTag(int32_t reserved) {
    return reserved == kProjectDocumentsTag || reserved == kWindowsTag || reserved == kHelpDocumentsTag;
}
BaseMenu* FindAppItem(const std::string& tag, int32_t* position) {
    return FindRTMItem(MenuMgrGetMenu(kDefaultMenuBar), tag, position);
}

// Inserts a group of items that the application lists in one place: windows, or documents.
MgErr InsertAppGroup(BaseMenu* menu, const std::string& tag, int32_t behind) {
    // The error is one that IsRefusedRTMItem knows, so BuildLevel leaves the group out and goes
    // on.
    if (MenuIsBar(menu)) return kErrGroupInBar;
    int32_t position = 0;
    BaseMenu* source = FindAppItem(tag, &position);
    if (!source) return kErrNoAppItem;
    // The offset at the first item gives the length of the group; 0 counts as a group of one.
    const int32_t count = std::max(source->At(position)->GetGroupOffset(), 1);
    return MenuInsertGroup(menu, AsPStr(tag), behind, source->At(position)->GetItemID(), source, position, count);
}
MgErr InsertAppItem(BaseMenu* menu, MenuTags* tags, const std::string& tag, int32_t behind) {
    const int32_t reserved = RTMReservedTagIndex(tag);
    // Separators come before the test for used tags and are never added to them, so a menu can
    // have several.
    if (reserved == kSeparatorTag) return MenuInsertSeparator(menu, behind);
    if (tags->Has(tag)) return kErrMenuTagInUse;
    if (IsGroupTag(reserved)) {
        const MgErr err = InsertAppGroup(menu, tag, behind);
        if (!err) tags->Add(tag);
        return err;
    }
    int32_t position = 0;
    BaseMenu* const source = FindAppItem(tag, &position);
    if (!source) return kErrNoAppItem;
    const BaseMenuItem& from = *source->At(position);
    BaseMenuItem* item = nullptr;
    if (MgErr err = NewListMenuItem(&item, nullptr, from.GetItemID(), AsPStr(tag))) return err;
    item->CopyAttributes(from);
    item->SetTag(AsPStr(tag));
    if (MgErr err = MenuInsertItem(menu, item, behind)) return err;
    // A negative value puts the item at the end, so its position is the new count; behind item 2
    // it stands at 3.
    const int32_t at = behind < 0 ? MenuCountItems(menu) : behind + 1;
    // Linking needs the position, so it follows the insertion. If it fails, the item is taken out
    // again, and its tag stays free because it is added only at the end.
    if (!MenuLinkItem(menu, at, source, position, false)) {
        MenuDeleteItem(menu, at);
        return kErrNoAppItem;
    }
    // The application's menu is shared, not copied. Any other submenu is left off, and BuildLevel
    // makes a new one if the list has items below this one.
    if (IsApplicationMenu(from.GetSubMenu())) item->SetSubMenu(from.GetSubMenu());
    tags->Add(tag);
    return kErrNone;
}
MgErr InsertUserItem(BaseMenu* menu, MenuTags* tags, ProgramMenuItem* entry, int32_t behind) {
    // Must come before the item is made, which takes the tag. Items without a tag stay without
    // one, however many there are.
    if (!entry->tag.empty()) entry->tag = tags->MakeUnique(entry->tag);
    BaseMenuItem* item = nullptr;
    if (MgErr err = NewListMenuItem(&item, AsPStr(entry->name), 0, AsPStr(entry->tag))) return err;
    item->SetChecked(entry->flags & kItemChecked);
    item->SetEnabled(entry->flags & kItemEnabled);
    if (entry->shortcut.virtualKey) item->SetShortcut(&entry->shortcut);
    return MenuInsertItem(menu, item, behind);
}

void RemoveLeadingSpaces(std::string* text) {
    text->erase(0, text->find_first_not_of(' '));
}

// Inserts the items behind `first` that are deeper than it. *next: the first item that isn't.
MgErr BuildLevel(const ProgramMenu& items, size_t first, size_t* next, BaseMenu* menu, MenuTags* tags) {
    // The list is flat, and the levels alone show the nesting. With levels 0, 1, 2, 2, 1 and first
    // = 0, entry 1 is inserted here, the nested call inserts entries 2 and 3 into its submenu and
    // sets i to 4, and entry 4 is inserted here again. *next is then 5.
    const uint32_t level = items[first].level + 1;
    size_t i = first + 1;
    while (i < items.size() && items[i].level >= level) {
        // Works on a copy, since the insertion may change the tag and the list is const.
        ProgramMenuItem item = items[i];
        RemoveLeadingSpaces(&item.tag);
        const MgErr err = InsertRTMItem(menu, tags, &item, kLastMenuItem);
        // A refused item is left out with everything below it, but another error, such as lack of
        // memory, ends the whole build.
        if (err && !IsRefusedRTMItem(err)) return err;
        if (err) DbgMsg(kDPrintf) << "The menu item " << item.tag.c_str() << " is left out: error " << err;
        const bool hasSubMenu = i + 1 < items.size() && items[i + 1].level > level;
        // After a refusal this is the item before it, or none, so err must be tested before made
        // is used.
        BaseMenuItem* const made = menu->At(menu->Count());
        if (!err && hasSubMenu && !made->GetSubMenu()) {
            BaseMenu* submenu = nullptr;
            if (MgErr err = NewRunTimeMenu(item.name, false, &submenu)) return err;
            // The submenu is attached before it is filled. If a deeper level fails,
            // BuildRunTimeMenu then reaches it from the top and disposes of it with the rest.
            MenuSetItemSubMenu(menu, menu->Count(), submenu);
            if (MgErr err = BuildLevel(items, i, &i, submenu, tags)) return err;
        } else {
            // Skips the items below, since the application's menu has its own.
            for (i++; i < items.size() && items[i].level > level;) i++;
        }
    }
    *next = i;
    return kErrNone;
}

bool CopyItems(const BaseMenu& from, BaseMenu* to) {
    auto* const source = const_cast<BaseMenu*>(&from);
    for (int32_t i = 1; i <= from.Count(); i++) {
        const BaseMenuItem* const item = from.At(i);
        if (!item) continue;
        if (item->GetGroupOffset() > 0) {
            // Keeps the group inside the menu: at i = 8 of 10 items, an offset of 5 is cut to 3.
            const int32_t count = std::min(item->GetGroupOffset(), from.Count() - i + 1);
            const bool isNamed =
                // Items without a number or tag can't be followed.
                item->GetItemID() || (item->GetTag() && item->GetTag()[0]);
            // A group that can't be followed is left out without an error. Either way the loop
            // steps over it: at i = 4 with count 3, i becomes 6 and the loop goes on with 7.
            if (isNamed && MenuInsertGroup(to, item->GetTag(), kLastMenuItem, item->GetItemID(), source, i, count))
                return false;
            i += count - 1;
            continue;
        }
        BaseMenuItem* const copy = item->Clone();
        // The copy must not keep a submenu of the source, which would then hang in two trees.
        // Below, it gets one that is shared on purpose or newly copied.
        copy->SetSubMenu(nullptr);
        copy->SetMenuID(0);
        if (MenuInsertItem(to, copy, kLastMenuItem)) return false;
        // The result isn't used: an item that can't be linked stays in the menu as a plain copy.
        MenuLinkItem(to, to->Count(), source, i, false);
        BaseMenu* const submenu = item->GetSubMenu();
        if (!submenu) continue;
        if (IsApplicationMenu(submenu)) {
            copy->SetSubMenu(submenu);
        } else if (BaseMenu* const below = CopyMenuAsRunTimeMenu(submenu)) {
            MenuSetItemSubMenu(to, to->Count(), below);
        } else {
            return false;
        }
    }
    return true;
}

// Answers the name of an item in the form that NewListMenuItem takes.
std::string MarkedName(const BaseMenu* menu, int32_t position) {
    uint8_t text[256];
    MenuGetItemText(menu, position, text);
    const std::string name = PStrToStdString(text);
    MenuGetItemText(menu, position, text, true);
    const std::string marked = PStrToStdString(text);
    const size_t letter = name.find_first_of("_@");  // the first "_" or "@", which would count as a mark
    // If both calls give "a_b", the "_" would be read as a mark, so the answer is "__a_b". If the
    // second gives "_a_b", the real mark comes first and the text is answered as it is.
    return letter == name.npos || marked.find('_') < letter ? marked : "__" + name;
}

void Describe(const BaseMenu* menu, uint32_t level, bool withUntagged, ProgramMenu* out) {
    if (IsApplicationMenu(menu)) return;
    for (int32_t i = 1; i <= menu->Count(); i++) {
        const BaseMenuItem* const item = menu->At(i);
        // An item that is passed over for want of a tag takes everything below it along.
        if (!item || (!withUntagged && TagOf(item).empty())) continue;
        ProgramMenuItem entry;
        entry.level = level;
        entry.name = MarkedName(menu, i);
        entry.tag = TagOf(item);
        entry.flags = item->GetFlags() & (kItemEnabled | kItemChecked);
        entry.shortcut = *item->GetShortcut();
        out->push_back(std::move(entry));
        // The items below follow their parent directly, one level deeper, which is the order that
        // BuildLevel reads.
        if (item->GetSubMenu()) Describe(item->GetSubMenu(), level + 1, withUntagged, out);
        // Only the first item of a group is described: at i = 2 with an offset of 4, i becomes 5
        // and the loop goes on with 6.
        i += std::max(item->GetGroupOffset() - 1, 0);
    }
}

}  // namespace

MenuTreeLock::MenuTreeLock() {
    TreeMutex().lock();
}
MenuTreeLock::~MenuTreeLock() {
    TreeMutex().unlock();
}

// Collects the tags of the whole tree. The order of the menus doesn't matter, since they only fill
// a set, so a simple stack is enough.
MenuTags::MenuTags(const BaseMenu* root) {
    if (!root) return;
    std::vector<const BaseMenu*> menus{root};
    while (!menus.empty()) {
        const BaseMenu* const menu = menus.back();
        menus.pop_back();
        for (const auto& item : menu->items) {
            if (!item) continue;
            Add(TagOf(item.get()));
            const BaseMenu* const submenu = item->GetSubMenu();
            // Below a run-time menu only run-time menus are followed, so tags in shared menus of
            // the application don't count as used. Both tests are false for null, so no null gets
            // onto the stack.
            if (IsRunTimeMenu(root) ? IsRunTimeMenu(submenu) : !IsApplicationMenu(submenu)) menus.push_back(submenu);
        }
    }
}
bool MenuTags::Has(const std::string& tag) const {
    return m_used.contains(Upper(tag));
}
void MenuTags::Add(const std::string& tag) {
    if (!tag.empty()) m_used.insert(Upper(tag));
}
void MenuTags::Remove(const std::string& tag) {
    m_used.erase(Upper(tag));
}
// Also records the tag that it answers, so callers needn't add it. If "Item" is in use, the answer
// is "Item_1", or "Item_2" if that is in use too. m_next remembers the last number for each tag,
// so the next call goes on from there.
std::string MenuTags::MakeUnique(const std::string& tag) {
    std::string unique = tag.substr(0, kLongestText);
    const std::string upper = Upper(unique);
    if (unique.empty() || m_used.insert(upper).second) return unique;
    int32_t& next = m_next[upper];
    do {
        const std::string number = "_" + std::to_string(++next);
        // Cuts the tag so that the number still fits into 255 bytes: "_1" leaves up to 250 bytes
        // of the tag, "_12345" only 249.
        unique = tag.substr(0, std::min<size_t>(250, kLongestText - number.size())) + number;
    } while (!m_used.insert(Upper(unique)).second);
    return unique;
}

// Only NewRunTimeMenu sets this bit. DisposeRunTimeMenu relies on it to leave the application's
// menus alone.
bool IsRunTimeMenu(const BaseMenu* menu) {
    return menu && menu->userData[kKindWord] & kIsRunTimeMenu;
}
// True for pickers, and for lists that the application maintains.
bool IsApplicationMenu(const BaseMenu* menu) {
    // Null answers true, so code that goes down only into other menus needs no test of its own for
    // null.
    if (!menu || !dynamic_cast<const ListMenu*>(menu)) return true;
    const int32_t id = menu->menuID;
    return !id || (id >= 56 && id <= 61) || id == 68 || id == 69 || id == 147 || id == 148;
}

MgErr NewRunTimeMenu(const std::string& name, bool isBar, BaseMenu** menu) {
    const int32_t id = AllocMenuID(kApplicationMenu);
    *menu = nullptr;
    if (id < 0) return kErrNoMemory;
    // The ID is taken before the menu exists, so it must be given back if the menu can't be made.
    if (MgErr err = isBar ? NewMenuBar(menu, AsPStr(name), id) : NewListMenu(menu, AsPStr(name), id)) {
        FreeMenuID(id);
        return err;
    }
    (*menu)->userData[kKindWord] |= kIsRunTimeMenu;
    gMenuManager.StoreMenu(id, *menu);
    return kErrNone;
}
MgErr BuildRunTimeMenu(const ProgramMenu& items, const std::string& name, BaseMenu** menu) {
    *menu = nullptr;
    if (items.empty()) return kErrBadArg;
    const MenuTreeLock lock;
    MenuTags tags;
    size_t next = 0;
    MgErr err = NewRunTimeMenu(name, true, menu);
    // Entry 0 stands for the bar and gives only the level to start from; the title comes from the
    // name parameter.
    if (!err) err = BuildLevel(items, 0, &next, *menu, &tags);
    if (!err) return kErrNone;
    DisposeRunTimeMenu(*menu);
    *menu = nullptr;
    return err;
}
void DisposeRunTimeMenu(BaseMenu* menu) {
    if (!IsRunTimeMenu(menu)) return;
    const MenuTreeLock lock;
    // Submenus are reached through the items, so they go before the menu itself. Shared menus of
    // the application lack the bit, and the nested call returns at once.
    for (const auto& item : menu->items)
        if (item) DisposeRunTimeMenu(item->GetSubMenu());
    DisposeMenu(menu);
}
BaseMenu* CopyMenuAsRunTimeMenu(const BaseMenu* menu) {
    const MenuTreeLock lock;
    BaseMenu* copy = nullptr;
    if (!menu || NewRunTimeMenu(menu->GetTitleText(), menu->IsBar(), &copy)) return nullptr;
    if (CopyItems(*menu, copy)) return copy;
    DisposeRunTimeMenu(copy);
    return nullptr;
}

bool RefreshLinkedRTMItems(BaseMenu* menu) {
    if (!IsRunTimeMenu(menu)) return false;
    const MenuTreeLock lock;
    bool hasChanged = false;
    for (int32_t i = 1; i <= menu->Count(); i++) {
        BaseMenuItem* const item = menu->At(i);
        BaseMenu* source = nullptr;
        int32_t position = 0;
        if (!item || !RTMMapToAppItem(menu, i, &source, &position)) {
            // With |= the call on the right is made even when a change was found before, so each
            // level below gets refreshed.
            if (item) hasChanged |= RefreshLinkedRTMItems(item->GetSubMenu());
            continue;
        }
        const int32_t count = item->GetGroupOffset(), now = source->At(position)->GetGroupOffset();
        if (count > 0 && now > 0 && count != now) {
            // The tag is copied because the item that holds it goes with the old group. A group
            // whose length has changed is replaced whole: one at i = 3 is deleted, and the new one
            // is inserted behind item 2.
            const std::string tag = TagOf(item);
            MenuDeleteGroup(menu, i);
            MenuInsertGroup(menu, AsPStr(tag), i - 1, source->At(position)->GetItemID(), source, position, now);
            hasChanged = true;
            i += now - 1;
            continue;
        }
        const BaseMenuItem& from = *source->At(position);
        // A name that is missing on either side counts as a difference, which also keeps null away
        // from PStrEqual.
        const bool isSame = from.GetFlags() == item->GetFlags() && from.GetName() && item->GetName() &&
                            PStrEqual(from.GetName(), item->GetName());
        if (!isSame) item->CopyAttributes(from);
        hasChanged |= !isSame;
        hasChanged |= RefreshLinkedRTMItems(item->GetSubMenu());
    }
    if (hasChanged) MenuResetBounds(menu);
    return hasChanged;
}

MgErr InsertRTMItem(BaseMenu* menu, MenuTags* tags, ProgramMenuItem* item, int32_t behind) {
    // Tested first, or a program that uses a tag of this list could get an item of its own instead
    // of the error.
    if (IsRemovedAppItemTag(item->tag)) return kErrAppItemRemoved;
    return IsRTMAppItemTag(item->tag) ? InsertAppItem(menu, tags, item->tag, behind)
                                      : InsertUserItem(menu, tags, item, behind);
}

// These errors concern a single item, so the rest of the menu can still be built.
bool IsRefusedRTMItem(MgErr err) {
    return err == kErrMenuTagInUse || err == kErrNoAppItem || err == kErrGroupInBar || err == kErrAppItemRemoved;
}

void BuildAppMenuDescription() {
    constexpr int32_t kThisVI = 12002, kSaveItem = 637, kHelpItem = 799;
    const MenuTreeLock lock;
    AppDescription& description = Description();
    description.items = NewRTMenuDataFromMenu(MenuMgrGetMenu(kDefaultMenuBar), false);
    for (ProgramMenuItem& item : description.items) {
        uint8_t shown[256];
        MenuItemDisplayName(AsPStr(item.name), shown, false, MenuFont());
        item.name = PStrToStdString(shown);
    }
    // The old indexes would point into the new list at the wrong places, and emplace doesn't
    // overwrite entries that exist.
    description.byTag.clear();
    // An empty tag is skipped but its number stays used, so the later tags keep their indexes.
    for (int32_t i = 1; i <= kReservedTagCount; i++)
        if (const std::string tag = GetRTMReservedTag(i); !tag.empty()) description.reserved.emplace(Upper(tag), i);
    for (int32_t i = 1;; i++) {
        const std::string tag = GetAppIndString(kRemovedTags, i);
        // The list has no count; the first empty string ends it.
        if (tag.empty()) break;
        description.removed.insert(Upper(tag));
    }
    // Starts at 1 because entry 0 is the bar. If two items have the same tag, emplace keeps the
    // first.
    for (size_t i = 1; i < description.items.size(); i++) description.byTag.emplace(Upper(description.items[i].tag), i);
    for (const int32_t number : {kSaveItem, kHelpItem}) {
        uint8_t text[256], tag[256];
        GetAppMenuItemName(number, text);
        ParseAppMenuItemText(text, nullptr, tag);
        const auto found = description.byTag.find(Upper(PStrToStdString(tag)));
        if (found == description.byTag.end()) continue;
        std::string& name = description.items[found->second].name;
        // "%p" is a place for a text. It is filled in here once, so GetAppItemName can answer the
        // stored name directly.
        const size_t place = name.find("%p");
        if (place != name.npos) name.replace(place, 2, GetAppIndString(kThisVI, 1));
    }
}
bool IsRTMAppItemTag(const std::string& tag) {
    if (tag.empty()) return false;
    MenuMgrGetMenuList();
    const MenuTreeLock lock;
    // A separator's tag counts even if byTag has no item for it.
    return RTMReservedTagIndex(tag) == kSeparatorTag || Description().byTag.contains(Upper(tag));
}
bool GetAppItemName(const std::string& tag, std::string* name) {
    const MenuTreeLock lock;
    const auto found = tag.empty() ? Description().byTag.end() : Description().byTag.find(Upper(tag));
    // *name is left alone in this case; RTMGetMenuItemInfo relies on that to keep the item's own
    // name.
    if (found == Description().byTag.end()) return false;
    *name = Description().items[found->second].name;
    return true;
}
std::string GetRTMReservedTag(int32_t index) {
    return GetAppIndString(kReservedTags, index);
}
// 0 means that the tag isn't reserved, so callers can use the answer as a condition.
int32_t RTMReservedTagIndex(const std::string& tag) {
    const MenuTreeLock lock;
    const auto found = Description().reserved.find(Upper(tag));
    return found == Description().reserved.end() ? 0 : found->second;
}
bool IsRemovedAppItemTag(const std::string& tag) {
    const MenuTreeLock lock;
    return !tag.empty() && Description().removed.contains(Upper(tag));
}

bool RTMMapToAppItem(BaseMenu* menu, int32_t position, BaseMenu** appMenu, int32_t* appPosition) {
    if (!menu || position <= 0) return false;
    bool isMapped = false;
    BaseMenu* next = nullptr;
    int32_t nextPosition = 0;
    // Links can form a chain, since a copy of a run-time menu is linked to that menu, which may be
    // linked further. The answer is the last item reached. Without any link the outputs aren't
    // touched, so callers must test the result first.
    while (IsRunTimeMenu(menu) && MenuResolveLinkedItem(menu, position, &next, &nextPosition)) {
        menu = *appMenu = next;
        position = *appPosition = nextPosition;
        isMapped = true;
    }
    return isMapped;
}

// "AB" and "ab" both give 0x452: 0x41 is shifted to 0x410, and 0x42 is added.
uint32_t MenuTagHash(const std::string& tag) {
    uint32_t hash = 0;
    for (const char c : Upper(tag)) {
        hash = (hash << 4) + uint8_t(c);
        // Bits that reach the top four places are folded back into bits 4 to 7, so the result
        // always fits in 28 bits.
        const uint32_t high = hash & 0xF0000000;
        if (high) hash = (hash ^ high >> 24) & 0x0FFFFFFF;
    }
    return hash;
}
// Joins the tags from the top down: for "C" in the submenu of "B", itself below "A", it answers
// "A:B:C", spelled as in the menu. Items without a tag are passed over with all that is below
// them, since they would leave a gap in the path.
std::string GetRTMTagPath(const BaseMenu* menu, const std::string& tag) {
    for (int32_t i = 1; menu && i <= menu->Count(); i++) {
        const BaseMenuItem* const item = menu->At(i);
        const std::string own = TagOf(item);
        if (own.empty()) continue;
        if (StdStringCaseEqual(own, tag)) return own;
        if (IsApplicationMenu(item->GetSubMenu())) continue;
        const std::string below = GetRTMTagPath(item->GetSubMenu(), tag);
        if (!below.empty()) return own + ":" + below;
    }
    return {};
}
// Null and position 0 go together, so either can be tested. An empty tag finds nothing, which
// keeps items without a tag from matching.
BaseMenu* FindRTMItem(BaseMenu* menu, const std::string& tag, int32_t* position) {
    BaseMenu* found = nullptr;
    *position = tag.empty() ? 0 : MenuFindItemByTag(menu, AsPStr(tag), true, &found);
    return *position ? found : nullptr;
}
ProgramMenu NewRTMenuDataFromMenu(const BaseMenu* menu, bool withUntagged) {
    ProgramMenu items;
    // A bar gets an entry of its own, so its titles start at level 1, as BuildRunTimeMenu expects;
    // the items of another menu start at level 0.
    if (MenuIsBar(menu)) {
        items.emplace_back();
        items[0].name = "Menubar";
    }
    if (menu) Describe(menu, uint32_t(items.size()), withUntagged, &items);
    return items;
}
// Counts from 0 and takes a group as one item. With a single item at 1, a group of three at 2 to 4
// and an item at 5, logical position 2 gives 5. Beyond the end the answer is 0, which is no valid
// position.
int32_t LogicalItemPosition(const BaseMenu* menu, int32_t logical) {
    if (logical < 0) return 0;
    for (int32_t i = 1; i <= MenuCountItems(menu); i++) {
        if (!logical--) return i;
        if (const BaseMenuItem* const item = menu->At(i)) i += std::max(item->GetGroupOffset() - 1, 0);
    }
    return 0;
}
