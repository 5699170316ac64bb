// An element of a project document: its attributes, its ordered children and the properties in which project items,
// libraries and classes keep their settings. Names are compared without regard to letter case, but for those of the
// attributes Name, Label, Type and ID. One thread at a time uses a document and its elements. Lack of memory throws
// std::bad_alloc.
#pragma once
#include <map>
#include <memory>
#include <vector>

#include "libraries/ProjectDataProperty.h"

class CProjectData;
class ProjectIDIndex;

class CProjectDataItem : public std::enable_shared_from_this<CProjectDataItem> {
public:
    using Ref = std::shared_ptr<CProjectDataItem>;
    using List = std::shared_ptr<const std::vector<Ref>>;

    static Ref Make(CProjectData* document, ItemKind kind);
    ~CProjectDataItem();
    CProjectDataItem(const CProjectDataItem&) = delete;
    CProjectDataItem& operator=(const CProjectDataItem&) = delete;

    ItemKind GetKind() const { return m_kind; }
    CProjectData* GetDocument() const { return m_document; }
    const QXGuidType& GetID() const { return m_id; }  // all zero for a root that came from a file
    void SetID(const QXGuidType& id);
    std::string GetName() const;  // the root has that of the document's file
    const std::string& GetLabel() const { return m_name; }
    const std::string& GetType() const { return m_type; }
    void SetLabel(const std::string& label);  // nothing for the root, as SetURL
    void SetType(const std::string& type) { m_type = type; }
    HResult GetURL(std::string* url) const;
    void SetURL(const std::string& url);
    HResult SetAttribute(std::string_view name, const std::string& value);
    HResult GetAttribute(std::string_view name, std::string* value) const;  // kHResultBadArg when it is absent
    const std::vector<std::pair<std::string, std::string>>& GetOtherAttributes() const { return m_attributes; }

    // The tree. An element of another document is copied first; out receives the one that stands in this document. An
    // element cannot go below itself.
    HResult AppendChild(Ref element, Ref* out = nullptr);
    HResult InsertBefore(Ref element, Ref* out = nullptr) { return InsertBeside(std::move(element), out, 0); }
    HResult InsertAfter(Ref element, Ref* out = nullptr) { return InsertBeside(std::move(element), out, 1); }
    HResult RemoveChild(Ref element);
    HResult RemoveFromParent();
    void RemoveAllChildren();
    CProjectDataItem* GetParent() const { return m_parent; }
    uint32_t GetIndex() const { return m_index; }
    bool HasChildren() const { return !m_children->empty(); }
    List GetChildren() const { return m_children; }  // as they are now, whatever changes later
    Ref GetFirstChild() const { return HasChildren() ? m_children->front() : nullptr; }
    Ref GetLastChild() const { return HasChildren() ? m_children->back() : nullptr; }
    Ref GetNextSibling() const;
    Ref GetPreviousSibling() const;
    std::vector<Ref> FindChildrenByName(std::string_view name) const;
    CProjectDataItem* FindChildByStep(std::string_view step) const;
    bool IsNameUnique(const CProjectDataItem& child) const;
    std::string GetItemPath() const;  // "/Folder/Main.vi"; "/" for the root
    Ref Clone(bool deep) const;       // in the same document, without a parent

    bool IsSaved() const { return m_saved; }  // with everything below
    void SetSaved(bool saved) { m_saved = saved; }
    bool GetSavesChildItems() const { return m_savesChildItems; }
    void SetSavesChildItems(bool saves) { m_savesChildItems = saves; }
    uint64_t GetUserData() const { return m_userData; }
    void SetUserData(uint64_t data) { m_userData = data; }
    void TrackChange();  // the document counts as modified, when the change would reach its file

    // Properties. A saved one goes into the file. Getters answer kHResultBadArg when there is none of their type.
    bool HasProperty(std::string_view name) const { return m_properties.contains(name); }
    std::vector<std::string> EnumPropertyNames() const;
    qxProjectPropType GetPropertyType(std::string_view name) const;
    bool IsPropertySaved(std::string_view name) const;
    HResult RemoveProperty(std::string_view name);
    void RemoveAllProperties();
    void CopyPropertiesFrom(const CProjectDataItem& source, bool clear);  // clear: the present ones go first
    void SetBool(std::string_view name, bool value, bool saved);
    void SetInt(std::string_view name, int32_t value, bool saved);
    void SetUInt(std::string_view name, uint32_t value, bool saved);
    void SetDouble(std::string_view name, bool saved, double value);
    void SetString(std::string_view name, std::string text, bool saved);
    void SetBin(std::string_view name, std::string bytes, bool saved);
    void SetRef(std::string_view name, std::string text, bool saved);  // an element's ID in braces, or its path
    void SetXml(std::string_view name, std::string text, bool saved);
    void SetPath(std::string_view name, const PathRef& path, bool saved);
    void SetPathRel(std::string_view name, const PathRef& path, bool saved);
    HResult GetBool(std::string_view name, bool* value) const;
    HResult GetInt(std::string_view name, int32_t* value) const;    // both read either integer type, by its
    HResult GetUInt(std::string_view name, uint32_t* value) const;  // low 32 bits
    HResult GetDouble(std::string_view name, double* value) const;
    HResult GetString(std::string_view name, std::string* text) const;
    HResult GetBin(std::string_view name, std::string* bytes) const;
    HResult GetXml(std::string_view name, std::string* text) const;
    HResult GetPath(std::string_view name, PathRef* path) const;
    HResult GetPathRel(std::string_view name, PathRef* path) const;
    HResult GetRef(std::string_view name, std::string* id);          // the ID in braces; empty for none
    HResult GetRefVerified(std::string_view name, std::string* id);  // fails unless the document has the element

    using PropertyMap = std::map<std::string, CProjectDataProperty, NameLess>;
    const PropertyMap& GetProperties() const { return m_properties; }
    CProjectDataProperty& FindOrAddProperty(std::string_view name, bool saved);

private:
    CProjectDataItem(CProjectData* document, ItemKind kind);
    std::vector<Ref>& ChangeChildren();
    HResult Resolve(Ref* element) const;
    HResult InsertBeside(Ref element, Ref* out, uint32_t offset);
    void Place(const Ref& element, uint32_t index);
    void CopyFrom(const CProjectDataItem& source, bool deep);
    void Rename(const std::string& name);
    void IndexName(CProjectDataItem* child) { m_names.emplace(child->m_name, child); }
    void ForgetName(const CProjectDataItem* child);
    const CProjectDataProperty* FindProperty(std::string_view name, qxProjectPropType type) const;
    HResult GetTextOf(std::string_view name, qxProjectPropType type, std::string* text) const;
    HResult GetPathOf(std::string_view name, qxProjectPropType type, PathRef* path) const;

    CProjectData* m_document;
    std::shared_ptr<ProjectIDIndex> m_ids;  // the document's
    ItemKind m_kind;
    QXGuidType m_id{};
    std::string m_name, m_type;
    std::vector<std::pair<std::string, std::string>> m_attributes;  // all others, in the order in which they came
    CProjectDataItem* m_parent = nullptr;
    uint32_t m_index = 0;  // in the parent's children
    std::shared_ptr<std::vector<Ref>> m_children =
        std::make_shared<std::vector<Ref>>();                         // a held list is never changed
    std::multimap<std::string, CProjectDataItem*, NameLess> m_names;  // of the children
    PropertyMap m_properties;
    uint64_t m_userData = 0;
    bool m_saved = true;
    bool m_savesChildItems = true;  // written are children of kind kEntryItem, too
};

// Copies have IDs of their own. References among what was copied lead to the copies then; those below are copies of
// the source's children, one by one. An element that is copied with all below it has this done already.
void LeadReferencesToCopies(const CProjectDataItem& source, CProjectDataItem& copy);
