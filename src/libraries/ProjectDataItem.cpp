/*
 * Implements the elements of the tree: their attributes, names, children and copies. An element
 * owns its children through a shared list, while a child knows its parent by a plain pointer and
 * its position by m_index. Place and RemoveChild keep the list, the positions, the parent's name
 * index m_names and the document's ID index in step, and AppendChild and InsertBeside go through
 * them. An element from another document is copied by Resolve, not moved. TrackChange decides
 * whether a change makes the document count as modified.
 */
#include "libraries/ProjectDataItem.h"

#include <algorithm>
#include <utility>

#include "libraries/ProjectData.h"

// Elements without children share one empty list. The first child replaces it.
static const std::shared_ptr<std::vector<CProjectDataItem::Ref>>& NoChildren() {
    // The list is never freed, so elements that end late during shutdown still find it. This
    // reference and that of an element make use_count at least 2, so ChangeChildren makes a new
    // list instead of filling this one.
    static const auto& none = *new auto(std::make_shared<std::vector<CProjectDataItem::Ref>>());
    return none;
}

// Shares ownership of the ID index, because the destructor needs it even when the document is
// already gone.
CProjectDataItem::CProjectDataItem(CProjectData* document, ItemKind kind)
    : m_document(document), m_ids(document->m_ids), m_kind(kind), m_children(NoChildren()) {}

CProjectDataItem::Ref CProjectDataItem::Make(CProjectData* document, ItemKind kind) {
    Ref item(new CProjectDataItem(document, kind));
    // Other kinds start without an ID and get one through SetID, as the root in NewProjectDocument
    // does.
    if (kind == kEntryItem || kind == kInvalidItem) {
        QXGuidType id;
        QXGuidGenerate(&id);
        item->SetID(id);
    }
    return item;
}

CProjectDataItem::~CProjectDataItem() {
    for (const Ref& child : *m_children) child->m_parent = nullptr;  // a child may still have other holders
    m_ids->Forget(this);
}

void CProjectDataItem::SetID(const QXGuidType& id) {
    // The index is searched by the current ID, so the entry must go before m_id changes. If
    // another element has the new ID already, this one carries it too, but the index still finds
    // the other.
    m_ids->Forget(this);
    m_id = id;
    m_ids->Register(this);
}

// ---- Attributes

std::string CProjectDataItem::GetName() const {
    // The root is called after its file: "Folder/A.xml" gives "A.xml". Without a slash, npos + 1
    // wraps to 0 and the whole text is the name.
    if (!m_document->IsRoot(this)) return m_name;
    const std::string& file = m_document->GetURL();
    return file.substr(file.rfind('/') + 1);
}

void CProjectDataItem::SetLabel(const std::string& label) {
    // Ignored for the root, whose name follows the document's location.
    if (!m_document->IsRoot(this)) SetAttribute("Label", label);
}

HResult CProjectDataItem::GetURL(std::string* url) const {
    if (!m_document->IsRoot(this)) return GetAttribute("URL", url);
    *url = m_document->GetURL();
    return kHResultOK;
}

void CProjectDataItem::SetURL(const std::string& url) {
    if (!m_document->IsRoot(this)) SetAttribute("URL", url);
}

void CProjectDataItem::Rename(const std::string& name) {
    // ForgetName searches by m_name, so it must run while the old name is still there.
    if (m_parent) m_parent->ForgetName(this);
    m_name = name;
    if (m_parent) m_parent->IndexName(this);
}

HResult CProjectDataItem::SetAttribute(std::string_view name, const std::string& value) {
    if (name == "Type") {
        m_type = value;
        return kHResultOK;
    }
    if (name == "ID") {
        QXGuidType id;
        if (!BracedTextToGuid(value, &id)) return kHResultBadArg;
        SetID(id);
    } else if (name == "Name" || name == "Label") {
        Rename(value);
    } else {
        const auto found = std::find_if(m_attributes.begin(), m_attributes.end(),
                                        [&](const auto& attribute) { return SameName(attribute.first, name); });
        if (found == m_attributes.end())
            m_attributes.emplace_back(name, value);
        else
            found->second = value;
    }
    TrackChange();
    return kHResultOK;
}

// A missing attribute is an error and leaves the value as it was; GetVersion relies on that to
// notice a document without a version.
HResult CProjectDataItem::GetAttribute(std::string_view name, std::string* value) const {
    const auto found = std::find_if(m_attributes.begin(), m_attributes.end(),
                                    [&](const auto& attribute) { return SameName(attribute.first, name); });
    if (found != m_attributes.end())
        *value = found->second;
    else if (name == "Name" || name == "Label")
        *value = m_name;
    else if (name == "Type")
        *value = m_type;
    else if (name == "ID")
        *value = GuidToBracedText(m_id);
    else
        return kHResultBadArg;
    return kHResultOK;
}

void CProjectDataItem::TrackChange() {
    if (!m_saved) return;
    // A change counts when it would reach the file: the element and all those above it must be
    // saved, and each one above must save its children. An element without a parent skips the loop
    // and counts.
    for (const CProjectDataItem* above = m_parent; above; above = above->m_parent)
        if (!above->m_saved || !above->m_savesChildItems) return;
    m_document->MarkModified();
}

// ---- The tree

std::vector<CProjectDataItem::Ref>& CProjectDataItem::ChangeChildren() {
    // Whoever still holds the old list keeps it unchanged; the change goes into a copy. Changes to
    // the list must therefore go through here.
    if (m_children.use_count() > 1) m_children = std::make_shared<std::vector<Ref>>(*m_children);
    return *m_children;
}

void CProjectDataItem::ForgetName(const CProjectDataItem* child) {
    const auto [first, last] = m_names.equal_range(child->m_name);
    // Siblings may share a name, so the pointer picks the right entry.
    const auto found = std::find_if(first, last, [&](const auto& entry) { return entry.second == child; });
    if (found != last) m_names.erase(found);
}

// Makes sure that the element belongs to this document and may stand below this one.
HResult CProjectDataItem::Resolve(Ref* element) const {
    if (!*element) return kHResultNullPointer;
    // The original stays in its own document, and the caller goes on with the copy, whose
    // references within the copied part are led to the new elements.
    if ((*element)->m_document != m_document) {
        const Ref copy = Make(m_document, (*element)->m_kind);
        copy->CopyFrom(**element, true);
        LeadReferencesToCopies(**element, *copy);
        *element = copy;
    }
    if (m_document->IsRoot(element->get())) return kHResultBadArg;
    // Starts with this element, so nothing can be put below itself or below its own descendants,
    // which would close a loop.
    for (const CProjectDataItem* above = this; above; above = above->m_parent)
        if (above == element->get()) return kHResultBadArg;
    return kHResultOK;
}

// Expects an element that Resolve has accepted and that has no parent, and an index no greater
// than the number of children. Later siblings are renumbered: an element put at 1 among three
// moves the old 1 and 2 to 2 and 3.
void CProjectDataItem::Place(const Ref& element, uint32_t index) {
    std::vector<Ref>& children = ChangeChildren();
    children.insert(children.begin() + index, element);
    for (uint32_t i = index; i < children.size(); i++) children[i]->m_index = i;
    element->m_parent = this;
    IndexName(element.get());
    // RemoveChild took the ID out of the index, so a moved element must be entered again.
    m_ids->Register(element.get());
}

HResult CProjectDataItem::AppendChild(Ref element, Ref* out) {
    if (out) out->reset();
    if (const HResult failed = Resolve(&element)) return failed;
    // Resolve comes first so that a refusal leaves the tree alone. The size is read after the
    // removal: appending A again to a parent with A, B, C finds two children left and puts A at 2.
    element->RemoveFromParent();
    Place(element, static_cast<uint32_t>(m_children->size()));
    if (out) *out = element;
    return kHResultOK;
}

HResult CProjectDataItem::InsertBeside(Ref element, Ref* out, uint32_t offset) {
    if (out) out->reset();
    if (!element) return kHResultNullPointer;
    if (!m_parent) return kHResultFail;
    // Beside itself an element is already in place, which counts as success.
    if (element.get() != this) {
        if (const HResult failed = m_parent->Resolve(&element)) return failed;
        // The removal may shift this element, so m_index is read afterwards: with A, B, C, putting
        // A before C first moves C to 1, and offset 0 then gives B, A, C.
        element->RemoveFromParent();
        m_parent->Place(element, m_index + offset);
        if (m_parent->m_savesChildItems) m_parent->TrackChange();
    }
    if (out) *out = element;
    return kHResultOK;
}

// The element is held by value, so erasing the list's reference can't end it while its old m_index
// is still needed for renumbering.
HResult CProjectDataItem::RemoveChild(Ref element) {
    if (!element) return kHResultNullPointer;
    if (element->m_parent != this) return kHResultBadArg;
    std::vector<Ref>& children = ChangeChildren();
    m_ids->Forget(element.get());
    ForgetName(element.get());
    element->m_parent = nullptr;
    children.erase(children.begin() + element->m_index);
    for (uint32_t i = element->m_index; i < children.size(); i++) children[i]->m_index = i;
    return kHResultOK;
}

HResult CProjectDataItem::RemoveFromParent() {
    if (!m_parent) return kHResultFail;
    // Must come before RemoveChild, which clears m_parent.
    if (m_parent->m_savesChildItems) m_parent->TrackChange();
    return m_parent->RemoveChild(shared_from_this());
}

void CProjectDataItem::RemoveAllChildren() {
    // The old list lives until the loop is over, so children without other holders don't end
    // before their links and index entries are cleared.
    const auto removed = std::exchange(m_children, NoChildren());
    m_names.clear();
    for (const Ref& child : *removed) {
        child->m_parent = nullptr;
        m_ids->Forget(child.get());
    }
}

CProjectDataItem::Ref CProjectDataItem::GetNextSibling() const {
    // No search is needed, because Place and RemoveChild keep m_index equal to the position in the
    // list.
    return m_parent && m_index + 1 < m_parent->m_children->size() ? (*m_parent->m_children)[m_index + 1] : nullptr;
}

CProjectDataItem::Ref CProjectDataItem::GetPreviousSibling() const {
    return m_parent && m_index ? (*m_parent->m_children)[m_index - 1] : nullptr;
}

std::vector<CProjectDataItem::Ref> CProjectDataItem::FindChildrenByName(std::string_view name) const {
    std::vector<Ref> found;
    const auto [first, last] = m_names.equal_range(name);
    for (auto entry = first; entry != last; ++entry) found.push_back(entry->second->shared_from_this());
    return found;
}

CProjectDataItem* CProjectDataItem::FindChildByStep(std::string_view text) const {
    // Without a type in the step, the first entry of that name is taken; GetItemPath adds the type
    // where this could be the wrong one.
    const PathStep step = ReadPathStep(text);
    const auto [first, last] = m_names.equal_range(step.name);
    const auto found = std::find_if(
        first, last, [&](const auto& entry) { return !step.hasType || SameName(entry.second->m_type, step.type); });
    return found == last ? nullptr : found->second;
}

bool CProjectDataItem::IsNameUnique(const CProjectDataItem& child) const {
    const auto [first, last] = m_names.equal_range(child.m_name);
    return first == last || std::next(first) == last;
}

std::string CProjectDataItem::GetItemPath() const {
    std::string path;
    // Built from the last step upwards; the root adds nothing. Main.vi in Folder gives
    // "/Folder/Main.vi", and the root itself gives "/".
    for (const CProjectDataItem* item = this; item && !m_document->IsRoot(item); item = item->m_parent) {
        const std::string& name = item->m_name;
        // A name that siblings share needs its type to be found again. So does one ending in a
        // backslash: "A\" followed by "/B" would be read as the single step "A/B".
        const bool unique = !item->m_parent || item->m_parent->IsNameUnique(*item);
        const bool readsAsOther =
            // The short form can't express it.
            name.empty() || name.ends_with('\\') || name.find("@Label") != name.npos;
        path.insert(0, "/" + MakePathStep(name, unique && !readsAsOther ? nullptr : &item->m_type));
    }
    return path.empty() ? "/" : path;
}

// Expects an element without a parent: m_name is set directly and not through Rename, so a
// parent's name index would keep the old name. The copy gets an ID of its own, since the index
// leads from an ID to one element.
void CProjectDataItem::CopyFrom(const CProjectDataItem& source, bool deep) {
    m_kind = source.m_kind;
    m_saved = source.m_saved;
    m_savesChildItems = source.m_savesChildItems;
    m_name = source.m_name;
    m_type = source.m_type;
    m_attributes = source.m_attributes;
    QXGuidType id;
    QXGuidGenerate(&id);
    SetID(id);
    if (!deep) return;
    CopyPropertiesFrom(source, false);
    for (const Ref& child : *source.GetChildren()) {
        const Ref copy = Make(m_document, child->m_kind);
        copy->CopyFrom(*child, true);
        AppendChild(copy);
    }
}

// The copy has no parent. Unlike Resolve, this doesn't call LeadReferencesToCopies; that is left
// to the caller.
CProjectDataItem::Ref CProjectDataItem::Clone(bool deep) const {
    const Ref copy = Make(m_document, m_kind);
    copy->CopyFrom(*this, deep);
    return copy;
}

// Notes the element and the property's name; the property that may be changed is fetched later
// with FindOrAddProperty.
static void ListReferences(CProjectDataItem& item, std::vector<std::pair<CProjectDataItem*, std::string>>* found) {
    for (const auto& [name, property] : item.GetProperties())
        if (property.GetType() == kRefProp) found->emplace_back(&item, name);
    for (const CProjectDataItem::Ref& child : *item.GetChildren()) ListReferences(*child, found);
}
static void PairIDs(const CProjectDataItem& source, const CProjectDataItem& copy,
                    std::map<std::string, std::string, NameLess>* ids) {
    if (!QXGuidEqual(source.GetID(), *QXGuidNull()))
        ids->emplace(GuidToBracedText(source.GetID()), GuidToBracedText(copy.GetID()));
    // Relies on both trees having their children in the same order, as CopyFrom leaves them; the
    // walk stops at the end of the shorter list.
    const CProjectDataItem::List from = source.GetChildren(), to = copy.GetChildren();
    for (size_t i = 0; i < std::min(from->size(), to->size()); i++) PairIDs(*(*from)[i], *(*to)[i], ids);
}
void LeadReferencesToCopies(const CProjectDataItem& source, CProjectDataItem& copy) {
    std::vector<std::pair<CProjectDataItem*, std::string>> references;
    ListReferences(copy, &references);
    if (references.empty()) return;
    std::map<std::string, std::string, NameLess> ids;
    PairIDs(source, copy, &ids);
    for (const auto& [item, name] : references) {
        CProjectDataProperty& property = item->FindOrAddProperty(name, item->IsPropertySaved(name));
        // If an element with ID X was copied as Y, a reference to X in the copy now says Y.
        // References that lead out of the copied part aren't in the map and keep their text.
        const auto its = ids.find(property.GetText());
        if (its != ids.end()) property.Set(kRefProp, its->second);
    }
}
