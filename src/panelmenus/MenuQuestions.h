// Questions of compiled code about the items of a menu. kErrNoMenu: the reference is to no menu. Text handles for
// answers may be null before the call. Any thread.
#pragma once
#include "qxrt/Strings.h"

typedef struct {
    uint8_t shift, menuKey;
    LStrHandle key;  // the key's name, or its character
} MenuKeyCluster;
MgErr RTMGetMenuItemInfo(uint32_t menu, LStrHandle tag, LStrHandle* name, uint8_t* enabled, uint8_t* checked,
                         MenuKeyCluster* key, LStrArrayHandle* below);  // without a tag: about the menu itself
MgErr RTMGetMenuShortcutInfo(uint32_t menu, const MenuKeyCluster* key, LStrHandle* tag, LStrHandle* path);
