// The list of menus with numbers, and the settings for all menus.
#pragma once
#include "menus/Menus.h"

class MMClientApp {  // the owner of the numbers
public:
    virtual void MenuReleased(int32_t menuID) = 0;  // -1: the menu had no number

protected:
    ~MMClientApp() = default;
};

// Numbers start at 1. Menus in this list are deleted with the manager.
class MenuManager {
public:
    MgErr Init(MMClientApp* client, int32_t maxMenuID);
    void DisposeAllMenus();
    BaseMenu* GetMenu(int32_t menuID) const;
    void StoreMenu(int32_t menuID, BaseMenu* menu);
    BaseMenu** GetMenuList() { return m_menus; }  // null before Init
    int32_t GetMaxMenuID() const { return m_maxMenuID; }
    MgErr ReallocAllMenus(int32_t newMax);  // makes room for more menus
    BaseMenu* FindMenu(WindHandle window) const;
    int32_t GetItemHeight() const;  // the height of titles in bars

    void OnMenuDestroyed(BaseMenu* menu);

    bool inactive = false;                         // no item can be chosen
    bool allowDisabled = false;                    // disabled items can be highlighted
    uint32_t textColor = 0, backColor = 0xFFFFFF;  // for black-and-white displays

private:
    MMClientApp* m_client = nullptr;
    BaseMenu** m_menus = nullptr;
    int32_t m_maxMenuID = 0;
};
extern MenuManager gMenuManager;

struct MenuSettings {
    int32_t font = -1;       // -1: the system's font
    int32_t labelFont = -1;  // for names of icons; -1: the application's font
    // Colors of menus and bars.
    uint32_t fill = 0x100002E, text = 0x100002D, barFill = 0x1000030, barText = 0x100002F;
    bool hotMenus = true;            // a click opens a menu that stays open; otherwise the button has to be held
    bool abbreviates = false;        // hides rarely used items
    bool promotes = true;            // shows rarely used items once they have been chosen
    bool cancelsOnDisabled = false;  // Enter on a disabled item closes the menu
    bool passesClicks = true;        // a click that closes a menu also goes to the window under the mouse
};
extern MenuSettings gMenuSettings;
int32_t MenuFont();
int32_t GetMenuFontHeight(int32_t font);
constexpr int32_t kMenuMargin = 2;
