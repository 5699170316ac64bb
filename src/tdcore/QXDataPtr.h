// A typed value: where it lies and what it is. Code that learns types only at run time reads, writes, walks and resizes
// values through it.
#pragma once
#include <string>

#include "qxrt/Time.h"
#include "tdcore/TDImpPtr.h"

struct QXArrayDataPtr;
class QXDataCursor;

// Does not own the data unless Allocate made it; then Dispose releases it.
struct QXDataPtr {
    TDImpPtr type;
    void* data = nullptr;

    QXDataPtr LookThroughVariants() const;  // to what the innermost variant holds
    MgErr Allocate();                       // a block with the type's default value
    MgErr InitDefault();
    MgErr Reset();   // a new block in place of that of Allocate
    MgErr Clear();   // to zeros; what the value owned stays somebody else's
    void Deflate();  // releases what the value owns
    MgErr Dispose();
    MgErr CopyFrom(const QXDataPtr& source, uint32_t flags = 0) {
        return source.type.CopyDataConvert(type, source.data, data, flags);
    }
    UHandle GetHandle() const { return *static_cast<UHandle*>(data); }

    // Numbers are converted. Time stamps are seconds.
    int32_t GetInt32() const;
    void SetInt32(int32_t value);
    float GetFloat32() const;
    void SetFloat32(float value);
    double GetDouble() const;
    void SetDouble(double value);
    void GetTimestamp(ATime128* value) const;
    void SetTimestamp(const ATime128& value);
    MgErr GetString(std::string* text) const;  // 1 for what is no string, here and below
    MgErr SetString(const std::string& text);

    // Arrays; the data are the address of the handle variable. What changes one refuses views with 1.
    int64_t ArrayElementCount() const;          // of a cluster its elements; of another value 1
    QXArrayDataPtr ArrayElementPtr() const;     // the first element, null when there is none
    MgErr SetArraySize(int32_t count);          // of one dimension; 0 frees the handle
    MgErr SetArraySize2D(int32_t rows, int32_t columns);
    MgErr DeleteElement(int32_t index);
    MgErr InsertElement(const QXDataPtr& value, int32_t index);  // -1 appends
    MgErr SetNumericArray(uint16_t typeCode, const void* source, int32_t count);
    // Fills the rest of the room with zeros; *count tells how many elements there are.
    void GetNumericArray(uint16_t typeCode, void* destination, int32_t capacity, int32_t* count) const;

    QXDataCursor Begin() const;
    QXDataPtr Element(int32_t index) const;  // without type and data beyond the last one
};

struct QXArrayDataPtr : QXDataPtr {
    int32_t stride = 0;
};

// Stands at an element of an array or a cluster, or at a single value.
class QXDataCursor {
public:
    explicit QXDataCursor(const QXDataPtr& value);
    QXDataPtr operator*() const { return m_element; }
    void Advance(int32_t step);  // the caller stays within the value

private:
    enum Kind { kArray, kSlice, kCluster, kSingle } m_kind;
    QXDataPtr m_element, m_container;
    int32_t m_index = 0;
};

// A value of its own, released at the end. Small ones need no block.
class QXLocalValue : public QXDataPtr {
public:
    explicit QXLocalValue(const TDImpPtr& valueType, MgErr* status = nullptr);  // cleared
    ~QXLocalValue();
    QXLocalValue(const QXLocalValue&) = delete;
    QXLocalValue& operator=(const QXLocalValue&) = delete;

private:
    alignas(16) uint8_t m_small[128];
};

class QXLocalArray : public QXDataPtr {
public:
    explicit QXLocalArray(const TDImpPtr& arrayType);
    explicit QXLocalArray(uint16_t typeCode);  // of one dimension
    ~QXLocalArray() { Deflate(); }
    QXLocalArray(const QXLocalArray&) = delete;
    QXLocalArray& operator=(const QXLocalArray&) = delete;

private:
    UHandle m_handle = nullptr;
};
