// What the configuration utility and the assistants for instruments ask of the engine. It has no dialogs of its own for
// them.
#include "mgcore/DebugStream.h"
#include "qxrt/Instruments.h"
#include "server/References.h"

uint32_t OrvelNewDialog(const uint32_t* vi, uint32_t, void*) {
    if (!vi || !ResolveVIRef(*vi))
        DbgMsg(kDPrintf) << "ResolveVIRef: couldn't find " << (vi ? *vi : 0) << " in cookie jar";
    return 0;
}

// Programs run on this machine, which has no address of its own to them.
uint32_t GetTargetStringForAssistant(char*) {
    return 0;
}
