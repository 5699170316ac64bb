/*
 * Turns the contents of a class file into a class object and answers questions about its hierarchy
 * and members. NewClassLibrary makes the library, TakeProperty collects saved types, defaults and
 * parents, and FinishLoading loads the parents, then the private data, and calls MakeClassObject.
 * Registration needs the class objects of all parents, so it spreads downwards from parent to
 * child. Hierarchy queries walk link references afresh instead of keeping lists, so their answers
 * change as libraries load and leave. Values can outlast a class's methods; m_isKeptForValues
 * records that state between IsKeptForValues and LoadMethodsAgain.
 */
#include "UDClass/UDClassLibrary.h"

#include <algorithm>
#include <cstring>
#include <unordered_set>

#include "UDClass/ClassFinishing.h"
#include "UDClass/ClassLibraryRefs.h"
#include "UDClass/ClassTypes.h"
#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassAPILinkObj.h"
#include "archives/QXLibp.h"
#include "data/DataManager.h"
#include "libraries/Above.h"
#include "libraries/BytesProperty.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryLoading.h"
#include "linker/Above.h"
#include "linker/FileLocator.h"
#include "linker/LinkSaveInfo.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "saveload/VIFromMemory.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDUDClassInst.h"
#include "typedesc/TDTable.h"
#include "vi/FPDCODataInterface.h"
#include "vi/TagDataTable.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

static constexpr uint32_t kFirstClassVersion = 0x08102001;

// Null may be passed in and gives null. The cast rests on the kind test, so a new type of link
// object that answers to kClassLink must derive from UDClassLibrary.
UDClassLibrary* AsClassLibrary(LinkObj* object) {
    return object && object->IsKindOf(kClassLink) ? static_cast<UDClassLibrary*>(object) : nullptr;
}
UDClassLibrary* GetOwningClass(const VirtualInstrument& vi) {
    return AsClassLibrary(GetOwningLibrary(vi));
}

// The version is tested before anything is allocated, and a file that is too old ends in an
// exception, not in a null result. Whether it is an interface must be read from the root here,
// because m_isInterface is const; TakeProperty later accepts the same property without using it.
QXLibrary* NewClassLibrary(const LinkIdentity& identity, uint32_t fileVersion, const CProjectDataItem& root) {
    if (fileVersion < kFirstClassVersion) {
        DbgMsg(kDWarnInternal) << "This class was written before the binary break in QXClasses for 8.1kDev1";
        ThrowMgErr(kErrOlderFile, "old class file");
    }
    int32_t isInterface = 0;
    bool flag = false;
    root.GetBool("ZD.QXClass.IsInterface", &flag);
    isInterface = flag;
    return new UDClassLibrary(identity, fileVersion, isInterface);
}

// An interface passes demands on from the start. For an ordinary class this begins as false, and
// the property IsTransferClass may turn it on later.
UDClassLibrary::UDClassLibrary(const LinkIdentity& identity, uint32_t fileVersion, bool isInterface)
    : QXLibrary(identity, fileVersion), m_isInterface(isInterface), m_passesDemandsOn(isInterface) {}

// The link objects in m_interfaces point back to this class, so those pointers are cleared before
// it goes. The class object is handed to the manager by move, which leaves m_object for the
// manager to deal with and not for the member's own destructor.
UDClassLibrary::~UDClassLibrary() {
    ForgetClassToFinish(*this);
    for (UDClassAPILinkObj* const one : m_interfaces) one->m_ownerClass = nullptr;
    if (m_object) OMUDClassMgr::Get()->RemoveUDClass(std::move(m_object));
}

// The hierarchy.

std::vector<LinkRef*> UDClassLibrary::GetInheritanceRefs() const {
    // Unlike GetParents, this also lists references whose parent isn't in memory. GetParentClasses
    // depends on that to notice that a parent is missing.
    std::vector<LinkRef*> refs;
    for (LinkRef* const ref : GetHeldLinkRefs())
        if (ref->GetType() == kClassToParent) refs.push_back(ref);
    return refs;
}
std::vector<UDClassLibrary*> UDClassLibrary::GetParents() const {
    std::vector<UDClassLibrary*> parents;
    for (const LinkRef* const ref : GetHeldLinkRefs())
        if (ref->GetType() == kClassToParent && ref->GetRefee())
            parents.push_back(static_cast<UDClassLibrary*>(ref->GetRefee()));
    return parents;
}
// Found from the other side: the references that point at this class, whose holders are the
// children. The result is a copy, so a caller may load or register classes while it goes through
// it.
std::vector<UDClassLibrary*> UDClassLibrary::GetChildren() const {
    std::vector<UDClassLibrary*> children;
    for (const LinkRef* const ref : GetReferringLinkRefs())
        if (ref->GetType() == kClassToParent) children.push_back(static_cast<UDClassLibrary*>(&ref->GetRefer()));
    return children;
}
UDClassLibrary* UDClassLibrary::GetParentClassLibrary() const {
    for (UDClassLibrary* const parent : GetParents())
        if (!parent->m_isInterface) return parent;
    return nullptr;
}
std::vector<const UDClassLibrary*> UDClassLibrary::ListRelated(std::vector<UDClassLibrary*> (UDClassLibrary::*next)()
                                                                   const) const {
    // A breadth-first walk in which the list is also the queue: it grows while the index moves
    // along it, so an index is used and not an iterator. The class itself comes first and nearer
    // ones come before farther ones. If D has the parents B and C, and both have the parent A, the
    // result is D, B, C, A; the set drops the second A.
    std::vector<const UDClassLibrary*> all{this};
    std::unordered_set<const UDClassLibrary*> seen{this};
    for (size_t i = 0; i < all.size(); i++)
        for (const UDClassLibrary* const one : (all[i]->*next)())
            if (seen.insert(one).second) all.push_back(one);
    return all;
}
// The list starts with the class itself, so a class counts as its own descendant. Libraries are
// compared by address, not by name.
bool UDClassLibrary::IsSelfOrDescendantOf(const UDClassLibrary& other) const {
    const std::vector<const UDClassLibrary*> above = ListRelated(&UDClassLibrary::GetParents);
    return std::find(above.begin(), above.end(), &other) != above.end();
}

// Members.

static bool IsPrivateDataItem(const LibraryItem& item) {
    return GetItemTypeName(item.type) == "Class Private Data";
}

template <class Visit>
void UDClassLibrary::ForEachMember(Visit visit) const {
    // Folders are queued, so the members directly in a folder are visited before those in its
    // subfolders: a root with a.vi, a folder holding b.vi, and c.vi gives a, c, b. Items without a
    // reference, and those with one of another type such as the private data control, are passed
    // over. The visitor mustn't add or remove items, since the loops run over the live tree.
    std::vector<const LibraryItem*> folders{&root};
    for (size_t i = 0; i < folders.size(); i++)
        for (const auto& item : folders[i]->GetChildren()) {
            if (item->IsFolder()) folders.push_back(item.get());
            if (item->member && item->member->GetType() == kClassToMemberVI)
                visit(*item, static_cast<LibraryToItemRef&>(*item->member));
        }
}

// The first match in the order of ForEachMember wins; the walk still goes to its end, but later
// matches are ignored.
LibraryToItemRef* UDClassLibrary::FindMemberVILinkRef(const std::string& name) const {
    LibraryToItemRef* found = nullptr;
    ForEachMember([&](const LibraryItem&, LibraryToItemRef& ref) {
        if (!found && ref.GetIdentity().GetName() == name) found = &ref;
    });
    return found;
}
// The map of known results has the class alone as its key, so it is good for one name and each
// search needs a new one.
LibraryToItemRef* UDClassLibrary::FindInheritedMemberVILinkRef(const std::string& name) const {
    Inherited known;
    return FindInherited(name, &known);
}
// A member of an interface counts only when no other interface has one of that name.
LibraryToItemRef* UDClassLibrary::FindInherited(const std::string& name, Inherited* known) const {
    // The order of precedence is the class's own member, then whatever the parent class finds,
    // then the interfaces. Interfaces are asked when the parent class yields nothing, so a method
    // from the class line hides theirs without any conflict.
    if (LibraryToItemRef* const own = FindMemberVILinkRef(name)) return own;
    if (const auto found = known->find(this); found != known->end()) return found->second;
    const UDClassLibrary* const parentClass = GetParentClassLibrary();
    LibraryToItemRef* found = parentClass ? parentClass->FindInherited(name, known) : nullptr;
    bool isClear = true;
    // Reaching one and the same member through two interfaces is no conflict: if I1 and I2 both
    // inherit Foo from I0, one equals found and Foo is returned. If I1 and I2 each declare a Foo,
    // isClear becomes false, stays so for the rest of the loop, and the result is null. That null
    // is stored too, so the search isn't repeated along other paths.
    if (!found)
        for (const UDClassLibrary* const parent : GetParents()) {
            LibraryToItemRef* const one = parent->m_isInterface ? parent->FindInherited(name, known) : nullptr;
            isClear = isClear && (!one || !found || one == found);
            if (one) found = one;
        }
    return (*known)[this] = isClear ? found : nullptr;
}

static VirtualInstrument* VIOf(const LinkRef& ref) {
    return ref.GetRefee() ? ref.GetRefee()->GetVI() : nullptr;
}
static TDImpPtr TerminalsOf(const VirtualInstrument& vi) {
    return vi.Settings().interfaceType ? vi.Settings().interfaceType : vi.Settings().conPaneType;
}

// The property in the file decides, and the terminals give the value to use without it: a method
// with no dynamic input, for which the function returns 0xFFFF, looks static. So does a method
// whose VI isn't in memory, which means that the answer for an item without the property can
// change when its VI loads.
bool UDClassLibrary::IsStatic(const LibraryItem& item) {
    const VirtualInstrument* const vi = item.member ? VIOf(*item.member) : nullptr;
    const bool looksStatic = !vi || FunctionFirstDynamicInput(TerminalsOf(*vi)) == 0xFFFF;
    return item.GetNumber("ZD.ClassItem.IsStaticMethod", looksStatic);
}
// Without the property, a method of an interface is a demand and a method of a class is not. The
// item must belong to a class library, as the cast doesn't test it.
bool UDClassLibrary::IsMustOverride(const LibraryItem& item) {
    const auto& library = static_cast<const UDClassLibrary&>(item.library);
    return !IsStatic(item) && item.GetNumber("ZD.ClassItem.MustOverride", library.m_isInterface);
}

// The terminals that the class's file records, for the time while the VI isn't in memory.
TDImpPtr UDClassLibrary::GetMethodPane(const LibraryItem& item) {
    if (const VirtualInstrument* const vi = item.member ? VIOf(*item.member) : nullptr) return TerminalsOf(*vi);
    return GetSavedPane(item);
}
// A missing property, bytes that can't be decoded and an empty list all give a null type, so
// callers needn't tell these cases apart. The list is read with the version of the library's file,
// not with the running one.
TDImpPtr UDClassLibrary::GetSavedPane(const LibraryItem& item) {
    const auto saved = item.GetProperties().find("ZD.ClassItem.ConnectorPane");
    if (saved == item.GetProperties().end()) return {};
    std::string bytes;
    PersistTDData persist(nullptr, item.library.GetIdentity().GetContext(), item.library.fileVersion);
    TMTypeList types;
    MgErr err = BytesFromProperty(saved->second.GetText(), &bytes);
    if (!err) err = UnFlattenListOfTypesFromBuffer(persist, bytes.data(), bytes.size(), types, nullptr, false);
    return err || !types.Count() ? TDImpPtr() : types.GetTD(0);
}

// The name is compared first, since that works before the class object exists. The second test
// needs m_object, and finds types that still carry an earlier name of the class.
bool UDClassLibrary::IsNamedBy(const TDImpPtr& type) const {  // the type may have a former name
    return type.IsUDClassInst() && (GetTDQualifiedName(GetOMIdPtr(type)) == GetIdentity().GetQualifiedName() ||
                                    (m_object && FindClassOfType(type).IsSame(m_object)));
}

// Recognises a method that reads or writes a property by its terminals: 3 and 11 are the object, 0 and 8 the error, 2
// the value that is read, 10 the value that is written.
AccessorKind UDClassLibrary::GetAccessorKind(const LibraryItem& item) {
    const TDImpPtr pane = GetMethodPane(item);
    if (!pane.IsFunction() || pane.NumElts() != 12) return AccessorKind::kNone;
    const auto isWired = [&](uint32_t i) { return GetEltTDR(pane, i).TypeCode() != kTCVoid; };
    const auto has = [&](uint32_t i, TDPtabFlags flag) { return FunctionEltHas(pane, i, flag); };
    // These six terminals must be unconnected: one extra input or output makes it an ordinary
    // method.
    for (const uint32_t i : {1u, 4u, 5u, 6u, 7u, 9u})
        if (isWired(i)) return AccessorKind::kNone;
    for (const uint32_t i : {3u, 11u})
        if (!static_cast<const UDClassLibrary&>(item.library).IsNamedBy(GetEltTDR(pane, i))) return AccessorKind::kNone;
    // Terminal 11 takes the object in and 3 gives it out, with equal types; CmpTD returns zero for
    // those. Either both dispatch dynamically or neither does, and in the latter case output 3
    // must be tied to input 11, so that the caller gets back the class that it passed in.
    const bool isSound = GetEltTDR(pane, 0).IsErrorCluster() && GetEltTDR(pane, 8).IsErrorCluster() &&
                         has(3, kPtabOutput) && has(0, kPtabOutput) && !has(11, kPtabOutput) && !has(8, kPtabOutput) &&
                         has(3, kPtabDynamic) == has(11, kPtabDynamic) && has(11, kPtabRequired) &&
                         !GetEltTDR(pane, 3).CmpTD(GetEltTDR(pane, 11)) &&
                         (has(3, kPtabDynamic) || FunctionEltIsThralledTo(pane, 3, 11));
    // Exactly one of the value terminals may be connected. With 2 connected as an output and 10
    // empty the result is kRead, with 10 connected as an input and 2 empty it is kWrite; both or
    // neither give kNone.
    if (!isSound || isWired(2) == isWired(10)) return AccessorKind::kNone;
    if (isWired(2)) return has(2, kPtabOutput) ? AccessorKind::kRead : AccessorKind::kNone;
    return has(10, kPtabOutput) ? AccessorKind::kNone : AccessorKind::kWrite;
}

VirtualInstrument* UDClassLibrary::GetPrivateDataControl() const {
    for (const LinkRef* const ref : GetHeldLinkRefs())
        if (ref->GetType() == kClassToPrivateData) return VIOf(*ref);
    return nullptr;
}

std::vector<const LibraryToItemRef*> UDClassLibrary::FindRootMemberVILinkRefs(const std::string& name) const {
    std::vector<const LibraryToItemRef*> roots;
    // An ancestor's member is a root when none of that ancestor's own parents can find the name.
    // If Animal and its child Dog both have Speak, a search from Puppy below Dog drops Dog's,
    // because Animal already has one, and returns Animal's. The class's own member is left out on
    // purpose, so an empty result means that the method is first declared here.
    for (const UDClassLibrary* const one : ListRelated(&UDClassLibrary::GetParents)) {
        const LibraryToItemRef* const member = one == this ? nullptr : one->FindMemberVILinkRef(name);
        const std::vector<UDClassLibrary*> above = member ? one->GetParents() : std::vector<UDClassLibrary*>();
        if (member && std::none_of(above.begin(), above.end(), [&](const UDClassLibrary* parent) {
                return parent->FindInheritedMemberVILinkRef(name);
            }))
            roots.push_back(member);
    }
    return roots;
}

// The first declaration of a method tells who may use it; classes below can't change that.
ItemScope UDClassLibrary::GetScopeOfMember(const LibraryItem& item) const {
    // With several roots the widest access counts as far as public and protected go: public ends
    // the search, protected replaces what was found before, and any other scope is taken just when
    // nothing has been found yet. Private followed by protected gives protected. Here kNone means
    // that no root has been found, and then, as for static members, the item's own scope holds.
    ItemScope scope = ItemScope::kNone;
    if (!IsStatic(item))
        for (const LibraryToItemRef* const member : FindRootMemberVILinkRefs(item.GetName())) {
            const ItemScope its = member->GetItem()->GetScope();
            if (its == ItemScope::kPublic) return its;
            if (its == ItemScope::kProtected || scope == ItemScope::kNone) scope = its;
        }
    return scope == ItemScope::kNone ? item.GetScope() : scope;
}

// Callers rely on the first declaration: all methods that a call may run must match it.
MgErr UDClassLibrary::FindMemberError(const VirtualInstrument& vi) const {
    constexpr uint32_t kSameForCallers =
        kCmpDispatchMayDiffer | kCmpTerminalsOnly | kCmpTypedefAloneIsFine | kCmpUserRefnums;
    const LibraryItem* const item = FindMember(*vi.linkObj);
    // Static methods are bound to their class and VIs of other kinds don't dispatch, so neither
    // has to match a declaration above.
    if (vi.GetKind() != kStandardVI || !item || IsStatic(*item)) return kErrNone;
    const VISettingsRecord& mine = vi.Settings();
    for (const LibraryToItemRef* const root : FindRootMemberVILinkRefs(item->GetName())) {
        const VirtualInstrument* const other = VIOf(*root);
        // A root whose VI isn't in memory can't be compared. It is passed over without an error,
        // so the result kErrNone holds for the roots that are loaded at the time.
        if (!other) continue;
        const VISettingsRecord& its = other->Settings();
        if (root->GetItem()->GetScope() != item->GetScope() || other->IsReentrant() != vi.IsReentrant() ||
            its.execSystem != mine.execSystem || its.priority != mine.priority ||
            its.interfaceType.CmpTD(mine.interfaceType, kSameForCallers))
            return kErrUnusable;
    }
    return kErrNone;
}

std::vector<const LibraryToItemRef*> UDClassLibrary::GetMissingOverrides() const {
    Demands known;
    return FindMissingOverrides(&known);
}
// The results are kept for each class, because interfaces may be reached along many paths. The
// returned reference points into the map; it stays valid while the recursion adds entries, since
// an unordered_map doesn't move its elements when it grows.
const std::vector<const LibraryToItemRef*>& UDClassLibrary::FindMissingOverrides(Demands* known) const {
    if (const auto found = known->find(this); found != known->end()) return found->second;
    std::vector<const LibraryToItemRef*> missing;
    for (const UDClassLibrary* const parent : GetParents()) {
        std::vector<const LibraryToItemRef*> demands;
        // Demands that the parent itself leaves unmet are added when it passes them on. Otherwise
        // they end at the parent, and the child sees just the methods that the parent declares as
        // demands.
        if (parent->m_passesDemandsOn) demands = parent->FindMissingOverrides(known);
        parent->ForEachMember([&](const LibraryItem& item, const LibraryToItemRef& ref) {
            if (IsMustOverride(item)) demands.push_back(&ref);
        });
        // An own member of that name meets the demand, even if it is a demand in turn, which then
        // binds the children. Otherwise the parent class's line must supply a method that is
        // neither static nor itself a demand. If an interface demands Speak and the parent class
        // Animal has an ordinary Speak, Dog lacks nothing; if Animal's must be overridden too, Dog
        // does. A demand that arrives through two parents is listed once.
        for (const LibraryToItemRef* const demand : demands) {
            // An inherited method counts, unless it is itself only a demand.
            const LibraryToItemRef* const mine = FindMemberVILinkRef(demand->GetIdentity().GetName());
            const UDClassLibrary* const above = mine ? nullptr : GetParentClassLibrary();
            const LibraryToItemRef* const inherited =
                above ? above->FindInheritedMemberVILinkRef(demand->GetIdentity().GetName()) : nullptr;
            const bool isMet =
                mine || (inherited && !IsMustOverride(*inherited->GetItem()) && !IsStatic(*inherited->GetItem()));
            if (!isMet && std::find(missing.begin(), missing.end(), demand) == missing.end()) missing.push_back(demand);
        }
    }
    return (*known)[this] = std::move(missing);
}

// A method whose VI isn't loaded is still listed, with a null VI, provided that IsStatic can tell
// from the file that it dispatches.
std::vector<ClassMethod> UDClassLibrary::GetMethods() const {
    std::vector<ClassMethod> methods;
    ForEachMember([&](const LibraryItem& item, const LibraryToItemRef& ref) {
        if (!IsStatic(item)) methods.push_back({ref.GetIdentity().GetName(), VIOf(ref)});
    });
    return methods;
}
std::vector<UDClassMemberVI> UDClassLibrary::GetMembers() const {
    std::vector<UDClassMemberVI> members;
    ForEachMember([&](const LibraryItem& item, const LibraryToItemRef& ref) {
        // The value of ItemScope is the index, so the table must keep the order of that enum. A
        // new scope needs an entry here, or the read goes past the end.
        constexpr uint32_t kNumbers[] = {0, 0, 2, 1, 3};  // public, protected, private, community
        members.push_back({ref.GetIdentity().GetName(), ref.GetIdentity().GetPath(),
                           kNumbers[uint32_t(item.GetScope())], !IsStatic(item)});
    });
    return members;
}

// The class's file.

// The path of a parent is relative to the class's own file.
static MgErr ReadParent(const std::string& bytes, const QXLibrary& library, LinkIdentity* parent) {
    const LinkIdentity& own = library.GetIdentity();
    MemInputBuf in(bytes.data(), bytes.size());
    QXDataReader reader(&in, library.fileVersion, own.GetContext(), GetSwappingEndianizer());
    // A parent saved without a path keeps its identity as it was read. Otherwise the path is made
    // absolute against this library first, and the identity is qualified after that, so that the
    // qualifying works on the final path.
    if (const MgErr err = LinkIdentity::Unflatten(reader, own, 0, parent)) return err;
    if (!FIsAPath(parent->GetPath())) return kErrNone;
    *parent = parent->WithPath(AutoPath(MakePathAbsolute(PathRef(parent->GetPath()), library)));
    return parent->IsNull() ? MgErr{kErrNoMemory} : QXLibpQualifyIdentity(parent);
}

MgErr UDClassLibrary::TakeProperty(const std::string& name, const CProjectDataProperty& value, bool* isKnown) {
    static constexpr std::string_view kOfBytes[] = {"FlattenedPrivateDataCTL", "PDCType",     "PDCDefaultData",
                                                    "ParentClassLinkInfo",     "CoreWirePen", "EdgeWirePen"};
    constexpr std::string_view kPrefix = "ZD.QXClass.";
    *isKnown = name.starts_with(kPrefix);
    const bool on = value.GetInteger() != 0;
    // The names in kOfBytes hold encoded bytes and are decoded here once for all branches below;
    // other properties, such as the genealogy, stay plain text.
    std::string bytes = value.GetText();
    // The test of the prefix must come first: substr throws when the name is shorter than the
    // prefix. An empty text isn't decoded, so the branches see it as empty.
    if (*isKnown && !bytes.empty() && std::ranges::count(kOfBytes, std::string_view(name).substr(kPrefix.size())))
        if (const MgErr err = BytesFromProperty(value.GetText(), &bytes)) return err;
    if (name == "ZD.QXClass.FlattenedPrivateDataCTL") {
        m_privateData = bytes;
    } else if (name == "ZD.QXClass.PDCType") {
        return TakeSavedTypes(bytes);
    } else if (name == "ZD.QXClass.Geneology") {
        m_genealogy = bytes;
    } else if (name == "ZD.QXClass.PDCDefaultData") {
        m_savedDefaults = bytes;
    } else if (name == "ZD.QXClass.ParentClassLinkInfo") {
        if (bytes.empty()) return kErrNone;
        LinkIdentity parent;
        const MgErr err = ReadParent(bytes, *this, &parent);
        return err ? err : AddParent(parent);
    } else if (name == "ZD.QXClass.DataValRefToSelfLimitedLibFlag") {
        // For an interface both limits stay off, whatever the file says.
        isLimitedToSelf = on && !m_isInterface;
    } else if (name == "ZD.QXClass.DataValRefToChildrenLimitedLibFlag") {
        isLimitedForChildren = on && !m_isInterface;
    } else if (name == "ZD.QXClass.ClassNameVisibleInProbe") {
        m_isNameShown = on;
    } else if (name == "ZD.QXClass.IsTransferClass") {
        // The property is ignored for an interface, which goes on passing demands on as the
        // constructor set it.
        if (!m_isInterface) m_passesDemandsOn = on;
    } else if (name == "ZD.QXClass.CoreWirePen" || name == "ZD.QXClass.EdgeWirePen") {
        constexpr int32_t kPenType = 367;
        constexpr int16_t kWidest = 15;
        const TDImpPtr& type = LazyInitTDRTableEntry(kPenType);
        PenState pen = {};
        MgErr err = kErrNone;
        // The data are unflattened straight into pen, so a type of another size than PenState
        // would overrun it or fill it in part.
        if (type.DataSize() != sizeof pen || type.ShapeCode()) return kErrNone;  // otherwise the usual pens are used
        UnflattenDataFromBuffer(bytes.data(), bytes.size(), type, &pen, {fileVersion}, &err);
        if (err) return err;
        PenState& its = name == "ZD.QXClass.EdgeWirePen" ? m_pens.edge : m_pens.core;
        // Just the colours, the width and the pattern are taken from the file; the other fields
        // are set to zero. The width is kept within 0 to 15, so 40 becomes 15 and -3 becomes 0.
        its = {pen.fore, pen.back, {}, std::clamp(pen.width, int16_t{0}, kWidest), 0, 0, 0, 0};
        std::ranges::copy(pen.pattern, its.pattern);
    } else if (name == "ZD.QXClass.LowestCompatibleVersion") {
        unsigned parts[4] = {};
        sscanf(bytes.c_str(), "%5u.%5u.%5u.%5u", &parts[0], &parts[1], &parts[2], &parts[3]);
        lowestCompatibleVersion = {uint16_t(parts[0]), uint16_t(parts[1]), uint16_t(parts[2]), uint16_t(parts[3])};
    } else if (name != "ZD.QXClass.IsInterface") {
        *isKnown = false;  // the property is kept as it is
    }
    return kErrNone;
}

// The file has two types: that of all levels, which the parents know better, and that of the class's own level.
MgErr UDClassLibrary::TakeSavedTypes(const std::string& bytes) {
    // No text means that the file has no saved type, which is no error. If there is text, the list
    // must have at least two types and the second must be a cluster; a list of one type is
    // refused, and m_savedType then keeps its old value.
    if (bytes.empty()) return kErrNone;
    PersistTDData persist(sharedTypes.get(), GetIdentity().GetContext(), fileVersion);
    TMTypeList types;
    if (const MgErr err = UnFlattenListOfTypesFromBuffer(persist, bytes.data(), bytes.size(), types, nullptr, false))
        return err;
    if (types.Count() < 2 || !types.GetTD(1).IsCluster()) return kErrPastEnd;
    m_savedType = types.GetTD(1);
    return kErrNone;
}

// Adding the same parent again does nothing. The new reference isn't stored here: it gets this
// library as its holder, and GetInheritanceRefs and GetParents find it among the held references.
MgErr UDClassLibrary::AddParent(const LinkIdentity& parent) {
    if (FindLinkRef(GetHeldLinkRefs(), parent, kClassToParent)) return kErrNone;
    return TryMgErr([&] { new ClassParentRef(parent, *this); });
}

static constexpr std::string_view kExtension = ".qxclass";
// The comparison with the suffix is exact, including its case. Other names count when their
// extension stands for the type kClassLink.
bool IsClassFileName(const std::string& name) {
    return name.ends_with(kExtension) || PathStringTypeFromExtension(name) == kClassLink;
}

// The control has the name of the class, and lies in the class's file.
static LinkIdentity PrivateDataIdentity(const LinkIdentity& udClass) {
    // For Dog.qxclass this gives the name Dog.ctl, qualified by the class's own name, with a path
    // that continues the path of the class file as if that were a folder. A class without a path
    // gives an identity without one. Failure is reported by std::bad_alloc, not by a null
    // identity.
    std::string own = udClass.GetName();
    if (own.ends_with(kExtension)) own.resize(own.size() - kExtension.size());
    own += ".ctl";
    QualifiedName name;
    if (name.Assign(udClass.GetQualifiedName()) || name.Insert(own, name.Size())) throw std::bad_alloc();
    PathRef path(udClass.GetPath());
    if (path.IsAPath()) path.Append(own);
    return LinkIdentity::Intern(name, udClass.GetContext(), path.IsAPath() ? AutoPath(path).Get() : nullptr);
}

// The file was renamed or copied: the versions in its history belong to another class.
void UDClassLibrary::StartHistoryAnew() {
    std::ranges::copy(std::initializer_list<uint16_t>{1, 0, 0, 0}, version);
    lowestCompatibleVersion = {1, 0, 0, 0};
    m_genealogy.clear();
}

LibraryToItemRef* UDClassLibrary::NewMemberRef(const LinkIdentity& identity, LibraryItem& item) {
    // The identity in the file isn't used for the control; it is built from the present name of
    // the class. If the file says Dog.ctl but the class is now Cat.qxclass, the control becomes
    // Cat.ctl, and the difference shows that the history must start anew. The scope is forced to
    // private whatever the item says.
    if (IsPrivateDataItem(item)) {
        item.SetScope(ItemScope::kPrivate);
        const LinkIdentity its = PrivateDataIdentity(GetIdentity());
        if (identity.GetName() != its.GetName()) StartHistoryAnew();
        return new PrivateDataRef(its, *this, kClassToPrivateData, &item);
    }
    if (item.kind == LibraryItemKind::kVI) return new ClassMemberRef(identity, *this, kClassToMemberVI, &item);
    return QXLibrary::NewMemberRef(identity, item);
}

LinkObj* UDClassLibrary::LoadPrivateData(const LinkIdentity& identity, MgErr* err) {
    if (m_privateData.empty()) {
        DbgMsg(kDWarnInternal) << "Private data CTL is missing from the .qxclass file.";
        *err = kErrPastEnd;
        return nullptr;
    }
    // The loader takes a handle that begins with the length, so four bytes with the count go in
    // front: 1000 bytes of control need a handle of 1004. The handle is owned by AutoDSHandle and
    // released on each way out.
    const auto count = uint32_t(m_privateData.size());
    AutoDSHandle<> image(DSNewHandle(sizeof count + count));
    if (!image) {
        *err = kErrNoMemory;
        return nullptr;
    }
    std::memcpy(*image, &count, sizeof count);
    std::memcpy(*image + sizeof count, m_privateData.data(), count);
    VirtualInstrument* const vi = ExtractAndLoadVIFromHandle(err, identity, image.Get(), kLoadPrivateData);
    // A load that gives neither a VI nor an error is turned into an error, so that a null result
    // comes with a reason.
    if (!vi && !*err) *err = kErrPastEnd;
    if (!vi) DbgMsg(kDWarn) << "the private data of " << GetIdentity() << " cannot be loaded: " << *err;
    if (!vi) return nullptr;
    vi->flags2 |= vi2PrivateData;
    return vi->linkObj;
}

void UDClassLibrary::FinishLoading(LoadState& load) {
    const ClassLoad scope(load);
    ClassToFinish(*this);
    // The references are gathered before the first is loaded, because loading may change the held
    // ones. The size and each entry are read anew in the loop below, and null entries are skipped.
    LinkRefWalk needed;  // the parents must come before the class's own data
    // The control is left out in one case: there is a saved type and no control in the file. With
    // neither, it is still asked for, so that LoadPrivateData reports what is missing; with both,
    // the control is loaded and takes precedence over the saved type.
    for (const uint32_t type : {kClassToParent, kClassToPrivateData})
        for (LinkRef* const ref : GetHeldLinkRefs())
            if (ref->GetType() == type && (type == kClassToParent || !m_savedType || !m_privateData.empty()))
                needed.refs.push_back(ref);
    for (size_t i = 0; i < needed.refs.size(); i++)
        if (LinkRef* const ref = needed.refs[i]) ref->Load(&load);
    MakeClassObject();
    TestBroken();
}

// The class object.

MgErr UDClassLibrary::GetParentClasses(std::vector<OMUDClass*>* parents) const {
    // This goes through all references and not through GetParents, which would silently leave out
    // a parent that isn't loaded and let the class register with too few. On an error the list may
    // already hold some of the parents.
    for (const LinkRef* const ref : GetInheritanceRefs()) {
        OMUDClass* const parent =
            ref->GetRefee() ? static_cast<UDClassLibrary*>(ref->GetRefee())->GetClassObject() : nullptr;
        if (!parent) return kErrBadArg;
        parents->push_back(parent);
    }
    return kErrNone;
}

// Whether the class's data contain a value of the class: such a value would have no end.
bool UDClassLibrary::HoldsItself() {
    // An interface has no data of its own, and a type that can't be determined counts as not
    // holding the class, so the failure has to be met elsewhere.
    TDImpPtr type;
    return !m_isInterface && HasDataDefinition() && !GetPrivateDataType(&type) && HoldsValuesOf(type, GetIdentity());
}

void UDClassLibrary::MakeClassObject() {
    std::vector<OMUDClass*> parents;
    // May be called as often as something arrives: an existing object, an incomplete or removed
    // library, or a missing manager ends the call without effect.
    if (m_object || GetFlags() & (kLinkObjIncomplete | kLinkObjIsRemoved) || !OMUDClassMgr::Get()) return;
    // The list of parents isn't used further; what matters is that each of them has its class
    // object. Lacking one is no error here, since the parent's own registration calls the children
    // again.
    if (GetParentClasses(&parents) || (!m_isInterface && !HasDataDefinition()) || HoldsItself()) return;
    if (const MgErr err = OMUDClassMgr::Get()->RegisterUDClass(*this, &m_object)) {
        DbgMsg(kDWarn) << "the class " << GetIdentity() << " has no class object: " << err;
        return;
    }
    // Now that the object exists, the class is put down for its methods, and then the children are
    // told, as they may have waited for this parent. Doing this before the registration would let
    // them find GetClassObject still null.
    ClassToFinish(*this);
    for (UDClassLibrary* const child : GetChildren()) child->ParentHasCome();
}

// The control may have a tag with a value that the panel can't show.
static const QxVariant* FindTag(const VirtualInstrument& vi, const char* name) {
    const TagDataTable* const tags = GetVITagTable(vi);
    const TagDataTable::Tag* const tag = tags ? tags->Find(name) : nullptr;
    return tag ? tag->value.get() : nullptr;
}

// True just when the tag can be read as a string and isn't empty. In that case the handle has been
// filled, and the caller must own it.
static bool HasTypeAsTag(const VirtualInstrument& control, LStrHandle* type) {
    const QxVariant* const tag = FindTag(control, "QXClassPrivateDataTypeDesc");
    return tag && !tag->GetContents(type, GetStringTDR()) && *type && (**type)->cnt;
}

MgErr UDClassLibrary::GetPrivateDataType(TDImpPtr* type) {
    VirtualInstrument* const control = GetPrivateDataControl();
    // Without the control the type saved in the file stands in, as in built applications; if there
    // is none either, the call fails.
    if (!control) {
        *type = m_savedType;
        return m_savedType ? MgErr{kErrNone} : kErrPastEnd;
    }
    *type = control->Settings().conPaneType.StrippedCopy();
    AutoDSHandle<LStrHandle> saved;
    // A type in the tag replaces that of the panel. It is read with the running version, not with
    // that of the class file. A tag that holds something other than a cluster is an error, whereas
    // a panel without a cluster counts as a class with no data and gives the empty cluster.
    if (HasTypeAsTag(*control, saved.Var())) {
        MemInputBuf in((*saved)->str, size_t((*saved)->cnt));
        QXDataReader reader(&in, kRunningVersion, GetIdentity().GetContext(), GetSwappingEndianizer());
        *type = reader.ReadTD().StrippedCopy();
        if (const MgErr err = reader.Status()) return err;
        if (!type->IsCluster()) return kErrPastEnd;
    }
    *type = type->IsCluster() ? type->Canonical() : TDImpPtr(GetEmptyClusterTDR());
    return *type ? MgErr{kErrNone} : kErrNoMemory;
}

// Several paths return kErrNone without writing to level: empty saved defaults, a type tag without
// a data tag, or a control without a fitting default. So the caller must pass memory that already
// holds valid values of the type. The sources are chosen in the same order as in
// GetPrivateDataType, so that the data match the type.
MgErr UDClassLibrary::GetPrivateDataDefaults(const TDImpPtr& type, void* level) {
    VirtualInstrument* const control = GetPrivateDataControl();
    if (!control) {
        MgErr err = kErrNone;
        const FlatForm form{.context = GetIdentity().GetContext(), .takesAnyClass = true};
        if (!m_savedDefaults.empty())
            UnflattenDataFromBuffer(m_savedDefaults.data(), m_savedDefaults.size(), type, level, form, &err);
        return err;
    }
    AutoDSHandle<LStrHandle> saved;
    if (HasTypeAsTag(*control, saved.Var())) {
        const QxVariant* const tag = FindTag(*control, "QXClassPrivateDataDfltData");
        return tag ? tag->GetContents(level, type) : MgErr{kErrNone};
    }
    const FPDCOData* const data = control->FPData().GetDCORecord(0);
    if (!data || !data->defaultValue.data || data->Type().DataSize() != type.DataSize()) return kErrNone;
    return data->Type().CopyDataConvert(type, data->defaultValue.data, level);
}

MgErr UDClassLibrary::CheckInstantiable() const {
    return IsBad() ? kErrClassIsBroken : MgErr{kErrNone};
}

void UDClassLibrary::MemberChanged(const LibraryToItemRef& member) {
    if (GetFlags() & (kLinkObjIncomplete | kLinkObjIsRemoved)) return;
    // A reference may already have its target while that is still loading; the class object must
    // wait until the control is complete.
    const bool isWhole = member.GetRefee() && !(member.GetFlags() & kLinkRefIsLoading);
    if (member.GetType() == kClassToPrivateData && isWhole) MakeClassObject();
    if (member.GetType() != kClassToMemberVI) return;
    // A method that arrives is left to the finishing step, when the other classes of the load are
    // there as well.
    if (member.GetRefee()) return ClassToFinish(*this);
    if (m_object) m_object->RebuildDispatch();  // the VI must disappear from the tables at once
}

// The end of a library. Existing values need their class, but not its methods.

// A packed library stays with its classes: its file may be another version by now, whose methods expect other data.
bool IsKeptForValues(const LinkObj& object) {
    // A packed library is kept as soon as one class inside it is, found by the library's name
    // being a prefix of the class's. The inner call gets a class and so goes no deeper.
    if (object.GetType() == kClassLink) return static_cast<const UDClassLibrary&>(object).IsKeptForValues();
    const LinkIdentity& library = object.GetIdentity();
    return object.IsKindOf(FourCC("LIBP")) &&
           std::ranges::any_of(ListLinkObjs(kClassLink, library.GetContext()), [&](const LinkObj* one) {
               return library.IsPrefixOf(one->GetIdentity(), false) && IsKeptForValues(*one);
           });
}
bool UDClassLibrary::IsKeptForValues() const {
    // Values of a descendant contain the data of this class, so those count too: a living Dog
    // keeps Animal. The call also stores its answer in m_isKeptForValues, which HasOnlyValues,
    // HasLostFiles and LoadMethodsAgain read later, so it does more than ask. The flags of the
    // descendants aren't touched.
    const std::vector<const UDClassLibrary*> all = ListRelated(&UDClassLibrary::GetChildren);
    m_isKeptForValues = std::any_of(all.begin(), all.end(), [](const UDClassLibrary* one) {
        return one->m_object && one->m_object->IsKeptByInsts();
    });
    return m_isKeptForValues;
}
// An archive or a packed library that is there counts as having them.
static bool HasLostFile(const LinkRef* method) {
    // Climbs from the method's path to the first part that exists. If a/lib/Speak.vi lies in the
    // archive a/lib, the climb ends at that file and nothing is lost; if a/lib is a folder from
    // which Speak.vi was deleted, it ends at a folder and the method is lost.
    PathRef place = RealPath(method->GetIdentity());
    while (place.Depth() && !place.Exists()) place = place.Parent();
    return !place.IsFile();
}
// Looks at the class and its ancestors, but just at those marked as kept for values, and there at
// methods that aren't in memory.
bool UDClassLibrary::HasLostFiles() const {
    return std::ranges::any_of(ListRelated(&UDClassLibrary::GetParents), [](const UDClassLibrary* one) {
        return one->m_isKeptForValues && std::ranges::any_of(one->GetHeldLinkRefs(), [](const LinkRef* ref) {
                   return ref->GetType() == kClassToMemberVI && !ref->GetRefee() && HasLostFile(ref);
               });
    });
}
void UDClassLibrary::LoadMethodsAgain() {
    const std::vector<const UDClassLibrary*> all = ListRelated(&UDClassLibrary::GetParents);
    // Runs backwards, so that the farthest ancestors are queued first and this class last. The
    // exchange clears the mark while testing it, so a second call queues nothing until
    // IsKeptForValues sets a mark again.
    for (size_t i = all.size(); i--;)
        if (std::exchange(all[i]->m_isKeptForValues, false)) ClassToFinish(const_cast<UDClassLibrary&>(*all[i]));
}

bool UDClassLibrary::MayUseProtected(const LinkObj* accessor) const {
    // Protected access is reduced to private access: whoever may use the private members of this
    // class or of one below it may use the protected ones here. A method of Dog may thus use what
    // is protected in Animal, while a class beside them may not.
    const std::vector<const UDClassLibrary*> all = ListRelated(&UDClassLibrary::GetChildren);
    return std::any_of(all.begin(), all.end(),
                       [accessor](const UDClassLibrary* one) { return one->MayUse(ItemScope::kPrivate, accessor); });
}
