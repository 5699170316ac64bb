/*
 * Collects the distinct classes that a type names and answers questions about them: whether a
 * value of the type can hold values of a given class, and whether a class in it can't be
 * instantiated. Types carry just ids, and an id leads to a class only by a lookup among the loaded
 * ones, so the answers depend on what is in memory.
 */
#include "UDClass/ClassTypes.h"

#include <algorithm>

#include "UDClass/OMUDClassMgr.h"
#include "qxrt/Errors.h"
#include "tdcore/Above.h"
#include "tdcore/TDUDClassInst.h"

std::vector<TDOMIdImpPtr> ListClassIds(const TDImpPtr& type) {
    std::vector<TDOMIdImpPtr> ids;
    const auto visit = [&](const TDImpPtr& node) {
        const TDOMIdImpPtr id = node.IsUDClassInst() ? GetOMIdPtr(node) : TDOMIdImpPtr();
        if (id && std::none_of(ids.begin(), ids.end(), [&](const TDOMIdImpPtr& known) { return known.IsSame(id); }))
            ids.push_back(id);
        return int32_t{0};
    };
    // The second function keeps the walk from going into refnums and functions, so classes named
    // only inside those aren't listed.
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

// A value has the data of all classes above its own.
bool HoldsValuesOf(const TDImpPtr& type, const LinkIdentity& udClass) {
    std::vector<TDOMIdImpPtr> ids = ListClassIds(type);
    // The list grows during the loop, hence the index. Since known ids aren't added again, the
    // loop ends even when two classes hold values of each other.
    for (size_t i = 0; i < ids.size(); i++) {
        const TDUDClassInstOMIdRef id(ids[i]);
        // Compares names before the lookup, so a class can match while it isn't in memory.
        if (id->ClassName() == udClass.GetQualifiedName() && id->GetContext() == udClass.GetContext()) return true;
        const OMUDClassRef found = FindClassOfId(id);
        for (const OMUDClass* at = found.Get(); at; at = at->GetParentClass())
            if (at->Identity().Matches(udClass)) return true;
        if (!found) continue;
        for (const TDOMIdImpPtr& next : ListClassIds(found->DataTD()))
            if (std::none_of(ids.begin(), ids.end(), [&](const TDOMIdImpPtr& known) { return known.IsSame(next); }))
                ids.push_back(next);
    }
    return false;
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
