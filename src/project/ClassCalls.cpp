// What programs read of classes in projects: their relatives, members and values.
#include <algorithm>
#include <set>

#include "UDClass/UDClassAPILinkObj.h"
#include "UDClass/UDClassLibrary.h"
#include "linker/LinkRef.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "project/ProjectRefsPriv.h"
#include "qxrt/PseudoPaths.h"
#include "tdcore/QXDataPtr.h"
#include "vi/VI.h"

namespace {

UDClassLibrary* ClassOfItem(CProjectItem& item) {
    return AsClassLibrary(GetLibraryOfItem(item, true));
}

MgErr GiveParent(const ItemPropertyCall& call, const UDClassLibrary& its) {
    // Zero is given first, so the program has no stale reference if a later step fails.
    call.Give(uint32_t{0});
    if (its.IsInterface()) return kErrInterfaceHasNoParent;
    const UDClassLibrary* const parent = its.GetParentClassLibrary();
    const auto isMissing = [](const LinkRef* ref) { return !ref->GetRefee(); };
    // A class without a parent is no error and answers 0. If one of its inheritance references has
    // nothing in memory behind it, the parent is unknown rather than absent, and that is an error.
    if (!parent) return std::ranges::any_of(its.GetInheritanceRefs(), isMissing) ? MgErr{kErrBadArg} : kErrNone;
    uint32_t refnum = 0;
    const MgErr err = OpenLibraryItemRefnum(call.application, call.item.GetProject(), *parent, kClassRefClass, &refnum);
    return err ? err : call.Give(refnum);
}
// Makes references to the child classes. Opening projects may change what is in memory, so each class is looked up
// again.
MgErr GiveChildren(const ItemPropertyCall& call, const UDClassLibrary& its) {
    std::vector<LinkIdentity> children;
    for (const UDClassLibrary* const child : its.GetChildren()) children.push_back(child->GetIdentity());
    // Opening a reference may also remove the item. The shared pointer outlives it, and the
    // pointer inside is tested before each use.
    const std::shared_ptr<CProjectItem*> life = call.item.GetLife();
    std::vector<uint32_t> refnums;
    MgErr err = kErrNone;
    for (const LinkIdentity& identity : children) {
        const LinkObj* const child = LookupLinkObj(identity, kClassLink);
        if (!child || !*life) continue;
        err = OpenLibraryItemRefnum(call.application, (*life)->GetProject(), *child, kClassRefClass,
                                    &refnums.emplace_back());
        // The slot was added before the call to receive the number. It is removed on failure so
        // that the loop below releases only references that were opened.
        if (err) refnums.pop_back();
        if (err) break;
    }
    if (!err) return GiveRefnums(call.Value(), refnums);
    for (const uint32_t refnum : refnums) ReleaseServerRef(refnum);  // with an error the program gets no references
    return err;
}

MgErr GivePrivateData(const ItemPropertyCall& call, const UDClassLibrary& its) {
    call.Give(uint32_t{0});
    if (its.IsInterface()) return kErrInterfaceHasNoData;
    VirtualInstrument* const control = its.GetPrivateDataControl();
    uint32_t refnum = 0;
    // A class without a control for its data answers 0 without an error.
    const MgErr err = control ? GiveVIRefnum(call, *control, &refnum) : kErrNone;
    return err ? err : call.Give(refnum);
}

MgErr GiveDefault(const ItemPropertyCall& call, const UDClassLibrary& its) {
    const OMUDClass* const object = its.GetClassObject();
    if (!object) return kErrClassNotInMemory;
    // The checks go from missing to unusable, so the program learns the first reason. Only then is
    // a value made from the class's type.
    if (object->Context() != call.application.context) return kErrClassOfOtherContext;
    if (its.IsBad() || object->CheckInstantiable()) return kErrClassUnusable;
    MgErr err = kErrNone;
    QXLocalValue value(object->InstanceTD(), &err);
    if (!err) err = value.InitDefault();
    return err ? err : call.Value().CopyFrom(value);
}

// Gives static or dynamic members, as the property's number says: all of them, or only those of three kinds of VIs.
MgErr GiveMembers(const ItemPropertyCall& call, const UDClassLibrary& its) {
    constexpr uint32_t kStatic = 0x97D7007, kDynamicOfKinds = 0x97D7015, kStaticOfKinds = 0x97D7016;
    constexpr uint16_t kKinds[] = {2, 11, 13};
    const uint32_t id = call.entry.id;
    // The fourth property, 0x97D7006, matches neither test and so gives all dynamic members.
    const bool isLimited = id == kDynamicOfKinds || id == kStaticOfKinds;
    const bool wantsStatic = id == kStatic || id == kStaticOfKinds;
    std::vector<uint32_t> refnums;
    MgErr result = kErrNone;
    for (const LinkRef* const ref : its.GetHeldLinkRefs()) {
        // A member whose VI isn't in memory has no referee and is left out.
        if (ref->GetType() != kClassToMemberVI || !ref->GetRefee()) continue;
        const LibraryItem* const item = static_cast<const LibraryToItemRef*>(ref)->GetItem();
        VirtualInstrument* const vi = ref->GetRefee()->GetVI();
        if (!vi || !item || UDClassLibrary::IsStatic(*item) != wantsStatic) continue;
        if (isLimited && std::ranges::find(kKinds, vi->GetKind()) == std::end(kKinds)) continue;
        uint32_t refnum = 0;
        result = GiveVIRefnum(call, *vi, &refnum);
        if (refnum) refnums.push_back(refnum);
    }
    QXDataPtr array = call.Value();
    const bool isArray = array.type && array.type.IsArray();
    MgErr err = result;
    if (!err) err = isArray ? array.SetArraySize(static_cast<int32_t>(refnums.size())) : MgErr{kErrBadArg};
    // The program gets either the whole array or nothing: if the array has the wrong type or can't
    // be resized, the references opened so far are released here, as nobody else knows their
    // numbers.
    if (err) {
        for (const uint32_t refnum : refnums) ReleaseServerRef(refnum);
        return err;
    }
    int32_t i = 0;
    for (const uint32_t refnum : refnums) array.Element(i++).SetInt32(static_cast<int32_t>(refnum));
    return kErrNone;
}

// No property can be written. Some writes have always been ignored without an error, and still are.
MgErr RefuseWrite(uint32_t id) {
    constexpr struct {
        uint32_t id;
        const char* text;
    } kSilent[] = {
        {0x97D7004, nullptr},
        {0x97D7006, "UDClassLibrary DynamicMembers not writable!"},
        {0x97D7007, "UDClassLibrary StaticMembers not writable!"},
        {0x97D700B, "UDClassLibrary DefaultInstance not writable!"},
        {0x97D700D, "UDClass Library Probes not writable!"},
        {0x97D700F, "UDClass Library Member Data not writable!"},
        {0x97D7012, nullptr},
        {0x97D7013, nullptr},
        {0x97D7015, "UDClassLibrary DynamicMembers not writable!"},
        {0x97D7016, "UDClassLibrary StaticMembers not writable!"},
    };
    // Numbers outside the table are errors: a write to 0x97D7003 gives kErrNotServed, while one to
    // 0x97D7012 passes without even a message.
    const auto* const found = std::ranges::find(kSilent, id, [](const auto& one) { return one.id; });
    if (found == std::end(kSilent)) return kErrNotServed;
    if (found->text) DbgMsg(kDWarnInternal) << found->text;
    return kErrNone;
}

// Finds a method that a class has or inherits: from its parent classes first, else from its interfaces, if these agree.
class MemberSearch {
public:
    MemberSearch(const std::string& name, bool searchesAncestors)
        : m_name(name), m_searchesAncestors(searchesAncestors) {}
    // Searches the class itself, then each parent in depth. The result is null both when nothing
    // is found and when interfaces disagree; isAmbiguous tells the two apart. An object serves one
    // search, because the classes it has seen are kept.
    const LinkRef* Find(const UDClassLibrary& its, bool* isAmbiguous) {
        *isAmbiguous = false;
        if (!m_seen.insert(&its).second) return nullptr;
        if (const LinkRef* const own = its.FindMemberVILinkRef(m_name)) return own;
        const LinkRef* ofInterface = nullptr;
        for (const LinkRef* const ref : m_searchesAncestors ? its.GetInheritanceRefs() : std::vector<LinkRef*>()) {
            const UDClassLibrary* const parent = AsClassLibrary(ref->GetRefee());
            bool hasFailed = false;
            const LinkRef* const found = parent ? Find(*parent, &hasFailed) : nullptr;
            if (hasFailed) *isAmbiguous = true;
            // A parent class settles the search whether it finds the method or fails, and
            // overrides what interfaces before it gave. That is why the loop can't stop at the
            // first interface with a match.
            if (parent && !parent->IsInterface() && (found || hasFailed)) {
                *isAmbiguous = hasFailed;
                return found;
            }
            if (!found) continue;
            // Two interfaces agree if both lead to the same member. Otherwise the search goes on,
            // as a parent class may still follow and decide.
            if (ofInterface && !ofInterface->GetIdentity().Matches(found->GetIdentity())) *isAmbiguous = true;
            ofInterface = found;
        }
        return *isAmbiguous ? nullptr : ofInterface;
    }

private:
    const std::string m_name;
    const bool m_searchesAncestors;
    std::set<const UDClassLibrary*> m_seen;
};

MgErr FindMember(const ItemMethodCall& call) {
    const UDClassLibrary* const its = ClassOfItem(call.item);
    if (!its) {
        DbgMsg(kDWarnInternal) << "We think this is a UDClassLibrary, but can't get pointer to it!";
        return kErrBadArg;
    }
    if (!call.given.Has(1) || !call.given.Has(2)) return kErrBadArg;
    bool isAmbiguous = false;
    MemberSearch search(call.given.Text(1), call.given.Bool(2));
    const LinkRef* const found = search.Find(*its, &isAmbiguous);
    // Parameters 0, 3 and 4 are outputs. They are filled even when nothing is found, with false,
    // an empty path and an empty text.
    call.given.Give(0, found != nullptr);
    const Path path = found ? found->GetIdentity().GetPath() : nullptr;
    if (const MgErr err = GiveSymbolicPath(call.given, 3, path)) return err;
    const MgErr err = call.given.Give(4, found ? found->GetIdentity().GetDisplayString() : std::string());
    // Ambiguity is reported after the outputs are given, so the program sees "not found" together
    // with the reason.
    return isAmbiguous ? MgErr{kErrAmbiguousMember} : err;
}

// Lists the members that others can call through the class: their kinds, as in UDClassAPILinkObj.h, their names, and
// the files of those in memory.
MgErr ListMembers(const ItemMethodCall& call) {
    const UDClassLibrary* const its = ClassOfItem(call.item);
    if (!its || !call.given.Has(1) || !call.given.Has(2) || !call.given.Numbers(3, 1)) return kErrBadArg;
    // The three lists are parallel: entry i of each describes the same member, so whatever is
    // skipped must be skipped before the first push_back.
    std::vector<std::string> names, paths;
    std::vector<uint8_t> kinds;
    for (const LinkRef* const ref : its->GetHeldLinkRefs()) {
        const LibraryItem* const item =
            ref->GetType() == kClassToMemberVI ? static_cast<const LibraryToItemRef*>(ref)->GetItem() : nullptr;
        if (!item) continue;
        const bool isStatic = UDClassLibrary::IsStatic(*item);
        const AccessorKind accessor = UDClassLibrary::GetAccessorKind(*item);
        // A static member is listed only if it reads or writes a value. The kind kMethod below
        // therefore stands for dynamic members only.
        if (isStatic && accessor == AccessorKind::kNone) continue;
        const APIKind read = isStatic ? APIKind::kStaticRead : APIKind::kDynamicRead,
                      write = isStatic ? APIKind::kStaticWrite : APIKind::kDynamicWrite;
        kinds.push_back(static_cast<uint8_t>(accessor == AccessorKind::kRead    ? read
                                             : accessor == AccessorKind::kWrite ? write
                                                                                : APIKind::kMethod));
        names.push_back(ref->GetIdentity().GetName());
        const Path path = ref->GetRefee() ? ref->GetRefee()->GetIdentity().GetPath() : nullptr;
        // A member that isn't in memory gets an empty text instead of no entry, which keeps the
        // lists aligned.
        paths.push_back(path ? path->ToString(PathRefFormatDisplay()) : std::string());
    }
    MgErr err = GiveTexts(call.given.Value(1), names);
    if (!err) err = GiveTexts(call.given.Value(2), paths);
    QXDataPtr array = call.given.Value(3);
    if (!err) err = array.SetArraySize(static_cast<int32_t>(kinds.size()));
    for (size_t i = 0; i < kinds.size() && !err; i++) array.Element(static_cast<int32_t>(i)).SetInt32(kinds[i]);
    return err;
}

}  // namespace

// Writes a path parameter, with the path in symbolic form where there is one. A parameter that
// wasn't given is no error. A null path still writes an empty one, replacing what the program had
// there.
MgErr GiveSymbolicPath(const MethodParameters& given, int32_t index, Path path) {
    if (!given.Has(index)) return kErrNone;
    const QXDataPtr place = given.Value(index);
    if (!place.type.IsPath()) return kErrBadArg;
    const AutoPath symbolic(path ? PathRef(path) : PathRef());
    // The conversion works on symbolic in place and is left out for a null path, which has nothing
    // to convert.
    if (path) PathToPseudoOrRelPath(symbolic, nullptr, 1, nullptr);
    return PathRef(symbolic.Get()).CopyToPath(static_cast<Path*>(place.data));
}

MgErr AccessClassProperty(const ItemPropertyCall& call) {
    constexpr uint32_t kName = 0x97D7002;
    const uint32_t id = call.entry.id;
    const UDClassLibrary* const its = ClassOfItem(call.item);
    // The class is needed for every property, so an item without one gets this error even for an
    // unknown number.
    if (!its) return kErrClassNotInMemory;
    if (id == kName) {
        return call.Give(its->GetIdentity().GetName());
    }
    if (!call.IsRead()) return RefuseWrite(id);
    switch (id) {
        case 0x97D7003:
            return GiveParent(call, *its);
        case 0x97D7004:
            return GiveChildren(call, *its);
        case 0x97D7006:
        case 0x97D7007:
        case 0x97D7015:
        case 0x97D7016:
            return GiveMembers(call, *its);
        case 0x97D7009:
            return call.Give(its->IsNameShownInProbes());
        case 0x97D700B:
            return GiveDefault(call, *its);
        case 0x97D700F:
            return GivePrivateData(call, *its);
        case 0x97D7011:
            // Interfaces answer false here whatever the class itself would say.
            return call.Give(!its->IsInterface() && its->PassesDemandsOn());
        case 0x97D7012:
            return call.Give(its->isLimitedToSelf);
        case 0x97D7013:
            return call.Give(its->isLimitedForChildren);
        case 0x97D7019:
            return call.Give(its->IsInterface());
        default:
            return kErrNotServed;
    }
}

MgErr DoClassMethod(const ItemMethodCall& call) {
    switch (call.request.id) {
        case 0x97D6C0F:
            return FindMember(call);
        case 0x97D6C16:
            return ListMembers(call);
        default:
            return kErrNotServed;
    }
}
