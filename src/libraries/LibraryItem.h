// What a project library lists: a tree of folders with its members, which are files, and other things that only have a
// name. Every item says who may use it; what a folder says holds for all in it.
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
    ~LibraryItem();  // with its reference
    LibraryItem(const LibraryItem&) = delete;
    LibraryItem& operator=(const LibraryItem&) = delete;

    QXLibrary& library;
    const LibraryItemKind kind;
    const QXGuidType type;               // of the project item that shows it
    LinkRef* member = nullptr;           // to the file that it stands for; null for others
    LibraryDataLinkObj* data = nullptr;  // by which programs find a value; null for others
    PathRef path;                        // of a folder that has one on disk; not-a-path for others
    bool isHidden = false;

    // All that its file says of it, and nobody here has a field for.
    const CProjectDataItem::PropertyMap& GetProperties() const;
    std::string GetText(std::string_view property) const;               // empty without it
    int64_t GetNumber(std::string_view property, int64_t usual) const;  // usual: without it
    const CProjectDataItem::Ref& GetBag();  // the element that has them, of its library's settings
    // Of a property that a control made of VIs has: by this, no two in a library are alike.
    std::string GetIdentifier() const;
    void MakeIdentifierUnique();

    const std::string& GetName() const;  // of files as they are called now
    void SetName(const std::string& name);
    LibraryItem* GetParent() const { return m_parent; }  // null for the library's root
    const std::vector<std::unique_ptr<LibraryItem>>& GetChildren() const { return m_children; }
    bool IsFolder() const {
        return kind == LibraryItemKind::kFolder || kind == LibraryItemKind::kFunctionBlock ||
               kind == LibraryItemKind::kPropertyFolder;
    }
    bool IsFile() const {  // it has a member reference
        return kind == LibraryItemKind::kFile || kind == LibraryItemKind::kVI || kind == LibraryItemKind::kLibrary ||
               kind == LibraryItemKind::kVariable;
    }
    // At the end. But folders come before the others, and so does the private data of a class.
    LibraryItem& Add(std::unique_ptr<LibraryItem> child);
    std::unique_ptr<LibraryItem> Remove(const LibraryItem& child);  // null when it is none
    // Properties stay in their library, side by side, and the VIs for them in one of them. target: null for no library;
    // folder: null for the top of that one.
    bool CanMoveTo(const QXLibrary* target, const LibraryItem* folder) const;
    // Behind another child of the folder, which is one of its library; null: to the top. 1: it may not stand there.
    MgErr MoveTo(LibraryItem& folder, const LibraryItem* after);
    LibraryItem* FindChild(LibraryItemKind ofKind, std::string_view name) const;

    ItemScope GetScope() const;  // public when nobody says anything else
    // 1000: its folder says it; 1088: there is no such scope.
    MgErr SetScope(ItemScope scope);
    bool HasInheritedScope() const { return m_parent && m_parent->ScopeOfFolders() != ItemScope::kNone; }
    MgErr TakeProperty(const std::string& name, const CProjectDataProperty& value);  // as the library's file has it

    // Who keeps this knows whether the item still lives: it holds null then.
    const std::shared_ptr<LibraryItem*>& GetLife();

private:
    using Children = std::vector<std::unique_ptr<LibraryItem>>;
    LibraryItem& Insert(std::unique_ptr<LibraryItem> child, Children::iterator place);
    ItemScope ScopeOfFolders() const;  // the outermost one that has any
    std::string m_name;
    LibraryItem* m_parent = nullptr;
    ItemScope m_scope = ItemScope::kNone;
    Children m_children;
    CProjectDataItem::Ref m_bag;           // null as long as it has no properties
    std::shared_ptr<LibraryItem*> m_life;  // made when somebody asks for it
};
