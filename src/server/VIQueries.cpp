// Methods for a VI itself, its texts, and the library to which it belongs.
#include <algorithm>

#include "actions/Requests.h"
#include "context/QXTarget.h"
#include "context/TargetPlatform.h"
#include "editor/Quit.h"
#include "libraries/QXLibrary.h"
#include "linker/InstanceVIs.h"
#include "linker/LinkRef.h"
#include "linker/VILinkObj.h"
#include "linker/VISignatures.h"
#include "mgcore/MemoryManager.h"
#include "panel/PanelLoading.h"
#include "qxrt/References.h"
#include "server/AppCalls.h"
#include "server/ReferencesPriv.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDContainer.h"
#include "translation/VIStringsImport.h"
#include "undo/Transactions.h"
#include "vi/VI.h"
#include "vi/VIDependencies.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "vi/VIState.h"

// True when other references reserve the VI: calls through them may be under way, or change the VI.
static bool IsReservedElsewhere(const VIRef& ref) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    const auto known = its.vis.find(ref.VI());
    return known != its.vis.end() &&
           std::any_of(known->second.refs.begin(), known->second.refs.end(),
                       [&](const VIRef* other) { return other != &ref && other->GetReservation(); });
}
MgErr ImportVIStrings(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    VirtualInstrument& vi = *ref.VI();
    if (ref.GetReservation() != VIRef::kForEditing &&
        (!IsReservable(vi) || vi.GetExecState() > kVIIsIdle || IsReservedElsewhere(ref)))
        return kErrNotInThisState;
    const Path strings = given.GetPath(1), log = given.GetPath(3);
    if (!strings) return kErrMissingParameter;
    if (log && PathRef(strings).Compare(PathRef(log), PathRef::kExact)) return kErrBadArg;
    if (!vi.GetFPHeap())
        if (const MgErr err = LoadPanelHeap(vi)) return err;  // undoing the import needs the panel
    VIActionRecord record;
    record.stringsFile = strings;
    record.logFile = log;
    record.options = given.Bool(2);
    record.err = kErrNotInThisState;  // the error when another request is on its way
    VIDoit(&vi, kImportStringsAction, record);
    return record.err;
}

// Imports a file with texts for several VIs, which must be at rest. Gives an error cluster for each VI.
MgErr ImportTextsOfVIs(const AppCall& call) {
    const Path strings = call.given.GetPath(2);
    const UHandle* const refnums = call.given.Numbers(1, sizeof(uint32_t));
    if (!refnums || !strings) return kErrMissingParameter;
    if (!*refnums) return kErrNone;
    const auto* const list = reinterpret_cast<const uint32_t*>(**refnums);
    const std::vector<uint32_t> vis(list + 1, list + 1 + std::max(int32_t(list[0]), 0));
    StringsImporter importer;
    Path log = call.given.GetPath(4);
    // The log would overwrite the texts.
    if (log && PathRef(strings).Compare(PathRef(log), PathRef::kExact)) log = nullptr;
    if (const MgErr err = importer.Open(strings, log, call.given.Bool(3))) return err;
    QXDataPtr errors = call.given.Value(5);
    if (errors.data && (!errors.type.IsArray() || !GetEltTDRFromContainer(errors.type).IsErrorCluster(true)))
        return kErrBadArg;
    if (errors.data)
        if (const MgErr err = errors.SetArraySize(int32_t(vis.size()))) return err;
    for (size_t i = 0; i < vis.size(); i++) {
        const Held<VIRef> ref = ResolveVIRef(vis[i]);
        const bool isHere = ref && ref->IsOpen() && (!ref->owner || ref->owner->IsLocal());
        MgErr err = !isHere ? MgErr{1026} : ref->VI()->Execution().IsRunning() ? MgErr{1000} : MgErr{kErrNone};
        std::string source = isHere ? GetVIDisplayName(ref->VI()) : std::string();
        if (!err) {  // the panel may be closed while its errors are shown
            const ObjOperationScope operation(ref->VI()->GetFPHeap());
            const StringsImport result = importer.Import(*ref->VI());
            err = result.error ? MgErr(result.error) : result.loading;
            if (!result.text.empty()) source = result.text + "\n\n" + source;
        }
        if (!errors.data) continue;
        const QXDataPtr cluster = errors.Element(int32_t(i));
        *static_cast<uint8_t*>(cluster.Element(0).data) = err != 0;
        cluster.Element(1).SetInt32(err);
        cluster.Element(2).SetString(source);
    }
    return importer.Finish();
}

MgErr GetCompilePlaces(VIRef&, MethodRequest& request) {
    const MethodParameters given(request);
    given.Give(0, 2);
    given.Give(1, false);
    return kErrNone;
}
MgErr LetVIBePurged(VIRef& ref, MethodRequest&) {
    LetPanelGoWithOthers(*ref.VI());
    PostPurgeTestSet();
    return kErrNone;
}

// The parts of a VI.

// Gives the bytes of the VI's file, in the form for machines like this one.
MgErr GetFlatVI(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    if (!given.Has(1)) return kErrNone;
    constexpr int32_t kThisSystem = 19, kThisProcessor = 9;
    const uint32_t platform = PlatformCodeFor(static_cast<uint32_t>(given.Number(3, kThisSystem)),
                                              static_cast<uint32_t>(given.Number(4, kThisProcessor)));
    if (platform != GetOwnPlatform().GetCode()) return kErrNotSupported;  // there is no compiler for other machines
    AutoDSHandle<> bytes;
    const MgErr err = FlattenVIForTarget(*ref.VI(), platform, bytes.Var());
    return err ? err
               : given.Give(1, std::string(reinterpret_cast<const char*>(*bytes.Get()), DSGetHandleSize(bytes.Get())));
}
MgErr GetDependencies(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    if (!given.Has(1) && !given.Has(2)) return kErrNone;
    LinkObj* const object = ref.VI()->linkObj;
    if (!object) return kErrNone;
    DependencyOptions options;
    options.root = given.Bool(3);
    options.others = given.Number(6) != 2;
    options.missing = given.Bool(7);
    options.deep = given.Bool(9, true);
    options.unsupported = given.Bool(10, true);
    options.globals = given.Bool(11, true);
    options.controls = given.Bool(12, true);
    options.standard = given.Bool(13, true);
    options.hidden = given.Bool(16);
    std::set<LinkIdentity> found;
    if (MgErr err = GetVIDependencies(*object, options, &found, nullptr)) return err;
    std::vector<std::string> names;
    std::vector<Path> paths;
    for (const LinkIdentity& one : found) {
        names.push_back(one.GetDisplayString());
        paths.push_back(one.GetPath());
    }
    const MgErr err = given.Has(1) ? GiveTexts(given.Value(1), names) : MgErr{kErrNone};
    return err || !given.Has(2) ? err : GivePaths(given.Value(2), paths);
}

// Opens a VI that was made from this one, and lies in its file.
MgErr OpenInstanceVI(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    given.Give(0, 0);
    const LinkIdentity instance = GetInstanceVIIdentity(ref.VI()->Identity(), given.Text(1));
    if (instance.IsNull()) return kErrNotFound;
    OpenRequest open;
    open.options = request.options;
    VirtualInstrument* const vi = FindVIByIdentity(instance);
    const MgErr err = vi          ? OpenVIRefCore(*vi, open)
                      : ref.owner ? ref.owner->OpenVIRefByPath(instance.GetPath(), open)
                                  : kErrNotFound;
    if (!err && open.ref) given.Give(0, static_cast<int32_t>(open.ref->refnum));
    return err;
}

// Methods for libraries.

static void CollectVIs(const LibraryItem& folder, std::vector<const LibraryItem*>* found) {
    for (const auto& item : folder.GetChildren()) {
        if (item->kind == LibraryItemKind::kVI && item->member) found->push_back(item.get());
        CollectVIs(*item, found);
    }
}
static const LibraryItem* FindItemOf(const VirtualInstrument& vi) {
    const QXLibrary* const library = GetOwningLibrary(vi);
    return library && vi.linkObj ? library->FindMember(*vi.linkObj) : nullptr;
}
// Opens the VI before this one in its library, or the one behind it; the first VI follows the last one.
MgErr OpenLibraryNeighbour(VIRef& ref, MethodRequest& request) {
    constexpr uint32_t kPrevious = 1150;
    const MethodParameters given(request);
    if (!given.Has(0)) return kErrNone;
    given.Give(0, static_cast<int32_t>(ref.refnum));
    const LibraryItem* const own = FindItemOf(*ref.VI());
    if (!own) return kErrNone;
    std::vector<const LibraryItem*> members;
    CollectVIs(own->library.root, &members);
    const auto at = std::find(members.begin(), members.end(), own);
    if (at == members.end()) return kErrNone;
    const size_t count = members.size(), step = request.id == kPrevious ? count - 1 : 1;
    const LibraryItem* const next = members[(size_t(at - members.begin()) + step) % count];
    OpenRequest open;
    open.options = request.options;
    if (request.options & kLocalRequest) open.open = ref.Options() & kOpenTrusted;
    const MgErr err =
        ref.owner ? ref.owner->OpenVIRefByPath(next->member->GetIdentity().GetPath(), open) : kErrNoAppRef;
    given.Give(0, err || !open.ref ? 0 : static_cast<int32_t>(open.ref->refnum));
    return err;
}

MgErr GetLibraryAccess(VIRef& ref, MethodRequest& request) {
    enum Access : int32_t { kPrivate = 0, kNoLibrary = 1, kPublic = 2 };
    const LibraryItem* const item = FindItemOf(*ref.VI());
    const ItemScope scope = item ? item->GetScope() : ItemScope::kNone;
    MethodParameters(request).Give(0, int32_t{scope == ItemScope::kPublic    ? kPublic
                                              : scope == ItemScope::kPrivate ? kPrivate
                                                                             : kNoLibrary});
    return kErrNone;
}
MgErr GetContainingLibrary(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    const QXLibrary* const library = GetOwningLibrary(*ref.VI());
    given.Give(0, library != nullptr);
    return given.Give(1, library ? library->GetIdentity().GetDisplayString() : std::string());
}

MgErr GetSignatureDigest(VIRef& ref, MethodRequest& request) {
    constexpr uint32_t kOfSecondSignatures = 1077;
    UHandle* const digest = MethodParameters(request).Numbers(3, 1);
    return CalcVIHierarchySignatureOfVI(
        ref.VI(), reinterpret_cast<LStrHandle*>(digest),
        request.id == kOfSecondSignatures ? VISignatureKind::kSecond : VISignatureKind::kFirst);
}
