// Saved type records and lists of them.
//
// A record: size | typedef prefix (0x00F1, time stamp, qualified name, inner size) when there is one | type word (low
// byte the type code, high byte flags) | body | name when the type word has 0x4000. Types that a type is made of stand
// before it in the list, and its body holds their indices. Sizes and indices are variable-size fields; all is
// big-endian unless the caller gives another order.
#pragma once
#include "tdcore/FlattenedTypeCache.h"
#include "tdcore/QXData.h"
#include "tdcore/TMTypeList.h"

class TDDataWriter : public QXDataWriter {
public:
    TDDataWriter(PersistTDData* types, OutputBuf* out, const Endianizer* order, uint32_t flags = 0)
        : QXDataWriter(types, out, order, flags) {}

    // The records that have been written. Equal types share one.
    int32_t IndexOf(const TDImp& type) const;  // -1 when it hasn't been written
    MgErr AddType(const TDImpPtr& type, int32_t* index);
    uint32_t NumTypes() const { return m_written.Count(); }

private:
    struct Saved : TDImpPtr {
        Saved() = default;
        Saved(const TDImpPtr& type, int32_t at) : TDImpPtr(type), index(at) {}
        int32_t index = -1;
    };
    TDHashTable<Saved, TDImp> m_written;
};

class TDDataReader : public QXDataReader {
public:
    TDDataReader(PersistTDData* types, InputBuf* in, const Endianizer* order, uint32_t flags = 0)
        : QXDataReader(types, in, order, flags), m_useCache(MayUseCache()) {}
    TDDataReader(InputBuf* in, uint32_t version, uint64_t context, const Endianizer* order, uint32_t flags = 0)
        : QXDataReader(in, version, context, order, flags), m_useCache(MayUseCache()) {}

    TDImpPtr ReadEltTD();  // reads an index, and answers the record read before at that place; null for none
    MgErr AppendType(const TDImpPtr& type);
    TMTypeList& Types() { return m_read; }

    // Call it before and after reading a record's body: computes the size of the type from the types in the body.
    void BeginBody() { m_extent = {}; }
    const TDExtent& Extent() const { return m_extent; }

    class OMIdScope {  // exists while a refnum id is read, since ids may contain types with ids
    public:
        explicit OMIdScope(TDDataReader& reader) : m_depth(reader.m_idDepth) { m_depth++; }
        ~OMIdScope() { m_depth--; }
        OMIdScope(const OMIdScope&) = delete;
        OMIdScope& operator=(const OMIdScope&) = delete;
        uint32_t Depth() const { return m_depth; }

    private:
        uint32_t& m_depth;
    };

private:
    bool MayUseCache() const;
    // Makes the key of the next record, whose size field has been read, in m_key. Answers the key's length, or 0 for a
    // record without a key.
    size_t MakeKey(size_t size);
    friend TDImpPtr ConstructEltTD(TDDataReader& reader);

    TMTypeList m_read;
    std::vector<TDExtent> m_extents;  // the sizes of the types in m_read
    TDExtent m_extent;
    std::vector<uint8_t> m_key;  // the buffer for keys
    bool m_useCache;             // whether known records may be taken from the cache
    uint32_t m_idDepth = 0;
};

// A cursor over a record's body in memory. ResolveEltIndices replaces element indices by the identities of the
// elements, so that equal bytes mean equal types. Every step checks the end of the record.
struct TDBodyCursor {
    uint8_t* position;
    uint8_t* end;         // the end of the record
    uint8_t* spare;       // the place for the upper part of each identity, 6 bytes for an element
    uint8_t* spareEnd;
    TMTypeList* types;    // the types to which the indices refer
    bool failed = false;  // once set, the record can't serve as a key

    uint32_t ReadNumber(uint32_t bytes);  // reads and skips a number; 0, with failed set, beyond the end
    uint32_t ReadVariableSizeField();
    void Skip(size_t bytes);
    size_t ResolveIndex();  // answers 6, or 0 with failed set
};

TDImpPtr ConstructEltTD(TDDataReader& reader);  // reads a record into the reader's list; null after a failure
constexpr uint32_t kMostNestedTypes = 1000;
constexpr uint32_t kMostTypesInside = 1 << 24;  // for one type, each contained type counted as often as it occurs

// Write and read lists of types. extras: one value for each entry, or null. one: the list must have exactly one entry.
MgErr FlattenListOfTypes(PersistTDData& persist, const TMTypeList& list, const int32_t* extras, UHandle* out, bool one,
                         const Endianizer* order = nullptr);
MgErr FlattenOneType(PersistTDData& persist, const TDImpPtr& type, UHandle* out, const Endianizer* order = nullptr);
MgErr UnFlattenListOfTypesFromBuffer(PersistTDData& persist, const void* bytes, size_t length, TMTypeList& list,
                                     std::vector<int32_t>* extras, bool one, const Endianizer* order = nullptr);
MgErr UnFlattenListOfTypes(PersistTDData& persist, UHandle handle, TMTypeList& list, std::vector<int32_t>* extras,
                           bool one, const Endianizer* order = nullptr);
MgErr UnFlattenOneType(PersistTDData& persist, UHandle handle, TDImpPtr* type, const Endianizer* order = nullptr);

// The same for resources in a resource file, whose reference number is given.
MgErr FlattenListOfTypesToResource(PersistTDData& persist, int32_t id, uint32_t file, uint32_t resourceType,
                                   const TMTypeList& list, const int32_t* extras, bool one);
MgErr FlattenOneTypeToResource(PersistTDData& persist, int32_t id, uint32_t file, uint32_t resourceType,
                               const TDImpPtr& type);
MgErr UnFlattenOneTypeFromResource(PersistTDData& persist, int32_t id, uint32_t file, uint32_t resourceType,
                                   TDImpPtr* type);
