#include "saveload/LoadInstrumentSource.h"

#include <new>

#include "archives/OpenArchives.h"
#include "linker/FileLocator.h"
#include "mgcore/ResFile.h"
#include "mgcore/ResourceManager.h"
#include "saveload/LoadInstrument.h"
#include "tdcore/TD80ReadWrite.h"
#include "vi/SaveRecord.h"

LoadInstrumentSource::~LoadInstrumentSource() {
    CloseArchive(m_file, 0);
}

ResChain& LoadInstrumentSource::GetResChain() const {
    return *FindResChain(m_file);
}

LoadCode LoadInstrumentSource::CheckSavedVersion(uint32_t* savedVersion) const {
    *savedVersion = 0;
    return GetSavedVersion(0, GetResChain(), savedVersion) == kInSaveRecord ? SavedVersionLoadCode(*savedVersion)
                                                                            : kLoadOlderVersion;
}

bool LoadInstrumentSource::ResourceExists(uint32_t type) const {
    int32_t has = 0;
    return !GetResChain().Has(type, 0, &has) && has;
}

MgErr LoadInstrumentSource::GetResource(uint32_t type, UHandle* data) const {
    return RGet(m_file, type, 0, data);
}

MgErr LoadInstrumentSource::GetTypeResource(PersistTDData& types, uint32_t type, TDImpPtr* out) const {
    const MgErr err = UnFlattenOneTypeFromResource(types, 0, m_file, type, out);
    return !err && !*out ? MgErr{kErrPastEnd} : err;
}

MgErr LocateVISource(LinkIdentity* identity, uint32_t, LoadState& load, LoadInstrumentSource** source) {
    ResFileLocator locator(*identity, load);
    const MgErr err = locator.Locate();
    load.locatedHow = locator.GetHow();
    if (err) return err;
    const uint32_t file = locator.TakeResFile();
    *source = new (std::nothrow) LoadInstrumentSource(file);
    if (!*source) {
        CloseArchive(file, 0);
        return kErrNoMemory;
    }
    *identity = locator.GetFound();
    return kErrNone;
}

void ReleaseLoadSource(LoadInstrumentSource** source) {
    delete std::exchange(*source, nullptr);
}
