/*
 * Keeps the table that maps menu IDs to menus, and supplies the font and row height that menus
 * use. Init must create the table before StoreMenu can fill it; lookups before that find nothing.
 * OnMenuDestroyed empties the slot of a menu that goes away, so the table doesn't keep a dangling
 * pointer.
 */
#include "menus/MenuManager.h"

#include "QXManager/Fonts.h"
#include "menus/BaseMenu.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"

MenuManager gMenuManager;
MenuSettings gMenuSettings;

int32_t MenuFont() {
    // A negative setting selects the system font.
    return gMenuSettings.font >= 0 ? gMenuSettings.font : gStandardFonts.system;
}
int32_t GetMenuFontHeight(int32_t font) {
    int16_t ascent = 0, descent = 0, leading = 0;
    if (const MgErr err = TGetFontMetrics(font, &ascent, &descent, &leading)) {
        DbgMsg(kDWarn) << "Error retrieving menu font size. Error code: " << err;
        return 0;
    }
    // The leading is left out; a font that can't be measured has height 0.
    return ascent + descent;
}

MgErr MenuManager::Init(MMClientApp* client, int32_t maxMenuID) {
    m_client = client;
    return ReallocAllMenus(maxMenuID);
}
void MenuManager::DisposeAllMenus() {
    // The table and the client are cleared only after this loop, because OnMenuDestroyed uses
    // both.
    for (int32_t id = 0; m_menus && id <= m_maxMenuID; id++) DisposeMenu(m_menus[id]);
    if (m_menus) DSDisposePtr(reinterpret_cast<UPtr>(m_menus));
    m_menus = nullptr;
    m_maxMenuID = 0;
    m_client = nullptr;
}
MgErr MenuManager::ReallocAllMenus(int32_t newMax) {
    if (m_menus && newMax <= m_maxMenuID) {
        if (newMax < m_maxMenuID) DbgMsg(kDWarnInternal) << "The table of menus only grows.";
        return kErrNone;
    }
    if (newMax < 0) return kErrBadArg;
    // IDs run up to and including newMax, so 10 needs 11 slots. The memory is cleared, which makes
    // the new slots empty, and the old table survives a failed allocation.
    auto* const menus = reinterpret_cast<BaseMenu**>(DSNewPClr((static_cast<size_t>(newMax) + 1) * sizeof(BaseMenu*)));
    if (!menus) return kErrNoMemory;
    for (int32_t id = 0; m_menus && id <= m_maxMenuID; id++) menus[id] = m_menus[id];
    if (m_menus) DSDisposePtr(reinterpret_cast<UPtr>(m_menus));
    m_menus = menus;
    m_maxMenuID = newMax;
    return kErrNone;
}

BaseMenu* MenuManager::GetMenu(int32_t menuID) const {
    return m_menus && menuID >= 0 && menuID <= m_maxMenuID ? m_menus[menuID] : nullptr;
}
// Replaces the pointer only; a menu already in that slot isn't disposed.
void MenuManager::StoreMenu(int32_t menuID, BaseMenu* menu) {
    if (m_menus && menuID >= 0 && menuID <= m_maxMenuID)
        m_menus[menuID] = menu;
    else
        DbgMsg(kDWarn) << "There is no place for menu " << menuID << ".";
}
BaseMenu* MenuManager::FindMenu(WindHandle window) const {
    // A null window is refused, as it would otherwise match a menu that has no window.
    for (int32_t id = 0; m_menus && window && id <= m_maxMenuID; id++)
        if (m_menus[id] && m_menus[id]->window == window) return m_menus[id];
    return nullptr;
}
int32_t MenuManager::GetItemHeight() const {
    return GetMenuFontHeight(MenuFont()) + 2 * kMenuMargin + 2;
}

// A menu that is shown alone may have the number of another one; that stays in the list.
void MenuManager::OnMenuDestroyed(BaseMenu* menu) {
    if (m_client) m_client->MenuReleased(menu->menuID);
    if (menu->menuID > 0 && GetMenu(menu->menuID) == menu) m_menus[menu->menuID] = nullptr;
}
