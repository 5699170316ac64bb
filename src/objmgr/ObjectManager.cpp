#include "objmgr/ObjectManager.h"

#include <algorithm>

#include "data/TDComponentService.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "objmgr/RefnumClasses.h"
#include "objmgr/Sessions.h"
#include "qxrt/Errors.h"
#include "tdcore/Above.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDTag.h"

static std::recursive_mutex gMutex;
ObjMgrLock::ObjMgrLock() : m_hold(gMutex) {}

namespace {

using Managers = OMList<std::shared_ptr<OMClassMgr>>;
Managers& GetManagers() {
    static auto* const managers = new Managers;
    return *managers;
}

template <class Accepts>
OMClassMgr* FindManager(Accepts accepts) {
    const auto managers = GetManagers().Get();
    for (const auto& manager : *managers)
        if (accepts(*manager)) return manager.get();
    return nullptr;
}

}  // namespace

// Ids.

TDOMIdImpPtr OMGetIdForTD(const TDImpPtr& type) {
    if (type.IsRefnum()) return GetOMIdPtr(type);
    if (type.IsUserDefinedTag()) {
        const std::string name = PStrToStdString(type.GetName());
        return name.empty() ? TDOMIdImpPtr() : TDSetOMIdFromKind(kRefnumUserDefinedTagType, name.c_str(), "");
    }
    DbgMsg(kDWarnInternal) << "OMGetIdForTD: neither a refnum nor a user-defined tag";
    return {};
}

bool OMIsEventExemptKind(const TDOMIdImpPtr& id, uint32_t code) {
    const uint16_t kind = OMIdKind(id);
    if (kind == kRefnumAuto || kind == kRefnumDotNet || kind == kRefnumUDClassInst) return true;
    const TDOMIdRead<TDQXObjOMIdImp> object(id);
    return object && static_cast<int32_t>(code) < 0 && object->ClassName().Size();
}

// Class managers.

MgErr AddClassMgr(std::unique_ptr<OMClassMgr> manager) {
    if (!manager) return kErrBadArg;
    OMClassMgr* const added = manager.get();
    return TryMgErr([&] {
        GetManagers().Add(std::move(manager));
        return added->Initialise();
    });
}

OMClassMgr* OMFindClassMgrForTD(const TDOMIdImpPtr& id) {
    return id ? FindManager([&id](const OMClassMgr& manager) { return manager.AcceptsId(id); }) : nullptr;
}
OMClassMgr* OMFindClassMgrById(uint16_t kind) {
    return FindManager([kind](const OMClassMgr& manager) { return manager.AcceptsKind(kind); });
}

OMClass* OMFindClass(const TDOMIdImpPtr& id, bool* created) {
    if (created) *created = false;
    OMClassMgr* const manager = OMFindClassMgrForTD(id);
    return manager ? manager->FindClass(id, created) : nullptr;
}
OMClass* OMLookupClass(const TDOMIdImpPtr& id) {
    const OMClassMgr* const manager = OMFindClassMgrForTD(id);
    return manager ? manager->FindClassById(id) : nullptr;
}

MgErr OMRegisterClass(const TDOMIdImpPtr& id, const std::string& localizedName, const std::string& name,
                      const std::string& dataName) {
    OMClassMgr* const manager = OMFindClassMgrForTD(id);
    return manager ? manager->RegisterClass(id, MakeOMNames(localizedName, name, dataName)) : kErrNoClassMgr;
}

MgErr OMAddParent(const TDOMIdImpPtr& id, const TDOMIdImpPtr& parent, uint32_t flag) {
    OMClassMgr* const manager = OMFindClassMgrForTD(id);
    if (!manager) return kErrNoClassMgr;
    OMClass *const omClass = manager->FindClass(id), *const parentClass = manager->FindClass(parent);
    return omClass && parentClass ? manager->AddParentForClass(omClass, parentClass, flag) : MgErr{kErrBadArg};
}

bool OMIsRefnumAncestor(const TDOMIdImpPtr& id, const TDOMIdImpPtr& descendant) {
    OMClassMgr* const manager = OMFindClassMgrForTD(id);
    return manager && manager->IsAncestor(id, descendant);
}

bool OMIsSameClass(const TDOMIdImpPtr& a, const TDOMIdImpPtr& b) {
    OMClassMgr* const manager = OMFindClassMgrForTD(a);
    const OMClass* const found = manager ? manager->FindClass(a) : nullptr;
    return found && found == manager->FindClass(b);
}

MgErr OMGetParentId(const TDOMIdImpPtr& id, TDOMIdImpPtr* parent) {
    *parent = {};
    OMClassMgr* const manager = OMFindClassMgrForTD(id);
    if (!manager) return kErrNoClassMgr;
    const OMClass* const omClass = manager->FindClass(id);
    if (!omClass) return kErrBadArg;
    if (const OMClass* const first = omClass->FirstParentClass()) *parent = first->Id();
    return kErrNone;
}

MgErr OMGetIdForClassName(TDOMIdImpPtr* id, const std::string& dataName, uint16_t kind) {
    *id = {};
    const OMClassMgr* const manager = OMFindClassMgrById(kind);
    if (!manager) return kErrNoClassMgr;
    const OMClass* const omClass = manager->FindClassByDataName(dataName);
    if (!omClass) return kErrBadArg;
    *id = omClass->Id();
    return kErrNone;
}

MgErr OMGetClassName(const TDOMIdImpPtr& id, std::string* dataName) {
    const OMClass* const omClass = OMFindClass(id);
    if (!omClass) return kErrNoRefnumClass;
    return TryMgErr([&] { *dataName = omClass->Names().dataName; });
}

MgErr OMGetClassNamesForMgr(uint16_t kind, std::vector<std::string>* dataNames) {
    dataNames->clear();
    const OMClassMgr* const manager = OMFindClassMgrById(kind);
    if (!manager) return kErrBadArg;
    return TryMgErr([&] {
        const auto classes = manager->GetClasses();
        for (const auto& omClass : *classes) dataNames->push_back(omClass->Names().dataName);
    });
}

TDCountedRef<OMEvent> OMClassHasEvent(const TDOMIdImpPtr& id, uint32_t code) {
    const OMClass* const omClass = OMIsEventExemptKind(id, code) ? nullptr : OMFindClass(id);
    return omClass ? omClass->FindEvent(code) : TDCountedRef<OMEvent>();
}

const char* OMClassDataName(const OMClass* omClass) {
    return omClass->Names().dataName.c_str();
}
const OMClass* OMFirstParentClass(const OMClass* omClass) {
    return omClass->FirstParentClass();
}

// Start and end.

namespace {

class ObjMgr_Service final : public RefcountedServiceObject_T<ObjMgr_Service> {
    const char* GetName() const override { return "ObjMgr"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetTDComponentService());
        list.Add(GetRefObjListService());
    }
    MgErr Initialize() override {
        MgErr err = AddClassMgr(NewQXObjClassMgr());
        for (const uint16_t kind : {kRefnumVisa, kRefnumTevrin}) err = err ? err : AddClassMgr(NewSimpleClassMgr(kind));
        if (!err) err = AddClassMgr(NewEventRegClassMgr());
        for (const uint16_t kind : {kRefnumIVI, kRefnumKelvast, kRefnumUserEvent})
            err = err ? err : AddClassMgr(NewSimpleClassMgr(kind));
        if (!err) err = StartSessionKinds();
        if (err) {
            DbgMsg(kDWarn) << "Error occurred initializing object managers. err = " << err;
            Uninitialize();
        }
        return err;
    }
    MgErr Uninitialize() override {
        GetManagers().Edit([](auto& managers) { return managers.clear(), true; });
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetObjMgrService() {
    return ObjMgr_Service::Instance();
}
