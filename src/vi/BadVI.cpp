#include "vi/BadVI.h"

#include "vi/VI.h"

bool IsVIBad(const VirtualInstrument& vi, BadReasons reasons) {
    VIFlags bad = MakeVIFlags(0x82400807) | viNotReservable | viCodeReleased | viUsesBadVI;
    if (reasons == kOwnBadReasons) bad &= ~viUsesBadVI;
    return vi.flags & bad || vi.flags4 & MakeVIFlags4(0x4000) || vi.flags6 & MakeVIFlags6(0x2000);
}
