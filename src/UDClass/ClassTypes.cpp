#include "UDClass/ClassTypes.h"

#include <algorithm>

#include "UDClass/OMUDClassMgr.h"
#include "tdcore/TDUDClassInst.h"

std::vector<TDOMIdImpPtr> ListClassIds(const TDImpPtr& type) {
    std::vector<TDOMIdImpPtr> ids;
    const auto visit = [&](const TDImpPtr& node) {
        const TDOMIdImpPtr id = node.IsUDClassInst() ? GetOMIdPtr(node) : TDOMIdImpPtr();
        if (id && std::none_of(ids.begin(), ids.end(), [&](const TDOMIdImpPtr& known) { return known.IsSame(id); }))
            ids.push_back(id);
        return int32_t{0};
    };
    type.Traverse(visit, [](const TDImpPtr& node) { return !node.IsRefnum() && !node.IsFunction(); });
    return ids;
}

static OMUDClassRef FindClassOfId(const TDOMIdImpPtr& id) {
    OMUDClassRef found;
    const TDUDClassInstOMIdRef its(id);
    if (its && OMUDClassMgr::Get())
        OMUDClassMgr::Get()->FindUDClassByName(its->ClassName(), its->GetContext(), IUDClassMgr::kLoaded, &found);
    return found;
}
OMUDClassRef FindClassOfType(const TDImpPtr& type) {
    return FindClassOfId(GetOMIdPtr(type));
}

MgErr TDRContainsUnresolvedForDiagUDClass(const TDImpPtr& type) {
    for (const TDOMIdImpPtr& id : ListClassIds(type)) {
        UDClassPtr found;
        if (TDUDClassInstOMIdRef(id)->Find(IUDClassMgr::kLoaded, &found)) return kErrNotInstantiable;
        if (!OMUDClassMgr::Get()) continue;
        if (const MgErr err = static_cast<const OMUDClass&>(*found).CheckInstantiable()) return err;
    }
    return kErrNone;
}
