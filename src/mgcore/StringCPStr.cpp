// Packed lists of short strings: a 32-bit count, then length byte and text of each, back to back.
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringsPriv.h"

namespace {

UHandle AsHandle(CPStrHandle h) { return reinterpret_cast<UHandle>(h); }
bool IsNull(CPStrHandle h) { return !h || !*h; }

// The distance of an element from the start of the list. For index count it is the size of the list.
size_t OffsetOf(const CPStr* list, int32_t index) {
    const uint8_t* element = list->str;
    for (int32_t i = 0; i < index; i++) element += element[0] + 1;
    return static_cast<size_t>(element - reinterpret_cast<const uint8_t*>(list));
}

int32_t Clamped(const CPStr* list, int32_t i) {
    return i >= list->cnt ? (list->cnt > 0 ? list->cnt - 1 : 0) : i < 0 ? 0 : i;
}

// Replaces oldSize bytes at offset by the element p; null removes them. newSize is the size of the handle afterwards.
MgErr Splice(CPStrHandle h, size_t offset, size_t oldSize, ConstPStr p, size_t newSize) {
    uint8_t copy[kMaxPStrLength + 1];  // p may be a part of the list
    const size_t size = p ? PStrCpy(copy, p)[0] + 1 : 0;
    const size_t tail = OffsetOf(*h, (*h)->cnt) - offset - oldSize;
    const auto moveTail = [&] {
        uint8_t* at = *AsHandle(h) + offset;
        memmove(at + size, at + oldSize, tail);
    };
    if (size < oldSize) moveTail();
    if (newSize != static_cast<size_t>(DSGetHandleSize(AsHandle(h))))
        if (MgErr err = DSSetHandleSize(AsHandle(h), newSize))
            if (size > oldSize) return err;  // a list that can't shrink keeps its room
    if (size > oldSize) moveTail();
    memcpy(*AsHandle(h) + offset, copy, size);
    return kErrNone;
}

}  // namespace

int32_t CPStrSize(const CPStr* list) { return static_cast<int32_t>(OffsetOf(list, list->cnt)); }

PStr CPStrIndex(CPStrHandle h, int32_t i) {
    if (IsNull(h)) {
        DbgMsg(kDAbort) << "invalid list passed to CPStrIndex";
        return nullptr;
    }
    return *AsHandle(h) + OffsetOf(*h, Clamped(*h, i));
}

MgErr CPStrInsert(CPStrHandle h, ConstPStr p, int32_t i) { return CPStrInsertEfficient(h, p, i, 1); }

MgErr CPStrInsertEfficient(CPStrHandle h, ConstPStr p, int32_t i, int32_t exact) {
    if (IsNull(h) || !p) {
        DbgMsg(kDWarn) << "Bad inputs to CPStrInsertEfficient";
        return kErrGeneric;
    }
    const int32_t count = (*h)->cnt;
    const size_t needed = OffsetOf(*h, count) + p[0] + 1, size = static_cast<size_t>(DSGetHandleSize(AsHandle(h)));
    const size_t newSize = exact || needed > size ? needed : size;
    if (MgErr err = Splice(h, OffsetOf(*h, i < count ? i : count), 0, p, newSize)) return err;
    (*h)->cnt = count + 1;
    return kErrNone;
}

void CPStrRemove(CPStrHandle h, int32_t i) {
    if (IsNull(h) || (*h)->cnt < 1) {
        DbgMsg(kDAbort) << "invalid list passed to CPStrRemove";
        return;
    }
    const size_t offset = OffsetOf(*h, Clamped(*h, i));
    const size_t size = (*AsHandle(h))[offset] + 1;
    Splice(h, offset, size, nullptr, static_cast<size_t>(DSGetHandleSize(AsHandle(h))) - size);
    (*h)->cnt--;
}

MgErr CPStrReplace(CPStrHandle h, ConstPStr p, int32_t i) {
    if (IsNull(h) || !p || (*h)->cnt < 1) {
        DbgMsg(kDAbort) << "invalid arguments passed to CPStrReplace";
        return kErrBadArg;
    }
    const size_t offset = OffsetOf(*h, Clamped(*h, i));
    const size_t oldSize = (*AsHandle(h))[offset] + 1;
    return Splice(h, offset, oldSize, p, static_cast<size_t>(DSGetHandleSize(AsHandle(h))) - oldSize + p[0] + 1);
}

int32_t CPStrCmp(const CPStr* a, const CPStr* b) {
    const uint8_t *x = a->str, *y = b->str;
    for (int32_t i = 0; i < a->cnt && i < b->cnt; i++, x += x[0] + 1, y += y[0] + 1)
        if (const int32_t difference = PStrCmp(x, y)) return difference;
    return a->cnt - b->cnt;
}
int32_t CPStrEqual(const CPStr* a, const CPStr* b) { return a->cnt == b->cnt && CPStrCmp(a, b) == 0; }

int32_t CPStrFind(CPStrHandle h, ConstPStr p, PStrCompareProc compare) {
    if (IsNull(h) || !p) {
        DbgMsg(kDAbort) << "invalid arguments passed to CPStrFind";
        return -1;
    }
    const uint8_t* element = (*h)->str;
    for (int32_t i = 0; i < (*h)->cnt; i++, element += element[0] + 1)
        if (!compare(p, element)) return i;
    return -1;
}

MgErr CPStrClear(CPStrHandle h) {
    if (IsNull(h)) return kErrBadArg;
    if (MgErr err = DSSetHandleSize(AsHandle(h), sizeof(int32_t))) return err;
    (*h)->cnt = 0;
    return kErrNone;
}

MgErr CPStrSetEmptyCount(CPStrHandle* var, int32_t n) {
    if (!var || n < 0) return kErrBadArg;
    const size_t size = sizeof(int32_t) + static_cast<size_t>(n);
    if (MgErr err = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(var), size)) return err;
    memset(**var, 0, size);
    (**var)->cnt = n;
    return kErrNone;
}
