// Open menus, for the sources of this folder only.
#pragma once
#include "menus/BaseMenu.h"
#include "menus/MenuManager.h"

constexpr int32_t kFrameInset = 2;

extern bool gMenusAbbreviated;  // rarely used items are hidden, where the settings say so
extern int32_t gBarsTracked;
bool MenusAbbreviated();

// Which item opened the submenu that is open, until it is promoted.
struct MenuItemLink {
    MenuLink menu;
    int32_t position = 0;
};
extern MenuItemLink gOpenedBy;

void OpenSubMenu(BaseMenu* menu, const Rect& itemRect, BaseMenu* submenu, bool below);  // the rectangle is global
void CloseSubMenu(BaseMenu* menu);                                                      // the one that is open from it
void CloseMenuChain(BaseMenu* menu, BaseMenu* returnTo);  // the menu and its open submenus, or null
void DrawExpandRow(const Rect& r, bool highlighted, const ListMenu& menu);
// The item whose name begins as it was typed, or with the tabulator the next one; 0: none.
int32_t TypeAheadSelect(const BaseMenu& menu, const MenuEvent& key, int32_t position);
void ForgetTypeAhead();
void PostMenuHilite(int32_t menuID, int32_t item);
void SendToMenu(BaseMenu* menu, WEvent* event);  // the menu may be gone afterwards
void MenuGoesOrChanges(const BaseMenu* menu);
Rect WToGlobal(WindHandle window, const Rect& r);

// Follows the pull-down that a bar has opened, until something was chosen or the user leaves it.
struct PullDown {
    int32_t code = 0;              // kNextTitle, kPreviousMenu or kCancelMenu when the keys left it; 0: the rest counts
    bool toOtherTitle = false;     // the mouse went there
    int32_t menuID = 0, item = 0;  // 0: nothing was chosen
};
PullDown TrackPullDown(BaseMenu* bar, const Rect& title, bool byKeys);

class PointerShapeScope {  // the arrow over all windows
public:
    PointerShapeScope();
    ~PointerShapeScope();
    PointerShapeScope(const PointerShapeScope&) = delete;
    PointerShapeScope& operator=(const PointerShapeScope&) = delete;

private:
    int32_t m_before;
};
