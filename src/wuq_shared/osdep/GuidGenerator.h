// Makes time-based GUIDs from a MAC address of the machine and the time. Later changes of the system's clock don't
// affect that time.
#pragma once
#include "mgcore/QXGuid.h"

namespace zd::pemso::osdep {

void GenerateGuid(QXGuidType* guid);  // unique within the process

// The six bytes of a text such as "00:1a:2b:3c:4d:5e". For other texts six random bytes that no adapter can have.
void MakeGuidNode(const wchar_t* mac, uint8_t node[6]);

}  // namespace zd::pemso::osdep
