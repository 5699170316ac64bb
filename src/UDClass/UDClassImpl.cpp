// What typed data and external code ask about classes.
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
#include "vi/VI.h"

namespace {

bool HasClasses() {  // else values are none of this component's
    return OMUDClassMgr::Get();
}

class UDClassImpl final : public UDClassInterface {
    int32_t CompareInsts(const UDClassInst& a, const UDClassInst& b) override {
        return HasClasses() ? CompareUDClassInst(&a, &b) : int32_t{&a > &b} - int32_t{&a < &b};
    }
    bool IsDefaultInst(const TDImpPtr& type, const UDClassInst* inst) override {
        const OMUDClassRef udClass = FindClassOfType(type);
        return udClass && !UDClassInstDiffer(inst, udClass->DefaultInst());
    }
    MgErr AppendInstText(const TDImpPtr& type, const UDClassInst* inst, LStrHandle* text) override {
        return TryMgErr([&]() -> MgErr {
            const std::string all =
                (*text ? LStrHandleToStdString(*text) : std::string()) + UDClassInstText(type, inst);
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
        const OMUDClassRef udClass = FindClassOfType(type);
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
