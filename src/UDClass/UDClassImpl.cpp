// Answers questions of typed data and external code about classes.
#include "UDClass/ClassText.h"
#include "UDClass/ClassTypes.h"
#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassInst.h"
#include "UDClass/UDClassInterface.h"
#include "UDClass/UDClassMembers.h"
#include "mgcore/MGSingleton.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "qxrt/Variant.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDUtilityCompare.h"
#include "vi/VI.h"

namespace {

bool HasClasses() {  // false: no value can belong to a class
    return OMUDClassMgr::Get();
}

class UDClassImpl final : public UDClassInterface {
    bool IsDefaultInst(const TDImpPtr& type, const UDClassInst* inst) override {
        const OMUDClassRef udClass = FindClassOfType(type);
        // Compares the data, so a separate copy that equals the default counts as well;
        // IsDefaultDefault looks only at the address. A type without a class answers false.
        return udClass && !UDClassInstDiffer(inst, udClass->DefaultInst());
    }
    MgErr AppendInstText(const TDImpPtr& type, const UDClassInst* inst, LStrHandle* text) override {
        return TryMgErr([&]() -> MgErr {
            // The old text and the new are joined first and then written back as a whole; a null
            // handle counts as empty text.
            const std::string all =
                (*text ? LStrHandleToStdString(*text) : std::string()) + UDClassInstText(type, inst);
            return LStrFromPtr(text, int32_t(all.size()), all.data());
        });
    }
    // The cast relies on the class passed in being an OMUDClass, as in the two functions at the
    // end.
    TDImpPtr ClassDataTD(const IUDClass& udClass) override { return static_cast<const OMUDClass&>(udClass).DataTD(); }
    TDImpPtr InstDataCluster(const TDImpPtr& type) override {
        const OMUDClassRef udClass = FindClassOfType(type);
        return udClass ? udClass->DataTD() : TDImpPtr();
    }
};

}  // namespace

UDClassInterface* GetUDClassInterface() {
    // Null while there is no class manager, so callers have to test the answer.
    return HasClasses() ? &MGSingleton<UDClassImpl>() : nullptr;
}

static int32_t Order(const void* a, const void* b) {
    // Gives -1, 0 or 1. A null address against another gives 0 - 1 = -1, so null comes first.
    return int32_t{a > b} - int32_t{a < b};
}

// In two contexts the same library defines different classes. Their values are equal when the classes have the same
// name and layout, and the data are equal.
static int32_t CompareAcrossContexts(const UDClassInst& a, const UDClassInst& b, uint8_t mode, int32_t ordering,
                                     int32_t flat, int32_t rawNumerics) {
    const int32_t classes = Order(a.udClass, b.udClass);
    if (!ordering) return classes;
    if (const int32_t names = a.udClass->Name().Compare(b.udClass->Name())) return names;
    const TDImpPtr type = ClassOf(a).DataTD(), other = ClassOf(b).DataTD().StrippedCopy();
    // The layouts are compared on a copy that is moved to the first class's context. Otherwise the
    // contexts could make equal layouts look different, and the class's own description must not
    // be changed.
    other.SetContextAll(ClassOf(a).Context());
    // With different layouts one type can't describe both data, so the addresses of the classes
    // decide. That order holds only while these classes are in memory.
    if (type.CmpTD(other.Canonical(), kCmpGeneric | kCmpNames)) return classes;
    // Reading b's data with a's type is right only because the layouts have just been found equal.
    return CompareData(type, mode, a.data, b.data, ordering, flat, rawNumerics);
}

int32_t CompareClassInstValues(const TDImpPtr&, uint8_t mode, const void* a, const void* b, int32_t ordering,
                               int32_t flat, int32_t rawNumerics) {
    // The arguments are the addresses of variables, which in turn hold the addresses of instances.
    // The type isn't needed, since each instance names its class.
    const UDClassInst *first = *static_cast<UDClassInst*const*>(a), *second = *static_cast<UDClassInst*const*>(b);
    if (first == second || !first || !second || !HasClasses()) return Order(first, second);
    const OMUDClass &its = ClassOf(*first), &other = ClassOf(*second);
    // Values of one context, and those of a root class whatever its context, can be compared
    // through their hierarchy.
    if (its.Context() == other.Context() || its.IsRoot() || other.IsRoot()) return CompareUDClassInst(first, second);
    return CompareAcrossContexts(*first, *second, mode, ordering, flat, rawNumerics);
}

MgErr UDClassParentInterfaces(const IUDClass& udClass, std::vector<TDImpPtr>* interfaces) {
    if (!HasClasses()) return kErrNotSupported;
    return TryMgErr([&] {
        // Looks at direct parents only, and appends to what the list already holds.
        for (const OMUDClassRef& parent : static_cast<const OMUDClass&>(udClass).GetParentRefs())
            if (parent->IsInterface()) interfaces->push_back(parent->InstanceTD());
    });
}
MgErr UDClassParentAndMembers(const IUDClass& udClass, TDImpPtr* parent, std::vector<UDClassMemberVI>* members) {
    if (!HasClasses()) return kErrNotSupported;
    const auto& its = static_cast<const OMUDClass&>(udClass);
    const OMUDClass* const parentClass = its.GetParentClass();
    *parent = parentClass ? parentClass->InstanceTD() : TDImpPtr();
    // A class without a source leaves *members as it was and still succeeds; *parent has been set
    // by then.
    return its.GetSource() ? TryMgErr([&] { *members = its.GetSource()->GetMembers(); }) : MgErr{kErrNone};
}
