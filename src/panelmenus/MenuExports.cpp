/*
 * Looks up the text of a run-time menu's item, measures whether a short name fits, and answers a
 * few other calls with fixed results. The lookup resolves the menu and copies the text under one
 * lock.
 */
#include <algorithm>
#include <cstring>

#include "QXManager/Fonts.h"
#include "menus/BaseMenu.h"
#include "menus/MenuManager.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/MenuRefs.h"
#include "qxrt/Menus.h"

const uint32_t gDisplayFormatMenuItems[4] = {237, 238, 239, 240};

MgErr RTMGetMenuItemString(const uint32_t* menu, LStrHandle tag, uint8_t marked, LStrHandle* text) {
    if (!menu || !tag || !text) return kErrBadArg;
    // The text is copied here under the lock; the output handle is made from the copy after the
    // lock is released.
    uint8_t name[256] = {};
    {
        const MenuTreeLock lock;
        MenuRef* const ref = ResolveMenuRef(*menu);
        int32_t position = 0;
        const BaseMenu* const found = ref ? FindRTMItem(ref->GetMenu(false), Trimmed(tag), &position) : nullptr;
        if (!found) return kErrBadArg;
        MenuGetItemText(found, position, name, marked);
    }
    return StdStringToLStrHandleSafe(PStrToStdString(name), text);
}
MgErr RTMGetDefaultMenuShortcut() {
    return kErrBadArg;
}

int32_t CheckShortNameSize(const char* text, int32_t length) {
    constexpr int32_t kRoom = 87, kLongest = 255;
    // A missing text counts as fitting. Other lengths are clamped to 0 to 255 before measuring.
    if (!text) return 1;
    const int32_t font = gMenuSettings.labelFont >= 0 ? gMenuSettings.labelFont : gStandardFonts.application;
    Point32 size = {};
    TMeasureText(reinterpret_cast<const uint8_t*>(text), std::clamp(length, 0, kLongest), font, &size);
    return size.h < kRoom;
}

int32_t ProgrammaticFind() {
    return 0;
}
void ProgrammaticFindHiliteResult() {}
