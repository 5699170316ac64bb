// Arrays for tests, and a watch over the handles that they own.
#pragma once
#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "Texts.h"
#include "data/ArrayRoutines.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/DSTM.h"

// An array of so many dimensions whose elements are plain values.
template <class T>
class PlainArray {
public:
    explicit PlainArray(int32_t nDims = 1) : m_nDims(nDims) {}
    // The block is sized by the elements and the sizes are stored unchecked, so they may disagree:
    // ({2, 7}, {}) serves as a model of a shape and must not be read with Elements().
    PlainArray(const std::vector<int32_t>& sizes, const std::vector<T>& elements)
        : m_nDims(static_cast<int32_t>(sizes.size())) {
        m_array = DSNewHandle(Header() + elements.size() * sizeof(T));
        std::memcpy(*m_array, sizes.data(), 4 * sizes.size());
        std::copy(elements.begin(), elements.end(), Elts());
    }
    PlainArray(const PlainArray&) = delete;
    PlainArray& operator=(const PlainArray&) = delete;
    ~PlainArray() { DSDisposeHandle(m_array); }

    // A routine may replace or free the handle through this pointer; the destructor disposes of
    // whatever is there at the end.
    UHandle* Var() { return &m_array; }
    UHandle Get() const { return m_array; }
    UHandle Take() { return std::exchange(m_array, nullptr); }
    int32_t** Like() { return reinterpret_cast<int32_t**>(m_array); }
    // Elements align to their size, but to 8 at most: two dimensions of int32_t give 8, one of
    // double gives 4 rounded up to 8.
    int32_t Header() const {
        const int32_t alignment = sizeof(T) < 8 ? sizeof(T) : 8;
        return (4 * m_nDims + alignment - 1) / alignment * alignment;
    }
    std::vector<int32_t> Sizes() const {
        return m_array ? std::vector<int32_t>(ArraySizes(m_array), ArraySizes(m_array) + m_nDims)
                       : std::vector<int32_t>();
    }
    T* Elts() const { return reinterpret_cast<T*>(*m_array + Header()); }
    // Trusts the stored sizes, so after a resize that doesn't write them the test has to do so
    // first.
    std::vector<T> Elements() const {
        size_t count = m_array ? 1 : 0;
        for (const int32_t size : Sizes()) count *= size;
        return m_array ? std::vector<T>(Elts(), Elts() + count) : std::vector<T>();
    }

private:
    const int32_t m_nDims;
    UHandle m_array = nullptr;
};

// Counts the handles that are made and not freed while it lives.
class HandleWatch {  // one at a time
public:
    HandleWatch() {
        s_live = 0;
        // The lambda captures nothing, so it can be passed as a plain function, and the count has
        // to be static. Failed operations don't count. A handle made earlier but freed during the
        // watch would bring the count below 0.
        SetAllocationTraceHook([](int32_t operation, MgErr err, UHandle, size_t, size_t) {
            if (!err) s_live += operation == 0 ? 1 : operation == 2 ? -1 : 0;
        });
    }
    ~HandleWatch() {
        SetAllocationTraceHook(nullptr);
        EXPECT_EQ(0, s_live) << "handles left";
    }

private:
    static inline int s_live = 0;
};

// An array of strings, released with them.
class TextArray {
public:
    explicit TextArray(const std::vector<int32_t>& sizes, const std::vector<std::string>& texts = {})
        : m_nDims(static_cast<int32_t>(sizes.size())) {
        // Without texts the handle stays null, and the sizes just tell the number of dimensions.
        if (texts.empty()) return;
        // The block is cleared, so an empty text stays a null handle, which Texts() reads back as
        // "".
        m_array = DSNewHClr(Header() + texts.size() * sizeof(LStrHandle));
        std::memcpy(*m_array, sizes.data(), 4 * sizes.size());
        for (size_t i = 0; i < texts.size(); i++)
            if (!texts[i].empty()) Elts()[i] = LongText(texts[i]).Release();
    }
    TextArray(const TextArray&) = delete;
    TextArray& operator=(const TextArray&) = delete;
    ~TextArray() {
        // Goes by the stored sizes: were they too small after a resize, the strings beyond them
        // would be left over.
        for (size_t i = 0; i < Count(); i++) DSDisposeHandle(reinterpret_cast<UHandle>(Elts()[i]));
        DSDisposeHandle(m_array);
    }

    UHandle* Var() { return &m_array; }
    UHandle Take() { return std::exchange(m_array, nullptr); }
    int32_t Header() const { return (4 * m_nDims + 7) / 8 * 8; }
    LStrHandle* Elts() const { return reinterpret_cast<LStrHandle*>(*m_array + Header()); }
    size_t Count() const {
        size_t count = m_array ? 1 : 0;
        for (int32_t i = 0; m_array && i < m_nDims; i++) count *= ArraySizes(m_array)[i];
        return count;
    }
    std::vector<std::string> Texts() const {
        std::vector<std::string> texts;
        for (size_t i = 0; i < Count(); i++) texts.push_back(Elts()[i] ? StrOf(Elts()[i]) : "");
        return texts;
    }

private:
    const int32_t m_nDims;
    UHandle m_array = nullptr;
};

inline uint32_t AddType(DSTM& types, const TDImpPtr& type) {
    uint32_t index = DSTM::kNoValue;
    EXPECT_EQ(0, types.AddTD(type, 0, &index));
    return index;
}
