// A temporary value with its type's default, released at the end. Small ones need no block.
#pragma once
#include "tdcore/QXDataPtr.h"

class DefaultDataBuffer : private QXLocalValue {
public:
    explicit DefaultDataBuffer(const TDImpPtr& valueType) : QXLocalValue(valueType, &m_error) {
        if (!m_error) m_error = InitDefault();
    }
    bool IsValid() const { return !m_error; }  // false when memory ran out
    void* Data() const { return data; }
    // Gives up the value, which becomes zeros. Without deflating, what it owned is the caller's.
    void Release(bool deflate) {
        if (deflate) Deflate();
        Clear();
    }

private:
    MgErr m_error;
};
