// A temporary value that begins as its type's default, and is released at the end. Small values need no block of
// memory.
#pragma once
#include "tdcore/QXDataPtr.h"

class DefaultDataBuffer : private QXLocalValue {
public:
    explicit DefaultDataBuffer(const TDImpPtr& valueType) : QXLocalValue(valueType, &m_error) {
        if (!m_error) m_error = InitDefault();
    }
    bool IsValid() const { return !m_error; }  // false when memory ran out
    void* Data() const { return data; }
    // Sets the value to zeros. deflate: first releases everything that it owns; otherwise that now belongs to the
    // caller.
    void Release(bool deflate) {
        if (deflate) Deflate();
        Clear();
    }

private:
    MgErr m_error;
};
