// Loops over the records, and arrays of records, in the fields of heap objects. A derived class handles each field or
// element.
#pragma once
#include "saveload/LoadFormat.h"

// A record: an object of one class with its fields.
class ISpecificObjectLoader {
public:
    // classes null: takes records of any class, for fields that only hold one.
    ISpecificObjectLoader(const SLTag* classes, int32_t classId, const SLTag* fields)
        : m_classes(classes), m_classId(classId), m_fields(fields) {}
    SaveLoadErr Load(LoadFormat& reader);  // kSLNotFound for a record of another class

protected:
    ~ISpecificObjectLoader() = default;
    virtual SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) = 0;

private:
    const SLTag* const m_classes;
    const int32_t m_classId;
    const SLTag* const m_fields;
};

class IGenericArrayLoader {
public:
    SaveLoadErr Load(LoadFormat& reader);

protected:
    ~IGenericArrayLoader() = default;
    virtual SaveLoadErr SetSize(int32_t count) = 0;  // called before the first element
    // The index is not checked against the count.
    virtual SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) = 0;
};

// An array of several dimensions, stored as a record of their sizes and the elements. The last dimension comes first.
class IGenericMultiDimArrayLoader {
public:
    static constexpr int32_t kMaxDimensions = 64;
    SaveLoadErr Load(LoadFormat& reader);

protected:
    ~IGenericMultiDimArrayLoader() = default;
    virtual SaveLoadErr AllocateArray(int32_t dimensions, const int32_t* sizes, int32_t elements) = 0;
    virtual SaveLoadErr LoadElement(LoadFormat& reader, int32_t flatIndex) = 0;
    void GetIndices(int32_t flatIndex, int32_t* indices) const;  // gives an index for each dimension

private:
    class Record;
    class Sizes;
    class Elements;
    int32_t m_dimensions = 0, m_sizes[kMaxDimensions];
};
