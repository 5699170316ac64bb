/*
 * Follows link references through interfaces, the link objects that stand for a method called by
 * class. One direction leads from a method's VI to the callers that may reach it, the other from
 * an interface to the items of that name in the classes below. In both, a reference that doesn't
 * call overrides is left out where only an override could run.
 */
#include "UDClass/InterfaceWalks.h"

#include "UDClass/UDClassAPILinkObj.h"
#include "UDClass/UDClassLibrary.h"
#include "UDClass/VIToClassRefs.h"
#include "linker/Above.h"
#include "linker/AppMarks.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "vi/VI.h"

static bool CallsOverrides(const LinkRef& user) {
    // Only references of this type carry the setting, so the type must be checked before the cast.
    // Others count as calling overrides.
    return user.GetType() != FourCC("VIPI") || static_cast<const VIToUDClassAPILinkRef&>(user).CallsOverrides();
}

std::vector<LinkObj*> ListCallersByClass(const LinkObj& object) {
    std::vector<LinkObj*> callers;
    for (const LinkRef* const ref : object.GetReferringLinkRefs()) {
        if (ref->GetType() != kClassCallToVI) continue;
        const auto& interface = static_cast<const UDClassAPILinkObj&>(ref->GetRefer());
        // When the interface's own member is another VI, this one overrides it and is reached only
        // by callers that let the value's class decide.
        const bool isOverride = interface.GetMemberVI() != object.GetVI();
        for (const LinkRef* const user : interface.GetReferringLinkRefs())
            if (!isOverride || CallsOverrides(*user)) callers.push_back(&user->GetRefer());
    }
    return callers;
}

uint32_t MarkClassInterfacesOfVI(const VirtualInstrument& vi, uint64_t flags) {
    return vi.linkObj && GetOwningClass(vi) ? MarkAppRefers(ListCallersByClass(*vi.linkObj), flags) : 0;
}

MgErr RecurseMarkAPILinkObjs(const UDClassAPILinkObj& interface, InterfaceSet* all) {
    const LoadStateScope load(interface.GetIdentity());
    for (const UDClassLibrary* const below : interface.ListClassesBelow()) {
        const LinkIdentity identity =
            interface.UDClassIdentToAPIIdent(below->GetIdentity(), interface.GetKind(), interface.GetItemName());
        MgErr err = kErrNone;
        UDClassAPILinkObj* const its = LoadUDClassAPILinkObj(&err, identity, load.Get());
        // The set keeps what was inserted before the error.
        if (err && err != kErrNotFound) return err;
        if (its) all->insert(its);  // a class may lack a method that an interface demands
    }
    return kErrNone;
}
MgErr RecurseMarkAPILinkObjsOfLinkObj(const LinkObj& item, InterfaceSet* all) {
    LinkRefWalk used;
    // The references are gathered first, because the loop below may make link objects while it
    // runs.
    for (VILinkRefsIterator refs(&item); refs.More(); refs.Next()) used.refs.push_back(refs.Current());
    for (const LinkRef* const ref : used.refs) {
        const LinkObj* const refee = ref->GetRefee();
        if (!refee || refee->GetType() != kInterfaceLink || !CallsOverrides(*ref)) continue;
        if (const MgErr err = RecurseMarkAPILinkObjs(static_cast<const UDClassAPILinkObj&>(*refee), all)) return err;
    }
    return kErrNone;
}
