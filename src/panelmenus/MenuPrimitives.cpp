/*
 * Carries out a program's changes to its menus: inserting, deleting and altering items, and
 * switching tracking. A request arrives as a block; Run takes the tree lock, resolves the menu,
 * calls the operation and stores the error in the block. If the VI has remote clients, changes of
 * items are also packed into a MenuChange and sent to them. ApplyMenuChange goes the other way: it
 * unpacks a received change into a block and calls the same operations. Pack and the Apply
 * functions must therefore agree on the order of the data.
 */
#include "panelmenus/MenuPrimitives.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <type_traits>

#include "menus/BaseMenu.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/Above.h"
#include "panelmenus/MenuRefs.h"
#include "panelmenus/RunTimeMenus.h"
#include "qxrt/Errors.h"
#include "qxrt/Strings.h"
#include "vi/Above.h"

namespace {

// One item counts as 1 whatever its text holds; a negative array count is taken as 0.
size_t Count(int32_t kind, UHandle texts) {
    if (!texts) return 0;
    return kind == kOneMenuItem ? 1 : size_t(std::max((*reinterpret_cast<LStrArrayHandle>(texts))->cnt, 0));
}
// For one item the handle is the text itself and i is ignored. For arrays the handle must not be
// null, which callers ensure by keeping i below Count.
LStrHandle TextAt(int32_t kind, UHandle texts, size_t i) {
    return kind == kOneMenuItem ? reinterpret_cast<LStrHandle>(texts)
                                : (*reinterpret_cast<LStrArrayHandle>(texts))->elt[i];
}
// How many items to insert. One item may lack its name or its tag: null is the empty text, too.
size_t Count(const InsertMenuItemsBlock& block) {
    if (block.kind == kOneMenuItem) return block.names || block.tags;
    // Surplus names or tags are ignored: 3 names with 2 tags make 2 items.
    return std::min(Count(block.kind, block.names), Count(block.kind, block.tags));
}
// Climbs to the outermost menu, but doesn't step from a run-time menu into a parent that isn't
// one. InsertItems builds its MenuTags from the result.
const BaseMenu* TopOf(const BaseMenu* menu) {
    while (const BaseMenu* const above = MenuGetParentMenu(menu)) {
        if (IsRunTimeMenu(menu) && !IsRunTimeMenu(above)) break;
        menu = above;
    }
    return menu;
}

// Finds the menu that an operation is for: the given one, or the one below the item with the tag. make: whether to make
// that if it doesn't exist.
MgErr FindTarget(MenuRef* ref, const std::string& tag, bool make, BaseMenu** target) {
    *target = ref->GetMenu(true);
    if (!*target) return kErrNoMenu;
    if (tag.empty()) return kErrNone;
    int32_t position = 0;
    BaseMenu* const owner = FindRTMItem(*target, tag, &position);
    // Just the submenu can be made, not the item that owns it, so an unknown tag is an error even
    // with make.
    if (!owner) return kErrNoSubMenu;
    *target = owner->At(position)->GetSubMenu();
    // An existing submenu is refused if the reference may not change it. The target is set even
    // then, so callers must go by the error.
    if (*target) return ref->MayChange(*target) ? MgErr{kErrNone} : kErrIsAppItem;
    return make ? ref->MakeSubMenu(owner, position, target) : MgErr{kErrNoSubMenu};
}

MgErr SetTracking(MenuRef* ref, const MenuTrackingBlock& block) {
    // The setter takes whether tracking is blocked, hence the negation. Without a VI the call does
    // nothing and succeeds.
    if (ref->GetVI()) SetVIMenuTrackingBlocked(ref->GetVI(), !block.enable);
    return kErrNone;
}

// Answers the position behind which to insert. It never lies within a group.
int32_t StartOf(const InsertMenuItemsBlock& block, BaseMenu* menu) {
    int32_t position = 0;
    if (block.after == kAfterMenuPosition) {
        // A negative position means in front of the first item. From here on a position of 0 means
        // that no item was found, and the new ones go to the end.
        if (block.place.position < 0) return 0;
        position = LogicalItemPosition(menu, block.place.position);
    } else if (block.after == kAfterMenuTag) {
        const std::string tag = Trimmed(block.place.tag);
        if (!tag.empty()) position = MenuFindItemByTag(menu, AsPStr(tag), false);
    }
    // Moves on to the end of a group: item 3 with a group offset of 4 gives 6.
    return position ? position + std::max(menu->At(position)->GetGroupOffset() - 1, 0) : MenuCountItems(menu);
}
MgErr InsertItems(MenuRef* ref, const InsertMenuItemsBlock& block) {
    auto* const tagOut = static_cast<LStrHandle*>(block.tagsOut);
    auto* const tagsOut = static_cast<LStrArrayHandle*>(block.tagsOut);
    const bool isOne = block.kind == kOneMenuItem;
    // Empties the output first, so that a call that fails later or inserts nothing leaves no old
    // tags in it.
    if (block.tagsOut) {
        const MgErr err = isOne ? StdStringToLStrHandleSafe({}, tagOut) : LStrArraySetSize(tagsOut, 0);
        if (err) return err;
    }
    const size_t count = Count(block);
    if (!count) return kErrNone;
    BaseMenu* menu = nullptr;
    MgErr err = FindTarget(ref, Trimmed(block.menuTag), true, &menu);
    if (err) return err;
    int32_t behind = StartOf(block, menu);
    MenuTags tags(TopOf(menu));
    std::vector<std::string> made;
    for (size_t i = 0; i < count; i++) {
        ProgramMenuItem item;
        item.name = Trimmed(TextAt(block.kind, block.names, i));
        item.tag = Trimmed(TextAt(block.kind, block.tags, i));
        item.flags = kItemEnabled;
        const int32_t before = MenuCountItems(menu), was = behind;
        const MgErr refused = ref->Insert(menu, &tags, &item, &behind);
        // The first error is kept for the caller. A refused item is skipped, while other errors
        // end the loop; what was inserted before stays.
        if (!err) err = refused;
        if (IsRefusedRTMItem(refused)) continue;
        if (refused) break;
        // Puts the position behind all that Insert added, even if Insert moved it. With 5 items
        // and a start at 2, adding two items and moving to 3 gives 3 + max(7 - 5 + (2 - 3), 1) =
        // 4, which is 2 plus the two new items.
        behind += std::max(MenuCountItems(menu) - before + (was - behind), 1);
        // Read after Insert, which gets the item by pointer and so can change its tag.
        made.push_back(item.tag);
    }
    if (block.tagsOut && isOne && !made.empty()) StdStringToLStrHandleSafe(made[0], tagOut);
    // The output lists the inserted items without gaps, so after a refusal its indices no longer
    // match those of the input.
    if (block.tagsOut && !isOne && !LStrArraySetSize(tagsOut, int32_t(made.size())))
        for (size_t i = 0; i < made.size(); i++) StdStringToLStrHandleSafe(made[i], &(**tagsOut)->elt[i]);
    ref->Redraw();
    return err;
}

MgErr DeleteByTag(MenuRef* ref, BaseMenu* menu, const std::string& tag) {
    int32_t position = 0;
    BaseMenu* const owner = FindRTMItem(menu, tag, &position);
    if (!owner) return kErrNoMenuItem;
    ref->Delete(owner, position);
    return kErrNone;
}
MgErr DeletePositions(MenuRef* ref, BaseMenu* menu, const int32_t* first, size_t count) {
    MgErr err = kErrNone;
    std::vector<int32_t> positions;
    for (size_t i = 0; i < count; i++) {
        // Positions are translated before the first deletion, since deleting would shift what they
        // refer to. One that doesn't exist gives an error, but the others are still deleted.
        const int32_t position = LogicalItemPosition(menu, first[i]);
        position ? positions.push_back(position) : void(err = kErrBadMenuPosition);
    }
    std::sort(positions.rbegin(), positions.rend());  // deletes from the end, so that the other positions stay valid
    // Without this a position given twice would also delete the item that moved up into it.
    positions.erase(std::unique(positions.begin(), positions.end()), positions.end());
    for (const int32_t position : positions) ref->Delete(menu, position);
    return err;
}
MgErr DeleteItems(MenuRef* ref, const DeleteMenuItemsBlock& block) {
    const auto& items = block.items;
    // A missing array deletes nothing and succeeds. The test reads tags for positions too, so it
    // relies on both members sharing their storage.
    if ((block.kind == kMenuItemArray || block.kind == kMenuPositionArray) && !items.tags) return kErrNone;
    BaseMenu* menu = nullptr;
    MgErr err = FindTarget(ref, Trimmed(block.menuTag), false, &menu);
    if (err) return err;
    // One item without a tag is no error: it falls through to the last branch, which empties the
    // menu. The loop there relies on Delete to lower the count each time.
    if (block.kind == kOneMenuItem && items.tag) {
        err = DeleteByTag(ref, menu, Trimmed(items.tag));
    } else if (block.kind == kMenuItemArray) {
        for (int32_t i = 0; i < (*items.tags)->cnt; i++) {
            // An unknown tag doesn't stop the others; the first error is the one reported.
            const MgErr one = DeleteByTag(ref, menu, Trimmed((*items.tags)->elt[i]));
            if (!err) err = one;
        }
    } else if (block.kind == kOneMenuPosition) {
        err = DeletePositions(ref, menu, &items.position, 1);
    } else if (block.kind == kMenuPositionArray) {
        const MenuPositions& positions = **items.positions;
        err = DeletePositions(ref, menu, positions.position, size_t(std::max(positions.count, 0)));
    } else {
        while (MenuCountItems(menu)) ref->Delete(menu, MenuCountItems(menu));
    }
    ref->Redraw();
    return err;
}

MgErr SetItemInfo(MenuRef* ref, const MenuItemInfoBlock& block) {
    const std::string tag = Trimmed(block.tag);
    if (tag.empty()) return kErrNoMenuItem;
    if (ref->IsAppItem(tag)) return kErrIsAppItem;
    int32_t position = 0;
    BaseMenu* const menu = FindRTMItem(ref->GetMenu(true), tag, &position);
    if (!menu) return kErrNoMenuItem;
    BaseMenuItem* const item = menu->At(position);
    // A name that the program has read lacks the marks of the present one.
    const std::string present = item->GetName() ? PStrToStdString(item->GetName()) : std::string();
    if (block.name && LStrHandleToStdString(block.name) != present) {
        uint8_t name[256];
        CToPStr(LStrHandleToStdString(block.name).c_str(), name);
        // Hands back the present mark, so that a new name doesn't change it.
        MenuSetItemInfo(menu, position, name, nullptr, item->GetMark());
    }
    // A null field leaves that property as it is.
    if (block.enabled) *block.enabled ? MenuEnableItem(menu, position) : MenuDisableItem(menu, position);
    if (block.checked) MenuCheckItem(menu, position, *block.checked);
    if (block.key) {
        MenuShortcut shortcut;
        // By now the name, the enabling and the check mark have been set, and they stay so despite
        // this error.
        if (!ref->TakesShortcuts()) return kErrTakesNoShortcut;
        if (ShortcutFromCluster(*block.key, &shortcut)) MenuSetItemShortcut(menu, position, &shortcut);
    }
    ref->Redraw();
    return kErrNone;
}

// Packs changes for viewers of the menus. Texts have a length byte; numbers are big-endian, except in keys.

void PutText(const std::string& text, std::string* to) {
    // The length has one byte, so longer texts are cut to 255 bytes.
    const size_t length = std::min<size_t>(text.size(), 255);
    *to += static_cast<char>(length);
    to->append(text, 0, length);
}
void PutNumber(int32_t number, std::string* to) {
    // Unpacking::Number reads the same order, highest byte first: 258 gives 00 00 01 02.
    for (int32_t shift = 24; shift >= 0; shift -= 8) *to += static_cast<char>(number >> shift);
}
MenuChange Pack(const InsertMenuItemsBlock& block) {
    MenuChange change{MenuChange::kInsertion, block.after};
    change.count = int32_t(Count(block));
    if (block.after == kAfterMenuPosition) change.position = block.place.position;
    // ApplyInsertion expects this order: the tag of the place if there is one, the menu's tag,
    // then name and tag of each item in turn. A position travels in its own field instead.
    if (block.after == kAfterMenuTag) PutText(Trimmed(block.place.tag), &change.items);
    PutText(Trimmed(block.menuTag), &change.items);
    for (int32_t i = 0; i < change.count; i++) {
        PutText(Trimmed(TextAt(block.kind, block.names, size_t(i))), &change.items);
        PutText(Trimmed(TextAt(block.kind, block.tags, size_t(i))), &change.items);
    }
    return change;
}
MenuChange Pack(const DeleteMenuItemsBlock& block) {
    MenuChange change{MenuChange::kDeletion, 1};
    PutText(Trimmed(block.menuTag), &change.items);
    const auto& items = block.items;
    // One item is sent as an array of one, so the receiver need not tell the two apart.
    if ((block.kind == kOneMenuItem && items.tag) || block.kind == kMenuItemArray) {
        change.itemKind = kMenuItemArray;
        // A missing array keeps its kind with a count of 0, so it deletes nothing at the receiver
        // either. It must not look like the kinds that skip both branches, since those empty the
        // menu.
        change.count = items.tags ? int32_t(Count(block.kind, reinterpret_cast<UHandle>(items.tags))) : 0;
        for (int32_t i = 0; i < change.count; i++)
            PutText(Trimmed(TextAt(block.kind, reinterpret_cast<UHandle>(items.tags), size_t(i))), &change.items);
    } else if (block.kind == kOneMenuPosition || block.kind == kMenuPositionArray) {
        change.itemKind = kMenuPositionArray;
        const bool isOne = block.kind == kOneMenuPosition;
        change.count = isOne ? 1 : items.positions ? std::max((*items.positions)->count, 0) : 0;
        for (int32_t i = 0; i < change.count; i++)
            PutNumber(isOne ? items.position : (*items.positions)->position[i], &change.items);
    }
    return change;
}
MenuChange Pack(const MenuItemInfoBlock& block) {
    MenuChange change{MenuChange::kItemInfo};
    PutText(Trimmed(block.tag), &change.items);
    MenuShortcut key = {};
    // A key that can't be used is left out: it changes nothing here either.
    const bool hasKey = block.key && ShortcutFromCluster(*block.key, &key);
    // These flags tell the receiver which fields follow, in the order name, enabled, checked, key.
    const bool present[] = {block.name != nullptr, block.enabled != nullptr, block.checked != nullptr, hasKey};
    std::copy(std::begin(present), std::end(present), change.isPresent);
    if (block.name) PutText(LStrHandleToStdString(block.name), &change.items);
    if (block.enabled) change.items += static_cast<char>(*block.enabled);
    if (block.checked) change.items += static_cast<char>(*block.checked);
    if (hasKey) {
        // Three words of 4 bytes in the machine's own byte order, which ApplyItemInfo copies back
        // as they are. Both sorts of modifiers are joined in the last one.
        const uint32_t words[] = {key.virtualKey & 0xFFFF, key.character, key.menuModifiers | key.otherModifiers};
        change.items.append(reinterpret_cast<const char*>(words), sizeof words);
    }
    return change;
}

// Reads a change from another machine, which may be damaged.
class Unpacking {
public:
    // Keeps a view, so the string must outlive the object.
    explicit Unpacking(const std::string& items) : m_left(items) {}
    bool HasAll() const { return m_hasAll; }  // false: data were missing
    std::string Text() {
        const std::string_view length = Take(1);
        return std::string(Take(length.empty() ? 0 : static_cast<uint8_t>(length[0])));
    }
    std::vector<std::string> Texts(int32_t count) {
        std::vector<std::string> texts;
        // A text takes at least its length byte, so a huge count in damaged data ends the loop
        // when the data run out.
        for (int32_t i = 0; i < count && m_hasAll; i++) texts.push_back(Text());
        return texts;
    }
    int32_t Number() {
        uint32_t number = 0;
        for (const char byte : Take(4)) number = number << 8 | static_cast<uint8_t>(byte);
        return static_cast<int32_t>(number);
    }
    std::string_view Take(size_t count) {
        // Once false this stays false, so one check of HasAll after the last read covers the
        // earlier ones. Until then results may be short or empty.
        m_hasAll &= count <= m_left.size();
        const std::string_view taken = m_left.substr(0, count);
        m_left.remove_prefix(taken.size());
        return taken;
    }

private:
    std::string_view m_left;
    bool m_hasAll = true;
};
struct TextHandle {
    explicit TextHandle(const std::string& text) { StdStringToLStrHandleSafe(text, &its); }
    ~TextHandle() { DSDisposeHandle(reinterpret_cast<UHandle>(its)); }
    // The object owns its handle; a copy would dispose of it a second time.
    TextHandle(const TextHandle&) = delete;
    TextHandle& operator=(const TextHandle&) = delete;
    LStrHandle its = nullptr;
};
struct TextHandles {
    explicit TextHandles(const std::vector<std::string>& texts) {
        if (LStrArraySetSize(&its, int32_t(texts.size()))) return;
        for (size_t i = 0; i < texts.size(); i++) StdStringToLStrHandleSafe(texts[i], &(*its)->elt[i]);
    }
    ~TextHandles() {
        // The texts are handles of their own, so the array is emptied before its own handle is
        // disposed of.
        LStrArraySetSize(&its, 0);
        DSDisposeHandle(reinterpret_cast<UHandle>(its));
    }
    TextHandles(const TextHandles&) = delete;
    TextHandles& operator=(const TextHandles&) = delete;
    LStrArrayHandle its = nullptr;
};

// These functions change nothing if data are missing.

MgErr ApplyInsertion(MenuRef* ref, const MenuChange& change) {
    Unpacking from(change.items);
    // Variables of one declaration are initialized from left to right, so the place is read before
    // the menu, as Pack wrote them.
    const TextHandle place(change.itemKind == kAfterMenuTag ? from.Text() : std::string()), menu(from.Text());
    std::vector<std::string> names, tags;
    for (int32_t i = 0; i < change.count && from.HasAll(); i++) {
        names.push_back(from.Text());
        tags.push_back(from.Text());
    }
    if (!from.HasAll() || change.count < 1) return kErrBadArg;
    const TextHandles allNames(names), allTags(tags);
    InsertMenuItemsBlock block = {};
    // The items come as arrays even if there is just one. The block's tagsOut stays null, so
    // InsertItems reports no tags.
    block.kind = kMenuItemArray;
    block.names = reinterpret_cast<UHandle>(allNames.its);
    block.tags = reinterpret_cast<UHandle>(allTags.its);
    block.menuTag = menu.its;
    block.after = change.itemKind;
    if (block.after == kAfterMenuTag)
        block.place.tag = place.its;
    else
        block.place.position = change.position;
    return InsertItems(ref, block);
}
MgErr ApplyDeletion(MenuRef* ref, const MenuChange& change) {
    Unpacking from(change.items);
    const TextHandle menu(from.Text());
    const bool isOne = change.itemKind == kOneMenuItem || change.itemKind == kOneMenuPosition;
    const bool isByTag = change.itemKind == kOneMenuItem || change.itemKind == kMenuItemArray;
    const bool isByPosition = change.itemKind == kOneMenuPosition || change.itemKind == kMenuPositionArray;
    const int32_t count = isOne ? 1 : change.count;
    const TextHandles tags(from.Texts(isByTag ? count : 0));
    std::vector<int32_t> positions;
    for (int32_t i = 0; isByPosition && i < count && from.HasAll(); i++) positions.push_back(from.Number());
    if (!from.HasAll()) return kErrBadArg;
    DeleteMenuItemsBlock block = {};
    // Kinds that are neither by tag nor by position pass unchanged and reach the branch of
    // DeleteItems that empties the menu.
    block.kind = isByTag ? kMenuItemArray : isByPosition ? kMenuPositionArray : change.itemKind;
    block.menuTag = menu.its;
    if (!isByPosition) {
        block.items.tags = isByTag ? tags.its : nullptr;
        return DeleteItems(ref, block);
    }
    // Room for the count and the positions behind it, 32 bits each: 3 positions take 16 bytes.
    AutoDSHandle<MenuPositions**> all(
        reinterpret_cast<MenuPositions**>(DSNewHandle((positions.size() + 1) * sizeof(int32_t))));
    if (!all.Get()) return kErrNoMemory;
    (*all.Get())->count = int32_t(positions.size());
    std::copy(positions.begin(), positions.end(), (*all.Get())->position);
    block.items.positions = all.Get();
    return DeleteItems(ref, block);
}
MgErr ApplyItemInfo(MenuRef* ref, const MenuChange& change) {
    Unpacking from(change.items);
    const auto& [hasName, hasEnabled, hasChecked, hasKey] = change.isPresent;
    const TextHandle tag(from.Text()), name(hasName ? from.Text() : std::string());
    // A byte other than 0 means true. For an absent field nothing is read, since that would shift
    // the fields behind it.
    const auto flag = [&from](bool isThere) { return uint8_t(isThere && from.Take(1) != std::string_view("\0", 1)); };
    const uint8_t enabled = flag(hasEnabled), checked = flag(hasChecked);
    uint32_t words[3] = {};
    const std::string_view key = from.Take(hasKey ? sizeof words : 0);
    if (!from.HasAll()) return kErrBadArg;
    MenuItemInfoBlock block = {};
    block.tag = tag.its;
    if (hasName) block.name = name.its;
    if (hasEnabled) block.enabled = &enabled;
    if (hasChecked) block.checked = &checked;
    const MgErr err = SetItemInfo(ref, block);
    // The key is set from its words here, not through the block, which would want a cluster. The
    // success of SetItemInfo shows that the item exists, so the lookup below isn't tested.
    if (err || !hasKey) return err;
    std::memcpy(words, key.data(), sizeof words);
    MenuShortcut shortcut;
    MakeShortcut(&shortcut, static_cast<int16_t>(words[0]), words[1], words[2]);
    int32_t position = 0;
    BaseMenu* const menu = FindRTMItem(ref->GetMenu(true), Trimmed(tag.its), &position);
    MenuSetItemShortcut(menu, position, &shortcut);
    return kErrNone;
}

// Returns 0 in every case; the result is in the block. The lock comes before resolving the menu
// and is held until the viewers have been told.
template <class Block>
uint32_t Run(PostedProcBlock* posted, MgErr (*operation)(MenuRef*, const Block&)) {
    auto* const block = static_cast<Block*>(posted);
    const MenuTreeLock lock;
    MenuRef* const ref = ResolveMenuRef(block->menu);
    const VirtualInstrument* const vi = ref ? ref->GetVI() : nullptr;
    const uint32_t viewersMenu = ref ? ref->GetViewersMenu() : 0;
    // If the reference has a viewers' menu, the operation isn't run here: it counts as successful
    // and the change is just passed on.
    block->err = block->localErr = !ref ? MgErr{kErrNoMenu} : viewersMenu ? MgErr{kErrNone} : operation(ref, *block);
    // This is decided at compile time, since there is no Pack for tracking blocks.
    if constexpr (!std::is_same_v<Block, MenuTrackingBlock>) {  // viewers have heard of tracking already
        if (!vi || !VIHasRemoteClients(vi)) return 0;
        MenuChange change = Pack(*block);  // even after an error, since some items may have changed before it
        change.menu = viewersMenu;
        TellViewersOfMenu(*vi, change);
    }
    return 0;
}

}  // namespace

uint32_t EnableMenuTracking(PostedProcBlock* block) {
    return Run(block, SetTracking);
}
uint32_t InsertMenuItems(PostedProcBlock* block) {
    return Run(block, InsertItems);
}
uint32_t DeleteMenuItems(PostedProcBlock* block) {
    return Run(block, DeleteItems);
}
uint32_t SetMenuItemInfo(PostedProcBlock* block) {
    return Run(block, SetItemInfo);
}
// Calls the operations directly and not through Run, so a received change isn't sent on to viewers
// from here.
void ApplyMenuChange(VirtualInstrument& vi, const MenuChange& change) {
    uint32_t menu = change.menu;
    // A menu of 0 stands for the VI's current one.
    if (!menu && RTMGetCurVIsMenu(&vi, &menu)) return;
    const MenuTreeLock lock;
    MenuRef* const ref = ResolveMenuRef(menu);
    // Tracking is a matter of the VI, so this works even if the menu wasn't resolved.
    if (change.kind == MenuChange::kTracking) return SetVIMenuTrackingBlocked(&vi, change.isBlocked);
    // A menu that the change names must be a shortcut menu of this VI; otherwise the change is
    // dropped without a message.
    if (!ref || (change.menu && !ref->IsShortcutMenuOf(vi))) return;
    const auto apply = change.kind == MenuChange::kInsertion  ? ApplyInsertion
                       : change.kind == MenuChange::kDeletion ? ApplyDeletion
                                                              : ApplyItemInfo;
    if (const MgErr err = apply(ref, change)) DbgMsg(kDPrintf) << "A change of a menu from elsewhere: error " << err;
}
void RegisterMenuPrimitives() {
    // The procedures get the numbers 14 to 17 by their place in the list, so changing the order
    // would change their numbers.
    constexpr int32_t kFirst = 14;
    int32_t number = kFirst;
    for (const ExecPostedProc procedure : {EnableMenuTracking, InsertMenuItems, DeleteMenuItems, SetMenuItemInfo})
        RegisterExecPostedProc(number++, procedure);
}
