// Finds out whether a class is broken, and tells the debug log why. Users of a broken class are broken, too.
#include <algorithm>
#include <set>

#include "UDClass/ClassLibraryRefs.h"
#include "UDClass/UDClassLibrary.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/PropertyNames.h"
#include "mgcore/DebugStream.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "vi/VI.h"

namespace {

// Tests one class against the rules of inheritance, data and methods. A test returns true for a
// broken class and logs its reason through Break, so FindOwnErrors can chain the tests with || and
// the log names the first broken rule alone. An object serves a single pass: m_longNames keeps the
// names it has met, and a second pass would take them for duplicates.
class Rules {
public:
    explicit Rules(const UDClassLibrary& library) : m_library(library) {}

    // Returns true in every case, so a caller can log and answer in one expression, also behind
    // &&. The identity of the class directly follows the rule's text.
    bool Break(const char* rule, const std::string& detail = {}) const {
        DbgMsg(kDDump) << "UDClassLibrary::SetSelfErrorsCORE - " << rule << m_library.GetIdentity();
        if (!detail.empty()) DbgMsg(kDDump) << detail.c_str();
        return true;
    }

    bool HasBadParents() const {
        const UDClassLibrary* ofClass = nullptr;
        for (const UDClassLibrary* const parent : m_library.GetParents()) {
            const std::string name = "parent is " + parent->GetIdentity().GetDisplayString();
            if (!parent->IsInterface()) {
                if (ofClass) return Break("child inherits from multiple parent classes. Child: ", name);
                if (m_library.IsInterface()) return Break("interface inherits from a class", name);
                ofClass = parent;
            }
            // A parent that lies in no library, or isn't found as a member of its owner, has no
            // scope to respect and passes.
            const QXLibrary* const owner = parent->GetOwner();
            const LibraryItem* const item = owner ? owner->FindMember(*parent) : nullptr;
            if (item && !owner->MayUse(item->GetScope(), &m_library))
                return Break("don't have access to parent's owning library on ", name);
        }
        return false;
    }

    // An interface must have no data, and a class must have a control that defines them.
    bool HasBadData() const {
        bool hasControl = false;
        for (const LinkRef* const ref : m_library.GetHeldLinkRefs()) {
            if (!ref->IsKindOf(kClassToMember)) continue;
            // Applies to methods as well as to the control, since both are member references.
            // IsMissing is virtual and judges the two differently.
            if (static_cast<const ClassMemberRef*>(ref)->IsMissing())
                return Break("missing ref on", "missing ref ident is " + ref->GetIdentity().GetDisplayString());
            hasControl |= ref->GetType() == kClassToPrivateData;
        }
        // Equality means an error both ways: false and false is a class without a control, true
        // and true is an interface with one.
        if (hasControl == m_library.IsInterface())
            return Break(hasControl ? "interface must NOT have private data control"
                                    : "class must have private data control");
        return false;
    }

    bool LacksMethods(bool passesDemandsOn) const {
        // The loop returns in its first round, so it logs one missing override and passes only
        // when there are none. A class that passes the demands on to the classes below it skips
        // this test.
        if (!passesDemandsOn)
            for (const LibraryToItemRef* const demand : m_library.GetMissingOverrides())
                return Break("parent has must overrides that aren't overriden on ",
                             "method we don't override is " + demand->GetIdentity().GetDisplayString());
        // Only interfaces may leave a method to the classes below, at any distance.
        std::set<std::string> names;
        // The list grows while it is walked, hence the index instead of iterators. It starts with
        // the class itself, whose own methods aren't gathered.
        std::vector<const UDClassLibrary*> above{&m_library};
        std::set<const UDClassLibrary*> seen;
        for (size_t i = 0; i < above.size(); i++)
            for (const UDClassLibrary* const parent : above[i]->GetParents()) {
                // An ancestor reached by two paths is walked once, which also ends the walk if the
                // parents form a ring.
                if (!seen.insert(parent).second) continue;
                above.push_back(parent);
                if (!parent->IsInterface()) continue;
                for (const ClassMethod& method : parent->GetMethods()) names.insert(method.name);
            }
        // The lookup starts at this class, so an override here settles a name that several
        // interfaces share. A name for which it finds no method breaks the class.
        for (const std::string& name : names)
            if (!m_library.FindInheritedMemberVILinkRef(name))
                return Break("class has ambiguous implementation for a method ", "method file name is " + name);
        return false;
    }

    // Each property has one method to read it, one to write it, or both. A class below must treat the item as the same
    // property.
    bool HasBadMembers(const LibraryItem& folder) {
        for (const auto& item : folder.GetChildren()) {
            // The property is tested as a whole first, because the accessors inside it are then
            // visited by the recursion and tested as overrides.
            if (IsProperty(*item) && IsBadProperty(*item)) return true;
            if (item->IsFolder() ? HasBadMembers(*item) : IsBadOverride(*item)) return true;
        }
        return false;
    }

private:
    static bool IsProperty(const LibraryItem& item) { return GetItemTypeName(item.type) == "Property Definition"; }
    static const LibraryItem* Accessor(const LibraryItem& property, AccessorKind kind) {
        for (const auto& child : property.GetChildren())
            if (UDClassLibrary::GetAccessorKind(*child) == kind) return child.get();
        return nullptr;
    }

    // The order matters: the loop over the children proves that each one has a member VI, and
    // IsBadAccessor and HasOtherTypes later use that member without a test for null.
    bool IsBadProperty(const LibraryItem& property) {
        const std::string text = property.GetText(kPropertyLongName);
        const std::string name = "long name of property is " + (text.empty() ? property.GetName() : text);
        // Names must be unique in the whole class, not just in one folder. A property without a
        // long name counts with its item name, so an item "Size" clashes with another property
        // whose long name is "Size".
        if (!m_longNames.insert(name).second) return Break("long name not unique on", name);
        const size_t count = property.GetChildren().size();
        if (!count || count > 2) return Break("wrong number of property reads/writes (children) on", name);
        AccessorKind known = AccessorKind::kNone;
        for (const auto& child : property.GetChildren()) {
            if (!child->member || child->member->GetType() != kClassToMemberVI)
                return Break("non VI child of property on ", name);
            const AccessorKind kind = UDClassLibrary::GetAccessorKind(*child);
            // Comparing with the previous child is enough, since there are at most two. Read and
            // write pass, read and read don't.
            if (kind != AccessorKind::kNone && kind == known)
                return Break(kind == AccessorKind::kRead ? "multiple read children of property on "
                                                         : "multiple write children of property on ",
                             name);
            known = kind;
        }
        // Begins with the property's own name and stops below the root, which has no parent, so
        // the name of the root isn't tested.
        for (const LibraryItem* at = &property; at->GetParent(); at = at->GetParent())
            if (at->GetName().find(':') != std::string::npos)
                return Break("ancestor folder long name is qualified? on", "ancestor name is " + at->GetName());
        const LibraryItem& base = FindBaseDefinition(property);
        // When no class above has the property, the base is the property itself and there is
        // nothing to compare the accessors with.
        return (&base != &property && (IsBadAccessor(property, base, AccessorKind::kRead) ||
                                       IsBadAccessor(property, base, AccessorKind::kWrite))) ||
               HasOtherTypes(property);
    }

    // The property in the most distant class above that has it, or else the property itself.
    const LibraryItem& FindBaseDefinition(const LibraryItem& property) const {
        // Holds the names from the inside out, so it is read from its end: "Size" in folder "Box"
        // gives {"Size", "Box"}, and the search below a root looks for "Box" first.
        std::vector<std::string> path;
        for (const LibraryItem* at = &property; at->GetParent(); at = at->GetParent()) path.push_back(at->GetName());
        const LibraryItem* base = &property;
        // Follows the single line of GetParentClassLibrary, while IsBadOverride asks all direct
        // parents.
        for (const UDClassLibrary* at = m_library.GetParentClassLibrary(); at; at = at->GetParentClassLibrary()) {
            const LibraryItem* found = &at->root;
            for (size_t i = path.size(); i-- && found;) {
                const auto& children = found->GetChildren();
                const auto next = std::find_if(children.begin(), children.end(), [&](const auto& child) {
                    return child->IsFolder() && child->GetName() == path[i];
                });
                found = next == children.end() ? nullptr : next->get();
            }
            // A later find replaces an earlier one, so the most distant wins. A class in between
            // that lacks the property, or has a plain folder there, doesn't end the search.
            if (found && IsProperty(*found)) base = found;
        }
        return *base;
    }

    bool IsBadAccessor(const LibraryItem& property, const LibraryItem& base, AccessorKind kind) const {
        const LibraryItem *const mine = Accessor(property, kind), *const first = Accessor(base, kind);
        const std::string what = kind == AccessorKind::kRead ? "read" : "write";
        // A class may override just one of the two accessors. The reverse is an error: if the base
        // can only be read, a write accessor here has no ancestor.
        if (!mine) return false;
        const std::string detail = "this property ident is " + mine->member->GetIdentity().GetDisplayString();
        if (!first) return Break(("ancestor has no " + what + " prop on ").c_str(), detail);
        if (first->GetName() != mine->GetName())
            return Break(("overriding " + what + " prop has different name than an ancestor on ").c_str(), detail);
        // A class below can't properly override a method that its ancestor keeps private or to its
        // community.
        const ItemScope scope = first->GetScope();
        return (scope == ItemScope::kPrivate || scope == ItemScope::kCommunity) &&
               Break(("overriding " + what + " prop has private/community ancestor on ").c_str(), detail);
    }

    // The methods for reading and writing must have the same type.
    bool HasOtherTypes(const LibraryItem& property) const {
        constexpr uint32_t kReadValue = 2, kWrittenValue = 10, kSameIds = 0x200,  // bits for references to objects
            kSameType = kCmpGeneric | kCmpTypedefAloneIsFine | kCmpNamesBelow | kSameIds;
        const LibraryItem *const read = Accessor(property, AccessorKind::kRead), *const write = Accessor(
                                                                                     property, AccessorKind::kWrite);
        if (!read || !write) return false;
        const TDImpPtr readPane = UDClassLibrary::GetMethodPane(*read),
                       writePane = UDClassLibrary::GetMethodPane(*write);
        // The panes are held in variables of their own, because the two references may point into
        // them.
        const TDImpPtr &a = GetEltTDR(readPane, kReadValue), &b = GetEltTDR(writePane, kWrittenValue);
        const std::string detail = "this property read ident is " + read->member->GetIdentity().GetDisplayString();
        if (a.HasTypedef() != b.HasTypedef())
            return Break("read and write props have different typedefness on ", detail);
        // For two typedefs the name decides alone, and their contents aren't compared. CmpTD is
        // left for types without a typedef, and its result is nonzero when they differ.
        if (a.HasTypedef())
            return !(a.GetTypedef()->Name() == b.GetTypedef()->Name()) &&
                   Break("read and write props have different typedef names on ", detail);
        return a.CmpTD(b, kSameType) && Break("read and write props have different TDs on ", detail);
    }

    bool IsBadOverride(const LibraryItem& item) const {
        if (!item.member || item.member->GetType() != kClassToMemberVI || UDClassLibrary::IsStatic(item)) return false;
        const LibraryItem* const folder = item.GetParent();
        for (const UDClassLibrary* const parent : m_library.GetParents()) {
            // Parents are asked one by one, since each may supply a different method of this name
            // and the item must fit them all.
            const LibraryToItemRef* const above = parent->FindInheritedMemberVILinkRef(item.GetName());
            const LibraryItem* const other = above ? above->GetItem()->GetParent() : nullptr;
            if (!other) continue;
            const std::string detail = "parentLibMemberItem parent name is " + other->GetName();
            const bool isProperty = folder && IsProperty(*folder);
            if (isProperty != IsProperty(*other))
                return Break("overriding member has mismatching propertyness on ", detail);
            // From here on both items lie in properties, so folder isn't null.
            if (!isProperty) continue;
            if (folder->GetName() != other->GetName())
                return Break("overriding member is property with different name on ", detail);
            if (UDClassLibrary::GetAccessorKind(item) != UDClassLibrary::GetAccessorKind(*above->GetItem()))
                return Break("overriding member is not the same kind (read/write) on ", detail);
        }
        return false;
    }

    const UDClassLibrary& m_library;
    // Filled by IsBadProperty during the walk through all folders, which is why HasBadMembers
    // isn't const.
    std::set<std::string> m_longNames;
};

}  // namespace

bool UDClassLibrary::FindOwnErrors() {
    Rules rules(*this);
    // A parent that failed to load is reported before the rules that walk the parents, whose
    // lookups would be incomplete without it.
    for (const LinkRef* const ref : GetInheritanceRefs())
        if (ref->LoadFailed())
            return rules.Break("missing parent on ", "parent is " + ref->GetIdentity().GetDisplayString());
    // Stops at the first error. HoldsItself is asked only while the class has no class object.
    return QXLibrary::FindOwnErrors() || rules.HasBadParents() || rules.HasBadData() ||
           (!m_object && HoldsItself() && rules.Break("data hold values of the class itself on ")) ||
           rules.LacksMethods(m_passesDemandsOn) || rules.HasBadMembers(root);
}
