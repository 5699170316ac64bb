// Arrays of long strings, and their conversion from and to packed lists of short ones.
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringsPriv.h"

static size_t ArraySize(int32_t n) { return offsetof(LStrArray, elt) + static_cast<size_t>(n) * sizeof(LStrHandle); }

MgErr LStrArraySetSize(LStrArrayHandle* var, int32_t n) {
    if (!var || n < 0) return kErrBadArg;
    // The array's own count is the loop variable, lowered after each disposal, so it ends at n:
    // from 5 to 3, elements 4 and 3 go.
    if (*var)
        for (int32_t& count = (**var)->cnt; count > n; count--)
            DSDisposeHandleVar(reinterpret_cast<UHandle*>(&(**var)->elt[count - 1]));
    if (!n) return DSDisposeHandleVar(reinterpret_cast<UHandle*>(var));
    const int32_t kept = *var ? (**var)->cnt : 0;
    if (MgErr err = DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(var), ArraySize(n))) return err;
    // An array that has grown in steps has some room behind its elements, with any contents.
    memset(&(**var)->elt[kept], 0, static_cast<size_t>(n - kept) * sizeof(LStrHandle));
    (**var)->cnt = n;
    return kErrNone;
}

MgErr CPStrToLStrArray(CPStrHandle list, LStrArrayHandle* var) {
    // A null list gives an array with a count of 0, not a null array.
    return CPStrToLStrArrayN(list, list && *list ? (*list)->cnt : 0, var);
}

MgErr CPStrToLStrArrayN(CPStrHandle list, int32_t n, LStrArrayHandle* var) {
    if (!var) {
        DbgMsg(kDWarn) << "Null not allowed";
        return kErrGeneric;
    }
    if (n < 0 || (n > 0 && (!list || !*list || n > (*list)->cnt))) return kErrBadArg;
    auto made = reinterpret_cast<LStrArrayHandle>(DSNewHClr(ArraySize(n)));
    if (!made) return kErrNoMemory;
    (*made)->cnt = n;
    size_t offset = offsetof(CPStr, str);
    for (int32_t i = 0; i < n; i++) {
        // The address is formed anew from the handle in each round, so no pointer into the list is
        // held across LStrFromPtr's allocations.
        const uint8_t* element = *reinterpret_cast<UHandle>(list) + offset;
        if (MgErr err = LStrFromPtr(&(*made)->elt[i], element[0], element + 1)) {
            // The count has been n from the start, so this also walks the elements not yet filled,
            // which DSNewHClr left null.
            LStrArraySetSize(&made, 0);
            return err;
        }
        offset += element[0] + 1;
    }
    // The old array goes once the new one is complete, so a failure leaves the variable as it was.
    LStrArraySetSize(var, 0);
    *var = made;
    return kErrNone;
}

MgErr LStrArrayToCPStr(const LStrArrayHandle* var, int32_t n, CPStrHandle* list) {
    if (!var || !list || n < 0) return kErrBadArg;
    if (!n || !*var) return DSDisposeHandleVar(reinterpret_cast<UHandle*>(list));
    if (n > (**var)->cnt) return kErrBadArg;
    // Both passes below take their lengths from here, so the size reserved matches what is
    // written. Longer texts are cut without an error.
    const auto textOf = [&](int32_t i) {
        TextView text = ViewOf((**var)->elt[i]);
        if (text.length > kMaxPStrLength) text.length = kMaxPStrLength;
        return text;
    };
    size_t size = offsetof(CPStr, str);
    // Each string takes a length byte and its text: "ab", "" and a text of 300 bytes need 3 + 1 +
    // 256 = 260.
    for (int32_t i = 0; i < n; i++) size += 1 + static_cast<size_t>(textOf(i).length);
    if (MgErr err = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(list), size)) return err;
    (**list)->cnt = n;
    uint8_t* to = (**list)->str;
    for (int32_t i = 0; i < n; i++) {
        const TextView text = textOf(i);
        *to++ = static_cast<uint8_t>(text.length);
        if (text.length) memcpy(to, text.bytes, static_cast<size_t>(text.length));
        to += text.length;
    }
    return kErrNone;
}
