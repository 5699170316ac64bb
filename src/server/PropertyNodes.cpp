// Property and method nodes of programs. Programs post them from any thread; here they run on the UI thread.
#include "qxrt/PropertyNodes.h"

#include <algorithm>
#include <memory>

#include "execsys/DSHeader.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PropCall.h"
#include "mgcore/QXExcept.h"
#include "server/Application.h"
#include "server/NodesPriv.h"
#include "server/ProjectRefs.h"
#include "server/ReferencesPriv.h"
#include "server/SerialRequests.h"
#include "server/TargetRefs.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/ObjectClasses.h"
#include "vi/VI.h"

// The handlers below treat an array of NodeParameter as one of PropEntry, without copying. Sizes,
// offsets and flags must therefore agree; a field moved in only one of the two stops the build
// here.
static_assert(sizeof(NodeParameter) == sizeof(PropEntry) && offsetof(NodeParameter, id) == offsetof(PropEntry, id) &&
              offsetof(NodeParameter, path) == offsetof(PropEntry, path) &&
              offsetof(NodeParameter, type) == offsetof(PropEntry, type) &&
              offsetof(NodeParameter, data) == offsetof(PropEntry, data) && int{kNodeReads} == int{PropEntry::kRead} &&
              int{kNodeHasPath} == int{PropEntry::kHasPath});

namespace {

// A node without a wired reference works on its own VI. It also hands that reference on: in another VI the implicit one
// would mean that VI.
template <class Node>
Held<VIRef> VIOfNode(Node& node) {
    if (node.refnum != kImplicitRefnum) return ResolveVIRef(node.refnum);
    const Held<VIRef> own = VIRefs::OwnRef(node.program->vi);
    // Without an own reference the node keeps the implicit number, and the senders answer
    // kErrNoVIRef for the null result.
    if (own) node.refnum = own->refnum;
    return own;
}

// Picks the receiver by the class of the node, not by the kind of its number. VI, application,
// machine and project classes are tried in this order, and any other class goes to the objects. A
// number that doesn't resolve gives the error of its branch.
MgErr SendVector(PropertyNode& node, VectorRequest& request) {
    VirtualInstrument* const vi = node.program->vi;
    const bool isImplicit = node.refnum == kImplicitRefnum;
    if (QXObjClassIsA(node.classId, kVIRefClass)) {
        const Held<VIRef> ref = VIOfNode(node);
        return ref && ref->IsOpen() && ref->owner ? ref->owner->VIAttrVector(*ref, request) : MgErr{kErrNoVIRef};
    }
    if (QXObjClassIsA(node.classId, kApplicationRefClass)) {
        const Held<AppRefCore> ref = isImplicit ? ApplicationOf(ContextOfVI(vi)) : ResolveQXAppRef(node.refnum);
        // The receiver needs a real number, so an implicit reference is replaced by the
        // application's own. Unlike with VIs, the node itself keeps the implicit number.
        return ref ? ref->AppAttrVector(isImplicit ? ref->selfRefnum : node.refnum, request) : MgErr{kErrNoAppRef};
    }
    if (QXObjClassIsA(node.classId, kMachineRefClass)) {
        const Held<TargetRef> ref = ResolveTargetRef(node.refnum);
        return ref ? ref->owner->TargetAttrVector(node.refnum, request) : MgErr{kErrNoObject};
    }
    if (IsProjRefClass(node.classId)) {
        const Held<ProjRef> ref = ResolveProjRef(node.refnum);
        return ref ? ref->owner->ProjAttrVector(node.refnum, request) : MgErr{kErrNoObject};
    }
    // An implicit object is the one with the node's UID in the VI of the program.
    const Held<QXObjRef> ref = isImplicit ? ObjRefs::Implicit(vi, node.uid) : ResolveQXObjRef(node.refnum);
    return ref && ref->owner ? ref->owner->ObjAttrVector(*ref, request) : MgErr{kErrNoObject};
}
// Takes the same way as SendVector, class by class. A new class of references needs its branch in
// both.
MgErr SendMethod(MethodNode& node, MethodRequest& request) {
    VirtualInstrument* const vi = node.program->vi;
    const bool isImplicit = node.refnum == kImplicitRefnum;
    if (QXObjClassIsA(node.classId, kVIRefClass)) {
        const Held<VIRef> ref = VIOfNode(node);
        return ref && ref->IsOpen() && ref->owner ? ref->owner->VIDoMethod(*ref, request) : MgErr{kErrNoVIRef};
    }
    if (QXObjClassIsA(node.classId, kApplicationRefClass)) {
        const Held<AppRefCore> ref = isImplicit ? ApplicationOf(ContextOfVI(vi)) : ResolveQXAppRef(node.refnum);
        return ref ? ref->AppDoMethod(isImplicit ? ref->selfRefnum : node.refnum, request) : MgErr{kErrNoAppRef};
    }
    if (QXObjClassIsA(node.classId, kMachineRefClass)) {
        const Held<TargetRef> ref = ResolveTargetRef(node.refnum);
        return ref ? ref->owner->TargetDoMethod(node.refnum, request) : MgErr{kErrNoObject};
    }
    if (IsProjRefClass(node.classId)) {
        const Held<ProjRef> ref = ResolveProjRef(node.refnum);
        return ref ? ref->owner->ProjDoMethod(node.refnum, request) : MgErr{kErrNoObject};
    }
    const Held<QXObjRef> ref = isImplicit ? ObjRefs::Implicit(vi, node.uid) : ResolveQXObjRef(node.refnum);
    return ref && ref->owner ? ref->owner->ObjDoMethod(*ref, request) : MgErr{kErrNoObject};
}

// Empties the values that an error has kept from being read, which the node has from an earlier run. failed: the number
// of the failed property, from 1 on; 0: no property was read.
void ClearUnread(const PropertyNode& node, MgErr err, int32_t failed) {
    if (!err || (failed > 0 && node.goesOn)) return;
    // With 5 properties and the third failed, first is 2 and the last three values are emptied,
    // while the two that were read stay. For failed 0 the clamp turns -1 into 0, so all are
    // emptied. A number beyond the end, such as 7, gives 5 and empties nothing.
    const int32_t first = std::clamp(failed - 1, 0, node.count);
    ClearAnswers(reinterpret_cast<PropEntry*>(node.properties) + first, node.count - first);
}
void ClearUnread(const MethodNode& node, MgErr err) {
    // A method has no failed position to go by, so an error empties all its parameters that
    // ClearAnswers treats as answers.
    if (err) ClearAnswers(reinterpret_cast<PropEntry*>(node.parameters), node.count);
}

void NameAsker(ServerRequest& request, const DSHeader* program) {
    request.caller = ContextOfVI(program->vi);
    request.program = program->vi;
    if (IsCalledByRequest(program)) request.options |= kAskedFromInside;
}

// Runs a posted property node. The request works directly on the node's own entries, so values
// arrive there without a copy. The result is 0 when the node has been answered here, and 1 from
// SleepUntilEnd when a pending request will answer it later.
uint32_t RefPropertyEventProc(PostedProcBlock* block) {
    auto& node = *reinterpret_cast<PropertyNode*>(block);
    PostedProcRecord* const record = block->record;
    AsyncRef* pending = nullptr;
    VectorRequest request;
    if (node.goesOn) request.options |= kGoOnAfterErrors;
    NameAsker(request, node.program);
    request.classId = node.classId;
    request.entries = reinterpret_cast<PropEntry*>(node.properties);
    request.count = node.count;
    request.pending = &pending;
    const MgErr err = TryMgErr([&] { return SendVector(node, request); });
    // Only a request that has also left its AsyncRef can wake the node. Without one,
    // kErrInProgress is answered like any other error, since the program would otherwise sleep for
    // ever.
    if (err == kErrInProgress && pending)
        return SleepUntilEnd(record, node.call.node, pending, [](AsyncRef& ended, NodeCallBlock& call) {
            // The cast back needs the call block to be at the very start of the node. The same
            // holds for methods below.
            auto& its = reinterpret_cast<PropertyNode&>(call);
            its.call.failedProperty = ended.errorIndex;
            ClearUnread(its, ended.error, ended.errorIndex);
        });
    // The node may be written only while its record is valid, which can have changed during the
    // request. AnswerNode checks that again for itself.
    if (PostedProcRecIsValid(record)) {
        node.call.failedProperty = request.errorIndex;
        ClearUnread(node, err, request.errorIndex);
    }
    // An error from sending goes first; otherwise the program gets the one that the request has
    // noted.
    AnswerNode(record, node.call.node, err ? err : request.error, request.errorText);
    return 0;
}
// Works like RefPropertyEventProc, but there is no failed position to hand back, and the result of
// sending is the only error.
uint32_t RefMethodEventProc(PostedProcBlock* block) {
    auto& node = *reinterpret_cast<MethodNode*>(block);
    PostedProcRecord* const record = block->record;
    MethodRequest request;
    AsyncRef* pending = nullptr;
    NameAsker(request, node.program);
    request.classId = node.classId;
    request.id = node.method;
    request.parameters = reinterpret_cast<PropEntry*>(node.parameters);
    request.count = node.count;
    request.pending = &pending;
    const MgErr err = TryMgErr([&] { return SendMethod(node, request); });
    if (err == kErrInProgress && pending)
        return SleepUntilEnd(record, node.call, pending, [](AsyncRef& ended, NodeCallBlock& call) {
            ClearUnread(reinterpret_cast<MethodNode&>(call), ended.error);
        });
    if (PostedProcRecIsValid(record)) ClearUnread(node, err);
    AnswerNode(record, node.call, err, request.errorText);
    return 0;
}

// The variable exists for its initializer: the comma expression registers both handlers while the
// program loads, and then gives true.
[[maybe_unused]] const bool gAreKnown = (RegisterExecPostedProc(kPropertyNodeProc, RefPropertyEventProc),
                                         RegisterExecPostedProc(kMethodNodeProc, RefMethodEventProc), true);

}  // namespace

// Writes the outcome into the node, or returns false and touches nothing when the record is no
// longer valid. The caller must then dispose of whatever the node would have received.
bool AnswerNode(const PostedProcRecord* record, NodeCallBlock& call, MgErr err, const std::string& text) {
    if (!PostedProcRecIsValid(record)) return false;
    call.request = nullptr;
    call.code = err;
    // Without an error, or without a text for it, the node's text stays as it was.
    if (err && !text.empty()) QXDataPtr{GetStringTDR(), &call.text}.SetString(text);
    return true;
}

// Leaves the node waiting for the request. What the callback needs later is kept in a
// SleepingNode, since this function returns at once; the callback frees it. The caller's handler
// must return the 1, and must not answer the node itself.
uint32_t SleepUntilEnd(PostedProcRecord* record, NodeCallBlock& call, AsyncRef* pending, TakeForNode take,
                       uint32_t openedVI) {
    struct SleepingNode {
        PostedProcRecord* record;
        NodeCallBlock* call;
        TakeForNode take;
        uint32_t openedVI;
    };
    pending->userData = new SleepingNode{record, &call, take, openedVI};
    pending->callback = [](AsyncRef* request, void* userData) {  // called on the UI thread, too
        const std::unique_ptr<SleepingNode> its(static_cast<SleepingNode*>(userData));
        // Takes over the hold on the request, which is dropped when the callback returns.
        // Everything that reads the request must come before that.
        const auto ended = Held<AsyncRef>::Adopt(request);
        if (its->take && PostedProcRecIsValid(its->record)) its->take(*request, *its->call);
        const bool isTaken = AnswerNode(its->record, *its->call, request->error, request->errorText);
        // The program has gone before it could get the VI reference that was opened for it, so
        // nobody else would close it. After an error there is none to close, and openedVI 0 means
        // that the request opens none.
        if (!isTaken && !request->error && its->openedVI) VIRefRelease(its->openedVI);
        // This comes last, because the program may go on as soon as its record fires, and needs
        // its values and error by then.
        PostedProcRecFire(its->record);
    };
    // The node points to its request while it waits; AnswerNode sets this to null again.
    if (PostedProcRecIsValid(record)) call.request = pending;
    return 1;
}
