#include "saveload/ConPaneFromFile.h"

#include "linker/LinkIdentity.h"
#include "mgcore/QXExcept.h"
#include "saveload/LoadInstrument.h"
#include "saveload/LoadInstrumentSource.h"
#include "typedesc/TypeUtilities.h"
#include "vi/SaveRecord.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

static TDImpPtr ReadFrom(LoadInstrumentSource& source, uint32_t version, uint64_t context, int32_t id, bool isOfCode) {
    const ConsolidatedTypeLoader::Options options{context, version, isOfCode};
    ConsolidatedTypeLoader types(source.GetResChainFor(FourCC("VCTP"), id), id, options);
    if (types.Error()) return {};
    for (const uint32_t type : {FourCC("CONP"), FourCC("CPD2")}) {
        TDImpPtr pane;
        if (!source.GetTypeResource(types.Persist(), type, id, &pane)) return pane;
    }
    return {};
}

TDImpPtr ReadConPaneTypeFromSource(LoadInstrumentSource& source, uint64_t context, int32_t id) {
    uint32_t version;
    if (source.HasObjFile() && !source.GetObjVersion7(0, &version))
        if (const TDImpPtr pane = ReadFrom(source, version, context, id, true)) return pane;
    if (GetSavedVersion(id, source.GetResChainFor(kSaveRecord, id), &version) != kInSaveRecord) return {};
    return ReadFrom(source, version, context, id, false);
}

TDImpPtr GetVIConPaneTDRFromFile(uint64_t context, Path path) {
    TDImpPtr pane;
    TryMgErr([&] {
        const LinkIdentity identity = LinkIdentity::InitFromPath(path, context);
        if (identity.IsNull() || !FIsAbsPath(path)) return;
        if (const VirtualInstrument* const vi = FindMasterVIByIdentity(identity)) {
            pane = vi->Settings().conPaneType;
            return;
        }
        LoadInstrumentSource* source = nullptr;
        if (LoadInstrumentSource::Create(&source, identity)) return;
        const struct Closing {
            LoadInstrumentSource* one;
            ~Closing() { ReleaseLoadSource(&one); }
        } closing{source};
        LinkIdentity found = identity;  // its libraries are part of its name
        const VirtualInstrument* const vi = source->FindLoadedVI(&found);
        pane = vi ? vi->GetMasterVI()->Settings().conPaneType : ReadConPaneTypeFromSource(*source, context);
    });
    return pane;
}
