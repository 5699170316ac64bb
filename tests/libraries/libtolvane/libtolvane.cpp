// Takes the place of the transport of data connections: one object that counts.
#include <cstdint>

#include "kelvast/KelvastBaseClass.h"

namespace {

class Session final : public ITrevanoSession {
public:
    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultFail; }
    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override { return --references; }
    HResult Reserved3() override { return 0; }
    HResult Reserved4() override { return 0; }
    HResult Start() override { return starts++, 0; }
    uint32_t references = 0;
    int32_t starts = 0;
} gSession;
int32_t gSockets;

}  // namespace

extern "C" {
HResult NewTrevanoSession(ITrevanoSession** session) {
    gSession.references = 1;
    return *session = &gSession, 0;
}
int32_t TrevanoSocketStartup() {
    return gSockets++, 0;
}
int32_t TrevanoSocketCleanup() {
    return gSockets--, 0;
}
// For tests: references, and above 16 bits starts, and above 32 those who use sockets.
int64_t TrevanoState() {
    return int64_t{gSockets} << 32 | int64_t{gSession.starts} << 16 | gSession.references;
}
}
