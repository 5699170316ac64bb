// A library in a project: below it stand the members that the library lists, in its order. It is loaded when the
// project opens, and stays in memory as long as the project shows it.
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

    QXLibrary* GetConnectedLibrary() const;  // null while it isn't in memory, or not to be shown
    // The error of its file; the item then stays as it is.
    virtual MgErr LoadAndConnectLibrary();
    virtual void ConnectAgain();  // it was in memory before, or wasn't
    bool PopulateFromLibrary();   // its items become those of the library; false when they are just doing so
    bool IsNotSuspended() const { return !m_isPopulating; }

    // For a new property of a control that is made of VIs: the user names it, and says whether programs read it, write
    // it, or both. 43: he doesn't want it any more, and nothing changes.
    enum PropertyDirection : uint32_t { kWritten = 4, kRead = 16, kReadAndWritten = 20 };
    MgErr NewProperty(std::string* name, PropertyDirection* direction, size_t longestName);
    // Of classes: the VI by which users make new ones to read and write their data; not-a-path when it isn't installed.
    static PathRef GetNewAccessorDialogPath();

protected:
    void ConnectToLibrary(QXLibrary* library);
    void ConnectLater() const;
    bool m_isLoading = false;

private:
    std::shared_ptr<LibraryItem*> m_library;  // its top, held in memory
    bool m_isPopulating = false;
};

// A VI may have a library of its own, for its function blocks and their variables. It lies in the VI's file, and is
// shown below the VI's item once the VI is in memory, or when the project was saved with something there: the files of
// other VIs are left alone while a project opens.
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
    bool m_hasLibrary = false;  // in its file, whether it can be read or not
};

// Null for anything that shows no library.
CProjItemLibrary* AsLibraryItem(CProjectItem* item);
// By the library around it, and by no other one; by none when there is none. One that is just being shown makes its
// items itself.
bool IsListedWhereItStands(const CProjectItem& item);

// Brings what is below a library's item in line with what the library lists: items that stand elsewhere come, what it
// doesn't list goes.
void SynchronizeWithLibrary(CProjItemLibrary& item, const QXLibrary& library);

// The library lists what the item stands for, with all that is below it, behind another of the folder's items; null: to
// the top. 42: a class gets no members like that; 74: libraries list no such things; else the error of its file.
MgErr CreateItemsFromProjectItem(LibraryItem& folder, CProjectItem& item, const LibraryItem* after);

// Somebody takes an item out of the project for good: its library lists it no longer, once it has gone.
class MemberRemoval {
public:
    explicit MemberRemoval(CProjectItem& item);
    ~MemberRemoval();
    MemberRemoval(const MemberRemoval&) = delete;
    MemberRemoval& operator=(const MemberRemoval&) = delete;

private:
    std::shared_ptr<LibraryItem*> m_member;  // null when the library stays as it is
};
// Items go that the engine itself removes: with what they stand in, or since their library or the disk say so.
class LibrariesStay {
public:
    LibrariesStay() { s_count++; }
    ~LibrariesStay() { s_count--; }
    LibrariesStay(const LibrariesStay&) = delete;
    LibrariesStay& operator=(const LibrariesStay&) = delete;
    static bool IsSo() { return s_count; }

private:
    static int s_count;  // the UI thread's
};

// All that are below an item, but for those that stand for a file twice.
void LoadAllNonConflictingLibs(CProjectItem& item);
