// The menus that are known by number, and what all menus share.
#pragma once
#include "menus/Menus.h"

class MMClientApp {  // who owns the numbers
public:
    virtual void MenuReleased(int32_t menuID) = 0;  // -1: it had none

protected:
    ~MMClientApp() = default;
};

// Numbers go from 1; menus that are known by one are deleted with the manager.
class MenuManager {
public:
    MgErr Init(MMClientApp* client, int32_t maxMenuID);
    void DisposeAllMenus();
    BaseMenu* GetMenu(int32_t menuID) const;
    void StoreMenu(int32_t menuID, BaseMenu* menu);
    BaseMenu** GetMenuList() { return m_menus; }  // null before Init
    int32_t GetMaxMenuID() const { return m_maxMenuID; }
    MgErr ReallocAllMenus(int32_t newMax);  // grows
    BaseMenu* FindMenu(WindHandle window) const;
    int32_t GetItemHeight() const;  // of titles in bars

    void OnMenuDestroyed(BaseMenu* menu);

    bool inactive = false;                         // no item can be chosen
    bool allowDisabled = false;                    // disabled ones can be highlighted
    uint32_t textColor = 0, backColor = 0xFFFFFF;  // on black-and-white displays

private:
    MMClientApp* m_client = nullptr;
    BaseMenu** m_menus = nullptr;
    int32_t m_maxMenuID = 0;
};
extern MenuManager gMenuManager;

struct MenuSettings {
    int32_t font = -1;       // -1: the system's
    int32_t labelFont = -1;  // of icons; -1: the application's
    // Fills and texts of menus and bars.
    uint32_t fill = 0x100002E, text = 0x100002D, barFill = 0x1000030, barText = 0x100002F;
    bool hotMenus = true;            // a click opens a menu, which stays; else the button has to be held
    bool abbreviates = false;        // hides rarely used items
    bool promotes = true;            // and shows those that were chosen
    bool cancelsOnDisabled = false;  // Enter on a disabled item closes the menu
    bool passesClicks = true;        // that close a menu to the window under the mouse
};
extern MenuSettings gMenuSettings;
int32_t MenuFont();
int32_t GetMenuFontHeight(int32_t font);
constexpr int32_t kMenuMargin = 2;
