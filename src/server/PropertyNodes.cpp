// Property and method nodes of programs. Programs post them from any thread; here they run on the UI thread.
#include "qxrt/PropertyNodes.h"

#include <memory>

#include "execsys/DSHeader.h"
#include "execsys/PostedProcedures.h"
#include "heapobjs/PropCall.h"
#include "server/ProjectRefs.h"
#include "server/ReferencesPriv.h"
#include "server/TargetRefs.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/ObjectClasses.h"
#include "vi/VI.h"

static_assert(sizeof(NodeParameter) == sizeof(PropEntry) && offsetof(NodeParameter, id) == offsetof(PropEntry, id) &&
              offsetof(NodeParameter, path) == offsetof(PropEntry, path) &&
              offsetof(NodeParameter, type) == offsetof(PropEntry, type) &&
              offsetof(NodeParameter, data) == offsetof(PropEntry, data) && int{kNodeReads} == int{PropEntry::kRead} &&
              int{kNodeHasPath} == int{PropEntry::kHasPath});

namespace {

constexpr int32_t kApplicationClass = 1, kVIClass = 2;

MgErr SendVector(const PropertyNode& node, VectorRequest& request) {
    VirtualInstrument* const vi = node.program->vi;
    const bool isImplicit = node.refnum == kImplicitRefnum;
    if (QXObjClassIsA(node.classId, kVIClass)) {
        const Held<VIRef> ref = isImplicit ? VIRefs::OwnRef(vi) : ResolveVIRef(node.refnum);
        return ref && ref->IsOpen() && ref->owner ? ref->owner->VIAttrVector(*ref, request) : MgErr{kErrNoVIRef};
    }
    if (QXObjClassIsA(node.classId, kApplicationClass)) {
        const Held<AppRefCore> ref = isImplicit ? ApplicationOf(ContextOfVI(vi)) : ResolveQXAppRef(node.refnum);
        return ref ? ref->AppAttrVector(isImplicit ? ref->selfRefnum : node.refnum, request) : MgErr{kErrNoAppRef};
    }
    if (QXObjClassIsA(node.classId, kTargetClass)) {
        const Held<TargetRef> ref = ResolveTargetRef(node.refnum);
        return ref ? ref->owner->TargetAttrVector(node.refnum, request) : MgErr{kErrNoObjRef};
    }
    if (IsProjRefClass(node.classId)) {
        const Held<ProjRef> ref = ResolveProjRef(node.refnum);
        return ref ? ref->owner->ProjAttrVector(node.refnum, request) : MgErr{kErrNoObjRef};
    }
    const Held<QXObjRef> ref = isImplicit ? ObjRefs::Implicit(vi, node.uid) : ResolveQXObjRef(node.refnum);
    return ref && ref->owner ? ref->owner->ObjAttrVector(*ref, request) : MgErr{kErrNoObjRef};
}
MgErr SendMethod(const MethodNode& node, MethodRequest& request) {
    VirtualInstrument* const vi = node.program->vi;
    const bool isImplicit = node.refnum == kImplicitRefnum;
    if (QXObjClassIsA(node.classId, kVIClass)) {
        const Held<VIRef> ref = isImplicit ? VIRefs::OwnRef(vi) : ResolveVIRef(node.refnum);
        return ref && ref->IsOpen() && ref->owner ? ref->owner->VIDoMethod(*ref, request) : MgErr{kErrNoVIRef};
    }
    if (QXObjClassIsA(node.classId, kApplicationClass)) {
        const Held<AppRefCore> ref = isImplicit ? ApplicationOf(ContextOfVI(vi)) : ResolveQXAppRef(node.refnum);
        return ref ? ref->AppDoMethod(isImplicit ? ref->selfRefnum : node.refnum, request) : MgErr{kErrNoAppRef};
    }
    if (QXObjClassIsA(node.classId, kTargetClass)) {
        const Held<TargetRef> ref = ResolveTargetRef(node.refnum);
        return ref ? ref->owner->TargetDoMethod(node.refnum, request) : MgErr{kErrNoObjRef};
    }
    if (IsProjRefClass(node.classId)) {
        const Held<ProjRef> ref = ResolveProjRef(node.refnum);
        return ref ? ref->owner->ProjDoMethod(node.refnum, request) : MgErr{kErrNoObjRef};
    }
    const Held<QXObjRef> ref = isImplicit ? ObjRefs::Implicit(vi, node.uid) : ResolveQXObjRef(node.refnum);
    return ref && ref->owner ? ref->owner->ObjDoMethod(*ref, request) : MgErr{kErrNoObjRef};
}

// The node may have been aborted by what its request did: then its memory has gone.
void Answer(const PostedProcRecord* record, NodeCallBlock& call, MgErr err, const std::string& text) {
    if (!PostedProcRecIsValid(record)) return;
    call.request = nullptr;
    call.code = err;
    if (err && !text.empty()) QXDataPtr{GetStringTDR(), &call.text}.SetString(text);
}

uint32_t RefPropertyEventProc(PostedProcBlock* block) {
    auto& node = *reinterpret_cast<PropertyNode*>(block);
    const PostedProcRecord* const record = block->record;
    VectorRequest request;
    if (node.goesOn) request.options |= kGoOnAfterErrors;
    request.caller = ContextOfVI(node.program->vi);
    request.entries = reinterpret_cast<PropEntry*>(node.properties);
    request.count = node.count;
    const MgErr err = SendVector(node, request);
    if (PostedProcRecIsValid(record)) node.call.failedProperty = request.errorIndex;
    Answer(record, node.call.node, err ? err : request.error, request.errorText);
    return 0;
}
// A method whose end the node waits for. It ends on the UI thread, too.
struct SleepingNode {
    PostedProcRecord* record;
    MethodNode* node;
};
void MethodHasEnded(AsyncRef* request, void* userData) {
    const std::unique_ptr<SleepingNode> its(static_cast<SleepingNode*>(userData));
    const auto ended = Held<AsyncRef>::Adopt(request);
    Answer(its->record, its->node->call, request->error, request->errorText);
    PostedProcRecFire(its->record);
}
uint32_t RefMethodEventProc(PostedProcBlock* block) {
    auto& node = *reinterpret_cast<MethodNode*>(block);
    PostedProcRecord* const record = block->record;
    MethodRequest request;
    AsyncRef* pending = nullptr;
    request.caller = ContextOfVI(node.program->vi);
    request.id = node.method;
    request.parameters = reinterpret_cast<PropEntry*>(node.parameters);
    request.count = node.count;
    request.pending = &pending;
    const MgErr err = SendMethod(node, request);
    if (err == kErrInProgress && pending) {
        pending->userData = new SleepingNode{record, &node};
        pending->callback = MethodHasEnded;
        if (PostedProcRecIsValid(record)) node.call.request = pending;
        return 1;
    }
    Answer(record, node.call, err, request.errorText);
    return 0;
}

[[maybe_unused]] const bool gAreKnown = (RegisterExecPostedProc(kPropertyNodeProc, RefPropertyEventProc),
                                         RegisterExecPostedProc(kMethodNodeProc, RefMethodEventProc), true);

}  // namespace
