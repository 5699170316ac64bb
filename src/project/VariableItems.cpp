#include "project/VariableItems.h"

#include "context/QXContext.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/ProjectXMLFormat.h"
#include "libraries/QXLibrary.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "project/EIOItems.h"
#include "project/LibraryProjectItem.h"
#include "project/Project.h"
#include "project/ProjectItemNotify.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectItemUtils.h"
#include "project/VariableTypeRefs.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "variable/VariableManager.h"

using namespace zd::variable;

// Names of variables.

CProjectItem* FindVariableNamespaceContainer(CProjectItem* item) {
    while (item && item->IsOfType(kItemTypeVariable)) item = item->GetParent();
    if (!item || HasItemUIInterface(kIqxVariableNamespaceItemUIId, item)) return item;
    CProjectItem* const target = FindTargetSelfOrAncestor(item);
    CProjectItem* const nearest = FindAncestorWithItemUI(item, kIqxVariableNamespaceItemUIId);
    return nearest && nearest != FindAncestorWithItemUI(target, kIqxVariableNamespaceItemUIId) ? nearest : target;
}
bool IsVariableNamespaceContainerOf(const CProjectItem& container, CProjectItem& candidate) {
    CProjectItem* const parent = candidate.GetParent();
    return parent &&
           (FindVariableNamespaceContainer(parent) == &container || FindNamespaceSelfOrAncestor(parent) == &container);
}
LinkIdentity GetVariableIdentity(CProjectItem& item) {
    QualifiedName names;
    names.Insert(item.GetName(), 0);
    CProjectItem* around = FindVariableNamespaceContainer(&item);
    for (; around && !IsTargetItem(around); around = FindAncestorWithItemUI(around, kIqxVariableNamespaceItemUIId))
        names.Insert(around->GetName(), 0);
    const QXContext* const context = item.GetItemAppContext();
    return LinkIdentity::Intern(names, context ? context->GetNumber() : 0, nullptr);
}

// The link objects of variables.

VariableLinkObj::VariableLinkObj(const LinkIdentity& identity, uint32_t handle, CProjectItem& item,
                                 VariableLinkObj** place)
    : ContainerItemLinkObj(identity), m_handle(handle), m_item(item.GetLife()), m_place(place) {
    SetPurgeability(false);  // lives as long as the item
}
bool VariableLinkObj::FindOwnErrors() {
    const MgErr err = TryMgErr([this] {
        const VariableManager& manager = VariableManager::Instance();
        return manager.ValidateAttributes(*manager.GetVariable(m_handle));
    });
    if (err) DbgMsg(kDPrintf) << "VariableLinkObj::SetSelfErrorsCORE - validateAttributes error on " << GetIdentity();
    return err || MissesRefees();
}

VariableBinding::~VariableBinding() {
    if (m_object) m_object->Remove();
    TryMgErr([this] { VariableManager::Instance().Release(handle); });
}
MgErr VariableBinding::Link(CProjectItem& item) {
    const LinkIdentity identity = item.GetLinkIdentity();
    const LibraryItem* const member = item.GetLibraryMembership();
    return TryMgErr([&]() -> MgErr {
        const bool isNew = !m_object;
        if (isNew) m_object = new VariableLinkObj(identity, handle, item, &m_object);
        const MgErr err = isNew ? MgErr{kErrNone} : m_object->UpdateName(identity, true);
        LinkRef* ref = nullptr;
        for (LinkRef* const one : m_object->GetHeldLinkRefs())
            if (one->GetType() == kVariableToLibrary) ref = one;
        if (ref && (!member || !ref->GetIdentity().Matches(member->library.GetIdentity()))) {
            ref->Dispose();
            ref = nullptr;
        }
        if (member && !ref) {
            ref = new MemberToLibraryRef(member->library.GetIdentity(), *m_object, kVariableToLibrary);
            if (!isNew) ref->Load(nullptr);
        }
        const MgErr failed = isNew ? m_object->Complete() : err;
        return failed ? failed : LinkVariableTypes(*m_object);
    });
}
void CProjectItem::UpdateLinkObjNames() {
    if (m_eioLink) m_eioLink->Update(*this);
    if (m_variable) {
        m_variable->Link(*this);
        const LibraryItem* const member = GetLibraryMembership();
        if (member && member->member) member->member->UpdateName(GetLinkIdentity());
    }
    for (ProjectItemIterator children(this, true); CProjectItem* const child = children.Next();)
        child->UpdateLinkObjNames();
}

// Binding items to variables.

uint32_t CProjectItem::GetVariableHandle() const {
    return m_variable ? m_variable->handle : 0;
}

CProjectDataItem::Ref GetVariablePropertyBag(CProjectItem& item) {
    LibraryItem* const member = item.GetLibraryMembership();
    return member ? member->GetBag() : item.GetDataItem();
}

// Finds a variable of the same library that is already in use, for another project or machine. 0 when there is none.
static uint32_t FindSharedVariableHandle(const CProjectItem& item, const LinkIdentity& identity) {
    const LibraryItem* const member = item.GetLibraryMembership();
    const PathRef file = member ? member->library.GetFile() : PathRef();
    if (!file.IsAPath()) return 0;
    for (const LinkObj* const object : FindNamesakes(identity, kVariableLink)) {
        const auto* const its = static_cast<const VariableLinkObj*>(object);
        const LibraryItem* const other = its->GetItem() ? its->GetItem()->GetLibraryMembership() : nullptr;
        if (other && other->library.GetFile().Compare(file, PathRef::kExact)) return its->GetHandle();
    }
    return 0;
}

// Updates settings of old releases. If they don't name their version, that of the file counts.
static void MutateSettings(const CProjectItem& item, CProjectDataItem& bag) {
    const LibraryItem* const member = item.GetLibraryMembership();
    const uint32_t fileVersion = member ? member->library.fileVersion : item.GetProject()->GetFileVersion();
    if (!fileVersion) DbgMsg(kDWarn) << "Project doesn't have loaded version; trying gQXAPIVersion";
    if (!bag.HasProperty("version")) bag.SetUInt("version", fileVersion ? fileVersion : kRunningVersion, false);
    MutatePropertyBag(&bag, kRunningVersion);
}

// Takes the persistent identifier from the place where old releases stored it.
static bool TakeOldPersistentID(CProjectDataItem& bag, QXGuidType* persistent) {
    std::string text;
    if (bag.GetString("varPersistentID", &text)) return false;
    bag.RemoveProperty("varPersistentID");
    return BracedTextToGuid(text, persistent);
}

// Binds the item to a variable of the process. A variable in a library waits until the library lists it: its settings
// aren't known before.
MgErr CProjectItem::InitVariable() {
    const bool waits = GetLibraryAround(LibraryOf::kAny) && !GetLibraryMembership();
    if (!IsOfType(kItemTypeVariable) || m_variable || waits) return kErrNone;
    const NotifySuppression quiet(*this);
    const CProject::DirtyScope unchanged(*m_project);
    const CProjectDataItem::Ref bag = GetVariablePropertyBag(*this);
    if (!bag) {
        DbgMsg(kDWarnInternal) << "Variable does not have a property bag to write to!";
        return kErrBadArg;
    }
    return TryMgErr([&] {
        VariableManager& manager = VariableManager::Instance();
        bag->SetString("name", m_name, false);
        const bool isStored = bag->HasProperty("type") || bag->HasProperty("featurePacks");
        uint32_t handle = 0;
        if (isStored) {
            MutateSettings(*this, *bag);
            handle = FindSharedVariableHandle(*this, GetLinkIdentity());
            if (handle)
                manager.AddRef(handle);
            else
                handle = manager.Register(PropertyBagToVariable(*bag));
        } else {
            Variable variable = manager.NewVariable();
            variable.SetName(m_name);
            handle = manager.Register(variable);
        }
        // Releases the variable if anything below fails.
        const auto binding = std::make_shared<VariableBinding>(handle);
        if (!isStored) VariableToPropertyBag(*manager.GetVariable(handle), bag.get());
        bag->SetInt("varHandle", static_cast<int32_t>(handle), false);
        QXGuidType old{};
        const bool hasOld = isStored && TakeOldPersistentID(*bag, &old);
        m_project->MakePersistentID(*this, hasOld ? &old : nullptr);
        const MgErr err = binding->Link(*this);
        if (!err) m_variable = binding;
        return err;
    });
}

void RenameVariable(CProjectItem& item) {
    const CProjectDataItem::Ref bag = GetVariablePropertyBag(item);
    const uint32_t handle = item.GetVariableHandle();
    if (!handle || !bag) return;
    TryMgErr([&] {
        VariableManager& manager = VariableManager::Instance();
        manager.ChangeVariable(handle, [&](Variable& variable) { variable.SetName(item.GetName()); });
        const std::lock_guard hold(item.GetProject()->GetLock()->mutex);  // other threads may be reading properties
        bag->SetString("name", item.GetName(), false);                    // the other settings may have changed there
    });
}
