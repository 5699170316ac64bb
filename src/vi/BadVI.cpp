/*
 * Decides from three flag words whether a VI is broken, after taking out the flags that the caller
 * or the VI's context wants ignored.
 */
#include "vi/BadVI.h"

#include "context/QXContext.h"
#include "vi/VI.h"

static constexpr VIFlags kBadByLibrary = viBadVILibrary | viMissesSomething | viUsesBadVI;

bool IsVIBad(const VirtualInstrument& vi, BadReasons reasons) {
    VIFlags bad = viHasErrors | viMissesSomething | viHasBadLinks | viBadVILibrary | viNotReservable | viCodeReleased |
                  viUsesBadVI;
    if (reasons == kOwnBadReasons) bad &= ~viUsesBadVI;
    // Here viUsesBadVI goes too, even for kAnyBadReason.
    if (GetContextFlags(ContextOfVI(&vi)) & kContextIgnoresLibraries) bad &= ~kBadByLibrary;
    return vi.flags & bad || vi.flags4 & vi4Bad || vi.flags6 & vi6Bad;
}
