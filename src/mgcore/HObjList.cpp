// Lists of object pointers. The handle's size is a multiple of 16 bytes, so that it changes with every other entry.
#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Numerics.h"
#include "mgcore/Sorting.h"

namespace {

constexpr size_t kGranule = 16;

UHandle AsHandle(HObjListHandle list) { return reinterpret_cast<UHandle>(list); }
size_t SizeOf(HObjListHandle list) { return static_cast<size_t>(DSGetHandleSize(AsHandle(list))); }
// Bytes needed for the header and count entries, before any rounding to granules.
size_t SizeFor(int32_t count) { return offsetof(HObjList, obj) + static_cast<size_t>(count) * sizeof(void*); }
size_t RoundedDown(size_t size) { return size / kGranule * kGranule; }

bool IsNull(HObjListHandle list, const char* function) {
    if (list) return false;
    DbgMsg(kDAbort) << function << ": no list";
    return true;
}

}  // namespace

MgErr HObjListInsert(HObjListHandle list, void* object, int32_t position) {
    if (IsNull(list, "HObjListInsert")) return kErrBadArg;
    const int32_t count = (*list)->cnt;
    // One more granule is enough, as it has room for two 8-byte pointers and an insertion adds
    // one. Rounding down afterwards brings a handle of odd size back to a multiple of 16: 40
    // becomes 48.
    if (const size_t size = SizeOf(list); size < SizeFor(count + 1))
        if (MgErr err = DSSetHSzClr(AsHandle(list), RoundedDown(size + kGranule))) return err;
    // Taken after the resize, which may move the block. Positions outside the list are pinned:
    // with 3 entries, 9 appends and -1 inserts at the front.
    void** at = (*list)->obj + Pin(position, 0, count);
    void** end = (*list)->obj + count;
    // Runs from the last entry down, because source and target overlap; going upwards would
    // overwrite entries before they were moved.
    std::move_backward(at, end, end + 1);
    *at = object;
    (*list)->cnt = count + 1;
    return kErrNone;
}

void* HObjListDelete(HObjListHandle list, int32_t position) {
    if (IsNull(list, "HObjListDelete") || !(*list)->cnt) return nullptr;
    const int32_t count = (*list)->cnt;
    // A position behind the end removes the last entry, a negative one the first.
    void** at = (*list)->obj + Pin(position, 0, count - 1);
    void** end = (*list)->obj + count;
    void* const removed = *at;
    std::move(at + 1, end, at);
    end[-1] = nullptr;
    (*list)->cnt = count - 1;
    const size_t size = SizeOf(list);
    // count is still the old number, so this asks whether more than 4 bytes are spare beyond the
    // old entries. If entries start at byte 8, going from 3 to 2 keeps 32 bytes, and going from 2
    // to 1 shrinks 32 to 16. A failure to shrink is ignored, as the entry is already gone.
    if (size > SizeFor(count) + 4)
        DSSetHandleSize(AsHandle(list), size % kGranule ? RoundedDown(size) : size - kGranule);
    return removed;
}

int32_t HObjListSearch(HObjListHandle list, const void* object) {
    if (IsNull(list, "HObjListSearch")) return -1;
    // Searches from the end, so the last of several equal entries is found. An empty list starts
    // at -1, which is also the answer for no match.
    int32_t i = (*list)->cnt - 1;
    while (i >= 0 && (*list)->obj[i] != object) i--;
    return i;
}

int32_t HObjListSearchDelete(HObjListHandle list, const void* object) {
    if (IsNull(list, "HObjListSearchDelete")) return 0;
    const int32_t i = HObjListSearch(list, object);
    if (i < 0) return 0;
    HObjListDelete(list, i);
    return 1;
}

int32_t HObjListBringToFront(HObjListHandle list, const void* object) {
    if (IsNull(list, "HObjListBringToFront")) return 0;
    const int32_t i = HObjListSearch(list, object);
    if (i < 0) DbgMsg(kDPrintf) << "HObjListBringToFront: object not found!!!";
    // An object that is already in front gives 0 too: the answer tells whether the order changed.
    if (i <= 0) return 0;
    void** objects = (*list)->obj;
    // Keeps the order of the others: A B C with i = 2 becomes C A B.
    std::rotate(objects, objects + i, objects + i + 1);
    return 1;
}

void HObjListSwap(HObjListHandle list, int32_t i, int32_t j) {
    if (IsNull(list, "HObjListSwap")) return;
    const int32_t count = (*list)->cnt;
    if (i < 0 || j < 0 || i >= count || j >= count) {
        DbgMsg(kDAbort) << "HObjListSwap: pos out of range";
        return;
    }
    std::swap((*list)->obj[i], (*list)->obj[j]);
}

MgErr HCompactObjList(HObjListHandle list) {
    if (IsNull(list, "HCompactObjList")) return kErrBadArg;
    void **objects = (*list)->obj, **end = objects + (*list)->cnt;
    // Closes the gaps without changing the order of the remaining objects; the slots left over are
    // then cleared.
    void** rest = std::remove(objects, end, nullptr);
    std::fill(rest, end, nullptr);
    const int32_t count = (*list)->cnt = static_cast<int32_t>(rest - objects);
    // Rounds up to a granule if entries start at byte 8: 2 entries need 24 bytes, and 35 rounded
    // down is 32. An empty list keeps one granule. The handle is never enlarged here.
    const size_t size = std::max(RoundedDown(SizeFor(count) + 11), kGranule);
    return SizeOf(list) > size ? DSSetHandleSize(AsHandle(list), size) : kErrNone;
}
