// Stand-ins for what is not built yet.
#include "execsupp/CallChain.h"
#include "mgcore/DebugStream.h"

void DPrintfCallChain(const char* label) {
    DbgMsg(kDPrintf) << "DPrintfCallChain: not available: " << label;
}
