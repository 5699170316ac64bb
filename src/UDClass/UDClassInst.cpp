/*
 * Makes, shares, copies, compares and frees the values of classes. The class counts the variables
 * that hold one of its values, the shared default included: CountInst goes with filling a
 * variable, InstWent with emptying it. Assigning shares a default and duplicates other values, so
 * SeparateFromDefaultDefault has to come before a write. Between contexts, Carry saves the value
 * as flat text and reads it back as the class of the same name there; a placeholder keeps the text
 * itself.
 */
#include "UDClass/UDClassInst.h"

#include <cstring>
#include <new>
#include <utility>

#include "UDClass/OMUDClassMgr.h"
#include "data/DataManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDUtilityCompare.h"

static constexpr size_t kRecordSize = 16;  // the data follow in the same block
static_assert(sizeof(UDClassInst) <= kRecordSize);

MgErr NewUDClassInst(OMUDClass& udClass, UDClassInst** made) {
    // For 40 bytes of data the block has 56. It is aligned to 16, and so are the data at offset
    // 16.
    const size_t size = kRecordSize + udClass.DataTD().DataSize();
    void* const block = ::operator new (size, std::align_val_t{16}, std::nothrow);
    *made = nullptr;
    if (!block) return kErrNoMemory;
    // Zeros leave no stray handles in the data, which Duplicate copies into and DisposeUDClassInst
    // deflates.
    std::memset(block, 0, size);
    *made = new (block) UDClassInst{static_cast<uint8_t*>(block) + kRecordSize, &udClass};
    return kErrNone;
}

int64_t DisposeUDClassInst(UDClassInst* inst) {
    const TDImpPtr& type = ClassOf(*inst).DataTD();
    // What the data refer to is freed before the block that holds them. The delete must name the
    // same alignment as the new.
    const int64_t bytes = int64_t(kRecordSize + type.DataSize()) + type.DeflateDataEx(inst->data, true);
    ::operator delete (inst, std::align_val_t{16});
    return bytes;
}

bool IsDefaultDefault(const UDClassInst* inst) {
    // Compares addresses, not contents: a variable's own copy with the default's data isn't the
    // default.
    return !inst || inst == inst->udClass->DefaultInst();
}

int64_t ReleaseUDClassInst(UDClassInst** variable) {
    UDClassInst* const inst = std::exchange(*variable, nullptr);
    if (!inst) return 0;
    OMUDClass& udClass = ClassOf(*inst);
    // A default stays, as it belongs to the class, but the variable that held it was counted like
    // others. Disposing needs the class's data type, so it has to come before InstWent.
    const int64_t bytes = IsDefaultDefault(inst) ? 0 : DisposeUDClassInst(inst);
    udClass.InstWent();  // the class may be freed now
    return bytes;
}

static void Replace(UDClassInst** variable, UDClassInst* inst) {  // inst: has been counted already
    // The variable has its new value before the old one is released, so it never points to freed
    // memory.
    UDClassInst* old = std::exchange(*variable, inst);
    ReleaseUDClassInst(&old);
}

void SetToClassDefault(UDClassInst** variable, OMUDClass& udClass) {
    if (*variable == udClass.DefaultInst()) return;
    // Counts before the old value is released. If that was the last one of the same class, the
    // class could otherwise be freed before its default is used.
    udClass.CountInst();
    Replace(variable, udClass.DefaultInst());
}

static MgErr Duplicate(const UDClassInst& source, UDClassInst** made) {
    OMUDClass& udClass = ClassOf(source);
    if (const MgErr err = NewUDClassInst(udClass, made)) return err;
    const MgErr err = udClass.DataTD().CopyData(source.data, (*made)->data, 0, udClass.Context());
    // The copy hasn't been counted yet, so it is disposed of directly, without InstWent.
    if (err) DisposeUDClassInst(std::exchange(*made, nullptr));
    return err;
}

MgErr AssignUDClassInst(const UDClassInst* source, UDClassInst** destination) {
    UDClassInst* const old = *destination;
    // Also covers null assigned to null.
    if (source == old) return kErrNone;
    if (!source) {
        ReleaseUDClassInst(destination);
        return kErrNone;
    }
    OMUDClass& udClass = ClassOf(*source);
    if (IsDefaultDefault(source)) {
        SetToClassDefault(destination, udClass);
        return kErrNone;
    }
    // Uses the old value's memory again, unless the source may lie within the old value.
    if (old && old->udClass == source->udClass && !IsDefaultDefault(old) && !udClass.HoldsInsts())
        return udClass.DataTD().CopyData(source->data, old->data, 0, udClass.Context());
    UDClassInst* made;
    if (const MgErr err = Duplicate(*source, &made)) return err;
    udClass.CountInst();
    Replace(destination, made);
    return kErrNone;
}

MgErr SeparateFromDefaultDefault(UDClassInst** variable) {
    // Nothing to do for null or for a value that the variable already has to itself.
    if (!*variable || !IsDefaultDefault(*variable)) return kErrNone;
    UDClassInst* made;
    if (const MgErr err = Duplicate(**variable, &made)) return err;
    *variable = made;  // the reference count stays
    return kErrNone;
}

// Placeholders.

LStrHandle GetPlaceholderFlatData(const UDClassInst& inst) {
    // The handle still belongs to the instance; the caller must not dispose of it.
    return inst.udClass->IsPlaceholder() ? *static_cast<LStrHandle*>(inst.data) : nullptr;
}

MgErr SetPlaceholderFlatData(UDClassInst** variable, LStrHandle data) {
    // Holds the data from the start, so that they are freed on each early return below.
    AutoDSHandle<LStrHandle> held(data);
    if (!*variable || !(*variable)->udClass->IsPlaceholder()) return kErrGeneric;
    if (const MgErr err = SeparateFromDefaultDefault(variable)) return err;
    // The instance takes the new text, and the former one is freed when old goes out of scope.
    AutoDSHandle<LStrHandle> old(std::exchange(*static_cast<LStrHandle*>((*variable)->data), held.Release()));
    return kErrNone;
}

// Copies between contexts.

static bool IsAnyContext(uint64_t context) {
    // 0 and the value with all bits set stand for no particular context; such values are assigned
    // without conversion.
    return !context || context == ~uint64_t{0};
}

// Converts the value to the class of the same name in the context.
static MgErr Carry(const UDClassInst& source, OMUDClass& target, uint64_t context, UDClassInst** made) {
    OMUDClass& from = ClassOf(source);
    // A default becomes the default of the target, whatever data that has; nothing is converted.
    if (IsDefaultDefault(&source)) {
        SetToClassDefault(made, target);
        return kErrNone;
    }
    // Here the value keeps its own class, and the target isn't used.
    if (target.Context() == from.Context() || IsAnyContext(target.Context()) || IsAnyContext(from.Context()))
        return AssignUDClassInst(&source, made);
    AutoDSHandle<LStrHandle> text;
    const FlatForm form{.context = context, .takesAnyClass = true};
    // A placeholder's data are in saved form already, so they are copied rather than flattened
    // again.
    if (const LStrHandle kept = GetPlaceholderFlatData(source)) {
        if (const MgErr err = DSCopyHandle(text.UVar(), reinterpret_cast<UHandle>(kept))) return err;
    } else {
        const UDClassInst* const value = &source;
        if (const MgErr err = FlattenToLStrHandle(text.Var(), from.InstanceTD(), &value, form)) return err;
    }
    if (!text) return kErrNoMemory;
    if (target.IsPlaceholder()) {
        // Gives the variable a placeholder value first, because SetPlaceholderFlatData needs one
        // to put the text into.
        SetToClassDefault(made, target);
        return SetPlaceholderFlatData(made, text.Release());
    }
    MgErr err = kErrNone;
    const auto size = size_t((*text.Get())->cnt);
    const size_t read = UnflattenDataFromBuffer((*text.Get())->str, size, target.InstanceTD(), made, form, &err);
    // All of the text has to be used up: if 36 of 40 bytes are read, the copy fails even without
    // an error from reading.
    if (err || read == size) return err;
    DbgMsg(kDWarnInternal) << "Data size mismatch in UDClassInstPtr::CopyCORE !";
    return kErrNoMemory;
}

static MgErr FindForCopy(const QualifiedName& name, uint64_t context, uint32_t options, OMUDClassRef* found) {
    const auto how = options & kCopyFindsOnly ? IUDClassMgr::kLoaded : IUDClassMgr::kLoad;
    // Whatever the reason for not finding the class, the caller gets the same error.
    return OMUDClassMgr::Get()->FindUDClassByName(name, context, how, found) ? kErrClassNotInMemory : MgErr{kErrNone};
}

MgErr CopyUDClassInstToContext(const UDClassInst* source, UDClassInst** destination, uint64_t context,
                               uint32_t options) {
    if (!source) return AssignUDClassInst(nullptr, destination);
    // If the destination is empty the context stays 0, and the value is simply assigned below.
    if (!context && *destination) context = ClassOf(**destination).Context();
    const uint64_t own = ClassOf(*source).Context();
    if (own == context || IsAnyContext(context) || IsAnyContext(own)) return AssignUDClassInst(source, destination);
    OMUDClassRef target;
    if (const MgErr err = FindForCopy(source->udClass->Name(), context, options, &target)) return err;
    UDClassInst* made = nullptr;
    const MgErr err = Carry(*source, *target, context, &made);
    // The copy is built aside. On success the swap leaves the old value in made, on an error what
    // was begun, and the release frees either one; the destination changes only on success.
    if (!err) std::swap(made, *destination);
    ReleaseUDClassInst(&made);
    return err;
}

MgErr CopyUDClassInstToClass(const UDClassInst* source, OMUDClass& target, UDClassInst** destination,
                             uint32_t options) {
    if (!source) return kErrBadArg;
    // A target without a particular context takes the value's own.
    const uint64_t context = IsAnyContext(target.Context()) ? ClassOf(*source).Context() : target.Context();
    OMUDClassRef its(&target);
    // The value's class is the target, or another one of the same context, which is used as it is,
    // or it has to be found by name in the target's context.
    if (source->udClass != &target && context == ClassOf(*source).Context())
        its.Assign(&ClassOf(*source));
    else if (source->udClass != &target)
        if (const MgErr err = FindForCopy(source->udClass->Name(), context, options, &its)) return err;
    // A Dog may go where an Animal is expected, but an Animal fails where a Dog is. Placeholders
    // pass without this test.
    if (!its->IsPlaceholder() && !target.IsPlaceholder() && its.Get() != &target && !its->IsDescendantOf(target))
        return kErrNotSupported;
    UDClassInst* made = nullptr;
    const MgErr err = Carry(*source, *its, context, &made);
    if (!err) std::swap(made, *destination);
    ReleaseUDClassInst(&made);
    return err;
}

// Comparison.

int32_t CompareUDClassInst(const UDClassInst* a, const UDClassInst* b) {
    if (a == b) return 0;
    if (!a || !b) return a ? 1 : -1;
    const OMUDClass &first = ClassOf(*a), &second = ClassOf(*b);
    if (&first == &second) return CompareDataTDR(first.DataTD(), a->data, b->data, 1, 0);
    const OMUDClass* common = OMUDClass::FindCommonAncestor(first, second);
    if (!common) common = &OMUDClassMgr::Get()->Root();  // of a placeholder no other is known
    // Both data are read with the type of the common ancestor, so its part must lie at the same
    // place in each class below it.
    if (const int32_t order = CompareDataTDR(common->DataTD(), a->data, b->data, 1, 0)) return order;
    // When the shared part is equal, the value of the ancestor itself comes before that of the
    // class below.
    if (common == &first) return -1;
    if (common == &second) return 1;
    const auto below = [common](const OMUDClass* at) {
        while (at->GetParentClass() && at->GetParentClass() != common) at = at->GetParentClass();
        return at;
    };
    // Compares the names of the two classes directly below the common one, which keeps each branch
    // together. With Poodle below Dog, and Dog and Cat below Animal, a Poodle and a Cat are
    // ordered as Dog and Cat.
    return below(&first)->Name().Compare(below(&second)->Name());
}

bool UDClassInstDiffer(const UDClassInst* a, const UDClassInst* b) {
    if (a == b) return false;
    // Values of different classes differ even if their data are alike, and null differs from each
    // value.
    if (!a || !b || a->udClass != b->udClass) return true;
    return CompareDataTDR(ClassOf(*a).DataTD(), a->data, b->data, 0, 0) != 0;
}
