// Time-based GUIDs: the time, which later changes of the system's clock do not move, and a MAC address of the machine.
#pragma once
#include "mgcore/QXGuid.h"

namespace zd::pemso::osdep {

void GenerateGuid(QXGuidType* guid);  // no two of a process are the same

// The six bytes of a text like "00:1a:...", or six random ones that no adapter can have.
void MakeGuidNode(const wchar_t* mac, uint8_t node[6]);

}  // namespace zd::pemso::osdep
