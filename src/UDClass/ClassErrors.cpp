// When a class is broken, and why: the debug log tells. Who uses a broken class is broken, too.
#include <algorithm>
#include <set>

#include "UDClass/UDClassLibrary.h"
#include "libraries/ItemTypeNames.h"
#include "mgcore/DebugStream.h"

namespace {

class Rules {
public:
    explicit Rules(const UDClassLibrary& library) : m_library(library) {}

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
            const QXLibrary* const owner = parent->GetOwner();
            const LibraryItem* const item = owner ? owner->FindMember(*parent) : nullptr;
            if (item && !owner->MayUse(item->GetScope(), &m_library))
                return Break("don't have access to parent's owning library on ", name);
        }
        return false;
    }

    // An interface has no data, and a class has a control that says what they are.
    bool HasBadData() const {
        const std::vector<LinkRef*>& refs = m_library.GetHeldLinkRefs();
        const auto control = std::find_if(refs.begin(), refs.end(),
                                          [](const LinkRef* ref) { return ref->GetType() == kClassToPrivateData; });
        if (m_library.IsInterface())
            return control != refs.end() && Break("interface must NOT have private data control");
        if (control == refs.end()) return Break("class must have private data control");
        return (*control)->LoadFailed() &&
               Break("missing ref on", "missing ref ident is " + (*control)->GetIdentity().GetDisplayString());
    }

    bool LacksMethods(bool passesDemandsOn) const {
        if (!passesDemandsOn)
            for (const LibraryToItemRef* const demand : m_library.GetMissingOverrides())
                return Break("parent has must overrides that aren't overriden on ",
                             "method we don't override is " + demand->GetIdentity().GetDisplayString());
        std::set<std::string> names;
        for (const UDClassLibrary* const parent : m_library.GetParents())
            for (const ClassMethod& method : parent->GetMethods()) names.insert(method.name);
        for (const std::string& name : names)
            if (!m_library.FindInheritedMemberVILinkRef(name))
                return Break("class has ambiguous implementation for a method ", "method file name is " + name);
        return false;
    }

    // A property has one method that reads it, or one that writes it, or both.
    bool HasBadProperties(const LibraryItem& folder) const {
        for (const auto& item : folder.GetChildren()) {
            if (!item->IsFolder()) continue;
            if (!IsProperty(*item)) {
                if (HasBadProperties(*item)) return true;
                continue;
            }
            const std::string name = "long name of property is " + item->GetName();
            const size_t count = item->GetChildren().size();
            if (!count || count > 2) return Break("wrong number of property reads/writes (children) on", name);
            AccessorKind known = AccessorKind::kNone;
            for (const auto& child : item->GetChildren()) {
                if (!child->member || child->member->GetType() != kClassToMemberVI)
                    return Break("non VI child of property on ", name);
                const AccessorKind kind = UDClassLibrary::GetAccessorKind(*child);
                if (kind != AccessorKind::kNone && kind == known)
                    return Break(kind == AccessorKind::kRead ? "multiple read children of property on "
                                                             : "multiple write children of property on ",
                                 name);
                known = kind;
                if (IsOtherInParents(*child)) return Break("overriding member has mismatching propertyness on ", name);
            }
        }
        return false;
    }

private:
    static bool IsProperty(const LibraryItem& item) { return GetItemTypeName(item.type) == "Property Definition"; }

    // What is a property in a class is the same one in the classes below it.
    bool IsOtherInParents(const LibraryItem& item) const {
        for (const UDClassLibrary* const parent : m_library.GetParents()) {
            const LibraryToItemRef* const above = parent->FindInheritedMemberVILinkRef(item.GetName());
            const LibraryItem* const folder = above ? above->GetItem()->GetParent() : nullptr;
            if (folder && (!IsProperty(*folder) || folder->GetName() != item.GetParent()->GetName())) return true;
        }
        return false;
    }

    const UDClassLibrary& m_library;
};

}  // namespace

bool UDClassLibrary::FindOwnErrors() {
    const Rules rules(*this);
    for (const LinkRef* const ref : GetInheritanceRefs())
        if (ref->LoadFailed())
            return rules.Break("missing parent on ", "parent is " + ref->GetIdentity().GetDisplayString());
    return QXLibrary::FindOwnErrors() || rules.HasBadParents() || rules.HasBadData() ||
           rules.LacksMethods(m_passesDemandsOn) || rules.HasBadProperties(root);
}
