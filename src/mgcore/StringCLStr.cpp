// Packed lists of long strings: a 32-bit count, then length and text of each, filled up to a multiple of four bytes.
#include "mgcore/DebugStream.h"
#include "mgcore/StringsPriv.h"

LStrPtr CLStrIndex(CLStr* list, int32_t i) {
    if (!list) {
        DbgMsg(kDAbort) << "invalid buffer passed to CLStrIndex";
        return nullptr;
    }
    uint8_t* element = list->str;
    for (int32_t last = list->cnt - 1; i > 0 && last > 0; i--, last--) {
        int32_t length;
        memcpy(&length, element, sizeof length);
        element += kLStrHeaderSize + ((static_cast<size_t>(length) + 3) & ~size_t{3});
    }
    return reinterpret_cast<LStrPtr>(element);
}
