/*
 * Keeps, for an item of a class that others link to, one reference to each VI that a call may run.
 * The class, the kind and the item's name are packed into one identity; LoadUDClassAPILinkObj
 * takes it apart to find or load the class, makes the object and calls Update, which looks the VIs
 * up in the hierarchy. The constructor enters the object in its class's list, and UpdateInterfaces
 * goes through these lists, from a class up through its parents, to bring the references up to
 * date after a change.
 */
#include "UDClass/UDClassAPILinkObj.h"

#include <algorithm>

#include "UDClass/UDClassLibrary.h"
#include "UDClass/VIToClassRefs.h"
#include "libraries/Above.h"
#include "libraries/LibraryLoading.h"
#include "linker/LinkRef.h"
#include "linker/VILinkRefs.h"
#include "mgcore/DebugStream.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"

namespace {

// Refers to a VI that may run when the method is called. The reference never loads it.
class APIToVIRef final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return kClassCallToVI; }
    uint32_t GetRefeeType() const override { return FourCC("BSVI"); }
    bool IsFriendRef() const override { return true; }

private:
    // Passes the change one step up, from this reference's holder to those that refer to the
    // holder.
    MgErr AfterPatch(LinkObj*) override { return GetRefer().NotifyRefersOfChange(); }
};

// Makes callers of a broken class broken.
class APIToClassRef final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return FourCC("AP2L"); }
    uint32_t GetRefeeType() const override { return kClassLink; }
};

}  // namespace

// The last name of the identity consists of the kind, a length byte, and the item's name.

LinkIdentity UDClassAPILinkObj::UDClassIdentToAPIIdent(const LinkIdentity& udClass, APIKind kind,
                                                       const std::string& name) {
    const bool hasName = kind != APIKind::kClass && kind != APIKind::kOther;
    // The kind and the length take two bytes, so 253 bytes of the item give a last name of at most
    // 255 bytes, and the length fits into its byte.
    const std::string item = hasName ? name.substr(0, 253) : std::string();
    QualifiedName all;
    // The packed name goes in at the end, after the names of the class. If either step fails the
    // identity is null, so callers have to test for that.
    if (all.Assign(udClass.GetQualifiedName()) ||
        all.Insert(std::string(1, char(kind)) + char(item.size()) + item, all.Size()))
        return {};
    return udClass.WithQualifiedName(all);
}
LinkIdentity UDClassAPILinkObj::APIIdentToUDClassIdent(const LinkIdentity& interface) {
    QualifiedName all;
    // A packed identity has at least two names, the class's and the packed one. With fewer there
    // is no class to name, and the answer is a null identity.
    if (interface.GetQualifiedName().Size() < 2 || all.PrependNames(interface.GetQualifiedName(), 1)) return {};
    return interface.WithQualifiedName(all);
}
APIKind UDClassAPILinkObj::GetKind() const {
    const std::string& name = GetIdentity().GetName();
    return name.empty() ? APIKind::kOther : APIKind(name[0]);
}
std::string UDClassAPILinkObj::GetItemName() const {
    const std::string& name = GetIdentity().GetName();
    // Skips the kind and the length without reading them: "\x01\x08Speak.vi" gives Speak.vi, and
    // the two bytes of a kClass identity give an empty name.
    return name.size() < 2 ? std::string() : name.substr(2);
}

UDClassAPILinkObj::UDClassAPILinkObj(const LinkIdentity& identity, UDClassLibrary& ownerClass)
    : LinkObj(identity), m_ownerClass(&ownerClass) {
    // The destructor takes this entry out again, so the class's list holds no object that has
    // gone.
    ownerClass.m_interfaces.push_back(this);
    new APIToClassRef(ownerClass.GetIdentity(), *this);
}
UDClassAPILinkObj::~UDClassAPILinkObj() {
    // Without a class there is no list left to correct.
    if (m_ownerClass) std::erase(m_ownerClass->m_interfaces, this);
}

LibraryToItemRef* UDClassAPILinkObj::GetMemberLinkRef() const {
    // The class as a type has no member, so its null is no error; for the other kinds null means
    // that neither the class nor one above it has the item.
    return GetKind() == APIKind::kClass || !m_ownerClass ? nullptr
                                                         : m_ownerClass->FindInheritedMemberVILinkRef(GetItemName());
}
VirtualInstrument* UDClassAPILinkObj::GetMemberVI() const {
    const LibraryToItemRef* const member = GetMemberLinkRef();
    return member && member->GetRefee() ? member->GetRefee()->GetVI() : nullptr;
}
std::vector<VirtualInstrument*> UDClassAPILinkObj::GetImplementations() const {
    std::vector<VirtualInstrument*> vis;
    // The object also holds its reference to the class, which the type test leaves out. References
    // whose VI isn't in memory are passed over, so there may be fewer VIs than references.
    for (const LinkRef* const ref : GetHeldLinkRefs())
        if (ref->GetType() == kClassCallToVI && ref->GetRefee()) vis.push_back(ref->GetRefee()->GetVI());
    return vis;
}

std::vector<const UDClassLibrary*> UDClassAPILinkObj::ListClassesBelow() const {
    const bool hasItem = GetKind() != APIKind::kClass && GetKind() != APIKind::kOther;
    std::vector<const UDClassLibrary*> below;
    if (hasItem && m_ownerClass) below = m_ownerClass->ListRelated(&UDClassLibrary::GetChildren);
    // Takes the class itself out of the list, so that only those below it remain.
    std::erase(below, m_ownerClass);
    return below;
}

// An interface may leave a method to the classes that implement it.
bool UDClassAPILinkObj::FindOwnErrors() {
    return !m_ownerClass || (GetKind() != APIKind::kClass && !GetMemberLinkRef());
}

void UDClassAPILinkObj::FindImplementations(std::vector<LinkIdentity>* all) const {
    const LibraryToItemRef* const own = GetMemberLinkRef();
    if (!own) return;
    all->push_back(own->GetIdentity());
    // A static accessor runs just the VI found from its own class, so the classes below don't
    // matter.
    if (!IsDispatching(GetKind())) return;
    for (const UDClassLibrary* const below : m_ownerClass->ListRelated(&UDClassLibrary::GetChildren)) {
        // A class that implements an interface may inherit the method from its parent.
        const LibraryToItemRef* const one = below->FindInheritedMemberVILinkRef(GetItemName());
        // Classes that inherit the method lead to a VI that is already listed. If Dog overrides
        // Animal's Speak.vi and Cat doesn't, the lookups give Animal's, Dog's and again Animal's,
        // and two identities remain.
        if (one && std::none_of(all->begin(), all->end(),
                                [&](const auto& known) { return known.Matches(one->GetIdentity()); }))
            all->push_back(one->GetIdentity());
    }
}

// Compares the references held now with those wanted, and changes only the difference. With
// Animal's and Dog's VIs held and Animal's and Cat's wanted, Animal's reference stays, Cat's is
// made and Dog's is disposed of.
void UDClassAPILinkObj::Update() {
    std::vector<LinkIdentity> wanted;
    FindImplementations(&wanted);
    LinkRefWalk old;
    for (LinkRef* const ref : GetHeldLinkRefs())
        if (ref->GetType() == kClassCallToVI) old.refs.push_back(ref);
    for (const LinkIdentity& vi : wanted) {
        // Entries of references that stay have been set to null, hence the test before the
        // identity is read.
        const auto known = std::find_if(old.refs.begin(), old.refs.end(),
                                        [&](const LinkRef* ref) { return ref && ref->GetIdentity().Matches(vi); });
        if (known != old.refs.end())
            *known = nullptr;
        else
            (new APIToVIRef(vi, *this))->Load(nullptr);
    }
    // What is left in the list matched no wanted VI.
    for (size_t i = 0; i < old.refs.size(); i++)
        if (LinkRef* const gone = old.refs[i]) gone->Dispose();
    // LoadUDClassAPILinkObj calls Update before Complete. While the object is incomplete, its
    // references are set up, but it isn't tested and nobody is notified.
    if (GetFlags() & kLinkObjIncomplete) return;
    TestBroken();
    NotifyRefersOfChange();
}

// Needs the owner class, so it must not be called after the class has gone.
MgErr UDClassAPILinkObj::FollowClassName() {
    const LinkIdentity identity = UDClassIdentToAPIIdent(m_ownerClass->GetIdentity(), GetKind(), GetItemName());
    if (identity.IsNull()) return kErrNoMemory;
    // Has to be found out before UpdateName, after which the object's identity would no longer
    // show the difference.
    const bool isOther = !GetIdentity().Matches(identity);
    const MgErr err = UpdateName(identity, true);
    LinkRefWalk users;
    if (isOther) users.refs = GetReferringLinkRefs();
    for (size_t i = 0; i < users.refs.size(); i++) {
        const LinkRef* const user = users.refs[i];
        // Users with these two types of reference are not notified, nor are those that aren't VIs.
        const bool isData = user && (user->GetType() == FourCC("DDPI") || user->GetType() == FourCC("TCPI"));
        if (VirtualInstrument* const vi = user && !isData ? user->GetRefer().GetVI() : nullptr)
            NotifyVIOfChangedLink(*vi, "VIToUDClassAPILinkRef::UpdateNameCore", identity);
    }
    return err;
}

// Sets *named only for a link object of this kind, and then even if the VI isn't in memory and the
// answer is null.
const VirtualInstrument* GetMethodVI(const LinkObj& object, const QXLibrary** named) {
    if (object.GetType() != kInterfaceLink) return nullptr;
    const auto& interface = static_cast<const UDClassAPILinkObj&>(object);
    *named = interface.GetOwnerClass();
    return interface.GetMemberVI();
}

void UpdateInterfaces(const UDClassLibrary& library, std::unordered_set<const UDClassLibrary*>* done) {
    std::vector<const UDClassLibrary*> above{&library};
    // The list grows while it is walked, so it is read by index; an iterator would not survive the
    // insertion.
    for (size_t i = 0; i < above.size(); i++) {
        // A class reached by two paths is updated once. Its parents need no second visit either,
        // as they were queued when it entered the set. A set kept over several calls saves the
        // work between them, too.
        if (!done->insert(above[i]).second) continue;
        // A copy, so that the loop holds even if updating changes the class's own list.
        const std::vector<UDClassAPILinkObj*> interfaces = above[i]->GetInterfaces();
        for (UDClassAPILinkObj* const one : interfaces) one->Update();
        const std::vector<UDClassLibrary*> parents = above[i]->GetParents();
        above.insert(above.end(), parents.begin(), parents.end());
    }
}

// A context has one class of a name. A program that brings a copy uses the class that came first, unless that is
// broken.
static UDClassLibrary* FindSoundClass(const LinkIdentity& udClass) {
    for (LinkObj* const one : FindNamesakes(udClass, kClassLink)) {
        UDClassLibrary* const library = AsClassLibrary(one);
        // A bad class still counts as sound when it has only values. It also needs its class
        // object and the very same identity, not just the name.
        const bool isSound = !library->IsBad() || library->HasOnlyValues();
        if (isSound && library->GetClassObject() && library->GetIdentity().Matches(udClass)) return library;
    }
    return nullptr;
}
UDClassLibrary* LoadUDClassLibrary(const LinkIdentity& udClass, LoadState& load) {
    MgErr err = kErrNone;
    if (udClass.IsNull()) return nullptr;
    UDClassLibrary* library = FindSoundClass(udClass);
    if (!library) library = AsClassLibrary(LoadQXLibraryFile(&err, udClass, load));
    // Also done for a class that was already in memory. An error from loading isn't handed on;
    // callers see only null.
    if (library) library->LoadMethodsAgain();
    return library;
}

UDClassAPILinkObj* LoadUDClassAPILinkObj(MgErr* err, const LinkIdentity& interface, LoadState& load) {
    *err = kErrNone;
    // Looks anew at each call, because loading the class in between may have made the object.
    const auto find = [&] { return static_cast<UDClassAPILinkObj*>(LookupLinkObj(interface, kInterfaceLink)); };
    if (UDClassAPILinkObj* const known = find()) return known;
    UDClassLibrary* const library = LoadUDClassLibrary(UDClassAPILinkObj::APIIdentToUDClassIdent(interface), load);
    if (library && find()) return find();  // the methods of the class use the link object, too, and may have made it
    if (library) {
        auto* const made = new UDClassAPILinkObj(interface, *library);
        made->Update();
        *err = made->Complete(&load);
        // The item can be looked up only now that the object exists. An object without its item is
        // removed, and kErrNotFound replaces the result of Complete. An object that is returned
        // may still come with an error from Complete.
        if (made->GetKind() == APIKind::kClass || made->GetMemberLinkRef()) return made;
        made->Remove();
    }
    *err = kErrNotFound;
    return nullptr;
}
