// What the flags and the state of a VI mean to those who load, run or show it. UI thread only.
#pragma once
#include <cstdint>

class VirtualInstrument;

constexpr uint16_t kNoShortcutMenus = 0x80;  // a bit of windowFlags: controls have no shortcut menus of their own

bool IsReservable(const VirtualInstrument& vi);         // a program can reserve the VI to call it
bool IsDebugCapable(const VirtualInstrument& vi);       // the VI's code can stop at each node
bool NeedsPanelData(const VirtualInstrument& vi);       // the panel's values are needed while it isn't loaded, too
bool IsMalleableInstance(const VirtualInstrument* vi);  // the VI was made for the types of a caller

// The state in bits whose numbers windows and remote clients know.
uint32_t GetVIStateBits(const VirtualInstrument& vi);
