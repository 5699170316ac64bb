// Changes to classes in memory: new methods, other names, other parents.
#include <algorithm>

#include "UDClass/ClassFinishing.h"
#include "UDClass/ClassLibraryRefs.h"
#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassAPILinkObj.h"
#include "UDClass/UDClassLibrary.h"
#include "libraries/BytesProperty.h"
#include "linker/CloseOperation.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "saveload/Above.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDFunction.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISettings.h"

// The item keeps what it must know about the VI when that has gone, as the items in class files do.
void UDClassLibrary::MemberAdded(LibraryItem& item) {
    // Only a reference to a method whose VI is in memory gives something to record; for other
    // items the bag stays as it is.
    const VirtualInstrument* const vi = item.member->GetType() == kClassToMemberVI && item.member->GetRefee()
                                            ? item.member->GetRefee()->GetVI()
                                            : nullptr;
    if (!vi) return;
    CProjectDataItem& bag = *item.GetBag();
    const VISettingsRecord& settings = vi->Settings();
    // A method counts as static when its interface type yields 0xFFFF in place of a first dynamic
    // input.
    const bool isStatic = FunctionFirstDynamicInput(settings.interfaceType) == 0xFFFF;
    bag.SetBool("ZD.ClassItem.IsStaticMethod", isStatic, true);
    bag.SetInt("ZD.ClassItem.Flags", int32_t(vi->flags.GetBits()), true);
    bag.SetInt("ZD.ClassItem.State", int32_t(vi->GetInstrState()), true);
    bag.SetInt("ZD.ClassItem.ExecutionSystem", settings.execSystem, true);
    bag.SetInt("ZD.ClassItem.Priority", settings.priority, true);
    // The terminals are kept as a flattened list with a single type, which is then turned into the
    // bytes of a property. If a step fails, only this property isn't set: the others are stored
    // already, and the failure is just logged.
    TMTypeList pane;
    pane.Append(GetMethodPane(item));
    PersistTDData persist(nullptr, GetIdentity().GetContext(), fileVersion);
    AutoDSHandle<> types;
    std::string bytes;
    MgErr err = FlattenListOfTypes(persist, pane, nullptr, types.Var(), false);
    if (!err)
        err = PropertyFromBytes({reinterpret_cast<const char*>(*types), size_t(DSGetHandleSize(types.Get()))}, &bytes);
    if (!err) bag.SetBin("ZD.ClassItem.ConnectorPane", bytes, true);
    if (err) DbgMsg(kDWarn) << "the class " << GetIdentity() << " does not know the terminals of a method: " << err;
}

// The scope of a method holds for those methods in the classes below, too.
void UDClassLibrary::ScopeChanged(const LibraryItem& item) {
    QXLibrary::ScopeChanged(item);
    // The inner loop walks a copy of the list of interfaces, so a notification that alters the
    // list doesn't disturb it.
    for (const UDClassLibrary* const one : ListRelated(&UDClassLibrary::GetChildren))
        for (UDClassAPILinkObj* const interface : std::vector<UDClassAPILinkObj*>(one->m_interfaces))
            if (interface->GetItemName() == item.GetName()) interface->NotifyAccessScopeChanged();
}

// Renames the class object first, if there is one, and then lets the interfaces follow. An error
// doesn't stop the rest: every interface gets its call, and the first error is the answer.
MgErr UDClassLibrary::NameChanged() {
    MgErr result = m_object ? OMUDClassMgr::Get()->RenameUDClass(*m_object, GetIdentity()) : MgErr{kErrNone};
    const std::vector<UDClassAPILinkObj*> interfaces = m_interfaces;
    for (UDClassAPILinkObj* const one : interfaces)
        if (const MgErr err = one->FollowClassName(); !result) result = err;
    ClassToFinish(*this);  // its methods have other names, too
    FinishClassLoads(nullptr);
    return result;
}

// A VI that refers to a class above may have values of this class, too.
bool UDClassLibrary::IsUsedByRuns() const {
    // A user that has no VI doesn't count as a run.
    const auto runs = [](const LinkRef* user) {
        const VirtualInstrument* const vi = user->GetRefer().GetVI();
        return vi && IsVIInUse(*vi);
    };
    for (const UDClassLibrary* const one : ListRelated(&UDClassLibrary::GetParents))
        for (const UDClassAPILinkObj* const interface : one->m_interfaces)
            if (std::ranges::any_of(interface->GetReferringLinkRefs(), runs)) return true;
    return false;
}

// Makes new class objects for this class and all classes below it, whose values contain its data. Either all are made,
// or none.
MgErr UDClassLibrary::RenewClassObjects() {
    return TryMgErr([this]() -> MgErr {
        // The number of classes above it, and the class: ancestors come first.
        std::vector<std::pair<size_t, UDClassLibrary*>> family;
        // Classes without a class object are left out, as they have nothing to replace.
        for (const UDClassLibrary* const one : ListRelated(&UDClassLibrary::GetChildren))
            if (one->m_object)
                family.emplace_back(one->ListRelated(&UDClassLibrary::GetParents).size(),
                                    const_cast<UDClassLibrary*>(one));
        // A class has all the ancestors of its parent and itself in its list, so its number is
        // greater than the parent's. With A at the top, B below it, and C below B, the numbers are
        // 1, 2 and 3, and B is made when A already has its new object.
        std::stable_sort(family.begin(), family.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
        std::vector<OMUDClassMgr::Change> changes;
        // With the room reserved, the list needs no memory between the making of an object and its
        // entry here, which the way back depends on.
        changes.reserve(family.size());
        MgErr err = kErrNone;
        for (size_t i = 0; i < family.size() && !err; i++) {
            OMUDClassRef made;
            err = OMUDClassMgr::Get()->MakeUDClass(*family[i].second, family[i].second->m_object.Get(), &made);
            if (err) break;
            changes.push_back({family[i].second->m_object, made});
            family[i].second->m_object = made;  // the classes below it take it as their parent
        }
        // The manager gets all pairs of former and new objects in one call, once the whole family
        // has been made.
        if (!err) err = OMUDClassMgr::Get()->ReplaceUDClasses(changes);
        // Entry i of the changes belongs to entry i of the family, since both are filled in the
        // same order. If the third of five classes fails, there are two changes, and just those
        // two classes get their former objects back.
        for (size_t i = 0; i < changes.size(); i++)
            if (err)
                family[i].second->m_object = changes[i].former;
            else
                ClassToFinish(*family[i].second);
        // Runs after every class of the family has been queued, so that none is finished while
        // others still wait to be announced.
        if (!err) FinishClassLoads(nullptr);
        return err;
    });
}

// Brings the class object up to date once a parent is in memory. Without an object it tries to
// make one. Otherwise the object is renewed only if all parents can be had, no run uses the class,
// and the parents differ from those it was made with.
void UDClassLibrary::ParentHasCome() {
    if (!m_object) return MakeClassObject();
    std::vector<OMUDClass*> parents;
    if (GetParentClasses(&parents) || IsUsedByRuns()) return;
    const auto isSame = [](const OMUDClassRef& known, const OMUDClass* now) { return known.Get() == now; };
    const auto& known = m_object->GetParentRefs();
    // Compares the objects themselves, in order: a parent that was given a new object counts as
    // different, though its name is the same.
    if (std::equal(known.begin(), known.end(), parents.begin(), parents.end(), isSame)) return;
    if (const MgErr err = RenewClassObjects())
        DbgMsg(kDWarn) << "the class " << GetIdentity() << " keeps its former parents: " << err;
}

// Answers the reference to the parent class, as opposed to interfaces. Only a loaded library can
// tell which it is, so a loaded class comes first, and then the first reference that isn't loaded.
// Null if there are only loaded interfaces, or no references.
LinkRef* UDClassLibrary::FindParentClassRef() const {
    const std::vector<LinkRef*> refs = GetInheritanceRefs();
    const auto isClass = [](const LinkRef* ref) {
        return ref->GetRefee() && !static_cast<UDClassLibrary*>(ref->GetRefee())->m_isInterface;
    };
    auto found = std::ranges::find_if(refs, isClass);
    if (found == refs.end()) found = std::ranges::find_if(refs, [](const LinkRef* ref) { return !ref->GetRefee(); });
    return found == refs.end() ? nullptr : *found;
}

MgErr UDClassLibrary::SetParentClassObject(OMUDClass& parent) {
    // A parent that descends from this class would close a circle. The root is exempt from the
    // check of the context, as it serves all of them.
    if (!m_object || m_isInterface || parent.IsInterface() || parent.IsPlaceholder() || &parent == m_object.Get() ||
        parent.IsDescendantOf(*m_object) || (!parent.IsRoot() && parent.Context() != m_object->Context()))
        return kErrBadArg;
    if (IsUsedByRuns()) return kErrNotWhileRunning;
    // The references are right already, so only the objects are made anew.
    if (m_object->GetParentClass() == &parent) return RenewClassObjects();
    return TryMgErr([&]() -> MgErr {
        const AutoCloseOperation closing;  // the former parent may be needed again
        // Swaps the reference to the parent class; references to loaded interfaces stay. The root
        // is given as a null identity and gets no reference, so a class directly below it has none
        // to a parent class.
        const auto referTo = [this](const LinkIdentity& udClass) {
            if (LinkRef* const old = FindParentClassRef()) old->Dispose();
            if (!udClass.IsNull()) (new ClassParentRef(udClass, *this))->Load(nullptr);
        };
        const LinkRef* const old = FindParentClassRef();
        // Copied before referTo disposes of the old reference, because the way back needs it.
        const LinkIdentity former = old ? old->GetIdentity() : LinkIdentity();
        referTo(parent.IsRoot() ? LinkIdentity() : parent.Identity());
        // Loading the reference may have brought the object to the new parent already; then it
        // isn't renewed a second time.
        const MgErr err = m_object->GetParentClass() == &parent ? MgErr{kErrNone} : RenewClassObjects();
        // RenewClassObjects has put the objects back itself, so only the reference has to be
        // restored.
        if (err) referTo(former);
        TestBroken();
        return err;
    });
}
