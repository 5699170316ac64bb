// The table of types that refer to themselves. Such types keep each other alive through the table, and counting
// references would never free them: so a collection drops the types that no interned type reaches.
#include <algorithm>
#include <map>
#include <unordered_set>

#include "mgcore/ThMutex.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDDictionary.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDUtility.h"
#include "tdcore/TypeManager.h"

namespace {

struct RecursiveTypesTable {
    RecursiveTypesTable() { ThMutexCreate(&mutex, "RecursiveTypesTableMutex"); }
    ~RecursiveTypesTable() { ThMutexDestroy(mutex); }

    TDImpPtr Find(const TDTypedefImp& typedefAttr) const {  // call it with the mutex
        for (auto [at, end] = types.equal_range(typedefAttr.Hash()); at != end; ++at)
            if (at->second.GetTypedef()->IsEqual(typedefAttr)) return at->second;
        return {};
    }

    ThMutex mutex = nullptr;
    std::multimap<uint32_t, TDImpPtr> types;  // keyed by the hash of their type definitions
};

RecursiveTypesTable* gTable;  // null unless the type manager runs

}  // namespace

MgErr InitRecursiveTypes() {
    gTable = new (std::nothrow) RecursiveTypesTable;
    return gTable ? kErrNone : kErrNoMemory;
}
void UninitRecursiveTypes() {
    delete gTable;
    gTable = nullptr;
}

bool PurgeRecursiveTypes() {
    if (!gTable) return false;
    std::vector<TDImpPtr> dropped;  // released outside of the lock
    ThMutexScope lock(gTable->mutex);
    if (gTable->types.empty()) return false;
    std::unordered_set<const TDImp*> reached;
    // Visits each node once.
    const auto mark = [&](const TDImpPtr& node) { return reached.insert(node.Get()).second ? 0 : -1; };
    for (const TDImpPtr& type : GetTDDictionary().All())
        // Held by others than the dictionary, the table and this list.
        if (type.IsContainer() && (!type.HasTypedef() || type->RefCount() > 3))
            type.Traverse(mark, [](const TDImpPtr&) { return true; });
    for (auto at = gTable->types.begin(); at != gTable->types.end();) {
        if (reached.count(at->second.Get())) {
            ++at;
        } else {
            dropped.push_back(at->second);
            at = gTable->types.erase(at);
        }
    }
    return !dropped.empty();
}

MgErr RegisterRecursiveType(const TDImpPtr& type) {
    if (!type || !type.HasFunctionExtra()) return kErrBadArg;
    const TDImpPtr element = FunctionRecursiveElement(type.IsFunction() ? type : RefnumEltTD(type));
    if (!element || !element.HasTypedef()) return kErrBadArg;
    if (!gTable) return kErrGeneric;
    ThMutexScope lock(gTable->mutex);
    const TDImpPtr held = gTable->Find(*element.GetTypedef());
    if (held && held->IsEqual(*element)) return kErrNone;
    try {
        gTable->types.emplace(element.GetTypedef()->Hash(), element);
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    return kErrNone;
}

TDImpPtr LookupRecursiveType(const TDTypedefImpPtr& typedefAttr) {
    if (!typedefAttr || !gTable) return {};
    ThMutexScope lock(gTable->mutex);
    return gTable->Find(*typedefAttr);
}

bool IsRecursiveTypeReference(const TDImpPtr& type) {
    if (!gTDSwitches.recursiveTypesEnabled) return false;
    if (type.HasFunctionExtra()) return true;
    const TDImpPtr& element = type.QXObjRefnumOMIdQuery() ? RefnumEltTD(type) : GetNullTDR();
    return element.HasTypedef() && element.IsFunction();
}

TDImpPtr ResolveRecursiveType(const TDImpPtr& type) {
    if (!gTDSwitches.recursiveTypesEnabled) return type;
    if (type.HasFunctionExtra()) return FunctionRecursiveElement(type.IsFunction() ? type : RefnumEltTD(type));
    return IsRecursiveTypeReference(type) ? LookupRecursiveType(RefnumEltTD(type).GetTypedef()) : type;
}
