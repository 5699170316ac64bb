// Finds the objects of a panel by their names, for programs.
#include "context/ContextConfig.h"
#include "controls/Array.h"
#include "controls/TabControl.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/ObjectRefArrays.h"
#include "panel/PanelLoading.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "server/Application.h"
#include "server/ReferencesPriv.h"
#include "typedesc/ObjectClasses.h"
#include "vi/VI.h"

namespace {

// The objects within an object, the frontmost first.
std::vector<BasicObject*> ContentOf(BasicObject* object) {
    std::vector<BasicObject*> found;
    // A type definition is looked through, so that callers get the content of the control inside
    // it.
    object = WithoutTypeDef(object);
    if (!object) return found;
    if (object == HeapExtension(object->heap)->root)
        CollectPanelObjects(object->heap, ListedObjects::kAll, &found);
    else if (ObjIsKindOf(object, kClusterClass))
        CollectObjects(static_cast<const StdCluster*>(object)->ddoList, ListedObjects::kAll, &found);
    else if (ObjIsKindOf(object, kTabControlClass))
        for (int32_t i = 0; const Page* const page = static_cast<const TabControl*>(object)->PageAt(i); i++)
            CollectObjects(page->zPlaneList, ListedObjects::kAll, &found);
    else if (ObjIsKindOf(object, kPageClass))
        CollectObjects(static_cast<const Page*>(object)->zPlaneList, ListedObjects::kAll, &found);
    else if (IsPane(object))
        CollectObjects(static_cast<const Pane*>(object)->zPlaneList, ListedObjects::kAll, &found);
    else if (ObjIsKindOf(object, kArrayClass) && static_cast<const IndexArray*>(object)->Element())
        found.push_back(static_cast<const IndexArray*>(object)->Element());
    // Empty for kinds that hold nothing to search, and for an array without an element.
    return found;
}
// Looks at all objects of this level before it enters tab controls, so a direct match wins over
// one of the same name on a page. The call for a tab control's content does the same again, which
// reaches nested tab controls. Clusters aren't entered: their content needs a name of its own in
// the request.
BasicObject* FindNamed(const std::vector<BasicObject*>& among, const std::string& name) {
    // Without this, an empty name would match the first object that has no name.
    if (name.empty()) return nullptr;
    for (BasicObject* const object : among)
        if (object->IsKindOf(kDDOClass) && DDOName(object) == name) return object;
    // Objects on the pages of a tab control count as the panel's.
    for (BasicObject* const object : among)
        if (ObjIsKindOf(WithoutTypeDef(object), kTabControlClass))
            if (BasicObject* const found = FindNamed(ContentOf(object), name)) return found;
    return nullptr;
}

// Finds the object in which the search begins. 1026 and 1055: it has gone.
MgErr FindStart(const FindObjRequest& request, BasicObject** start) {
    // Without a VI the search begins in the object of the given reference, so a caller has to set
    // one of the two.
    if (!request.vi) {
        *start = request.object->GetObject();
        return *start ? MgErr{kErrNone} : MgErr{kErrNoObject};
    }
    VirtualInstrument* const vi = request.vi->TargetVI();
    if (!vi) return kErrNoVIRef;
    // The root can only be asked for once the panel is loaded.
    if (MgErr err = LoadPanelHeap(*vi)) return err;
    *start = HeapExtension(vi->GetFPHeap())->root;
    return *start ? MgErr{kErrNone} : kErrNoPart;
}
// Goes by position or by names. *found must be null on entry: with an empty list of names the loop
// never sets it, and the last line then reports that there is no such part.
MgErr Find(FindObjRequest& request, BasicObject* start, BasicObject** found) {
    std::vector<BasicObject*> among = ContentOf(start);
    if (request.kind == FindObjRequest::kByOrder) {
        // Positions count from 0 at the front; with 3 objects, 3 is already out of range.
        if (request.order >= among.size()) return kErrNoPart;
        *found = among[request.order];
        return kErrNone;
    }
    // Each name is looked up in the content of the object found before it: "A", then "B" finds B
    // within A.
    for (const std::string& name : request.names) {
        *found = FindNamed(among, name);
        if (!*found) {
            request.errorText = "\"" + name + "\"";
            // The level is the index of the name, from 0, so a failure at the second name says
            // level 1.
            if (request.kind == FindObjRequest::kByNames)
                request.errorText += " (level " + std::to_string(&name - request.names.data()) + ")";
            return kErrNoPart;
        }
        if (&name != &request.names.back()) among = ContentOf(*found);
    }
    return *found ? MgErr{kErrNone} : kErrNoPart;
}

}  // namespace

// Finds the object, checks that its class fits the type that the program wants, and gives out a
// reference to it. The type and kind are checked first, before FindStart may load a panel.
MgErr ThisApp::GetObjRef(FindObjRequest& request) {
    if (!(request.options & kLocalRequest) && !GetContextConfig(context)->controlPropertiesEnabled)
        return kErrForbidden;
    if (!request.type) return kErrCannotCast;
    if (request.kind > FindObjRequest::kByResource) return kErrBadArg;
    if (request.kind == FindObjRequest::kByResource) return kErrNoPart;  // the engine's own file has no such objects
    BasicObject *start = nullptr, *found = nullptr;
    if (MgErr err = FindStart(request, &start)) return err;
    if (MgErr err = Find(request, start, &found)) return err;
    const int32_t wanted = request.type.OMIdKind(), classId = GetQXObjClass(found, 0, true);
    if (!classId) return kErrNoSuchObject;
    if (!QXObjClassIsA(classId, wanted)) return kErrCannotCast;
    // The new reference takes over the inherited flags of the one through which the search was
    // made, so a search doesn't widen rights.
    uint32_t flags = (request.vi ? request.vi->GetFlags() : request.object->GetRefFlags()) & QXObjRef::kInherited;
    // Gets the flags by pointer and may change them, so it has to come before the reference is
    // made.
    if (found->IsKindOf(kDDOClass))
        if (const MgErr err = ObjRefs::TakeStrictType(request.type, found, &flags)) return err;
    constexpr uint32_t kAccessOptions = 0x200001;
    const uint32_t access = request.vi ? request.vi->Options() & kAccessOptions : 0;
    VirtualInstrument* const vi = HeapGetVI(found->heap);
    // The 0 and -1 mean the object itself, not a part of it. An object without a UID can't be
    // named by a reference and ends in the same error as a failure to make one.
    const Held<QXObjRef> made =
        vi && found->uid ? ObjRefs::FindOrMake(vi, {found->uid, 0, -1, flags, access}, wanted) : Held<QXObjRef>();
    request.refnum = made ? made->refnum : 0;  // the program that asks for it releases it
    return made ? kErrNone : MgErr{kErrNoMemory};
}
