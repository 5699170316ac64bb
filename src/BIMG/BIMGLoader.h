// Loads the image of a built application or a packed library. The work is cut into parts, and each begins when the
// parts that it waits for have ended; most of them run on the pool's threads. Callers name a goal and help until it is
// reached.
#pragma once
#include <atomic>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>

#include "BIMG/ImageFormat.h"
#include "BIMG/ImageResources.h"
#include "BIMG/ObjectConsolidatorReader.h"
#include "archives/ArchiveDirectory.h"
#include "libraries/ProjectData.h"
#include "linker/LinkIdentity.h"
#include "mgcore/MD5.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/TMTypeList.h"

class CodeBlock;
class LoadState;
class QXDataReader;

class BIMGLoader : public ILoadSectionComplete, public std::enable_shared_from_this<BIMGLoader> {
public:
    enum Goal : uint32_t {  // tells which kinds of parts are needed
        kDirectory = 1,     // identities, exports, other files
        kResources = 3,     // the resources of all VIs, types, and the libraries in their saved form
        kAllResources = 11,
        kAllInMemory = 16,  // packed libraries that the image needs, libraries and VIs
    };
    // Never destroy it in one of its tasks: the destructor waits for them.
    virtual ~BIMGLoader();
    BIMGLoader(const BIMGLoader&) = delete;
    BIMGLoader& operator=(const BIMGLoader&) = delete;

    // The functions that load answer the first error of the whole load, which stays. 7: there is no such file.
    bool IsImageAvailable(LoadState* load);  // with a load state the file is searched for
    MgErr LoadTo(Goal goal);                 // not for kAllInMemory
    // On the UI thread. *fallback: the image can't be used, and its items must be loaded one by one.
    MgErr LoadAndWait(const LinkIdentity& item, LoadState& load, bool* fallback);
    void Prepare(int32_t priority);  // begins to load, for somebody who will need the image
    void Cancel();
    void PrepareLoadState(LoadState& load) const;  // sets what the VIs of the image are read with
    std::vector<LinkIdentity> GetNeededLibraries() const;  // packed libraries
    void CloseRefees() const;                              // closes the needed libraries, unless they have other users

    // Valid after LoadTo(kDirectory); parts of a single item, after LoadTo(kResources).
    const LinkIdentity& GetIdentity() const { return m_identity; }
    LinkIdentity CopyIdentity() {  // valid while the file is still searched for, too
        const std::lock_guard hold(m_mutex);
        return m_identity;
    }
    PathRef GetFileAtFault() const;  // after an error of LoadAndWait: the image, or a needed packed library
    const ImageHeader& GetHeader() const { return m_header; }
    const std::string& GetGUID() const { return m_guid; }
    const PathRef& GetSourceProject() const { return m_sourceProject; }
    bool DoCallersAdapt() const { return m_callersAdapt; }  // callers accept changes of optional terminals
    // Names and paths inside the image.
    const std::map<std::string, std::string>& GetExportMap() const { return m_exportMap; }
    const std::vector<LinkIdentity>& GetExportList() const { return m_exports; }
    const std::shared_ptr<TMTypeList>& GetTypes() const { return m_types; }
    int32_t FindVIIndex(const PathRef& path) const;  // -1 for none
    MgErr GetItemInfo(const PathRef& path, ArchivedFileInfo* info) const;
    MgErr OpenItemResourceFile(const PathRef& path, uint32_t* file);      // the caller closes the file
    MgErr ExtractItemToHandle(const PathRef& path, UHandle* bytes);       // a whole file, in a new handle
    std::shared_ptr<CProjectData> GetLibrary(const PathRef& path) const;  // null for none
    virtual bool IsPackedLibrary() const = 0;

    // One VI, for ImageLoadSource.
    struct VI {
        LinkIdentity identity;
        uint32_t fileType = 0;
        std::shared_ptr<ImageResources> resources;
        std::vector<std::unique_ptr<CodeBlock>> code;
        MD5Bytes password = MD5Of("", 0);
    };
    std::vector<VI>& GetVIs() { return m_vis; }

protected:
    explicit BIMGLoader(const LinkIdentity& identity);
    void EndTasks() { m_engine->PurgeTasksOf(this); }  // for destructors of derived classes: tasks use them
    virtual MgErr OpenImage(LoadState* load) = 0;      // fills m_image; 0 and no image: the file has none
    virtual MgErr ReadMiscellaneousInfo(QXDataReader& reader) = 0;
    void SetIdentity(const LinkIdentity& found) {
        const std::lock_guard hold(m_mutex);
        m_identity = found;
    }

    LinkIdentity m_identity;  // of the image's file
    AutoDSHandle<> m_image;   // kept until everything has been read
    ImageHeader m_header;
    uint32_t m_visToLoad = 0, m_librariesToLoad = 0;
    std::string m_guid;
    PathRef m_sourceProject;
    bool m_callersAdapt = false;

private:
    struct PartInfo;
    class LoadTask;
    class Waiting;
    static const PartInfo kParts[];

    struct ExtraFile {
        PathRef path;
        std::string name;
        std::vector<uint8_t> data;
    };
    const ExtraFile* FindExtraFile(const PathRef& path) const;

    // Scheduling of the parts.
    void SectionComplete(uint32_t part, uint32_t quartile) override;
    bool IsReadyToDecompress(uint32_t part) const override;
    int32_t GetLoadPriority() const override { return m_priority; }
    bool HasLoadFailed() const override { return m_error != kErrNone; }
    void SetErrorOnce(MgErr err);
    MgErr Initialize(LoadState* load);
    MgErr LoadHeader();
    void Allow(uint32_t affinities);
    void ScheduleLocked();
    bool CanStartLocked(uint32_t part, uint32_t quartile) const;
    bool IsReachedLocked(uint32_t goal) const;
    void MarkComplete(uint32_t part, uint32_t quartile);
    void Go(uint32_t part, uint32_t quartile);

    // The work of the parts.
    MgErr ReadSections(uint32_t);
    MgErr SizeTables(uint32_t);
    MgErr UnflattenPaths(uint32_t);
    MgErr UnflattenNames(uint32_t);
    MgErr UnflattenIdentities(uint32_t quartile);
    MgErr ReadRefees(uint32_t);
    MgErr PrepareRefees(uint32_t);
    MgErr LoadRefees(uint32_t);
    MgErr ReadLibraries(uint32_t);
    MgErr ReadResourceTable(uint32_t);
    MgErr ReadPasswords(uint32_t);
    MgErr ReadLoadList(uint32_t);
    MgErr ReadTypes(uint32_t);
    MgErr ReadExports(uint32_t);
    MgErr ReadStrings(uint32_t);
    MgErr ReadMiscellaneous(uint32_t);
    MgErr ReadExtraPaths(uint32_t);
    MgErr ReadExtraData(uint32_t quartile);
    template <uint32_t section, uint32_t type>
    MgErr FileResources(uint32_t quartile);
    template <uint32_t section>
    MgErr FileMixedResources(uint32_t quartile);
    MgErr LoadLibraries(uint32_t);
    MgErr LoadVIs(uint32_t);

    SectionReader Read(uint32_t section, uint32_t quartile = 0) const;
    template <class F>
    MgErr ReadStream(uint32_t section, uint32_t quartile, F read);
    // code: gets the resources, if they hold code.
    MgErr ReadRun(SectionReader& in, VI& vi, uint32_t type, std::vector<std::unique_ptr<CodeBlock>>* code);
    MgErr LoadVIsUpTo(int32_t last, bool isLastBatch);
    PathRef Absolute(const PathRef& saved) const;
    std::span<const uint8_t> GetImage() const {
        return {*m_image, static_cast<size_t>(DSGetHandleSize(m_image.Get()))};
    }

    const std::shared_ptr<MultiThreadEngine> m_engine;
    std::recursive_mutex m_opening;  // held while the image is opened; lock it before m_mutex
    bool m_isOpening = false, m_isInitialized = false;
    LoadState* m_load = nullptr;  // this and the next two are for the UI thread alone, which loads everything
    LinkIdentity m_item;
    bool m_isLoadingAll = false;
    std::atomic<MgErr> m_error{kErrNone};
    std::atomic<int32_t> m_priority{INT32_MIN};
    std::atomic<bool> m_fallback{false};
    std::atomic<uint32_t> m_allowed{0};

    std::mutex m_mutex;  // guards the states of the parts; lock it before the pool's
    struct PartState {
        uint32_t started = 0, completed = 0;  // a bit for each quartile
    };
    std::vector<PartState> m_states;
    std::vector<std::unique_ptr<LoadTask>> m_tasks;        // by part and quartile
    std::vector<std::unique_ptr<LoadSection>> m_sections;  // the same; null where a part is no section

    uint32_t m_date = 0;
    std::vector<VI> m_vis;
    std::vector<LinkIdentity> m_libraryIdentities;
    std::vector<uint32_t> m_thresholds;  // how many VIs are loaded before each library
    std::vector<std::shared_ptr<CProjectData>> m_libraries;
    struct PathHash {
        size_t operator()(const PathRef& path) const { return std::hash<const void*>()(path.Element()); }
    };
    struct SamePath {
        bool operator()(const PathRef& a, const PathRef& b) const { return a.Element() == b.Element(); }
    };
    using PathIndex = std::unordered_map<PathRef, uint32_t, PathHash, SamePath>;  // by real paths
    static int32_t Find(const PathIndex& index, const PathRef& path);
    PathIndex m_viPaths, m_libraryPaths;
    std::shared_ptr<TMTypeList> m_types;
    std::shared_ptr<ObjectConsolidatorReader> m_consolidator;
    std::map<std::string, std::string> m_exportMap;
    std::vector<LinkIdentity> m_exports;
    struct Refee {
        PathRef path;
        std::string text;
    };
    std::vector<Refee> m_refees;
    PathRef m_refeeAtFault;
    std::vector<ExtraFile> m_extraFiles;  // menus come last
    uint32_t m_plainExtraFiles = 0;
    int32_t m_lastLoaded = -1;
};

class BIMGAppLoader final : public BIMGLoader {
public:
    explicit BIMGAppLoader(const LinkIdentity& identity) : BIMGLoader(identity) {}
    ~BIMGAppLoader() override { EndTasks(); }
    bool IsPackedLibrary() const override { return false; }

private:
    MgErr OpenImage(LoadState* load) override;
    MgErr ReadMiscellaneousInfo(QXDataReader& reader) override;
};

class BIMGPPLLoader final : public BIMGLoader {
public:
    explicit BIMGPPLLoader(const LinkIdentity& identity) : BIMGLoader(identity) {}
    ~BIMGPPLLoader() override { EndTasks(); }
    bool IsPackedLibrary() const override { return true; }

private:
    MgErr OpenImage(LoadState* load) override;
    MgErr ReadMiscellaneousInfo(QXDataReader& reader) override;
};
