// Sources over files. The common part of most sources is a source itself, over any resource file.
#pragma once
#include <memory>

#include "linker/LinkIdentity.h"
#include "mgcore/ResourceManager.h"
#include "saveload/LoadInstrumentSource.h"
#include "saveload/VIResourceFile.h"

class LoadInstrumentSourceImpl : public LoadInstrumentSource {
public:
    MgErr Release(VirtualInstrument* loaded) override;

    uint32_t GetVICount() override;
    void SetCurrentVI(uint32_t index) override;
    uint32_t GetCurrentVI() override;
    const LinkIdentity* GetCurrentVIEntry(const LinkIdentity* fallback) override;
    MgErr QueryPreloadedData(uint32_t type, uint32_t part, void** data, bool* found) override;

    LoadCode CheckSavedVersion(int32_t id, bool* loadable, uint32_t* savedVersion) override;
    LoadCode GetQXEditorVersionGivenQXAPIVersion(uint32_t apiVersion, uint32_t* version) override;
    LoadCode GetObjVersion7(uint32_t fallback, uint32_t* version) override;
    LoadCode GetObjVersion8(uint32_t fallback, uint32_t* version) override;
    LoadCode GetCodeQXAPIVersion(int32_t id, uint32_t* version) override;
    LoadCode GetCodeQXEditorVersion(uint32_t apiVersion, uint32_t* version) override;

    MgErr GetResource(uint32_t type, int32_t id, UHandle* data) override;
    MgErr GetNamedResource(uint32_t type, ConstPStr name, UHandle* data, uint32_t* file) override;
    bool ResourceExists(uint32_t type, int32_t id) override;
    bool HasHeapResource(uint32_t heapType, int32_t id) override;
    bool HasHelpFlag(int32_t id) override;
    MgErr GetPathResource(uint32_t type, int32_t id, Path* path) override;
    MgErr LoadImage(uint32_t type, int32_t id, int32_t* image, bool keepAll) override;

    uint32_t GetResFile() override { return m_res.GetRefnum(); }
    uint32_t GetResFileFor(uint32_t, int32_t) override { return GetResFile(); }
    VIResourceFile& GetVIResource() override { return m_res; }
    RFReader& GetReader() override;
    bool IsObjFileExpected() override { return m_objFileExpected; }
    bool IsFileOpen() override { return m_res.IsOpen(); }
    void Detach() override { m_res.Detach(); }
    void DisableExpansion() override { m_res.DisableEmbedded(); }
    MgErr GetSourceModDate(uint32_t* date) override;
    VirtualInstrument* FindLoadedVI(LinkIdentity* identity) override;

protected:
    // Reads the version resource with that id from a file.
    static bool ReadVersResource(uint32_t file, int32_t id, uint32_t* version);
    static LoadCode EditorVersionOf(uint32_t file, uint32_t apiVersion, uint32_t* version);
    VirtualInstrument* FindLoadedVIOf(uint32_t file, LinkIdentity* identity);

    VIResourceFile m_res;
    bool m_objFileExpected = false;
    std::unique_ptr<RFReader> m_reader;  // made when somebody first asks for it
};

class SingleFileSourceImpl final : public LoadInstrumentSourceImpl {
public:
    explicit SingleFileSourceImpl(const LinkIdentity& identity) : m_identity(identity) {}
    Path GetPath() override { return m_identity.GetPath(); }
    void PrepareLoadState(LoadState& load) override;

private:
    const LinkIdentity m_identity;
};

// A source for a VI that was saved without its code. The code stands in a file of its own, which is searched first; for
// resources that compilers make only that file is searched. When it can't be used, only the VI's file counts.
class DualFileSourceImpl final : public LoadInstrumentSourceImpl {
public:
    explicit DualFileSourceImpl(const LinkIdentity& identity) : m_identity(identity) {}
    // Takes both files, also when it fails; either may be 0. A file of code that holds a whole VI counts as the VI's
    // file. When both are 0, they are looked for: the code among the compiled files that are kept, the VI at its
    // identity's path.
    static MgErr Create(LoadInstrumentSource** out, const LinkIdentity& identity, uint32_t sourceFile, uint32_t objFile,
                        bool unfolds = true, uint32_t sourceDate = 0);
    MgErr Release(VirtualInstrument* loaded) override;

    LoadCode CheckSavedVersion(int32_t id, bool* loadable, uint32_t* savedVersion) override;
    LoadCode GetQXEditorVersionGivenQXAPIVersion(uint32_t apiVersion, uint32_t* version) override;
    LoadCode GetObjVersion7(uint32_t fallback, uint32_t* version) override;
    LoadCode GetObjVersion8(uint32_t fallback, uint32_t* version) override;
    LoadCode GetCodeQXAPIVersion(int32_t id, uint32_t* version) override;
    LoadCode GetCodeQXEditorVersion(uint32_t apiVersion, uint32_t* version) override;

    MgErr GetResource(uint32_t type, int32_t id, UHandle* data) override;
    MgErr GetNamedResource(uint32_t type, ConstPStr name, UHandle* data, uint32_t* file) override;
    bool ResourceExists(uint32_t type, int32_t id) override;
    bool HasHeapResource(uint32_t heapType, int32_t id) override;
    bool HasHelpFlag(int32_t id) override;
    MgErr GetPathResource(uint32_t type, int32_t id, Path* path) override;
    MgErr LoadImage(uint32_t type, int32_t id, int32_t* image, bool keepAll) override;

    uint32_t GetResFile() override;
    uint32_t GetObjResFile() override { return m_objRes.GetRefnum(); }
    uint32_t GetResFileFor(uint32_t type, int32_t id) override;
    VIResourceFile& GetVIResource() override;
    RFReader& GetReader() override;
    bool HasObjFile() override { return m_objRes.IsOpen(); }
    bool IsFileOpen() override { return m_objRes.IsOpen() || m_res.IsOpen(); }
    void Detach() override;
    MgErr GetSourceModDate(uint32_t* date) override;
    Path GetPath() override { return m_identity.GetPath(); }
    VirtualInstrument* FindLoadedVI(LinkIdentity* identity) override;

private:
    MgErr Adopt(uint32_t sourceFile, uint32_t objFile);
    MgErr OpenSource();  // does nothing when the file is open already
    const LinkIdentity m_identity;
    VIResourceFile m_objRes;
    uint32_t m_sourceDate = 0;
};
