/*
 * Decides whether a request may use the application, its VIs, projects or targets, and hands the
 * permitted ones to the functions that do the work. Lists of properties run through AccessInTurn,
 * which calls a lambda for one entry after another: it checks the rights, loads the panel of a VI
 * if the property needs it, and then reads or writes. Methods take such steps once for the whole
 * request. Application methods and project requests go by way of RunInTurn, so their lambdas hold
 * the application themselves and look at settings and references when they run.
 */
#include "server/Application.h"

#include <algorithm>

#include "context/Above.h"
#include "context/ContextConfig.h"
#include "context/QXContext.h"
#include "data/Above.h"
#include "execsupp/qxerrors.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PropCall.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelLoading.h"
#include "qxrt/References.h"
#include "server/AppRequests.h"
#include "server/ProjectRefs.h"
#include "server/ReferencesPriv.h"
#include "server/SerialRequests.h"
#include "server/ServerTexts.h"
#include "server/TargetRefs.h"
#include "server/VIMethods.h"
#include "server/VIProperties.h"
#include "tdcore/TDContainerRefnum.h"
#include "typedesc/ObjectClasses.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISettings.h"

// For both properties and methods.

// Refuses requests of other machines that the settings of the context don't allow, or that are only for programs here.
static MgErr CheckRemote(const ServerRequest& request, bool allowed, const char* what) {
    if (request.options & kLocalRequest || allowed) return kErrNone;
    DbgMsg(kDPrintf) << "A remote app tried " << what << " (which is forbidden!!)";
    return kErrForbidden;
}
// The right is checked before the state of the reference, so a forbidden remote request gets
// kErrForbidden even if the reference is closed. kErrNoVIRef goes to requests that had the right
// to ask.
static MgErr CheckProperty(const VIRef& ref, const ServerRequest& request, uint32_t flags) {
    const bool allowed = !(flags & kPropNotRemote) && GetContextConfig(ref.owner->context)->viPropertiesEnabled;
    const MgErr err = CheckRemote(request, allowed, "to get and/or set VI properties");
    return err || ref.IsOpen() ? err : MgErr{kErrNoVIRef};
}
static MgErr CheckMethod(const VIRef& ref, const MethodRequest& request, uint32_t flags) {
    constexpr uint32_t kRun = 1003, kRunAndDispose = 1127;
    const auto config = GetContextConfig(ref.owner->context);
    const bool calls = request.id == kRun || request.id == kRunAndDispose;
    // Running a VI needs both settings, other methods need viPropertiesEnabled alone. With
    // viCallsEnabled off, a remote request for method 1003 is refused, while one for another
    // method still passes unless its flags have kPropNotRemote.
    const bool allowed = !(flags & kPropNotRemote) && config->viPropertiesEnabled && (!calls || config->viCallsEnabled);
    const MgErr err = CheckRemote(request, allowed, "to do a forbidden call");
    return err || ref.IsOpen() ? err : MgErr{kErrNoVIRef};
}
static MgErr PreparePanel(VIRef& ref, uint32_t flags, std::string* errorText) {
    if (!(flags & kPropNeedsPanel)) return kErrNone;
    VirtualInstrument* const vi = ref.TargetVI();
    if (const MgErr err = LoadPanelHeap(*vi)) {
        uint8_t whyNot[256];
        // whyNot is a Pascal string: a length byte and up to 255 characters. The program gets
        // kErrNoPanel whatever the loader reported; the loader's reason survives in the text.
        GetErrorTextOrUnspecified(err, whyNot);
        AddServerText(errorText, kTextNoPanel, {PlaceOfVI(*vi)});
        *errorText += "\n" + PStrToStdString(whyNot);
        return kErrNoPanel;
    }
    ref.SetFlags(VIRef::kLoadedPanel);
    vi->flags6 |= vi6PanelIsReferred;
    return kErrNone;
}
void ClearAnswers(PropEntry* entries, int32_t count) {
    for (int32_t i = 0; i < count; i++)
        if (entries[i].flags & PropEntry::kRead && entries[i].data && entries[i].type)
            entries[i].type.ResetToDefaultData(entries[i].data);
}

// Loads the parts of the VI that a request needs. 1035: VIs of this kind don't have the property or method.
static MgErr PrepareVI(VIRef& ref, uint32_t flags, std::string* errorText) {
    constexpr struct {
        VITypes kind;
        uint32_t flag;
    } kKinds[] = {{kControlVI, 0x40}, {kGlobalVI, 0x80}, {kUnsupportedVI, 0x1000}};
    // A VI whose kind isn't in the table passes. For a global VI, flags of 0x40 alone give
    // kErrVIKind, since 0x80 is missing. The test comes before PreparePanel, so a refused request
    // loads no panel.
    for (const auto& [kind, flag] : kKinds)
        if (ref.TargetVI()->GetKind() == kind && !(flags & flag)) return kErrVIKind;
    return PreparePanel(ref, flags, errorText);
}

// Returns kErrNone even when entries fail: the first failure is in request.error, and errorIndex
// counts from 1. If the second of three entries fails, errorIndex is 2 and the first keeps its
// answer. Without kGoOnAfterErrors the second and third are cleared and the loop ends; with it
// just the second is cleared, and the third is still tried.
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
        // The flags belong to the single property, so check and loading run anew for each entry.
        // That also catches a reference that an earlier property has closed.
        const uint32_t flags = VIPropertyFlags(entry.id);
        MgErr err = CheckProperty(ref, request, flags);
        if (!err) err = PrepareVI(ref, flags, text);
        return err ? err : AccessVIProperty(ref, entry, request.program, text);
    });
}
MgErr ThisApp::VIDoMethod(VIRef& ref, MethodRequest& request) {
    const Held<VIRef> held(&ref);  // the method may release it
    const uint32_t flags = VIMethodFlags(request.id);
    MgErr err = CheckMethod(ref, request, flags);
    if (!err) err = PrepareVI(ref, flags, &request.errorText);
    // The :: picks the global function that does the work; without it the name would find this
    // member, which would call itself without end.
    if (!err) err = ::VIDoMethod(ref, request);
    // kErrInProgress is no failure: the method goes on, so its parameters stay as they are.
    if (err && err != kErrInProgress) ClearAnswers(request.parameters, request.count);
    return err;
}
MgErr ThisApp::AppAttrVector(uint32_t, VectorRequest& request) {
    const bool allowed = GetContextConfig(context)->appPropertiesEnabled;
    return AccessInTurn(request, [&](PropEntry& entry, std::string*) {
        const MgErr err = CheckRemote(request, allowed && !(AppPropertyFlags(entry.id) & kPropNotRemote),
                                      "to get or set an app property");
        return err ? err : AccessAppProperty(*this, entry);
    });
}
MgErr ThisApp::AppDoMethod(uint32_t, MethodRequest& request) {
    // Holds the application by itself and gets the request as an argument, so it needs neither
    // this nor the outer request. The settings in force when the method runs decide.
    const auto run = [own = Held<ThisApp>(this)](MethodRequest& its) {
        const RefsForCallee none(false);
        const bool allowed =
            GetContextConfig(own->context)->appPropertiesEnabled && !(AppMethodFlags(its.id) & kPropNotRemote);
        MgErr err = CheckRemote(its, allowed, "to do an app method");
        if (!err) err = ::AppDoMethod(*own, its);
        if (err && err != kErrInProgress) ClearAnswers(its.parameters, its.count);
        return err;
    };
    return RunInTurn(*this, IsSerialAppMethod(request.id), request, run);
}

// Other machines have the right to ask about projects when they may ask the application. Requests that open or run
// programs are refused by the objects themselves.
static MgErr CheckAsForApplication(const ThisApp& application, const ServerRequest& request) {
    const bool isAllowed =
        request.options & kLocalRequest || GetContextConfig(application.context)->appPropertiesEnabled;
    return isAllowed ? kErrNone : MgErr{kErrForbidden};
}
// A number that resolves to no reference gives false. Such a request goes to RunInTurn like an
// ordinary one, and the lambda answers kErrNoObject when it resolves the number itself.
static bool IsForCallee(uint32_t refnum) {
    const Held<ProjRef> ref = ResolveProjRef(refnum);
    return ref && ref->isForCallee;
}
MgErr ThisApp::ProjAttrVector(uint32_t refnum, VectorRequest& request) {
    return RunInTurn(*this, !IsForCallee(refnum), request, [own = Held<ThisApp>(this), refnum](VectorRequest& its) {
        return AccessInTurn(its, [&](PropEntry& entry, std::string*) {
            const Held<ProjRef> ref = ResolveProjRef(refnum);  // the property before may have closed the reference
            const MgErr err = ref ? CheckAsForApplication(*own, its) : MgErr{kErrNoObject};
            const RefsForCallee alike(ref && ref->isForCallee);
            return err ? err : TryMgErr([&] { return ref->AccessProperty(its, entry); });
        });
    });
}
MgErr ThisApp::ProjDoMethod(uint32_t refnum, MethodRequest& request) {
    return RunInTurn(*this, !IsForCallee(refnum), request, [own = Held<ThisApp>(this), refnum](MethodRequest& its) {
        // Held until the method returns, so a method that closes its own reference doesn't pull
        // the object away from under itself.
        const Held<ProjRef> ref = ResolveProjRef(refnum);
        const RefsForCallee alike(ref && ref->isForCallee);
        MgErr err = ref ? CheckAsForApplication(*own, its) : MgErr{kErrNoObject};
        if (!err) err = TryMgErr([&] { return ref->DoMethod(its); });
        if (err && err != kErrInProgress) ClearAnswers(its.parameters, its.count);
        return err;
    });
}
MgErr ThisApp::TargetAttrVector(uint32_t refnum, VectorRequest& request) {
    const Held<TargetRef> ref = ResolveTargetRef(refnum);
    // A target that is gone fails the whole request through the returned code; errors of single
    // properties end in request.error.
    if (!ref || ref->node.expired()) return kErrNoObject;
    return AccessInTurn(request, [&](PropEntry& entry, std::string*) {
        const MgErr err = CheckAsForApplication(*this, request);
        return err ? err : AccessTargetProperty(refnum, entry);
    });
}
MgErr ThisApp::TargetDoMethod(uint32_t refnum, MethodRequest& request) {
    MgErr err = CheckAsForApplication(*this, request);
    if (!err) err = DoTargetMethod(refnum, request, context);
    if (err) ClearAnswers(request.parameters, request.count);
    return err;
}
MgErr ThisApp::ReleaseVIRef(VIRef& ref) {
    return VIRefs::ReleaseHere(ref);
}

bool TypeCastCompatible(const TDImpPtr& target, const TDImpPtr& source) {
    constexpr uint32_t kOnlyOtherNames = 0x10;
    if (!target.IsQXObjRefnum() || !source.IsQXObjRefnum()) return false;
    // CmpTD gives a mask of differences, in which the bit 0x10 doesn't count: 0x10 fits at once,
    // while 0x12 would leave 0x2, and then the source's class must descend from the target's.
    // Swapping the arguments would turn the direction of the cast round.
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
    // With kInputIsBelow alone both tests must hold, so the target has to lie between the input
    // type and the VI's own class. If C descends from B and B from A, a reference of class C with
    // input A can be cast to B, but with input B not to A.
    if (fits && request.mode & kInputIsBelow && !(request.mode & kComparesInput))
        fits = TypeCastCompatible(input, request.target);
    // The target type may say what terminals the VI has.
    constexpr uint32_t kAsForCalls = 0xA1000028;
    const TDImpPtr& terminals = RefnumEltTD(request.target);
    // Zero from CmpTD means that the terminals agree. A target type without a function skips this
    // test.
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
        // std::erase says how many entries it removed. Zero means that the number isn't known
        // here, so a second release of the same number gets kErrBadArg.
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
    if (!object) return kErrNoObject;
    *type = ObjGetTDR(object);
    return *type ? kErrNone : kErrBadArg;
}
