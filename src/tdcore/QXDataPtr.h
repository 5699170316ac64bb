// A typed value: its address and its type. With it, code that learns types only at run time reads, writes, walks and
// resizes values.
#pragma once
#include <string>

#include "qxrt/Time.h"
#include "tdcore/TDImpPtr.h"

struct QXArrayDataPtr;
class QXDataCursor;

// Doesn't own the data, unless Allocate has made them; Dispose releases those.
struct QXDataPtr {
    TDImpPtr type;
    void* data = nullptr;

    QXDataPtr LookThroughVariants() const;  // answers the value within the innermost variant
    MgErr Allocate();                       // makes a block with the type's default value
    MgErr InitDefault();
    MgErr Reset();   // replaces the block of Allocate by a new one
    MgErr Clear();   // sets the data to zeros without releasing anything
    void Deflate();  // releases what the value owns
    MgErr Dispose();
    MgErr CopyFrom(const QXDataPtr& source, uint32_t flags = 0) {
        return source.type.CopyDataConvert(type, source.data, data, flags);
    }
    UHandle GetHandle() const { return *static_cast<UHandle*>(data); }

    // These convert numbers. A time stamp counts as its seconds.
    int32_t GetInt32() const;
    void SetInt32(int32_t value);
    float GetFloat32() const;
    void SetFloat32(float value);
    double GetDouble() const;
    void SetDouble(double value);
    void GetTimestamp(ATime128* value) const;
    void SetTimestamp(const ATime128& value);
    MgErr GetString(std::string* text) const;  // kErrBadArg for other values than strings, here and below
    MgErr SetString(const std::string& text);

    // Arrays. The data are the address of the handle variable. Functions that change an array answer 1 for views.
    int64_t ArrayElementCount() const;          // for a cluster the number of elements; 1 for any other value
    QXArrayDataPtr ArrayElementPtr() const;     // null for an empty array
    MgErr SetArraySize(int32_t count);          // for one dimension; 0 frees the handle
    MgErr SetArraySize2D(int32_t rows, int32_t columns);
    MgErr DeleteElement(int32_t index);
    MgErr InsertElement(const QXDataPtr& value, int32_t index);  // -1 appends
    MgErr SetNumericArray(uint16_t typeCode, const void* source, int32_t count);
    // Fills unused room with zeros; *count is the number of elements.
    void GetNumericArray(uint16_t typeCode, void* destination, int32_t capacity, int32_t* count) const;

    QXDataCursor Begin() const;
    QXDataPtr Element(int32_t index) const;  // has neither type nor data behind the last element
};

struct QXArrayDataPtr : QXDataPtr {
    int32_t stride = 0;
};

// A position at an element of an array or a cluster, or at a single value.
class QXDataCursor {
public:
    explicit QXDataCursor(const QXDataPtr& value);
    QXDataPtr operator*() const { return m_element; }
    void Advance(int32_t step);  // must not leave the value

private:
    enum Kind { kArray, kSlice, kCluster, kSingle } m_kind;
    QXDataPtr m_element, m_container;
    int32_t m_index = 0;
};

// Owns a value, and releases it at the end. Small values need no block.
class QXLocalValue : public QXDataPtr {
public:
    explicit QXLocalValue(const TDImpPtr& valueType, MgErr* status = nullptr);  // the value is cleared
    ~QXLocalValue();
    QXLocalValue(const QXLocalValue&) = delete;
    QXLocalValue& operator=(const QXLocalValue&) = delete;

private:
    alignas(16) uint8_t m_small[128];
};

class QXLocalArray : public QXDataPtr {
public:
    explicit QXLocalArray(const TDImpPtr& arrayType);
    explicit QXLocalArray(uint16_t typeCode);  // makes an array of one dimension
    ~QXLocalArray() { Deflate(); }
    QXLocalArray(const QXLocalArray&) = delete;
    QXLocalArray& operator=(const QXLocalArray&) = delete;

private:
    UHandle m_handle = nullptr;
};
