// The elements of a queue or a notifier: a ring of values of one type. Values are exchanged rather than copied: what
// they own moves with them, and every slot always holds a valid value. Callers hold a lock.
#pragma once
#include "tdcore/TDImpPtr.h"

// Whether elements can be handed out as values of another type, for instance with another type definition.
bool ServeAs(const TDImpPtr& elements, const TDImpPtr& wanted);

class CircularQXDataBuffer {
public:
    CircularQXDataBuffer(const TDImpPtr& type, int32_t maximum, bool lossy);  // maximum below 0: no limit
    ~CircularQXDataBuffer();
    CircularQXDataBuffer(const CircularQXDataBuffer&) = delete;
    CircularQXDataBuffer& operator=(const CircularQXDataBuffer&) = delete;

    const TDImpPtr& Type() const { return m_type; }
    int32_t Count() const { return m_count; }
    int32_t Maximum() const { return m_maximum; }

    // Adds an element. When the buffer is full and lossy, or lossy is set, the caller gets the element at the other
    // end.
    MgErr Add(void* element, bool atBack, bool lossy, bool* overflowed = nullptr);
    MgErr TakeFront(void* element, bool copy);  // null drops the element
    // Moves or copies all elements in their order into an array, whose former value is released. Without an array they
    // are dropped.
    MgErr GetAll(const TDImpPtr& arrayType, UHandle* array, bool keep);

private:
    uint8_t* Slot(int32_t i) const { return m_slots + static_cast<size_t>(i) * m_size; }
    int32_t Next(int32_t i) const { return i + 1 == m_allocated ? 0 : i + 1; }
    int32_t Previous(int32_t i) const { return (i ? i : m_allocated) - 1; }
    MgErr Grow();
    MgErr Reallocate(int32_t slots);
    void Clear() { m_count = m_read = m_write = 0; }

    const TDImpPtr m_type;
    const uint32_t m_size;
    const int32_t m_maximum;
    const bool m_isLossy;
    int32_t m_count = 0, m_read = 0, m_write = 0, m_allocated = 0;
    uint8_t* m_slots = nullptr;
};
