/*
 * Runs the library of a control: it gives member items their roles, loads the members, describes
 * properties and methods to programs, and finds faults in the library and in its VIs. An item's
 * role comes from its type and name, and its VI is reached through the item's InterfaceMemberRef.
 * FinishLoading loads the types before the other members; BeReady then turns on checking, tests
 * members and library, and registers the class. From then on MemberChanged repeats the tests.
 * Validate judges the library as a whole, FindMemberError a single VI.
 */
#include "abilities/InterfaceLinkObj.h"

#include <algorithm>

#include "abilities/Above.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/PropertyNames.h"
#include "linker/FileLocator.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "saveload/LoadScope.h"
#include "saveload/VIFileInfo.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDFunction.h"
#include "vi/BadVI.h"
#include "vi/VI.h"
#include "vi/VIKinds.h"
#include "vi/VISettings.h"

namespace {

uint32_t RefTypeOf(const LibraryItem& item) {  // 0 for an item without a role
    const std::string type = GetItemTypeName(item.type);
    return type == "Ability VI"    ? kInterfaceToAbility
           : type == "Property VI" ? kInterfaceToProperty
           : type == "Method VI"   ? kInterfaceToMethod
                                   : 0;
}
int32_t AbilityOf(const LibraryItem& item) {  // 0 when no ability has the item's name
    const std::string name = item.GetText("ZD.XItem.Name");
    if (name.empty()) return kNoAbility;
    // The numbers after this range belong to methods and property accessors. A library may have
    // many of those, so RefTypeOf tells them apart, and they get 0 here.
    for (const GAbility& ability : GetAbilityList(kXCtlData, kXCtlConvertState))
        if (name == ability.GetName()) return ability.GetGAEnum();
    return kNoAbility;
}

// Refers to a member of the library. Members in memory stay with it; it reports missing ones itself.
class InterfaceMemberRef final : public LibraryToItemRef {
public:
    using LibraryToItemRef::LibraryToItemRef;
    bool IsKindOf(uint32_t type) const override {
        return type == kInterfaceToVI || type == kLibraryToVI || LibraryToItemRef::IsKindOf(type);
    }
    uint32_t GetRefeeType() const override { return kAnyVILink; }
    bool IsFriendRef() const override { return !GetRefee(); }
    bool IsDeploymentDependency() const override { return true; }  // the control needs the members
    // A member that hasn't been looked for yet isn't missing, nor is one that got into memory some
    // other way after a failed try.
    bool IsMissing() const { return !GetRefee() && m_isNotFound; }

private:
    // Loading can delete this reference. The walk then clears its pointer, so the field is written
    // only while that pointer is still set.
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override {
        const LinkRefWalk self(this);
        const bool isType = GetItem() && IsTypeAbility(AbilityOf(*GetItem()));
        LinkObj* const vi = LoadVILinkObj(err, GetIdentity(), isType ? kControlLink : kVILink, load);
        // A cancelled load proves nothing about the file, so it doesn't count as a failed search.
        if (self.one) m_isNotFound = !vi && !load.isCancelled;
        return vi;
    }
    bool m_isNotFound = false;  // at the last try
};

VirtualInstrument* VIOf(const LibraryItem* item) {
    return item && item->member && item->member->GetRefee() ? item->member->GetRefee()->GetVI() : nullptr;
}
bool IsMissing(const LibraryItem& item) {  // another member may have taken the item's name
    // The cast holds only for items with a role, since NewMemberRef makes this class just for
    // them.
    return !item.member || static_cast<const InterfaceMemberRef*>(item.member)->IsMissing();
}

// Collects the faults of a library. Without a list for them, the first one ends the check.
class Faults {
public:
    explicit Faults(AbilityErrors* list) : m_list(list) {}
    bool Add(MgErr code, const std::string& name, const VirtualInstrument* vi = nullptr) {  // false: end the check
        m_isSound = false;
        return Tell(code, name, vi);
    }
    // Adds a fault with which the library still works.
    bool Tell(MgErr code, const std::string& name, const VirtualInstrument* vi = nullptr) {
        if (m_list) m_list->all.push_back({code, name, GetVIDisplayName(vi)});
        return m_list;
    }
    // A broken member is told but leaves the library sound. Without a list there is nobody to
    // tell, so the VI isn't even looked up.
    void TellIfBroken(MgErr code, const std::string& name, const LibraryItem& item) {
        const VirtualInstrument* const vi = m_list ? VIOf(&item) : nullptr;
        if (vi && item.member->GetRefee()->IsBad()) Tell(code, name, vi);
    }
    bool IsSound() const { return m_isSound; }

private:
    AbilityErrors* const m_list;
    bool m_isSound = true;
};

}  // namespace

XCtlInterfaceLinkObj* AsXCtlLibrary(LinkObj* object) {
    return object && object->IsKindOf(kXCtlLink) ? static_cast<XCtlInterfaceLinkObj*>(object) : nullptr;
}
XCtlInterfaceLinkObj* FindXCtlInterfaceLinkObj(const LinkIdentity& identity) {
    return AsXCtlLibrary(FindMatchingLinkObj(identity, kXCtlLink, false));
}

bool XCtlInterfaceLinkObj::IsKindOf(uint32_t type) const {
    return type == kXInterfaceLink || type == kGInterfaceLink || QXLibrary::IsKindOf(type);
}

// Members.

template <class Visit>
void XCtlInterfaceLinkObj::ForEachItem(Visit visit) const {  // visits folders, too
    // The list grows while it is walked, hence the index. Folders are visited level by level: with
    // a folder A that holds X, and B beside A, the order is A, B, X. The root itself isn't
    // visited.
    std::vector<const LibraryItem*> folders{&root};
    for (size_t i = 0; i < folders.size(); i++)
        for (const auto& item : folders[i]->GetChildren()) {
            if (item->IsFolder()) folders.push_back(item.get());
            visit(*item);
        }
}
LibraryToItemRef* XCtlInterfaceLinkObj::NewMemberRef(const LinkIdentity& identity, LibraryItem& item) {
    // IsMissing and FindOwnErrors cast to InterfaceMemberRef, so an item with a role must get one;
    // the others keep the reference of the base class.
    const uint32_t type = RefTypeOf(item);
    return type ? new InterfaceMemberRef(identity, *this, type, &item) : QXLibrary::NewMemberRef(identity, item);
}

// The walk can't be stopped, so the test of found passes over later matches. Of two items with the
// same ability, the first one visited counts.
const LibraryItem* XCtlInterfaceLinkObj::FindAbilityItem(int32_t ability) const {
    const LibraryItem* found = nullptr;
    ForEachItem([&](const LibraryItem& item) {
        if (!found && RefTypeOf(item) == kInterfaceToAbility && AbilityOf(item) == ability) found = &item;
    });
    return found;
}
VirtualInstrument* XCtlInterfaceLinkObj::GetAbilityVI(int32_t ability) const {
    return VIOf(FindAbilityItem(ability));
}
// An item whose VI isn't loaded leaves found null, so the search goes on to a later item of the
// same name.
VirtualInstrument* XCtlInterfaceLinkObj::GetComponent(const std::string& name) const {
    VirtualInstrument* found = nullptr;
    ForEachItem([&](const LibraryItem& item) {
        if (!found && item.kind == LibraryItemKind::kVI && item.GetName() == name) found = VIOf(&item);
    });
    return found;
}
MgErr XCtlInterfaceLinkObj::GetAbilityVIType(int32_t ability, TDImpPtr* type) const {
    const VirtualInstrument* const vi = GetAbilityVI(ability);
    if (!vi || !vi->IsControlVI()) return kErrBadArg;
    *type = vi->Settings().conPaneType;
    return kErrNone;
}

// Members that programs find, in the order of the library. An item may say itself of which kind it is.
enum MemberKind : int64_t { kIsProperty = 1, kIsMethod = 4, kIsOther = 5 };
// Goes depth first, unlike ForEachItem. A folder with a kind isn't entered, so the accessor VIs in
// a property folder don't turn up on their own. An item that calls itself a property but isn't a
// property folder is left out, together with what it holds. Other kinds that an item states, such
// as 0, reach the visitor, and the visitors here ignore them.
template <class Visit>
static void ForEachMember(const LibraryItem& folder, Visit visit) {
    for (const auto& item : folder.GetChildren()) {
        int64_t kind = item->GetNumber("ZD.XItem.Type", -1);
        const bool isSaid = kind >= 0, isProperty = item->kind == LibraryItemKind::kPropertyFolder;
        if (!isSaid && RefTypeOf(*item) == kInterfaceToMethod) kind = kIsMethod;
        if (!isSaid && isProperty) kind = kIsProperty;
        if (kind >= 0 && (kind != kIsProperty || isProperty)) visit(*item, kind);
        if (kind < 0 && item->IsFolder()) ForEachMember(*item, visit);
    }
}
static const LibraryItem* FindMemberOfKind(const LibraryItem& folder, MemberKind wanted, uint32_t number) {
    const LibraryItem* found = nullptr;
    ForEachMember(folder, [&](const LibraryItem& item, int64_t kind) {
        // The number counts from 0 and goes down only at items of the wanted kind. For number 2
        // the first two matches lower it to 0 and the third is taken. The test of found comes
        // first, so that a later match can't replace it.
        if (!found && kind == wanted && !number--) found = &item;
    });
    return found;
}
// Fills in what it can, also when it answers an error.
MgErr XCtlInterfaceLinkObj::BuildPropertyInfo(const LibraryItem& folder, Property* out) {
    *out = {};
    out->name = folder.GetName();
    out->longName = folder.GetText(kPropertyNodeName);
    if (out->longName.empty()) out->longName = out->name;
    out->identifier = folder.GetIdentifier();
    out->description = folder.GetText("ZD.LibItem.Prop.Localized.Description");
    out->helpTag = folder.GetText("ZD.LibItem.Prop.HelpTag");
    out->path = folder.path;
    out->isAsynchronous = folder.GetText("ZD.LibItem.Prop.FacadeUpdatePolicy") == "Asynchronous";
    int32_t accessors = 0;
    MgErr result = kErrNone;
    for (const auto& item : folder.GetChildren()) {
        if (RefTypeOf(*item) != kInterfaceToProperty) continue;
        accessors++;
        VirtualInstrument* const vi = VIOf(item.get());
        bool isWrite = false;
        TDImpPtr type;
        const MgErr err = vi ? ClassifyAccessor(*vi, &isWrite, &type) : MgErr{kErrNotFound};
        // The first error is kept, but the loop goes on: with a missing write VI the read VI still
        // gets into the result.
        if (!result) result = err;
        if (err) continue;
        (isWrite ? out->writes : out->reads) = vi;
        if (!out->type) out->type = type;
    }
    // No accessor, or more than two, gives kErrBadArg whatever the loop found.
    return accessors && accessors <= 2 ? result : MgErr{kErrBadArg};
}
bool XCtlInterfaceLinkObj::GetProperty(uint32_t number, Property* out) const {
    const LibraryItem* const folder = FindMemberOfKind(root, kIsProperty, number);
    if (folder) BuildPropertyInfo(*folder, out);
    // One usable accessor is enough here: a property that can be read counts although its write VI
    // is missing. Without a folder the caller's structure isn't touched.
    return folder && (out->reads || out->writes);
}
VirtualInstrument* XCtlInterfaceLinkObj::GetMethodVI(uint32_t number) const {
    return VIOf(FindMemberOfKind(root, kIsMethod, number));
}

// The method's title, or else its name. Only the file tells the title before somebody has opened the panel.
static std::string NameOfMethod(const VirtualInstrument& vi) {
    // Room for a length byte and 255 characters. The zeros make it an empty title in case reading
    // brings none.
    uint8_t saved[256] = {};
    VIDocumentation out;
    out.title = saved;
    if (!vi.GetTitle()) ReadVIDocumentation(AutoPath(RealPath(vi.Identity())), out);
    const std::string title = PStrToStdString(vi.GetTitle() ? vi.GetTitle() : saved);
    std::string name = vi.Identity().GetName();
    // A title equal to the file name counts as no title, so that the extension comes off: "Run.vi"
    // becomes "Run".
    if (!title.empty() && title != name) return title;
    if (PathStringTypeFromExtension(name) == kVILink) PathStringStripExtension(&name);
    return name;
}
MgErr XCtlInterfaceLinkObj::BuildMethodInfo(const LibraryItem& item, Method* out) {
    VirtualInstrument* const vi = VIOf(&item);
    // The order matters: the VI must be of the method kind before the cast, and the signature must
    // be valid before its pointer is followed below.
    if (!vi || !vi->IsMethodVI() || !IsSignatureValid(static_cast<const MethodVI&>(*vi))) return kErrBadArg;
    const TDImpPtr &pane = vi->Settings().conPaneType, &shared = vi->Settings().interfaceType;
    const MethodSignature& signature = *static_cast<const MethodVI&>(*vi).signature;
    const auto typeOf = [&](int16_t terminal) { return GetEltTDR(pane, static_cast<uint32_t>(terminal)); };
    const auto labelOf = [&](int16_t terminal) { return PStrToStdString(typeOf(terminal).GetName()); };
    out->vi = vi;
    out->name = NameOfMethod(*vi);
    out->returnTerminal = signature.lone;
    out->returnType = signature.lone < 0 ? GetVoidTDR() : typeOf(signature.lone);
    if (signature.lone >= 0) out->returnName = labelOf(signature.lone);
    for (const MethodSignature::Pair& pair : signature.pairs) {
        Parameter& parameter = out->parameters.emplace_back();
        parameter.input = pair.input;
        parameter.output = pair.output;
        parameter.type = typeOf(pair.input >= 0 ? pair.input : pair.output);
        if (pair.input >= 0) {
            parameter.label = labelOf(pair.input);
            // The interface type numbers its terminals as the pane does, and its name goes before
            // the pane's label. If both are empty, the output's label is used.
            if (shared.IsFunction())
                parameter.name = PStrToStdString(GetEltTDR(shared, static_cast<uint32_t>(pair.input)).GetName());
            if (parameter.name.empty()) parameter.name = parameter.label;
        }
        if (parameter.name.empty() && pair.output >= 0) parameter.name = labelOf(pair.output);
        const uint32_t use =
            pair.input < 0 ? uint32_t{kPtabRequired} : FunctionPtabEntry(pane, static_cast<uint32_t>(pair.input));
        // Once one parameter is optional, those after it count as well, so the number covers the
        // tail of the list: required, optional, required gives 2. Recommended ones are treated as
        // required.
        if (out->optionalCount || !(use & (kPtabRequired | kPtabRecommended))) out->optionalCount++;
    }
    return kErrNone;
}

static XCtlInterfaceLinkObj::ClassInfo NamesOfClass(const XCtlInterfaceLinkObj& library) {
    XCtlInterfaceLinkObj::ClassInfo info;
    info.fileName = library.GetIdentity().GetName();
    info.displayName = library.displayName.empty() ? library.GetIdentity().GetDisplayString() : library.displayName;
    for (std::string* const name : {&info.fileName, &info.displayName}) PathStringStripExtension(name);
    return info;
}
MgErr XCtlInterfaceLinkObj::BuildClassInfo(ClassInfo* out) const {
    *out = NamesOfClass(*this);
    MgErr err = kErrNone;
    ForEachMember(root, [&](const LibraryItem& item, int64_t kind) {
        // The walk can't be stopped, so after an error the remaining members are passed over. The
        // member that failed stays last in its list, filled in as far as it went.
        if (err) return;
        if (kind == kIsProperty) err = BuildPropertyInfo(item, &out->properties.emplace_back());
        if (kind == kIsMethod) err = BuildMethodInfo(item, &out->methods.emplace_back());
        if (kind == kIsOther) out->otherMembers.push_back(item.GetName());
    });
    return err;
}

// Loading. The types come first, since the other members are checked against them.

static void LoadMembers(const XCtlInterfaceLinkObj& library, bool essential, LoadState& load) {
    // The references are gathered first because loading can change the library's list. The walk
    // clears the entries of references that go away meanwhile, hence the null test below.
    LinkRefWalk members;
    for (LinkRef* const ref : library.GetHeldLinkRefs()) {
        if (!ref->IsKindOf(kInterfaceToVI) || ref->GetRefee()) continue;
        const LibraryItem* const item = static_cast<const LibraryToItemRef*>(ref)->GetItem();
        // An item without an ability has number 0, which isn't essential, so methods and property
        // VIs come in the second round.
        if (item && IsEssentialAbility(AbilityOf(*item)) == essential) members.refs.push_back(ref);
    }
    for (size_t i = 0; i < members.refs.size() && !load.isCancelled; i++)
        if (LinkRef* const ref = members.refs[i]) ref->Load(&load);
}
void XCtlInterfaceLinkObj::FinishLoading(LoadState& load) {
    for (const bool essential : {true, false}) LoadMembers(*this, essential, load);
    if (!IsAnyLoadInProgress()) return BeReady();
    // Its users come with the same load, and may belong to the library.
    DeferInterfaceLoad(*this, [](LinkObj& library, LoadState*) -> MgErr {
        static_cast<XCtlInterfaceLinkObj&>(library).BeReady();
        return kErrNone;
    });
}
void XCtlInterfaceLinkObj::BeReady() {
    // FindMemberError and FindOwnErrors hold back the library's checks, and NameChanged the
    // registration, until this flag is set, so it must come before the calls below.
    m_isFinished = true;
    TestMembers();
    TestBroken();
    NameChanged();
}
MgErr XCtlInterfaceLinkObj::NameChanged() {
    // Holding the result keeps the class registered, so the old one is let go before the class
    // gets its new names. BeReady makes the first registration this way; earlier calls leave no
    // class.
    m_class.reset();
    if (!m_isFinished) return kErrNone;
    const ClassInfo names = NamesOfClass(*this);
    m_class = RegisterOMClass(GetIdentity(), names.fileName, names.displayName);
    return kErrNone;
}
XCtlInterfaceLinkObj::~XCtlInterfaceLinkObj() {
    // The deferred call works on this library and must not run after its end.
    CancelDeferredInterfaceLoad(*this);
}
void XCtlInterfaceLinkObj::TestMembers() {
    ForEachItem([](const LibraryItem& item) {
        if (VIOf(&item)) item.member->GetRefee()->TestBroken();
    });
}
void XCtlInterfaceLinkObj::MemberChanged(const LibraryToItemRef& member) {
    if (!m_isFinished || GetFlags() & (kLinkObjIncomplete | kLinkObjIsRemoved)) return;
    // The other members are checked against the types, so a changed type may mend or break them. A
    // change of another member leads to a test of the library alone.
    if (member.GetItem() && IsEssentialAbility(AbilityOf(*member.GetItem()))) TestMembers();
    TestBroken();
}

// The library's own errors.

bool XCtlInterfaceLinkObj::FindOwnErrors() {
    if (QXLibrary::FindOwnErrors()) return true;
    if (!m_isFinished) return false;
    const std::vector<LinkRef*>& refs = GetHeldLinkRefs();
    // Validate passes over some lost members, such as an ability item with an unknown name or a
    // property VI outside a property folder. The search through the references finds these.
    return !Validate(nullptr) || std::any_of(refs.begin(), refs.end(), [](const LinkRef* ref) {
        return ref->IsKindOf(kInterfaceToVI) && static_cast<const InterfaceMemberRef*>(ref)->IsMissing();
    });
}

bool XCtlInterfaceLinkObj::CheckAbilities(AbilityErrors* errors) const {
    Faults faults(errors);
    bool goesOn = true;
    ForEachItem([&](const LibraryItem& item) {
        // An unknown ability name goes into the list, yet the library stays sound; without a list
        // it has no effect.
        if (goesOn && RefTypeOf(item) == kInterfaceToAbility && !AbilityOf(item))
            faults.Tell(kErrNoSuchAbility, item.GetName());
    });
    for (const GAbility& ability : GetAbilityList(kXCtlData, kXCtlConvertState)) {
        const LibraryItem* const item = goesOn ? FindAbilityItem(ability.GetGAEnum()) : nullptr;
        // An optional ability may be absent, but once the library has an item for it, a missing VI
        // is a fault as for the others.
        if (!goesOn || (!item && ability.IsOptional())) continue;
        if (!item)
            goesOn = faults.Add(kErrAbilityHasNoVI, ability.GetName());
        else if (IsMissing(*item))
            goesOn = faults.Add(kErrAbilityVIMissing, ability.GetName());
        else
            faults.TellIfBroken(kErrAbilityVIBroken, ability.GetName(), *item);
    }
    return faults.IsSound();
}

// Tells a read VI from a write VI by the terminal in use: 2 means read, 5 means write. Terminal 2
// is asked first, so a VI that uses both counts as a read VI. On an error the outputs stay as they
// were.
MgErr XCtlInterfaceLinkObj::ClassifyAccessor(const VirtualInstrument& vi, bool* isWrite, TDImpPtr* type) {
    constexpr int32_t kPattern = 4812;
    constexpr uint32_t kReadValue = 2, kWrittenValue = 5;
    const TDImpPtr& pane = vi.Settings().conPaneType;
    if (!pane.IsFunction() || FunctionPaneInfo(pane).PatternNumber() != kPattern) return kErrBadArg;
    for (const uint32_t terminal : {kReadValue, kWrittenValue}) {
        const TDImpPtr& its = GetEltTDR(pane, terminal);
        if (!its || its.IsVoid()) continue;
        *isWrite = terminal == kWrittenValue;
        *type = its;
        return kErrNone;
    }
    return kErrBadArg;
}
bool XCtlInterfaceLinkObj::CheckProperty(const LibraryItem& folder, AbilityErrors* errors) const {
    Faults faults(errors);
    std::vector<const LibraryItem*> accessors;
    for (const auto& item : folder.GetChildren())
        if (RefTypeOf(*item) == kInterfaceToProperty) accessors.push_back(item.get());
    if (accessors.empty()) faults.Add(kErrPropertyHasNoVI, folder.GetName());
    if (accessors.size() > 2) {
        // With a list the check goes on with the first two accessors, so the counts below concern
        // a pair at most.
        if (!faults.Add(kErrPropertyHasManyVIs, folder.GetName())) return false;
        accessors.resize(2);
    }
    int32_t reads = 0, writes = 0;
    for (const LibraryItem* const item : accessors) {
        bool isWrite = false;
        TDImpPtr type;
        const VirtualInstrument* const vi = VIOf(item);
        if (vi && !ClassifyAccessor(*vi, &isWrite, &type)) (isWrite ? writes : reads)++;
        if (IsMissing(*item) && !faults.Add(kErrPropertyVIMissing, folder.GetName())) return false;
        faults.TellIfBroken(kErrPropertyVIBroken, folder.GetName(), *item);
    }
    if (reads > 1) faults.Add(kErrPropertyReadsTwice, folder.GetName());
    if (writes > 1) faults.Add(kErrPropertyWritesTwice, folder.GetName());
    return faults.IsSound();
}

bool XCtlInterfaceLinkObj::Validate(AbilityErrors* errors) const {
    bool isSound = CheckAbilities(errors);
    Faults faults(errors);
    ForEachItem([&](const LibraryItem& item) {
        // Without a list one fault decides the answer, so the rest is skipped. The faults of
        // methods are kept in faults and not in isSound; the last line joins the two.
        if (!isSound && !errors) return;
        if (RefTypeOf(item) == kInterfaceToMethod) {
            if (IsMissing(item)) faults.Add(kErrMethodVIMissing, item.GetName());
            faults.TellIfBroken(kErrMethodVIBroken, item.GetName(), item);
        }
        if (item.kind == LibraryItemKind::kPropertyFolder) isSound &= CheckProperty(item, errors);
    });
    return isSound && faults.IsSound();
}

// The errors of one of its VIs.

MgErr XCtlInterfaceLinkObj::FindAbilityError(int32_t number, const VirtualInstrument& vi, AbilityErrors* errors) const {
    GAbility ability(number);
    TDImpPtr data, state;
    // The data type is looked up just for these two; for other abilities it stays null.
    if (number == kXCtlData || number == kXCtlFacade)
        if (GetAbilityVIType(kXCtlData, &data)) return kErrDataTypeUnknown;
    // The two type members are judged by their type alone, before any check of terminals. The data
    // type doesn't need the state, so it is answered before the state is looked up.
    if (number == kXCtlData) return data.IsValid() ? MgErr{kErrNone} : MgErr{kErrTypeNotValid};
    if (GetAbilityVIType(kXCtlState, &state)) return kErrStateTypeUnknown;
    if (number == kXCtlState) return state.IsValid() ? MgErr{kErrNone} : MgErr{kErrTypeNotValid};
    // each control has its own clone of this VI
    if (number == kXCtlFacade && (!vi.IsReentrant() || vi.flags & viUsesClonePool)) return kErrFacadeVIFlags;
    // Parameters bound to the state or the data take their types from here; one without a known
    // type would fit no terminal.
    ability.SetStateType(state);
    ability.SetDataType(data);
    return ability.CheckVI(&vi, errors) ? MgErr{kErrNone} : MgErr{kErrMemberDoesNotFit};
}
MgErr XCtlInterfaceLinkObj::FindMemberError(const VirtualInstrument& vi) const {
    // Until the library is finished its types may not be in memory, so a VI isn't blamed yet.
    const LibraryItem* const item = m_isFinished ? FindMember(*vi.linkObj) : nullptr;
    const uint32_t role = item ? RefTypeOf(*item) : 0;
    if (!role) return kErrNone;
    if (role == kInterfaceToAbility) {
        const int32_t number = AbilityOf(*item);
        return number ? FindAbilityError(number, vi, nullptr) : MgErr{kErrNone};
    }
    TDImpPtr state, type;
    bool isWrite = false;
    if (role == kInterfaceToMethod) {
        if (!vi.IsMethodVI()) return kErrMethodVIKind;
        if (!IsSignatureValid(static_cast<const MethodVI&>(vi))) return kErrMethodVITerminals;
    } else if (ClassifyAccessor(vi, &isWrite, &type)) {
        return kErrPropertyVIUnknown;
    }
    if (GetAbilityVIType(kXCtlState, &state)) return kErrStateTypeUnknown;
    // The accessor's own terminal decides between read and write and also gives the data type
    // below, while FindAbilityError takes the data type of the control. For a method the data type
    // stays null.
    GAbility ability(role == kInterfaceToMethod ? kXCtlMethod : isWrite ? kXCtlPropertyWrite : kXCtlPropertyRead);
    ability.SetStateType(state);
    ability.SetDataType(type);
    return ability.CheckVI(&vi) ? MgErr{kErrNone} : MgErr{kErrMemberDoesNotFit};
}
