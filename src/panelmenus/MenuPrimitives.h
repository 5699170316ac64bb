// Functions by which compiled code changes menus. They run on the UI thread, and each answers in the block that it
// gets.
#pragma once
#include "execsys/PostedProcedures.h"
#include "panelmenus/MenuQuestions.h"

struct MenuBlock : PostedProcBlock {
    uint32_t menu;
    MgErr err, localErr;
    void* reserved;  // for operations that answer later
};
struct MenuTrackingBlock : MenuBlock {
    uint8_t enable;
};
enum MenuAfter : int32_t { kAfterMenuTag = 2, kAfterMenuPosition = 4 };
struct InsertMenuItemsBlock : MenuBlock {
    int32_t kind;  // kOneMenuItem: texts; other kinds: arrays of texts
    UHandle names, tags;
    LStrHandle menuTag;  // tag of the item whose submenu is meant; empty: the menu itself
    int32_t after;
    union {
        LStrHandle tag;
        int32_t position;
    } place;
    void* tagsOut;  // the address of a text or an array for the new tags, or null
};
enum MenuItemChoice : int32_t {
    kOneMenuItem = 2,
    kMenuItemArray = 3,
    kOneMenuPosition = 4,
    kMenuPositionArray = 5
};  // other values: all items
struct MenuPositions {
    int32_t count;
    int32_t position[1];
};
struct DeleteMenuItemsBlock : MenuBlock {
    int32_t kind;
    union {
        LStrHandle tag;
        LStrArrayHandle tags;
        int32_t position;
        MenuPositions** positions;
    } items;
    LStrHandle menuTag;
};
struct MenuItemInfoBlock : MenuBlock {
    LStrHandle tag;
    LStrHandle name;  // this and the next three may be null
    const uint8_t *enabled, *checked;
    const MenuKeyCluster* key;
};

uint32_t EnableMenuTracking(PostedProcBlock* block);
uint32_t InsertMenuItems(PostedProcBlock* block);
uint32_t DeleteMenuItems(PostedProcBlock* block);
uint32_t SetMenuItemInfo(PostedProcBlock* block);
void ApplyMenuChange(VirtualInstrument& vi, const struct MenuChange& change);  // for a program on another machine
