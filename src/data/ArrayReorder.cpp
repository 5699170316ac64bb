// Changes the order of elements in arrays, or the shape of arrays.
#include <emmintrin.h>

#include <algorithm>
#include <cstring>

#include "data/ArrayRoutines.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDDataType.h"
#include "typedesc/DSTM.h"

#undef QX_SOURCE_NAME
// Reorders array elements in three independent groups. Transposing starts in TransposeHandle,
// which either exchanges tiles in place or fills a second handle, and picks the copying type by
// element size. Rotating and reversing move raw bytes and report no error to the caller. Reshaping
// checks and counts first, then goes through Reshape, which resizes, writes the sizes and calls
// back for the elements, so that whole arrays and strided views differ only in how they deliver
// them.
#define QX_SOURCE_NAME "data/datasupp"

namespace {

constexpr size_t kMatrixHeader = 8;

// Transposing works on tiles of whole cache lines, but if possible of no more than 8, since all lines of a matrix may
// compete for the same places in the cache. Tiles are grouped into areas, which are on so few memory pages that the
// processor keeps their addresses.
constexpr size_t kArea = 256;
// Must be a multiple of 16 / sizeof(T), the edge of the squares that TransposeRegisters moves: 16
// for bytes, then 8, 4 and 2.
template <class T>
constexpr size_t kTile = sizeof(T) > 8   ? 64 / sizeof(T)
                         : sizeof(T) > 1 ? 8
                                         : 16;

struct Pair {
    uint64_t first, second;
};
struct Conjugated {  // a complex number that changes the sign of its imaginary part when it is copied
    double real, imaginary;
};
template <class T>
T Moved(const T& element) {
    return element;
}
// Overload resolution prefers this to the template, so the tile loop conjugates without a case of
// its own. Types of up to 8 bytes could not rely on this, since their full tiles bypass Moved.
Conjugated Moved(const Conjugated& element) {
    return {element.real, -element.imaginary};
}

// Calls visit(row, column, rows, columns) for the tiles of a matrix, area by area.
template <size_t tile, class Visit>
void ForEachTile(size_t rows, size_t columns, Visit visit) {
    // kArea has to be a multiple of the tile size: a tile is cut at the edge of the matrix, but
    // not at that of its area. Otherwise tiles would overlap, and TransposeSquare would exchange
    // elements twice.
    for (size_t areaRow = 0; areaRow < rows; areaRow += kArea)
        for (size_t areaColumn = 0; areaColumn < columns; areaColumn += kArea)
            for (size_t r = areaRow; r < std::min(areaRow + kArea, rows); r += tile)
                for (size_t c = areaColumn; c < std::min(areaColumn + kArea, columns); c += tile)
                    visit(r, c, std::min(tile, rows - r), std::min(tile, columns - c));
}

template <size_t size>
__m128i Interleave(__m128i a, __m128i b, bool high) {
    if constexpr (size == 1) return high ? _mm_unpackhi_epi8(a, b) : _mm_unpacklo_epi8(a, b);
    if constexpr (size == 2) return high ? _mm_unpackhi_epi16(a, b) : _mm_unpacklo_epi16(a, b);
    if constexpr (size == 4) return high ? _mm_unpackhi_epi32(a, b) : _mm_unpacklo_epi32(a, b);
    return high ? _mm_unpackhi_epi64(a, b) : _mm_unpacklo_epi64(a, b);
}

// Transposes as many rows as a register has elements. Each step interleaves the first half of the rows with the second
// one, until they have become columns.
template <class T>
void TransposeRegisters(const T* from, size_t fromStride, T* to, size_t toStride) {
    constexpr size_t count = 16 / sizeof(T);
    __m128i rows[count], mixed[count];
#pragma GCC unroll 16
    for (size_t i = 0; i < count; i++)
        rows[i] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + i * fromStride));
#pragma GCC unroll 4
    // With rows a, b, c, d of 4-byte elements, the first round gives a0 c0 a1 c1, a2 c2 a3 c3, b0
    // d0 b1 d1, b2 d2 b3 d3. The second starts with a0 b0 c0 d0, the first column.
    for (size_t done = 1; done < count; done *= 2) {
#pragma GCC unroll 16
        for (size_t i = 0; i < count; i++)
            mixed[i] = Interleave<sizeof(T)>(rows[i / 2], rows[i / 2 + count / 2], i % 2);
#pragma GCC unroll 16
        for (size_t i = 0; i < count; i++) rows[i] = mixed[i];
    }
#pragma GCC unroll 16
    for (size_t i = 0; i < count; i++) _mm_storeu_si128(reinterpret_cast<__m128i*>(to + i * toStride), rows[i]);
}

// Transposes a tile. Strides are in elements.
template <class T>
void TransposeTile(const T* from, size_t fromStride, T* to, size_t toStride, size_t rows, size_t columns) {
    if constexpr (sizeof(T) <= 8) {
        constexpr size_t tile = kTile<T>, step = 16 / sizeof(T);
        // Registers move 16 bytes at a time, so tiles cut short at the edge take the loop below;
        // here they would reach past their own rows and columns.
        if (rows == tile && columns == tile) {
            for (size_t c = 0; c < tile; c += step)
                for (size_t r = 0; r < tile; r += step)
                    TransposeRegisters(from + r * fromStride + c, fromStride, to + c * toStride + r, toStride);
            return;
        }
    }
    for (size_t r = 0; r < rows; r++)
        for (size_t c = 0; c < columns; c++) to[c * toStride + r] = Moved(from[r * fromStride + c]);
}

struct Matrix {
    uint8_t* elements;
    size_t rows, columns;
};

template <class T>
void TransposeInto(const Matrix& source, uint8_t* destination) {
    const auto* from = reinterpret_cast<const T*>(source.elements);
    auto* to = reinterpret_cast<T*>(destination);
    // A destination row is as long as the source has rows. In a 2 x 3 matrix, the element at row
    // 0, column 2 moves from index 2 to index 2 * 2 + 0 = 4.
    ForEachTile<kTile<T>>(source.rows, source.columns, [=](size_t r, size_t c, size_t rows, size_t columns) {
        TransposeTile(from + r * source.columns + c, source.columns, to + c * source.rows + r, source.rows, rows,
                      columns);
    });
}
void TransposeInto(const Matrix& source, uint8_t* destination, size_t each) {
    ForEachTile<8>(source.rows, source.columns, [=](size_t row, size_t column, size_t rows, size_t columns) {
        for (size_t r = row; r < row + rows; r++)
            for (size_t c = column; c < column + columns; c++)
                std::memcpy(destination + (c * source.rows + r) * each,
                            source.elements + (r * source.columns + c) * each, each);
    });
}

// Transposes a square matrix in place: each tile is exchanged with its mirror image.
template <class T>
void TransposeSquare(const Matrix& matrix) {
    auto* elements = reinterpret_cast<T*>(matrix.elements);
    const size_t size = matrix.rows;
    ForEachTile<kTile<T>>(size, size, [=](size_t r, size_t c, size_t rows, size_t columns) {
        // These tiles are done together with their mirror images above the diagonal; a second
        // exchange would undo the first.
        if (c < r) return;
        T copy[kTile<T> * kTile<T>];
        T *upper = elements + r * size + c, *lower = elements + c * size + r;
        // Saved because the next step overwrites it. With 20 x 20 elements and tiles of 8, the
        // tile at row 0, column 16 is 8 x 4 and its mirror image 4 x 8, hence `columns` rows here.
        for (size_t i = 0; i < columns; i++) std::copy_n(lower + i * size, rows, copy + i * kTile<T>);
        // On the diagonal both tiles are the same memory, and the copy alone supplies the result.
        // Either way each element goes through TransposeTile once, so a conjugated one changes its
        // sign once.
        if (r != c) TransposeTile(upper, size, lower, size, rows, columns);
        TransposeTile(copy, kTile<T>, upper, size, columns, rows);
    });
}

template <class T>
void Transpose(const Matrix& matrix, uint8_t* destination) {
    if (destination)
        TransposeInto<T>(matrix, destination);
    else
        TransposeSquare<T>(matrix);
}

MgErr TransposeHandle(UHandle* array, int32_t elementSize, bool conjugate) {
    if (!array || !*array) return kErrNone;
    if (elementSize < 0) return kErrBadArg;
    size_t count;
    if (const MgErr err = CountArrayElts(2, ArraySizes(*array), kMatrixHeader, elementSize, &count)) return err;
    const Matrix matrix{**array + kMatrixHeader, static_cast<size_t>(ArraySizes(*array)[0]),
                        static_cast<size_t>(ArraySizes(*array)[1])};
    const size_t each = elementSize;
    // A single row or column keeps its order in memory, so exchanging the two sizes is enough.
    // Conjugating still has to visit the elements.
    if ((matrix.rows > 1 && matrix.columns > 1) || (conjugate && count)) {
        // Only Transpose can do without a destination, so each nonzero size that passes this test
        // needs a branch of its own below.
        const bool inPlace = matrix.rows == matrix.columns && each <= 16 && (each & (each - 1)) == 0;
        AutoDSHandle<> other(inPlace ? nullptr : DSNewHandle(kMatrixHeader + count * each));
        if (!inPlace && !other) return kErrNoMemory;
        uint8_t* destination = other ? *other + kMatrixHeader : nullptr;
        if (conjugate)
            Transpose<Conjugated>(matrix, destination);
        else if (each == 1)
            Transpose<uint8_t>(matrix, destination);
        else if (each == 2)
            Transpose<uint16_t>(matrix, destination);
        else if (each == 4)
            Transpose<uint32_t>(matrix, destination);
        else if (each == 8)
            Transpose<uint64_t>(matrix, destination);
        else if (each == 16)
            Transpose<Pair>(matrix, destination);
        else
            TransposeInto(matrix, destination, each);
        if (other)
            if (const MgErr err = DSSwapHandles(*array, other.Get())) return err;
    }
    // Taken from `matrix` and not from the header, because after a swap the array has the new
    // block, whose header is not filled in yet.
    ArraySizes(*array)[0] = static_cast<int32_t>(matrix.columns);
    ArraySizes(*array)[1] = static_cast<int32_t>(matrix.rows);
    return kErrNone;
}

}  // namespace

MgErr TransposeArray(UHandle* array, int32_t elementSize) {
    return TransposeHandle(array, elementSize, false);
}
MgErr TransposeConjugate(UHandle* matrix) {
    return TransposeHandle(matrix, sizeof(Conjugated), true);
}

// Rotating and reversing.

namespace {

constexpr size_t kCarried = 4096;  // the most bytes that are saved in a buffer while the rest moves

// How many elements a rotation moves around the end, and in which direction. False: nothing moves.
struct Rotation {
    // In elements, at most half of them. Both fields are set only if Plan returns true.
    size_t carried;
    bool up;  // true: elements move to higher indices

    bool Plan(int32_t shift, int64_t count, int32_t elementSize, const char* function) {
        // Testing the count first keeps the remainder from dividing by zero.
        if (count < 2 || shift % count == 0) return false;
        if (elementSize < 1) {
            DbgMsg(kDWarnInternal) << function << ": esz=" << elementSize << "?";
            return false;
        }
        const int64_t rest = shift % count;
        up = rest > 0;
        carried = static_cast<size_t>(std::abs(rest));
        // Takes the shorter way round. With 5 elements, a shift of 4 becomes 1 downwards; one of
        // -7 leaves the remainder -2 and stays 2 downwards.
        if (carried > static_cast<size_t>(count) / 2) {
            carried = static_cast<size_t>(count) - carried;
            up = !up;
        }
        return true;
    }
};

using Word = uint64_t __attribute__((aligned(1), may_alias));

// Exchanges two adjacent parts, in units whose size divides both. The effect is that of reversing each part and then
// the whole, but here every unit moves only once: four streams run from the ends of the parts towards each other until
// they meet.
template <class T>
void RotateUnits(uint8_t* first, size_t front, size_t back) {
    T *frontUp = reinterpret_cast<T*>(first), *frontDown = reinterpret_cast<T*>(first + front);
    T *backUp = frontDown, *backDown = reinterpret_cast<T*>(first + front + back);
    // Units before frontUp and from backDown on are final; between them, those already passed lie
    // as if their part had been reversed. Exchanging 1 2 with 3 4 5 takes one round and gives 3 1
    // 5 4 2. The other loops are skipped, and reversing the middle 1 5 4 gives 3 4 5 1 2.
    while (frontDown - frontUp > 1 && backDown - backUp > 1) {
        const T unit = *--frontDown;
        *frontDown = *frontUp;
        *frontUp++ = *backUp;
        *backUp++ = *--backDown;
        *backDown = unit;
    }
    // The front has at most one unit left, so the back goes on alone, taking units from both of
    // its ends. The next loop does the same for a longer front.
    while (backDown - backUp > 1) {
        const T unit = *backUp;
        *backUp++ = *--backDown;
        *backDown = *frontUp;
        *frontUp++ = unit;
    }
    while (frontDown - frontUp > 1) {
        const T unit = *--frontDown;
        *frontDown = *frontUp;
        *frontUp++ = *--backDown;
        *backDown = unit;
    }
    // A single unit is its own reversal, so both parts now count as reversed and only the reversal
    // of the whole remains.
    std::reverse(frontUp, backDown);
}

// Exchanges the first `front` bytes with the rest.
void RotateBytes(uint8_t* first, size_t front, size_t back) {
    uint8_t buffer[kCarried];
    while (front && back) {
        if (front <= kCarried) {
            std::memcpy(buffer, first, front);
            std::memmove(first, first + front, back);
            std::memcpy(first + back, buffer, front);
            return;
        }
        if (back <= kCarried) {
            std::memcpy(buffer, first + front, back);
            std::memmove(first + back, first, front);
            std::memcpy(first, buffer, back);
            return;
        }
        // The OR is a multiple of 16 exactly if both lengths are. Both unit types allow any
        // address, so only the lengths matter. Equal parts are left to a single SwapBlock below.
        if (front != back && (front | back) % 16 == 0) return RotateUnits<__m128i_u>(first, front, back);
        if (front != back && (front | back) % 8 == 0) return RotateUnits<Word>(first, front, back);
        // Exchanges blocks of the shorter part's length. Those that have reached their end stay there.
        if (front <= back) {
            // Lengths of 5001 and 12000 become 5001 and 6999, then 5001 and 1998, and the shorter
            // part fits into the buffer.
            SwapBlock(first, first + front, front);
            first += front;
            back -= front;
        } else {
            SwapBlock(first + front - back, first + front, back);
            front -= back;
        }
    }
}

}  // namespace

void RotateArray(int32_t shift, int32_t count, void* elements, int32_t elementSize) {
    Rotation rotation;
    if (!rotation.Plan(shift, count, elementSize, "RotateArray")) return;
    const size_t total = static_cast<size_t>(count) * elementSize, carried = rotation.carried * elementSize;
    // Moving up brings the last elements to the start: shifting 1 2 3 4 5 by 1 exchanges the front
    // 1 2 3 4 with 5.
    const size_t front = rotation.up ? total - carried : carried;
    RotateBytes(static_cast<uint8_t*>(elements), front, total - front);
}

void RotateSubArray(int32_t shift, const SliceRec* view, int32_t elementSize) {
    if (!view) return;
    const int64_t count = view->dims[0].size;
    // Elements without gaps can move as one block of bytes. A count beyond int32_t stays with the
    // loops below, which count in 64 bits.
    if (view->dims[0].stride == elementSize && count <= INT32_MAX)
        return RotateArray(shift, static_cast<int32_t>(count), view->data, elementSize);
    Rotation rotation;
    if (!rotation.Plan(shift, count, elementSize, "RotateSubArray")) return;
    // By counting from the other end, all rotations become the same: the first elements move around the end.
    const int64_t stride = rotation.up ? -view->dims[0].stride : view->dims[0].stride;
    // The stride is already negated here, so this is the last element: with 5 elements 12 bytes
    // apart, data + 48.
    uint8_t* first = rotation.up ? view->data - stride * (count - 1) : view->data;
    const auto at = [=](int64_t i) { return first + i * stride; };
    const auto carried = static_cast<int64_t>(rotation.carried);
    const size_t each = elementSize;
    if (rotation.carried * each <= kCarried) {
        uint8_t buffer[kCarried];
        for (int64_t i = 0; i < carried; i++) std::memcpy(buffer + i * each, at(i), each);
        // Has to run upwards, so that each element is read before its place is overwritten.
        for (int64_t i = carried; i < count; i++) std::memcpy(at(i - carried), at(i), each);
        for (int64_t i = 0; i < carried; i++) std::memcpy(at(count - carried + i), buffer + i * each, each);
        return;
    }
    const auto reverse = [=](int64_t from, int64_t to) {
        while (from < --to) SwapBlock(at(from++), at(to), each);
    };
    // For more carried bytes than the buffer holds. With 2 carried, 1 2 3 4 5 becomes 2 1 3 4 5,
    // then 2 1 5 4 3, then 3 4 5 1 2.
    reverse(0, carried);
    reverse(carried, count);
    reverse(0, count);
}

namespace {

// Reverses the order of the elements in 8 bytes.
template <class T>
uint64_t Reversed(uint64_t word) {
    if constexpr (sizeof(T) == 1) return __builtin_bswap64(word);
    // This completes two 4-byte elements. Four 2-byte ones go from A B C D to C D A B, and the
    // last line swaps within each half: D C B A.
    word = word << 32 | word >> 32;
    if constexpr (sizeof(T) == 4) return word;
    return (word & 0x0000FFFF0000FFFF) << 16 | (word >> 16 & 0x0000FFFF0000FFFF);
}

template <class T>
void ReverseElts(uint8_t* first, size_t count) {
    uint8_t* end = first + count * sizeof(T);
    // With fewer than 16 bytes left the two words would overlap. Five 4-byte elements take one
    // round, and the middle one is left to std::reverse.
    for (; end - first >= 16; first += 8) {
        end -= 8;
        uint64_t low, high;
        std::memcpy(&low, first, 8);
        std::memcpy(&high, end, 8);
        low = Reversed<T>(low);
        high = Reversed<T>(high);
        std::memcpy(first, &high, 8);
        std::memcpy(end, &low, 8);
    }
    std::reverse(reinterpret_cast<T*>(first), reinterpret_cast<T*>(end));
}

}  // namespace

void ReverseArray(int32_t count, void* elements, int32_t elementSize) {
    if (elementSize < 1) {
        DbgMsg(kDWarnInternal) << "ReverseArray: esz=" << elementSize << "?";
        return;
    }
    if (count < 2) return;
    auto* first = static_cast<uint8_t*>(elements);
    if (elementSize == 1) return ReverseElts<uint8_t>(first, count);
    if (elementSize == 2) return ReverseElts<uint16_t>(first, count);
    if (elementSize == 4) return ReverseElts<uint32_t>(first, count);
    const size_t each = elementSize;
    // Also covers elements of 8 bytes. With an odd count the pointers meet on the middle element,
    // which stays.
    for (uint8_t* last = first + (count - 1) * each; first < last; first += each, last -= each)
        SwapBlock(first, last, each);
}

// Reshaping arrays.

namespace {

// Gives an array new sizes and fills it. copy(elements, count) delivers the first `count` available elements. before:
// the present number of elements in the array.
template <class Copy>
MgErr Reshape(const TDImpPtr& element, UHandle* array, int32_t nDims, const int32_t* sizes, size_t before,
              size_t available, Copy copy) {
    const size_t header = element.AlignOffset(4 * nDims), each = element.DataSize();
    size_t after;
    if (const MgErr err = CountArrayElts(nDims, sizes, header, each, &after)) return err;
    if (const MgErr err = ResizeArrayElts(element, header, array, before, after, true)) return err;
    std::memcpy(**array, sizes, 4 * nDims);
    // Taken only after the resizing, which can move the block.
    uint8_t* elements = **array + header;
    // Elements from `copied` up to `old` still have their former contents. With 6 before, 4
    // available and 10 after, 4 and 5 are such leftovers, while 6 to 9 are new.
    const size_t copied = std::min(available, after), old = std::min(before, after);
    if (const MgErr err = copy(elements, copied)) return err;
    if (element.ShapeCode()) {
        const size_t first = std::max(copied, old);  // from there on the elements are new, and zeros
        MgErr err = MakeDefaultElts(element, elements + copied * each, first - copied, first - copied);
        if (err || first == after) return err;
        // That is the default of most types, but waveforms have an interval. The first new element tells.
        uint8_t* const made = elements + first * each;
        err = MakeDefaultElts(element, made, 1, 0);
        // If this element is all zeros, the other new ones already equal it. Otherwise they are
        // made too, 7 to 9 in the example above.
        if (err || std::all_of(made, made + each, [](uint8_t byte) { return !byte; })) return err;
        return MakeDefaultElts(element, made + each, after - first - 1, 0);
    }
    // Plain elements need clearing only where old contents reach beyond the copied ones.
    if (copied >= old) return kErrNone;
    std::memset(elements + copied * each, 0, (old - copied) * each);
    return kErrNone;
}

MgErr ReleaseArray(const TDImpPtr& element, UHandle* array, size_t header, size_t count) {
    if (!*array) return kErrNone;
    // Has to come first, while the handle still leads to the elements.
    ReleaseElts(element, **array + header, count);
    return DSDisposeHandleVar(array);
}

MgErr CopyElts(const TDImpPtr& element, const uint8_t* from, uint8_t* to, size_t count) {
    const size_t each = element.DataSize();
    if (!element.ShapeCode()) {
        // `from` may be null when there is nothing to copy, and memcpy must not get a null
        // pointer.
        if (count) std::memcpy(to, from, count * each);
        return kErrNone;
    }
    for (; count; count--, from += each, to += each)
        if (const MgErr err = element.CopyData(from, to)) return err;
    return kErrNone;
}

// Checks the arguments of a reshape, and counts the elements in its destination. Negative sizes become 0.
MgErr PrepareReshape(const TDImpPtr& element, UHandle array, int32_t sourceDims, int32_t nDims, int32_t* sizes,
                     size_t* before) {
    if (!element || !sizes || sourceDims < 1 || nDims < 1) return kErrBadArg;
    // Changes the caller's array, which Reshape later copies into the header.
    for (int32_t i = 0; i < nDims; i++) sizes[i] = std::max(sizes[i], 0);
    return CountArrayElts(nDims, array ? ArraySizes(array) : nullptr, element.AlignOffset(4 * nDims),
                          element.DataSize(), before);
}

}  // namespace

MgErr ReshapeArray(const DSTM* types, uint32_t index, UHandle* source, UHandle* destination, int32_t sourceDims,
                   int32_t destinationDims, int32_t* sizes) {
    if (!types || !destination) return kErrBadArg;
    const TDImpPtr& element = DSTMGetTD(*types, index)->type;
    const UHandle from = source ? *source : nullptr;
    const bool same = from && from == *destination;
    size_t before, available;
    // An array reshaped in place still has sourceDims sizes in its header, so it must not be
    // counted with destinationDims: 3 x 4 elements going to one dimension would count as 3. Its
    // count is set from `available` below.
    if (const MgErr err =
            PrepareReshape(element, same ? nullptr : *destination, sourceDims, destinationDims, sizes, &before))
        return err;
    const size_t sourceHeader = element.AlignOffset(4 * sourceDims), header = element.AlignOffset(4 * destinationDims);
    if (const MgErr err =
            CountArrayElts(sourceDims, from ? ArraySizes(from) : nullptr, sourceHeader, element.DataSize(), &available))
        return err;
    if (same) {
        // In place the elements do not move, so they must start at the same offset under both
        // numbers of dimensions.
        if (header != sourceHeader) return kErrBadArg;
        before = available;
    }
    if (std::find(sizes, sizes + destinationDims, 0) != sizes + destinationDims) {
        // A null handle stands for the empty result. The caller's pointers are cleared before the
        // release, so that neither still refers to the old handle.
        UHandle old = *destination;
        if (same) *source = nullptr;
        *destination = nullptr;
        return ReleaseArray(element, &old, header, before);
    }
    // In place the elements are already where they belong, so the callback has nothing to do.
    return Reshape(element, destination, destinationDims, sizes, before, available, [&](uint8_t* to, size_t count) {
        return same ? MgErr{kErrNone} : CopyElts(element, from ? *from + sourceHeader : nullptr, to, count);
    });
}

MgErr CopySubArrayElts(const TDImpPtr& element, int64_t* count, const uint8_t* from, uint8_t** to, int32_t nDims,
                       const SubArrayDim* dims) {
    const auto each = static_cast<int64_t>(element.DataSize());
    // The number of elements that can be copied at once, or 0 if there are gaps. For 3 x 4
    // elements with gaps between the rows and a count of 10, the calls for the rows copy 4, 4 and
    // 2.
    const int64_t run =
        nDims && !IsContiguousSubArray(dims, nDims, each) ? 0 : std::min(*count, NSubArrayElts(nDims, dims, nullptr));
    if (run || !nDims) {
        // `to` and `count` are shared by all levels of the recursion, so the next call continues
        // where this one ended.
        if (const MgErr err = CopyElts(element, from, *to, static_cast<size_t>(run))) return err;
        *to += run * each;
        *count -= run;
        return kErrNone;
    }
    // Stops as soon as the count is used up, even in the middle of a dimension. Strides are in
    // bytes.
    for (int64_t i = 0; i < dims->size && *count; i++)
        if (const MgErr err = CopySubArrayElts(element, count, from + i * dims->stride, to, nDims - 1, dims + 1))
            return err;
    return kErrNone;
}

MgErr ReshapeSubArray(const DSTM* types, uint32_t index, const SliceRec* view, UHandle* destination, int32_t sourceDims,
                      int32_t destinationDims, int32_t* sizes) {
    if (!view || !destination) {
        DbgMsg(kDWarn) << "ReshapeSubArray: sp=" << static_cast<const void*>(view)
                       << ", dp=" << static_cast<const void*>(destination);
        return kErrBadArg;
    }
    if (!types) return kErrBadArg;
    const TDImpPtr& element = DSTMGetTD(*types, index)->type;
    size_t before;
    if (const MgErr err = PrepareReshape(element, *destination, sourceDims, destinationDims, sizes, &before))
        return err;
    int32_t overflow;
    // A view without data delivers no elements; the comma expression then also sets `overflow`,
    // which is tested next.
    const int64_t available = view->data ? NSubArrayElts(sourceDims, view->dims, &overflow) : (overflow = 0);
    if (overflow) return kErrBadArg;
    if (!AnySize(destinationDims, sizes))
        return ReleaseArray(element, destination, element.AlignOffset(4 * destinationDims), before);
    // The destination is resized before the view is read, so the view must not point into the
    // destination's own elements.
    return Reshape(element, destination, destinationDims, sizes, before, static_cast<size_t>(available),
                   [&](uint8_t* to, size_t copied) {
                       // CopySubArrayElts counts this down and advances `to`, so it works on
                       // copies that belong to the callback.
                       auto count = static_cast<int64_t>(copied);
                       return CopySubArrayElts(element, &count, view->data, &to, sourceDims, view->dims);
                   });
}
