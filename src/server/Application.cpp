#include "server/Application.h"

#include <algorithm>

#include "context/Above.h"
#include "context/QXContext.h"
#include "data/Above.h"
#include "heapobjs/PropCall.h"
#include "mgcore/DebugStream.h"
#include "panel/LoadInRunTime.h"
#include "qxrt/References.h"
#include "server/AppRequests.h"
#include "server/ObjectProperties.h"
#include "server/ReferencesPriv.h"
#include "server/SerialRequests.h"
#include "server/ServerTexts.h"
#include "server/VIMethods.h"
#include "server/VIProperties.h"
#include "tdcore/TDContainer.h"
#include "typedesc/ObjectClasses.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISettings.h"

// What properties and methods have in common.

// Until other machines can be let in by settings, nobody there may ask for anything.
static MgErr CheckRequest(const VIRef& ref, const ServerRequest& request) {
    if (!(request.options & kLocalRequest)) return kErrForbidden;
    if (!ref.IsOpen()) return kErrNoVIRef;
    return kErrNone;
}
static MgErr PreparePanel(VIRef& ref, uint32_t flags, std::string* errorText) {
    if (!(flags & kPropNeedsPanel)) return kErrNone;
    constexpr MgErr kErrNoPanel = 1013;
    VirtualInstrument* const vi = ref.TargetVI();
    if (!vi->GetFPHeap() && LoadPanelHeap(*vi)) {
        AddServerText(errorText, kTextNoPanel, GetVIDisplayName(vi));
        return kErrNoPanel;
    }
    ref.SetFlags(VIRef::kLoadedPanel);
    return kErrNone;
}
// Of a request that failed: its caller never sees half an answer.
static void ClearAnswers(PropEntry* entries, int32_t count) {
    for (int32_t i = 0; i < count; i++)
        if (entries[i].flags & PropEntry::kRead && entries[i].data && entries[i].type)
            entries[i].type.ResetToDefaultData(entries[i].data);
}

template <class Access>
static MgErr AccessInTurn(VectorRequest& request, Access access) {
    request.error = kErrNone;
    request.errorIndex = 0;
    const bool goesOn = request.options & kGoOnAfterErrors;
    for (int32_t i = 0; i < request.count; i++) {
        PropEntry& entry = request.entries[i];
        if (!entry.data) continue;
        std::string text;
        const MgErr err = access(entry, &text);
        if (!err) continue;
        if (!request.error) {
            request.error = err;
            request.errorIndex = i + 1;
            request.errorText = text;
        }
        ClearAnswers(&entry, goesOn ? 1 : request.count - i);
        if (!goesOn) break;
    }
    return kErrNone;
}

MgErr ThisApp::VIAttrVector(VIRef& ref, VectorRequest& request) {
    return AccessInTurn(request, [&](PropEntry& entry, std::string* text) {
        MgErr err = CheckRequest(ref, request);
        if (!err) err = PreparePanel(ref, VIPropertyFlags(entry.id), text);
        return err ? err : AccessVIProperty(ref, entry);
    });
}
MgErr ThisApp::VIDoMethod(VIRef& ref, MethodRequest& request) {
    const Held<VIRef> held(&ref);  // the method may release it
    const uint32_t flags = VIMethodFlags(request.id);
    MgErr err = CheckRequest(ref, request);
    if (!err) err = PreparePanel(ref, flags, &request.errorText);
    if (!err) err = ::VIDoMethod(ref, request);
    if (err && err != kErrInProgress) ClearAnswers(request.parameters, request.count);
    return err;
}
MgErr ThisApp::AppAttrVector(uint32_t, VectorRequest& request) {
    return AccessInTurn(request, [&](PropEntry& entry, std::string*) {
        return request.options & kLocalRequest ? AccessAppProperty(*this, entry) : MgErr{kErrForbidden};
    });
}
MgErr ThisApp::AppDoMethod(uint32_t, MethodRequest& request) {
    const auto run = [own = Held<ThisApp>(this)](MethodRequest& its) {
        const MgErr err = its.options & kLocalRequest ? ::AppDoMethod(*own, its) : MgErr{kErrForbidden};
        if (err && err != kErrInProgress) ClearAnswers(its.parameters, its.count);
        return err;
    };
    return RunInTurn(*this, IsSerialAppMethod(request.id), request, run);
}
MgErr ThisApp::ReleaseVIRef(VIRef& ref) {
    return VIRefs::ReleaseHere(ref);
}

bool TypeCastCompatible(const TDImpPtr& target, const TDImpPtr& source) {
    constexpr uint32_t kOnlyOtherNames = 0x10;
    if (!target.IsQXObjRefnum() || !source.IsQXObjRefnum()) return false;
    return !(target.CmpTD(source) & ~kOnlyOtherNames) || QXObjClassIsA(source.OMIdKind(), target.OMIdKind());
}

MgErr ThisApp::VIRefTypeCast(VIRef& ref, CastRequest& request) {
    enum Mode : uint32_t { kInputIsBelow = 0x1, kComparesInput = 0x2, kMakesNewRef = 0x4 };
    VirtualInstrument* const vi = ref.VI();
    const int32_t row = QXObjClassTableIndex(static_cast<int32_t>(ref.serverClass));
    if (!vi || row < 0) return kErrNoVIRef;
    const TDImpPtr& own = QXObjClassType(row);
    const TDImpPtr& input = request.input ? request.input : own;
    bool fits = TypeCastCompatible(request.target, request.mode & kComparesInput ? input : own);
    if (fits && request.mode & kInputIsBelow && !(request.mode & kComparesInput))
        fits = TypeCastCompatible(input, request.target);
    // A type that says what terminals the VI has.
    constexpr uint32_t kAsForCalls = 0xA1000028;
    const TDImpPtr& terminals = GetEltTDRFromContainer(request.target);
    if (fits && terminals.IsFunction()) fits = !terminals.CmpTD(vi->Settings().conPaneType, kAsForCalls);
    if (!fits) return kErrCannotCast;
    request.refnum = ref.refnum;
    if (!(request.mode & kMakesNewRef)) return kErrNone;
    OpenRequest open;
    open.open = ref.Options();
    if (ref.GetFlags() & VIRef::kIsStrict) open.type = vi->Settings().conPaneType;
    const MgErr err = OpenVIRefCore(*vi, open);
    request.refnum = err ? 0 : open.ref->refnum;
    return err;
}

MgErr ThisApp::ReleaseAppRef(uint32_t refnum) {
    if (refnum == selfRefnum || refnum == UINT32_MAX) return kErrNone;
    if (!refnum) return kErrNoAppRef;
    bool wasLast = false;
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        const auto known = its.applications.find(context);
        if (known == its.applications.end() || !std::erase(known->second.refnums, refnum)) return kErrBadArg;
        its.ForgetNumberLocked(refnum);
        wasLast = known->second.refnums.empty();
    }
    if (wasLast) NoteAppRefsGone();
    return kErrNone;
}
void ThisApp::NoteAppRefsGone() {
    PostPurgeTestSet();
    PostPurgeContext(context);
}

bool ThisApp::IsSameApp(const AppRefCore& other) const {
    return other.IsLocal() && other.context == context;
}
void ThisApp::Dump(const char* title) const {
    const QXContext* const its = QXContext::Find(context);
    DbgMsg(kDPrintf) << (title ? title : "ThisApp*") << ": ThisApp=" << DbgFmtPtr(this) << ";\t\""
                     << (its ? its->GetName().c_str() : "") << "\";\tm_selfRef=" << DbgFmtHex("0x%08x", selfRefnum)
                     << ";\tnumOpenAppRefs=" << CountApplicationRefs(context) << ";";
}

MgErr TypeOfControlRef(uint32_t control, TDImpPtr* type) {
    const Held<QXObjRef> ref = ResolveQXObjRef(control);
    const BasicObject* const object = ref ? ref->GetObject() : nullptr;
    if (!object) return kErrNoObjRef;
    *type = ObjGetTDR(object);
    return *type ? kErrNone : kErrBadArg;
}
