// The list of the application's menus, their numbers, and how menus are made from their definitions. The resource
// 'MItm' with an item's number less one describes the item: flags, a second word, and a text behind its length, all of
// 32 bits and big-endian. The build makes these resources from resource/menus.txt.
#include <algorithm>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "menus/MenuItems.h"
#include "menus/MenuManager.h"
#include "mgcore/ApplicationLanguage.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/Above.h"
#include "panelmenus/MenuDefinitions.h"
#include "panelmenus/MenuItemText.h"
#include "qxrt/Strings.h"
#include "windows/Input.h"

namespace {

// Text() works even before a resource is read, because the default text holds a single zero byte,
// which is an empty string with a length byte.
struct ItemResource {
    uint32_t flags = 0;      // kItemEnabled and kItemChecked
    std::string text{'\0'};  // begins with a length byte
    ConstPStr Text() const { return reinterpret_cast<ConstPStr>(text.data()); }
};

class QXMenuMgr final : public MMClientApp {
public:
    // FreeMenuID is called without evenFixed, so numbers below kFirstDynamicMenu keep their type
    // when their menu goes, and can't be handed out by AllocMenuID.
    void MenuReleased(int32_t menuID) override { FreeMenuID(menuID); }

    // Must have as many entries as the menu manager's table has numbers; AllocMenuID grows both
    // together.
    std::vector<uint32_t> types;                      // for each number in the list: a MenuIDType
    // LoadMenuItem hands out pointers to these values. They stay valid when the map grows, but not
    // beyond ShutDownQXMenuMgr.
    std::unordered_map<int32_t, ItemResource> items;  // the items that were read already
};
QXMenuMgr* gQXMenuMgr;
void MakeMenusOnce();

uint32_t ReadWord(const uint8_t* bytes) {
    // Each byte is widened before its shift, so that a high first byte can't run into the sign bit
    // of an int. The bytes 0, 0, 1, 2 give 258.
    return uint32_t{bytes[0]} << 24 | uint32_t{bytes[1]} << 16 | uint32_t{bytes[2]} << 8 | bytes[3];
}

// Null when there is no such item.
const ItemResource* LoadMenuItem(int32_t item) {
    constexpr uint32_t kHeader = 12;
    if (item <= 0 || item >= kAppMenuItems || !MGApp() || !MGApp()->GetAppResFile()) return nullptr;
    // Ensures that gQXMenuMgr exists. It is set even if the menu list can't be made, so the items
    // can be kept in any case.
    MakeMenusOnce();
    auto& items = gQXMenuMgr->items;
    const auto known = items.find(item);
    if (known != items.end()) return &known->second;
    const uint8_t* bytes = nullptr;
    uint32_t size = 0;
    RFReader file(MGApp()->GetAppResFile());
    // Items count from 1 and resources from 0: item 1185 is in resource 1184. A failure isn't
    // remembered, so the next request reads and warns again.
    if (file.GetPtr(FourCC("MItm"), item - 1, &bytes, &size) || size < kHeader) {
        DbgMsg(kDWarnInternal) << "MenuItemResource " << item - 1 << " not found";
        return nullptr;
    }
    // The size was checked against the header above, so the subtraction can't wrap. The text ends
    // at the stated length, at the end of the resource or at what a length byte can hold: a stated
    // 300 in a resource of 20 bytes gives 8.
    const uint32_t length = std::min({ReadWord(bytes + 8), size - kHeader, uint32_t{255}});
    ItemResource& made = items[item];
    made.flags = ReadWord(bytes);
    made.text[0] = static_cast<char>(length);
    made.text.append(reinterpret_cast<const char*>(bytes) + kHeader, length);
    return &made;
}

void Store(int32_t menuID, BaseMenu* menu) {
    DisposeMenu(gMenuManager.GetMenu(menuID));
    gMenuManager.StoreMenu(menuID, menu);
}

MgErr AppendDefinedItem(BaseMenu* menu, int32_t number) {
    constexpr int32_t kShowsPalette = 745;
    constexpr uint32_t kShortcutData = FourCC("MKey");
    const ItemResource* const resource = LoadMenuItem(number);
    // The menu is still built, just without this item.
    if (!resource) return kErrNone;  // reported by LoadMenuItem
    uint8_t name[256], tag[256];
    MenuShortcut shortcut;
    ParseMenuItemText(resource->Text(), name, tag, &shortcut);
    // Chinese input methods use Control and the space bar themselves.
    if (number == kShowsPalette && ApplicationLanguageCode == kLanguageSimplifiedChinese &&
        shortcut.virtualKey == vkAscii && shortcut.character == ' ')
        shortcut.menuModifiers |= kShiftModifier;
    BaseMenuItem* item = nullptr;
    if (const MgErr err = NewListMenuItem(&item, name, uint64_t(number), tag[0] ? tag : nullptr)) return err;
    if (shortcut.virtualKey) {
        item->SetShortcut(&shortcut);
        // ApplyCustomShortcuts clears this data when it gives the item a key of the user's.
        item->SetData(&shortcut, sizeof(shortcut), kShortcutData);  // users may change the other one
    }
    item->SetEnabled(resource->flags & kItemEnabled);
    item->SetChecked(resource->flags & kItemChecked);
    return MenuInsertItem(menu, item, kLastMenuItem);
}

// Once the list exists this returns at once, so functions that InitQXMenus uses may call it again.
// If Init fails, the manager stays and the next call tries again.
void MakeMenusOnce() {
    constexpr int32_t kMenus = 1000;
    if (gQXMenuMgr && gMenuManager.GetMenuList()) return;
    if (!gQXMenuMgr) gQXMenuMgr = new QXMenuMgr;
    // Init takes the highest number, not the count: 999 for the 1000 entries of types.
    if (gMenuManager.Init(gQXMenuMgr, kMenus - 1)) {
        DbgMsg(kDWarn) << "Failed to allocate active menu list. Application out of memory.";
        return;
    }
    gQXMenuMgr->types.assign(kMenus, kFreeMenuID);
    InitQXMenus();
}

}  // namespace

void ShutDownQXMenuMgr() {
    if (!gQXMenuMgr) return;
    // The manager must outlive the menus, since MenuReleased reaches its types.
    gMenuManager.DisposeAllMenus();
    ReleasePlotPalettes();
    delete std::exchange(gQXMenuMgr, nullptr);
}

BaseMenu** MenuMgrGetMenuList() {
    MakeMenusOnce();
    return gMenuManager.GetMenuList();
}
BaseMenu* MenuMgrGetMenu(int32_t id) {
    MakeMenusOnce();
    return gMenuManager.GetMenu(id);
}
int32_t MenuMgrCountMenus() {
    MakeMenusOnce();
    return int32_t(gQXMenuMgr->types.size());
}

int32_t AllocMenuID(uint32_t type) {
    constexpr int32_t kMore = 500, kNone = -1;
    MakeMenusOnce();
    std::vector<uint32_t>& types = gQXMenuMgr->types;
    const auto free = std::find(types.begin() + kFirstDynamicMenu, types.end(), kFreeMenuID);
    // Taken before the resize below, which invalidates the iterator. With no free number it is the
    // old size, the first new number: from 1000 entries, id is 1000 and the new highest number
    // 1499.
    const auto id = static_cast<int32_t>(free - types.begin());
    if (free == types.end()) {
        DbgMsg(kDPrintf) << "ran out of menus -- growing table";
        // Comes before types grows, so that a failure leaves the list of types as it was.
        if (gMenuManager.ReallocAllMenus(id + kMore - 1)) return kNone;
        types.resize(types.size() + kMore);
    }
    // The type must not be kFreeMenuID, or the next call would hand out the same number again.
    types[size_t(id)] = type;
    return id;
}
void FreeMenuID(int32_t id, bool evenFixed) {
    if (evenFixed || id >= kFirstDynamicMenu) SetMenuIDType(id, kFreeMenuID);
}
uint32_t GetMenuIDType(int32_t id) {
    // The count is asked for before gQXMenuMgr is used, because that call creates it. Numbers
    // outside the list count as free.
    return id >= 0 && id < MenuMgrCountMenus() ? gQXMenuMgr->types[size_t(id)] : uint32_t{kFreeMenuID};
}
bool SetMenuIDType(int32_t id, uint32_t type) {
    if (id < 0 || id >= MenuMgrCountMenus()) return false;
    gQXMenuMgr->types[size_t(id)] = type;
    return true;
}

void GetAppMenuItemName(int32_t item, PStr text) {
    const ItemResource* const resource = LoadMenuItem(item);
    // The caller's buffer needs 256 bytes, for the length byte and up to 255 characters.
    text[0] = 0;
    if (resource) PStrCpy(text, resource->Text());
}
void ParseAppMenuItemText(ConstPStr text, PStr name, PStr tag) {
    ParseMenuItemText(text, name, tag, nullptr);
}

MgErr MakeAppMenu(int32_t menuID) {
    const MenuDefinition* const definition = FindMenuDefinition(menuID);
    if (!definition) return kErrBadArg;
    uint8_t title[256];
    GetAppMenuItemName(definition->titleItem, title);
    ParseAppMenuItemText(title, title, nullptr);
    BaseMenu* menu = nullptr;
    const bool isBar = menuID <= kLastMenuBar;
    // If this fails, the menu that had the number before is still in place.
    if (const MgErr err = isBar ? NewMenuBar(&menu, title, menuID) : NewListMenu(&menu, title, menuID)) return err;
    // Stored before it has items: if one of them fails below, the menu stays in the list with
    // those added so far.
    Store(menuID, menu);
    for (const uint16_t item : definition->items)
        if (const MgErr err = AppendDefinedItem(menu, item)) return err;
    return kErrNone;
}
MgErr MakeEmptyAppMenu(int32_t menuID, const char* title) {
    uint8_t name[256];
    CToPStr(title, name);
    BaseMenu* menu = nullptr;
    if (const MgErr err = NewListMenu(&menu, name, menuID)) return err;
    Store(menuID, menu);
    return kErrNone;
}
