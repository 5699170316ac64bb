/*
 * Holds one value of any type together with named attributes, which are variants themselves. The
 * value lies in a block that the variant owns; m_type describes the block, and a nonzero
 * m_plainSize marks contents that can be copied as bytes. Values enter through SetContents and
 * leave through GetContents, which converts where types differ; Copy, the holder functions and the
 * IFlexData functions build on these two. A holder is a pointer to a variant in which null stands
 * for an empty one. Values may be nested more deeply than the stack allows, so releasing works in
 * loops or is postponed.
 */
#include "tdcore/QxVariant.h"

#include <cstring>
#include <new>
#include <utility>

#include "InterfaceToData/QXDataInterface.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Numerics.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StackLeft.h"
#include "qxrt/Errors.h"
#include "tdcore/Above.h"
#include "tdcore/FlexData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDUtility.h"
#include "tdcore/TDUtilityCompare.h"

namespace {

constexpr int64_t kObjectBytes = 48;  // the size of the variant itself in all reported sizes

// Destroys an empty variant, and clears its holder.
void DropIfEmpty(QxVariant** holder) {
    if (*holder && (*holder)->IsEmpty()) {
        delete *holder;
        *holder = nullptr;
    }
}

// The type under which a value is stored: a view is stored as the viewed type.
TDImpPtr StoredType(const TDImpPtr& type) {
    if (type.TypeCode() == kTCSubString) {
        // Without a name the shared string type will do. A name needs a type of its own to carry
        // it.
        if (!type.HasName()) return GetStringTDR();
        const TDImpPtr text = MakeStringTD();
        text.SetNameAttr(type.WritableName());
        return text.Canonical();
    }
    return type.TypeCode() == kTCSubArray ? MakeArrayTDFromArrayBase(type) : type;
}

// True for most types in variants: numbers, and clusters that own nothing.
bool IsCopiedAsBytes(const TDImpPtr& type) {
    // A cluster of size 0 is left out, since a size of 0 in m_plainSize means that the contents
    // aren't plain.
    return type.BasicNumericCode() || (type.PlainCode() == kTCCluster && !type.ShapeCode() && type.DataSize());
}

MgErr CopyBytes(const void* source, void* destination, uint32_t size) {
    if (size == sizeof(uint64_t))
        std::memcpy(destination, source, sizeof(uint64_t));  // a constant size, which needs no call
    else
        std::memmove(destination, source, size);
    return kErrNone;
}

// All bits set stands for no context. It becomes 0, which SetContents takes as "fits every
// context".
uint64_t ContextIn(const TDImpPtr& type) {
    const uint64_t context = type.FirstContext();
    return context == ~uint64_t{0} ? 0 : context;
}

}  // namespace

QxVariant::QxVariant() : m_type(GetVoidTDR()) {}

QxVariant::QxVariant(const QxVariant& other) : QxVariant() {
    // The delegated constructor has finished by now, so the destructor still runs after this
    // throw. The thrown value is an int, which a handler for std::exception doesn't catch.
    if (Copy(&other)) throw 1;
}

namespace {

// Contents that can't be released now, since they are nested too deeply for the stack. They wait until a caller has
// enough of it.
struct Postponed {
    QxVariant contents;
    Postponed* next;
};
// One list for each thread: how much stack is left is a matter of the thread that releases, and no
// lock is needed.
thread_local Postponed* tPostponed;
thread_local bool tReleasesPostponed;

int64_t ReleasePostponed() {
    constexpr size_t kRoomForOne = 16 * 1024;  // with less it would be postponed again and again
    int64_t released = 0;
    // The flag stops recursion: ReleaseContents and the destructor, both used in the loop below,
    // call this function again.
    if (!tPostponed || tReleasesPostponed || IsStackShort(kRoomForOne)) return released;
    tReleasesPostponed = true;
    while (Postponed* const first = tPostponed) {
        // Unlinked before its release, because that may postpone further contents and put them at
        // the head of the list. The loop takes those too, until the list is empty.
        tPostponed = first->next;
        released += first->contents.ReleaseContents();
        delete first;
    }
    tReleasesPostponed = false;
    return released;
}

}  // namespace

// True means that the contents have been taken away and the caller has nothing left to release.
// False means that the caller must release them itself, either because the stack suffices or
// because the contents are simple.
bool QxVariant::Postpone() {
    // Without attributes, and with plain data or none, releasing doesn't recurse and needs little
    // stack.
    const bool isSimple = m_attributes.empty() && (!m_data || m_plainSize);
    if (isSimple || !IsStackShort()) return false;
    if (auto* const last = new (std::nothrow) Postponed{{}, tPostponed}) {
        // The contents of the new entry are those of a fresh variant, so the swaps leave this one
        // void and without data.
        std::swap(last->contents.m_data, m_data);
        std::swap(last->contents.m_plainSize, m_plainSize);
        std::swap(last->contents.m_type, m_type);
        last->contents.m_attributes.swap(m_attributes);
        tPostponed = last;
    } else {  // without memory the contents are lost, which is better than a crash
        m_data = nullptr;
        new (&m_attributes) Attributes;
    }
    return true;
}

QxVariant::~QxVariant() {
    if (!Postpone()) {
        ClearAttributes();
        FreeData();
    }
    // A deep destructor may have put contents on the list. The destructors further out run this
    // line too, with more stack, and the first one with enough room empties the list.
    ReleasePostponed();
}

QxVariant* QxVariant::Create() {
    try {
        return new QxVariant;
    } catch (const std::exception&) {
        return nullptr;
    }
}

// Releases variants within variants one after the other, since they may be nested more deeply than the stack allows.
int64_t QxVariant::ReleaseNested() {
    int64_t released = 0;
    while (QxVariant* const inner = *Nested()) {
        // Must be read before the inner variant is released, since its block and its type are gone
        // afterwards.
        const bool goesOn = inner->m_data && inner->m_type.IsVariant();
        *Nested() = goesOn ? std::exchange(*inner->Nested(), nullptr) : nullptr;
        released += inner->ReleaseContents();
        delete inner;
    }
    return released;
}

// Releases the block but leaves m_type and the attributes alone. m_type must still describe the
// block at this time, so callers set a new type after this call.
void QxVariant::FreeData() {
    if (!m_data) return;
    // Postpone takes everything, but only the value is to go here. So the attributes are set aside
    // and the type is remembered, and both are put back afterwards.
    if (!m_plainSize && IsStackShort()) {
        Attributes kept;
        kept.swap(m_attributes);
        const TDImpPtr type = m_type;
        Postpone();
        m_type = type;
        kept.swap(m_attributes);
        return;
    }
    if (m_type.IsVariant()) ReleaseNested();
    // First what the value owns, which is found through the block, then the block itself.
    m_type.DeflateDataEx(m_data, true);
    DSDisposePtr(static_cast<UPtr>(m_data));
    m_data = nullptr;
    m_plainSize = 0;
}

// The rule kept here is that data need a type; without one they could be neither read nor
// released. A null variant and a variant without data pass.
bool QxVariant::CheckSane(const QxVariant* variant, bool abortOnFailure) {
    if (!variant || !variant->m_data || variant->m_type) return true;
    DbgMsg(abortOnFailure ? kDAbort : kDWarn) << (abortOnFailure ? "Insane QxVariant_ must abort" : "Insane QxVariant");
    return false;
}

bool QxVariant::IsEmpty() const {
    return m_attributes.empty() && (!m_type || m_type.IsVoid());
}

// Leaves the attributes alone. Without memory the old value is released all the same, and the
// variant becomes void.
MgErr QxVariant::SetPlain(const void* data, const TDImpPtr& type) {
    const uint32_t size = type.DataSize();
    void* block = DSNewPtr(size);
    if (block) std::memcpy(block, data, size);
    // Copied before FreeData, because the type passed in may be a reference into the contents that
    // are released.
    const TDImpPtr stored = block ? type : GetVoidTDR();
    FreeData();  // released last: data and type may lie in this variant's contents
    m_data = block;
    m_plainSize = block ? size : 0;
    m_type = stored;
    return block ? kErrNone : kErrNoMemory;
}

// Replaces the value. Null data ask for the default value of the type. With swap the bytes are
// exchanged instead of copied, so the caller gets back what the block held and has to release it;
// a view or a differing context still leads to a copy. On a failure after the type has been worked
// out the variant ends up void.
MgErr QxVariant::SetContents(void* data, const TDImpPtr& sourceType, const SetOptions& options) {
    if (!options.skipCheck && !CheckSane(this, false)) return kErrBadArg;
    // The short way for plain values. If a double is stored where a double lies already, its 8
    // bytes are written over the old ones without a new block; another plain type gets a block
    // from SetPlain.
    if (data && !options.swap && !options.copyFlags && !options.context) {
        const bool again = m_plainSize && m_type.IsSame(sourceType);
        if (again || IsCopiedAsBytes(sourceType)) {
            const MgErr err = again ? CopyBytes(data, m_data, m_plainSize) : SetPlain(data, sourceType);
            // After the copy, because the data may lie in one of the attributes.
            if (!options.keepAttributes) ClearAttributes();
            return err;
        }
    }
    // This turns off the shortcuts for plain values. The block stays owned and described by
    // m_type, and is released in the general way.
    m_plainSize = 0;
    if (!sourceType) {
        DbgMsg(kDWarn) << "QxVariant::SetContents - no srcDataTDR";
        return kErrBadArg;
    }
    const TDImpPtr oldType = m_type;
    TDImpPtr type = StoredType(sourceType);
    if (!type) return kErrNotSupported;
    const bool convert = !type.IsSame(sourceType);
    const uint64_t context = options.copyFlags & kCopyKeepContexts ? 0 : options.context;
    if (context && !type.ContextsMatch(context)) {
        // The context is set in a copy, since sourceType still has to describe the caller's data
        // as they are.
        const TDImpPtr inContext = type.StrippedCopy();
        inContext.SetContextAll(context);
        type = inContext.Canonical();
    }
    // Void has no data, so there is no block to make and the old one goes at once.
    if (type.IsVoid()) {
        FreeData();
        m_type = type;
        if (!options.keepAttributes) ClearAttributes();
        return kErrNone;
    }

    // The source may be this variant, or lie in it: so the old contents are released last.
    MgErr err = kErrNone;
    // The block can stay if the types differ in typedefs at most and have the same layout. A
    // failure inside releases it while m_type is still the old type, which fits because of that
    // layout.
    if (m_data && !(oldType.CmpTD(type, kCmpTellLosses) & ~kTDTypedefsDiffer) && HasSameLayout(oldType, type)) {
        // The existing block is used again.
        if (!data)
            err = type.ResetToDefaultData(m_data);
        else if (convert)
            err = sourceType.CopyDataConvert(type, data, m_data, options.copyFlags);
        else if (options.swap)
            SwapBlock(data, m_data, type.DataSize());
        else
            err = type.CopyData(data, m_data, options.copyFlags, context);
        if (err) FreeData();
    } else {
        const size_t size = std::max(type.DataSize(), sourceType.DataSize());
        void* block = size ? DSNewPClr(size) : nullptr;
        // The block gets a valid default value first: the copy then writes over a proper value,
        // and a swap hands a proper value back to the caller. A type of size 0 goes on without a
        // block and without an error.
        if (size) err = block ? type.InflateDefData(block, false, true) : MgErr{kErrNoMemory};
        if (data && block && !err) {
            const uint64_t sourceContext = ContextIn(sourceType);
            // A context of 0 on either side counts as the same. With two different ones the value
            // has to be copied into the new context, even if a swap was asked for.
            const bool sameContext = sourceContext == context || !sourceContext || !context;
            if (sameContext && convert)
                err = sourceType.CopyDataConvert(type, data, block, options.copyFlags);
            else if (sameContext && options.swap)
                SwapBlock(data, block, type.DataSize());
            else
                err = type.CopyData(data, block, options.copyFlags, context);
        }
        // m_type still describes the old block here. The new type may be set only after this line,
        // or the old block would be released by the wrong type.
        FreeData();
        m_data = block;
        m_type = type;  // from here on the block belongs to this type
        if (err) FreeData();
    }
    m_type = err ? GetVoidTDR() : type;
    // Done last, because data and sourceType may belong to an attribute.
    if (!options.keepAttributes) ClearAttributes();
    CheckSane(this, true);
    return err;
}

MgErr QxVariant::SetToVoid() {
    SetOptions options;
    options.keepAttributes = true;
    return SetContents(nullptr, GetVoidTDR(), options);
}

// Copies the value out and converts it if needed. Null data only ask whether the type would do.
// With move, and if the types agree, the bytes are exchanged: the caller gets the value and the
// variant keeps what the caller had.
MgErr QxVariant::GetContents(void* data, const TDImpPtr& type, bool skipCheck, bool move, uint32_t copyFlags) const {
    if (!skipCheck && !CheckSane(this, false)) return kErrBadArg;
    if (!type) {
        DbgMsg(kDWarn) << "QxVariant::GetContents - no td";
        return kErrBadArg;
    }
    // The common case, an unconverted plain value, needs no comparison of types beyond this one.
    if (m_plainSize && data && !move && !copyFlags && m_type.IsSame(type)) return CopyBytes(m_data, data, m_plainSize);
    TDImpPtr real;  // for values whose own type says less than the value itself
    uint32_t difference = type.CmpTD(m_type, kCmpTellLosses | kCmpOfValues);
    // Here the types alone can't settle the question. The value itself refines the result and may
    // supply the type to convert from.
    if (difference & kTDValueDecides) difference = m_type.RefineCmpResult(difference, m_data, type, &real);
    const bool sameBytes = !(difference & ~kTDTypedefsDiffer) && (!difference || HasSameLayout(type, m_type));
    if (sameBytes) {
        // If the variant has no block, the caller's data stay as they are.
        if (!data || !m_data) return kErrNone;  // values without data need no copy
        if (!move) return type.CopyData(m_data, data, copyFlags);
        SwapBlock(m_data, data, type.DataSize());
        return kErrNone;
    }
    if (difference & kTDUnconvertible) {
        // A variant within this one may still fit: if a double is wanted and this variant holds a
        // variant with a double, the inner one delivers it. It is asked without move, so it keeps
        // its value.
        if (m_type.IsVariant() && m_data && *Nested())
            return IsStackShort() ? kErrNoMemory : (*Nested())->GetContents(data, type, true, false, copyFlags);
        return kErrWrongType;
    }
    if (IsStackShort()) return kErrNoMemory;
    // A mere question is answered with success for types that can be converted, but with
    // kErrBadArg for a refnum.
    if (!data) return sameBytes || !type.IsRefnum() ? kErrNone : kErrBadArg;
    return (real ? real : m_type).CopyDataConvert(type, m_data, data, copyFlags);
}

// Makes a deep copy of value and attributes. A null source gives a void value without attributes.
// A failure while copying leaves this variant in the same state, not with its old contents.
MgErr QxVariant::Copy(const QxVariant* source, uint64_t context, uint32_t copyFlags) {
    if (!CheckSane(this, false)) return kErrBadArg;
    if (source == this) return kErrNone;
    if (IsStackShort()) return kErrNoMemory;
    // The source may be an attribute or the value of this variant: so attributes are copied before anything is
    // released.
    Attributes attributes;
    MgErr err = kErrNone;
    if (source && !source->m_attributes.empty())
        err = TryMgErr([&] {
            for (const auto& [name, value] : source->m_attributes) {
                // The source is sorted by the same names, so each entry belongs at the end, and
                // the hint saves the search. The entry exists before its value is filled, so
                // FreeAttributes below finds a half-made copy too.
                QxVariant*& copy = attributes.emplace_hint(attributes.end(), name, nullptr)->second;
                if (!value) continue;
                copy = Create();
                if (const MgErr failed = copy ? copy->Copy(value, context, copyFlags) : MgErr{kErrNoMemory})
                    return failed;
            }
            return MgErr{kErrNone};
        });
    if (!err) {
        SetOptions options;
        // The old attributes must survive SetContents, since the source may be one of them.
        options.keepAttributes = true;
        options.skipCheck = true;
        options.copyFlags = copyFlags;
        options.context = context;
        err = source && source->m_type ? SetContents(source->m_data, source->m_type, options) : SetToVoid();
    }
    if (!err) m_attributes.swap(attributes);
    // After the swap these are the old attributes, after a failure the unfinished copies. The
    // source may be deleted with them, so it isn't used from here on.
    FreeAttributes(attributes);
    if (err) {
        SetToVoid();
        ClearAttributes();
    }
    return err;
}

// Makes the holder equal to the source. A null source empties the holder, and a copy that turns
// out empty is dropped, so that the holder becomes null.
MgErr QxVariant::CopyInto(const QxVariant* source, QxVariant** holder, uint64_t context, uint32_t copyFlags) {
    if (!holder) return kErrBadArg;
    if (source == *holder) return kErrNone;
    if (!source) return QxVariantSetToEmpty(holder);
    if (const MgErr err = QxVariantAllocateIfNeeded(holder)) return err;
    const MgErr err = (*holder)->Copy(source, context, copyFlags);
    DropIfEmpty(holder);
    return err;
}

QxVariant* QxVariant::MakeCopy(const QxVariant* source, MgErr* error) {
    QxVariant* copy = nullptr;
    // A copy may exist even after a failure, so it is deleted below before null is answered.
    const MgErr err = QxVariantCopy(source, &copy);
    if (error) *error = err;
    if (!err) return copy;
    delete copy;
    return nullptr;
}

MgErr QxVariant::SetTypedValueInHolder(const void* data, const TDImpPtr& type, QxVariant** holder, uint32_t copyFlags,
                                       uint64_t context) {
    if (!holder) return kErrBadArg;
    const bool isNew = !*holder;
    if (const MgErr err = QxVariantAllocateIfNeeded(holder)) return err;
    SetOptions options;
    options.copyFlags = copyFlags;
    options.context = context;
    // The cast does no harm, because swap isn't set and the data are only read.
    const MgErr err = (*holder)->SetContents(const_cast<void*>(data), type, options);
    // Only a variant made by this call is dropped. One that the caller had already stays, even if
    // it has become empty.
    if (isNew) DropIfEmpty(holder);
    return err;
}

// A null variant is read as an empty one. If a variant is wanted and an empty one comes out, the
// caller's holder becomes null.
MgErr QxVariant::GetTypedValue(const QxVariant* variant, void* data, const TDImpPtr& type, uint32_t copyFlags) {
    const MgErr err = variant ? variant->GetContents(data, type, true, false, copyFlags)
                              : QxVariant().GetContents(data, type, true, false, copyFlags);
    if (type.IsVariant() && data) DropIfEmpty(static_cast<QxVariant**>(data));
    // A failed conversion may have written a part of the value, so the caller gets the default
    // instead.
    if (err && data) type.ResetToDefaultData(data);
    return err;
}

// Attributes.

void QxVariant::FreeAttributes(Attributes& attributes) {
    if (attributes.empty()) return;
    for (const auto& [name, value] : attributes) delete value;
    attributes.clear();
}

// The new value is built completely before the map is touched. So a failure keeps the old
// attribute, and the data may lie in the very attribute that is replaced.
MgErr QxVariant::SetAttribute(const std::string& name, const void* data, const TDImpPtr& type, bool* replaced) {
    if (replaced) *replaced = false;
    if (!data || !type) {
        DbgMsg(kDWarn) << "QxVariant::SetAttribute - invalid data pointer";
        return kErrBadArg;
    }
    if (!CheckSane(this, false) || name.empty()) return kErrBadArg;
    QxVariant* value = Create();
    if (!value) return kErrNoMemory;
    // A variant is stored as the attribute itself, not as a variant within it.
    MgErr err = type.IsVariant() ? value->Copy(*static_cast<QxVariant* const*>(data)) : value->SetContents(data, type);
    if (!err)
        err = TryMgErr([&] {
            // The only step here that can fail. After it the map takes over the value, and before
            // it the value still belongs to this function, which deletes it below.
            const auto [place, isNew] = m_attributes.try_emplace(name, nullptr);
            if (replaced) *replaced = !isNew;
            delete place->second;
            place->second = value;
            return MgErr{kErrNone};
        });
    if (err) delete value;
    return err;
}

MgErr QxVariant::GetAttribute(const std::string& name, void* data, const TDImpPtr& type) const {
    if (!type) {
        DbgMsg(kDWarn) << "QxVariant::GetAttribute - no td";
        return kErrBadArg;
    }
    if (!CheckSane(this, false)) return kErrBadArg;
    const auto found = m_attributes.find(name);
    if (found == m_attributes.end()) return kErrNoAttribute;
    const QxVariant* value = found->second;
    if (type.IsVariant() && data) {
        auto* holder = static_cast<QxVariant**>(data);
        // An entry without a value reads as an empty variant here, while any other type gets
        // kErrWrongType below.
        return value ? CopyInto(value, holder) : QxVariantSetToEmpty(holder);
    }
    if (type.IsVariant()) return kErrNone;  // the caller only asks whether the attribute exists
    if (!value) return kErrWrongType;
    if (data) return value->GetContents(data, type, true);
    // Without data only the types are compared: every difference beyond kTDConverts means that the
    // value wouldn't fit.
    return type.CmpTD(value->m_type, kCmpTellLosses) & ~kTDConverts ? kErrWrongType : MgErr{kErrNone};
}

MgErr QxVariant::SetAttributeInHolder(QxVariant** holder, const std::string& name, const void* data,
                                      const TDImpPtr& type, bool* replaced) {
    if (replaced) *replaced = false;
    if (!holder || !data) return kErrBadArg;
    if (const MgErr err = QxVariantAllocateIfNeeded(holder)) return err;
    const MgErr err = (*holder)->SetAttribute(name, data, type, replaced);
    // Drops the variant that was made for a value that couldn't be stored. A variant with contents
    // stays.
    if (err) DropIfEmpty(holder);
    return err;
}

MgErr QxVariant::GetAttributeFromHolder(QxVariant* const* holder, const std::string& name, void* data,
                                        const TDImpPtr& type) {
    if (!holder || !*holder) return kErrNoAttribute;
    // Stricter than GetAttribute, which takes a variant type without data as the question whether
    // the attribute exists.
    if (type.IsVariant() && !data) return kErrBadArg;
    return (*holder)->GetAttribute(name, data, type);
}

// An empty type means that there is no such attribute, or one without a value. A value without a
// type reads as void.
TDImpPtr QxVariant::GetAttributeType(const std::string& name) const {
    const auto found = m_attributes.find(name);
    if (found == m_attributes.end() || !found->second) return {};
    return found->second->m_type ? found->second->m_type : GetVoidTDR();
}

MgErr QxVariant::DeleteAttribute(const std::string& name) {
    if (!CheckSane(this, false) || name.empty()) return kErrBadArg;
    const auto found = m_attributes.find(name);
    if (found == m_attributes.end()) return kErrNoAttribute;
    delete found->second;
    m_attributes.erase(found);
    return kErrNone;
}

// Comparison, hashing, accounting.

int32_t QxVariant::Compare(const QxVariant* a, const QxVariant* b, bool exactTypes, int32_t ordering, int32_t flat) {
    static const QxVariant empty;
    if (!a) a = &empty;
    if (!b) b = &empty;
    // Very deep values need any order, but always the same one.
    if (!a->m_plainSize && IsStackShort()) return a < b ? -1 : a > b;
    // A variant with a type comes before one without, and below, one with data before one without.
    if (!a->m_type != !b->m_type) return a->m_type ? -1 : 1;
    if (a->m_type) {
        if (a->m_type.CmpTD(b->m_type, exactTypes ? uint32_t{kCmpTypedefAloneIsFine} : 0)) {
            const int32_t order = b->m_type ? CompareTDOrderNamesLast(*a->m_type, *b->m_type) : 0;
            if (order) return order < 0 ? -1 : 1;
        } else if (!a->m_data != !b->m_data) {
            return a->m_data ? -1 : 1;
        } else if (a->m_data) {
            if (const int32_t order = CompareDataTDR(a->m_type, a->m_data, b->m_data, ordering, flat))
                return order < 0 ? -1 : 1;
        }
    }
    const Attributes &mine = a->m_attributes, &theirs = b->m_attributes;
    if (mine.size() != theirs.size()) return mine.size() < theirs.size() ? -1 : 1;
    // All names are compared before any value. The attributes a = 5, b = 1 come before a = 2, c =
    // 1, because b comes before c; the 5 and the 2 aren't looked at.
    for (auto i = mine.begin(), j = theirs.begin(); i != mine.end(); ++i, ++j)
        if (const int order = i->first.compare(j->first)) return order < 0 ? -1 : 1;
    for (auto i = mine.begin(), j = theirs.begin(); i != mine.end(); ++i, ++j)
        if (const int32_t order = Compare(i->second, j->second, false, ordering, flat)) return order;
    return 0;
}

bool QxVariant::IsEqual(const QxVariant* a, const QxVariant* b) {
    if (!a || !b) return (!a || a->IsEmpty()) && (!b || b->IsEmpty());
    // Equal counts let the loop walk both maps side by side with one end test.
    if (a->m_attributes.size() != b->m_attributes.size()) return false;
    for (auto i = a->m_attributes.begin(), j = b->m_attributes.begin(); i != a->m_attributes.end(); ++i, ++j)
        if (i->first != j->first || !IsEqual(i->second, j->second)) return false;
    const TDImpPtr &mine = a->m_type ? a->m_type : GetVoidTDR(), &theirs = b->m_type ? b->m_type : GetVoidTDR();
    if (!mine.IsSame(theirs) && !mine->IsEqual(*theirs)) return false;
    // Two values without data are equal if their types are; with data on one side only they
    // differ.
    if (!a->m_data || !b->m_data) return a->m_data == b->m_data;
    return CompareDataTDR(mine, a->m_data, b->m_data, 0, 1) == 0;
}

// Attribute names don't count, and neither do arrays. Variants that differ in these alone share a
// hash, so a match must be confirmed by a comparison.
uint32_t QxVariant::ComputeHash(const QxVariant* variant) {
    if (!variant) return 0;
    uint32_t hash = 0;
    const TDImpPtr& type = variant->m_type;
    const uint8_t* bytes = static_cast<const uint8_t*>(variant->m_data);
    if (!bytes || type.IsVoid() || type.IsArray()) {
        // The value doesn't count.
    } else if (type.IsBoolean()) {
        hash = *bytes;
    } else if (type.IsStringOrSubString()) {
        const LStrHandle text = *static_cast<const LStrHandle*>(variant->m_data);
        // Each byte is mixed in after a shift by one bit: "ab" gives 97, then 194 ^ 98 = 160. A
        // null handle hashes as an empty string.
        for (int32_t i = 0; text && i < (*text)->cnt; i++) hash = hash << 1 ^ (*text)->str[i];
    } else {
        const uint16_t code = type.TypeCode();
        uint32_t words[2];
        // Codes from 17 to 30 lose the bit 0x10 and are treated like the codes from 1 to 14, for
        // example 26 like 10.
        switch (code >= 1 && code <= 30 ? code & ~0x10 : code) {
            case kTCInt32:
            case kTCUInt32:
                std::memcpy(&hash, bytes, sizeof hash);
                break;
            case kTCFloat64:
                std::memcpy(words, bytes, sizeof words);
                hash = words[0] ^ words[1];
                break;
            default:
                DbgMsg(kDPrintf) << "Unknown data type - typecode = " << code;
        }
    }
    for (const auto& [name, value] : variant->m_attributes)
        if (value) hash = hash << 1 ^ ComputeHash(value);
    return hash;
}

// Visits the value, then the attributes in the order of their names, each with its own attributes.
// A result of 2 ends the walk at every level; otherwise the last result is answered, or 1 if
// nothing was visited.
int32_t QxVariant::Visit(IQxVariantVisitor* visitor) const {
    constexpr int32_t kStop = 2;
    if (!visitor) {
        DbgMsg(kDWarn) << "No visitor?";
        return kStop;
    }
    int32_t result = m_data ? visitor->Visit(m_type, m_data) : 1;
    for (auto i = m_attributes.begin(); i != m_attributes.end() && result != kStop; ++i)
        if (i->second) result = i->second->Visit(visitor);
    return result;
}

uint32_t QxVariant::VerifyData() const {
    // Values nested too deeply for the stack are reported as without problems.
    if (IsStackShort()) return 0;
    uint32_t problems = m_data ? m_type.VerifyData(m_data) : 0;
    for (auto i = m_attributes.begin(); i != m_attributes.end() && !problems; ++i)
        if (i->second) problems = i->second->VerifyData();
    return problems;
}

// Empties the variant and answers the number of bytes, with the variant itself counted although
// the caller deletes it. m_type is empty afterwards, not void, and IsEmpty accepts both.
int64_t QxVariant::ReleaseContents() {
    CheckSane(this, true);
    int64_t released = kObjectBytes;
    // Only the object is counted here. The postponed contents are counted by the call that
    // releases them in the end.
    if (Postpone()) return released;
    // Comes before DeflateDataEx, which then finds a null holder and needn't descend into the
    // nested variants.
    if (m_data && m_type.IsVariant()) released += ReleaseNested();
    if (m_data) {
        released += m_type.DeflateDataEx(m_data, true);
        DSDisposePtr(static_cast<UPtr>(m_data));
    }
    m_data = nullptr;
    m_plainSize = 0;
    m_type.Release();
    // The values are emptied one by one to count their bytes, before ClearAttributes drops the
    // entries.
    for (const auto& [name, value] : m_attributes)
        if (value) released += value->ReleaseContents();
    ClearAttributes();
    return released + ReleasePostponed();
}

void QxVariant::GetCompleteDataSize(uint64_t* blocks, uint64_t* bytes) const {
    CheckSane(this, true);
    uint64_t allBlocks = 0, allBytes = 0;
    // If the stack is short the value is left out, so the size of a very deep variant comes out
    // too small.
    if (m_data && m_type && !IsStackShort()) AddSizeOfValue(m_data, m_type, &allBlocks, &allBytes);
    allBlocks++;
    allBytes += kObjectBytes;
    for (const auto& [name, value] : m_attributes) {
        allBytes += name.capacity() + 8;
        uint64_t valueBlocks = 0, valueBytes = 0;
        if (value) value->GetCompleteDataSize(&valueBlocks, &valueBytes);
        allBlocks += valueBlocks;
        allBytes += valueBytes;
    }
    if (blocks) *blocks = allBlocks;
    if (bytes) *bytes = allBytes;
}

// Functions of IFlexData.

HResult QxVariant::QueryInterface(const InterfaceId&, void**) {
    return kHResultFail;
}
uint32_t QxVariant::AddRef() {
    m_refCount++;
    return 0;
}
uint32_t QxVariant::Release() {
    // A variant under reference counting must come from new. Code that owns a variant through a
    // holder deletes it directly and doesn't look at the count.
    if (--m_refCount == 0) delete this;
    return 0;
}

// Transactions are merely counted; changes take effect at once.
int32_t QxVariant::BeginTransaction() {
    m_transactionDepth++;
    return 0;
}
int32_t QxVariant::EndTransaction() {
    if (--m_transactionDepth < 0) {
        DbgMsg(kDWarn) << "Too many calls to ZDQxVariantImp::EndTransaction()";
        // Back to zero, so that one surplus call doesn't upset the pairs that follow.
        m_transactionDepth = 0;
    }
    return 0;
}

// The variant keeps its numeric type: SetDouble(3.0) on an int32 stores the int32 3. If it holds
// another variant, that one takes the value with the type of the caller instead. Anything else is
// refused, even a void variant.
MgErr QxVariant::SetNumber(const TDImpPtr& type, const void* value) {
    if (m_type.IsNumeric()) return type.CopyDataConvert(m_type, value, m_data);
    return m_type.IsVariant() && m_data ? SetTypedValueInHolder(value, type, Nested()) : kErrWrongAccess;
}
MgErr QxVariant::GetNumber(const TDImpPtr& type, void* value) const {
    if (m_type.IsNumeric()) return m_type.CopyDataConvert(type, m_data, value);
    return m_type.IsVariant() && m_data ? GetTypedValue(*Nested(), value, type) : kErrWrongAccess;
}

MgErr QxVariant::SetI32(int32_t value) {
    return SetNumber(GetInt32TDR(), &value);
}
MgErr QxVariant::GetI32(int32_t* value) {
    return GetNumber(GetInt32TDR(), value);
}
MgErr QxVariant::SetU32(uint32_t value) {
    return SetNumber(GetUInt32TDR(), &value);
}
MgErr QxVariant::GetU32(uint32_t* value) {
    return GetNumber(GetUInt32TDR(), value);
}
MgErr QxVariant::SetI64(int64_t value) {
    return SetNumber(GetInt64TDR(), &value);
}
MgErr QxVariant::GetI64(int64_t* value) {
    return GetNumber(GetInt64TDR(), value);
}
MgErr QxVariant::SetU64(uint64_t value) {
    return SetNumber(GetUInt64TDR(), &value);
}
MgErr QxVariant::GetU64(uint64_t* value) {
    return GetNumber(GetUInt64TDR(), value);
}
MgErr QxVariant::SetDouble(double value) {
    return SetNumber(GetFloat64TDR(), &value);
}
MgErr QxVariant::GetDouble(double* value) {
    return GetNumber(GetFloat64TDR(), value);
}
MgErr QxVariant::SetComplexSingle(float real, float imaginary) {
    const float value[2] = {real, imaginary};
    return SetNumber(GetComplex64TDR(), value);
}
MgErr QxVariant::GetComplexSingle(float* real, float* imaginary) {
    // Zeros, so that both results are defined if the variant refuses access.
    float value[2] = {};
    const MgErr err = GetNumber(GetComplex64TDR(), value);
    *real = value[0];
    *imaginary = value[1];
    return err;
}
MgErr QxVariant::SetComplexDouble(double real, double imaginary) {
    const double value[2] = {real, imaginary};
    return SetNumber(GetComplex128TDR(), value);
}
MgErr QxVariant::GetComplexDouble(double* real, double* imaginary) {
    double value[2] = {};
    const MgErr err = GetNumber(GetComplex128TDR(), value);
    *real = value[0];
    *imaginary = value[1];
    return err;
}

MgErr QxVariant::SetBool(int32_t value) {
    // Compared rather than cast: 256 cast to a byte would be 0, but it has to count as true.
    const uint8_t byte = value != 0;
    if (m_type.IsBoolean()) {
        *static_cast<uint8_t*>(m_data) = byte;
        return kErrNone;
    }
    return m_type.IsVariant() && m_data ? SetTypedValueInHolder(&byte, GetBooleanTDR(), Nested()) : kErrWrongAccess;
}
MgErr QxVariant::GetBoolByte(uint8_t* value) {
    if (m_type.IsBoolean()) {
        *value = *static_cast<uint8_t*>(m_data);
        return kErrNone;
    }
    return m_type.IsVariant() && m_data ? GetTypedValue(*Nested(), value, GetBooleanTDR()) : kErrWrongAccess;
}
MgErr QxVariant::GetBool(int32_t* value) {
    uint8_t byte = 0;
    const MgErr err = GetBoolByte(&byte);
    *value = byte != 0;
    return err;
}

MgErr QxVariant::StringAccess() const {
    return m_type.IsStringOrSubString() ? MgErr{kErrNone} : kErrWrongAccess;
}

MgErr QxVariant::SetStringFromBlob(IZDBlob* blob) {
    if (!m_type.IsString()) return kErrWrongAccess;
    auto* text = static_cast<LStrHandle*>(m_data);
    const int32_t size = blob->GetLength();
    // An empty string is kept as a null handle, so the old one is disposed of instead of resized.
    if (size < 1) return DSDisposeHandleVar(reinterpret_cast<UHandle*>(text));
    // The count stands before the bytes: 5 characters need 9 bytes.
    if (const MgErr err = DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(text), size + sizeof(int32_t))) return err;
    (**text)->cnt = size;
    std::memcpy((**text)->str, blob->GetData(), size);
    return kErrNone;
}
MgErr QxVariant::GetStringIntoBlob(IZDBlob* blob) {
    if (!m_type.IsString()) return kErrWrongAccess;
    const LStrHandle text = *static_cast<LStrHandle*>(m_data);
    // A null handle is an empty string: the blob gets the length 0, and nothing is copied.
    const int32_t size = text ? (*text)->cnt : 0;
    if (const HResult result = blob->SetLength(size)) return result;
    if (size) std::memcpy(blob->GetWritableData(), (*text)->str, size);
    return kErrNone;
}

// A variant is copied. An object of another implementation fills this one by itself.
MgErr QxVariant::AssignFrom(IFlexData* other) {
    if (other == this) return kErrNone;
    if (const auto* variant = dynamic_cast<const QxVariant*>(other)) return Copy(variant);
    // Only the other object knows its own contents, so it is asked to write them into this one.
    // AssignTo does the same in the opposite direction.
    return other->AssignTo(this);
}
MgErr QxVariant::AssignTo(IFlexData* other) {
    if (other == this) return kErrNone;
    if (auto* variant = dynamic_cast<QxVariant*>(other)) return variant->Copy(this);
    return other->AssignFrom(this);
}

HResult QxVariant::ReadFlexData(IZDBlob* blob) {
    // With a variant inside, the blob is read into that one, which stays at its address. Otherwise
    // a new variant is filled and then put in as the contents.
    const bool holdsVariant = m_type.IsVariant() && m_data && *Nested();
    QxVariant* value = holdsVariant ? *Nested() : Create();
    if (!value) return kHResultNoMemory;
    value->ClearAttributes();
    value->SetToVoid();
    const MgErr err = ReadFlexIntoVariant(blob->GetData(), blob->GetLength(), value);
    if (!holdsVariant) {
        SetOptions options;
        options.keepAttributes = true;
        // The swap moves the pointer into the block without copying the variant, and brings the
        // former content of the block back into value.
        options.swap = true;
        SetContents(&value, GetVariantTDR(), options);
        delete value;  // the earlier value, or null
    }
    return MgErrToHResult(err);
}
HResult QxVariant::WriteFlexData(IZDBlob* blob) {
    return MgErrToHResult(WriteFlexFromVariant(*this, blob));
}

// Views answer like the types they view, and numbers with units like those without. Types outside
// the table answer 0.
uint32_t QxVariant::GetFlexTypeCode() {
    static constexpr struct {
        uint16_t typeCode, word;
    } kWords[] = {
        {kTCInt8, 0x0100},         {kTCInt16, 0x0200},         {kTCInt32, 0x0300},          {kTCInt64, 0x0400},
        {kTCUInt8, 0x0101},        {kTCUInt16, 0x0201},        {kTCUInt32, 0x0301},         {kTCUInt64, 0x0401},
        {kTCFloat32, 0x0302},      {kTCFloat64, 0x0402},       {kTCFloatExt, 0x0500},       {kTCComplex64, 0x0403},
        {kTCComplex128, 0x0501},   {kTCComplexExt, 0x0600},    {kTCUnitFloat32, 0x0302},    {kTCUnitFloat64, 0x0402},
        {kTCUnitFloatExt, 0x0500}, {kTCUnitComplex64, 0x0403}, {kTCUnitComplex128, 0x0501}, {kTCUnitComplexExt, 0x0600},
        {kTCBooleanU16, 0x0102},   {kTCBoolean, 0x0102},       {kTCString, 0x0900},         {kTCPath, 0x0905},
        {kTCSubString, 0x0900},    {kTCArray, 0x0800},         {kTCSubArray, 0x0800},       {kTCCluster, 0x0801},
        {kTCVariant, 0x0902},      {kTCFixedPoint, 0x0802},
    };
    for (const auto& row : kWords)
        if (row.typeCode == m_type.TypeCode()) return row.word;
    return 0;
}

int32_t QxVariant::GetArrayRank() {
    return m_type.IsArrayOrSubArray() ? ArrayNumDims(m_type) : 0;
}
// Views count as 0 here, although GetArrayRank knows their rank. A null handle is an empty array.
int64_t QxVariant::GetArrayElementCount() {
    const UHandle array = m_type.IsArray() && m_data ? *static_cast<UHandle*>(m_data) : nullptr;
    return array ? NArrayElts(ArrayNumDims(m_type), reinterpret_cast<int32_t*>(*array), nullptr) : 0;
}
int32_t QxVariant::GetArrayDimSize(int32_t dimension) {
    if (!m_type.IsArray() || dimension < 0 || dimension >= ArrayNumDims(m_type)) return -1;
    const UHandle array = m_data ? *static_cast<UHandle*>(m_data) : nullptr;
    // The data of an array begin with one int32 for each dimension. For 2 rows and 3 columns,
    // dimension 0 gives 2, 1 gives 3, and 2 was refused above with -1.
    return array ? reinterpret_cast<int32_t*>(*array)[dimension] : 0;
}

HResult QxVariant::ReservedObjectC(void** object) {
    *object = nullptr;
    return kHResultFail;
}
HResult QxVariant::ReservedObjectA(void*, void** object) {
    return ReservedObjectC(object);
}
HResult QxVariant::ReservedObjectB(void*, void** object) {
    return ReservedObjectC(object);
}

MgErr QxVariant::GetPath(Path* path) {
    if (m_type.IsPath()) {
        *path = *static_cast<Path*>(m_data);
        return FPathToPath(path);
    }
    // The path is set to null before GetTypedValue, which writes over an existing value and must
    // not meet an uninitialized handle.
    if (!m_type.IsVariant() || !m_data) return kErrWrongAccess;
    *path = nullptr;
    return GetTypedValue(*Nested(), path, GetPathTDR());
}
