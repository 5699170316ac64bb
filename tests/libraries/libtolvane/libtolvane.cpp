// Takes the place of the transport of data connections: one object that counts.
#include <cstdint>

#include "wuq_shared/zd/pemso/IUnknown.h"

namespace {

class Session final : public IUnknown {
public:
    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultFail; }
    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override { return --references; }
    virtual HResult Reserved3() { return 0; }
    virtual HResult Reserved4() { return 0; }
    virtual HResult Start() { return starts++, 0; }
    uint32_t references = 0;
    int32_t starts = 0;
} gSession;
int32_t gSockets;

}  // namespace

extern "C" {
HResult NewTrevanoSession(IUnknown** session) {
    gSession.references = 1;
    return *session = &gSession, 0;
}
void TrevanoSocketStartup() {
    gSockets++;
}
void TrevanoSocketCleanup() {
    gSockets--;
}
// For tests: references, and above 16 bits starts, and above 32 those who use sockets.
int64_t TrevanoState() {
    return int64_t{gSockets} << 32 | int64_t{gSession.starts} << 16 | gSession.references;
}
}
