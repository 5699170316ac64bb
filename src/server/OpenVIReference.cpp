// Opens references to VIs: to a VI in memory, by its name, or by its path, from which it is loaded.
#include "context/ContextConfig.h"
#include "context/QXContext.h"
#include "libraries/QXLibrary.h"
#include "linker/ExplainVI.h"
#include "linker/FileKind.h"
#include "linker/LoadState.h"
#include "linker/NameClash.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/PathRef.h"
#include "qxrt/Files.h"
#include "saveload/LoadInstrument.h"
#include "server/Above.h"
#include "server/AccessLists.h"
#include "server/Application.h"
#include "server/ReferencesPriv.h"
#include "server/ServerTexts.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDFunction.h"
#include "typedesc/ObjectClasses.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

namespace {

MgErr CheckOptions(const VirtualInstrument& vi, uint32_t options) {
    const uint32_t background = options & kOpenRunsInBackground;
    if (background == kOpenRunsInBackground) return kErrForgetAndCollect;
    if (background && options & kOpenForCalls) return kErrBackgroundReserved;
    if (options & kOpenSharedClones && !(vi.IsReentrant() && (background || vi.flags & viUsesClonePool)))
        return kErrSharesNoClones;
    if (!(options & kOpenAnyKind) && !(vi.flags3 & vi3Clone)) {
        constexpr uint32_t kKinds = 1u << kStandardVI | 1u << kGlobalVI | 1u << kControlVI | 1u << 7 |
                                    1u << kSubSystemVI | 0x1F << kUnsupportedVI;
        if (vi.GetKind() >= kVITypes || !(kKinds >> vi.GetKind() & 1)) return kErrVIKind;
    }
    return options & kOpenForCalls && !vi.IsReentrant() ? MgErr{kErrNotReentrant} : MgErr{kErrNone};
}

// The rights that the libraries of a VI withhold from the opener of a reference.
uint32_t AccessFlagsFor(const OpenRequest& request, const VirtualInstrument& vi) {
    if (request.open & kOpenStatic) return 0;
    if (IsVIAccessDenied(request.opener, vi)) return VIRef::kIsRefused;
    const LinkObj* const opener = request.opener ? request.opener->GetMasterVI()->linkObj : nullptr;
    for (const QXLibrary* its = GetOwningLibrary(vi); its; its = its->GetOwner()) {
        const QXLibrary* const owner = its->GetOwner();
        const LibraryItem* const item = owner ? owner->FindMember(*its) : nullptr;
        if (item && item->GetScope() == ItemScope::kProtected && !owner->MayUse(ItemScope::kProtected, opener))
            return VIRef::kIsRestricted;
    }
    return 0;
}

// Finds the terminals that a reference's type tells; null for a type without terminals. 1031: the type is for
// references to other things.
MgErr TerminalsOf(const TDImpPtr& type, const VirtualInstrument& vi, TDImpPtr* terminals) {
    *terminals = type.IsFunction() ? type : TDImpPtr();
    if (!type || type.IsFunction()) return kErrNone;
    if (!type.IsQXObjRefnum() ||
        !QXObjClassIsA(static_cast<int32_t>(GetVIServerClass(vi)), static_cast<int32_t>(type.OMIdKind())))
        return kErrOtherTerminals;
    const TDImpPtr& element = RefnumEltTD(type);
    if (element.IsFunction()) *terminals = element;
    return kErrNone;
}

// Decides whether the reference is strict; a strict one is reserved for calls at once.
MgErr CheckType(OpenRequest& request, const VirtualInstrument& vi, bool* isStrict) {
    *isStrict = false;
    TDImpPtr terminals;
    if (const MgErr err = TerminalsOf(request.type, vi, &terminals)) return err;
    if (!terminals) return kErrNone;
    constexpr uint32_t kAsForCalls = 0xA1000028;
    const TDImpPtr& pane = vi.Settings().conPaneType;
    if (const uint32_t difference = terminals.CmpTD(pane, kAsForCalls)) {
        if (difference == kTDPaneDiffers && FunctionPaneInfo(terminals) != FunctionPaneInfo(pane))
            AddServerText(&request.errorText, kTextOtherPattern, {});
        return kErrOtherTerminals;
    }
    *isStrict = !(request.open & kOpenNotStrict);
    return kErrNone;
}

// True for names with a slash or a zero: the access list and the file system would read them differently.
bool HasOddNames(const PathRef& path) {
    for (int32_t i = 0; i < static_cast<int32_t>(path.Depth()); i++)
        if (path.ItemAt(i).find_first_of(std::string_view("/\0", 2)) != std::string::npos) return true;
    return false;
}

// True for another way to a file that an entry forbids by its name or place: a link, or /proc/self/root. An entry
// behind that one can allow the way.
bool LeadsToForbidden(uint64_t context, Path path) {
    AutoPath file;
    if (FGetCanonicalPath(path, file.Var()) || PathRef(path).Compare(PathRef(file), PathRef::kExact)) return false;
    const VIAccessList list = BuildVIAccessList(GetContextConfig(context)->viAccess);
    const VIAccessEntry* const entry = VIAccessLookup(list, PathRef(file).ElementName(), file);
    return entry && !(entry->kindFlags & kAccessAllows) &&
           entry > VIAccessLookup(list, PathRef(path).ElementName(), path);
}

MgErr CheckExported(uint64_t context, const std::string& name, Path path, const OpenRequest& request) {
    if (request.options & kLocalRequest || request.open & kOpenTrusted) return kErrNone;
    if (FIsAPath(path) && HasOddNames(PathRef(path))) return kErrForbidden;
    if (FIsAbsPath(path) && LeadsToForbidden(context, path)) return kErrForbidden;
    return IsExportedVI(context, name, path) ? MgErr{kErrNone} : MgErr{kErrForbidden};
}
// Other machines may have the right to see the VI, but not to call it.
MgErr CheckCalls(const VirtualInstrument& vi, const OpenRequest& request) {
    const bool allowed = request.options & kLocalRequest || request.open & kOpenTrusted ||
                         GetContextConfig(ContextOfVI(&vi))->viCallsEnabled;
    return allowed ? MgErr{kErrNone} : MgErr{kErrForbidden};
}

}  // namespace

bool IsExportedVI(uint64_t context, const std::string& name, Path path) {
    const auto config = GetContextConfig(context);
    const bool isServed = config->viCallsEnabled || config->viPropertiesEnabled;
    return isServed && VIAccessAllowed(BuildVIAccessList(config->viAccess), name, path);
}

MgErr OpenVIRefCore(VirtualInstrument& vi, OpenRequest& request) {
    request.ref = {};
    const uint32_t options = request.open;
    const LinkIdentity& listed = vi.GetMasterVI()->Identity();  // access lists don't know the names of clones
    if (const MgErr err = CheckExported(listed.GetContext(), listed.GetDisplayString(), listed.GetPath(), request))
        return err;
    if (const MgErr err = CheckOptions(vi, options)) return err;
    if (options & kOpenOwnRef) {
        request.ref = VIRefs::OwnRef(&vi);
        return request.ref ? kErrNone : MgErr{kErrNoMemory};
    }
    MgErr err = kErrNone;
    const uint32_t access = AccessFlagsFor(request, vi);
    if (access && (request.type.IsFunction() || RefnumEltTD(request.type).IsFunction() || options & kOpenForCalls))
        return access == VIRef::kIsRefused ? kErrNoAccess : kErrRestricted;
    const uint32_t flags = access | (options & kOpenInternal ? uint32_t{VIRef::kKeptByEngine} : 0) |
                           (options & kOpenSharedClones ? uint32_t{VIRef::kCallsOwnMemory} : 0);
    const Held<VIRef> ref = VIRefs::New(&err, &vi, flags, options);
    if (err) return err;
    bool isStrict = false;
    err = CheckType(request, vi, &isStrict);
    if (!err && isStrict) ref->SetFlags(VIRef::kIsStrict);
    if (!err && isStrict) err = CheckCalls(vi, request);
    if (!err && !isStrict && options & kOpenRunsInBackground) err = kErrBackgroundNotStrict;
    if (!err && (isStrict || options & (kOpenForCalls | kOpenReserve))) err = ref->SetReservation(VIRef::kForCalls);
    if (err) {
        VIRefs::CloseRef(*ref);
        VIRefs::Release(*ref);
        return err;
    }
    request.ref = ref;
    return kErrNone;
}

static MgErr OpenInMemory(VirtualInstrument& vi, OpenRequest& request) {
    if (!(request.open & kOpenAnyVI) && vi.flags7 & vi7TemplateCopy) return kErrNotOpenable;
    return OpenVIRefCore(vi, request);
}

// Finds a clone by its name, which call chains tell. Only its master knows it.
static VirtualInstrument* FindClone(const LinkIdentity& identity) {
    QualifiedName name;
    if (name.Assign(identity.GetQualifiedName()) || name.Size() < 2) return nullptr;
    name.Remove(name.Size() - 1);
    const LinkIdentity master = identity.WithQualifiedName(name);
    VirtualInstrument* vi = master.IsNull() ? nullptr : FindVIByIdentity(master);
    while (vi && vi->Identity() != identity) vi = vi->NextClone();
    return vi;
}
static MgErr FindVIByName(uint64_t context, const QualifiedName& name, OpenRequest& request) {
    const LinkIdentity identity = LinkIdentity::Intern(name, context, nullptr);
    VirtualInstrument* vi = identity.IsNull() ? nullptr : FindVIByIdentity(identity);
    if (!vi) vi = FindClone(identity);
    if (!vi || vi->flags3 & vi3DisposingVI || vi->flags6 & vi6IsBeingLoaded) return kErrVINotInMemory;
    return OpenInMemory(*vi, request);
}
MgErr ThisApp::OpenVIRefByName(const QualifiedName& name, OpenRequest& request) {
    if (!name.Size()) return kErrBadArg;
    const QXContext* const its = QXContext::Find(context);
    const MgErr err = !its || its->IsClosing() ? MgErr{kErrAppCloses} : FindVIByName(context, name, request);
    if (err && err != kErrInProgress) {
        std::string text;
        name.ToString(&text);
        AddServerText(&request.errorText, err == kErrVINotInMemory ? kTextNotInMemory : kTextNameNotOpened, {text});
    }
    return err;
}

PathRef FullPathFor(Path path, const VirtualInstrument* caller) {
    if (FIsAbsPath(path)) return PathRef(path);
    const Path own = caller ? caller->Identity().GetPath() : nullptr;
    if (FIsAbsPath(own)) return PathRef(own).Parent().Append(PathRef(path));
    const AutoPath application{PathRef()};
    FAppPath(application);
    return PathRef(application.Get()).Append(PathRef(path));
}

// *whyNot: the reason why the VI can't run, where more is known than the error.
static MgErr FindOrLoadVI(uint64_t context, Path path, OpenRequest& request, std::string* whyNot) {
    // Checked before the VI is loaded, too: loading can do much.
    MgErr err = CheckExported(context, PathRef(path).ElementName(), path, request);
    if (err) return err;
    const LinkIdentity identity = IdentityOfVIFile(path, context);
    if (identity.IsNull()) return kErrNoMemory;
    bool wasInMemory = false;
    // The program gets the error. Dialogs only show when it asks for them.
    uint64_t flags = request.open & kOpenShowDialogs ? 0 : uint64_t{kLoadQuietly};
    if (request.open & kOpenNoProgress) flags |= kLoadWithoutProgress;
    // Each reference to a template gets a copy of its own. Built applications have the template itself in memory from
    // the start: unless somebody needs it, it makes room.
    if (IsTemplateFile(identity.GetName()) && !(request.open & kOpenAnyVI)) {
        flags |= kLoadSourceOnly;
        if (VirtualInstrument* const own = FindMasterVIByIdentity(identity)) CloseVI(*own);
    }
    VirtualInstrument* const vi = LoadVIByIdentity(identity, flags, &err, &wasInMemory, nullptr, whyNot);
    if (!vi) return err ? err : MgErr{kErrNotFound};
    // The VI was found by its name, or by the name in its file, but has another path.
    if (HidesOtherFile(vi->Identity(), PathRef(path))) {
        AddServerText(whyNot, kTextNameIsTaken, {PlaceOfVI(*vi)});
        if (!wasInMemory) CloseVI(*vi);
        return kErrNameIsTaken;
    }
    {
        const VIHold hold(*vi);  // otherwise a refused reference would free the VI
        err = OpenInMemory(*vi, request);
        if (!err) return TellDebuggerOfOpenedVI(*vi, request.ref->refnum, request.pending);
        if (err == kErrNotExecutable) *whyNot = ExplainWhyVINotRunnable(*vi);
        if (err == kErrNotInThisState) AddServerText(whyNot, kTextIsInUse, {PlaceOfVI(*vi)});
    }
    if (!wasInMemory) CloseVI(*vi);
    return err;
}
MgErr ThisApp::OpenVIRefByPath(Path path, OpenRequest& request) {
    if (!path) return kErrBadArg;
    std::string whyNot;
    const QXContext* const its = QXContext::Find(context);
    const MgErr err = !its || its->IsClosing() ? MgErr{kErrAppCloses} : FindOrLoadVI(context, path, request, &whyNot);
    if (err && err != kErrInProgress)
        AddServerText(&request.errorText, err == kErrNotFound ? kTextNoFile : kTextPathNotOpened, {TextOfPath(path)});
    if (err && !whyNot.empty()) request.errorText += "\n" + whyNot;
    return err;
}
