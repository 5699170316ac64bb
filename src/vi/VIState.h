// What the flags and states of a VI mean for those who load, run or show it. UI thread only.
#pragma once
#include <cstdint>

class VirtualInstrument;

constexpr uint16_t kNoShortcutMenus = 0x80;  // of windowFlags: controls offer nothing by themselves

bool IsReservable(const VirtualInstrument& vi);         // by a program that calls it
bool IsDebugCapable(const VirtualInstrument& vi);       // its code can stop at each node
bool NeedsPanelData(const VirtualInstrument& vi);       // even while its panel is not in memory
bool IsMalleableInstance(const VirtualInstrument* vi);  // made for the types of a caller

// For windows and remote clients, who know the bits by their numbers.
uint32_t GetVIStateBits(const VirtualInstrument& vi);
