// Types that contain other types: a single one (arrays, blocks, sets), or a list (clusters, functions, maps). An
// element is either interned and shared, or a writable descriptor that belongs to this container.
#pragma once
#include <vector>

#include "tdcore/TDImpPtr.h"

// The limit for the size of values. Files may contain larger counts: such values get this size plus one.
constexpr uint32_t kMostValueSize = 0x7FFFFFFF;
constexpr uint32_t ClampValueSize(uint64_t size) {
    return size > kMostValueSize ? kMostValueSize + 1 : static_cast<uint32_t>(size);
}

// The address at an offset in a value.
inline const uint8_t* ValueAt(const void* data, size_t offset) { return static_cast<const uint8_t*>(data) + offset; }
inline uint8_t* ValueAt(void* data, size_t offset) { return static_cast<uint8_t*>(data) + offset; }

// For VerifyData: reports a problem of the value at the offset, and answers it.
uint32_t ReportEltProblem(const TDImp& container, uint32_t problem, const void* data, uint64_t offset);

class TDContainerImp : public TDImp {
public:
    using TDImp::TDImp;
    void Accept(ITDVisitor& visitor) override;
    bool IsContainer() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsContainer(); }
};

class TDSingleContainerImp : public TDContainerImp {
public:
    TDSingleContainerImp() = default;
    // Shares the element, interned or not.
    explicit TDSingleContainerImp(const TDImpPtr& element) : m_element(element) {}
    TDSingleContainerImp(const TDImpPtr& element, const TDNameImpPtr& name, const TDTypedefImpPtr& typedefAttr)
        : TDContainerImp(name, typedefAttr), m_element(element) {}

    uint32_t ComputeHash() const override;
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    MgErr FlattenTD(TDDataWriter& writer, int32_t* index) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    size_t ResolveEltIndices(TDBodyCursor& cursor) const override;
    bool ConvertBooleanKind(TDImpPtr* result, bool toOld) override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsCoercibleTo(const TDImp& other) const override;
    bool IsSingleContainer() const override { return true; }
    int32_t VisitElts(TDVisitProc visit, void* argument, TDDescendProc descend, TDImpPtr* replacement) override;

    MgErr SetEltTD(const TDImpPtr& element);  // shares an interned type, and copies a writable one
    const TDImpPtr& Elt() const { return m_element; }
    static bool IsKind(const TDImp& type) { return type.IsSingleContainer(); }

protected:
    bool UnEphemeralizeWithElt(bool queryOnly);  // for kinds whose UnEphemeralizeTD includes the element

private:
    TDImpPtr m_element;  // null only while the descriptor is being built
};

class TDMultiContainerImp : public TDContainerImp {
public:
    using TDContainerImp::TDContainerImp;

    uint32_t ComputeHash() const override;
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    MgErr FlattenTD(TDDataWriter& writer, int32_t* index) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    size_t ResolveEltIndices(TDBodyCursor& cursor) const override;
    bool ConvertBooleanKind(TDImpPtr* result, bool toOld) override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsCoercibleTo(const TDImp& other) const override;
    bool IsMultiContainer() const override { return true; }
    int32_t VisitElts(TDVisitProc visit, void* argument, TDDescendProc descend, TDImpPtr* replacement) override;

    // kErrBadArg for a null element or an index out of range, kErrNoMemory when memory runs out. After a failure
    // nothing has changed.
    virtual MgErr AppendEltTD(const TDImpPtr& element);
    virtual MgErr InsertEltTD(const TDImpPtr& element, uint32_t index);
    virtual MgErr ReplaceEltTD(const TDImpPtr& element, uint32_t index);
    virtual MgErr RemoveEltTD(uint32_t index);
    virtual MgErr ClearEltTDs();

    uint32_t NumElts() const { return static_cast<uint32_t>(m_elements.size()); }
    const std::vector<TDImpPtr>& Elts() const { return m_elements; }
    const TDImpPtr& EltAt(uint32_t index) const;  // null for an index out of range
    int32_t FindEltByName(const char* name) const;
    MgErr ReserveElts(uint32_t count);
    static bool IsKind(const TDImp& type) { return type.IsMultiContainer(); }

private:
    std::vector<TDImpPtr> m_elements;  // none is null
};

using TDRContainer = TDRead<TDContainerImp>;
using TDRSingleContainer = TDRead<TDSingleContainerImp>;
using TDRMultiContainer = TDRead<TDMultiContainerImp>;
using TDWContainer = TDWrite<TDContainerImp>;
using TDWSingleContainer = TDWrite<TDSingleContainerImp>;

// The element types in the container's own form; null for none.
const TDImpPtr& GetEltTDRFromContainer(const TDImpPtr& container);
const TDImpPtr& GetEltTDR(const TDImpPtr& container, uint32_t index);

// For everything that holds a type, refnum ids included. Interned types are equal only if they are the same object, so
// that they need no comparison.
bool IsSameTD(const TDImpPtr& a, const TDImpPtr& b);
// Answers the type in the form in which a holder keeps it: an interned type is shared, a writable one is copied (null
// when memory runs out).
TDImpPtr ShareOrCopyTD(const TDImpPtr& type);
// Writes the type's record, unless the writer has it, and adds the size of its index.
MgErr SizeHeldTD(const TDImpPtr& type, TDDataWriter& writer, size_t* size);
void DumpHeldTD(const TDImpPtr& type, const char* prefix);  // accepts null

// Builds a container element by element: builder << a << b. After a reported failure the rest of the chain does
// nothing.
class TDWMultiContainer : public TDWrite<TDMultiContainerImp> {
public:
    using TDWrite::TDWrite;
    TDWMultiContainer& operator<<(const TDImpPtr& element);
};
