// What wires look like, on diagrams and where terminals are explained.
#pragma once
#include <cstdint>

class TDImpPtr;

uint32_t GetTypeCodeWireColor(uint16_t typeCode);  // 0x00RRGGBB; 0 for a type without a colour

struct WireLook {
    uint32_t color;
    int32_t width;  // in pixels. From 3 on it is hollow
};
// Types that exist only while a program is being made are paler when the setting fadeEphemeralWires is on.
WireLook WireLookOf(const TDImpPtr& type);
