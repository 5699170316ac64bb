// The name of an item within its libraries and classes: a library, a class in it, a member of that class.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class DebugStream;
class QXDataReader;
class QXDataWriter;

// Names are bytes and may be empty. As text they are joined by ":". Functions that return an MgErr catch a lack of
// memory and leave the name as it was.
class QualifiedName {
public:
    QualifiedName() = default;
    explicit QualifiedName(ConstPStr name);
    static const QualifiedName& Empty();

    int32_t Size() const { return static_cast<int32_t>(m_names.size()); }
    const std::string& operator[](int32_t index) const { return m_names[index]; }
    const std::string& Last() const;  // an empty text for an empty list
    MgErr Assign(const QualifiedName& other);
    void Clear() { m_names.clear(); }
    MgErr Insert(const std::string& name, int32_t index);  // inserts before the index; a larger index appends
    MgErr Insert(ConstPStr name, int32_t index);
    MgErr InsertBytes(const void* bytes, size_t length, int32_t index);
    void Remove(int32_t index);                                       // does nothing for an index out of range
    // Inserts all names of the other but its last ones.
    MgErr PrependNames(const QualifiedName& other, int32_t butLast);

    MgErr SetFromLStr(const LStr* text);  // parses "a:b"; a doubled separator counts as one
    MgErr SetFromString(const std::string& text);
    MgErr ToString(std::string* text) const;

    // Compares the bytes name by name. A list that is the beginning of another one is smaller.
    int32_t Compare(const QualifiedName& other) const;
    bool operator==(const QualifiedName& other) const { return m_names == other.m_names; }
    bool IsSameInAnyCase(const QualifiedName& other) const;
    bool StartsWithSameNames(const QualifiedName& other, int32_t count) const;

    // u32 count | the names, each a length byte and at most 255 bytes
    MgErr Flatten(QXDataWriter& writer) const;
    MgErr Unflatten(QXDataReader& reader);  // appends to the existing names
    size_t FlatSize(uint32_t version) const;

private:
    std::vector<std::string> m_names;
};
DebugStream& operator<<(DebugStream& stream, const QualifiedName& name);
