// The items of a project library: a tree of folders with its members, which are files, and with other things that have
// only a name. Every item says who may use it; the scope of a folder holds for everything in it.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "libraries/ProjectDataItem.h"
#include "mgcore/PathRef.h"

class LibraryDataLinkObj;
class LinkRef;
class QXLibrary;

enum class LibraryItemKind : uint32_t {
    kFolder = FourCC("LBFL"),
    kFunctionBlock = FourCC("LBFB"),
    kPropertyFolder = FourCC("XIPF"),
    kFile = FourCC("LBFI"),
    kVariable = FourCC("LBVR"),
    kLibrary = FourCC("LBLB"),
    kVI = FourCC("LBVI"),
    kOther = FourCC("LBNF"),
    kHelp = FourCC("LBHE"),
    kHyperlink = FourCC("LBHL"),
    kData = FourCC("LBDI"),
};
LibraryItemKind LibraryItemKindOfType(const QXGuidType& type);

enum class ItemScope : uint32_t { kNone = 0, kPublic = 1, kPrivate = 2, kProtected = 3, kCommunity = 4 };

class LibraryItem {
public:
    LibraryItem(QXLibrary& library, LibraryItemKind kind, const QXGuidType& type, std::string name)
        : library(library), kind(kind), type(type), m_name(std::move(name)) {}
    ~LibraryItem();  // also releases the item's reference
    LibraryItem(const LibraryItem&) = delete;
    LibraryItem& operator=(const LibraryItem&) = delete;

    QXLibrary& library;
    const LibraryItemKind kind;
    const QXGuidType type;               // the type of the project item that shows it
    LinkRef* member = nullptr;           // the reference to the item's file; null for items without a file
    LibraryDataLinkObj* data = nullptr;  // lets programs find the item's value; null for items without one
    PathRef path;                        // the folder on disk; not-a-path for items without one
    bool isHidden = false;

    // All properties in the library's file for which there is no field here.
    const CProjectDataItem::PropertyMap& GetProperties() const;
    std::string GetText(std::string_view property) const;               // empty for none
    int64_t GetNumber(std::string_view property, int64_t usual) const;  // usual: the answer without the property
    const CProjectDataItem::Ref& GetBag();  // the element in the library's settings that holds the properties
    // The text by which a property of a control made of VIs is unique in its library.
    std::string GetIdentifier() const;
    void MakeIdentifierUnique();

    const std::string& GetName() const;  // for files, the name that they have now
    void SetName(const std::string& name);
    LibraryItem* GetParent() const { return m_parent; }  // null for the library's root
    const std::vector<std::unique_ptr<LibraryItem>>& GetChildren() const { return m_children; }
    bool IsFolder() const {
        return kind == LibraryItemKind::kFolder || kind == LibraryItemKind::kFunctionBlock ||
               kind == LibraryItemKind::kPropertyFolder;
    }
    bool IsFile() const {  // the item has a member reference
        return kind == LibraryItemKind::kFile || kind == LibraryItemKind::kVI || kind == LibraryItemKind::kLibrary ||
               kind == LibraryItemKind::kVariable;
    }
    // Adds it at the end of its kind: folders stand before other items, and the private data of a class before
    // everything.
    LibraryItem& Add(std::unique_ptr<LibraryItem> child);
    std::unique_ptr<LibraryItem> Remove(const LibraryItem& child);  // null when it isn't a child
    // Properties stay in their library, side by side, and their VIs stay in one of them. target: null for no library;
    // folder: null for the top of the library.
    bool CanMoveTo(const QXLibrary* target, const LibraryItem* folder) const;
    // Moves the item behind another child of a folder in the same library; null: to the top. kErrBadArg: it may not
    // stand there.
    MgErr MoveTo(LibraryItem& folder, const LibraryItem* after);
    LibraryItem* FindChild(LibraryItemKind ofKind, std::string_view name) const;

    ItemScope GetScope() const;  // public when neither the item nor a folder says anything else
    ItemScope GetOwnScope() const { return m_scope; }  // has no effect where the folder determines the scope
    // kErrNotInThisState: the folder determines the scope; kErrBadMethodArg: there is no such scope.
    MgErr SetScope(ItemScope scope);
    bool HasInheritedScope() const { return m_parent && m_parent->ScopeOfFolders() != ItemScope::kNone; }
    // Value: in the form of the library's file.
    MgErr TakeProperty(const std::string& name, const CProjectDataProperty& value);

    // Keep the result to know whether the item still exists: it then holds null if the item has gone.
    const std::shared_ptr<LibraryItem*>& GetLife();

private:
    using Children = std::vector<std::unique_ptr<LibraryItem>>;
    LibraryItem& Insert(std::unique_ptr<LibraryItem> child, Children::iterator place);
    ItemScope ScopeOfFolders() const;  // the scope of the outermost folder that has one
    std::string m_name;
    LibraryItem* m_parent = nullptr;
    ItemScope m_scope = ItemScope::kNone;
    Children m_children;
    CProjectDataItem::Ref m_bag;           // null while the item has no properties
    std::shared_ptr<LibraryItem*> m_life;  // made at the first call of GetLife
};
