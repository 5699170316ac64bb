/*
 * Gives types that hold other types their common behaviour, for one element type or an ordered
 * list of them. Most operations do the base class's part and then apply the same operation to the
 * elements, so they recurse through nested types. Flattening goes the other way: the elements'
 * records are written before the container's own, whose body refers to them by index. Edits drop
 * the stored hash first and then keep an interned element as it is, or a private copy of a
 * writable one. The free functions at the end reach elements through a plain type pointer and give
 * the null type where there is none.
 */
#include "tdcore/TDContainer.h"

#include <cstring>
#include <string>

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDUtility.h"

namespace {

// Writes the records of the element's type, unless the writer has them.
MgErr FlattenElement(const TDImpPtr& element, TDDataWriter& writer) {
    // The index is dropped here, because WriteTDBody looks it up again from the element through
    // WriteEltIndex.
    int32_t index;
    return element ? element.FlattenTD(writer, &index) : MgErr{kErrGeneric};
}

// Converts the element. *result is the new type, if anything has changed.
bool ConvertElement(const TDImpPtr& element, bool toOld, TDImpPtr* result) {
    if (!element) return false;
    // An interned type is shared by its users, so it must not be converted in place.
    if (element->IsInterned()) {
        DbgMsg(kDWarn) << "What are you doing?  This TDImpPtr is readonly!";
        return false;
    }
    *result = element;
    // The result starts out as the element itself, since a type may convert itself in place and
    // leave the pointer alone, as the containers below do.
    return element->ConvertBooleanKind(result, toOld);
}

}  // namespace

// Two interned types that are not the same object are different, so the deep comparison runs only
// if at least one of them is writable.
bool IsSameTD(const TDImpPtr& a, const TDImpPtr& b) {
    return a.IsSame(b) || (a && b && !(a->IsInterned() && b->IsInterned()) && a->IsEqual(*b));
}

// The type must not be null; callers check that first. The copy keeps later changes to the
// caller's writable type out of the container. A null result means that copying failed.
TDImpPtr ShareOrCopyTD(const TDImpPtr& type) { return type->IsInterned() ? type : type.StrippedCopy(); }

// Adds to *size both the element's own records and the field that holds its index in the
// container's body. On an error *size stays as it was.
MgErr SizeHeldTD(const TDImpPtr& type, TDDataWriter& writer, size_t* size) {
    size_t own = 0;
    if (const MgErr err = type.FlatTDSize(&own, writer)) return err;
    *size += own + VariableSizeFieldSize(writer.IndexOf(*type));
    return kErrNone;
}

void DumpHeldTD(const TDImpPtr& type, const char* prefix) {
    if (type)
        type->Dump(prefix);
    else
        DbgMsg(kDPrintf) << prefix << "\tNULL";
}

uint32_t ReportEltProblem(const TDImp& container, uint32_t problem, const void* data, uint64_t offset) {
    // The offset is only dressed up as a pointer for the log's formatting and is not followed
    // here.
    const DbgFmtPtr where(reinterpret_cast<const void*>(offset));
    return LogDataProblem(container, problem, data, &where);
}

TD_ACCEPT(TDContainerImp, Container)
TD_ACCEPT(TDSingleContainerImp, SingleContainer)
TD_ACCEPT(TDMultiContainerImp, MultiContainer)

uint32_t TDSingleContainerImp::ComputeHash() const {
    // A container without an element hashes like its base part alone.
    return TDImp::ComputeHash() + (m_element ? m_element->Hash() : 0);
}

MgErr TDSingleContainerImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    if (m_element)
        if (const MgErr err = SizeHeldTD(m_element, writer, size)) return err;
    return TDImp::FlatTDSize(size, writer, index);
}

bool TDSingleContainerImp::IsEqual(const TDImp& other) const {
    if (this == &other) return true;
    if (!TDImp::IsEqual(other)) return false;
    // The cast relies on the base comparison having turned away types of another kind, so that
    // must come first.
    return IsSameTD(m_element, static_cast<const TDSingleContainerImp&>(other).m_element);
}

// Fills the target, a writable copy in the making, with a copy of the element that can be changed
// on its own. MemberCheckIn is the counterpart and uses the element's canonical type instead.
void TDSingleContainerImp::MemberCheckOut(TDImp& target) const {
    TDImp::MemberCheckOut(target);
    TDImpPtr& copy = static_cast<TDSingleContainerImp&>(target).m_element;
    copy = m_element.StrippedCopy();
    // A null copy is an error only if there was an element to copy; a container without one is
    // copied as it is.
    if (m_element && !copy) AbandonCopy();
}

void TDSingleContainerImp::MemberCheckIn(TDImp& target) const {
    TDImp::MemberCheckIn(target);
    TDImpPtr& copy = static_cast<TDSingleContainerImp&>(target).m_element;
    copy = m_element.Canonical();
    if (m_element && !copy) AbandonCopy();
}

MgErr TDSingleContainerImp::FlattenTD(TDDataWriter& writer, int32_t* index) const {
    if (m_element)
        if (const MgErr err = FlattenElement(m_element, writer)) return err;
    return TDImp::FlattenTD(writer, index);
}

MgErr TDSingleContainerImp::WriteTDBody(TDDataWriter& writer) const {
    if (!m_element) return kErrGeneric;
    WriteEltIndex(*m_element, writer);
    return kErrNone;
}

MgErr TDSingleContainerImp::ReadTDBody(TDDataReader& reader) {
    ClearHash();
    // If the element can't be read, the container is left without one and the read fails.
    m_element = reader.ReadEltTD();
    return m_element ? kErrNone : kErrGeneric;
}

size_t TDSingleContainerImp::ResolveEltIndices(TDBodyCursor& cursor) const { return cursor.ResolveIndex(); }

// The container changes in place, so the pointer for a new type is not used. True means that the
// element changed and was stored.
bool TDSingleContainerImp::ConvertBooleanKind(TDImpPtr*, bool toOld) {
    TDImpPtr converted;
    return ConvertElement(m_element, toOld, &converted) && SetEltTD(converted) == kErrNone;
}

void TDSingleContainerImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "element = {";
    DumpHeldTD(m_element, prefix);
    DbgMsg(kDPrintf) << prefix << "\t}";
    TDImp::Dump(prefix);
}

int32_t TDSingleContainerImp::Compare(const TDImp& other) const {
    return m_element.Compare(static_cast<const TDSingleContainerImp&>(other).m_element);
}

bool TDSingleContainerImp::IsCoercibleTo(const TDImp& other) const {
    if (!other.IsSingleContainer()) return false;
    const TDImpPtr& theirs = static_cast<const TDSingleContainerImp&>(other).m_element;
    return m_element && theirs && m_element->IsCoercibleTo(*theirs);
}

int32_t TDSingleContainerImp::VisitElts(TDVisitProc visit, void* argument, TDDescendProc descend,
                                        TDImpPtr* replacement) {
    int32_t result;
    // When VisitSelf returns false, its result is final and the element is not visited.
    if (!VisitSelf(visit, argument, descend, replacement, &result) || !m_element) return result;
    const TDImpPtr element = m_element;  // a copy, since the visitor may change this container
    TDImpPtr other;
    result = element->VisitElts(visit, argument, descend, &other);
    if (other) SetEltTD(other);
    // A result of -1 ends the visit at this level only, so the caller gets 0 and goes on. Other
    // results are passed up unchanged.
    return result == -1 ? 0 : result;
}

bool TDSingleContainerImp::UnEphemeralizeWithElt(bool queryOnly) {
    const bool before = TDImp::UnEphemeralizeTD(queryOnly);
    if (!queryOnly) ClearHash();
    // The element's call stands on the left of || so that it runs even if the base part has
    // already reported true.
    return (m_element && m_element->UnEphemeralizeTD(queryOnly)) || before;
}

MgErr TDSingleContainerImp::SetEltTD(const TDImpPtr& element) {
    ClearHash();
    if (!element) {
        DbgMsg(kDWarnInternal) << "Trying to set an invalid TD to a TDSingleContainer";
        return kErrBadArg;
    }
    // The new element is secured before the old one is let go, so a failed copy leaves the
    // container's element unchanged.
    TDImpPtr kept = ShareOrCopyTD(element);
    if (!kept) return kErrNoMemory;
    m_element = kept;
    return kErrNone;
}

// Each step adds the element's hash and rotates by its position plus one. With a base hash of 0,
// elements hashing to 1 and 2 give 2 and then 16; in the order 2, 1 they give 4 and then 20.
uint32_t TDMultiContainerImp::ComputeHash() const {
    uint32_t hash = TDImp::ComputeHash();
    // The position counts, too: the same elements in another order are another type.
    for (uint32_t i = 0; i < NumElts(); i++) hash = RotateLeft32(m_elements[i]->Hash() + hash, i + 1);
    return hash;
}

// Counts the fields that WriteTDBody writes, which are the number of elements and one index for
// each. The two must change together.
MgErr TDMultiContainerImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    *size += VariableSizeFieldSize(NumElts());
    for (const TDImpPtr& element : m_elements)
        if (const MgErr err = SizeHeldTD(element, writer, size)) return err;
    return TDImp::FlatTDSize(size, writer, index);
}

bool TDMultiContainerImp::IsEqual(const TDImp& other) const {
    if (this == &other) return true;
    if (!TDImp::IsEqual(other)) return false;
    const auto& theirs = static_cast<const TDMultiContainerImp&>(other).m_elements;
    // The form with both end iterators also returns false for lists of different lengths.
    return std::equal(m_elements.begin(), m_elements.end(), theirs.begin(), theirs.end(), IsSameTD);
}

void TDMultiContainerImp::MemberCheckOut(TDImp& target) const {
    TDImp::MemberCheckOut(target);
    // Copies are appended, so the target's list must be empty at the start. The same holds in
    // MemberCheckIn.
    auto& copies = static_cast<TDMultiContainerImp&>(target).m_elements;
    copies.reserve(m_elements.size());
    for (const TDImpPtr& element : m_elements) {
        copies.push_back(element.StrippedCopy());
        if (!copies.back()) AbandonCopy();
    }
}

void TDMultiContainerImp::MemberCheckIn(TDImp& target) const {
    TDImp::MemberCheckIn(target);
    auto& copies = static_cast<TDMultiContainerImp&>(target).m_elements;
    copies.reserve(m_elements.size());
    for (const TDImpPtr& element : m_elements) {
        copies.push_back(element.Canonical());
        if (!copies.back()) AbandonCopy();
    }
}

MgErr TDMultiContainerImp::FlattenTD(TDDataWriter& writer, int32_t* index) const {
    for (const TDImpPtr& element : m_elements)
        if (const MgErr err = FlattenElement(element, writer)) return err;
    return TDImp::FlattenTD(writer, index);
}

MgErr TDMultiContainerImp::WriteTDBody(TDDataWriter& writer) const {
    writer.WriteVariableSizeField(static_cast<int32_t>(NumElts()));
    for (const TDImpPtr& element : m_elements) WriteEltIndex(*element, writer);
    return kErrNone;
}

MgErr TDMultiContainerImp::ReadTDBody(TDDataReader& reader) {
    ClearHash();
    const int32_t count = reader.ReadVariableSizeField();
    if (const MgErr err = reader.Status()) return err;
    // Checked before memory is reserved, so a damaged count can't ask for a huge list. With 10
    // bytes left, at most 5 elements pass; a negative count becomes a very large size_t and is
    // refused.
    if (static_cast<size_t>(count) > reader.BytesLeft() / 2) return kErrPastEnd;  // each index takes at least 2 bytes
    if (const MgErr err = ReserveElts(count)) return err;
    // An element that can't be read arrives as null, which AppendEltTD refuses. The elements read
    // before it stay in the list.
    for (int32_t i = 0; i < count; i++)
        if (const MgErr err = AppendEltTD(reader.ReadEltTD())) return err;
    return kErrNone;
}

// Walks the layout that WriteTDBody produces, a count and then the indices, and returns the sum of
// what the cursor reports. A failed cursor ends the loop, whatever count was read.
size_t TDMultiContainerImp::ResolveEltIndices(TDBodyCursor& cursor) const {
    size_t appended = 0;
    for (uint32_t count = cursor.ReadVariableSizeField(); count && !cursor.failed; count--)
        appended += cursor.ResolveIndex();
    return appended;
}

bool TDMultiContainerImp::ConvertBooleanKind(TDImpPtr*, bool toOld) {
    bool changed = false;
    for (uint32_t i = 0; i < NumElts(); i++) {
        TDImpPtr converted;
        // An element that can't be converted or stored is passed over, and the rest are still
        // tried.
        if (ConvertElement(m_elements[i], toOld, &converted) && !ReplaceEltTD(converted, i)) changed = true;
    }
    return changed;
}

void TDMultiContainerImp::Dump(const char* prefix) const {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "number of elements = " << NumElts();
    for (uint32_t i = 0; i < NumElts(); i++) {
        DbgMsg(kDPrintf) << inner.c_str() << "\telement " << i << " = {";
        DumpHeldTD(m_elements[i], inner.c_str());
        DbgMsg(kDPrintf) << inner.c_str() << "\t\t}";
    }
    TDImp::Dump(prefix);
}

int32_t TDMultiContainerImp::Compare(const TDImp& other) const {
    const auto& theirs = static_cast<const TDMultiContainerImp&>(other).m_elements;
    // The shorter list sorts first. For sizes 2 and 3 the unsigned difference wraps, and the cast
    // turns it into -1.
    if (m_elements.size() != theirs.size()) return static_cast<int32_t>(m_elements.size() - theirs.size());
    for (size_t i = 0; i < theirs.size(); i++)
        if (const int32_t order = m_elements[i].Compare(theirs[i])) return order;
    return 0;
}

// Elements are matched by position, and the counts must be equal.
bool TDMultiContainerImp::IsCoercibleTo(const TDImp& other) const {
    if (!other.IsMultiContainer()) return false;
    const auto& theirs = static_cast<const TDMultiContainerImp&>(other).m_elements;
    if (m_elements.size() != theirs.size()) return false;
    for (size_t i = 0; i < theirs.size(); i++)
        if (!m_elements[i]->IsCoercibleTo(*theirs[i])) return false;
    return true;
}

int32_t TDMultiContainerImp::VisitElts(TDVisitProc visit, void* argument, TDDescendProc descend,
                                       TDImpPtr* replacement) {
    int32_t result;
    if (!VisitSelf(visit, argument, descend, replacement, &result)) return result;
    // The count is read anew on each pass, because the visitor may add or remove elements.
    for (uint32_t i = 0; i < NumElts(); i++) {
        const TDImpPtr element = m_elements[i];  // a copy, since the visitor may change this container
        TDImpPtr other;
        result = element->VisitElts(visit, argument, descend, &other);
        // The replacement is stored before the result is looked at, so a visitor can replace an
        // element and stop in the same call.
        if (other) ReplaceEltTD(other, i);
        // If the second of three elements returns -1, the third is skipped and this returns 0; if
        // it returns 5, the third is skipped and 5 goes up.
        if (result) return result == -1 ? 0 : result;
    }
    return 0;
}

MgErr TDMultiContainerImp::AppendEltTD(const TDImpPtr& element) {
    if (!element) {
        DbgMsg(kDWarnInternal) << "Trying to append an invalid TD to a TDMultiContainer";
        return kErrBadArg;
    }
    // The qualified name keeps the call in this class, whatever a derived class does with
    // InsertEltTD.
    return TDMultiContainerImp::InsertEltTD(element, NumElts());
}

// An index equal to the number of elements appends; a smaller one moves the later elements up.
// Null is refused here and in ReplaceEltTD, because loops such as those in ComputeHash and
// VisitElts follow the elements without a check.
MgErr TDMultiContainerImp::InsertEltTD(const TDImpPtr& element, uint32_t index) {
    ClearHash();
    if (!element || index > NumElts()) return kErrBadArg;
    TDImpPtr kept = ShareOrCopyTD(element);
    if (!kept) return kErrNoMemory;
    try {
        m_elements.insert(m_elements.begin() + index, std::move(kept));
    } catch (const std::bad_alloc&) {
        return kErrGeneric;
    }
    return kErrNone;
}

MgErr TDMultiContainerImp::ReplaceEltTD(const TDImpPtr& element, uint32_t index) {
    ClearHash();
    if (!element || index >= NumElts()) return kErrBadArg;
    TDImpPtr kept = ShareOrCopyTD(element);
    if (!kept) return kErrNoMemory;
    m_elements[index] = std::move(kept);
    return kErrNone;
}

// Later elements move down by one, so indices that a caller has kept for them no longer fit.
MgErr TDMultiContainerImp::RemoveEltTD(uint32_t index) {
    ClearHash();
    if (index >= NumElts()) return kErrBadArg;
    m_elements.erase(m_elements.begin() + index);
    return kErrNone;
}

MgErr TDMultiContainerImp::ClearEltTDs() {
    ClearHash();
    m_elements.clear();
    return kErrNone;
}

// An index past the end gives the null type, so a map that has only its key yields null for
// Mapped(). The reference points into the list and must not be kept across a change to it.
const TDImpPtr& TDMultiContainerImp::EltAt(uint32_t index) const {
    return index < NumElts() ? m_elements[index] : GetNullTDR();
}

// Returns the first match or -1. An element's name has its length in its first byte, so "abc"
// matches a 3 followed by those characters. The name sought is cut to 255, the most that byte can
// hold, and must not be null.
int32_t TDMultiContainerImp::FindEltByName(const char* name) const {
    const size_t length = std::min(std::strlen(name), size_t{255});
    for (uint32_t i = 0; i < NumElts(); i++) {
        if (!m_elements[i].HasName()) continue;
        ConstPStr own = m_elements[i].GetName();
        if (own[0] == length && !std::memcmp(own + 1, name, length)) return static_cast<int32_t>(i);
    }
    return -1;
}

// Only sets room aside; the number of elements stays the same. The wider catch also covers the
// length_error that reserve throws for an impossible count.
MgErr TDMultiContainerImp::ReserveElts(uint32_t count) {
    try {
        m_elements.reserve(count);
    } catch (const std::exception&) {
        return kErrNoMemory;
    }
    return kErrNone;
}

// Serves types with a single element, such as sets. A map holds a list, so its key and value come
// from GetEltTDR with index 0 and 1.
const TDImpPtr& GetEltTDRFromContainer(const TDImpPtr& container) {
    return container.IsSingleContainer() ? static_cast<const TDSingleContainerImp*>(container.Get())->Elt()
                                         : GetNullTDR();
}

const TDImpPtr& GetEltTDR(const TDImpPtr& container, uint32_t index) {
    return container.IsMultiContainer() ? static_cast<const TDMultiContainerImp*>(container.Get())->EltAt(index)
                                        : GetNullTDR();
}

TDRead<TDMultiContainerImp> TDImpPtr::AsMultiContainer() const { return TDRMultiContainer(*this); }

// After a failure the rest of the chain goes to a shared static object. If b fails in a << b << c,
// then c does not land in b's place in this container. The caller gets no error code, only the
// warning in the log.
TDWMultiContainer& TDWMultiContainer::operator<<(const TDImpPtr& element) {
    static TDWMultiContainer nowhere;
    const MgErr err = AppendEltTD(element);
    if (!err) return *this;
    DbgMsg(kDWarnInternal) << "TDWMultiContainer::operator<<: AppendEltTD failed (" << err << ")";
    return nowhere;
}
