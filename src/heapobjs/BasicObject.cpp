/*
 * Gives heap objects their default behaviour for copying, hit tests, growing, clipping and
 * disposal, which classes override. The free functions that begin with "o" mostly wrap a virtual
 * method with work that must not depend on the class, so callers use them and not the method. The
 * kinds in an object's save table drive both CompleteCopy and DisposeFieldData, which decides what
 * a copy owns and what is freed. The last functions format objects for the log and find the class
 * by which programs know an object.
 */
#include "heapobjs/BasicObject.h"

#include <algorithm>
#include <cstring>

#include "data/ITypeDesc.h"
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/AttachmentStorage.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DDO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/Part.h"
#include "mgcore/MemoryManager.h"
#include "panes/PaneMap.h"
#include "tdcore/TDImpPtr.h"
#include "typedesc/ObjectClasses.h"
#include "undo/Transactions.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "vi/VIState.h"

static HeapClassRegistration<BasicObject> gClass(kBasicObjectClass, "", -1, "None");

// Adopts a child, then tells it and all objects below it, if they are part of the panel now.
uint32_t BasicObject::AdoptAndAttach(BasicObject* child, int32_t argument, int32_t mode) {
    BasicObject* adopted = nullptr;
    const uint32_t reply = Adopt(child, argument, mode, &adopted);
    // Only 1 means that the child was adopted; any other reply goes back unchanged, and nobody is
    // told.
    if (reply != 1) return reply;
    // Adopt may report another object than the child as the adopted one; if it reports none, the
    // child itself counts.
    if (!adopted) adopted = child;
    const BasicObject* top = adopted;
    while (top->owner) top = top->owner;
    // Objects whose topmost owner isn't the heap's root aren't part of the panel yet, so Attached
    // isn't called for them.
    const OHExtension* extension = HeapExtension(heap);
    if (!extension || top != extension->root) return 1;
    ObjTraversal walk = {ObjTraversal::kBefore, [](BasicObject* object, ObjTraversal&, ObjTraversal::Options) {
                             return object->Attached() ? uint32_t{kReplyFailed} : 0;
                         }};
    // An error from any Attached turns the reply into 0, although the adoption itself has taken
    // place by then.
    return oTraverse(adopted, walk) & kReplyFailed ? 0 : 1;
}

MgErr BasicObject::CopyToHeap(ObjectHeap* to, Point, uint32_t) {
    // The scratch record marks objects that have been copied, so one that is reached by two ways
    // is copied once.
    if (ObjGetScratch(this)) return kErrNone;
    BasicObject* copy = ObjGetScratchOrCopy(this, to);
    return copy ? copy->CompleteCopy(this, 0) : MgErr{kErrNoMemory};
}

void BasicObject::DisposeFieldData() {
    // Frees the same three kinds that CompleteCopy duplicates. A new kind that owns memory has to
    // be added to both, or copies would share it with their source.
    for (const auto& [tag, field] : SaveTable().All()) {
        if (field->kind == kSaveLStr || field->kind == kSavePStrList)
            DSDisposeHandleVar(static_cast<UHandle*>(field->place(this)));
        else if (field->kind == kSavePath)
            FDestroyPath(static_cast<Path*>(field->place(this)));
    }
}

MgErr BasicObject::CompleteCopy(BasicObject*, int32_t) {
    MgErr err = kErrNone;
    for (const auto& [tag, field] : SaveTable().All()) {
        if (field->kind == kSaveLStr || field->kind == kSavePStrList) {
            UHandle& own = *static_cast<UHandle*>(field->place(this));
            // The handle in a byte copy still belongs to the source. It is taken out first, so
            // that after a failure the copy holds null and its disposal can't free the source's
            // data. After an error the remaining handles are still cleared, but no longer
            // duplicated.
            const UHandle from = std::exchange(own, nullptr);
            if (from && !err) err = DSCopyHandle(&own, from);
        } else if (field->kind == kSavePath) {
            Path& own = *static_cast<Path*>(field->place(this));
            // Duplicates the path in place. This goes on after an earlier error too, since a path
            // left alone would stay shared with the source.
            if (own && FPathToPath(&own)) {
                own = nullptr;
                err = kErrNoMemory;
            }
        }
    }
    return err;
}

// Answers hit tests. Objects that are no parts have no place of their own, and can be hit in any case.
uint32_t BasicObject::Mouse(const ToolRecord& tool, DoitStep, ActionRecord& record) {
    if (tool.kind != kHitTestTool) return 0;
    Rect place = {};
    GetBounds(&place);
    if (!DPtInRect(PackPoint(tool.where), &place)) return 0;
    if (objFlags & kObjNotHit && (IsKindOf(kDDOClass) || IsKindOf(kCosmeticClass))) return 0;
    record.hit.object = this;
    // A count that is already in the record is kept; 0 becomes 1.
    if (!record.hit.count) record.hit.count = 1;
    return kHitAction;
}
uint32_t BasicObject::Doit(DoitStep, uint32_t, ActionRecord&) {
    return 0;
}
MgErr BasicObject::BuildRecipe(BasicObject*, ObjRecipe&) {
    // A class without a recipe of its own reports an error here, while a missing text recipe is no
    // error and adds nothing.
    return kErrBadArg;
}
MgErr BasicObject::BuildTextRecipe(BasicObject*, ObjRecipe&) {
    return kErrNone;
}
int32_t BasicObject::PrivateDataOffset(int32_t) {
    DbgMsg(kDWarn) << "PrivateDataOffset deprecated: " << FormatHeapObj(this);
    return 0;
}
uint32_t BasicObject::ShowHide(int32_t, int32_t, ActionRecord&, int32_t* status) {
    // Callers may pass null for status; otherwise it is always set, so they can read it without
    // setting it first.
    if (status) *status = 0;
    return 0;
}

uint32_t BasicObject::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    return PassGrowInfoToOwner(this, options, grow, passUp);
}
uint32_t BasicObject::PrepareGrow(uint32_t options, GrowRecord& grow) {
    // The handles are dealt with before the owner is asked, and here the request is always passed
    // up.
    GrabHandlesPreventGrowing(grow);
    return PassGrowInfoToOwner(this, options, grow, true);
}

void BasicObject::CalcCoordSystemClipRect(BasicObject*, Rect* clip) {
    // Climbs from owner to owner. An object without one goes on at the heap's root, and the root
    // at the heap's host, which lies in another heap and therefore gets no child.
    BasicObject* next = owner;
    if (!next) {
        const OHExtension* extension = HeapExtension(heap);
        // The root itself is left out, or it would call itself without end.
        next = extension && extension->root != this ? extension->root : nullptr;
        if (next && next->owner) next = nullptr;  // a damaged panel's root may lie in an object that it should contain
    }
    if (next) return next->CalcCoordSystemClipRect(this, clip);
    if (BasicObject* const host = HeapGetHost(heap)) host->CalcCoordSystemClipRect(nullptr, clip);
}
static void ReportNoPane(const BasicObject* object) {
    DbgMsg(kDWarn) << "Currently this should only be called on splitters and panes: " << FormatHeapObj(object);
}
BasicObject* BasicObject::PaneAtPoint(Point) {
    ReportNoPane(this);
    return nullptr;
}
void BasicObject::VisitPanes(PaneHierarchyWalker&) {
    ReportNoPane(this);
}
void BasicObject::SetReferencedVI(VirtualInstrument* vi) {
    DbgMsg(kDWarn) << "object has no vi field " << FormatHeapObj(this) << ", SetReferencedVI to " << DbgFmtPtr(vi);
}
TDImpPtr BasicObject::DataType() {
    return nullptr;
}

void BasicObject::PaintBackground(const Rect& r, uint32_t color, bool grey) {
    PaintBackgroundFromOwner(this, r, color, grey);
}

void BasicObject::RedirectToScratch() {
    owner = oGetScratch(owner);
}

// Invalidate only marks an area for drawing. Code that draws at once does so within an ObjCoordSystemScope.
void oUpdate(BasicObject* object, int32_t mode) {
    // An update of a control's part only changes its look, not its place.
    if (!object->IsKindOf(kCosmeticClass) || !static_cast<Part*>(object)->partID) PlacesHaveChanged();
    // From here on it is only about drawing. The places are reported as changed before these
    // tests, so that a move in a hidden window or on a hidden tab page counts as well.
    if (!IsValidObjHeap(object->heap)) return;
    const WindHandle window = HeapGetWindow(object->heap);
    if (!window || !WIsVisible(window) || !ObjOnShownTabPages(object)) return;
    // Has to live until Invalidate returns, which relies on the object's coordinates.
    const ObjCoordSystemScope coordinates(object, kNoPort);
    object->Invalidate(mode);
}
uint32_t oMessage(BasicObject* object, int32_t code, ObjMessage& message) {
    return object->Message(code, message);
}

// Walks through an object. It calls the function for itself after its parts, even if kCallerDoesAfter is set for its
// owner.
uint32_t oTraverse(BasicObject* object, ObjTraversal& walk) {
    // Holds just this one bit. It is cleared for the walk through this object and put back
    // afterwards, so the owner's walk goes on with its own setting; if it wasn't set, nothing
    // changes.
    const uint32_t callerDoesAfter = walk.options & ObjTraversal::kCallerDoesAfter;
    walk.options &= ~callerDoesAfter;
    const uint32_t reply = object->Traverse(walk);
    walk.options |= callerDoesAfter;
    return reply;
}

// Finds the outermost control that is made of VIs around an object. To the user it is one control, whose menu items
// come before those of the objects inside.
static BasicObject* OutermostExternalControl(const BasicObject* object) {
    BasicObject* outermost = nullptr;
    // Goes from each heap to the object that hosts it. The loop doesn't stop at the first match,
    // so the last one found, the outermost, is returned.
    for (BasicObject* host = HeapGetHost(object->heap); host; host = HeapGetHost(host->heap)) {
        if (ObjClassId(host) == kDIderedaClass) outermost = host;
    }
    return outermost;
}
// Adds the items that all controls offer, then those of the object's class. Wrappers leave the former to the control
// inside; a panel as a whole has no value, and doesn't offer them.
static uint32_t PopUpOf(BasicObject* object, ActionRecord& record) {
    const bool isWrapper = object->IsKindOf(kTypeDefClass) || object->IsKindOf(kMeasurementClass);
    if (object->IsKindOf(kDDOClass) && !isWrapper && !object->IsKindOf(kFrontPanelClass)) {
        // The menu code can dispose of the object. The watcher notices this, and InternalPopUp is
        // then not called on it.
        const ObjWatcher self(object);
        const uint32_t reply = DataMenuPopUp(static_cast<DDO*>(object), record);
        if (reply || !self) return reply;
    }
    return object->InternalPopUp(record);
}
uint32_t oInternalPopUp(BasicObject* object, ActionRecord& record) {
    BasicObject* const control = OutermostExternalControl(object);
    if (!control) return PopUpOf(object, record);
    // Both values are changed below or by the calls, so they are saved here and restored before
    // the return.
    const int32_t phase = record.popUp.phase, itemID = record.popUp.itemID;
    if (phase < kItemChosen) {
        const ObjWatcher self(object);
        // The outer control adds its items first, and just while no section is set. It can vanish
        // the object as well, hence the watcher.
        if (!record.popUp.section) PopUpOf(control, record);  // only once, since wrappers call this again
        if (!self) return 0;
        record.popUp.phase = kBuildMenuForRunning;
    } else {
        // Tells the object inside that the choice comes from a menu it shares with the outer
        // control.
        record.popUp.phase = kItemChosenInside;
    }
    const VirtualInstrument* const vi = HeapGetVI(object->heap);
    // A VI can switch off the menus of its objects. The outer control's items are added before
    // this test and don't depend on it.
    const bool asks = !vi || !(vi->windowFlags & kNoShortcutMenus);
    const uint32_t reply = asks ? PopUpOf(object, record) : 0;
    record.popUp.phase = phase;
    record.popUp.itemID = itemID;
    return reply;
}

uint32_t oPrivateDataBackup(BasicObject* object, int32_t kind, int32_t argument) {
    constexpr uint32_t kUndoesProperties = 0x2;
    const OHExtension* const extension = HeapExtension(object->heap);
    // This only warns; the backup is made in any case.
    if (extension && extension->stateFlags & kUndoesProperties)
        DbgMsg(kDWarnInternal) << "private data are backed up while an undo is running: " << FormatHeapObj(object);
    return object->PrivateDataBackup(kind, argument);
}

TDImpPtr ObjGetTDR(const BasicObject* object) {
    VirtualInstrument* const vi = HeapGetVI(object->heap);
    const uint32_t index = object->TypeDescIndex();
    // Index 0 stands for no type, and without a VI there are no settings in which to look up an
    // index.
    if (!vi || !index) return nullptr;
    return GetTypeDescInterface()->GetTDRFromTypeIndex({&vi->Settings(), object->heap->kind}, index);
}

uint32_t oPrepareDispose(BasicObject* object) {
    // Attachments go before their host, while the host can still be looked up.
    if (const HObjListHandle attachments = GetAttachmentStorageMap().Find(object)) {
        // Counts down because Attachment::Dispose takes the attachment out of this very list. When
        // the last one goes, the list is freed, and by then the loop doesn't read it again.
        for (int32_t i = (*attachments)->cnt; i-- > 0;) {
            auto* attachment = static_cast<BasicObject*>((*attachments)->obj[i]);
            if (!attachment) continue;
            attachment->Dispose(0);
            DisposeObject(attachment);
        }
        // Does nothing if the last attachment has already removed the entry; it matters when null
        // entries were left in the list.
        GetAttachmentStorageMap().Erase(object);
    }
    return object->PrepareDispose();
}

BasicObject* oGetScratch(BasicObject* object) {
    return object ? ObjGetScratch(object) : nullptr;
}
BasicObject* ObjCounterpart(BasicObject* object, ObjectHeap* heap, bool byUID) {
    // Null and objects that are already in the heap come back as they are. Otherwise the
    // counterpart has the same UID, or is the scratch record.
    if (!object || object->heap == heap) return object;
    return byUID ? HeapUIDToObj(heap, object->uid) : ObjGetScratch(object);
}

void CopyPrivateBytes(const BasicObject* source, BasicObject* destination, int32_t count) {
    const size_t start =
        size_t(reinterpret_cast<const uint8_t*>(&source->objFlags) - reinterpret_cast<const uint8_t*>(source));
    // The copy begins at objFlags, so the fields before it, such as the heap and the owner, aren't
    // meant to be touched. The smaller object sets the limit: with sizes 200 and 160 and objFlags
    // at 24, there is room for 136 bytes.
    const size_t room = std::min(ObjSize(source), ObjSize(destination)) - start;
    // A count that doesn't fit copies nothing at all, not a shortened piece.
    if (count < 0 || size_t(count) > room) {
        DbgMsg(kDWarn) << "Trying to copy " << count << " bytes from " << FormatHeapObj(source) << " to "
                       << FormatHeapObj(destination) << ".";
        return;
    }
    // Handles and paths are copied as mere pointers, which still belong to the source;
    // CompleteCopy starts from this state.
    std::memcpy(static_cast<void*>(&destination->objFlags), &source->objFlags, size_t(count));
}

void DisposeHeapWithData(ObjectHeap* heap) {
    // The objects' outside memory has to be freed while the heap still exists, since the save
    // tables lead to it through the objects.
    BroadcastCall(heap, [](BasicObject* object) {
        object->DisposeAll();
        object->DisposeFieldData();
    });
    ForgetUndo(heap);  // also the records that disposing of the objects has made
    DisposeObjHeap(heap);
}

void FormatHeapObj::Write(DebugStream& stream) const {
    // Any pointer but null is followed here. SafeDbgFmtHeapObj checks it first and is the one to
    // use when the object may be gone.
    if (!m_object) {
        stream << "{NULL Ptr}";
        return;
    }
    stream << "{HeapClass=" << DbgFmtQuadChar(m_object->heap->kind) << ",UID=" << m_object->uid
           << ",DPId=" << ObjClassId(m_object) << ",o=" << DbgFmtPtr(m_object) << "}";
}
void SafeDbgFmtHeapObj::Write(DebugStream& stream) const {
    if (!m_object || IsHeapObject(m_object))
        stream << FormatHeapObj(m_object);
    else
        stream << "{o=<BadPtr>" << DbgFmtPtr(m_object) << "}";
}

static int32_t ClassOfWholeObject(const BasicObject* object) {
    // Only objects on panels have such a class; 0 means none.
    if (!object->heap || ObjHeapKind(object->heap) != kPanelHeap) return 0;
    if (ObjClassId(object) != kTypeDefClass) {
        // A class that the object names itself comes before the one derived from its heap class.
        const int32_t own = object->RefClass();
        return own ? own : QXObjClassOfHeapClass(ObjClassId(object));
    }
    constexpr int32_t kGeneric = 3;
    // A type definition is known by the control inside it. That call reports, so it gives at least
    // kGeneric and not 0.
    if (const BasicObject* const control = FindPart(const_cast<BasicObject*>(object), kTypeDefControlPart))
        return GetQXObjClass(control, 0, true);
    return object->owner && ObjClassId(object->owner) == kRefNumClass ? kGeneric : 0;
}
int32_t GetQXObjClass(const BasicObject* object, int32_t subType, bool report) {
    constexpr int32_t kGeneric = 3, kPlot = 37, kCursor = 38, kConnectorPane = 56;
    switch (subType) {
        case 1:
            return kPlot;
        case 2:
            return kCursor;
        case 4:
            return kConnectorPane;
        default:
            break;
    }
    // The sub types 1, 2 and 4 have been answered without looking at the object. Other positive
    // ones, such as 3, are errors, while 0 and negative ones mean the object as a whole.
    if (subType > 0) {
        DbgMsg(kDWarn) << "GetQXObjClass : Invalid QX object sub type!";
        return 0;
    }
    const int32_t found = object ? ClassOfWholeObject(object) : 0;
    // Without report a caller gets 0 for an unknown object and can decide for itself; with it, the
    // log gets a warning and the caller a usable class.
    if (found || !report) return found;
    DbgMsg(kDWarn) << "There is no class by which programs know " << SafeDbgFmtHeapObj(object);
    return kGeneric;
}
