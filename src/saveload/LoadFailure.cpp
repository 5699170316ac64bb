#include "saveload/LoadFailure.h"

#include "linker/LinkIdentity.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"

void ReportLoadFailure(const LinkIdentity& identity, LoadError error, const LoadState&, uint32_t) {
    DbgMsg(kDPrintf) << "can't load vi:" << identity << ", error code= " << DbgFmtHex("0x%08x", error.loadCode)
                     << ", mgerr= " << error.mgErr;
}
