#include "vi/BadVI.h"

#include "context/QXContext.h"
#include "vi/VI.h"

static constexpr VIFlags kBadByLibrary = MakeVIFlags(0x2000000) | viMissesSomething | viUsesBadVI;

bool IsVIBad(const VirtualInstrument& vi, BadReasons reasons) {
    VIFlags bad = MakeVIFlags(0x82400807) | viNotReservable | viCodeReleased | viUsesBadVI;
    if (reasons == kOwnBadReasons) bad &= ~viUsesBadVI;
    if (GetContextFlags(ContextOfVI(&vi)) & kContextIgnoresLibraries) bad &= ~kBadByLibrary;
    return vi.flags & bad || vi.flags4 & MakeVIFlags4(0x4000) || vi.flags6 & MakeVIFlags6(0x2000);
}
