/*
 * Lets callers question, change, copy and compare type descriptors through a counted reference
 * that may be null. A null reference gets a fixed answer, and otherwise the call goes on to the
 * descriptor, its attributes or its container class. The setters for names, typedefs, flags and
 * elements first ask Changeable, because an interned descriptor is shared and must keep its
 * content. To edit such a type, take StrippedCopy, change the copy and pass it through Canonical.
 * The Contains questions, FirstContext and ContextsMatch share one walk, which stops at the first
 * node that passes their test.
 */
#include "tdcore/TDImpPtr.h"

#include <cstring>
#include <string>

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDictionary.h"

namespace {

// A Pascal string starts with its length, so a single zero byte is a complete empty one.
constexpr uint8_t kEmptyPStr[1] = {0};

bool Changeable(const TDImp* type) { return type && !type->IsInterned(); }

// The container of several elements in a reference, or null.
TDMultiContainerImp* Multi(const TDImpPtr& type) {
    return type.IsMultiContainer() ? static_cast<TDMultiContainerImp*>(type.Get()) : nullptr;
}
TDMultiContainerImp* ChangeableMulti(const TDImpPtr& type) { return Changeable(type.Get()) ? Multi(type) : nullptr; }

}  // namespace

const TDImpPtr& GetNullTDR() {
    // Callers get a reference, so the null object has to outlive the call.
    static const TDImpPtr null;
    return null;
}

ConstPStr TDImpPtr::GetName() const {
    ConstPStr text = HasName() ? m_object->NameAttr()->Text() : nullptr;
    return text ? text : kEmptyPStr;
}

MgErr TDImpPtr::CopyName(std::string* name) const {
    if (!m_object) return kErrGeneric;
    return m_object->NameAttr() ? m_object->NameAttr()->GetText(name) : kErrNone;
}

MgErr TDImpPtr::SetName(const std::string& name) const {
    if (!Changeable(m_object)) return kErrGeneric;
    TDNameImpPtr attr;
    if (!name.empty()) {
        // An empty text skips this and leaves attr null, which removes the name. The attribute is
        // built before the descriptor is touched, so the old name survives a failed allocation.
        attr.Assign(new (std::nothrow) TDNameImp(name.data(), name.size()));
        if (!attr) return kErrNoMemory;
    }
    m_object->SetNameAttr(attr);
    return kErrNone;
}

MgErr TDImpPtr::SetName(const char* name) const { return SetName(std::string(name ? name : "")); }

MgErr TDImpPtr::SetName(ConstPStr name) const {
    // The first byte is the length and the text follows it: the bytes 3, 'a', 'b', 'c' give "abc".
    // The length is passed on explicitly, as no terminating zero is expected.
    return SetName(name ? std::string(reinterpret_cast<const char*>(name + 1), name[0]) : std::string());
}

MgErr TDImpPtr::SetNameAttr(const TDNameImpPtr& name) const {
    if (!Changeable(m_object)) return kErrGeneric;
    m_object->SetNameAttr(name);
    return kErrNone;
}
MgErr TDImpPtr::ClearName() const { return SetNameAttr(TDNameImpPtr()); }

const TDTypedefImpPtr& TDImpPtr::GetTypedef() const {
    static const TDTypedefImpPtr none;
    return m_object ? m_object->TypedefAttr() : none;
}

MgErr TDImpPtr::SetTypedefAttr(const TDTypedefImpPtr& typedefAttr) const {
    if (!Changeable(m_object)) return kErrGeneric;
    m_object->SetTypedefAttr(typedefAttr);
    return kErrNone;
}
MgErr TDImpPtr::ClearTypedef() const { return SetTypedefAttr(TDTypedefImpPtr()); }

TDNameImpPtr TDImpPtr::WritableName() const { return m_object ? CopyNameAttr(m_object->NameAttr()) : TDNameImpPtr(); }
TDTypedefImpPtr TDImpPtr::WritableTypedef() const {
    return m_object ? CopyTypedefAttr(m_object->TypedefAttr()) : TDTypedefImpPtr();
}

// The argument true only asks for the state, as in IsEphemeral. Passing IsInterned therefore turns
// the change into a mere question for shared descriptors.
bool TDImpPtr::Ephemeralize() const { return m_object && m_object->EphemeralizeTD(m_object->IsInterned()); }
bool TDImpPtr::UnEphemeralize() const { return m_object && m_object->UnEphemeralizeTD(m_object->IsInterned()); }

MgErr TDImpPtr::SetFlag3(bool on) const {
    if (!Changeable(m_object)) return kErrGeneric;
    m_object->SetFlags(on ? m_object->Flags() | kTDFlag3 : m_object->Flags() & ~kTDFlag3);
    return kErrNone;
}

MgErr TDImpPtr::SetGeneric(bool on) const {
    if (!Changeable(m_object)) return kErrGeneric;
    m_object->SetGeneric(on);
    return kErrNone;
}

int64_t TDImpPtr::DeflateDataEx(void* data, bool dispose) const {
    // The end lies one DataSize after the beginning, so the range covers exactly one value.
    return DeflateData(data, static_cast<uint8_t*>(data) + DataSize(), dispose);
}

MgErr TDImpPtr::CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const {
    if (!source || !destination) return kErrBadArg;
    return m_object ? m_object->CopyData(source, destination, options, context) : kErrGeneric;
}

MgErr TDImpPtr::ResetToDefaultData(void* data) const {
    if (!m_object) return kErrGeneric;
    return data ? m_object->ResetToDefaultData(data) : kErrBadArg;
}

MgErr TDImpPtr::CopyDataConvert(const TDImpPtr& destinationType, const void* source, void* destination,
                                uint32_t options) const {
    if (!source || !destination) return kErrBadArg;
    if (!m_object || !destinationType) return kErrGeneric;
    MgErr result = kErrNone;
    // The destination's type is asked first. When it answers true it has dealt with the request,
    // and result holds its outcome, which may be an error; only on false does the source's type
    // try.
    if (destinationType->CopyDataConvertAsDestination(*this, source, destination, options, &result)) return result;
    return m_object->CopyDataConvertCore(destinationType, source, destination, options);
}

uint32_t TDImpPtr::CmpTD(const TDImpPtr& other, uint32_t options) const {
    if (IsSame(other)) return 0;
    return m_object && other ? CompareTD(*m_object, *other, options) : uint32_t{kTDDifferent};
}

uint32_t TDImpPtr::CmpTDUnwrapped(const TDImpPtr& other) const {
    if (IsSame(other)) return 0;
    if (!m_object || !other) return kTDDifferent;
    // Takes its argument by value, so the caller's reference stays as it is. The loop goes through
    // nested wrappers: a cluster holding only a cluster that holds only an Int32 ends at the
    // Int32.
    const auto unwrap = [](TDImpPtr type) {
        while (type.IsCluster() && type.NumElts() == 1) type = GetEltTDR(type, 0);
        return type;
    };
    const TDImpPtr a = unwrap(*this), b = unwrap(other);
    if (a.IsSame(b)) return 0;
    return a && b ? a->CmpTD(*b, kCmpUnwrapped, 0) : uint32_t{kTDDifferent};
}

int32_t TDImpPtr::Compare(const TDImpPtr& other) const {
    if (IsSame(other)) return 0;
    // Two null references have already compared as the same, so exactly one is null here: -1 if it
    // is this one, 1 if it is the other.
    if (!m_object || !other) return other ? -1 : 1;
    return CompareTDOrder(*m_object, *other);
}

uint32_t TDImpPtr::RefineCmpResult(uint32_t result, const void* context, const TDImpPtr& other,
                                   TDImpPtr* resolved) const {
    if (!context) return 1;
    if (!m_object) return kErrGeneric;
    *resolved = *this;
    // *resolved already holds this type, so it has a meaningful value even if the descriptor
    // doesn't replace it.
    return m_object->RefineCmpResult(result, context, other, resolved);
}

bool TDImpPtr::Accept(ITDVisitor& visitor) const {
    if (!m_object) return false;
    // A visitor may drop or reassign the reference it was started from; this second one keeps the
    // descriptor alive until Accept returns.
    const TDImpPtr held(*this);
    m_object->Accept(visitor);
    return true;
}

int32_t TDImpPtr::VisitElts(TDVisitProc visit, void* argument, TDDescendProc descend) const {
    TDImpPtr replacement;
    // A replacement for the topmost node is dropped here; VisitAndReplace is the variant that
    // takes it over.
    return m_object ? m_object->VisitElts(visit, argument, descend, &replacement) : 0;
}

int32_t TDImpPtr::VisitAndReplace(TDVisitProc visit, void* argument, TDDescendProc descend) {
    if (!m_object) return 0;
    const TDImpPtr held(*this);
    TDImpPtr replacement;
    const int32_t result = m_object->VisitElts(visit, argument, descend, &replacement);
    // The topmost node has no container around it that could take the replacement, so this
    // reference does. The old descriptor stays alive through held until the function ends.
    if (replacement) *this = replacement;
    return result;
}

namespace {

// Whether the test is true for a node, which ends the walk.
template <class Test>
bool Contains(const TDImpPtr& type, Test test, bool insideRefnums) {
    // Carries the test and the option through the walk's untyped argument, since the two functions
    // passed to VisitElts capture nothing.
    struct Search {
        Test test;
        bool insideRefnums;
    } search{test, insideRefnums};
    return type.VisitElts(
               [](TDImp& node, void* arg, TDImpPtr*) { return int32_t{static_cast<Search*>(arg)->test(node)}; },
               &search,
               [](TDImp& node, void* arg) { return static_cast<Search*>(arg)->insideRefnums || !node.IsRefnum(); }) !=
           0;
}

}  // namespace

bool TDImpPtr::ContainsVariantOrClass() const {
    return Contains(*this, [](TDImp& node) { return node.IsVariant() || node.IsUDClassInst(); }, false);
}
bool TDImpPtr::ContainsVariant() const {
    return Contains(*this, [](TDImp& node) { return node.IsVariant(); }, false);
}
bool TDImpPtr::ContainsTypedef() const {
    return Contains(*this, [](TDImp& node) { return static_cast<bool>(node.TypedefAttr()); }, true);
}
bool TDImpPtr::ContainsContext() const {
    return Contains(*this, [](TDImp& node) { return node.HasContext(); }, true);
}
uint64_t TDImpPtr::FirstContext() const {
    uint64_t found = 0;
    // The assignment inside the test keeps the value that ended the walk. If each context is 0,
    // found ends as 0, too.
    Contains(*this, [&found](TDImp& node) { return (found = node.GetContext()) != 0; }, true);
    return found;
}
bool TDImpPtr::ContextsMatch(uint64_t context) const {
    // Searches for a counterexample. Nodes without a context are passed over, so a type without
    // contexts, or a null one, matches each value.
    return !Contains(*this, [context](TDImp& node) { return node.HasContext() && node.GetContext() != context; }, true);
}
void TDImpPtr::SetContextAll(uint64_t context) const {
    VisitElts(
        [](TDImp& node, void* arg, TDImpPtr*) {
            if (node.IsInterned()) return -1;  // the descriptor is shared
            node.SetContext(*static_cast<const uint64_t*>(arg));
            return 0;
        },
        const_cast<uint64_t*>(&context), [](TDImp&, void*) { return true; });
}

TDImpPtr TDImpPtr::Canonical() const {
    if (!m_object || m_object->IsInterned()) return *this;  // the interned copy stands for itself
    // Returns the dictionary's reference, not this one, so callers must go on with the result.
    return GetTDDictionary().Intern(*m_object);
}

TDImpPtr TDImpPtr::StrippedCopy() const {
    if (!m_object) return {};
    TDImpPtr copy = m_object->MakeNew();
    try {
        if (copy) m_object->MemberCheckOut(*copy);
    } catch (const std::bad_alloc&) {
        // MemberCheckOut may run out of memory halfway. Releasing the copy makes the answer null,
        // as when MakeNew fails, and no half-filled type gets out.
        copy.Release();
    }
    return copy;
}

uint32_t TDImpPtr::NumElts() const {
    const TDMultiContainerImp* multi = Multi(*this);
    return multi ? multi->NumElts() : 0;
}
MgErr TDImpPtr::SetEltTD(const TDImpPtr& element) const {
    // The kind must be checked before the cast below, which checks nothing itself.
    if (!Changeable(m_object) || !IsSingleContainer()) return kErrGeneric;
    return static_cast<TDSingleContainerImp*>(m_object)->SetEltTD(element);
}
MgErr TDImpPtr::AppendEltTD(const TDImpPtr& element) const {
    TDMultiContainerImp* multi = ChangeableMulti(*this);
    return multi ? multi->AppendEltTD(element) : kErrGeneric;
}
MgErr TDImpPtr::ReplaceEltTD(const TDImpPtr& element, uint32_t index) const {
    TDMultiContainerImp* multi = ChangeableMulti(*this);
    return multi ? multi->ReplaceEltTD(element, index) : kErrGeneric;
}
MgErr TDImpPtr::ClearEltTDs() const {
    TDMultiContainerImp* multi = ChangeableMulti(*this);
    return multi ? multi->ClearEltTDs() : kErrGeneric;
}
int32_t TDImpPtr::FindEltByName(const char* name) const {
    const TDMultiContainerImp* multi = Multi(*this);
    return multi ? multi->FindEltByName(name) : -1;
}
MgErr TDImpPtr::ReserveElts(uint32_t count) const {
    TDMultiContainerImp* multi = ChangeableMulti(*this);
    return multi ? multi->ReserveElts(count) : kErrGeneric;
}
TDImpPtr TDImpPtr::GetEltTDW() const { return GetEltTDRFromContainer(*this).StrippedCopy(); }
// The copy is separate from the container; changes to it take effect there only after
// ReplaceEltTD.
TDImpPtr TDImpPtr::GetEltTDW(uint32_t index) const { return GetEltTDR(*this, index).StrippedCopy(); }

DebugStream& operator<<(DebugStream& stream, const TDImpPtr& type) {
    return stream << "[TD \"" << DbgFmtPStr(type.GetName()) << "\"]";
}
