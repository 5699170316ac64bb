// Finds the file of an item: where its identity says, else in the folders that programs are searched in.
#pragma once
#include "linker/LoadState.h"
#include "mgcore/PathRef.h"

PathRef RealPath(const PathRef& path);  // of one that begins with a symbolic folder; others stay

class FileLocator {
public:
    FileLocator(const LinkIdentity& wanted, LoadState& load) : m_found(wanted), m_load(load), m_wanted(wanted) {}
    virtual ~FileLocator() = default;
    FileLocator(const FileLocator&) = delete;
    FileLocator& operator=(const FileLocator&) = delete;

    // The load learns from it: what was found elsewhere, and what is nowhere. 7: nowhere.
    MgErr Locate();
    MgErr LookForFile();                                      // only where the identity says
    const LinkIdentity& GetFound() const { return m_found; }  // as wanted, but for what differs in the file
    LocatedHow GetHow() const { return m_how; }

protected:
    // Whether the file at the path of m_found is the item: 0 or 7. A search takes only what has the very name.
    virtual MgErr CheckFile(bool isSearching);
    LinkIdentity m_found;
    LoadState& m_load;

private:
    MgErr Try(const PathRef& path, bool isSearching);
    MgErr Search();
    MgErr SearchFolder(const PathRef& folder);

    const LinkIdentity m_wanted;
    LocatedHow m_how = kNotLocated;
};
