// What compiled code asks about the items of a menu. 1160 for a reference to nothing. Handles of texts that come out
// may be null before. Any thread.
#pragma once
#include "qxrt/Strings.h"

typedef struct {
    uint8_t shift, menuKey;
    LStrHandle key;  // its name, or its character
} MenuKeyCluster;
MgErr RTMGetMenuItemInfo(uint32_t menu, LStrHandle tag, LStrHandle* name, uint8_t* enabled, uint8_t* checked,
                         MenuKeyCluster* key, LStrArrayHandle* below);  // no tag: of the menu itself
MgErr RTMGetMenuShortcutInfo(uint32_t menu, const MenuKeyCluster* key, LStrHandle* tag, LStrHandle* path);
