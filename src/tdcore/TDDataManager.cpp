/*
 * Counts array elements and copies flat arrays, strings and paths between handles. Element counts
 * come from one multiplication that detects overflow, and array copies check the byte total before
 * they allocate. String copies take two ways: CopyLStr and CopySString resize the destination,
 * while the bounded and fixed versions fill a block that must already be large enough. A null
 * source handle stands for an empty value.
 */
#include "tdcore/TDDataManager.h"

#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Paths.h"
#include "tdcore/QXData.h"

namespace {

constexpr size_t kLStrHeader = sizeof(int32_t);
// Size words from -1 up set an upper limit, and lower ones a fixed length, in both cases in the
// low 31 bits. So 10 allows up to 10 bytes, and 0x8000000A, negative as an int32_t, means exactly
// 10.
constexpr int32_t kVariable = -1;

constexpr char kTooSmall[] =
    "Preallocated string exists whose type thinks it needs more memory than what is preallocated.";

// Multiplies the sizes. False for a negative size, or a product beyond 64 bits.
template <class Size>
bool Product(int32_t nDims, Size size, int64_t* product) {
    *product = 1;
    // Overflow is noted but doesn't end the loop, because a later size of 0 makes the array empty
    // and the overflow harmless. Without dimensions the product is 1.
    bool fits = true, empty = false;
    for (int32_t i = 0; i < nDims; i++) {
        const int64_t next = size(i);
        if (next < 0) fits = false;
        if (next == 0) empty = true;
        if (__builtin_mul_overflow(*product, next, product)) fits = false;
    }
    if (empty) *product = 0;
    // An empty array is accepted despite an overflow, but not despite a negative size. Three sizes
    // of 0x7FFFFFFF and a 0 give 0 and true; -1 and 0 give 0 and false.
    return fits || (empty && [&] {
               for (int32_t i = 0; i < nDims; i++)
                   if (size(i) < 0) return false;
               return true;
           }());
}

template <class Size>
int64_t Elements(int32_t nDims, Size size, int32_t* overflow) {
    int64_t product;
    const bool fits = Product(nDims, size, &product);
    // A failure shows only here. The number answered is then no usable count.
    if (overflow) *overflow = !fits;
    return product;
}

// The common part of copying into strings of bounded or fixed length, which have enough room.
MgErr FillBounded(LStr& text, const void* bytes, int32_t count, int32_t sizeWord) {
    const int32_t limit = sizeWord & 0x7FFFFFFF;
    // Longer text is cut at the limit, and a negative count is taken as 0.
    const int32_t copied = std::min(limit, std::max(count, 0));
    if (copied) std::memmove(text.str, bytes, copied);
    if (sizeWord >= kVariable) {
        text.cnt = copied;
        return kErrNone;
    }
    // A fixed string has its full length from the start, so its count is checked and not written.
    if (limit && text.cnt != limit) {
        DbgMsg(kDWarn) << "fixed string len prealloc'd wrong?";
        return kErrBadArg;
    }
    // Fills up with zeros: "ab" in a fixed string of 5 becomes the two letters and three zero
    // bytes.
    std::memset(text.str + copied, 0, limit - copied);
    return kErrNone;
}

bool HasRoom(LStrHandle text, int32_t limit) {
    // The count needs room too: a limit of 10 takes a block of 14 bytes. A null handle has no
    // room, even for limit 0.
    return text && DSGetHandleSize(reinterpret_cast<UHandle>(text)) >= static_cast<int64_t>(limit + kLStrHeader);
}

UHandle* Untyped(LStrHandle* variable) { return reinterpret_cast<UHandle*>(variable); }

MgErr SetText(LStrHandle* destination, const void* bytes, int32_t count) {
    if (*destination && (**destination)->cnt == count) {
        // The block has the right size already.
    } else if (const MgErr err = DSSetHandleSizeOrNewHandle(Untyped(destination), count + kLStrHeader)) {
        return err;
    }
    (**destination)->cnt = count;
    // For an empty text the bytes may be null, which memcpy must not get.
    if (count) std::memcpy((**destination)->str, bytes, count);
    return kErrNone;
}

}  // namespace

int64_t NArrayElts(int32_t nDims, const int32_t* sizes, int32_t* overflow) {
    return Elements(nDims, [sizes](int32_t i) { return int64_t{sizes[i]}; }, overflow);
}
int64_t NSubArrayElts(int32_t nDims, const SubArrayDim* dims, int32_t* overflow) {
    return Elements(nDims, [dims](int32_t i) { return dims[i].size; }, overflow);
}

bool CheckedArrayElts(int32_t nDims, const int32_t* sizes, size_t headerBytes, size_t elementSize, size_t* count) {
    // One dimension needs no multiplication. The -1 sends the other cases to Product, and a
    // negative single size also ends up there and is refused.
    int64_t product = nDims == 1 ? sizes[0] : -1;
    if (product < 0 && !Product(nDims, [sizes](int32_t i) { return int64_t{sizes[i]}; }, &product)) return false;
    size_t bytes;
    // The bound lies far below SIZE_MAX, so callers can compute the total again without a check.
    // The count is written only on success.
    if (__builtin_mul_overflow(static_cast<size_t>(product), elementSize, &bytes) ||
        __builtin_add_overflow(bytes, headerBytes, &bytes) || bytes > SIZE_MAX / 4)
        return false;
    *count = static_cast<size_t>(product);
    return true;
}

int64_t NPackedBoolWords(int32_t nDims, const int32_t* sizes, int32_t* overflow) {
    if (overflow) *overflow = 0;
    if (nDims < 1) return 0;
    int32_t failed = 0;
    // Each row starts a new 16-bit word, so rows and words per row are counted apart. Sizes 3 and
    // 17 give 3 rows of 2 words, 6 in all. With one dimension there is 1 row.
    const int64_t rows = NArrayElts(nDims - 1, sizes, &failed);
    const int32_t last = sizes[nDims - 1];
    int64_t words = 0;
    if (failed || last < 0 || __builtin_mul_overflow(rows, (int64_t{last} + 15) >> 4, &words)) {
        if (overflow) *overflow = 1;
        return 0;
    }
    return words;
}

size_t LeastSavedSize(const TDImpPtr& type, const QXDataReader& reader) {
    // Without a buffer the writer only measures. It takes the reader's version and byte order, so
    // that the size fits the data being read.
    QXDataWriter writer(static_cast<OutputBuf*>(nullptr), reader.GetVersion(), reader.GetEndianizer());
    return type.FlatDataSize(writer, nullptr);
}

void LayOutRows(const int32_t* sizes, int32_t nDims, size_t elementSize, SubArrayDim* dims) {
    uint64_t stride = elementSize;  // may wrap, but only for an empty array
    // Goes from the last dimension to the first, and each step multiplies by the size just stored.
    // Sizes 2, 3, 4 with elements of 8 bytes get strides 96, 32 and 8.
    for (int32_t i = nDims; i-- > 0; stride *= static_cast<uint64_t>(dims[i].size))
        dims[i] = {sizes[i], static_cast<int64_t>(stride)};
}
bool IsContiguousSubArray(const SubArrayDim* dims, int32_t nDims, int64_t elementSize) {
    for (int32_t i = 0; i + 1 < nDims; i++) {
        int64_t row;
        if (__builtin_mul_overflow(dims[i + 1].size, dims[i + 1].stride, &row)) return false;
        // Each stride must span exactly one full row of the next dimension. Rows of size 0 give a
        // stride of 0, which isn't accepted as contiguous.
        if (dims[i].stride <= 0 || dims[i].stride != row) return false;
    }
    // The first entry is read even when nDims is 0, so dims must have at least one.
    return dims[std::max(nDims, 1) - 1].stride == elementSize;
}

MgErr CopyFlatArray(uint32_t headerBytes, UHandle source, UHandle* destination, int32_t nDims, int32_t elementSize) {
    if (!destination) return kErrBadArg;
    // An empty array is a null handle, so the destination's block is released.
    if (!source) return DSDisposeHandleVar(destination);
    size_t count;
    // The sizes stand at the start of the block, and headerBytes covers them. A negative size or a
    // total that is too large answers kErrNoMemory before the destination is touched.
    if (elementSize < 0 ||
        !CheckedArrayElts(nDims, reinterpret_cast<const int32_t*>(*source), headerBytes, elementSize, &count))
        return kErrNoMemory;
    const size_t total = headerBytes + count * elementSize;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(destination, total)) return err;
    std::memmove(**destination, *source, total);
    return kErrNone;
}

MgErr CopyLStr(LStrHandle source, LStrHandle* destination) {
    if (!destination) return kErrBadArg;
    const int32_t count = source ? (*source)->cnt : 0;
    if (count < 0) return kErrBadArg;
    // A null destination already is an empty string, so nothing is allocated.
    if (!*destination && !count) return kErrNone;
    return SetText(destination, count ? (*source)->str : nullptr, count);
}

MgErr CopySString(const SubStringRec* source, LStrHandle* destination) {
    if (!source || !destination || source->length < 0) return kErrBadArg;
    const int32_t count = source->length;
    if (count && (!source->data || source->stride != 1)) return kErrBadArg;
    if (!*destination) return count ? SetText(destination, source->data, count) : MgErr{kErrNone};
    LStr* text = **destination;
    // Such a view can't go through SetText, whose resize could cut off or move the bytes before
    // they are copied. For "hello", a view of 3 bytes from offset 1 moves "ell" to the front and
    // leaves a block of 7 bytes.
    if (count && source->data >= text->str && source->data < text->str + text->cnt) {
        // For a view of the destination itself, the bytes are moved before the block shrinks.
        if (count > text->cnt - (source->data - text->str)) return kErrBadArg;
        std::memmove(text->str, source->data, count);
        text->cnt = count;
        return DSSetHandleSize(*Untyped(destination), count + kLStrHeader);
    }
    return SetText(destination, source->data, count);
}

MgErr CopyBndFixString(LStrHandle source, LStrHandle* destination, int32_t sizeWord) {
    if (!destination) return kErrBadArg;
    const int32_t limit = sizeWord & 0x7FFFFFFF;
    // Only a limit of 0 allows a null destination, since this function never allocates.
    if (!*destination && !limit) return kErrNone;
    if (!HasRoom(*destination, limit)) {
        DbgMsg(kDWarn) << kTooSmall;
        return kErrBadArg;
    }
    if (!limit) DbgMsg(kDWarnInternal) << "empty bound/fixed string alloc'd?";
    return FillBounded(***destination, source ? (*source)->str : nullptr, source ? (*source)->cnt : 0, sizeWord);
}

MgErr CopySBndFixString(const SubStringRec* source, LStrHandle* destination, int32_t sizeWord) {
    if (!source || !destination) return kErrBadArg;
    const int32_t limit = sizeWord & 0x7FFFFFFF;
    if (!*destination && !limit) return kErrNone;
    if (!HasRoom(*destination, limit)) {
        DbgMsg(kDWarn) << kTooSmall;
        return kErrNoMemory;
    }
    if (source->stride != 1) {
        DbgMsg(kDWarn) << "substring stride=" << source->stride << "?";
        return kErrBadArg;
    }
    // Null data counts as an empty text, whatever length the record gives.
    return FillBounded(***destination, source->data, source->data ? source->length : 0, sizeWord);
}

MgErr CopyPath(Path source, Path* destination) {
    if (!destination) return kErrBadArg;
    if (!source) return (*destination = FEmptyPath(*destination)) ? kErrNone : kErrNoMemory;
    if (*destination) return FPathCpy(*destination, source);
    // The copy is made in a local variable, so the destination stays null if it fails.
    Path copy = source;
    const MgErr err = FPathToPath(&copy);
    if (!err) *destination = copy;
    return err;
}

bool IsNonComplexNumericCode(uint16_t typeCode) {
    // Only the low byte counts. The low four bits must not be 0, which excludes 16, and must lie
    // below the first complex code.
    const uint16_t code = typeCode & 255;
    return code >= 1 && code <= 30 && (code & 15) >= 1 && (code & 15) < kTCComplex64;
}

const uint8_t* GetNumericSizeIndexTable() {
    // The table is static, so the pointer stays valid. Indexes run from 0 to 31.
    static constexpr uint8_t kRanks[32] = {0, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 0, 1, 2, 0,
                                           0, 0, 0, 0, 0, 0, 1, 2, 0, 0, 1, 2, 0, 1, 2, 0};
    return kRanks;
}

// The interface isn't needed: there is only one zone.
MgErr DisposeValueHandle(HandleAllocationInterface*, UHandle handle) { return DSDisposeHandle(handle); }
MgErr ResizeValueHandle(HandleAllocationInterface*, UHandle handle, size_t size) {
    return DSSetHandleSize(handle, size);
}
