// Finds the file of an item: where its identity says, else in the folders that programs are searched in, else where the
// user says.
#pragma once
#include "linker/LoadState.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"

// Of one that begins with a symbolic folder, for programs in the context; others stay.
PathRef RealPath(const PathRef& path, uint64_t context = 0);
inline PathRef RealPath(const LinkIdentity& item) {
    return RealPath(PathRef(item.GetPath()), item.GetContext());
}
// Gives the path the case that names have on disk, also within archives. False, and unchanged, when something on the
// way is missing or not clear. A load reads each folder once.
bool ResolvePathIgnoringCase(PathRef* path, LoadState* load = nullptr);

// Gives the VI the path of the file in a folder, or an archive, that is called like it. 7: there is none.
MgErr FindVIFileInFolder(const LinkIdentity& folder, LinkIdentity* vi);

class FileLocator {
public:
    // fileType: for the question to the user; 0 for any.
    FileLocator(const LinkIdentity& wanted, LoadState& load, uint32_t fileType = 0)
        : m_found(wanted), m_load(load), m_wanted(wanted), m_fileType(fileType) {}
    virtual ~FileLocator() = default;
    FileLocator(const FileLocator&) = delete;
    FileLocator& operator=(const FileLocator&) = delete;

    // The load learns from it: what was found elsewhere, and what is nowhere. 7: nowhere; 43: the user gave up.
    MgErr Locate();
    MgErr LookForFile();                                      // only where the identity says
    const LinkIdentity& GetFound() const { return m_found; }  // as wanted, but for what differs in the file
    LocatedHow GetHow() const { return m_how; }

protected:
    // Whether the file at the path of m_found is the item: 0 or 7. A search takes only what has the very name.
    virtual MgErr CheckFile(bool isSearching);
    // Whether it is there although no search has found it: then nobody is asked, and its path stays.
    virtual bool IsFoundOtherwise() { return false; }
    bool HasOtherName() const;  // than wanted: the user has chosen it
    LinkIdentity m_found;
    LoadState& m_load;
    bool m_isChosen = false;  // what is checked, by the user

private:
    MgErr Try(const PathRef& path, bool isSearching);
    MgErr Search();
    MgErr SearchPackedLibrary(const PathRef& library);
    MgErr SearchFolder(const PathRef& folder);
    MgErr AskUser();
    // The user sees what happens, and may stop it: 43.
    MgErr TellProgress(uint32_t step, const PathRef& path);
    MgErr Heed(int32_t answer, uint32_t step);
    bool WantsToChooseAgain();

    const LinkIdentity m_wanted;
    const uint32_t m_fileType;
    LocatedHow m_how = kNotLocated;
    bool m_browses = false;  // the user wants to say where it is
};

// The file of a VI or a control, also in an archive. What it says of its libraries counts: a search passes over files
// of others, but where the identity says the file may come to another name.
class ResFileLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;
    ~ResFileLocator() override;
    uint32_t TakeResFile() { return std::exchange(m_file, 0); }  // the caller's now; 0 when none was found

private:
    MgErr CheckFile(bool isSearching) override;
    uint32_t m_file = 0;
};

// A file that is read whole, such as a library or a project; also one in an archive or a zip file.
class XMLFileLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;
    const AutoDSHandle<>& GetBytes() const { return m_bytes; }  // null until it has been found
    UHandle TakeBytes() { return m_bytes.Release(); }

private:
    MgErr CheckFile(bool isSearching) override;
    AutoDSHandle<> m_bytes;
};
