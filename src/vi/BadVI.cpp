#include "vi/BadVI.h"

#include "context/QXContext.h"
#include "vi/VI.h"

static constexpr VIFlags kBadByLibrary = viBadVILibrary | viMissesSomething | viUsesBadVI;

bool IsVIBad(const VirtualInstrument& vi, BadReasons reasons) {
    VIFlags bad = MakeVIFlags(0x80400807) | viBadVILibrary | viNotReservable | viCodeReleased | viUsesBadVI;
    if (reasons == kOwnBadReasons) bad &= ~viUsesBadVI;
    if (GetContextFlags(ContextOfVI(&vi)) & kContextIgnoresLibraries) bad &= ~kBadByLibrary;
    return vi.flags & bad || vi.flags4 & MakeVIFlags4(0x4000) || vi.flags6 & MakeVIFlags6(0x2000);
}
