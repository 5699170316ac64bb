/*
 * Manages the object that carries the data of a whole heap, and answers through it which VI,
 * window and outer panel belong to the heap. The lookups go through HeapExtension and give null or
 * a default where a link is missing. Panels shown within panels form a chain of ParentRecs, which
 * HeapSetParentHeapAndObjID keeps free of cycles so that HeapGetTop comes to an end. Loading goes
 * from BeginLoadData through LoadObjectData to EndLoadData, which adapts values by the file's
 * version. What exists only in memory is in volatileFields, made by Create or CompleteCopy and
 * freed by Dispose.
 */
#include "heapobjs/OHExtension.h"

#include <new>

#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/Attachment.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/TrackedObject.h"
#include "saveload/LoadFormat.h"
#include "tdcore/QXData.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

static HeapClassRegistration<OHExtension> gClass(kExtensionClass, "ObjHeapHdrExtension", -1, "GNRC");

// The fields that a file holds. Those marked SavedByClass have no member here and are handled by
// name in LoadObjectData. The VI, the selection, the focus and the volatile fields are left out,
// so loading has to do without them.
static const SaveField kFields[] = {
    Saved<&OHExtension::root>("root", kSaveObject),
    Saved<&OHExtension::winFlags>("winFlags", kSaveInt16),
    Saved<&OHExtension::pBounds>("pBounds", kSaveRect),
    Saved<&OHExtension::dBounds>("dBounds", kSaveRect),
    Saved<&OHExtension::origin>("origin", kSavePoint),
    Saved<&OHExtension::instrStyle>("instrStyle", kSaveInt16),
    Saved<&OHExtension::blinkList>("blinkList", kSaveList),
    Saved<&OHExtension::ctlDataObj>("ctlDataObj", kSaveOwnObject),
    Saved<&OHExtension::minPanelSize>("minPanelSize", kSavePoint),
    Saved<&OHExtension::screenRes>("screenRes", kSavePoint),
    Saved<&OHExtension::pctTransparent>("pctTransparent", kSaveInt8),
    Saved<&OHExtension::pUseStoredPos>("pUseStoredPos", kSaveInt8),
    Saved<&OHExtension::pUseStoredSize>("pUseStoredSize", kSaveInt8),
    Saved<&OHExtension::scrollOrigin>("scrollOrigin", kSaveInt8),
    Saved<&OHExtension::pRuntimeTop>("pRuntimeTop", kSaveInt16),
    Saved<&OHExtension::pRuntimeLeft>("pRuntimeLeft", kSaveInt16),
    Saved<&OHExtension::pRuntimeWidth>("pRuntimeWidth", kSaveInt16),
    Saved<&OHExtension::pRuntimeHeight>("pRuntimeHeight", kSaveInt16),
    Saved<&OHExtension::pRuntimeType>("pRuntimeType", kSaveInt16),
    Saved<&OHExtension::pRuntimeMonitor>("pRuntimeMonitor", kSaveInt16),
    SavedByClass("heapFlags"),
    SavedByClass("disabledList"),
    Saved<&OHExtension::growObj>("growObj", kSaveReference),
};
const HeapObjSaveTable& OHExtension::SaveTable() const {
    // Built at the first call rather than at program start, and shared by later calls.
    static const HeapObjSaveTable table(kFields, &Table());
    return table;
}

OHExtension* HeapExtension(const ObjectHeap* heap) {
    return ObjIsKindOf(heap->extension, kExtensionClass) ? static_cast<OHExtension*>(heap->extension) : nullptr;
}
VirtualInstrument* HeapGetVI(const ObjectHeap* heap) {
    const OHExtension* extension = HeapExtension(heap);
    return extension ? extension->vi : nullptr;
}
uint32_t HeapVIVersion(const ObjectHeap* heap) {
    const VirtualInstrument* vi = HeapGetVI(heap);
    return vi ? vi->Settings().savedVersion : kRunningVersion;
}
// Null for heaps other than panels, since they get no volatile fields. The answer points into
// those fields: callers can change the record through it, and it is void after Dispose.
ParentRec* HeapGetParentRec(const ObjectHeap* heap) {
    const OHExtension* extension = HeapExtension(heap);
    return extension && extension->volatileFields ? &extension->volatileFields->parent : nullptr;
}
BasicObject* HeapGetHost(const ObjectHeap* heap) {
    const ParentRec* parent = HeapGetParentRec(heap);
    // The record holds a UID and a heap that may be gone by now, so the heap is checked before the
    // object is looked up in it.
    const bool isShown = parent && parent->mParentObj && IsValidObjHeap(parent->mParentHeap);
    return isShown ? HeapUIDToObj(parent->mParentHeap, parent->mParentObj) : nullptr;
}

MgErr HeapSetParentHeapAndObjID(ObjectHeap* heap, ObjectHeap* parent, uint32_t object) {
    ParentRec* const record = HeapGetParentRec(heap);
    if (!record) return kErrBadArg;
    // Walks outwards from the new parent. If A is shown in B and B in C, then making A the parent
    // of C visits A, B and C, finds the heap itself and is refused; HeapGetTop would otherwise
    // circle forever. A null parent skips the walk and clears the record.
    for (const ObjectHeap* above = parent; above && IsValidObjHeap(above);) {
        if (above == heap) {
            DbgMsg(kDWarnInternal) << "a panel can't be shown within itself";
            return kErrBadArg;
        }
        const ParentRec* const next = HeapGetParentRec(above);
        above = next && next->mParentObj ? next->mParentHeap : nullptr;
    }
    *record = {parent, parent ? object : 0};
    return kErrNone;
}

ObjectHeap* HeapGetTop(ObjectHeap* heap) {
    for (;;) {
        ParentRec* parent = HeapGetParentRec(heap);
        if (!parent || !parent->mParentHeap || !parent->mParentObj) return heap;
        // A record whose parent heap is gone is cleared here, so this lookup can change the heap,
        // and the panel counts as outermost from then on.
        if (!IsValidObjHeap(parent->mParentHeap)) {
            *parent = {};
            return heap;
        }
        heap = parent->mParentHeap;
    }
}
WindHandle HeapGetWindow(ObjectHeap* heap) {
    // A panel within another has its window through the outermost one, so the chain is climbed
    // first.
    const OHExtension* extension = HeapExtension(HeapGetTop(heap));
    return extension && extension->volatileFields ? extension->volatileFields->window.mWind : nullptr;
}

bool IsExcludedFromCopies(const BasicObject* object) {
    const OHExtension* extension = HeapExtension(object->heap);
    const ObjList* excluded = extension ? extension->excluded : nullptr;
    // The list is itself an object of the heap, and is left out along with its elements.
    return excluded && (object == excluded || ObjListSearch(excluded, object) >= 0);
}

VolatileHeapFields::~VolatileHeapFields() {
    delete focusPath;
}
static MgErr NewVolatileHeapFields(uint32_t heapKind, VolatileHeapFields** out) {
    *out = nullptr;
    // For other heaps a null result is a success, so callers must test the error and not the
    // pointer.
    if (heapKind != kPanelHeap) return kErrNone;
    *out = new (std::nothrow) VolatileHeapFields{};
    if (*out) return kErrNone;
    DbgMsg(kDWarn) << "Failed to allocate volatile heap fields.";
    return kErrNoMemory;
}

BasicObject* OHExtension::Create() {
    // After a failure the object is still returned, without volatile fields. That is why the
    // lookups above test the pointer even for panels.
    if (!volatileFields && NewVolatileHeapFields(heap->kind, &volatileFields)) Dispose(0);
    return this;
}
MgErr OHExtension::Dispose(int32_t) {
    if (GetTrackedObj() && GetTrackedObj()->heap == heap) SetTrackedObj(nullptr);
    // The window goes first, because its handle is stored in the fields that are deleted next. The
    // exchange leaves null behind, so a second call finds nothing to free.
    if (volatileFields && volatileFields->window.mWind) WDestroy(volatileFields->window.mWind);
    delete std::exchange(volatileFields, nullptr);
    return kErrNone;
}

// Resets the copy's VI, window and focus.
MgErr OHExtension::CompleteCopy(BasicObject*, int32_t mode) {
    // Overwritten and not deleted: a pointer taken over from the source still belongs to the
    // source. The copy gets fields of its own at the end, if it is a panel.
    volatileFields = nullptr;
    vi = nullptr;
    keyFocus = editObject = nullptr;
    stateFlags = 0;
    if (mode == 1) ctlDataObj = nullptr;
    return NewVolatileHeapFields(heap->kind, &volatileFields);
}

// Exchanges the references within the heap for their scratch counterparts. The VI and the volatile
// fields are no objects of the heap, and CompleteCopy deals with them.
void OHExtension::RedirectToScratch() {
    for (BasicObject** object : {&root, &editObject, &keyFocus, &growObj, &ctlDataObj}) *object = oGetScratch(*object);
    for (ObjList** list : {&selection, &blinkList}) *list = static_cast<ObjList*>(oGetScratch(*list));
    // Dropped instead of exchanged, so IsExcludedFromCopies answers false for the heap from here
    // on.
    excluded = nullptr;
    BasicObject::RedirectToScratch();
}

uint32_t OHExtension::Traverse(ObjTraversal& walk) {
    // The replies are gathered with OR, so a kReplyEndsWalk from this call or from the root also
    // skips what follows, including the call afterwards.
    uint32_t reply = walk.options & ObjTraversal::kBefore ? walk.function(this, walk, ObjTraversal::kBefore) : 0;
    for (BasicObject* object : {root, static_cast<BasicObject*>(selection)}) {
        if (object && !(reply & kReplyEndsWalk)) reply |= oTraverse(object, walk);
    }
    // With kCallerDoesAfter set, the comparison fails and the closing call is left to the caller.
    if ((walk.options & (ObjTraversal::kAfter | ObjTraversal::kCallerDoesAfter)) == ObjTraversal::kAfter &&
        !(reply & kReplyEndsWalk))
        reply |= walk.function(this, walk, ObjTraversal::kAfter);
    return reply;
}

SaveLoadErr OHExtension::BeginLoadData(HeapLoad&) {
    // The selection isn't in the file, so an empty list is made for it unless there is one.
    if (!selection) selection = NewObjList(heap, 0);
    return selection ? kSLDone : kSLNoMemory;
}

SaveLoadErr OHExtension::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    constexpr uint32_t kSavedHeapFlags = 0x1000000;  // the other flags describe the heap's state in memory
    switch (tag.id) {
        case SaveTag("heapFlags"): {
            int32_t flags;
            if (SaveLoadErr err = load.reader.ReadInt32(&flags)) return err;
            // Takes one bit from the file and keeps the rest: 0x00000003 in memory and 0x01000005
            // in the file give 0x01000003.
            heap->flags = (heap->flags & ~kSavedHeapFlags) | (uint32_t(flags) & kSavedHeapFlags);
            return kSLDone;
        }
        case SaveTag("disabledList"):
            // Accepted so that files with this field load, but nothing is taken from it.
            return kSLDone;
        default:
            return BasicObject::LoadObjectData(load, tag, field);
    }
}

// Sets the fields that older versions didn't save, or saved with other values.
MgErr OHExtension::EndLoadData(HeapLoad& load) {
    constexpr uint32_t kHasWindowPlace = 0x08002174, kHasScrollOrigin = 0x19002000;
    if (root && (root->owner || root->IsKindOf(kExtensionClass))) root = nullptr;  // a damaged file can name any object
    // The rest concerns the window of a panel with a VI; the check of the root above applies to
    // every heap.
    if (!vi || heap->kind != kPanelHeap) return kErrNone;
    PanelMayBlink(heap);
    if (load.version < kHasWindowPlace) {
        pRuntimeTop = pRuntimeLeft = pRuntimeWidth = pRuntimeHeight = pRuntimeMonitor = 0;
        // Derived from the VI's window flags, where 0x20 wins over 0x40 if both are set.
        pRuntimeType = vi->windowFlags & 0x20 ? 1 : vi->windowFlags & 0x40 ? 2 : 0;
        pUseStoredPos = pUseStoredSize = 0;
    } else if (load.version <= kHasWindowPlace + 16 && (pRuntimeType == 1 || pRuntimeType == 3)) {
        // Versions up to 0x08002184 had 1 and 3 the other way round: 4 - 1 = 3 and 4 - 3 = 1. The
        // condition keeps out other values, as 0 would become 4.
        pRuntimeType = int16_t(4 - pRuntimeType);
    }
    if (load.version < kHasScrollOrigin) scrollOrigin = 0;
    return kErrNone;
}

void HeapForgetObject(BasicObject* object) {
    if (GetTrackedObj() == object) SetTrackedObj(nullptr);
    AttachmentsForgetHost(object);
    ReleaseRefsOfObject(object);
    OHExtension* const extension = HeapExtension(object->heap);
    // When the extension itself is going away, there is no need to clear its fields.
    if (!extension || extension == object) return;
    KeyMapForgetObject(object);
    for (BasicObject** place : {&extension->root, &extension->editObject, &extension->growObj}) {
        if (*place == object) *place = nullptr;
    }
    // Removes the focus if it is inside the object, since a damaged panel may keep the object that has it.
    for (const BasicObject* at = extension->keyFocus; at; at = at->owner)
        if (at == object) extension->keyFocus = nullptr;
    for (ObjList** list : {&extension->selection, &extension->blinkList}) {
        // The object may be the list itself, in which case the pointer is dropped instead of
        // searching the list for itself.
        if (*list == object)
            *list = nullptr;
        else if (*list && (*list)->count)
            ObjListRemove(*list, object);
    }
}
