// Nodes whose text another language's server runs; see linker/ScriptLinks.h. Compiled code keeps a table for each and
// calls these routines.
#pragma once
#include "qxrt/ErrorClusters.h"

class ScriptDLLObj;

struct ScriptTerminal {
    uint32_t data;  // the offset of its value in the data space
    uint32_t type;  // the index in the map of the data space
    const char* name;
    uint32_t flags;  // bit 0: an output
    uint32_t reserved;
};
struct ScriptNodeTable {
    static constexpr uint32_t kTag = 0x42545253;  // "SRTB"
    uint32_t tag, reserved;
    uint64_t instance;     // the server's number for it; 0 while there is none
    ScriptDLLObj* server;  // the linker writes it
    uint32_t script;       // the offset of the text
    int32_t terminalCount;
    ScriptTerminal terminals[1];
};
static_assert(sizeof(ScriptTerminal) == 24 && offsetof(ScriptNodeTable, terminals) == 32);

void ScriptNodeInitServer(ScriptNodeTable* node);
void ScriptNodeCleanup(ScriptNodeTable* node);
MgErr ScriptNodeExec(DSHeader* program, ScriptNodeTable* node, ErrorCluster* error, uint32_t trace);
