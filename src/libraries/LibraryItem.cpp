/*
 * Keeps the tree of a library's items with their names, properties and scopes. Each item owns its
 * children, and Insert and Remove keep the pointer back to the parent in step with that ownership.
 * A scope is found by walking up to the root, so a change at one item can alter the scope of
 * everything below it; MoveTo and SetScope then report the whole subtree to the library.
 * Properties without a field of their own lie in a bag that GetBag makes on demand, while
 * GetProperties reads without making one.
 */
#include "libraries/LibraryItem.h"

#include <algorithm>

#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryData.h"
#include "libraries/PropertyNames.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkRef.h"
#include "qxrt/Errors.h"

LibraryItemKind LibraryItemKindOfType(const QXGuidType& type) {
    static constexpr std::pair<std::string_view, LibraryItemKind> kKinds[] = {
        {"Folder", LibraryItemKind::kFolder},
        {"VI", LibraryItemKind::kVI},
        {"Ability VI", LibraryItemKind::kVI},
        {"Property VI", LibraryItemKind::kVI},
        {"Method VI", LibraryItemKind::kVI},
        {"QXStatechartVIItem", LibraryItemKind::kVI},
        {"Class Private Data", LibraryItemKind::kVI},
        {"Property Folder", LibraryItemKind::kPropertyFolder},
        {"Property Definition", LibraryItemKind::kFolder},
        {"IIO Function Block", LibraryItemKind::kFunctionBlock},
        {"Variable", LibraryItemKind::kVariable},
        {"IO Server", LibraryItemKind::kOther},
        {"Help Item", LibraryItemKind::kHelp},
        {"Hyperlink", LibraryItemKind::kHyperlink},
        {"LibraryData", LibraryItemKind::kData},
    };
    // Asked first, so that the table decides only about types that aren't libraries. A type that
    // the table lacks becomes kFile, for which IsFile is true.
    if (IsLibraryItemType(type)) return LibraryItemKind::kLibrary;
    const std::string name = GetItemTypeName(type);
    for (const auto& [known, kind] : kKinds)
        if (name == known) return kind;
    return LibraryItemKind::kFile;
}

LibraryItem::~LibraryItem() {
    // Holders of the pointer from GetLife share it with the item, and find null in it from here
    // on.
    if (m_life) *m_life = nullptr;
    // The destructor of a LibraryToItemRef writes to its item's member field, so the reference has
    // to go while this item's fields still exist.
    if (member) member->Dispose();
    if (data) data->Remove();
}
// Files take their name from the reference, so a renamed file shows its new name here without a
// call of SetName.
const std::string& LibraryItem::GetName() const {
    return member && IsFile() ? member->GetIdentity().GetName() : m_name;
}

std::string LibraryItem::GetText(std::string_view property) const {
    const auto found = GetProperties().find(property);
    return found == GetProperties().end() ? std::string() : found->second.GetText();
}
int64_t LibraryItem::GetNumber(std::string_view property, int64_t usual) const {
    const auto found = GetProperties().find(property);
    return found == GetProperties().end() ? usual : found->second.GetInteger();
}

// Looks through everything below the folder at any depth, but not at the folder itself.
static bool HasLongName(const LibraryItem& folder, const std::string& name) {
    return std::ranges::any_of(folder.GetChildren(), [&name](const auto& child) {
        const auto its = child->GetProperties().find(kPropertyLongName);
        return (its != child->GetProperties().end() && its->second.GetText() == name) || HasLongName(*child, name);
    });
}
// Properties of controls always have the names of their folders. Those of classes do, too, as long as no other property
// has that name.
void LibraryItem::SetName(const std::string& name) {
    for (const char* const key : {kPropertyShortName, kPropertyLongName}) {
        const auto its = GetProperties().find(key);
        // Only texts that equal the former name follow it. When "Gain" becomes "Level", a short
        // name "Gain" changes too, but a long name "Motor Gain" stays. m_name therefore has to
        // keep the former name until the loop is done.
        if (its == GetProperties().end() || its->second.GetText() != m_name) continue;
        if (key == kPropertyShortName || !HasLongName(library.root, name)) GetBag()->SetString(key, name, true);
    }
    if (kind == LibraryItemKind::kPropertyFolder) GetBag()->SetString(kPropertyNodeName, name, true);
    m_name = name;
}

const std::shared_ptr<LibraryItem*>& LibraryItem::GetLife() {
    if (!m_life) m_life = std::make_shared<LibraryItem*>(this);
    return m_life;
}

// The tree.

// Properties keep their place among the items, although they are folders.
static bool LeadsInFolder(const LibraryItem& item) {
    if (item.kind == LibraryItemKind::kFolder) return GetItemTypeName(item.type) != "Property Definition";
    return item.kind == LibraryItemKind::kVI && GetItemTypeName(item.type) == "Class Private Data";
}
LibraryItem& LibraryItem::Insert(std::unique_ptr<LibraryItem> child, Children::iterator place) {
    const bool leads = LeadsInFolder(*child);
    if (leads || place != m_children.end()) {
        // The first child that doesn't lead marks the border between the two groups, and the
        // wanted place is pushed to the right side of it. With [F1, F2, a, b] the border is 2: a
        // folder wanted at 4 goes to min(4, 2) = 2, and a file wanted at 0 goes to max(0, 2) = 2.
        const auto others =
            std::find_if_not(m_children.begin(), m_children.end(), [](const auto& one) { return LeadsInFolder(*one); });
        place = leads ? std::min(place, others) : std::max(place, others);
    }
    child->m_parent = this;
    return **m_children.insert(place, std::move(child));
}
LibraryItem& LibraryItem::Add(std::unique_ptr<LibraryItem> child) {
    return Insert(std::move(child), m_children.end());
}
std::unique_ptr<LibraryItem> LibraryItem::Remove(const LibraryItem& child) {
    const auto isIt = [&child](const std::unique_ptr<LibraryItem>& one) { return one.get() == &child; };
    const auto found = std::find_if(m_children.begin(), m_children.end(), isIt);
    if (found == m_children.end()) return nullptr;
    std::unique_ptr<LibraryItem> removed = std::move(*found);
    m_children.erase(found);
    // The caller now owns the item, which no longer inherits a scope from its former folders.
    removed->m_parent = nullptr;
    return removed;
}
bool LibraryItem::CanMoveTo(const QXLibrary* target, const LibraryItem* folder) const {
    const bool isIntoProperty = folder && folder->kind == LibraryItemKind::kPropertyFolder;
    if (kind == LibraryItemKind::kPropertyFolder) return target == &library && !isIntoProperty;
    return GetItemTypeName(type) != "Property VI" || (target == &library && isIntoProperty);
}
static void NotifyUsersOfScope(const LibraryItem& item) {
    item.library.ScopeChanged(item);
    for (const auto& child : item.GetChildren()) NotifyUsersOfScope(*child);
}
MgErr LibraryItem::MoveTo(LibraryItem& folder, const LibraryItem* after) {
    // Meeting this item on the way up means that the folder is the item or lies inside it; the
    // move would cut that branch off from the tree.
    for (const LibraryItem* above = &folder; above; above = above->m_parent)
        if (above == this) return kErrBadArg;
    if (!m_parent || &folder.library != &library || !CanMoveTo(&library, &folder)) return kErrBadArg;
    if (after == this) return kErrNone;
    // Reserved first, so that nothing is lost when memory runs out.
    folder.m_children.reserve(folder.m_children.size() + 1);
    // The pinned scope counts only if no folder above the new place has one, since ScopeOfFolders
    // prefers the outer scope.
    if (HasInheritedScope()) m_scope = GetScope();  // private items stay private in the new place
    const ItemScope former = ScopeOfFolders();
    std::unique_ptr<LibraryItem> moved = m_parent->Remove(*this);
    const auto isIt = [after](const std::unique_ptr<LibraryItem>& one) { return one.get() == after; };
    // Looked up only after the removal, which shifts the children when the item stays in the same
    // folder. Null gives the top; an item that isn't in the folder gives the end. Insert may still
    // shift the place to keep folders in front.
    auto place = folder.m_children.begin();
    if (after) place = std::find_if(folder.m_children.begin(), folder.m_children.end(), isIt);
    if (after && place != folder.m_children.end()) ++place;
    folder.Insert(std::move(moved), place);
    if (ScopeOfFolders() != former) NotifyUsersOfScope(*this);
    return kErrNone;
}
LibraryItem* LibraryItem::FindChild(LibraryItemKind ofKind, std::string_view name) const {
    for (const auto& child : m_children)
        if (child->kind == ofKind && child->GetName() == name) return child.get();
    return nullptr;
}

// The outermost scope wins: a protected item in a public folder within a private folder is
// private. Only if nothing above has a scope does the item's own one count.
ItemScope LibraryItem::ScopeOfFolders() const {
    const ItemScope outer = m_parent ? m_parent->ScopeOfFolders() : ItemScope::kNone;
    return outer == ItemScope::kNone ? m_scope : outer;
}
ItemScope LibraryItem::GetScope() const {
    const ItemScope scope = ScopeOfFolders();
    return scope == ItemScope::kNone ? ItemScope::kPublic : scope;
}
MgErr LibraryItem::SetScope(ItemScope scope) {
    if (HasInheritedScope()) return kErrNotInThisState;
    if (scope > ItemScope::kCommunity || (scope == ItemScope::kNone && !IsFolder())) return kErrBadMethodArg;
    // Has to happen before m_scope is overwritten. If a private folder gives up its scope, each
    // direct child becomes private, and deeper items inherit that from the child.
    if (scope == ItemScope::kNone && m_scope != scope)  // the items in it keep the scope that it gave them
        for (const auto& child : m_children) child->m_scope = m_scope;
    const bool isNew = std::exchange(m_scope, scope) != scope;
    // A library that is still incomplete isn't told about scopes.
    if (isNew && !(library.GetFlags() & kLinkObjIncomplete)) NotifyUsersOfScope(*this);
    return kErrNone;
}

const CProjectDataItem::PropertyMap& LibraryItem::GetProperties() const {
    // Shared by items without a bag, so that merely reading properties doesn't create one.
    static const CProjectDataItem::PropertyMap none;
    return m_bag ? m_bag->GetProperties() : none;
}
const CProjectDataItem::Ref& LibraryItem::GetBag() {
    if (!m_bag) m_bag = CProjectDataItem::Make(library.GetSettings().get(), kLibraryItem);
    return m_bag;
}

static constexpr const char* kIdentifier = "ZD.LibItem.Prop.Identifier";

std::string LibraryItem::GetIdentifier() const {
    const std::string text = GetText(kIdentifier);
    return text.empty() ? GetName() : text;
}
// Searches depth first, also within property folders whose identifier differs, and returns the
// first match.
static const LibraryItem* FindPropertyFolder(const LibraryItem& folder, const std::string& identifier) {
    for (const auto& child : folder.GetChildren()) {
        if (child->kind == LibraryItemKind::kPropertyFolder && child->GetIdentifier() == identifier) return child.get();
        if (!child->IsFolder()) continue;
        if (const LibraryItem* const found = FindPropertyFolder(*child, identifier)) return found;
    }
    return nullptr;
}
void LibraryItem::MakeIdentifierUnique() {
    constexpr size_t kLongest = 255;
    const std::string wanted = GetIdentifier();
    std::string identifier = wanted;
    const auto isTaken = [&] {
        const LibraryItem* const found = FindPropertyFolder(library.root, identifier);
        return found && found != this;
    };
    for (int n = 1; isTaken(); n++) {
        const std::string number = " " + std::to_string(n);
        // The wanted text is shortened to make room for the number, so the result has at most 255
        // bytes. "Gain" becomes "Gain 1", then "Gain 2"; a text of 255 bytes keeps 253 of them
        // before " 1".
        identifier = wanted.substr(0, kLongest - number.size()) + number;
    }
    // Written even when nothing had to change: an identifier that had only been borrowed from the
    // name then stays the same when the item is renamed.
    GetBag()->SetString(kIdentifier, identifier, true);
}

MgErr LibraryItem::TakeProperty(const std::string& name, const CProjectDataProperty& value) {
    const bool isInteger = value.GetType() == kIntProp || value.GetType() == kUIntProp || value.GetType() == kBoolProp;
    if (name == "ZD.LibItem.Scope") {
        const int64_t scope = isInteger ? value.GetInteger() : 0;
        // Values that aren't integers count as 0 and fail here as well. Only 1 to 4 pass, so a
        // file can't state kNone explicitly.
        if (scope < 1 || scope > int64_t(ItemScope::kCommunity)) return kErrPastEnd;
        SetScope(ItemScope(scope));  // has no effect where the folder determines the scope
        return kErrNone;
    }
    if (name == "ZD.Lib.Hidden") {
        if (!isInteger) return kErrPastEnd;
        isHidden = value.GetInteger();
        return kErrNone;
    }
    GetBag()->FindOrAddProperty(name, true).CopyValue(value);
    return kErrNone;
}
