#include <algorithm>
#include <iterator>
#include <map>

#include "IO/TagService.h"
#include "context/QXContext.h"
#include "editor/Documents.h"
#include "editor/RecentFiles.h"
#include "heapobjs/ObjectProperties.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/QXGuid.h"
#include "mgcore/StringUtils.h"
#include "qxrt/ObjectReferences.h"
#include "qxrt/References.h"
#include "server/AppCalls.h"
#include "server/AppRequests.h"
#include "server/Application.h"
#include "server/InternalCommands.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/ObjectClasses.h"
#include "vi/VI.h"
#include "vi/VIHierarchy.h"
#include "vi/VISet.h"
#include "windows/Selections.h"
#include "windows/Windows.h"

namespace {

using Call = AppCall;

MgErr DoNothing(const Call&) {
    return kErrNone;
}
MgErr NotSupported(const Call&) {
    return kErrNotSupported;
}
MgErr DataNotSupported(const Call&) {
    return kErrTypeNotSupported;
}

// For the application, and for others that run in this engine.

MgErr BringToFront(const Call&) {
    if (const WindHandle window = WActiveDocWind(0)) WBringToFront(window);
    return kErrNone;
}
MgErr OpenByName(const Call& call) {
    if (!call.given.Has(0)) return kErrNone;
    const std::string name = call.given.Text(1);
    const QXContext* const context =
        name.empty() ? QXContext::Find(call.application.context) : QXContext::FindByName(name);
    const Held<AppRefCore> found =
        context && !context->IsClosing() ? ApplicationOf(context->GetNumber()) : Held<AppRefCore>();
    const uint32_t refnum = found ? NewAppRef(*found) : 0;
    call.given.Give(0, static_cast<int32_t>(refnum));
    return refnum ? MgErr{kErrNone} : MgErr{kErrBadArg};
}

// For VIs and other documents.

MgErr GiveVIRef(const Call& call, MgErr err, const OpenRequest& open) {
    call.given.Give(0, err || !open.ref ? 0 : static_cast<int32_t>(open.ref->refnum));
    call.request.errorText = open.errorText;
    return err;
}
MgErr OpenVIByPath(const Call& call) {
    constexpr uint32_t kAsTool = 2317;
    const Path path = call.given.GetPath(1);
    if (!path) return kErrBadArg;
    OpenRequest open;
    open.open = kOpenNoDialogsAtAll | static_cast<uint32_t>(call.given.Number(2));
    const MgErr err = call.application.OpenVIRefByPath(path, open);
    if (!err && call.request.id == kAsTool) open.ref->VI()->flags2 |= vi2PartOfApplication;
    return GiveVIRef(call, err, open);
}
MgErr OpenVIByName(const Call& call) {
    if (!call.given.Has(0)) return kErrNone;
    QualifiedName name;
    if (MgErr err = name.SetFromString(call.given.Text(1).c_str())) return err;
    OpenRequest open;
    MgErr err = call.application.OpenVIRefByName(name, open);
    // A VI that is in memory in another context is loaded from the same file.
    for (const QXContext* const one : std::vector<QXContext*>(QXContext::All())) {
        if (err != kErrVINotInMemory) break;
        const LinkIdentity identity = LinkIdentity::Intern(name, one->GetNumber(), nullptr);
        const VirtualInstrument* const vi = identity.IsNull() ? nullptr : FindVIByIdentity(identity);
        const AutoPath path(vi ? PathRef(vi->Identity().GetPath()) : PathRef());
        if (!FIsAbsPath(path)) continue;
        open.errorText.clear();
        err = call.application.OpenVIRefByPath(path, open);
        break;
    }
    return GiveVIRef(call, err, open);
}
MgErr OpenItsDocument(const Call& call) {
    const Path path = call.given.GetPath(1);
    return path ? OpenDocument(PathRef(path), call.application.context, kOnlyOfferDocument) : MgErr{kErrBadArg};
}
MgErr GetRecent(const Call& call) {
    constexpr uint32_t kDocuments = 2076;
    const RecentFileList& list = GetRecentFiles(call.request.id == kDocuments ? kRecentFiles : kRecentProjects);
    std::vector<Path> paths;
    std::vector<AutoPath> held(list.Paths().begin(), list.Paths().end());
    for (const AutoPath& path : held) paths.push_back(path);
    if (call.given.Has(1))
        if (MgErr err = GivePaths(call.given.Value(1), paths)) return err;
    std::vector<std::string> names;
    if (!call.given.Has(2)) return kErrNone;
    const MgErr err = list.GetDisplayNames(&names);
    return err ? err : GiveTexts(call.given.Value(2), names);
}
// The names of resources of a class, as the drivers for that class list them; or the resource for one of the names.
MgErr ListIONames(const Call& call) {
    const bool isOfOne = call.request.id == 2092;
    const uint32_t server = isOfOne ? 4 : 3;
    if (!call.given.Has(0)) return kErrNone;
    QxVariant options;
    if (call.given.Has(server)) {
        const AutoDSHandle<LStrHandle> name(StdStringToLStrHandle(call.given.Text(server)));
        const LStrHandle text = name.Get();
        if (MgErr err = options.SetAttribute("appVIServer", &text, GetStringTDR())) return err;
    }
    TagNames names;
    const NameQuery query{call.application.context, call.given.Text(1), &options};
    const AutoDSHandle<LStrHandle> one(StdStringToLStrHandle(isOfOne ? call.given.Text(2) : ""));
    const MgErr err = isOfOne ? ResolveName(query, one.Get(), &names.names) : RequestNames(query, 0, &names);
    const MgErr given = GiveTexts(call.given.Value(0), err ? std::vector<std::string>() : ListNames(names));
    return given ? given : err ? MgErr{kErrBadArg} : kErrNone;
}
MgErr OpenRecent(const Call& call) {
    constexpr uint32_t kDocuments = 2096;
    OpenRecentFile(call.request.id == kDocuments ? kRecentFiles : kRecentProjects, uint32_t(call.given.Number(1)),
                   call.application.context);
    return kErrNone;
}

// Named values for all programs of the process.

std::map<std::string, QxVariant>& NamedValues() {
    static auto& values = *new std::map<std::string, QxVariant>;
    return values;
}
MgErr SetNamedValue(const Call& call) {
    const QxVariant* const value = call.given.Variant(2);
    const std::string name = call.given.Text(1);
    return name.empty() || !value ? MgErr{kErrBadArg} : NamedValues()[name].Copy(value);
}
MgErr GetNamedValue(const Call& call) {
    const auto found = NamedValues().find(call.given.Text(1));
    const bool isThere = found != NamedValues().end();
    QxVariant** const to = call.given.VariantHolder(2);
    const MgErr err = to ? QxVariant::CopyInto(isThere ? &found->second : nullptr, to) : MgErr{kErrNone};
    call.given.Give(0, isThere && !err);
    return err;
}
MgErr DeleteNamedValue(const Call& call) {
    return NamedValues().erase(call.given.Text(1)) ? MgErr{kErrNone} : MgErr{kErrBadArg};
}

// For types, texts and the clipboard.

MgErr IsSameObject(const Call& call) {
    const auto a = uint32_t(call.given.Number(1)), b = uint32_t(call.given.Number(2));
    call.given.Give(0, a && b && CompareQXObjRefs(a, b));
    return kErrNone;
}
MgErr CompareVariantTypes(const Call& call) {
    const auto typeOf = [&call](int32_t index) {  // an empty variant has a type, too
        const QxVariant* const its = call.given.Variant(index);
        return its && its->Type() ? its->Type() : GetVoidTDR();
    };
    if (!call.given.Has(0) || !call.given.Has(1) || !call.given.Has(2)) return kErrBadArg;
    call.given.Give(0, static_cast<int32_t>(typeOf(1).CmpTD(typeOf(2))));
    return kErrNone;
}
MgErr ConvertVariant(const Call& call) {
    const QxVariant *const from = call.given.Variant(1), *const type = call.given.Variant(2);
    QxVariant** const to = call.given.VariantHolder(0);
    if (!to || !from || !type || !type->Type()) return kErrBadArg;
    MgErr err = kErrNone;
    QXLocalValue value(type->Type(), &err);
    if (!err) err = value.InitDefault();
    if (!err) err = from->GetContents(value.data, type->Type());
    return err ? err : QxVariant::SetTypedValueInHolder(value.data, type->Type(), to);
}
MgErr GetClipboard(const Call& call) {
    if (!call.given.Has(0)) return kErrNone;
    AutoDSHandle<LStrHandle> text(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
    if (!text) return kErrNoMemory;
    if (MgErr err = TGetClipboard(text.Get())) return err;
    std::string words;
    QXDataPtr{GetStringTDR(), text.Var()}.GetString(&words);
    return call.given.Give(0, words);
}
MgErr SetClipboard(const Call& call) {
    QXLocalValue text(GetStringTDR());
    if (MgErr err = text.SetString(call.given.Text(1))) return err;
    return TSetClipboard(*static_cast<LStrHandle*>(text.data));
}
MgErr GetClassName(const Call& call) {
    const char* const name = QXObjClassName(call.given.Number(1));
    return name ? call.given.Give(0, std::string(name)) : MgErr{kErrBadArg};
}
MgErr MakeGuid(const Call& call) {
    QXGuidType guid;
    QXGuidGenerate(&guid);
    return call.given.Give(0, GuidToBracedText(guid));
}
MgErr GiveNothing(const Call& call) {
    return call.given.Give(0, std::string());
}

MgErr RunInternalCommand(const Call& call) {
    constexpr size_t kLongestName = 99;
    const std::string name = call.given.Text(1);
    if (!call.given.Has(1) || !call.given.Has(2) || name.size() > kLongestName) return kErrBadArg;
    return ExecuteNamedAction(name.c_str(), call.given.Variant(2), call.given.VariantHolder(0), 0);
}

struct Method {
    uint16_t id;
    MgErr (*run)(const Call& call);
};
// The methods by number. Methods that are in no table are for editors.
constexpr Method kMethods[] = {
    {2014, BringToFront},        {2019, DoNothing},          {2022, RunInternalCommand}, {2030, GetPanelLoad},
    {2033, OpenRemotePanel},     {2034, GetPanelLoad},       {2039, DoNothing},          {2046, IsSameObject},
    {2050, CloseRemotePanel},    {2051, ControlRemotePanel}, {2052, ControlRemotePanel}, {2066, OpenByName},
    {2076, GetRecent},           {2077, DoNothing},          {2091, ListIONames},        {2092, ListIONames},
    {2096, OpenRecent},          {2111, SetNamedValue},      {2112, GetNamedValue},      {2113, DeleteNamedValue},
    {2127, CompareVariantTypes}, {2129, GetClipboard},       {2130, SetClipboard},       {2131, GetRecent},
    {2132, OpenRecent},          {2134, ImportTextsOfVIs},   {2156, GetClassName},       {2207, MakeGuid},
    {2305, OpenVIByPath},        {2316, OpenItsDocument},    {2317, OpenVIByPath},       {2327, ReconfigureWebServer},
    {2328, DoNothing},           {2338, DataNotSupported},   {2339, DataNotSupported},   {2355, DoNothing},
    {2358, ConvertVariant},      {2399, DoNothing},          {2409, NotSupported},       {2418, DoNothing},
    {2419, GiveNothing},         {2420, OpenVIByName},
};
constexpr uint32_t kFirst = 2005, kLast = 2474;

}  // namespace

void ForgetNamedValues() {
    NamedValues().clear();
}

uint32_t AppMethodFlags(uint32_t method) {
    constexpr uint16_t kForAll[] = {2014, 2019, 2041, 2053, 2054, 2056, 2107, 2138, 2143, 2144, 2158,
                                    2180, 2182, 2183, 2184, 2188, 2198, 2330, 2375, 2376, 2384, 2388,
                                    2396, 2416, 2423, 2430, 2436, 2441, 2445, 2448, 2453, 2459, 2460};
    const bool isForAll = std::binary_search(std::begin(kForAll), std::end(kForAll), method);
    return kPropWhileRunning | (isForAll ? 0 : uint32_t{kPropNotRemote});
}

bool IsSerialAppMethod(uint32_t method) {
    static constexpr uint16_t kOpening[] = {2067, 2069, 2085, 2190, 2200, 2201, 2202, 2402, 2457, 2474};
    return std::ranges::binary_search(kOpening, method);
}

MgErr AppDoMethod(ThisApp& application, MethodRequest& request) {
    for (const AppMethod found : {FindContextMethod(request.id), FindFileMethod(request.id), FindToolMethod(request.id),
                                  FindProjectMethod(request.id), FindSceneMethod(request.id)})
        if (found) return TryMgErr([&] { return found({application, request, MethodParameters(request)}); });
    const Method* const found =
        std::ranges::lower_bound(kMethods, request.id, {}, [](const Method& one) -> uint32_t { return one.id; });
    if (found != std::end(kMethods) && found->id == request.id)
        return TryMgErr([&] { return found->run({application, request, MethodParameters(request)}); });
    if (request.id >= kFirst && request.id <= kLast) return kErrNotServed;
    DbgMsg(kDWarn) << "AppDoMethod: bad selector: " << request.id;
    return kErrNoMethod;
}
