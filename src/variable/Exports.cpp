// The C functions of shared variables. They throw nothing.
#include "qxrt/Variables.h"

#include <algorithm>

#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "variable/NetworkConnection.h"
#include "variable/VariableManager.h"
#include "wuq_shared/Exception.h"

using namespace zd::variable;

namespace {

// Runs work with the manager and turns an exception into a code, so that none crosses the C
// interface. Instance is called inside the try block, so its exceptions are caught, too. The line
// reported is the one in this template, whichever function failed.
template <class Work>
MgErr Try(Work work) {
    try {
        return work(VariableManager::Instance());
    } catch (const std::exception& caught) {
        return zd::pemso::exception::ReportUnexpectedException(caught, QX_SOURCE_NAME, __LINE__);
    }
}

// What GetVariable returns lives until the whole expression is done, thus as long as work runs.
// Work mustn't keep the reference for later.
template <class Work>  // runs work with the variable, for functions that don't change it
MgErr With(uint32_t variable, Work work) {
    return Try([&](VariableManager& manager) { return work(manager, *manager.GetVariable(variable)); });
}

class CallbackProvider final : public IDeploymentProvider {
public:
    explicit CallbackProvider(VariableProviderProc provider) : m_provider(provider) {}
    // A code from the callback isn't passed on: it becomes an empty URL. AutoDSHandle owns the
    // string that the callback fills in, so it is freed on both ways out.
    std::string GetURL(const std::string& projectPath) override {
        AutoDSHandle<LStrHandle> url;
        return m_provider(projectPath.c_str(), url.Var()) ? std::string() : LStrHandleToStdString(url.Get());
    }

private:
    const VariableProviderProc m_provider;
};

// Variables of one type, each with its place in the caller's list.
struct Group {
    // The two lists run in step: variables[k] stood at places[k] in the caller's list. The
    // pointers own nothing, so the list from Find must outlive the groups.
    VarTypeBase::Ptr type;
    std::vector<const Variable*> variables;
    std::vector<uint32_t> places;
};
// Groups stand in the order in which their types first appear. Variables of types A, B, A give A
// with places 0 and 2, then B with place 1. An empty list gives no groups.
std::vector<Group> GroupByType(const std::vector<VariableManager::VariablePtr>& variables) {
    std::vector<Group> groups;
    for (uint32_t i = 0; i < variables.size(); i++) {
        const VarTypeBase::Ptr& type = variables[i]->GetVarType();
        auto group = std::find_if(groups.begin(), groups.end(), [&](const Group& one) { return one.type == type; });
        // Inserting may move the groups to new memory, so the iterator is taken anew from insert.
        if (group == groups.end()) group = groups.insert(groups.end(), {type, {}, {}});
        group->variables.push_back(variables[i].get());
        group->places.push_back(i);
    }
    return groups;
}
// Looks up the whole list before its callers touch the first group, so an exception here leaves
// nothing half deployed.
std::vector<VariableManager::VariablePtr> Find(const VariableManager& manager, const uint32_t* variables,
                                               uint32_t count) {
    std::vector<VariableManager::VariablePtr> found;
    for (uint32_t i = 0; i < count; i++) found.push_back(manager.GetVariable(variables[i]));
    return found;
}

}  // namespace

MgErr zd_variable_VarHandleAddRef(uint32_t variable) {
    return Try([&](VariableManager& manager) {
        manager.AddRef(variable);
        return kErrNone;
    });
}
MgErr zd_variable_VarHandleRelease(uint32_t variable, uint8_t* last) {
    return Try([&](VariableManager& manager) {
        const bool wasLast = manager.Release(variable);
        if (last) *last = wasLast;
        return kErrNone;
    });
}
// Releases until the last reference is gone, including those that others have added: with three
// references, Release answers false twice and then true.
MgErr zd_variable_Delete(uint32_t variable) {
    return Try([&](VariableManager& manager) {
        while (!manager.Release(variable)) {
        }
        return kErrNone;
    });
}

// Goes through ChangeVariable, since With gives only a const variable.
MgErr zd_variable_SetName(uint32_t variable, LStrHandle name) {
    return Try([&](VariableManager& manager) {
        manager.ChangeVariable(variable, [&](Variable& changed) { changed.SetName(LStrHandleToStdString(name)); });
        return kErrNone;
    });
}
MgErr zd_variable_GetVarTypeName(uint32_t variable, LStrHandle* name) {
    return With(variable, [&](VariableManager&, const CacheVariable& found) {
        return StdStringToLStrHandleSafe(found.GetVarType()->GetName(), name);
    });
}
MgErr zd_variable_GetAttribute(uint32_t variable, const char* key, LStrHandle* text) {
    return With(variable, [&](VariableManager&, const CacheVariable& found) {
        const std::string* const attribute = found.FindAttribute(key);
        // The exception becomes the code that Try answers; text isn't touched.
        if (!attribute) ZDThrow(zd::pemso::exception::NotFound());
        return StdStringToLStrHandleSafe(*attribute, text);
    });
}
MgErr zd_variable_ValidateAttributes(uint32_t variable) {
    return With(variable,
                [](VariableManager& manager, const CacheVariable& found) { return manager.ValidateAttributes(found); });
}
MgErr zd_variable_GetVariableQX(uint32_t variable, QxVariant** value) {
    return With(variable, [value](VariableManager&, const CacheVariable& found) {
        return value ? QxVariant::CopyInto(&found.GetValue(), value) : MgErr{kErrBadArg};
    });
}
// A null or empty type is no error: it gives 0 in valid, and kErrNone.
MgErr zd_variable_IsValidCombo(uint32_t variable, const TDImpPtr* type, uint8_t* valid) {
    return With(variable, [&](VariableManager&, const CacheVariable& found) {
        *valid = type && *type && found.GetVarType()->IsDataTypeSupported(*type);
        return kErrNone;
    });
}
MgErr zd_variable_SingleVariable(uint32_t variable, uint8_t* single) {
    return With(variable, [&](VariableManager&, const CacheVariable& found) {
        *single = found.GetVarType()->SingleVariable();
        return kErrNone;
    });
}
void zd_variable_OnVariableChange(uint32_t, uint64_t, uint64_t, uint64_t) {}
void zd_variable_OnFeaturePackChanging(uint32_t, uint64_t, uint64_t, uint64_t) {}
void zd_variable_OnFeaturePackChanged(uint32_t, uint64_t, uint64_t, uint64_t) {}

MgErr zd_variable_BuildAssemblyResource(uint32_t variable) {
    return With(variable,
                [](VariableManager&, const CacheVariable& found) { return found.GetVarType()->Install(found); });
}
MgErr zd_variable_GetFeaturePackVI(LStrHandle pack, Path* vi) {
    return Try([&](VariableManager& manager) {
        return manager.GetFeaturePack(LStrHandleToStdString(pack)).GetRunTimeUIPath().CopyToPath(vi);
    });
}

MgErr zd_variable_GetDeployType(uint32_t variable, uint32_t* type) {
    return With(variable, [&](VariableManager&, const CacheVariable& found) {
        *type = found.GetVarType()->GetDeployType();
        return kErrNone;
    });
}
// Deploys type by type and stops at the first code. Groups before it stay deployed, as nothing is
// rolled back here. The lambda names its return type so that err and kErrNone needn't have the
// same one.
MgErr zd_variable_DeployMultiple(const uint32_t* variables, uint32_t count, const char* parentURL,
                                 const char* providerKey) {
    return Try([&](VariableManager& manager) -> MgErr {
        const auto found = Find(manager, variables, count);
        for (const Group& group : GroupByType(found))
            if (const MgErr err = group.type->doDeploy(group.variables, parentURL, providerKey ? providerKey : ""))
                return err;
        return kErrNone;
    });
}
// Goes through all groups unless something throws; no code is taken from doUnDeploy.
MgErr zd_variable_UnDeployMultiple(const uint32_t* variables, uint32_t count, const char* parentURL,
                                   const char* const* formerNames) {
    return Try([&](VariableManager& manager) {
        const auto found = Find(manager, variables, count);
        for (const Group& group : GroupByType(found)) {
            std::vector<std::string> names;
            // formerNames follows the caller's order, so it is read by place, not by position in
            // the group. For types A, B, A and the names x, null, z, group A gets x and z, and B
            // gets an empty string. Without formerNames, each name is empty.
            for (const uint32_t place : group.places)
                names.emplace_back(formerNames && formerNames[place] ? formerNames[place] : "");
            group.type->doUnDeploy(group.variables, parentURL, names);
        }
        return kErrNone;
    });
}
// A null provider is handed on as a null pointer and not wrapped, because CallbackProvider calls
// its provider unchecked.
MgErr zd_variable_RegisterProviderCallback(const char* key, VariableProviderProc provider) {
    return Try([&](VariableManager& manager) {
        manager.RegisterProvider(key, provider ? std::make_shared<CallbackProvider>(provider) : nullptr);
        return kErrNone;
    });
}

// Answers a pointer into the variant's own data, so it is good only while the variant keeps that
// data. For an array, block is the start of its memory and elementBytes the size of an element;
// for other types they stay null and 0.
void* SharedVariableRTSharedGetDataPtr(ConstQxVariantRef variant, uint32_t* bytes, uint32_t* elementBytes,
                                       void** block) {
    if (!variant || !bytes || !elementBytes || !block) return nullptr;
    *bytes = *elementBytes = 0;
    *block = nullptr;
    const TDImpPtr& own = variant->Type();
    // A string is treated as an array of bytes, so it takes the array's path below and has an
    // elementBytes of 1.
    const TDImpPtr& type = own.IsStringOrSubString() ? GetUInt8ArrayTDR() : own;
    if (!type.IsArrayBase()) {
        *bytes = type.DataSize();
        return variant->Data();
    }
    const UHandle array = variant->Data() ? *static_cast<const UHandle*>(variant->Data()) : nullptr;
    // An array without a handle answers null, with the sizes already set to 0.
    if (!array) return nullptr;
    // The dimension sizes stand before the elements, so they are taken off the block's size. If
    // the elements begin 8 bytes into a block of 32, bytes is 24.
    uint8_t* const first = ArrayElts(type, array);
    *elementBytes = GetEltTDRFromContainer(type).DataSize();
    *block = *array;
    *bytes = static_cast<uint32_t>(DSGetHandleSize(array) - (first - *array));
    return first;
}

// The target gives the wanted type, and also the room for a conversion. The pointer answered leads
// into the source when no conversion was needed, otherwise into the target, so both must outlive
// its use.
MgErr SharedVariableRTSharedConvertAndGetDataPtr(QxVariant* target, ConstQxVariantRef source, void** data,
                                                 uint32_t* bytes) {
    if (!target || !source || !data || !bytes) return kErrBadArg;
    const TDImpPtr& type = target->Type();
    *data = nullptr;
    *bytes = type.DataSize();
    const uint32_t difference = source->Type().CmpTD(type);
    if (!IsConvertible(difference)) return kErrNotConvertible;
    void* value = source->Data();
    // Types that differ only in ways that don't matter for values share the source's data, and the
    // target's value stays as it was.
    if (!IsSameForValues(difference)) {
        if (const MgErr err = source->Type().CopyDataConvert(type, value, target->Data())) return err;
        value = target->Data();
    }
    *data = value;
    if (!type.IsArray()) return kErrNone;
    const UHandle array = *static_cast<const UHandle*>(value);
    // The block begins with an int32 for each dimension, and their product is the count: 2 by 3
    // elements of 8 bytes give 6, thus 48 bytes. A null handle counts as 0 elements, not 1.
    int64_t count = array ? 1 : 0;
    for (uint32_t i = 0; array && i < type.NumDims(); i++) count *= reinterpret_cast<const int32_t*>(*array)[i];
    *data = ArrayElts(type, array);
    *bytes = static_cast<uint32_t>(count * GetEltTDRFromContainer(type).DataSize());
    return kErrNone;
}
