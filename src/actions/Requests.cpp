// The transaction of a VI, from the outside in:
//
//     vi3InTransaction           other requests to the VI are refused,
//       BeginTransaction           or become a part of this one while vi7SuppressTransactions is set
//         vi7ObjOperation        set when undo records nothing
//           Doit
//       AbortTransaction         when the action fails
//
// An action can have any effect, even close the panel or unload the VI.
#include "actions/Requests.h"

#include <string>

#include "actions/Above.h"
#include "heapobjs/Above.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/Part.h"
#include "mgcore/BreadCrumbs.h"
#include "mgcore/StringOutput.h"
#include "panel/KeyFocus.h"
#include "undo/Transactions.h"
#include "undo/UndoActions.h"
#include "vi/VI.h"
#include "vi/VISet.h"

// A heap carries this until EndRequest clears it and repaints the panel's whole window once.
static constexpr uint32_t kRedrawAtEnd = 0x4000000;  // a flag of heaps

namespace {

// A VI, with the knowledge whether it still exists. A VI with a panel outlives its panel, so the panel is watched;
// others are looked up in the set of VIs.
class RequestedVI {
public:
    // The choice made here decides for good how existence is checked. Without a heap, a VI that is
    // not in the set at the start can't be looked up later, so operator bool counts it as existing
    // throughout.
    RequestedVI(VirtualInstrument* vi, ObjectHeap* heap)
        : m_vi(vi), m_hasHeap(heap), m_isInSet(!heap && IsValidVI(vi)) {
        InitHeapWatcher(&m_heap, heap, 0);
    }
    ~RequestedVI() { ReleaseHeapWatcher(&m_heap); }
    RequestedVI(const RequestedVI&) = delete;
    RequestedVI& operator=(const RequestedVI&) = delete;
    explicit operator bool() const {
        return m_hasHeap ? HeapWatcherGetHeap(&m_heap) != nullptr : !m_isInSet || IsValidVI(m_vi);
    }
    VirtualInstrument* operator->() const { return m_vi; }
    VirtualInstrument* Get() const { return m_vi; }

private:
    VirtualInstrument* const m_vi;
    const bool m_hasHeap, m_isInSet;
    HeapWatcher m_heap;
};

// Describes the running request when crumbs are dumped. It holds references only, so DoTransaction
// has to declare it after the RequestedVI and the request, and it then ends before them.
class GoDoitBreadCrumb final : public DbgInfoBreadCrumb {
public:
    GoDoitBreadCrumb(const RequestedVI& vi, const PanelRequest& request) : m_vi(vi), m_request(request) {}
    void DumpCrumb(StringOutput& out) const override {
        if (!m_vi) {
            out.Printf("GoDoit: Act %d, on what has gone\n", m_request.action);
            return;
        }
        out.Printf("GoDoit: VI \"%s\" (%z), ", GetVIDisplayName(m_vi.Get()).c_str(), m_vi->Identity().GetPath());
        // If m_vi is true, the heap exists as well, since DoTransaction lets RequestedVI watch
        // request.heap whenever there is one.
        if (m_request.heap)
            out.Printf("HeapClass \"%4c\", ", m_request.heap->kind);
        else
            out.Printf("NULL Heap, ");
        out.Printf("Act %d, \n", m_request.action);
    }

private:
    const RequestedVI& m_vi;
    const PanelRequest& m_request;
};

// Keeps vi3InTransaction set, so that DoTransaction refuses other requests. The destructor covers
// early returns, such as a transaction that can't begin. EndRequest calls End sooner, and clearing
// the bit twice does no harm.
class InTransaction {
public:
    explicit InTransaction(const RequestedVI& vi) : m_vi(vi) { m_vi->flags3 |= vi3InTransaction; }
    ~InTransaction() { End(); }
    InTransaction(const InTransaction&) = delete;
    InTransaction& operator=(const InTransaction&) = delete;
    void End() {
        if (m_vi) m_vi->flags3 &= ~vi3InTransaction;
    }

private:
    const RequestedVI& m_vi;
};

}  // namespace

static uint32_t DoVIAction(VirtualInstrument* vi, uint32_t action, VIActionRecord& record) {
    switch (action) {
        case kNothingAction:
            return 0;
        case kImportStringsAction:
            // A failed import replies kReplyFailed, so DoTransaction aborts. An error of the
            // properties dialog stays in record.err alone, and the reply remains 0.
            record.err = ImportStringsIntoVI(vi, record.stringsFile, record.options, record.logFile);
            return record.err ? uint32_t{kReplyFailed} : 0;
        case kVIPropertiesAction:
            record.err = ShowVIPropertiesDialog(vi);
            return 0;
        default:
            DbgMsg(kDWarn) << "VIDoit: Unhandled action on VI " << action;
            return 0;
    }
}
// Without a heap, viRecord must be set; with one, record. kNoCallAction runs nothing, but still
// counts as a request for requestHappened.
static uint32_t DoAction(const PanelRequest& request, VirtualInstrument* vi) {
    uint32_t reply = 0;
    if (!request.heap) {
        reply = DoVIAction(vi, request.action, *request.viRecord);
    } else if (request.action != kNoCallAction) {
        const OHExtension* extension = HeapExtension(request.heap);
        if (extension && extension->root) reply = extension->root->Doit(request.path, request.action, *request.record);
    }
    gPanelState.requestHappened = true;
    return reply;
}

// Ends an outermost request whose panel still exists.
static void EndRequest(const PanelRequest& request, const RequestedVI& vi, int32_t undoAction, uint32_t reply,
                       InTransaction& transaction, uint32_t* changed) {
    if (reply & kReplyFailed) {
        if (!(reply & kReplyValueSent)) DbgMsg(kDPrintf) << "### DoTransaction is aborting last transaction ###";
        AbortTransaction(vi.Get());
        if (changed) *changed = 0;
        if (request.heap && reply & kReplyEndEdit) FinishKeyFocusEdit(request.heap);
        if (!vi) return;
    }
    // From here on the VI accepts requests again, so whatever the steps below set off is not
    // refused as nested. The abort above still ran under the flag.
    transaction.End();
    if (request.action != kNoCallAction && undoAction == kPurgesUndo && EndTransaction(vi.Get()) && changed)
        *changed = 0;
    if (vi && request.heap && request.heap->flags & kRedrawAtEnd) {
        // Cleared before painting, so a request that ends during WUpdate doesn't repaint the
        // window again.
        request.heap->flags &= ~kRedrawAtEnd;
        if (const WindHandle window = HeapGetWindow(request.heap)) {
            WInvalRect(window, nullptr);
            WUpdate(window);
        }
    }
    if (vi) vi->SetInstrState(vi->GetInstrState() & ~viUntilRequestEnds);
}

uint32_t DoTransaction(const PanelRequest& given, uint32_t* changed) {
    // A copy, because the VI and the path can be filled in below. *changed is zeroed before
    // anything else, so the early returns leave it at 0.
    PanelRequest request = given;
    if (changed) *changed = 0;
    if (!request.vi && !request.heap) {
        DbgMsg(kDAbort) << "must provide VI or heap";
        return kReplyFailed;
    }
    if (request.heap && !request.vi) request.vi = HeapGetVI(request.heap);
    if (request.heap && request.vi != HeapGetVI(request.heap)) {
        DbgMsg(kDAbort) << "VI must own heap if both provided";
        return kReplyFailed;
    }
    // Without a path, the request goes to the root. The call is made inside this block because
    // context, which holds the one step of the path, ends with it. The second pass finds the path
    // set and doesn't come here again.
    if (request.heap && !request.path.path) {
        const OHExtension* extension = HeapExtension(request.heap);
        if (!extension || !extension->root) return kReplyFailed;
        NewDoEventContext context;
        InitDoitRec(context.First(), extension->root, FourCC("FPSC"), kObjectItself, 0);
        request.path = context.First();
        return DoTransaction(request, changed);
    }
    if (!request.vi) return DoAction(request, nullptr);  // a panel without a VI has no undo

    const RequestedVI vi(request.vi, request.heap ? request.heap : request.vi->GetFPHeap());
    const GoDoitBreadCrumb crumb(vi, request);
    uint32_t reply;
    const bool suppressed = bool(vi->flags7 & vi7SuppressTransactions);
    if (vi->flags3 & vi3InTransaction && !suppressed) {
        DbgMsg(kDWarnInternal) << "invalid nested transaction";
        return kReplyFailed;
    }
    // With suppression, the request joins the running transaction: it begins, aborts and ends
    // nothing itself, and a kReplyFailed is merely handed to the caller.
    if (suppressed) {
        reply = DoAction(request, vi.Get());
        if (vi && request.undo && changed) *changed = CurTransactionHasChanges(vi.Get());
    } else {
        InTransaction transaction(vi);
        const int32_t undoAction = UndoItem(vi.Get(), request.heap, request.path, request.action, request.record);
        if (request.undo && BeginTransaction(vi.Get(), undoAction, request.name, request.mode)) return kReplyFailed;
        {
            ObjOperationScope operation(request.undo && undoAction == kNoUndoRecord ? request.heap : nullptr);
            reply = DoAction(request, vi.Get());
            if (vi && request.undo && changed) *changed = CurTransactionHasChanges(vi.Get());
        }
        if (vi) EndRequest(request, vi, undoAction, reply, transaction, changed);
    }
    const bool isOfProgram = request.action == kPropertyAction || request.action == kMethodAction;
    // A value changed through kPropertyAction or kMethodAction starts no follow-up transaction.
    if (vi && request.heap && reply & kReplyValueChanged && !isOfProgram) BeginFollowUpTransaction(request.heap);
    return reply;
}

uint32_t HeapDoit(ObjectHeap* heap, DoitStep path, uint32_t action, ActionRecord& record) {
    return DoTransaction({.heap = heap, .path = path, .action = action, .record = &record});
}
uint32_t HeapDoitEx(ObjectHeap* heap, DoitStep path, uint32_t action, ActionRecord& record, ConstPStr name) {
    return DoTransaction({.heap = heap, .path = path, .action = action, .record = &record, .undo = true, .name = name});
}
// Inside a running transaction DoTransaction would refuse a second one, so the root's Doit is
// called directly. The caller must heed the reply, since a kReplyFailed aborts nothing here. With
// suppression, HeapDoitEx joins by itself.
uint32_t HeapDoitWithin(ObjectHeap* heap, DoitStep path, uint32_t action, ActionRecord& record) {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    const bool isWithin = vi && vi->flags3 & vi3InTransaction && !(vi->flags7 & vi7SuppressTransactions);
    return isWithin ? HeapExtension(heap)->root->Doit(path, action, record) : HeapDoitEx(heap, path, action, record);
}
uint32_t VIDoit(VirtualInstrument* vi, uint32_t action, VIActionRecord& record) {
    PanelRequest request;
    request.vi = vi;
    request.action = action;
    request.viRecord = &record;
    request.undo = true;
    return DoTransaction(request);
}

// Follows the path and lets the last match win: a step to DDO A and then one to DDO B give B. A
// subpanel starts the search afresh at the root of its inner heap, and both outputs then refer to
// that heap.
void DoitRecFindHeapAndObject(ObjectHeap* heap, DoitStep path, ObjectHeap** outHeap, BasicObject** outObject) {
    const auto rootOf = [](const ObjectHeap* panel) {
        const OHExtension* const extension = HeapExtension(panel);
        return extension ? extension->root : nullptr;
    };
    BasicObject* object = rootOf(heap);
    for (; path && path->kind; path = path.Peek()) {
        if (path->kind == kDDOKind && ObjIsKindOf(path->object, kDDOClass)) object = path->object;
        if (path->kind != FourCC("SUBP")) continue;
        object = path->object;
        // In such a step, index holds the pointer to the inner heap. It is checked before use; if
        // it is no longer valid, the subpanel's own object remains the answer and heap stays the
        // outer one.
        auto* const inner = reinterpret_cast<ObjectHeap*>(path->index);
        if (path->part != kInnerElement || !IsValidObjHeap(inner)) continue;
        heap = inner;
        object = rootOf(heap);
    }
    // On a kPanelHeap, a path that leads to nothing but the root answers null.
    if (heap->kind == kPanelHeap && object == rootOf(heap)) object = nullptr;
    // Climbs from a part to what it belongs to: a part with a non-zero partID whose owner has
    // partID 0 gives the owner. A kTypeDefControlPart ends the climb and is answered itself.
    while (ObjIsKindOf(object, kPartClass) && object->owner && static_cast<const Part*>(object)->partID &&
           static_cast<const Part*>(object)->partID != kTypeDefControlPart)
        object = object->owner;
    *outHeap = heap;
    *outObject = object;
}
