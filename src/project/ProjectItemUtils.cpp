/*
 * Answers questions about items, gets their faces from modules, names new items, copies property
 * bags and builds malloc arrays for modules. The searches upward may ask an item for an interface
 * of its face, which can make that face as a side effect. BindItemUIsInBatch gathers the items
 * that have no face yet and passes them on, so that the framework is asked once and not item by
 * item. CopyPropertyBag walks the names in a source bag and hands each accepted one to a
 * PropertyCopy, which picks getter and setter by type.
 */
#include "project/ProjectItemUtils.h"

#include <algorithm>
#include <cstdlib>

#include "libraries/ItemTypeNames.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectTexts.h"
#include "wuq_shared/osdep/WideStr.h"

// Identity.

CProjectItem* GetItemOfWrapper(IqxProjectItem* wrapper) {
    // Stays null if the call fails, as it does for a CProjectItemWrapper whose item is gone or
    // that is used off the UI thread. The pointer carries no reference, so it must not be kept
    // past work that could remove the item.
    CProjectItem* item = nullptr;
    return wrapper && !wrapper->GetCProjectItem(&item) ? item : nullptr;
}
bool ItemsHaveSameIM(IqxProjectItem* a, IqxProjectItem* b) {
    ItemIdentifier first, second;
    // CompareItemIdentifiers gives zero for equal identities. Two null items, or an item whose
    // identity can't be read, don't count as the same.
    return a && b && !a->GetIM(&first) && !b->GetIM(&second) && !CompareItemIdentifiers(first, second);
}
bool ItemIsOfType(IqxProjectItem* item, const QXGuidType& type) {
    ItemIdentifier identity;
    return item && !item->GetIM(&identity) && QXGuidEqual(identity.type, type);
}
bool IsVIKindType(const QXGuidType& type) {
    return QXGuidEqual(type, kItemTypeVI) || QXGuidEqual(type, kItemTypeStatechartVI) ||
           QXGuidEqual(type, kItemTypeLadderDiagram);
}

// The item's object for modules.

HResult GetItemUIInterface(const InterfaceId& id, CProjectItem* item, void** out) {
    if (!item || !out || *out) return kHResultBadArg;
    IpzItemUI3* const itemUI = item->GetItemUI();
    return itemUI ? itemUI->QueryInterface(id, out) : kHResultFail;
}
// Notes the identity and not the pointer, because modules run between the gathering and the moment
// when the faces are handed out.
static void CollectUnbound(CProjectItem& item, std::vector<ItemIdentifier>* unbound) {
    if (!item.HasItemUI()) unbound->emplace_back(item.GetGUID(), item.GetTypeGUID());
}
static void CollectUnboundBelow(CProjectItem& item, bool deep, std::vector<ItemIdentifier>* unbound) {
    for (ProjectItemIterator children(&item); CProjectItem* const child = children.Next();) {
        CollectUnbound(*child, unbound);
        if (deep) CollectUnboundBelow(*child, true, unbound);
    }
}
void BindItemUIsInBatch(CProjectItem& item, bool deep) {
    std::vector<ItemIdentifier> unbound;
    if (deep) CollectUnbound(item, &unbound);
    CollectUnboundBelow(item, deep, &unbound);
    BindItemUIs(*item.GetProject(), unbound);
}
void BindItemUIs(CProject& project, const std::vector<ItemIdentifier>& unbound) {
    IpzOrvel4* const framework = project.GetOrvel();
    if (unbound.empty() || !framework || project.TestProjectFlags(kProjectWithoutProviders)) return;
    if (unbound.size() == 1) {
        if (CProjectItem* const item = FindProjectItemByGUID(unbound[0].id)) item->GetItemUI();
        return;
    }
    // One slot for each identity, null at first. faces[i] belongs to unbound[i], so both must keep
    // the same order; a slot that is still null after the call brought no face.
    std::vector<IUnknown*> faces(unbound.size());
    const InterfaceRef<IEnumZDIM> list(NewItemEnumerator(unbound));
    const HResult result = framework->BulkBindItems(list.Get(), faces.data(), static_cast<uint32_t>(faces.size()));
    for (size_t i = faces.size(); i-- > 0;) {
        // The item is looked up again after the modules have run, and may be gone. A face that was
        // set in the meantime is kept.
        CProjectItem* const its = result < 0 || !faces[i] ? nullptr : FindProjectItemByGUID(unbound[i].id);
        if (its && !its->HasItemUI()) its->SetItemUI(faces[i]);
        // Drops the reference that came in the array, whether or not the item took the face, and
        // even if the call as a whole failed.
        if (faces[i]) faces[i]->Release();
    }
}
bool HasItemUIInterface(const InterfaceId& id, CProjectItem* item) {
    // The reference from the query lives only until the end of this expression. Asking may make
    // the face, so this isn't a mere lookup.
    return static_cast<bool>(GetItemUIInterface<IUnknown>(id, item));
}
// Modules may make a target's face for an item without saying that its type is a target.
bool IsTargetItem(CProjectItem* item) {
    return item && (item->TypeHas(kTypeIsTarget) || HasItemUIInterface(kIqxTargetItemUIId, item));
}
CProjectItem* FindTargetAncestor(const CProjectItem* item) {
    // Starts at the parent, so the item itself is never the answer.
    CProjectItem* above = item ? item->GetParent() : nullptr;
    while (above && !IsTargetItem(above)) above = above->GetParent();
    return above;
}
CProjectItem* FindAncestorWithItemUI(const CProjectItem* item, const InterfaceId& id) {
    CProjectItem* above = item ? item->GetParent() : nullptr;
    while (above && !HasItemUIInterface(id, above)) above = above->GetParent();
    return above;
}

// Names for new items. For most types a name is never offered twice while the process runs.

HResult MakeUniqueChildName(CProjectItem& parent, const std::string& base, const QXGuidType& type, std::string* name) {
    constexpr uint32_t kMostTries = 100'000;
    // Shared by all parents, types and bases, and it moves on with each name tried, also with
    // refused ones. With next at 4 and the base "Pump", a refusal of Pump4 leads to Pump5, and the
    // next call starts at 6.
    static uint64_t next = 1;
    CProjectServerSite* const site = parent.GetServerSite();
    const InterfaceRef<IqxChildValidator> validator(
        QueryFor<IqxChildValidator>(static_cast<IpzServerSite*>(site), kIqxChildValidatorId));
    InterfaceRef<IqxProjectItem> place;
    if (!validator || CProjectItem::GetWrapper(&parent, place.Var())) return kHResultFail;
    // Checked first: a provider that refuses the type would refuse every name.
    if (validator->CanAddChildOfType(0, type, place.Get())) return kHResultFail;
    // IO servers count from 1 again at each call, so they get the lowest number that the validator
    // accepts.
    if (QXGuidEqual(type, kItemTypeIOServer)) next = 1;
    for (uint32_t i = 0; i < kMostTries; i++) {
        const std::string candidate = base + std::to_string(next++);
        WideStrHolder wide;
        wide.Attach(NewWideStr(candidate), true);
        if (validator->ValidateNewItem(wide.Get(), type, place.Get(), L"")) continue;
        *name = candidate;
        return kHResultOK;
    }
    return kHResultFail;
}

HResult NotifyDependencyService(IUnknown* object, IqxDependencyManager** out) {
    const InterfaceRef<IpzServiceProvider> provider(QueryFor<IpzServiceProvider>(object, kIpzServiceProviderId));
    if (!provider) return kHResultNoInterface;
    InterfaceRef<IqxDependencyService> service;
    const HResult result = provider->QueryService(kIqxDependencyServiceId, kIqxDependencyServiceId,
                                                  reinterpret_cast<void**>(service.Var()));
    return result || !service ? result : service->GetDependencyManager(out);
}

// Copying property bags.

namespace {

// Reads one property, and writes it if wanted.
class PropertyCopy {
public:
    // Keeps the name pointer without copying the text, which must therefore outlive the object.
    // m_saved is 1 when the flag isn't set for this property in the source and 0 when it is; each
    // setter gets it along with the value.
    PropertyCopy(const wchar_t* name, IqxProjectPropertyBag* from, IqxProjectPropertyBag* to, bool writes)
        : m_name(name), m_from(from), m_to(to), m_writes(writes), m_saved(!from->IsPropertyFlagSet(name)) {}
    HResult Copy(uint32_t type);

private:
    using Bag = IqxProjectPropertyBag;
    // Serves the types whose value needs no memory to be freed. The getter runs even when nothing
    // is to be written, so a read error still comes back and ends the copying of the bag.
    template <class Value>
    HResult Plain(HResult (Bag::*get)(const wchar_t*, Value*), HResult (Bag::*set)(const wchar_t*, Value, uint32_t)) {
        Value value{};
        const HResult result = (m_from->*get)(m_name, &value);
        return result < 0 || !m_writes ? result : (m_to->*set)(m_name, value, m_saved);
    }
    HResult Text(HResult (Bag::*get)(const wchar_t*, wchar_t**),
                 HResult (Bag::*set)(const wchar_t*, const wchar_t*, uint32_t)) {
        wchar_t* text = nullptr;
        const HResult result = (m_from->*get)(m_name, &text);
        WideStrHolder hold;
        hold.Attach(text, true);
        return result < 0 || !m_writes ? result : (m_to->*set)(m_name, text, m_saved);
    }
    HResult Bytes() {
        uint32_t size = 0;
        uint8_t* bytes = nullptr;
        HResult result = m_from->GetBinaryProperty(m_name, &size, &bytes);
        if (result >= 0 && m_writes) result = m_to->SetBinaryProperty(m_name, size, bytes, m_saved);
        // The buffer belongs to this function and comes from malloc. It is freed after errors too,
        // when bytes may still be null.
        std::free(bytes);
        return result;
    }
    HResult Reference() {  // copies a reference even if its item has been removed
        // Only the second bag interface can give the raw text of a reference. Bags without it are
        // read with the ordinary getter, and the setter is the same either way.
        const InterfaceRef<IqxProjectPropertyBag2> from(
            QueryFor<IqxProjectPropertyBag2>(m_from, kIqxProjectPropertyBag2Id));
        if (!from) return Text(&Bag::GetItemReferenceProperty, &Bag::SetItemReferenceProperty);
        wchar_t* text = nullptr;
        const HResult result = from->GetItemReferencePropertyRaw(m_name, &text);
        WideStrHolder id;
        id.Attach(text, true);
        return result < 0 || !m_writes ? result : m_to->SetItemReferenceProperty(m_name, id.Get(), m_saved);
    }
    HResult RelativePath() {
        const InterfaceRef<IqxProjectPropertyBag3> from(
            QueryFor<IqxProjectPropertyBag3>(m_from, kIqxProjectPropertyBag3Id)),
            to(QueryFor<IqxProjectPropertyBag3>(m_to, kIqxProjectPropertyBag3Id));
        if (!from || !to) return kHResultNoInterface;
        AutoPath path;
        const HResult result = from->GetPath2Property(m_name, path.Var());
        return result < 0 || !m_writes ? result : to->SetPath2Property(m_name, path.Get(), m_saved);
    }

    const wchar_t* const m_name;
    IqxProjectPropertyBag *const m_from, *const m_to;
    const bool m_writes;
    const uint32_t m_saved;
};

// Chooses getter and setter by the type that the source reported. A type that isn't listed is an
// error and not a skip, so a new property type needs a case here.
HResult PropertyCopy::Copy(uint32_t type) {
    switch (static_cast<qxProjectPropType>(type)) {
        case kStrProp:
            return Text(&Bag::GetStringProperty, &Bag::SetStringProperty);
        case kIntProp:
            return Plain(&Bag::GetIntegerProperty, &Bag::SetIntegerProperty);
        case kBinProp:
            return Bytes();
        case kRefProp:
            return Reference();
        case kDblProp:
            return Plain(&Bag::GetDoubleProperty, &Bag::SetDoubleProperty);
        case kUIntProp:
            return Plain(&Bag::GetUnsignedProperty, &Bag::SetUnsignedProperty);
        case kBoolProp:
            return Plain(&Bag::GetBooleanProperty, &Bag::SetBooleanProperty);
        case kXmlProp:
            return Text(&Bag::GetString8Property, &Bag::SetString8Property);
        case kPathProp: {
            AutoPath path;
            const HResult result = m_from->GetPathProperty(m_name, path.Var());
            return result < 0 || !m_writes ? result : m_to->SetPathProperty(m_name, path.Get(), m_saved);
        }
        case kPathRelProp:
            return RelativePath();
        default:
            return kHResultFail;
    }
}

}  // namespace

HResult CopyPropertyBag(IqxProjectPropertyBag* source, IqxProjectPropertyBag* destination, bool overwrite,
                        IqxPropertyFilter* filter) {
    if (!source || !destination) return kHResultBadArg;
    InterfaceRef<IqxEnumPropertyTag> names;
    HResult result = source->EnumProperties(names.Var());
    if (result < 0 || !names) return result < 0 ? result : kHResultFail;
    while (result >= 0) {
        wchar_t* name = nullptr;
        uint32_t count = 0;
        // A nonzero answer ends the list. The result of the last property stands, or that of
        // EnumProperties if there was none.
        if (names->Next(1, &name, &count)) break;
        WideStrHolder hold;
        hold.Attach(name, true);
        // The filter decides before the type is read, so a property that it turns down can't stop
        // the copy through an unknown type.
        if (filter && filter->Accept(name, source, destination) != 1) continue;
        uint32_t type = 0;
        result = source->GetPropertyType(name, &type);
        if (result < 0) break;
        const bool writes = overwrite || destination->HasProperty(name) == 1;
        result = PropertyCopy(name, source, destination, writes).Copy(type);
    }
    return result;
}

// Arrays for modules.

HResult GuidListToArray(const QXGuidType* const* list, QXGuidType** out, uint32_t* count) {
    // Counts up to the null at the end: two GUIDs and a null give 2. An empty list succeeds with a
    // count of 0 and leaves *out as it was.
    uint32_t length = 0;
    while (list[length]) length++;
    *count = length;
    if (!length) return kHResultOK;
    *out = static_cast<QXGuidType*>(std::malloc(length * sizeof(QXGuidType)));
    if (!*out) return kHResultNoMemory;
    std::transform(list, list + length, *out, [](const QXGuidType* guid) { return *guid; });
    return kHResultOK;
}

void FreeStringArray(wchar_t*** array, uint32_t count) {
    for (uint32_t i = 0; *array && i < count; i++) WideStrFree((*array)[i]);
    std::free(std::exchange(*array, nullptr));
}
HResult MergeStringArrays(uint32_t countA, uint32_t countB, wchar_t** b, wchar_t*** a) {
    if (!countA) {
        std::free(std::exchange(*a, b));
        return kHResultOK;
    }
    auto** merged = static_cast<wchar_t**>(std::calloc(size_t{countA} + countB, sizeof(wchar_t*)));
    // Moves each text instead of copying it. The old slot becomes null, so freeing the old arrays
    // below can't free a text that now belongs to merged.
    const auto take = [](wchar_t** from, uint32_t count, wchar_t** to) {
        for (uint32_t i = 0; i < count; i++)
            to[i] = from && from[i] ? std::exchange(from[i], nullptr) : NewWideStr(std::string());
    };
    const MgErr err = !merged ? MgErr{kErrNoMemory} : TryMgErr([&] {
        // With countA 2 and countB 1, the texts of a go to slots 0 and 1 and that of b to slot 2.
        // If making an empty text throws halfway, the slots not yet reached are still null from
        // calloc.
        take(*a, countA, merged);
        take(b, countB, merged + countA);
    });
    FreeStringArray(&b, countB);
    FreeStringArray(a, countA);
    // After an error merged is freed and becomes null, so *a is null too and the caller has no
    // array left to free.
    if (err) FreeStringArray(&merged, countA + countB);
    *a = merged;
    return err ? kHResultNoMemory : kHResultOK;
}

const char* GetLibraryPropertyName(LibraryPropertyIndex index) {
    // The order follows LibraryPropertyIndex: index 2, kDatabasePath, gives "Database Path".
    static constexpr const char* kNames[] = {"Database Computer",
                                             "Database Name",
                                             "Database Path",
                                             "Data Lifespan",
                                             "Enable Data Logging",
                                             "Alarm Database Computer",
                                             "Alarm Database Name",
                                             "Alarm Database Path",
                                             "Use Data Logging Database",
                                             "Enable Alarms Logging",
                                             "Serialized ACL",
                                             "Default Process Name",
                                             "Autodeploy Variables",
                                             "TempRequestAutoDeploy",
                                             "SaveStatePeriod",
                                             "OdbcConnectionString",
                                             "OdbcDoubleLoggingTableName",
                                             "OdbcBooleanLoggingTableName",
                                             "OdbcStringLoggingTableName",
                                             "OdbcAlarmLoggingTableName",
                                             "OdbcEnableDataLogging",
                                             "OdbcEnableAlarmLogging",
                                             "OdbcReconnectPeriod",
                                             "OdbcUsername",
                                             "OdbcPassword"};
    // Catches a name added on one side only; two names in the wrong order would still pass.
    static_assert(std::size(kNames) == kLibraryPropertyCount);
    return kNames[index];
}
