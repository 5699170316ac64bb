// The colors of wires by type code alone; GetTDColor looks at the whole type.
#pragma once
#include <cstdint>

uint32_t GetTypeCodeWireColor(uint16_t typeCode);  // 0x00RRGGBB; 0 when the type has no color
