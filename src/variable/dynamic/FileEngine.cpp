/*
 * Makes local files and folders usable as variables: a folder is a container, and a file is a
 * string variable whose reads answer what was added since the last read. GetFileClass tells what a
 * URL stands for, and OpenFileObject makes the object for the class that its caller passes. Both
 * turn the URL into a path by PathOfURL, which refuses other machines. A FileVariable must be
 * opened before it is read or written, and its mutex guards the open file and the two positions in
 * it.
 */
#include "variable/dynamic/FileEngine.h"

#include <sys/stat.h>
#include <unistd.h>

#include <mutex>

#include "mgcore/DirectoryIterator.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Files.h"
#include "qxrt/Threads.h"
#include "tdcore/SharedTDs.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "variable/dynamic/ClassNames.h"

namespace zd::variable::dynamic {

namespace {

// These must match the names in the table of ClassNames.cpp, where parents and schemes are looked
// up by the same text.
constexpr const char kContainer[] = "VariableContainer", kFile[] = "FileVariable", kSpecial[] = "FileVariableSpecial",
                     kEngine[] = "FileVariableEngine";

// False for names that can't be a single file's, and would lead to another place than the URL shows.
bool IsFileName(const std::string& name) {
    // A slash would make several names of one segment, and a null character would end the path
    // early in system calls.
    return !name.empty() && name != "." && name != ".." && name.find('/') == std::string::npos &&
           name.find('\0') == std::string::npos;
}

// Answers the path of a URL: the root for a URL without a path. False for URLs of other machines, and for impossible
// file names.
bool PathOfURL(const URL& url, PathRef* path) {
    if (!url.IsLocal() || url.HasPort()) return false;
    const bool isAbsolute = url.GetPathKind() != URL::kRootless;
    *path = PathRef(isAbsolute ? PathRef::kAbsolute : PathRef::kRelative);
    for (uint32_t i = 0; i < url.GetSegmentCount(); i++) {
        const NarrowString segment(url.GetSegment(i));
        std::string name(segment.CStr(), segment.Length());
        // Only the first segment of an absolute path is changed: "C:" becomes "C", a lone ":"
        // stays and is taken as a name, and colons in later segments are kept.
        if (!i && isAbsolute && name.size() > 1 && name.ends_with(':')) name.pop_back();  // the colon marks a volume
        // On failure the path may be half built, so callers must not use it after false.
        if (!IsFileName(name) || path->AppendName(name)) return false;
    }
    return true;
}

URL::Ptr URLOfPath(const PathRef& path) {
    pemso::Vector<WideString> names;
    for (uint32_t i = 0; i < path.Depth(); i++) names.Append(WideString(path.ItemAt(static_cast<int32_t>(i)).c_str()));
    Status status;
    return MakeFileURL(path.IsOfRootKind(PathRef::kAbsolute), names, &status);
}

const char* ClassOfFile(const PathRef& path) {
    // A class is chosen by the file's name alone. A folder named "special" is still a container,
    // because ClassOfPath tests for folders first.
    return path.ElementName() == "special" ? kSpecial : kFile;
}
const char* ClassOfPath(const PathRef& path) {  // class of the file or folder at this path; empty when there is nothing
    // A path without names is a root, and counts as a container without a question to the file
    // system.
    if (!path.Depth() || path.IsFolder()) return kContainer;
    return path.IsFile() ? ClassOfFile(path) : "";
}

// What files and folders share. Path and text are const and set once, so methods may use them
// without a lock.
class FileObject : public IObject {
public:
    Ptr GetParent(Status* status) const override;

protected:
    FileObject(const PathRef& path, const char* className)
        : IObject(URLOfPath(path), path.ElementName(), className),
          m_path(path),
          m_text(path.ToString(PathRefFormatUnix())) {}

    const PathRef m_path;
    const std::string m_text;  // the path as text for the system; any thread may read it
};

class FileContainer final : public FileObject {
public:
    explicit FileContainer(const PathRef& path) : FileObject(path, kContainer) {}
    bool IsContainer() const override { return true; }
    void GetChildren(std::vector<Ptr>* children, Status* status) const override;
    uint64_t GetIdentity() const override {
        struct stat info;
        // Zero stands for a folder that can't be examined, for example because it is gone.
        if (stat(m_text.c_str(), &info)) return 0;
        // Inode numbers are unique only within a device, so the device goes into the upper bits:
        // device 2 and inode 5 give 2 * 2^48 + 5 = 562949953421317.
        return info.st_ino ^ uint64_t { info.st_dev } << 48;
    }
};

// Reading and writing have positions of their own in one open file, so what is written through
// this object can be read back through it: after "abc" is written to an empty file, the first read
// answers "abc".
class FileVariable final : public FileObject {
public:
    FileVariable(const PathRef& path, const char* className) : FileObject(path, className) {}
    ~FileVariable() override { CloseFile(); }
    bool IsVariable() const override { return true; }

    uint32_t GetAccessCapabilities(Status* status) const override {
        if (status->IsError()) return 0;
        const char* const file = m_text.c_str();
        // The answer claims access although the file is missing, so that callers who compare it
        // with the wanted access keep the not-found error and don't report an access error
        // instead.
        if (access(file, F_OK)) {
            Fail(status, kErrNotFound, __LINE__);
            return kDefaultAccess;
        }
        return (access(file, R_OK) ? 0u : kRead) | (access(file, W_OK) ? 0u : kWrite);
    }

    void Open(uint32_t access, const TDImpPtr& type, bool readsTime, Status* status) override {
        if (status->IsError()) return;
        const std::lock_guard lock(m_mutex);
        // A second Open is refused, since it would reset the positions of whoever uses the file;
        // more access is gained by Reopen. Text is the only type.
        if (m_file || !type.IsStringOrSubString()) return Fail(status, kErrBadArg, __LINE__);
        OpenFile(access, status);
        m_readAt = m_writeAt = 0;
        SetOpened(access, type, readsTime, status);
    }
    void Reopen(uint32_t access, bool readsTime, OpenWait*, Status* status) override {
        if (status->IsError()) return;
        const std::lock_guard lock(m_mutex);
        // The positions stay, so reading and writing go on where they were. If only timestamps are
        // added, the file needn't be opened anew.
        if (access != GetAccessMode()) OpenFile(access, status);
        AddAccess(access, readsTime, status);
    }
    void Close(Status* status) override {
        const std::lock_guard lock(m_mutex);
        const MgErr err = CloseFile();  // the file system may report only now that the last data weren't written
        ResetOpenState(status);
        // The open state is reset whether or not closing failed, and an error from the reset comes
        // first.
        if (err && !status->IsError()) Fail(status, err, __LINE__);
    }

    void Read(void* value, ATime128* time, Status* status) override {
        if (status->IsError()) return;
        const std::lock_guard lock(m_mutex);
        MgErr err = m_file ? ReadNew(static_cast<LStrHandle*>(value)) : MgErr{kErrBadArg};
        uint32_t changed = 0;
        // The date is fetched only when the node wants a time and the read succeeded.
        if (!err && time) err = GetLastChange(&changed);
        if (err) return Fail(status, err, __LINE__);
        // The timestamp is the file's last change in whole seconds, and not the moment of the
        // read.
        if (time) *time = {0, changed};
    }
    void Write(const void* value, Status* status) override {
        if (status->IsError()) return;
        const std::lock_guard lock(m_mutex);
        const LStrHandle text = *static_cast<const LStrHandle*>(value);
        uint32_t written = 0;
        // Reads move the position of the same open file, so each write must seek to its own place
        // first.
        MgErr err = m_file ? FMSeek64(m_file, m_writeAt, kFromStart) : MgErr{kErrBadArg};
        // A null or empty string writes nothing and still succeeds.
        if (!err && text && (*text)->cnt > 0) err = FMWrite(m_file, (*text)->cnt, &written, (*text)->str);
        // Counts the bytes that were really written, even if the write failed. After "abc" and
        // "de" the position is 5.
        m_writeAt += written;
        if (err) Fail(status, err, __LINE__);
    }
    // Works from the path alone, so it needs neither the mutex nor an open file.
    MgErr GetLastChange(uint32_t* seconds) const {
        int32_t readOnly;
        return FGetFileModDate(AutoPath(m_path), nullptr, seconds, &readOnly);
    }
    TDImpPtr GetDataType(Status* status) const override {
        Fail(status, kErrGeneric, __LINE__);  // nobody knows what is in the file now
        return GetStringTDR();
    }

private:
    // The new file is opened before the old one is closed, so a failure leaves the object with the
    // file it had. For a moment both are open, which kDenyNeither permits. The caller holds the
    // mutex, as for CloseFile and ReadNew.
    void OpenFile(uint32_t access, Status* status) {
        // Indexed by the access bits, so the order must follow the values of kRead, kWrite and
        // kReadWrite.
        static constexpr uint32_t kModes[] = {0, kOpenReadOnly, kOpenWriteOnly, kOpenReadWrite};
        ::File opened = nullptr;
        const bool isKnown = access && access <= kReadWrite;
        const MgErr err = isKnown ? FMOpen(&opened, AutoPath(m_path), kModes[access], kDenyNeither) : MgErr{kErrBadArg};
        if (err) return Fail(status, err, __LINE__);
        const MgErr closed = CloseFile();
        m_file = opened;
        if (closed) Fail(status, closed, __LINE__);
    }
    // The member is cleared before the file is closed, so no file is closed twice, even if FMClose
    // fails. Without an open file this does nothing.
    MgErr CloseFile() { return m_file ? FMClose(std::exchange(m_file, nullptr)) : MgErr{kErrNone}; }
    MgErr ReadNew(LStrHandle* text) {
        uint64_t end = 0;
        if (const MgErr err = FGetEOF64(m_file, &end)) return err;
        // With nothing new the node gets kErrEOF. The same holds for a file that has become
        // shorter than the position, until it grows past it again.
        if (static_cast<int64_t>(end) <= m_readAt) return kErrEOF;
        // With the position at 10 and the end at 25, 15 bytes are read and the position becomes
        // 25. The limit keeps the bytes and the 4 of the length field within an int32_t; what is
        // left over comes with the next read.
        const int64_t count = std::min<int64_t>(static_cast<int64_t>(end) - m_readAt, INT32_MAX - 4);
        if (const MgErr err = FMSeek64(m_file, m_readAt, kFromStart)) return err;
        if (const MgErr err =
                DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(text), static_cast<size_t>(count) + 4))
            return err;
        uint32_t read = 0;
        const MgErr err = FMRead(m_file, static_cast<int32_t>(count), &read, (**text)->str);
        (**text)->cnt = static_cast<int32_t>(read);
        m_readAt += read;
        return err == kErrEOF && read ? MgErr{kErrNone} : err;  // the file was cut short meanwhile
    }

    std::mutex m_mutex;  // guards the following
    ::File m_file = nullptr;
    int64_t m_readAt = 0, m_writeAt = 0;
};

IObject::Ptr FileObject::GetParent(Status* status) const {
    // A root has no parent; the null comes without an error.
    if (status->IsError() || !m_path.Depth()) return nullptr;
    return std::make_shared<FileContainer>(m_path.Parent());
}

void FileContainer::GetChildren(std::vector<Ptr>* children, Status* status) const {
    if (status->IsError()) return;
    DirectoryIterator entries{AutoPath(m_path), DirectoryIterator::kAsFolder};
    for (;;) {
        // The kind must be asked before Next, which moves on to the following entry.
        const DirectoryIterator::Kind kind = entries.GetType();
        PathRef path;
        if (!entries.Next(&path)) return;
        // Entries that are neither folder nor file are passed over, and the loop goes on.
        if (kind == DirectoryIterator::kFolder)
            children->push_back(std::make_shared<FileContainer>(path));
        else if (kind == DirectoryIterator::kFile)
            children->push_back(std::make_shared<FileVariable>(path, ClassOfFile(path)));
    }
}

class FileEngine final : public IEngine {
public:
    const char* GetClassName() const override { return kEngine; }
    const URL& GetURL() const override { return *m_url; }

private:
    const URL::Ptr m_url = URLOfPath(PathRef(PathRef::kAbsolute));
};

}  // namespace

IEngine::Ptr OpenFileEngine(const URL& url) {
    // All callers share one engine, made at the first call. It holds nothing but its URL.
    static const IEngine::Ptr engine = std::make_shared<FileEngine>();
    return url.IsLocal() && !url.HasPort() ? engine : nullptr;
}

bool GetFileClass(const URL& url, const std::string& requested, std::string* className) {
    // False means that the URL isn't one for files here. True with an empty class name means that
    // it is, but that nothing exists at its path or the path is impossible.
    if (!url.IsLocal() || url.HasPort()) return false;
    PathRef path;
    // A URL without a path names both the engine and the root folder, and the requested class
    // decides: "FileVariableEngine" gives the engine, and an empty request gives
    // "VariableContainer".
    if (!url.GetSegmentCount() && !requested.empty() && IsKindOfClass(requested, "VariableEngine"))
        *className = kEngine;
    else
        *className = PathOfURL(url, &path) ? ClassOfPath(path) : "";
    return true;
}

IObject::Ptr OpenFileObject(const URL& url, const std::string& className, Status* status) {
    PathRef path;
    if (status->IsError() || !PathOfURL(url, &path)) return nullptr;
    // The class comes from the caller and isn't compared with the disk. An object can be made for
    // a file that doesn't exist; the file is first looked for when its access is asked or it is
    // opened.
    if (className == kContainer) return std::make_shared<FileContainer>(path);
    if (className != kFile && className != kSpecial) return nullptr;
    // For plain file variables two names act in special ways: "error" always fails, and "sleep"
    // delays the call by 500 ms. With the class kSpecial neither happens.
    if (className == kFile && path.ElementName() == "error") {
        Fail(status, kErrGeneric, __LINE__);
        return nullptr;
    }
    if (className == kFile && path.ElementName() == "sleep") ThSleep(500);
    return std::make_shared<FileVariable>(path, className == kFile ? kFile : kSpecial);
}

void GetFileAttribute(const IObject& object, int32_t attribute, void* data, Status* status) {
    constexpr int32_t kLastChange = 6;
    // Null for folders and for objects of other engines, which end in kErrBadArg, as unknown
    // attributes do. For the last change, data must point to a uint32_t.
    const auto* const file = dynamic_cast<const FileVariable*>(&object);
    MgErr err = kErrBadArg;
    if (file && attribute == kLastChange) err = file->GetLastChange(static_cast<uint32_t*>(data));
    if (err) Fail(status, err, __LINE__);
}

}  // namespace zd::variable::dynamic
