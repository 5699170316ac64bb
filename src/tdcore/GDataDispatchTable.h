// The functions by which collections handle single elements of a type that has no collection of its own. A collection
// finds the table of its element type once. Collections of the same type share it.
#pragma once

#include "tdcore/GCollection.h"

using GData = void*;  // a pointer block of DSNewPClr with one value, or null

class GDataDispatchTable {
public:
    explicit GDataDispatchTable(const TDImpPtr& type) : m_functor(this), m_type(type) {}
    GDataDispatchTable(const GDataDispatchTable&) = delete;
    GDataDispatchTable& operator=(const GDataDispatchTable&) = delete;

    // The order of the virtual functions is fixed: generated code replaces some.
    virtual ~GDataDispatchTable();
    virtual MgErr NewData(GData* data);  // makes a default value; an existing value stays
    virtual MgErr ResetData(void* data);
    virtual void DisposeDataInPlace(void* data);  // frees what the value owns, but not its bytes
    virtual void DisposeData(GData* data);
    virtual MgErr CopyData(const void* source, void* destination);
    virtual bool IsEqual(const void* a, const void* b);
    virtual int32_t Compare(const void* a, const void* b);
    virtual bool LessThan(const void* a, const void* b);
    virtual const TriStateCompareFunctor& GetCompareFunctor();

    const TDImpPtr& Type() const { return m_type; }
    // The caller must have a reference already.
    void AddRef() { __atomic_add_fetch(&m_references, 1, __ATOMIC_RELAXED); }
    void Release();

private:
    friend GDataDispatchTable* GetGDataDispatchTable(const TDImpPtr& type, const void* operations);
    struct Functor final : TriStateCompareFunctor {
        explicit Functor(GDataDispatchTable* owner) : table(owner) {}
        int32_t Compare(const void* a, const void* b) const override { return table->Compare(a, b); }
        GDataDispatchTable* table;
    } m_functor;
    const TDImpPtr m_type;
    uint32_t m_references = 1;
};

// Answers the table of a type, with a reference for the caller; null when memory runs out. operations: the functions of
// generated code for the type, or null.
GDataDispatchTable* GetGDataDispatchTable(const TDImpPtr& type, const void* operations);
void InitGDataDispatchTableRegistry();  // call it when the type manager starts
void UninitGDataDispatchTableRegistry();

// The order of strings in collections: by their bytes, a prefix first. Null equals the empty string.
int32_t CompareLStrHandles(LStrHandle a, LStrHandle b);
const TriStateCompareFunctor& GetLStrHandleCompareFunctor();
