// The colors of wires by their type alone; GetTDColor knows more.
#pragma once
#include <cstdint>

uint32_t GetTypeCodeWireColor(uint16_t typeCode);  // 0x00RRGGBB; 0 for a type without a colour
