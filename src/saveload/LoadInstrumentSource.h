// What VIs are loaded from: one file, a file and its code apart from it, bytes in memory, or the image of a built
// application. The loader asks for resources; where they lie is the source's affair. Those of a VI in a file of its own
// have the id 0. A source belongs to the load that uses it, on its thread.
#pragma once
#include "qxrt/Paths.h"
#include "saveload/VersionCompatibility.h"

class LinkIdentity;
class LoadState;
class PersistTDData;
class RFReader;
class ResChain;
class TDImpPtr;
class VIResourceFile;
class VirtualInstrument;

// How a step of a load has ended.
struct LoadError {
    MgErr mgErr = kErrNone;
    int32_t loadCode = kLoadOk;  // which step it was
    explicit operator bool() const { return mgErr || loadCode; }
};
LoadError MakeLoadError(MgErr err, int32_t loadCode);  // with the one that is missing, unless both are 0

class LoadInstrumentSource {
public:
    virtual ~LoadInstrumentSource() = default;
    LoadInstrumentSource(const LoadInstrumentSource&) = delete;
    LoadInstrumentSource& operator=(const LoadInstrumentSource&) = delete;

    // For the file of a VI. file: open already, and taken whatever the answer; 0: where the identity says. unfolds:
    // with the compressed group of its resources.
    static MgErr Create(LoadInstrumentSource** out, const LinkIdentity& identity, uint32_t file = 0,
                        bool unfolds = true, bool isOneFile = false);
    // Ends it. The VI that came from it, if any, forgets it.
    virtual MgErr Release(VirtualInstrument* loaded) = 0;

    // ---- Sources of many VIs. Those from the first to the one before the end are selected one after the other.
    virtual uint32_t GetVICount() = 0;
    virtual uint32_t GetFirstVI() { return 0; }
    virtual uint32_t GetEndVI() { return GetVICount(); }
    virtual void SetCurrentVI(uint32_t index) = 0;
    virtual uint32_t GetCurrentVI() = 0;
    virtual const LinkIdentity* GetCurrentVIEntry(const LinkIdentity* fallback) = 0;
    virtual void PrepareLoadState(LoadState&) {}
    // What has been made ready for the VI; found is false for nothing. The data stay the source's.
    virtual MgErr QueryPreloadedData(uint32_t type, uint32_t part, void** data, bool* found) = 0;

    // ---- Versions. These answer load codes.
    // loadable: whether this engine runs what that version saved.
    virtual LoadCode CheckSavedVersion(int32_t id, bool* loadable, uint32_t* savedVersion) = 0;
    virtual LoadCode GetQXEditorVersionGivenQXAPIVersion(uint32_t apiVersion, uint32_t* version) = 0;
    virtual LoadCode GetObjVersion7(uint32_t fallback, uint32_t* version) = 0;
    virtual LoadCode GetObjVersion8(uint32_t fallback, uint32_t* version) = 0;
    virtual LoadCode GetCodeQXAPIVersion(int32_t id, uint32_t* version) = 0;
    virtual LoadCode GetCodeQXEditorVersion(uint32_t apiVersion, uint32_t* version) = 0;

    // ---- Resources
    virtual MgErr GetResource(uint32_t type, int32_t id, UHandle* data) = 0;  // borrowed
    virtual MgErr GetNamedResource(uint32_t type, ConstPStr name, UHandle* data, uint32_t* file) = 0;  // file: or null
    virtual bool ResourceExists(uint32_t type, int32_t id) = 0;
    virtual bool HasHeapResource(uint32_t heapType, int32_t id) = 0;  // FPHP: of any form
    virtual bool HasHelpFlag(int32_t id) = 0;
    virtual MgErr GetPathResource(uint32_t type, int32_t id, Path* path) = 0;
    virtual MgErr LoadImage(uint32_t type, int32_t id, int32_t* image, bool keepAll) = 0;
    MgErr GetTypeResource(PersistTDData& types, uint32_t type, int32_t id, TDImpPtr* out);

    // ---- Files: numbers, which may stand for several files in a row. 0: there is none.
    virtual uint32_t GetResFile() = 0;
    virtual uint32_t GetObjResFile() { return GetResFile(); }  // with the code
    virtual uint32_t GetResFileFor(uint32_t type, int32_t id) = 0;
    ResChain& GetResChainFor(uint32_t type, int32_t id);
    virtual VIResourceFile& GetVIResource() = 0;
    virtual RFReader& GetReader() = 0;  // throws when memory runs out
    virtual bool HasObjFile() { return false; }
    virtual bool IsObjFileExpected() { return false; }
    virtual bool IsFileOpen() = 0;
    virtual void Detach() = 0;  // lets go of the files, which stay open
    virtual void DisableExpansion() = 0;
    virtual MgErr GetSourceModDate(uint32_t* date) = 0;
    virtual Path GetPath() { return nullptr; }  // borrowed; null for what has no file of its own
    // The VI in memory that the source stands for; the identity gets the name that the source says.
    virtual VirtualInstrument* FindLoadedVI(LinkIdentity* identity) = 0;
    virtual bool LoadsEarlierVersions() { return false; }

protected:
    LoadInstrumentSource() = default;
};
