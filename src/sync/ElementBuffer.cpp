/*
 * Keeps values of one type in a ring of slots that grows on demand, and checks whether such values
 * may be handed out under another type. Adding and taking swap bytes with the caller's variable,
 * so a slot that was emptied still holds a value, and the destructor must deal with the whole
 * allocated range. The ring grows only when an addition finds it full. Reallocation relies on
 * that: it moves the elements to the first slots and continues writing behind them.
 */
#include "sync/ElementBuffer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "qxrt/Errors.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"

namespace {

constexpr size_t kAlignment = 64;
// The slots double up to the first number, and then grow by the second.
constexpr int32_t kDoublesTo = 0x20000, kStep = 0x40000;

void Exchange(void* a, void* b, size_t size) {
    auto* const x = static_cast<uint8_t*>(a);
    std::swap_ranges(x, x + size, static_cast<uint8_t*>(b));
}

}  // namespace

bool ServeAs(const TDImpPtr& elements, const TDImpPtr& wanted) {
    constexpr uint32_t kMayDiffer = kTDTypedefsDiffer | kTDServes;
    // There are no arrays of arrays: elements that are arrays are handed out in a cluster each.
    const bool isInCluster = elements.IsArray() && wanted.IsCluster() && wanted.NumElts() == 1;
    // Elements that are arrays of numbers fit a cluster that holds just such an array: the two
    // arrays are compared here, while the layout check uses the cluster itself.
    const TDImpPtr value = isInCluster ? GetEltTDR(wanted, 0) : wanted;
    return !(value.CmpTD(elements) & ~kMayDiffer) && HasSameLayout(elements, wanted);
}

// A maximum of 0 also means no limit and is stored as -1. Such a buffer is never lossy, as m_count
// can't equal -1.
CircularQXDataBuffer::CircularQXDataBuffer(const TDImpPtr& type, int32_t maximum, bool lossy)
    : m_type(type), m_size(type.DataSize()), m_maximum(maximum < 1 ? -1 : maximum), m_isLossy(lossy && maximum > 0) {}

CircularQXDataBuffer::~CircularQXDataBuffer() {
    // Goes up to m_allocated rather than m_count, because slots without an element own values as
    // well.
    if (m_type.ShapeCode())
        for (int32_t i = 0; i < m_allocated; i++) m_type.DeflateDataEx(Slot(i), true);
    std::free(m_slots);
}

MgErr CircularQXDataBuffer::Grow() {
    if (m_maximum > 0 && m_allocated >= m_maximum) return kErrBufferFull;
    // Without a limit the sizes run 1, 2, 4 and so on to 131072, then 393216 and 655360. With a
    // maximum of 5 they run 1, 2, 4, 5.
    int64_t wanted = !m_allocated               ? 1
                     : m_allocated < kDoublesTo ? 2 * int64_t{m_allocated}
                                                : int64_t{m_allocated} + kStep;
    if (m_maximum > 0) wanted = std::min<int64_t>(wanted, m_maximum);
    if (wanted > INT32_MAX) return kErrBufferFull;
    const MgErr err = Reallocate(static_cast<int32_t>(wanted));
    // Memory may suffice for one more element.
    return err && wanted > int64_t{m_allocated} + 1 ? Reallocate(m_allocated + 1) : err;
}

MgErr CircularQXDataBuffer::Reallocate(int32_t wanted) {
    size_t bytes;
    if (__builtin_mul_overflow(static_cast<size_t>(wanted), size_t{m_size}, &bytes) || bytes > PTRDIFF_MAX - kAlignment)
        return kErrNoMemory;
    // aligned_alloc wants a multiple of the alignment. The rounding adds 1 to 64 bytes: 0 becomes
    // 64, and 64 becomes 128.
    auto* const slots =
        static_cast<uint8_t*>(std::aligned_alloc(kAlignment, (bytes + kAlignment) / kAlignment * kAlignment));
    if (!slots) return kErrNoMemory;
    // Copies the elements in their order to the first slots.
    const int32_t toEnd = m_allocated - m_read;
    if (m_allocated) {
        // With 4 slots and m_read at 2, slots 2 and 3 are copied first, then 0 and 1. Ownership
        // moves with the bytes, so the old block is freed without deflating its values.
        std::memcpy(slots, Slot(m_read), static_cast<size_t>(toEnd) * m_size);
        std::memcpy(slots + static_cast<size_t>(toEnd) * m_size, m_slots, static_cast<size_t>(m_read) * m_size);
    }
    uint8_t* const fresh = slots + static_cast<size_t>(m_allocated) * m_size;
    std::memset(fresh, 0, bytes - static_cast<size_t>(m_allocated) * m_size);
    // A failure undoes the new slots and leaves the old ring as it was, since the members change
    // only after this loop.
    for (int32_t i = 0; m_type.ShapeCode() && i < wanted - m_allocated; i++) {
        const MgErr err = m_type.InflateDefData(fresh + static_cast<size_t>(i) * m_size, false, true);
        if (!err) continue;
        while (i-- > 0) m_type.DeflateDataEx(fresh + static_cast<size_t>(i) * m_size, true);
        std::free(slots);
        return err;
    }
    std::free(m_slots);
    m_slots = slots;
    m_allocated = wanted;
    m_read = 0;
    m_write = m_count;
    return kErrNone;
}

MgErr CircularQXDataBuffer::Add(void* element, bool atBack, bool lossy, bool* overflowed) {
    if (!element) return kErrBadArg;
    if (m_count == m_allocated) {
        if (m_count == m_maximum && (lossy || m_isLossy)) {
            if (overflowed) *overflowed = true;
            // In a full ring m_read equals m_write. Adding D to A, B, C at the back swaps it with
            // A and gives B, C, D; at the front it swaps with C and gives D, A, B. The count stays
            // the same.
            if (!atBack) m_read = m_write = Previous(m_write);
            Exchange(element, Slot(m_write), m_size);
            if (atBack) m_read = m_write = Next(m_write);
            return kErrNone;
        }
        if (const MgErr err = Grow()) return err;
    }
    if (atBack) {
        Exchange(element, Slot(m_write), m_size);
        m_write = Next(m_write);
    } else {
        m_read = Previous(m_read);
        Exchange(element, Slot(m_read), m_size);
    }
    m_count++;
    return kErrNone;
}

MgErr CircularQXDataBuffer::TakeFront(void* element, bool copy) {
    if (!m_count) return kErrBufferEmpty;
    if (copy) return element ? m_type.CopyData(Slot(m_read), element) : MgErr{kErrNone};
    // With a null element the dropped value stays in its slot until a later exchange or the
    // destructor takes it.
    if (element) Exchange(element, Slot(m_read), m_size);
    if (m_count == 1) {
        Clear();
    } else {
        m_read = Next(m_read);
        m_count--;
    }
    return kErrNone;
}

MgErr CircularQXDataBuffer::GetAll(const TDImpPtr& arrayType, UHandle* array, bool keep) {
    if (!array) {
        if (!keep) Clear();
        return kErrNone;
    }
    if (!arrayType.IsArray() || !ServeAs(m_type, GetEltTDRFromContainer(arrayType))) return kErrGeneric;
    // Size 0 first releases the old contents. If the second resizing fails, the elements are still
    // in the ring, which the release of a queue depends on.
    if (const MgErr err = SetArraySizeFromTDPtr(arrayType, array, 0)) return err;
    if (!m_count) return kErrNone;
    if (const MgErr err = SetArraySizeFromTDPtr(arrayType, array, static_cast<size_t>(m_count))) return err;
    *reinterpret_cast<int32_t*>(**array) = m_count;
    uint8_t* const elements = ArrayElts(arrayType, *array);
    for (int32_t i = 0, slot = m_read; i < m_count; i++, slot = Next(slot)) {
        uint8_t* const element = elements + static_cast<size_t>(i) * m_size;
        if (!keep) {
            Exchange(element, Slot(slot), m_size);
        } else if (const MgErr err = m_type.CopyData(Slot(slot), element)) {
            SetArraySizeFromTDPtr(arrayType, array, 0);
            return err;
        }
    }
    if (!keep) Clear();
    return kErrNone;
}
