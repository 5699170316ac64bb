/*
 * Finds the connector pane type of a VI with as little loading as possible.
 * GetVIConPaneTDRFromFile first asks for a VI in memory under the given identity, then opens the
 * file and asks again with what the file tells. Only then does it read the pane from the file's
 * type resources. A pane that IsTrusted rejects is replaced by that of the VI, which is loaded
 * briefly for this.
 */
#include "saveload/ConPaneFromFile.h"

#include "linker/CloseOperation.h"
#include "linker/LinkIdentity.h"
#include "linker/LoadState.h"
#include "linker/VILoad.h"
#include "mgcore/QXExcept.h"
#include "saveload/Above.h"
#include "saveload/LoadInstrument.h"
#include "saveload/LoadInstrumentSource.h"
#include "typedesc/TypeUtilities.h"
#include "vi/SaveRecord.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

static const TDImpPtr& PaneOf(const VirtualInstrument& vi, bool preferCPC2) {
    // The settings of the master VI hold the pane, so other instances give the same answer.
    const VISettingsRecord& settings = vi.GetMasterVI()->Settings();
    return preferCPC2 && settings.interfaceType ? settings.interfaceType : settings.conPaneType;
}

static TDImpPtr ReadFrom(LoadInstrumentSource& source, uint32_t version, uint64_t context, int32_t id, bool isOfCode,
                         bool preferCPC2) {
    const ConsolidatedTypeLoader::Options options{context, version, isOfCode};
    ConsolidatedTypeLoader types(source.GetResChainFor(FourCC("VCTP"), id), id, options);
    if (types.Error()) return {};
    // The order is the preference: the first type that can be read wins, and CPC2 is passed over
    // unless the caller asked for it.
    for (const uint32_t type : {FourCC("CPC2"), FourCC("CONP"), FourCC("CPD2")}) {
        TDImpPtr pane;
        if (type == FourCC("CPC2") && !preferCPC2) continue;
        if (!source.GetTypeResource(types.Persist(), type, id, &pane)) return pane;
    }
    return {};
}

TDImpPtr ReadConPaneTypeFromSource(LoadInstrumentSource& source, uint64_t context, int32_t id, bool preferCPC2) {
    uint32_t version;
    // The compiled file is tried first, with the version of its code. It is left out for
    // preferCPC2, which goes straight to the save record's version.
    if (!preferCPC2 && source.HasObjFile() && !source.GetObjVersion7(0, &version))
        if (const TDImpPtr pane = ReadFrom(source, version, context, id, true, false)) return pane;
    if (GetSavedVersion(id, source.GetResChainFor(kSaveRecord, id), &version) != kInSaveRecord) return {};
    return ReadFrom(source, version, context, id, false, preferCPC2);
}

// False for panes with tag refnums from versions that saved other types for these than the loaded VI has.
static bool IsTrusted(const TDImpPtr& pane, LoadInstrumentSource& source) {
    uint32_t version = 0;
    GetSavedVersion(0, source.GetResChainFor(kSaveRecord, 0), &version);
    // Two closed ranges of versions are meant: 0x8210000, for instance, lies between them, so its
    // panes are taken as they are.
    const bool isOfThem = version <= 0x8208003 || (version >= 0x8212000 && version <= 0x8502031);
    return !isOfThem || !pane.IsFunction() || !TDContainsTagRefnum(pane);
}
static TDImpPtr PaneOfLoaded(const LinkIdentity& identity, bool preferCPC2) {  // null when the VI can't be loaded
    constexpr uint64_t kOnlyToLook = kLoadRunsNot | kLoadWithoutProgress | kLoadActivatesNot | kLoadFailsSilently |
                                     kLoadKeepsSource | kLoadNeedsPanel;
    const AutoCloseOperation closing;
    MgErr err = kErrNone;
    bool wasInMemory = false;
    VirtualInstrument* const vi = LoadVIByIdentity(identity, kOnlyToLook, &err, &wasInMemory);
    if (!vi) return {};
    // Copied before the VI is closed, since PaneOf gives a reference into the VI's settings.
    const TDImpPtr pane = PaneOf(*vi, preferCPC2);
    // A VI that was in memory before belongs to others and stays open.
    if (!wasInMemory) TryClose(*vi);
    return pane;
}

TDImpPtr GetVIConPaneTDRFromFile(uint64_t context, Path path, bool preferCPC2) {
    // Lives outside the lambda, so each early return leaves null or the pane found so far.
    TDImpPtr pane;
    TryMgErr([&] {
        const LinkIdentity identity = LinkIdentity::InitFromPath(path, context);
        if (identity.IsNull() || !FIsAbsPath(path)) return;
        if (const VirtualInstrument* const vi = FindMasterVIByIdentity(identity)) {
            pane = PaneOf(*vi, preferCPC2);
            return;
        }
        OwnLoadSource opened;
        if (LoadInstrumentSource::Create(&opened.its, identity)) return;
        LoadInstrumentSource& source = *opened.its;
        LinkIdentity found = identity;  // gets the names of the VI's libraries
        const VirtualInstrument* const vi = source.FindLoadedVI(&found);
        pane = vi ? PaneOf(*vi, preferCPC2) : ReadConPaneTypeFromSource(source, context, 0, preferCPC2);
        if (vi || IsTrusted(pane, source)) return;
        // If the VI can't be loaded, the pane from the file is still the answer.
        if (const TDImpPtr loaded = PaneOfLoaded(found, preferCPC2)) pane = loaded;
    });
    return pane;
}
