// The references that programs have to copies of project items, and to the items, conflicts and experts of a copy.
// References to these parts become invalid when the reference to the copy is closed.
#include "events/UserEvents.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/DebugStream.h"
#include "project/CopyModel.h"
#include "project/PocoManager.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectRefsPriv.h"
#include "project/ProviderRefs.h"

namespace {

using Copy = std::shared_ptr<CPocoManager>;

// The reference class for a type of part. Items use this general value; the specializations below
// replace it for conflicts and experts, and a further type of part would count as an item until it
// has its own.
template <class Object>
constexpr int32_t kClassOf = kCopyItemRefClass;
template <>
constexpr int32_t kClassOf<CPocoConflict> = kCopyConflictRefClass;
template <>
constexpr int32_t kClassOf<CPocoExpert> = kCopyExpertRefClass;

// These must be declared before PartRef, whose template picks one by the type of its part. The
// definitions can't stand here, because they use RefTo, which in turn needs PartRef.
MgErr AccessPart(CPocoItem& item, AppRefCore& application, const PropertyAccess& access);
MgErr AccessPart(CPocoConflict& conflict, AppRefCore& application, const PropertyAccess& access);
MgErr AccessPart(CPocoExpert& expert, AppRefCore& application, const PropertyAccess& access);
// Refresh is the one method that does something. Other ids, and all ids on items and experts,
// return kErrNone without effect.
MgErr DoMethodOfPart(CPocoConflict& conflict, uint32_t id) {
    constexpr uint32_t kRefresh = 0x38D7FC00;
    if (id == kRefresh) conflict.Refresh();
    return kErrNone;
}
MgErr DoMethodOfPart(CPocoItem&, uint32_t) {
    return kErrNone;
}
MgErr DoMethodOfPart(CPocoExpert&, uint32_t) {
    return kErrNone;
}

// A reference to one part of a copy. It holds the copy weakly and the part by a plain C++
// reference, so m_object may be touched only while the copy is known to live.
template <class Object>
class PartRef final : public ProjRef {
public:
    // weak_from_this gives a usable pointer only if a shared_ptr owns the manager, which
    // MakeCopyOperation sees to.
    PartRef(AppRefCore& application, Object& object)
        : ProjRef(application, kClassOf<Object>), m_copy(object.GetManager().weak_from_this()), m_object(object) {}
    bool HasObject() const override { return !m_copy.expired(); }
    // Each type of part makes a class of its own, so the cast gives null for a reference to
    // another type. Once the copy is gone, a reference equals nothing, not even itself.
    bool IsSameObject(const ProjRef& other) const override {
        const auto* const its = dynamic_cast<const PartRef*>(&other);
        return its && HasObject() && &its->m_object == &m_object;
    }
    MgErr AccessProperty(VectorRequest&, PropEntry& entry) override {
        // The lock keeps the copy alive until the access returns. A mere look at HasObject would
        // not do, since the last owner could let go of the copy in the middle of the access.
        const Copy keeps = m_copy.lock();
        return keeps ? AccessPart(m_object, *owner, {entry}) : MgErr{kErrNoObject};
    }
    MgErr DoMethod(MethodRequest& request) override {
        const Copy keeps = m_copy.lock();
        return keeps ? DoMethodOfPart(m_object, request.id) : MgErr{kErrNoObject};
    }
    // The pointer doesn't keep the copy alive. Whoever calls this must hold the copy while using
    // the item, as CopyRef::DoMethod does.
    Object* Get() const { return HasObject() ? &m_object : nullptr; }

private:
    const std::weak_ptr<CPocoManager> m_copy;
    Object& m_object;
};

template <class Object>
uint32_t RefTo(AppRefCore& application, Object* object) {  // 0 for a null pointer
    return object ? MakeProjRef<PartRef<Object>>(application, *object) : 0;
}
// A null part stays in the list as refnum 0, so the positions in the array match those in parts.
template <class Object>
MgErr GiveParts(AppRefCore& application, const QXDataPtr& array, const std::vector<Object*>& parts) {
    std::vector<uint32_t> refnums;
    for (Object* const part : parts) refnums.push_back(RefTo(application, part));
    return GiveRefnums(array, refnums);
}

// Properties of items, conflicts and experts. Properties that they don't have are ignored.

MgErr AccessPart(CPocoItem& item, AppRefCore& application, const PropertyAccess& access) {
    switch (access.entry.id) {
        case 0x36D45000:
            return access.Give(item.GetName());
        case 0x36D45001:
            return GiveIcon(access.Value(), static_cast<int32_t>(item.GetIcon()));
        case 0x36D45002:
            return access.Give(item.GetState());
        case 0x36D45003:
            return access.Give(RefTo(application, item.GetParent()));
        case 0x36D45004:
            return GiveParts(application, access.Value(), item.GetChildren());
        case 0x36D45005: {
            const std::vector<CPocoConflict*> conflicts = item.GetConflicts();
            // No conflict reads as 0 and one conflict as its refnum. With two or more, the entry
            // stays as it was and only the debug log tells of it.
            if (conflicts.size() <= 1) return access.Give(conflicts.empty() ? 0 : RefTo(application, conflicts[0]));
            DbgMsg(kDWarnInternal) << "How is there more than 1 conflict for this item?";
            return kErrNone;
        }
        case 0x36D45006:
            return GiveIdentity(access.Value(), item.GetID(), item.GetName());
        default:
            return kErrNone;
    }
}

// Fills an array of clusters, one for each choice, with the name in the first element. The type of
// a row is checked when the row is reached, so a conflict without choices accepts an array of any
// element type. The first error ends the loop, and rows written before it remain.
MgErr GiveChoices(CPocoConflict& conflict, QXDataPtr array) {
    const auto& choices = conflict.GetChoices();
    if (!array.type || !array.type.IsArray()) return kErrBadArg;
    MgErr err = array.SetArraySize(static_cast<int32_t>(choices.size()));
    for (size_t i = 0; i < choices.size() && !err; i++) {
        const QXDataPtr row = array.Element(static_cast<int32_t>(i));
        err =
            row.type.IsCluster() && row.type.NumElts() ? row.Element(0).SetString(choices[i]->name) : MgErr{kErrBadArg};
    }
    return err;
}
// Writing selects by exact name, and a name that no choice has leaves the conflict as it is,
// without an error. Reading gives kErrBadArg when nothing is selected.
MgErr AccessChoice(CPocoConflict& conflict, const PropertyAccess& access) {
    if (!access.IsRead()) {
        const std::string wanted = access.TakeText();
        for (const auto& choice : conflict.GetChoices())
            if (choice->name == wanted) conflict.ApplyChoice(*choice);
        return kErrNone;
    }
    const CPocoConflictChoice* const selected = conflict.GetSelectedChoice();
    return selected ? access.Give(selected->name) : MgErr{kErrBadArg};
}
MgErr AccessPath(CPocoConflict& conflict, const PropertyAccess& access) {
    if (access.IsRead()) {
        const std::string text = conflict.GetBrowsePath();
        // An empty text becomes a default PathRef and isn't parsed as a Unix path.
        const AutoPath path(text.empty() ? PathRef() : PathRef(text, PathRefFormatUnix()));
        return access.GivePath(path);
    }
    // The data of the entry points to a Path handle, hence the dereference. A missing path and a
    // null handle both end in kErrBadArg before the conflict is touched.
    const Path given = access.HasPath() ? *static_cast<const Path*>(access.entry.data) : nullptr;
    if (!given) return kErrBadArg;
    conflict.SetBrowsePath(PathRef(given).ToString(PathRefFormatUnix()));
    return kErrNone;
}
MgErr AccessPart(CPocoConflict& conflict, AppRefCore& application, const PropertyAccess& access) {
    switch (access.entry.id) {
        case 0x38D80000: {
            const uint32_t item = RefTo(application, conflict.GetItem());
            // The refnum is given even if it is 0, so that a caller who gets kErrBadArg doesn't
            // also keep an old refnum.
            const MgErr err = access.Give(item);
            return item ? err : MgErr{kErrBadArg};
        }
        case 0x38D80001:
            return access.Give(conflict.GetText());
        case 0x38D80002:
            return GiveIcon(access.Value(), static_cast<int32_t>(conflict.GetIcon()));
        case 0x38D80003:
            return access.Give(conflict.TestState());
        case 0x38D80004:
            return GiveChoices(conflict, access.Value());
        case 0x38D80005:
            return AccessChoice(conflict, access);
        case 0x38D80006:
            return access.Give(conflict.GetCode());
        case 0x38D80007:
            return access.Give(uint32_t{conflict.GetKind()});
        case 0x38D80008:
            return AccessPath(conflict, access);
        case 0x38D80009:
            return GiveTexts(access.Value(), conflict.GetBrowsePaths());
        case 0x38D8000A:
            return access.Give(conflict.RequiresRefresh());
        default:
            return kErrNone;
    }
}

MgErr AccessPart(CPocoExpert& expert, AppRefCore& application, const PropertyAccess& access) {
    switch (access.entry.id) {
        case 0x42B5B800:
            return access.Give(expert.GetName());
        case 0x42B5B801:
            return GiveIcon(access.Value(), static_cast<int32_t>(expert.GetIcon()));
        case 0x42B5B802:
            return access.Give(RefTo(application, expert.GetTree()));
        case 0x42B5B803: {
            InterfaceRef<IUnknown> provider;
            // The provider is looked up by its id on each read; the local InterfaceRef holds it
            // while the refnum is made.
            expert.GetManager().GetOrvel()->GetProviderByID(expert.GetProviderID(), provider.Var());
            return access.Give(NewProviderRefnum(application, provider.Get()));
        }
        default:
            return kErrNone;
    }
}

// Properties and methods of copies.

class CopyRef final : public ProjRef {
public:
    CopyRef(AppRefCore& application, Copy copy)
        : ProjRef(application, kCopyOperationRefClass), m_copy(std::move(copy)) {}
    bool HasObject() const override { return static_cast<bool>(m_copy); }
    bool IsSameObject(const ProjRef& other) const override {
        const auto* const its = dynamic_cast<const CopyRef*>(&other);
        // The test of m_copy matters: without it, two closed references would compare null with
        // null and count as the same copy.
        return its && m_copy && its->m_copy == m_copy;
    }
    void Close() override { m_copy.reset(); }
    MgErr AccessProperty(VectorRequest& request, PropEntry& entry) override;
    MgErr DoMethod(MethodRequest& request) override;

private:
    // The owning pointer. PartRefs hold the copy only weakly, so they become invalid once this is
    // reset, or a little later if a running call still has its own Copy.
    Copy m_copy;
};

// May be called only while HasObject is true, as the pointer isn't tested here.
MgErr CopyRef::AccessProperty(VectorRequest&, PropEntry& entry) {
    // Conflicts and experts are collected as plain pointers below, so the copy must outlast this
    // call even if the reference is closed meanwhile.
    const Copy copy = m_copy;
    const PropertyAccess access{entry};
    std::vector<CPocoConflict*> conflicts;
    std::vector<CPocoExpert*> experts;
    switch (entry.id) {
        case 0x7F2BE400:
            copy->GetConflicts(&conflicts);
            return GiveParts(*owner, access.Value(), conflicts);
        case 0x7F2BE401:
            copy->GetExperts(&experts);
            return GiveParts(*owner, access.Value(), experts);
        case 0x7F2BE402:
            return access.Give(RefTo(*owner, copy->GetTopItem()));
        default:
            return kErrNone;
    }
}

// Turns a refnum into an item of this copy. A refnum that resolves to nothing gives kErrNoObject;
// another kind of object, an item whose copy is gone, or an item of another copy gives kErrBadArg.
// Use *out only after kErrNone, since it may be unset or point to the item of another copy.
MgErr TakeItem(uint32_t refnum, const CPocoManager& copy, CPocoItem** out) {
    const Held<ProjRef> ref = ResolveProjRef(refnum);
    // A dynamic_cast of a null pointer gives null, so the cast may come before the test of ref.
    const auto* const its = dynamic_cast<const PartRef<CPocoItem>*>(ref.get());
    if (!ref) return kErrNoObject;
    *out = its ? its->Get() : nullptr;
    return *out && &(*out)->GetManager() == &copy ? kErrNone : MgErr{kErrBadArg};
}
// Reads the refnums in order and stops at the first bad one with its error; an empty array is an
// error, too. If the second of three refnums is bad, out ends with two entries, of which the
// second must not be used.
MgErr TakeItems(const MethodParameters& given, int32_t index, const CPocoManager& copy, std::vector<CPocoItem*>* out) {
    const QXDataPtr array = given.Has(index) ? given.Value(index) : QXDataPtr();
    if (!array.type || !array.type.IsArray()) return kErrBadArg;
    for (int64_t i = 0; i < array.ArrayElementCount(); i++) {
        const auto refnum = static_cast<uint32_t>(array.Element(static_cast<int32_t>(i)).GetInt32());
        // emplace_back adds a null pointer, and TakeItem fills this slot in place before the
        // vector can grow again.
        if (const MgErr err = TakeItem(refnum, copy, &out->emplace_back())) return err;
    }
    return out->empty() ? MgErr{kErrBadArg} : MgErr{kErrNone};
}

// Runs all steps of a copy. Its messages go to the user event as they arrive.
MgErr RunCopy(CPocoManager& copy, const std::vector<CPocoItem*>& items, uint32_t userEvent, std::string* texts) {
    CPocoManagerObserver& observer = copy.GetObserver();
    // The observer belongs to the copy and only adds to its list, so pairs of an earlier run would
    // otherwise be given again with those of this one.
    observer.conflicts.clear();
    observer.onMessage = [userEvent](const std::string& text) {
        if (userEvent) PostTextToUserEvent(userEvent, text);
    };
    uint32_t steps = 0;
    HResult result = copy.StartCopy(items, &steps);
    std::vector<CopyReportEntry> messages;
    // GetCurrentItem returns zero while there is an item to copy. TakeReport is the only other
    // call in the loop, so the copy has to advance through it. If StartCopy fails, the loop is not
    // entered; if TakeReport fails, its messages are still added before the loop ends.
    for (CPocoItem* current = nullptr; result >= 0 && !copy.GetCurrentItem(&current);) {
        result = copy.TakeReport(&messages);
        // Messages a and b from one round and c from the next become "a;b;c". The vector isn't
        // cleared between rounds, so this relies on TakeReport replacing its content.
        for (const CopyReportEntry& message : messages) *texts += (texts->empty() ? "" : ";") + message.text;
    }
    // The observer outlives this call. Later messages, such as those of a copy that is run step by
    // step, must not go to this run's user event.
    observer.onMessage = nullptr;
    if (result < 0) return kErrBadArg;
    // The end mark follows the messages of the run, and is posted only if no step failed; a
    // failure shows in the return value alone.
    if (userEvent) PostTextToUserEvent(userEvent, "<<end>>");
    return kErrNone;
}
// Writes each pair as a cluster whose first two elements take the identities. Clusters are checked
// one by one after the array got its new size, so kErrBadArg can leave a resized array behind.
MgErr GiveConflictPairs(QXDataPtr array, const std::vector<CopyConflictPair>& pairs) {
    if (!array.type || !array.type.IsArray()) return kErrBadArg;
    MgErr err = array.SetArraySize(static_cast<int32_t>(pairs.size()));
    for (size_t i = 0; i < pairs.size() && !err; i++) {
        const QXDataPtr pair = array.Element(static_cast<int32_t>(i));
        if (!pair.type.IsCluster() || pair.type.NumElts() < 2) return kErrBadArg;
        // A pair holds identifiers without names, so the name is left empty.
        err = GiveIdentity(pair.Element(0), pairs[i].first, {});
        if (!err) err = GiveIdentity(pair.Element(1), pairs[i].second, {});
    }
    return err;
}

MgErr CopyRef::DoMethod(MethodRequest& request) {
    const Copy copy = m_copy;  // keeps the copy alive: the calls below may close the reference
    const MethodParameters given(request);
    // Parameter 0 takes the result. A null item gives refnum 0 there, and kErrBadArg as the return
    // value.
    const auto giveItem = [&](CPocoItem* item) {
        if (given.Has(0)) given.Give(0, static_cast<int32_t>(RefTo(*owner, item)));
        return item ? kErrNone : MgErr{kErrBadArg};
    };
    std::vector<CPocoItem*> items;
    std::string texts;
    switch (request.id) {
        // Copies an array of items to the end within this one call. Parameter 2 is the user event
        // for the messages, and parameter 3, if present, receives the conflict pairs, but only
        // after a run without an error.
        case 0x7F2BE000: {
            MgErr err = TakeItems(given, 1, *copy, &items);
            if (!err) err = RunCopy(*copy, items, static_cast<uint32_t>(given.Number(2)), &texts);
            return err || !given.Has(3) ? err : GiveConflictPairs(given.Value(3), copy->GetObserver().conflicts);
        }
        case 0x7F2BE001:
            copy->Finish(given.Bool(1));
            return kErrNone;
        case 0x7F2BE002: {
            // Set first, so that the errors below leave 0 as the result and not an old refnum.
            given.Give(0, 0);
            if (!given.Has(0)) return kErrNone;
            if (!given.Has(1)) return kErrBadArg;
            // Parameter 1 refers to an item of a project, not to an item of the copy. These are
            // different objects, and the identity leads from one to the other.
            const CProjectItem* const item = GetItemOfRefnum(static_cast<uint32_t>(given.Number(1)));
            if (!item) return kErrNoObject;
            ItemIdentifier identity;
            item->GetIdentity(&identity);
            return giveItem(copy->FindItem(identity));
        }
        // Copies a single item without a user event. A bad refnum is an error of the method, but a
        // failed copy is not: it gives false in parameter 0, and parameter 2 still receives the
        // texts collected until then.
        case 0x7F2BE003: {
            if (const MgErr err = TakeItem(static_cast<uint32_t>(given.Number(1)), *copy, &items.emplace_back()))
                return err;
            given.Give(0, !RunCopy(*copy, items, 0, &texts));
            return given.Has(2) ? given.Give(2, "<std>" + texts + "</std>") : kErrNone;
        }
        // Starts a copy but doesn't run it. The program goes on by itself, asking for the current
        // item and taking reports with the two methods below. Parameter 0 receives the number of
        // steps, and stays 0 after a failure.
        case 0x7F2BE004: {
            given.Give(0, 0);
            if (const MgErr err = TakeItems(given, 1, *copy, &items)) return err;
            uint32_t steps = 0;
            if (copy->StartCopy(items, &steps) < 0) return kErrBadArg;
            given.Give(0, static_cast<int32_t>(steps));
            return kErrNone;
        }
        case 0x7F2BE005: {
            // Must start as null, because the result of GetCurrentItem isn't looked at. Having no
            // current item is a normal answer here, refnum 0, so the error from giveItem is
            // dropped.
            CPocoItem* current = nullptr;
            copy->GetCurrentItem(&current);
            giveItem(current);
            return kErrNone;
        }
        case 0x7F2BE006: {
            std::vector<CopyReportEntry> messages;
            // Returns before TakeReport, so that no messages are taken which could not be handed
            // over.
            if (!given.Has(0)) return kErrNone;
            // Success goes to parameter 2 and the texts to parameter 0, so a step that fails can
            // still deliver its messages.
            given.Give(2, copy->TakeReport(&messages) >= 0);
            for (const CopyReportEntry& message : messages) texts += (texts.empty() ? "" : ";") + message.text;
            return given.Give(0, texts);
        }
        case 0x7F2BE007: {
            const QXDataPtr cluster = given.Has(1) ? given.Value(1) : QXDataPtr();
            if (!cluster.type || cluster.type.IsArray() || cluster.type.NumElts() < 2) return kErrBadArg;
            std::string text;
            QXGuidType id;
            cluster.Element(1).GetString(&text);
            // The second element of the cluster holds the id as text in braces. Text that can't be
            // read as an id is treated like an unknown item: refnum 0 and kErrBadArg.
            return giveItem(BracedTextToGuid(text, &id) ? copy->FindItem(ItemIdentifier(id)) : nullptr);
        }
        default:
            DbgMsg(kDWarn) << "Invalid method";
            return kErrNone;
    }
}

// Tells discovery experts at which item to look. It holds a counted reference to the item, so an
// expert that keeps the context can still ask for the item after CollectExperts has returned.
class CDiscoveryContext : public OneFace<IqxProjectDiscoveryContext, kIqxProjectDiscoveryContextId> {
public:
    explicit CDiscoveryContext(IqxProjectItem* item) : m_item(InterfaceRef<IqxProjectItem>::Share(item)) {}
    // Detach leaves the caller with a reference of its own, which the caller must release.
    HResult GetProjectItem(IqxProjectItem** out) override {
        if (!out) return kHResultNullPointer;
        *out = InterfaceRef<IqxProjectItem>::Share(m_item.Get()).Detach();
        return kHResultOK;
    }

private:
    const InterfaceRef<IqxProjectItem> m_item;
};

// Collects the experts for deployment, or those that find more at the discovered item.
HResult CollectExperts(IpzOrvel4* orvel, CProjectItem* discovered, std::vector<CopyExpert>* out) {
    if (!discovered) return CollectDeploymentExperts(orvel, out);
    InterfaceRef<IqxProjectItem> item;
    if (const HResult result = CProjectItem::GetWrapper(discovered, item.Var())) return result;
    // NewComObject returns the object with one reference. InterfaceRef takes this over and gives
    // it up at the end of the function, so the context then lives on only if an expert holds it.
    const InterfaceRef context(NewComObject<CDiscoveryContext>(item.Get()));
    return CollectDiscoveryExperts(orvel, context.Get(), out);
}

}  // namespace

// Builds a copy and gives its refnum in parameter 0. The method id decides between discovery at
// one item and deployment of a list of items. The items are checked first; then come the experts,
// the framework that is loaded with them, the context with the identities of the items, and at
// last the manager that joins these.
MgErr MakeCopyOperation(const ItemMethodCall& call) {
    constexpr uint32_t kDiscovers = 0x27109013;
    CProject& project = *call.item.GetProject();
    // Without a place for the refnum nobody could reach the copy, so nothing is built.
    if (!call.given.Has(0)) return kErrBadArg;
    std::vector<CProjectItem*> items;
    if (call.request.id == kDiscovers) {
        items.push_back(call.Item(1));
        // The null pointer doesn't tell why there is no item. A refnum that still resolves gives
        // kErrNone, with no copy made and parameter 0 untouched; one that doesn't resolve gives
        // kErrNoObject.
        if (!items[0])
            return ResolveProjRef(static_cast<uint32_t>(call.given.Number(1))) ? kErrNone : MgErr{kErrNoObject};
        // The experts, the framework and the wrapper below are all taken from the project of the
        // call, so the item has to belong to it.
        if (items[0]->GetProject() != &project) {
            DbgMsg(kDWarnInternal) << "project and item mismatch";
            return kErrBadArg;
        }
    } else {
        items = call.Items(1);
    }
    // The context is made from a pointer and a count, so the identities lie in one block, in the
    // order of the items. A null item ends the call before any expert is collected.
    std::vector<ItemIdentifier> identities(items.size());
    for (size_t i = 0; i < items.size(); i++) {
        if (!items[i]) return kErrNoObject;
        items[i]->GetIdentity(&identities[i]);
    }
    std::vector<CopyExpert> experts;
    CopyFramework framework;
    InterfaceRef<IqxProjectItem> wrapper;
    InterfaceRef<IqxProjectDeployContext> context;
    // The steps run from left to right and stop at the first failure; the second needs the experts
    // that the first collects. The first two fail with a negative result, the last two with
    // anything but zero.
    if (CollectExperts(project.GetOrvel(), call.request.id == kDiscovers ? items[0] : nullptr, &experts) < 0 ||
        LoadCopyFramework(project.GetOrvel(), experts, &framework) < 0 ||
        CProjectItem::GetWrapper(&project, wrapper.Var()) ||
        NewProjectDeployContext(identities.data(), static_cast<uint32_t>(identities.size()), context.Var()))
        return kErrBadArg;
    // The manager must be owned by a shared_ptr, or PartRef would get an empty weak pointer from
    // it. The framework and the experts are moved into it, so the local variables must not be used
    // after this.
    const auto copy =
        std::make_shared<CPocoManager>(std::move(framework), wrapper.Get(), project.GetOrvel(),
                                       std::make_shared<std::vector<CopyExpert>>(std::move(experts)), context.Get());
    CPocoItem* root = nullptr;
    // Begin comes before the refnum is made. A copy that fails to start is never handed to the
    // program, and goes away with the local pointer.
    if (copy->Begin(&root) < 0) return kErrBadArg;
    const uint32_t refnum = MakeProjRef<CopyRef>(call.application, copy);
    call.given.Give(0, static_cast<int32_t>(refnum));
    // From here on the CopyRef owns the copy. Refnum 0 means that no reference could be made, and
    // the copy then ends with this function.
    return refnum ? kErrNone : MgErr{kErrNoMemory};
}
