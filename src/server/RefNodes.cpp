// Nodes of programs that open, cast and close references. Programs post them from any thread; here they run on the UI
// thread.
#include "execsys/CleanupProcs.h"
#include "execsys/PostedProcedures.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "protocols/ProxyApp.h"
#include "qxrt/Files.h"
#include "qxrt/ObjectReferences.h"
#include "qxrt/ReferenceNodes.h"
#include "qxrt/References.h"
#include "server/NodesPriv.h"
#include "server/ProjectRefs.h"
#include "server/ReferencesPriv.h"
#include "server/ServerTexts.h"
#include "server/TargetRefs.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/DSTM.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/TDTable.h"
#include "vi/VI.h"

namespace {

// Null when the call records no caller or the caller has no owner. FullPathFor accepts that null
// and then completes relative paths from the application's folder.
VirtualInstrument* CallerOf(const NodeCallBlock& call) {
    return call.posted.caller && call.posted.caller->owner ? call.posted.caller->owner->vi : nullptr;
}
MgErr OpenByPath(AppRefCore& application, Path path, const VirtualInstrument* caller, OpenRequest& request) {
    // A missing path is refused here, before FullPathFor has to complete it.
    if (!path) return kErrBadArg;
    const AutoPath full(FullPathFor(path, caller));
    return application.OpenVIRefByPath(full, request);
}
// Finds the application, fills the request from the node and picks the way to open by the kind.
// The reference comes back in request.ref. Errors, including kErrInProgress for a request that
// goes on by itself, are the answer.
MgErr OpenVI(const OpenVINode& node, OpenRequest& request) {
    VirtualInstrument* const caller = CallerOf(node.call);
    const bool isOwn = node.application == UINT32_MAX;
    // The node's own application is found through the caller's context. ResolveQXAppRef would also
    // take UINT32_MAX, but it answers the application of the main context, which may be a
    // different one.
    const Held<AppRefCore> application = isOwn ? ApplicationOf(ContextOfVI(caller)) : ResolveQXAppRef(node.application);
    if (!application) return kErrNoAppRef;
    // Of the node's options only bits 0 to 8 and kOpenNotStrict pass, and two more are then set
    // for every node. Options 0x800009, for example, lose kOpenReserve and keep 0x9, so
    // request.open becomes 0x80200009.
    constexpr uint32_t kOfPrograms = 0x1001FF;
    request.open = (node.options & kOfPrograms) | kOpenDirect | kOpenTrusted;
    request.application = isOwn ? 0 : node.application;
    request.opener = caller;
    // Without a table the type stays empty, and the reference is then opened without an expected
    // type.
    if (node.types) request.type = node.types->Get(node.typeIndex).type;
    // What node.vi points to depends on the kind: a path, the handle of a string or a
    // LinkIdentity. The casts below hold only for their own kind, and EndOpening has to tell the
    // kinds apart in the same way.
    switch (node.kind) {
        case kVIByPath:
            return OpenByPath(*application, static_cast<Path>(const_cast<void*>(node.vi)), caller, request);
        case kVIByName: {
            QualifiedName name;
            const auto text = static_cast<LStrHandle>(const_cast<void*>(node.vi));
            const MgErr err = text ? name.SetFromLStr(*text) : MgErr{kErrBadArg};
            return err ? err : application->OpenVIRefByName(name, request);
        }
        case kVIByIdentity: {
            const auto* const identity = static_cast<const LinkIdentity*>(node.vi);
            if (!identity) return kErrBadArg;
            // An identity that has a path is opened by it, and the qualified name serves only when
            // there is none. EndOpening follows the same preference for its text.
            return identity->GetPath() ? OpenByPath(*application, identity->GetPath(), caller, request)
                                       : application->OpenVIRefByName(identity->GetQualifiedName(), request);
        }
        default:
            DbgMsg(kDWarn) << "GetVIRefEventProc: bad kind " << node.kind;
            return kErrBadArg;
    }
}
// Takes back the refnum that the node got before its request ended, when the request has failed.
template <class Node>
void DropRefOnError(AsyncRef& ended, NodeCallBlock& call) {
    // The cast from the call block back to the node works only because the block is the node's
    // first member. Each Node used here has to keep it there.
    if (ended.error) reinterpret_cast<Node&>(call).refnum = 0;
}
// Ends the opening of a VI on another machine. When the connection has been lost, the error has no text that names the
// VI: it is made here.
void EndOpening(AsyncRef& ended, NodeCallBlock& call) {
    const auto& node = reinterpret_cast<const OpenVINode&>(call);
    // This comes before the early return below, so that the refnum is cleared also when the error
    // already has a text.
    DropRefOnError<OpenVINode>(ended, call);
    if (!ended.error || !ended.errorText.empty()) return;
    void* const vi = const_cast<void*>(node.vi);
    const auto* const identity = node.kind == kVIByIdentity ? static_cast<const LinkIdentity*>(vi) : nullptr;
    // An identity without a path leaves this null, just as opening by name does, and the text is
    // then made from the name.
    const Path path = identity ? identity->GetPath() : node.kind == kVIByPath ? static_cast<Path>(vi) : nullptr;
    if (path) return AddServerText(&ended.errorText, kTextPathNotOpened, {TextOfPath(path)});
    const std::string name =
        identity ? identity->GetDisplayString() : LStrHandleToStdString(static_cast<LStrHandle>(vi));
    AddServerText(&ended.errorText, kTextNameNotOpened, {name});
}
// Ends in one of three ways: the node sleeps until a pending request ends, the program gets the
// refnum, or the refnum is released because nobody can take it.
uint32_t GetVIRefEventProc(PostedProcBlock* block) {
    auto& node = *reinterpret_cast<OpenVINode*>(block);
    PostedProcRecord* const record = block->record;
    node.refnum = 0;
    AsyncRef* pending = nullptr;
    OpenRequest request;
    request.pending = &pending;
    MgErr err = kErrNone;
    // When OpenVI throws, err is never assigned and still says kErrNone. The code of the exception
    // has to replace it, or the failure would look like a success.
    const MgErr thrown = TryMgErr([&] { err = OpenVI(node, request); });
    if (thrown) err = thrown;
    const uint32_t refnum = request.ref ? request.ref->refnum : 0;
    // Both conditions are needed: without a request there is nothing to wait for, and the code is
    // then answered like any other.
    if (err == kErrInProgress && pending) {
        node.refnum = refnum;  // valid when the request has ended
        return SleepUntilEnd(record, node.call, pending, EndOpening, refnum);
    }
    if (AnswerNode(record, node.call, err, request.errorText))
        node.refnum = refnum;
    else
        VIRefRelease(refnum);  // no program is left to release it
    return 0;
}

// Connects to another machine when one is named, and otherwise makes a number for the caller's own
// application. Unless it has to wait, it writes the code straight into the call block.
uint32_t GetQXAppRefEventProc(PostedProcBlock* block) {
    auto& node = *reinterpret_cast<OpenApplicationNode*>(block);
    node.refnum = 0;
    // A null handle and an empty string both mean the caller's own application.
    if (node.machine && (*node.machine)->cnt) {
        PostedProcRecord* const record = block->record;
        // The handle's string has a count and no end mark, so exactly cnt bytes are copied.
        const std::string machine((*node.machine)->str, (*node.machine)->str + (*node.machine)->cnt);
        AsyncRef* pending = nullptr;
        const MgErr err = NewAppRefObjByTCP(ContextOfVI(CallerOf(node.call)), machine, node.port, node.timeoutMs,
                                            &node.refnum, &pending, LStrHandleToStdString(node.service));
        if (err == kErrInProgress && pending)
            return SleepUntilEnd(record, node.call, pending, DropRefOnError<OpenApplicationNode>);
        node.call.code = err;
        return 0;
    }
    const Held<AppRefCore> application = ApplicationOf(ContextOfVI(CallerOf(node.call)));
    // Each opening gets a number of its own, so a program that releases it doesn't end the number
    // by which the application knows itself.
    if (application) node.refnum = NewAppRef(*application);
    // One code covers each way to get no number: the context has gone, it takes no more
    // references, or memory has run out.
    node.call.code = node.refnum ? kErrNone : MgErr{kErrAppCloses};
    return 0;
}

// Collects the names that the node's kind calls for. Only a search by order may go without a name.
// An empty string still counts as one name, while a null handle or an array without elements gives
// kErrNoPart.
MgErr TakeNames(const OpenObjectNode& node, std::vector<std::string>* names) {
    constexpr int32_t kArrayOfStrings = 908;
    if (node.kind == kObjectByNames) {
        // QXDataPtr gets the address of a handle, so the handle of the const node is copied into a
        // local variable. The strings behind it are not copied.
        UHandle all = node.names;
        const QXDataPtr array{LazyInitTDRTableEntry(kArrayOfStrings), &all};
        for (int64_t i = 0; i < array.ArrayElementCount(); i++)
            array.Element(static_cast<int32_t>(i)).GetString(&names->emplace_back());
    } else if (node.kind == kObjectByName && node.name) {
        LStrHandle name = node.name;
        QXDataPtr{GetStringTDR(), &name}.GetString(&names->emplace_back());
    }
    return names->empty() && node.kind != kObjectByOrder ? kErrNoPart : MgErr{kErrNone};
}
// Checks names and type before it looks up any reference, then leaves the search to the
// application that owns the VI or the object.
MgErr FindObject(const OpenObjectNode& node, FindObjRequest& request) {
    if (MgErr err = TakeNames(node, &request.names)) return err;
    if (!node.types) return kErrCannotCast;
    request.type = node.types->Get(node.typeIndex).type;
    // The number is passed on unchanged, so the node's kinds have to keep the same values as
    // FindObjRequest::Kind.
    request.kind = static_cast<FindObjRequest::Kind>(node.kind);
    request.order = node.order;
    // A VI takes precedence: when its number isn't 0, node.object is not looked at.
    if (node.vi) {
        const Held<VIRef> vi = ResolveVIRef(node.vi);
        // This plain pointer holds no reference. The record is kept by the local Held, so
        // request.vi is good only until this function returns; the same goes for request.object
        // below.
        request.vi = vi.get();
        return vi && vi->IsOpen() && vi->owner ? vi->owner->GetObjRef(request) : MgErr{kErrNoVIRef};
    }
    const Held<QXObjRef> object = ResolveQXObjRef(node.object);
    request.object = object.get();
    return object && object->owner ? object->owner->GetObjRef(request) : MgErr{kErrNoObject};
}
// Works like GetVIRefEventProc, but the request answers with a number instead of a record.
uint32_t GetQXObjRefEventProc(PostedProcBlock* block) {
    auto& node = *reinterpret_cast<OpenObjectNode*>(block);
    PostedProcRecord* const record = block->record;
    node.refnum = 0;
    AsyncRef* pending = nullptr;
    FindObjRequest request;
    request.pending = &pending;
    MgErr err = kErrNone;
    const MgErr thrown = TryMgErr([&] { err = FindObject(node, request); });
    if (thrown) err = thrown;
    if (err == kErrInProgress && pending) {
        // The number is stored before the wait because the request is a local variable and is gone
        // when the wait ends. DropRefOnError takes it back after a failure.
        node.refnum = request.refnum;
        return SleepUntilEnd(record, node.call, pending, DropRefOnError<OpenObjectNode>);
    }
    if (AnswerNode(record, node.call, err, request.errorText))
        node.refnum = request.refnum;
    else
        QXObjRefRelease(request.refnum);  // no program is left to release it
    return 0;
}

// The class of the target type, not that of the input, decides in which way node.refnum is looked
// up. The owner of the record found then does the cast.
uint32_t TypeCastObjRefEventProc(PostedProcBlock* block) {
    auto& node = *reinterpret_cast<CastNode*>(block);
    PostedProcRecord* const record = block->record;
    node.result = 0;
    AsyncRef* pending = nullptr;
    CastRequest request;
    request.pending = &pending;
    request.target = node.types->Get(node.targetIndex).type;
    request.input = node.types->Get(node.sourceIndex).type;
    const int32_t classId = request.target.OMIdKind();
    MgErr err;
    if (QXObjClassIsA(classId, kApplicationRefClass)) {
        DbgMsg(kDWarnInternal) << "TypeCastObjRefEventProc : App Ref typecasting not done yet";
        err = kErrGeneric;
    } else if (QXObjClassIsA(classId, kVIRefClass)) {
        const Held<VIRef> ref = ResolveVIRef(node.refnum);
        err = ref && ref->IsOpen() && ref->owner ? ref->owner->VIRefTypeCast(*ref, request) : MgErr{kErrNoVIRef};
    } else if (QXObjClassIsA(classId, kMachineRefClass)) {
        // Casts of machines and projects get the number, not the record. The Held still has to
        // last through the call, since the owner is reached through the record.
        const Held<TargetRef> ref = ResolveTargetRef(node.refnum);
        err = ref ? ref->owner->TargetRefTypeCast(node.refnum, request) : MgErr{kErrNoObject};
    } else if (IsProjRefClass(classId)) {
        const Held<ProjRef> ref = ResolveProjRef(node.refnum);
        err = ref ? ref->owner->ProjRefTypeCast(node.refnum, request) : MgErr{kErrNoObject};
    } else {
        // This branch takes each class that no test above has claimed, without a check of its own.
        // A new kind of reference needs its test before it.
        const Held<QXObjRef> ref = ResolveQXObjRef(node.refnum);
        err = ref && ref->owner ? ref->owner->ObjRefTypeCast(*ref, request) : MgErr{kErrNoObject};
    }
    if (err == kErrInProgress && pending) {
        // While the node waits, the result is the input's own number. The callback changes it only
        // on an error, so a cast that succeeds later gives the same number back.
        node.result = node.refnum;
        return SleepUntilEnd(record, node.call, pending, [](AsyncRef& ended, NodeCallBlock& call) {
            if (ended.error) reinterpret_cast<CastNode&>(call).result = 0;
        });
    }
    // After an error the program gets 0, even if the owner had already put a number into the
    // request.
    if (AnswerNode(record, node.call, err, request.errorText)) node.result = err ? 0 : request.refnum;
    return 0;
}

// Chooses the release function by class and by whether the node brings one number or an array. As
// in the cast, classes that match no test are treated as objects.
uint32_t CloseRefEventProc(PostedProcBlock* block) {
    auto& node = *reinterpret_cast<CloseNode*>(block);
    const PostedProcRecord* const record = block->record;
    MgErr err;
    if (QXObjClassIsA(node.classId, kVIRefClass))
        err = node.isArray ? VIRefArrayRelease(node.refnums) : VIRefRelease(node.refnum);
    else if (QXObjClassIsA(node.classId, kApplicationRefClass))
        err = node.isArray ? QXAppRefArrayRelease(node.refnums) : QXAppRefRelease(node.refnum);
    else if (QXObjClassIsA(node.classId, kMachineRefClass))
        err = node.isArray ? CloseTargetRefs(node.refnums) : CloseTargetRef(node.refnum);
    else if (IsProjRefClass(node.classId))
        err = node.isArray ? ProjRefArrayRelease(node.refnums) : ProjRefRelease(node.refnum);
    else
        err = node.isArray ? QXObjRefArrayRelease(node.refnums) : QXObjRefRelease(node.refnum);
    // The result can be ignored here: nothing was opened, so nothing has to be released if the
    // program has gone.
    AnswerNode(record, node.call, err, {});
    return 0;
}

// Answers without looking at the rest of the node, so it fits any node whose block begins with a
// NodeCallBlock.
uint32_t RefuseEventProc(PostedProcBlock* block) {
    reinterpret_cast<NodeCallBlock*>(block)->code = kErrNotServed;
    return 0;
}

// The variable exists for its initializer: the comma expression registers the procedures while
// static objects are initialized, and the last operand gives it its value.
[[maybe_unused]] const bool gAreKnown =
    (RegisterExecPostedProc(kOpenVINodeProc, GetVIRefEventProc),
     RegisterExecPostedProc(kCloseNodeProc, CloseRefEventProc),
     RegisterExecPostedProc(kOpenApplicationNodeProc, GetQXAppRefEventProc),
     RegisterExecPostedProc(kOpenObjectNodeProc, GetQXObjRefEventProc), RegisterExecPostedProc(10, RefuseEventProc),
     RegisterExecPostedProc(11, RefuseEventProc), RegisterExecPostedProc(kCastNodeProc, TypeCastObjRefEventProc), true);

}  // namespace
