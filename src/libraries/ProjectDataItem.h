// An element of a project document: its attributes, its ordered children, and the properties in which project items,
// libraries and classes keep their settings. Letter case doesn't count in names, except for those of the attributes
// Name, Label, Type and ID. One thread at a time uses a document and its elements. Lack of memory throws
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
    const QXGuidType& GetID() const { return m_id; }  // all zero for the root of a document that came from a file
    void SetID(const QXGuidType& id);
    std::string GetName() const;  // for the root, the name of the document's file
    const std::string& GetLabel() const { return m_name; }
    const std::string& GetType() const { return m_type; }
    void SetLabel(const std::string& label);  // has no effect on the root, like SetURL
    void SetType(const std::string& type) { m_type = type; }
    HResult GetURL(std::string* url) const;
    void SetURL(const std::string& url);
    HResult SetAttribute(std::string_view name, const std::string& value);
    HResult GetAttribute(std::string_view name, std::string* value) const;  // kHResultBadArg when it is missing
    const std::vector<std::pair<std::string, std::string>>& GetOtherAttributes() const { return m_attributes; }

    // The tree. An element of another document is copied first; *out gets the element that stands in this document. An
    // element can't be put below itself.
    HResult AppendChild(Ref element, Ref* out = nullptr);
    HResult InsertBefore(Ref element, Ref* out = nullptr) { return InsertBeside(std::move(element), out, 0); }
    HResult InsertAfter(Ref element, Ref* out = nullptr) { return InsertBeside(std::move(element), out, 1); }
    HResult RemoveChild(Ref element);
    HResult RemoveFromParent();
    void RemoveAllChildren();
    CProjectDataItem* GetParent() const { return m_parent; }
    uint32_t GetIndex() const { return m_index; }
    bool HasChildren() const { return !m_children->empty(); }
    List GetChildren() const { return m_children; }  // the present children; later changes don't affect the list
    Ref GetFirstChild() const { return HasChildren() ? m_children->front() : nullptr; }
    Ref GetLastChild() const { return HasChildren() ? m_children->back() : nullptr; }
    Ref GetNextSibling() const;
    Ref GetPreviousSibling() const;
    std::vector<Ref> FindChildrenByName(std::string_view name) const;
    CProjectDataItem* FindChildByStep(std::string_view step) const;
    bool IsNameUnique(const CProjectDataItem& child) const;
    std::string GetItemPath() const;  // "/Folder/Main.vi"; "/" for the root
    Ref Clone(bool deep) const;       // a copy in the same document, without a parent

    bool IsSaved() const { return m_saved; }  // whether the file will contain the element, with everything below it
    void SetSaved(bool saved) { m_saved = saved; }
    bool GetSavesChildItems() const { return m_savesChildItems; }
    void SetSavesChildItems(bool saves) { m_savesChildItems = saves; }
    uint64_t GetUserData() const { return m_userData; }
    void SetUserData(uint64_t data) { m_userData = data; }
    void TrackChange();  // marks the document as modified, if the change would reach its file

    // Properties. Those with "saved" are written to the file. Getters answer kHResultBadArg for a missing property or
    // another type.
    bool HasProperty(std::string_view name) const { return m_properties.contains(name); }
    std::vector<std::string> EnumPropertyNames() const;
    qxProjectPropType GetPropertyType(std::string_view name) const;
    bool IsPropertySaved(std::string_view name) const;
    HResult RemoveProperty(std::string_view name);
    void RemoveAllProperties();
    void CopyPropertiesFrom(const CProjectDataItem& source, bool clear);  // clear: removes the present properties first
    void SetBool(std::string_view name, bool value, bool saved);
    void SetInt(std::string_view name, int32_t value, bool saved);
    void SetUInt(std::string_view name, uint32_t value, bool saved);
    void SetDouble(std::string_view name, bool saved, double value);
    void SetString(std::string_view name, std::string text, bool saved);
    void SetBin(std::string_view name, std::string bytes, bool saved);
    void SetRef(std::string_view name, std::string text, bool saved);  // text: an element's ID in braces, or its path
    void SetXml(std::string_view name, std::string text, bool saved);
    void SetPath(std::string_view name, const PathRef& path, bool saved);
    void SetPathRel(std::string_view name, const PathRef& path, bool saved);
    HResult GetBool(std::string_view name, bool* value) const;
    HResult GetInt(std::string_view name, int32_t* value) const;    // these two read either integer type, and
    HResult GetUInt(std::string_view name, uint32_t* value) const;  // answer its low 32 bits
    HResult GetDouble(std::string_view name, double* value) const;
    HResult GetString(std::string_view name, std::string* text) const;
    HResult GetBin(std::string_view name, std::string* bytes) const;
    HResult GetXml(std::string_view name, std::string* text) const;
    HResult GetPath(std::string_view name, PathRef* path) const;
    HResult GetPathRel(std::string_view name, PathRef* path) const;
    HResult GetRef(std::string_view name, std::string* id);          // the ID in braces; empty for none
    HResult GetRefVerified(std::string_view name, std::string* id);  // fails when the document lacks the element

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
    std::shared_ptr<ProjectIDIndex> m_ids;  // shared with the document
    ItemKind m_kind;
    QXGuidType m_id{};
    std::string m_name, m_type;
    std::vector<std::pair<std::string, std::string>> m_attributes;  // all other attributes, in their order
    CProjectDataItem* m_parent = nullptr;
    uint32_t m_index = 0;  // the element's place among the parent's children
    std::shared_ptr<std::vector<Ref>> m_children =
        std::make_shared<std::vector<Ref>>();                         // never changed while somebody else holds it
    std::multimap<std::string, CProjectDataItem*, NameLess> m_names;  // the children by name
    PropertyMap m_properties;
    uint64_t m_userData = 0;
    bool m_saved = true;
    bool m_savesChildItems = true;  // whether children of kind kEntryItem are written, too
};

// Copies get IDs of their own. Afterwards references within the copied part lead to the copies. The children of copy
// must be copies of the source's children, in the same order. Clone(true) does this itself.
void LeadReferencesToCopies(const CProjectDataItem& source, CProjectDataItem& copy);
