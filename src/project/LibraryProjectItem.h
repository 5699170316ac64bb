// The item for a library in a project. Below it are items for the members that the library lists, in the same order.
// The library is loaded when the project opens, and stays in memory as long as the project shows it.
#pragma once
#include "project/ProjectItem.h"

class CProjItemLibrary : public CProjectItem {
public:
    CProjItemLibrary() = default;
    ~CProjItemLibrary() override;

    CProjectItem* GetLibraryItem(LibraryOf kind) override;
    bool IsLibraryRoot(LibraryOf kind) const override { return kind != LibraryOf::kHiddenOfVI; }
    bool IsPackedLibraryRoot() const override { return IsOfType(kItemTypePackedLibrary); }
    LinkObj* GetLibraryLinkObj(LibraryOf kind) override;
    void CreationComplete() override;
    void LinkTargetChanged() override;

    QXLibrary* GetConnectedLibrary() const;  // null while the library isn't in memory or isn't to be shown
    // After an error with the library's file the item stays as it is.
    virtual MgErr LoadAndConnectLibrary();
    virtual void ConnectAgain();  // connects a library that has come into memory
    bool PopulateFromLibrary();   // makes items for the members; false while it is doing so already
    bool IsNotSuspended() const { return !m_isPopulating; }

    // Asks the user for the name of a new property for a control that is made of VIs, and whether programs read it,
    // write it, or both. 43: cancelled, and nothing changes.
    enum PropertyDirection : uint32_t { kWritten = 4, kRead = 16, kReadAndWritten = 20 };
    MgErr NewProperty(std::string* name, PropertyDirection* direction, size_t longestName);
    // The VI by which users make new VIs that read and write the data of a class; not-a-path when it isn't installed.
    static PathRef GetNewAccessorDialogPath();

protected:
    void ConnectToLibrary(QXLibrary* library);
    void ConnectLater() const;
    bool m_isLoading = false;

private:
    std::shared_ptr<LibraryItem*> m_library;  // the top of the connected library, which is kept in memory
    bool m_isPopulating = false;
};

// The item for a VI. A VI may have a hidden library for its function blocks and their variables, which is stored in the
// VI's file. It is shown below the item once the VI is in memory, or if the project was saved with items there: other
// VI files aren't read while a project opens.
class CProjItemVI final : public CProjItemLibrary {
public:
    CProjectItem* GetLibraryItem(LibraryOf kind) override;
    bool IsLibraryRoot(LibraryOf kind) const override {
        return kind == LibraryOf::kHiddenOfVI || (kind == LibraryOf::kAny && m_hasLibrary);
    }
    LinkObj* GetLibraryLinkObj(LibraryOf kind) override;
    void CreationComplete() override;
    void LinkTargetChanged() override;
    MgErr LoadAndConnectLibrary() override;
    void ConnectAgain() override;

private:
    bool m_hasLibrary = false;  // the VI's file contains a library, readable or not
};

// Null for an item without a library.
CProjItemLibrary* AsLibraryItem(CProjectItem* item);
// Whether the item is a member of the library around it, if there is one, and of no other. Also true while the library
// itself is making its items.
bool IsListedWhereItStands(const CProjectItem& item);

// Makes the items below a library's item match its list: items for members are moved there or made, and all others are
// removed.
void SynchronizeWithLibrary(CProjItemLibrary& item, const QXLibrary& library);

// Makes the item, and all items below it, members of the library, behind another item of the folder; after null: at the
// top. kErrGeneric: classes can't have such members; kErrPastEnd: libraries can't; otherwise an error of the item's
// file.
MgErr CreateItemsFromProjectItem(LibraryItem& folder, CProjectItem& item, const LibraryItem* after);

// Open one around the removal of an item by a user: at the end the library no longer lists the item.
class MemberRemoval {
public:
    explicit MemberRemoval(CProjectItem& item);
    ~MemberRemoval();
    MemberRemoval(const MemberRemoval&) = delete;
    MemberRemoval& operator=(const MemberRemoval&) = delete;

private:
    std::shared_ptr<LibraryItem*> m_member;  // null when the library keeps its list
};
// Open one around removals that the engine makes itself: the libraries keep listing the removed items.
class LibrariesStay {
public:
    LibrariesStay() { s_count++; }
    ~LibrariesStay() { s_count--; }
    LibrariesStay(const LibrariesStay&) = delete;
    LibrariesStay& operator=(const LibrariesStay&) = delete;
    static bool IsSo() { return s_count; }

private:
    static int s_count;  // open scopes; only for the UI thread
};

// Loads the libraries of all items from this one down, except duplicates for the same file.
void LoadAllNonConflictingLibs(CProjectItem& item);
