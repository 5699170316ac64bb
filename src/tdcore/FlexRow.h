// Moves rows of an array to and from flex data. When an element consists only of plain numbers, Booleans and time
// stamps, whole rows are moved without a call for each value.
#pragma once
#include "tdcore/TDImpPtr.h"

class FlexRow {
public:
    explicit FlexRow(const TDImpPtr& element);
    bool IsFlat() const { return m_count > 0; }  // false: the elements must be moved one by one
    int64_t ElementSize() const { return m_size; }  // in flex data
    void Write(const uint8_t* elements, int64_t stride, int64_t count, uint8_t* out) const;
    void Read(const uint8_t* in, uint8_t* elements, int64_t count) const;  // the elements lie side by side

private:
    static constexpr int kMostLeaves = 64;
    struct Leaf {
        uint32_t offset;      // in memory
        uint16_t flexOffset;  // the offset in an element's flex form
        uint8_t size;         // 1, 2, 4, 8 or 16, the same in both forms
        bool isBoolean;       // true is 0xFF in flex data
        bool isPadded;        // a zero byte follows
    };
    bool Add(const TDImpPtr& type, size_t offset, bool inCluster);
    bool IsPlain() const { return m_count == 1 && !m_leaves[0].isBoolean && m_size == m_stride; }

    Leaf m_leaves[kMostLeaves];
    int m_count = 0;
    int64_t m_size = 0;
    int64_t m_stride;  // from an element to its neighbour in memory
};
