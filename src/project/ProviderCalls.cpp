// Properties and methods of projects and items for which the providers are asked.
#include <deque>
#include <functional>

#include "context/QXContext.h"
#include "libraries/ItemTypeNames.h"
#include "project/ComObject.h"
#include "project/DeploymentModel.h"
#include "project/PluginPrograms.h"
#include "project/ProjectModel.h"
#include "project/ProjectRefsPriv.h"
#include "project/ProjectTexts.h"
#include "project/ProjectUtils.h"
#include "project/ProviderRefs.h"
#include "qxrt/References.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "vi/VI.h"
#include "wuq_shared/osdep/WideStr.h"

namespace {

// Takes over texts of a module, and frees them.
std::vector<std::string> TakeTexts(uint32_t count, wchar_t** texts) {
    // A null array gives an empty list even if the count isn't 0. Each string is taken over before
    // the array that holds the pointers is freed.
    std::vector<std::string> taken;
    for (uint32_t i = 0; texts && i < count; i++) taken.push_back(TakeWideStr(texts[i]));
    ZDFree(texts);
    return taken;
}
MgErr GivePathTexts(const QXDataPtr& array, const std::vector<std::string>& texts) {
    // The raw paths below come from these holders, so the holders must live until GivePaths has
    // returned. A deque leaves its elements in place as it grows, so a path that was already taken
    // isn't disturbed by the next one.
    std::deque<AutoPath> held;
    std::vector<Path> paths;
    for (const std::string& text : texts)
        paths.push_back(held.emplace_back(PathRef(text, PathRefFormatPlatformIndependent())).Get());
    return GivePaths(array, paths);
}
std::string TextOf(Path path) {
    return path ? PathRef(path).ToString() : std::string();
}

// Calls visit for each provider that has the interface, until it answers false.
template <class Face>
void VisitFaces(CProject& project, const InterfaceId& id, const std::function<bool(Face& face)>& visit) {
    // A provider that couldn't be made, or that lacks the interface, counts as "go on", so visit
    // is only called with a real face. The result of VisitProviders is dropped: if the providers
    // can't be listed, visit is simply not called, and callers keep the values they started with.
    VisitProviders(project.GetOrvel(), [&](HResult, IUnknown* provider, const QXGuidType&) {
        const InterfaceRef<Face> face(provider ? QueryFor<Face>(provider, id) : nullptr);
        return !face || visit(*face.Get());
    });
}

MgErr GiveProviders(const ItemPropertyCall& call) {
    std::vector<uint32_t> refnums;
    // The first provider that can't be made ends the list, and those before it are still given: of
    // A, a failure and C, only A gets a refnum.
    VisitProviders(call.item.GetOrvel(), [&](HResult, IUnknown* provider, const QXGuidType&) {
        if (provider) refnums.push_back(NewProviderRefnum(call.application, provider));
        return provider != nullptr;
    });
    return GiveRefnums(call.Value(), refnums);
}

// The names of everything that the wizards of all providers can make.
MgErr GiveWizardNames(const ItemPropertyCall& call) {
    constexpr QXGuidType kNewWizards = MakeGuid(0x69B8554C, 0x5EFA, 0x55D7, 0x89F977C197C3CB1E);
    std::vector<std::string> names;
    IpzOrvel4* const framework = call.item.GetOrvel();
    // Holds the framework object for the whole loop, since the calls into providers below could
    // otherwise lead to its release while it is in use. If it is null, the list of providers stays
    // empty and the loop body, which uses the pointer without a test, doesn't run.
    const auto keeps = InterfaceRef<IpzOrvel4>::Share(framework);
    GuidArray providers;
    if (framework) framework->GetProvidersForCategory(&kNewWizards, 1, &providers.guids, &providers.count);
    for (const QXGuidType& id : providers) {
        // The record names the provider by its id and the wizard category as its type; binding to
        // it gives the object that may have the wizard interface.
        const ItemIdentifier record(id, kNewWizards);
        InterfaceRef<IUnknown> object;
        // A provider that can't be bound, has no wizard interface or fails to list its entries is
        // passed over, so the names of the others are still given.
        if (framework->BindToItem(&record, object.Var()) < 0) continue;
        const InterfaceRef<IpzCreateNewWizard> wizard(
            QueryFor<IpzCreateNewWizard>(object.Get(), kIpzCreateNewWizardId));
        uint32_t count = 0;
        NewItemEntry* entries = nullptr;
        if (!wizard || wizard->GetEntries(kNewWizards, &count, &entries) < 0) continue;
        // The names have to be taken out of the entries before the array itself is freed.
        for (uint32_t i = 0; entries && i < count; i++) names.push_back(TakeWideStr(entries[i].name));
        ZDFree(entries);
    }
    return GiveTexts(call.Value(), names);
}

// Gives a reference to the application on a device, which is found by its type and name.
MgErr GiveDevice(const ItemMethodCall& call) {
    QXContext* context = nullptr;
    const MgErr err = call.item.GetProject()->GetTargetExeContext(call.given.Text(1), call.given.Text(2), &context);
    if (err) return err;
    // The refnum is made while the reference that came with the context is still held; that
    // reference is given back only afterwards. It must also be given back when the caller doesn't
    // want the output.
    if (call.given.Has(0)) call.given.Give(0, static_cast<int32_t>(NewContextRefnum(context)));
    context->ReleaseRef();
    return kErrNone;
}

// Calls of build providers. The newer interface also takes a machine and a second path.
struct BuildCall {
    // One record serves the calls to all providers. The id, target and paths are input and stay
    // the same, while the remaining fields collect the answers.
    uint32_t id;
    IqxProjectItem* target;
    // Borrowed from the holders in AskBuilders, which must outlive the visit.
    const wchar_t *second, *path;
    // Grows with each provider's answer, whereas isDone and text are overwritten, so the last
    // provider that sets them decides.
    std::vector<std::string> texts;
    uint32_t isDone = 0;
    std::string text;
};
// The extra arguments come first in every call. For the older interface the pack is empty, giving
// GetPaths(path, ...); for the newer one it holds two values, giving GetPaths(target, second,
// path, ...). So one body serves both interfaces.
template <class Face, class... First>
void AskForBuild(Face& face, BuildCall* call, First... first) {
    constexpr uint32_t kPaths = 0x2710901C, kPathsAndState = 0x2710901E;
    uint32_t count = 0;
    if (call->id == kPaths || call->id == kPathsAndState) {
        wchar_t **texts = nullptr, *text = nullptr;
        const HResult result = call->id == kPaths
                                   ? face.GetPaths(first..., call->path, &count, &texts)
                                   : face.GetPathsAndState(first..., call->path, &count, &texts, &call->isDone, &text);
        // Taken before the result is looked at, so that an array which came with a failure is
        // freed too. Its texts are then dropped.
        const std::vector<std::string> taken = TakeTexts(count, texts);
        if (result >= 0) call->texts.insert(call->texts.end(), taken.begin(), taken.end());
        if (text) call->text = TakeWideStr(text);
        return;
    }
    BuildTextPair* pairs = nullptr;
    if (face.GetTexts(first..., call->path, &count, &pairs) < 0) return;
    // Pairs are laid out flat, first before second: (a, b) and (c, d) become a, b, c, d. A reader
    // of the array has to step by two.
    for (uint32_t i = 0; pairs && i < count; i++) {
        call->texts.push_back(TakeWideStr(pairs[i].first));
        call->texts.push_back(TakeWideStr(pairs[i].second));
    }
    ZDFree(pairs);
}
MgErr AskBuilders(const ItemMethodCall& call) {
    constexpr uint32_t kWithState = 0x2710901E, kTexts = 0x2710901F;
    const uint32_t id = call.request.id;
    // With state, positions 2 and 3 are outputs for the flag and the text, so the machine and the
    // second path move to 4 and 5. For the other two methods they are at 2 and 3.
    const int32_t target = id == kWithState ? 4 : 2, second = id == kWithState ? 5 : 3;
    CProjectItem* const machine = call.Item(target);
    InterfaceRef<IqxProjectItem> wrapper;
    // Without a machine the wrapper stays empty, and newer providers get a null target.
    if (machine) CProjectItem::GetWrapper(machine, wrapper.Var());
    // A missing path becomes an empty text. These wide texts are only pointed to by the build
    // record, so they have to stay in scope until all providers have been asked.
    const WideStrHolder path(zd::pemso::Utf8String(TextOf(call.given.GetPath(1)).c_str()).ToWide()),
        other(zd::pemso::Utf8String(TextOf(call.given.GetPath(second)).c_str()).ToWide());
    BuildCall build{id, wrapper.Get(), other.Get(), path.Get(), {}, 0, {}};
    const HResult result =
        VisitProviders(call.item.GetProject()->GetOrvel(), [&](HResult, IUnknown* provider, const QXGuidType&) {
            const InterfaceRef<IqxProjectBuildProvider2> newer(
                provider ? QueryFor<IqxProjectBuildProvider2>(provider, kIqxProjectBuildProvider2Id) : nullptr);
            // The older interface is asked for only if the newer one is absent. A provider that
            // has both is thus called once, and its texts don't appear twice.
            const InterfaceRef<IqxProjectBuildProvider> older(
                provider && !newer ? QueryFor<IqxProjectBuildProvider>(provider, kIqxProjectBuildProviderId) : nullptr);
            if (newer) AskForBuild(*newer.Get(), &build, build.target, build.second);
            if (older) AskForBuild(*older.Get(), &build);
            return true;
        });
    // Negative only if the providers couldn't be listed. The visit answers true each time, so a
    // provider that fails doesn't keep the others from being asked.
    if (result < 0) return kErrBadArg;
    if (id == kWithState) call.given.Give(2, build.isDone != 0);
    if (id == kWithState)
        if (const MgErr err = call.given.Give(3, build.text)) return err;
    if (!call.given.Has(0)) return kErrNone;
    // The collected texts are the same kind of list for all three methods; only kTexts gives them
    // as strings, the other two turn each into a path.
    return id == kTexts ? GiveTexts(call.given.Value(0), build.texts) : GivePathTexts(call.given.Value(0), build.texts);
}

// Scans for devices. Errors of providers are ignored.
MgErr AskScanners(const ItemMethodCall& call) {
    constexpr uint32_t kBegin = 0x27109045, kEnd = 0x27109046;
    CProjectItem* const item = call.Item(1);
    const QXGuidType id = item ? item->GetGUID() : *QXGuidNull();
    uint32_t state = 0;
    VisitFaces<IqxScannedIOProvider>(*call.item.GetProject(), kIqxScannedIOProviderId, [&](IqxScannedIOProvider& face) {
        // Begin and end go from provider to provider, and stop at the first one that fails. The
        // method still reports success.
        if (call.request.id == kBegin) return face.BeginScan() >= 0;
        if (call.request.id == kEnd) return face.EndScan() >= 0;
        // Any other request is the question for an item's state. It goes to the first provider
        // with the interface and no further; without an item, or without such a provider, the
        // answer is 0.
        if (item) face.GetItemState(id, &state);
        return false;
    });
    if (call.request.id != kBegin && call.request.id != kEnd) call.given.Give(0, static_cast<int32_t>(state));
    return kErrNone;
}
MgErr AskDiscoverers(const ItemMethodCall& call) {
    constexpr uint32_t kCan = 0x2710904A, kIs = 0x2710904B;
    CProjectItem* const item = call.Item(1);
    ItemIdentifier target;
    // Without an item this is a success that leaves the output at position 0 as it was.
    if (!item) return kErrNone;
    item->GetIdentity(&target);
    uint32_t answer = 0;
    VisitFaces<IqxAutoDiscoverTarget>(*call.item.GetProject(), kIqxAutoDiscoverTargetId,
                                      [&](IqxAutoDiscoverTarget& face) {
                                          if (call.request.id == kCan)
                                              face.CanDiscover(&target, &answer);
                                          else if (call.request.id == kIs)
                                              face.IsDiscovered(&target, &answer);
                                          else
                                              face.Discover(&target);
                                          // Ends the visit after the first provider that has the
                                          // interface, whatever it answered. Later ones aren't
                                          // asked, even if the answer was 0.
                                          return false;
                                      });
    if (call.request.id == kCan || call.request.id == kIs) call.given.Give(0, answer != 0);
    return kErrNone;
}

// Gives the items that the program's items depend on, as the provider for dependencies knows them.
MgErr GiveDependencies(const ItemMethodCall& call) {
    CProject& project = *call.item.GetProject();
    InterfaceRef<IUnknown> provider;
    InterfaceRef<IqxDependencyProvider2> face;
    HResult result =
        project.GetOrvel() ? project.GetOrvel()->GetProviderByID(kDeviceProvider, provider.Var()) : kHResultFail;
    if (result >= 0 && provider)
        result = provider->QueryInterface(kIqxDependencyProvider2Id, reinterpret_cast<void**>(face.Var()));
    constexpr uint32_t kOfProviders = 0x8ABC;  // such errors have texts of their own
    // The upper half of the number tells where the error comes from: 0x8ABC0005 shifted by 16
    // gives 0x8ABC and is returned as it is, while other failures become kErrBadArg.
    if (result < 0 && static_cast<uint32_t>(result) >> 16 == kOfProviders) return result;
    if (result < 0 || !face) return kErrBadArg;
    std::vector<ItemIdentifier> items;
    for (CProjectItem* const item : call.Items(1)) {
        // The first null item ends the list: of A, null and B, only A is asked about. If nothing
        // is left, the method succeeds without calling the provider.
        if (!item) break;
        item->GetIdentity(&items.emplace_back());
    }
    if (items.empty()) return kErrNone;
    // The vector's storage is handed to the provider as an array of records. With a different
    // size, everything after the first element would be read from the wrong place.
    static_assert(sizeof(ItemIdentifier) == sizeof(CZDIM));
    uint32_t count = 0;
    CZDIM* found = nullptr;
    // Got before the call, since the provider may close the project while it runs. The shared
    // pointer outlives the project and then holds null, which the loop below tests for each item.
    const std::shared_ptr<CProjectItem*> life = project.GetLife();
    if (face->GetDependenciesOfAll(static_cast<uint32_t>(items.size()), items.data(), &count, &found) < 0)
        return kErrNone;
    std::vector<CProjectItem*> needed;
    for (uint32_t i = 0; found && i < count; i++) {
        CProjectItem* const item = *life ? project.FindItemByGUID(found[i].id) : nullptr;
        if (item) needed.push_back(item);
        // Each identity is cleared, also those of unknown items or of a closed project, because
        // freeing the array alone wouldn't release what the identities hold.
        ItemIdentifier::Clear(&found[i]);
    }
    ZDFree(found);
    return call.GiveItems(0, needed);
}

// Gives three lists of files, each as an array of paths and one of texts.
MgErr GiveSourceControl(const ItemMethodCall& call) {
    const InterfaceRef<IqxSourceCodeControl> face(
        QueryFor<IqxSourceCodeControl>(call.item.GetItemUI(), kIqxSourceCodeControlId));
    constexpr int32_t kCount = 3;
    for (int32_t i = 0; i < kCount; i++) {
        // Positions 1 to 3 take the paths and 4 to 6 the texts. For i = 1 that is 2 and 5, both
        // filled from one call. A list for which neither is wanted isn't asked for.
        const int32_t paths = i + 1, texts = i + 1 + kCount;
        if (!call.given.Has(paths) && !call.given.Has(texts)) continue;
        uint32_t count = 0;
        wchar_t** list = nullptr;
        // Without the interface, count and list keep their empty values, so the wanted arrays are
        // given empty rather than left with old contents.
        if (face && i == 0) face->GetFiles3(&count, &list);
        if (face && i == 1) face->GetFiles4(&count, &list);
        if (face && i == 2) face->GetFiles5(&count, &list);
        const std::vector<std::string> files = TakeTexts(count, list);
        MgErr err = call.given.Has(paths) ? GivePathTexts(call.given.Value(paths), files) : MgErr{kErrNone};
        if (!err && call.given.Has(texts)) err = GiveTexts(call.given.Value(texts), files);
        if (err) return err;
    }
    return kErrNone;
}

// Gives the URLs by which running programs can access the item. If its target isn't the caller's own machine, the URLs
// contain the target's address. The caller is this machine, or is given by a reference to an object on its panel.
MgErr GiveAccessURLs(const ItemMethodCall& call) {
    CProject& project = *call.item.GetProject();
    const CProjectItem* own = project.FindTargetItem();
    // A reference of 0 means this machine. The object is held while its VI is looked up, and a
    // context that belongs to no machine of the project leaves the default in place.
    if (const auto asker = static_cast<uint32_t>(call.given.Number(2))) {
        const Held<QXObjRef> object = ResolveQXObjRef(asker);
        if (!object) return kErrNoObject;
        const QXContext* const context = QXContext::Find(ContextOfVI(object->GetVI()));
        if (const CProjectItem* const machine = context ? project.FindMachineOf(*context) : nullptr) own = machine;
    }
    const InterfaceRef<IqxVariableDynamicAPIAccessible> face(
        QueryFor<IqxVariableDynamicAPIAccessible>(call.item.GetItemUI(), kIqxVariableDynamicAPIAccessibleId));
    if (!face) {
        // The output is emptied before the error is reported, so that no old URLs remain in it.
        if (call.given.Has(0)) GiveTexts(call.given.Value(0), {});
        return kErrNotSupported;
    }
    const std::string kind = call.given.Text(1);
    const WideStrHolder wide(zd::pemso::Utf8String(kind.empty() ? "VariableObject" : kind.c_str()).ToWide());
    uint32_t count = 0;
    wchar_t** texts = nullptr;
    if (face->GetURLs(wide.Get(), &count, &texts) < 0) return kErrBadArg;
    std::vector<std::string> urls = TakeTexts(count, texts);
    const CProjectItem* const target = call.item.GetTarget();
    std::string address;
    // The address stays empty if the item has no target or the target is the caller's own. The
    // loop below then stops at once and leaves the URLs as the module gave them.
    if (target && target != own) target->GetDataItem()->GetString("alias.value", &address);
    for (std::string& url : urls) {
        if (address.empty()) break;
        zd::variable::Status status;
        const zd::variable::URL::Ptr parsed =
            zd::variable::ParseURL(zd::pemso::Utf8String(url.c_str()).ToWide(), nullptr, &status);
        const zd::variable::URL::Ptr there =
            parsed ? parsed->ChangeHost(zd::pemso::Utf8String(address.c_str()).ToWide(), &status) : nullptr;
        // A URL that can't be parsed, or whose host can't be changed, is kept unchanged; the
        // status isn't turned into an error.
        if (there) url = there->ToString(true).CStr();
    }
    return call.given.Has(0) ? GiveTexts(call.given.Value(0), urls) : kErrNone;
}

}  // namespace

MgErr AccessProviderProperty(const ItemPropertyCall& call) {
    // These properties can only be read.
    if (!call.IsRead()) return kErrNotServed;
    switch (call.entry.id) {
        case 0x2710940C:
            return GiveWizardNames(call);
        case 0x27109411:
            return GiveProviders(call);
        case 0x35B53C17:
            return GiveCreatableTypes(call, NewItemLists::kMenu);
        case 0x35B53C18:
            return GiveCreatableTypes(call, NewItemLists::kDialog);
        default:
            // There is no rejection of unknown ids here: each id not named above is answered with
            // both lists, so the caller must send only ids that belong here.
            return GiveCreatableTypes(call, NewItemLists::kBoth);
    }
}

MgErr DoProviderMethod(const ItemMethodCall& call) {
    // Ids that stand together go to one function, which looks at the id again to tell them apart.
    // A new id in such a group needs a branch there as well.
    switch (call.request.id) {
        case 0x2710900C:
            return GiveDevice(call);
        case 0x2710901C:
        case 0x2710901E:
        case 0x2710901F:
            return AskBuilders(call);
        case 0x27109045:
        case 0x27109046:
        case 0x27109047:
            return AskScanners(call);
        case 0x2710904A:
        case 0x2710904B:
        case 0x2710904C:
            return AskDiscoverers(call);
        case 0x27109050:
            return GiveDependencies(call);
        case 0x35B5381E:
            return GiveSourceControl(call);
        case 0x35B53834:
            return GiveAccessURLs(call);
        default:
            return kErrNotServed;
    }
}
