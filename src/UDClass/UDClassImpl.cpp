// What typed data and external code ask about classes.
#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassInst.h"
#include "UDClass/UDClassInterface.h"
#include "UDClass/UDClassMembers.h"
#include "mgcore/MGSingleton.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Strings.h"
#include "qxrt/Variant.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDUDClassInst.h"
#include "vi/VI.h"

namespace {

OMUDClassRef ClassOfType(const TDImpPtr& type) {
    OMUDClassRef found;
    const TDUDClassInstOMIdRef id(GetOMIdPtr(type));
    if (id && OMUDClassMgr::Get())
        OMUDClassMgr::Get()->FindUDClassByName(id->ClassName(), id->GetContext(), IUDClassMgr::kLoaded, &found);
    return found;
}

bool HasClasses() {  // else values are none of this component's
    return OMUDClassMgr::Get();
}

class UDClassImpl final : public UDClassInterface {
    int32_t CompareInsts(const UDClassInst& a, const UDClassInst& b) override {
        return HasClasses() ? CompareUDClassInst(&a, &b) : int32_t{&a > &b} - int32_t{&a < &b};
    }
    bool IsDefaultInst(const TDImpPtr& type, const UDClassInst* inst) override {
        const OMUDClassRef udClass = ClassOfType(type);
        return udClass && !UDClassInstDiffer(inst, udClass->DefaultInst());
    }
    // "(Shapes.qxlib:Circle.qxclass)": what the data are is the class's own business.
    MgErr AppendInstText(const TDImpPtr&, const UDClassInst* inst, LStrHandle* text) override {
        return TryMgErr([&]() -> MgErr {
            const OMUDClass* udClass = inst && HasClasses() ? &ClassOf(*inst) : nullptr;
            while (udClass && !udClass->IsNameShownInProbes()) udClass = udClass->GetParentClass();
            const std::string shown = "(" + (udClass ? udClass->Identity().GetDisplayString() : "???") + ")";
            const size_t old = *text ? size_t((**text)->cnt) : 0;
            const std::string all =
                (old ? std::string(reinterpret_cast<const char*>((**text)->str), old) : std::string()) + shown;
            return LStrFromPtr(text, int32_t(all.size()), all.data());
        });
    }
    uint64_t ClassContext(const IUDClass& udClass) override {
        return HasClasses() ? static_cast<const OMUDClass&>(udClass).Context() : 0;
    }
    TDImpPtr ClassDataTD(const IUDClass& udClass) override {
        return HasClasses() ? static_cast<const OMUDClass&>(udClass).DataTD() : TDImpPtr();
    }
    TDImpPtr InstDataCluster(const TDImpPtr& type) override {
        const OMUDClassRef udClass = ClassOfType(type);
        return udClass ? udClass->DataTD() : TDImpPtr();
    }
};

}  // namespace

UDClassInterface* GetUDClassInterface() {
    return &MGSingleton<UDClassImpl>();
}

MgErr UDClassParentInterfaces(const IUDClass& udClass, std::vector<TDImpPtr>* interfaces) {
    if (!HasClasses()) return kErrNotSupported;
    return TryMgErr([&] {
        for (const OMUDClassRef& parent : static_cast<const OMUDClass&>(udClass).GetParentRefs())
            if (parent->IsInterface()) interfaces->push_back(parent->InstanceTD());
    });
}
MgErr UDClassParentAndMembers(const IUDClass& udClass, TDImpPtr* parent, std::vector<UDClassMemberVI>* members) {
    if (!HasClasses()) return kErrNotSupported;
    const auto& its = static_cast<const OMUDClass&>(udClass);
    const OMUDClass* const parentClass = its.GetParentClass();
    *parent = parentClass ? parentClass->InstanceTD() : TDImpPtr();
    return its.GetSource() ? TryMgErr([&] { *members = its.GetSource()->GetMembers(); }) : MgErr{kErrNone};
}
