// Finds the file of an item: where its identity says, else in the folders that are searched for programs, else where
// the user says.
#pragma once
#include "linker/LoadState.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"

// Resolves a path that begins with a symbolic folder, for programs in the context. Other paths stay as they are.
PathRef RealPath(const PathRef& path, uint64_t context = 0);
inline PathRef RealPath(const LinkIdentity& item) {
    return RealPath(PathRef(item.GetPath()), item.GetContext());
}
// Links may lead to the same file or folder by two paths.
bool IsSameFile(const PathRef& a, const PathRef& b);
// Gives the path the case that the names have on disk, also within archives. False, and unchanged, when something on
// the way is missing or has several candidates. A load reads each folder once.
bool ResolvePathIgnoringCase(PathRef* path, LoadState* load = nullptr);

// Looks in a folder or an archive for a file with the VI's name, and gives the VI that path. Error kErrNotFound: there
// is none.
MgErr FindVIFileInFolder(const LinkIdentity& folder, LinkIdentity* vi);

class FileLocator {
public:
    // fileType: what the user is asked for; 0: any file.
    FileLocator(const LinkIdentity& wanted, LoadState& load, uint32_t fileType = 0)
        : m_found(wanted), m_load(load), m_wanted(wanted), m_fileType(fileType) {}
    virtual ~FileLocator() = default;
    FileLocator(const FileLocator&) = delete;
    FileLocator& operator=(const FileLocator&) = delete;

    // Looks everywhere. The load remembers what was found elsewhere, and what was found nowhere. Error kErrNotFound:
    // nowhere; kErrCancelled: the user gave up.
    MgErr Locate();
    MgErr LookForFile();                                      // only where the identity says
    const LinkIdentity& GetFound() const { return m_found; }  // the wanted item, with the path and names of its file
    LocatedHow GetHow() const { return m_how; }

protected:
    // Checks whether the file at the path of m_found is the item: 0 or error kErrNotFound. A search takes only files
    // with exactly that name.
    virtual MgErr CheckFile(bool isSearching);
    // Whether the item can be had although no search has found it. Then nobody is asked, and its path stays.
    virtual bool IsFoundOtherwise() { return false; }
    // Why the item can't be used although it is there: then the user isn't asked where. Error kErrNotFound: it isn't.
    virtual MgErr WhyRefused() { return kErrNotFound; }
    bool HasOtherName() const;  // the user has chosen a file with another name
    LinkIdentity m_found;
    LoadState& m_load;
    bool m_isChosen = false;  // the user has chosen the file that is being checked

private:
    MgErr Try(const PathRef& path, bool isSearching);
    MgErr Search();
    MgErr SearchPackedLibrary(const PathRef& library);
    MgErr SearchStatechart();
    MgErr SearchFolder(const PathRef& folder);
    MgErr AskUser();
    // Shows the user where the search is. Error kErrCancelled when he stops it.
    MgErr TellProgress(uint32_t step, const PathRef& path);
    MgErr Heed(int32_t answer, uint32_t step);
    bool WantsToChooseAgain();

    const LinkIdentity m_wanted;
    const uint32_t m_fileType;
    LocatedHow m_how = kNotLocated;
    bool m_browses = false;  // the user wants to choose the file
};

// Finds the file of a VI or a control, also in an archive. The file names the libraries that it belongs to: a search
// passes over files of other libraries, but a file at the wanted path may give the item another name.
class ResFileLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;
    ~ResFileLocator() override;
    uint32_t TakeResFile() { return std::exchange(m_file, 0); }  // the caller closes it; 0 when none was found

private:
    MgErr CheckFile(bool isSearching) override;
    uint32_t m_file = 0;
};

// Finds a file that is read as a whole, such as a library or a project; also in an archive or a zip file.
class XMLFileLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;
    const AutoDSHandle<>& GetBytes() const { return m_bytes; }  // null until the file has been found
    UHandle TakeBytes() { return m_bytes.Release(); }

private:
    MgErr CheckFile(bool isSearching) override;
    AutoDSHandle<> m_bytes;
};
