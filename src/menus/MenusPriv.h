// Functions for open menus that only the sources of this folder use.
#pragma once
#include "menus/BaseMenu.h"
#include "menus/MenuManager.h"

constexpr int32_t kFrameInset = 2;

extern bool gMenusAbbreviated;  // rarely used items are hidden now
extern int32_t gBarsTracked;
bool MenusAbbreviated();

// The item from which the open submenu was opened, until that item is marked as used.
struct MenuItemLink {
    MenuLink menu;
    int32_t position = 0;
};
extern MenuItemLink gOpenedBy;

void OpenSubMenu(BaseMenu* menu, const Rect& itemRect, BaseMenu* submenu, bool below);  // itemRect is global
// Closes the submenu that is open from the menu.
void CloseSubMenu(BaseMenu* menu);
void CloseMenuChain(BaseMenu* menu, BaseMenu* returnTo);  // closes the menu, which may be null, and its open submenus
void DrawExpandRow(const Rect& r, bool highlighted, const ListMenu& menu);
// The item whose name begins with the typed text, or with the tabulator key the next one; 0 when there is none.
int32_t TypeAheadSelect(const BaseMenu& menu, const MenuEvent& key, int32_t position);
void ForgetTypeAhead();
void PostMenuHilite(int32_t menuID, int32_t item);
void SendToMenu(BaseMenu* menu, WEvent* event);  // the menu may have been deleted afterwards
void MenuGoesOrChanges(const BaseMenu* menu);
Rect WToGlobal(WindHandle window, const Rect& r);

// Handles the pull-down of a bar until something is chosen or the user leaves it.
struct PullDown {
    // kNextTitle, kPreviousMenu or kCancelMenu if it was left by the keys; 0: see the other fields.
    int32_t code = 0;
    bool toOtherTitle = false;     // the mouse has moved to another title
    int32_t menuID = 0, item = 0;  // 0: nothing was chosen
};
PullDown TrackPullDown(BaseMenu* bar, const Rect& title, bool byKeys);

class PointerShapeScope {  // shows the arrow cursor over all windows
public:
    PointerShapeScope();
    ~PointerShapeScope();
    PointerShapeScope(const PointerShapeScope&) = delete;
    PointerShapeScope& operator=(const PointerShapeScope&) = delete;

private:
    int32_t m_before;
};
