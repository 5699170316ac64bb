// The sources from which VIs are loaded: one file, a file with a second one for its code, bytes in memory, or the image
// of a built application. The loader asks for resources, and the source knows their places. The resources of a VI in a
// file of its own have the id 0. A source belongs to the load that uses it, on its thread.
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

// The result of a step of a load.
struct LoadError {
    MgErr mgErr = kErrNone;
    int32_t loadCode = kLoadOk;  // tells the step
    explicit operator bool() const { return mgErr || loadCode; }
};
LoadError MakeLoadError(MgErr err, int32_t loadCode);  // fills in the missing one of the two errors, unless both are 0

class LoadInstrumentSource {
public:
    virtual ~LoadInstrumentSource() = default;
    LoadInstrumentSource(const LoadInstrumentSource&) = delete;
    LoadInstrumentSource& operator=(const LoadInstrumentSource&) = delete;

    // Makes a source over the file of a VI. file: an open file, which the source takes in any case; 0: the file at the
    // identity's path. unfolds: also reads the compressed group of its resources.
    static MgErr Create(LoadInstrumentSource** out, const LinkIdentity& identity, uint32_t file = 0,
                        bool unfolds = true, bool isOneFile = false);
    // Ends the source. The VI that was loaded from it, if any, forgets it.
    virtual MgErr Release(VirtualInstrument* loaded) = 0;

    // ---- Sources of many VIs. The VIs from GetFirstVI to the one before GetEndVI are selected one after the other.
    virtual uint32_t GetVICount() = 0;
    virtual uint32_t GetFirstVI() { return 0; }
    virtual uint32_t GetEndVI() { return GetVICount(); }
    virtual void SetCurrentVI(uint32_t index) = 0;
    virtual uint32_t GetCurrentVI() = 0;
    virtual const LinkIdentity* GetCurrentVIEntry(const LinkIdentity* fallback) = 0;
    virtual void PrepareLoadState(LoadState&) {}
    // Finds data that the image has prepared for the VI. They stay the source's.
    virtual MgErr QueryPreloadedData(uint32_t type, uint32_t part, void** data, bool* found) = 0;

    // ---- Versions. These functions answer load codes. loadable: whether this engine runs code that the version has
    // saved.
    virtual LoadCode CheckSavedVersion(int32_t id, bool* loadable, uint32_t* savedVersion) = 0;
    virtual LoadCode GetQXEditorVersionGivenQXAPIVersion(uint32_t apiVersion, uint32_t* version) = 0;
    virtual LoadCode GetObjVersion7(uint32_t fallback, uint32_t* version) = 0;
    virtual LoadCode GetObjVersion8(uint32_t fallback, uint32_t* version) = 0;
    virtual LoadCode GetCodeQXAPIVersion(int32_t id, uint32_t* version) = 0;
    virtual LoadCode GetCodeQXEditorVersion(uint32_t apiVersion, uint32_t* version) = 0;

    // ---- Resources
    virtual MgErr GetResource(uint32_t type, int32_t id, UHandle* data) = 0;  // the data stay the source's
    // File may be null.
    virtual MgErr GetNamedResource(uint32_t type, ConstPStr name, UHandle* data, uint32_t* file) = 0;
    virtual bool ResourceExists(uint32_t type, int32_t id) = 0;
    virtual bool HasHeapResource(uint32_t heapType, int32_t id) = 0;  // FPHP stands for any form
    virtual bool HasHelpFlag(int32_t id) = 0;
    virtual MgErr GetPathResource(uint32_t type, int32_t id, Path* path) = 0;
    virtual MgErr LoadImage(uint32_t type, int32_t id, int32_t* image, bool keepAll) = 0;
    MgErr GetTypeResource(PersistTDData& types, uint32_t type, int32_t id, TDImpPtr* out);

    // ---- Files, by numbers that may stand for several files in a row. 0: there is no such file.
    virtual uint32_t GetResFile() = 0;
    virtual uint32_t GetObjResFile() { return GetResFile(); }  // the file with the code
    virtual uint32_t GetResFileFor(uint32_t type, int32_t id) = 0;
    ResChain& GetResChainFor(uint32_t type, int32_t id);
    virtual VIResourceFile& GetVIResource() = 0;
    virtual RFReader& GetReader() = 0;  // throws when memory runs out
    virtual bool HasObjFile() { return false; }
    virtual bool IsObjFileExpected() { return false; }
    virtual bool IsFileOpen() = 0;
    virtual void Detach() = 0;  // releases the files, which stay open
    virtual void DisableExpansion() = 0;
    virtual MgErr GetSourceModDate(uint32_t* date) = 0;
    virtual Path GetPath() { return nullptr; }  // stays the source's; null when it has no file of its own
    // Finds the VI in memory that has the source's name; the identity gets that name.
    virtual VirtualInstrument* FindLoadedVI(LinkIdentity* identity) = 0;
    virtual bool LoadsEarlierVersions() { return false; }

protected:
    LoadInstrumentSource() = default;
};
