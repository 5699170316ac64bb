/*
 * Gives out numbers for menus and finds the objects behind them again. NewMenuRef stores a MenuRef
 * under a new cookie, ResolveMenuRef turns the cookie back into the pointer, and MenuRefRelease
 * deletes the object together with its cookie. Of the two kinds of menu here, one is a shortcut
 * menu that is changed in place, while the other has no local menu and refuses local changes. The
 * helpers at the end convert texts and shortcuts between the form that programs use and the form
 * that menus use.
 */
#include "panelmenus/MenuRefs.h"

#include <utility>

#include "menus/BaseMenu.h"
#include "menus/MenuManager.h"
#include "mgcore/CookieManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"
#include "objmgr/RefnumPredicates.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/RunTimeMenus.h"
#include "qxrt/Errors.h"
#include "qxrt/Strings.h"
#include "tdcore/TDOMIdImp.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/Input.h"

namespace {

// Each cookie owns the MenuRef that it stands for, so whoever disposes of a cookie must also
// delete the pointer that it gives back.
CookieJar<MenuRef*> gRefs;

std::string TagAt(const BaseMenu* menu, int32_t position) {
    uint8_t tag[256];
    MenuGetItemTag(menu, position, tag);
    return PStrToStdString(tag);
}

// Works on the caller's menu and keeps a clone of its first state. The clone shows which tags are
// the application's, even after their items have been deleted from the menu. The destructor
// disposes of the clone only, never of m_menu.
class PopUpRef final : public MenuRef {
public:
    PopUpRef(BaseMenu* menu, uint32_t appItemSection, const ObjectHeap* panel)
        : m_menu(menu), m_original(CloneMenu(menu, 0)), m_appItemSection(appItemSection), m_panel(panel) {}
    ~PopUpRef() override { DisposeMenu(m_original); }
    bool IsShortcutMenuOf(const VirtualInstrument& vi) const override { return m_panel && vi.GetFPHeap() == m_panel; }

    BaseMenu* GetMenu(bool) override { return m_menu; }
    bool TakesShortcuts() const override { return false; }
    bool MayChange(const BaseMenu* submenu) const override { return !IsApplicationMenu(submenu); }
    bool IsAppItem(const std::string& tag) const override {
        return RTMReservedTagIndex(tag) == kSeparatorTag || Original(tag);
    }
    MgErr Insert(BaseMenu* menu, MenuTags* tags, ProgramMenuItem* item, int32_t* behind) override {
        if (RTMReservedTagIndex(item->tag) == kSeparatorTag) return MenuInsertSeparator(menu, *behind);
        for (int32_t i = 1; !item->tag.empty() && i <= menu->Count(); i++) {
            if (!StdStringCaseEqual(TagAt(menu, i), item->tag)) continue;
            MenuDeleteItem(menu, i);  // moves the item: it is deleted here, and inserted below
            // Frees the tag, or InsertOwnItem would add a number to it. The deletion also shifts
            // the place to insert: with *behind 5 and the item found at 3, *behind becomes 4; if
            // it was found at 7, *behind stays 5.
            tags->Remove(item->tag);
            *behind -= i <= *behind;
            break;
        }
        // A tag from the clone brings the application's item back with its own name, and the name
        // that the program gave is ignored.
        const BaseMenuItem* const from = Original(item->tag);
        return from ? InsertAppItem(menu, *from, *behind) : InsertOwnItem(menu, tags, item, *behind);
    }
    void Delete(BaseMenu* menu, int32_t position) override { MenuDeleteItem(menu, position); }
    MgErr MakeSubMenu(BaseMenu* menu, int32_t position, BaseMenu** submenu) override {
        *submenu = MakeObjHMenu(menu, position, kProgramItems);
        return *submenu ? MgErr{kErrNone} : MgErr{kErrNoMemory};
    }

private:
    // Null: it wasn't in the menu at first, or a program has made it.
    const BaseMenuItem* Original(const std::string& tag) const {
        int32_t position = 0;
        const BaseMenu* const owner = FindRTMItem(m_original, tag, &position);
        const BaseMenuItem* const item = owner ? owner->At(position) : nullptr;
        // The menu may have had items of a program before it was cloned; their menu ID keeps them
        // from being taken for the application's.
        return item && item->GetMenuID() != kProgramItems ? item : nullptr;
    }
    MgErr InsertAppItem(BaseMenu* menu, const BaseMenuItem& from, int32_t behind) const {
        // Inserts another clone, so that m_original keeps its item and can supply it again after
        // the next deletion.
        BaseMenuItem* const item = from.Clone();
        if (!item->GetCommand()) item->SetCommand(m_appItemSection);
        return MenuInsertItem(menu, item, behind);
    }
    static MgErr InsertOwnItem(BaseMenu* menu, MenuTags* tags, ProgramMenuItem* item, int32_t behind) {
        // The tag may get a number here, and item->tag carries the final one back to the caller.
        if (!item->tag.empty()) item->tag = tags->MakeUnique(item->tag);
        BaseMenuItem* made = nullptr;
        uint8_t name[256], tag[256];
        CToPStr(item->name.c_str(), name);
        CToPStr(item->tag.c_str(), tag);
        if (MgErr err = NewListMenuItem(&made, nullptr, 0, tag)) return err;
        AsListMenuItem(made)->SetName(name, 0);
        made->SetMenuID(kProgramItems);
        return MenuInsertItem(menu, made, behind);
    }

    const MenuLink m_menu;
    BaseMenu* const m_original;  // a copy from the start, with items that the program may put back
    const uint32_t m_appItemSection;
    const ObjectHeap* const m_panel;
};

// A menu that only a viewer on another machine has; changes are sent there.
class ViewersRef final : public MenuRef {
public:
    ViewersRef(VirtualInstrument* vi, uint32_t menu) : m_vi(vi), m_menu(menu) {}
    // The VI may go before the reference does, so the pointer is tested at each call before it is
    // handed out.
    VirtualInstrument* GetVI() const override { return IsValidVI(m_vi) ? m_vi : nullptr; }
    uint32_t GetViewersMenu() const override { return m_menu; }
    BaseMenu* GetMenu(bool) override { return nullptr; }
    bool MayChange(const BaseMenu*) const override { return false; }
    bool IsAppItem(const std::string&) const override { return false; }
    MgErr Insert(BaseMenu*, MenuTags*, ProgramMenuItem*, int32_t*) override { return kErrNoMenu; }
    void Delete(BaseMenu*, int32_t) override {}
    MgErr MakeSubMenu(BaseMenu*, int32_t, BaseMenu**) override { return kErrNoMenu; }

private:
    VirtualInstrument* const m_vi;
    const uint32_t m_menu;
};

}  // namespace

// Takes the object over only on success. If no cookie can be made, the unique_ptr still owns it
// and deletes it on return. The first call creates the jar.
MgErr NewMenuRef(std::unique_ptr<MenuRef> menu, uint32_t* ref) {
    const MenuTreeLock lock;
    *ref = 0;
    if (!gRefs.IsValid() && gRefs.Create()) return kErrNoMemory;
    *ref = gRefs.NewCookie(menu.get());
    if (!*ref) return kErrNoMemory;
    menu.release();
    return kErrNone;
}
// Doesn't lock by itself: a lock taken here would end before the caller could use the pointer.
MenuRef* ResolveMenuRef(uint32_t ref) {
    MenuRef* menu = nullptr;
    return ref && gRefs.IsValid() && !gRefs.GetCookieInfo(ref, &menu) ? menu : nullptr;
}
// Zero and unknown references are ignored, so nothing is deleted for them.
void MenuRefRelease(uint32_t ref) {
    const MenuTreeLock lock;
    MenuRef* menu = nullptr;
    if (ref && gRefs.IsValid() && !gRefs.DisposeCookie(ref, &menu)) delete menu;
}
void DisposeMenuRefs() {
    const MenuTreeLock lock;
    CookieList left;
    if (!gRefs.IsValid()) return;
    // Works from a list of the cookies, because MenuRefRelease takes them out of the jar during
    // the loop. It also takes the lock again, which works since the mutex is recursive.
    if (!gRefs.GetCookieList(&left)) {
        if (CookieListCount(&left)) DbgMsg(kDWarnInternal) << "Menu references still remain in CleanUpRTMenu.";
        for (int32_t i = 0; i < CookieListCount(&left); i++) MenuRefRelease(CookieListGetAt(&left, i));
        CookieListDispose(&left);
    }
    gRefs.Dispose();
}
bool IsMenuRef(uint32_t ref) {
    return ref && gRefs.IsValid() && gRefs.IsACookie(ref);
}
static const RefnumTest gMenuTest({kRefnumMenu}, [](int64_t, int64_t ref, int64_t) -> int64_t {
    return IsMenuRef(static_cast<uint32_t>(ref));
});
MgErr NewPopUpMenuRef(BaseMenu* menu, uint32_t appItemSection, ObjectHeap* heap, BasicObject*, uint32_t* ref) {
    *ref = 0;
    // A null menu is refused before the PopUpRef is made, whose constructor clones it.
    return menu ? NewMenuRef(std::make_unique<PopUpRef>(menu, appItemSection, heap), ref) : MgErr{kErrBadArg};
}
MgErr NewViewersMenuRef(VirtualInstrument* vi, uint32_t menu, uint32_t* ref) {
    *ref = 0;
    // A viewer's reference of 0 is refused, since GetViewersMenu uses 0 to say that the menu isn't
    // a viewer's.
    return menu ? NewMenuRef(std::make_unique<ViewersRef>(vi, menu), ref) : MgErr{kErrBadArg};
}

MgErr OutText(const std::string& text, LStrHandle* out) {
    return out ? StdStringToLStrHandleSafe(text, out) : MgErr{kErrNone};
}
std::string Trimmed(LStrHandle text) {
    std::string trimmed = LStrHandleToStdString(text);
    // For a text of spaces only, the search gives npos and erase removes everything. Spaces at the
    // end stay.
    trimmed.erase(0, trimmed.find_first_not_of(' '));
    return trimmed;
}

bool ShortcutFromCluster(const MenuKeyCluster& cluster, MenuShortcut* shortcut) {
    const std::string key = Trimmed(cluster.key);
    *shortcut = {};
    // No key means no shortcut, which is valid; the modifiers in the cluster are then ignored.
    if (key.empty()) return true;
    uint32_t code = RTMKeyNameToKeyCode(key);
    if (!code) code = RTMKeyNameToKeyCode(key, kLanguageEnglish);  // programs may use the English name
    // A text that is no key name in either language counts as a character, so the key becomes
    // vkAscii and the character is stored beside it.
    shortcut->virtualKey = code ? code : uint32_t{vkAscii};
    if (shortcut->virtualKey == vkAscii) shortcut->character = ShortcutCharacter(key);
    if (cluster.shift) shortcut->menuModifiers |= kShiftModifier;
    if (cluster.menuKey) shortcut->menuModifiers |= kMenuModifier;
    const bool isFunctionKey = (shortcut->virtualKey >= vkF1 && shortcut->virtualKey <= vkF12) ||
                               (shortcut->virtualKey >= vkF13 && shortcut->virtualKey <= vkF24);
    // Shift alone isn't enough: a letter needs the menu key, while a function key may stand alone.
    // When the answer is false, *shortcut has been filled all the same, so callers must test the
    // result.
    if (cluster.menuKey || isFunctionKey) return true;
    DbgMsg(kDPrintf) << "Attempting to programmatically generate invalid menu shortcut.";
    return false;
}
void ShortcutToCluster(const MenuShortcut& shortcut, MenuKeyCluster* cluster) {
    cluster->shift = (shortcut.menuModifiers & kShiftModifier) != 0;
    cluster->menuKey = (shortcut.menuModifiers & kMenuModifier) != 0;
    char key[256] = "";
    // Without a virtual key the text stays empty, so a default MenuShortcut clears the cluster.
    if (shortcut.virtualKey) AppendShortcutKeyText(&shortcut, key, false);
    StdStringToLStrHandleAssign(key, &cluster->key);
}
