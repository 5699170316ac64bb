// A library in a project: below it stand the members that the library lists, in its order. It is loaded when the
// project opens, and stays in memory as long as the project shows it.
#pragma once
#include "project/ProjectItem.h"

class LibraryItem;

class CProjItemLibrary final : public CProjectItem {
public:
    CProjItemLibrary() = default;
    ~CProjItemLibrary() override;

    CProjectItem* GetLibraryItem(LibraryOf kind) override;
    bool IsLibraryRoot(LibraryOf kind) const override { return kind != LibraryOf::kHiddenOfVI; }
    bool IsPackedLibraryRoot() const override { return IsOfType(kItemTypePackedLibrary); }
    LinkObj* GetLibraryLinkObj(LibraryOf kind) override;

    // The error of its file; the item then stays as it is.
    MgErr LoadAndConnectLibrary();
    void PopulateFromLibrary();  // its items become those of the library

private:
    void Populate(CProjectItem& parent, const LibraryItem& folder);
    void HoldLibrary(bool on);
    bool m_holdsLibrary = false;
};

// All that are below an item, but for those that stand for a file twice.
void LoadAllNonConflictingLibs(CProjectItem& item);
