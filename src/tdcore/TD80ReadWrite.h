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

    // The records written so far. Equal types share one.
    int32_t IndexOf(const TDImp& type) const;  // -1 when it is not there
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

    TDImpPtr ReadEltTD();  // an index, answered with the record read before; null when there is none
    MgErr AppendType(const TDImpPtr& type);
    TMTypeList& Types() { return m_read; }

    // Around a record's body: how much the type holds, from the types that the body refers to.
    void BeginBody() { m_extent = {}; }
    const TDExtent& Extent() const { return m_extent; }

    class OMIdScope {  // around the reading of a refnum id, which may hold others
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
    // Of the record that follows behind its size field, which says size: the length of its key in m_key; 0 when it has
    // none.
    size_t MakeKey(size_t size);
    friend TDImpPtr ConstructEltTD(TDDataReader& reader);

    TMTypeList m_read;
    std::vector<TDExtent> m_extents;  // of the types in m_read
    TDExtent m_extent;
    std::vector<uint8_t> m_key;  // scratch
    bool m_useCache;             // whether records may stand in the cache of those read before
    uint32_t m_idDepth = 0;
};

// A cursor over the body of a record in memory, in which ResolveEltIndices replaces element indices by the identity of
// the elements, so that equal bytes mean equal types. Every step checks the record's end.
struct TDBodyCursor {
    uint8_t* position;
    uint8_t* end;         // of the record
    uint8_t* spare;       // where the upper part of each identity goes, 6 bytes an element
    uint8_t* spareEnd;
    TMTypeList* types;    // what the indices refer to
    bool failed = false;  // sticky: the record cannot serve as a key

    uint32_t ReadNumber(uint32_t bytes);  // steps over it; 0 and failed beyond the end
    uint32_t ReadVariableSizeField();
    void Skip(size_t bytes);
    size_t ResolveIndex();  // 6, or 0 and failed
};

TDImpPtr ConstructEltTD(TDDataReader& reader);  // reads one record into the reader's list; null on failure
constexpr uint32_t kMostNestedTypes = 1000;
constexpr uint32_t kMostTypesInside = 1 << 24;  // in one type, each counted as often as it occurs

// Lists of types. Extra values, when given, are one for each entry. One: the list has exactly one entry.
MgErr FlattenListOfTypes(PersistTDData& persist, const TMTypeList& list, const int32_t* extras, UHandle* out, bool one,
                         const Endianizer* order = nullptr);
MgErr FlattenOneType(PersistTDData& persist, const TDImpPtr& type, UHandle* out, const Endianizer* order = nullptr);
MgErr UnFlattenListOfTypesFromBuffer(PersistTDData& persist, const void* bytes, size_t length, TMTypeList& list,
                                     std::vector<int32_t>* extras, bool one, const Endianizer* order = nullptr);
MgErr UnFlattenListOfTypes(PersistTDData& persist, UHandle handle, TMTypeList& list, std::vector<int32_t>* extras,
                           bool one, const Endianizer* order = nullptr);
MgErr UnFlattenOneType(PersistTDData& persist, UHandle handle, TDImpPtr* type, const Endianizer* order = nullptr);

// The same as resources of a resource file, given by its reference number.
MgErr FlattenListOfTypesToResource(PersistTDData& persist, int32_t id, uint32_t file, uint32_t resourceType,
                                   const TMTypeList& list, const int32_t* extras, bool one);
MgErr FlattenOneTypeToResource(PersistTDData& persist, int32_t id, uint32_t file, uint32_t resourceType,
                               const TDImpPtr& type);
MgErr UnFlattenOneTypeFromResource(PersistTDData& persist, int32_t id, uint32_t file, uint32_t resourceType,
                                   TDImpPtr* type);
