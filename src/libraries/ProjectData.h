// A project, library or class file in memory: a tree of elements, read from XML and written as XML.
//
//     std::shared_ptr<CProjectData> document;
//     if (MgErr err = LoadDomFromURL(path, true, 0, &document)) return err;
//     document->GetRootItem()->AppendChild(document->CreateItem("VI", "Main.vi"));
//     if (document->Save()) ...
//
// One thread at a time uses a document and its elements, and nothing but to release them may be done with elements
// whose document is gone.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "libraries/ProjectDataItem.h"
#include "mgcore/PathRef.h"

class IqxProjectData;                             // declared in project/ProjectDataFace.h
class IqxProjectDataObserver : public IUnknown {  // is implemented by modules
public:
    enum Event : uint32_t { kLoaded = 1, kSaved = 2, kModified = 3 };
    virtual HResult OnDocumentEvent(Event event, IqxProjectData* document) = 0;
};

// Finds the elements of a document by their IDs. An element leaves the index when it ends, perhaps after the document.
class ProjectIDIndex {
public:
    void Register(CProjectDataItem* item);  // the first element with an ID keeps it
    void Forget(const CProjectDataItem* item);
    CProjectDataItem* Find(const QXGuidType& id) const;

private:
    struct GuidLess {
        bool operator()(const QXGuidType& a, const QXGuidType& b) const;
    };
    mutable std::mutex m_mutex;  // guards the map: other threads follow references to elements
    std::map<QXGuidType, CProjectDataItem*, GuidLess> m_items;
};

class CProjectData : public std::enable_shared_from_this<CProjectData> {
public:
    CProjectData() = default;
    CProjectData(const CProjectData&) = delete;
    CProjectData& operator=(const CProjectData&) = delete;

    HResult SetURL(const std::string& url);  // the file's location as path text
    const std::string& GetURL() const { return m_url; }
    const PathRef& GetFilePath() const { return m_path; }

    // Both replace the whole tree; after a failure the document is empty. kHResultAccessDenied when the file may not be
    // read.
    HResult Load(const std::string& url);
    HResult LoadFromBuffer(std::string_view bytes);
    bool IsLoaded() const { return m_loaded; }

    // Writes the document's own file, or another target. An existing file is replaced as a whole, and stays as it was
    // when that fails. In both cases paths are stored relative to the document's own file.
    HResult Save(const PathRef* target = nullptr);
    HResult SaveAs(const PathRef* target, uint32_t version);
    bool WasWrittenTo(const PathRef& file) const { return m_writtenFiles.contains(file.ToString(PathRefFormatUnix())); }

    uint32_t GetVersion();  // the release that wrote the document; the running one if the file doesn't say
    void SetVersion(uint32_t version);
    bool IsModified() const { return m_modified; }
    void SetModified(bool modified) { m_modified = modified; }

    const CProjectDataItem::Ref& GetRootItem() const { return m_root; }  // null for an empty document
    void SetRootItem(CProjectDataItem::Ref root) { m_root = std::move(root); }
    bool IsRoot(const CProjectDataItem* item) const { return item == m_root.get(); }
    // The element has no parent yet.
    CProjectDataItem::Ref CreateItem(const std::string& type, const std::string& label);
    // Null for none.
    // Null for none; finds elements without a parent, too.
    CProjectDataItem* FindItemByID(const QXGuidType& id) const { return m_ids->Find(id); }
    CProjectDataItem* FindItemByPath(std::string_view path) const;

    HResult AddObserver(IqxProjectDataObserver* observer);  // observer: must stay alive until it is removed
    HResult RemoveObserver(IqxProjectDataObserver* observer);
    // Meanwhile observers hear nothing, and the document doesn't count as modified.
    void SuspendChanges(bool end) { m_suspended += end ? -1 : 1; }

    // Whether paths in the file differ from those in memory, and whether they may be relative to the document.
    bool GetConvertPaths() const { return m_convertPaths; }
    void SetConvertPaths(bool convert) { m_convertPaths = convert; }
    bool GetRelativeToDocument() const { return m_relativeToDocument; }
    void SetRelativeToDocument(bool relative) { m_relativeToDocument = relative; }

private:
    friend class CProjectDataItem;
    void MarkModified();
    void Notify(IqxProjectDataObserver::Event event);

    std::shared_ptr<ProjectIDIndex> m_ids = std::make_shared<ProjectIDIndex>();
    CProjectDataItem::Ref m_root;
    std::string m_url;
    PathRef m_path;
    std::set<std::string> m_writtenFiles;
    std::set<IqxProjectDataObserver*> m_observers;
    int32_t m_suspended = 0;
    bool m_loaded = false;
    bool m_modified = false;
    bool m_convertPaths = true;
    bool m_relativeToDocument = true;
};

class ChangeSuspension {
public:
    explicit ChangeSuspension(CProjectData& document) : m_document(document) { document.SuspendChanges(false); }
    ~ChangeSuspension() { m_document.SuspendChanges(true); }
    ChangeSuspension(const ChangeSuspension&) = delete;
    ChangeSuspension& operator=(const ChangeSuspension&) = delete;

private:
    CProjectData& m_document;
};

constexpr HResult kHResultAccessDenied = static_cast<HResult>(0x80070005);

std::shared_ptr<CProjectData> NewProjectDocument();  // makes an empty project

// Results: 7 no such file, 8 no permission, 74 unreadable, 1125 from a newer release, 1126 from one too old. The
// document stays null then.
enum VersionTolerance : uint32_t { kAcceptOlderDocument = 1, kAcceptNewerDocument = 2 };
MgErr LoadDomFromURL(const PathRef& path, bool convertPaths, uint32_t versionTolerance,
                     std::shared_ptr<CProjectData>* document);
// For a library: its loader reports errors of its own for old files.
MgErr LoadDomFromBuffer(const PathRef& path, std::string_view bytes, std::shared_ptr<CProjectData>* document);
