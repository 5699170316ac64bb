/*
 * Restores the references that a panel holds to other files, binds them for clones and drops them
 * with the panel. LoadPanelLinks reads the tags from FPEx, then rebuilds the references from LIfp
 * in the VI's panel link object. BindPanelLinks goes through the master's references for a clone,
 * and UnlinkPanel removes the link object.
 */
#include "panel/PanelLinks.h"

#include <vector>

#include "linker/CloseOperation.h"
#include "linker/HeapLinkRefs.h"
#include "linker/LinkInfo.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "mgcore/BinData.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "tdcore/QXData.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

// Reads the resource FPEx: u32 count, and a number for each reference.
static MgErr ReadTags(RFReader& file, int32_t id, std::vector<uint32_t>* tags) {
    const uint8_t* bytes;
    uint32_t size;
    if (file.GetPtr(FourCC("FPEx"), id, &bytes, &size)) return kErrNone;
    MemInputBuf buffer(bytes, size);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    const uint32_t count = in.ReadUInt32();
    // Bounds the loop before it fills memory: in a resource of 12 bytes, a count above 3 is
    // refused.
    if (count > size / sizeof(uint32_t)) return kErrPastEnd;
    for (uint32_t i = 0; i < count; i++) tags->push_back(in.ReadUInt32());
    return in.Status();
}

MgErr LoadPanelLinks(VirtualInstrument& vi, RFReader& file, int32_t id) {
    const uint8_t* bytes;
    uint32_t size;
    if (file.GetPtr(FourCC("LIfp"), id, &bytes, &size)) return kErrNone;
    return TryMgErr([&]() -> MgErr {
        std::vector<uint32_t> tags;
        // The tags come first, so that a bad FPEx returns before a link object is created.
        if (MgErr err = ReadTags(file, id, &tags)) return err;
        const LoadStateScope load(vi.Identity(), kLoadQuietly | kLoadSearchesNot);
        // A link object that the VI has already is reused, so a second one isn't created.
        LinkObj* links = FindHeapLinkObj(vi, kPanelLink);
        MgErr err = kErrNone;
        if (!links) links = CreateHeapLinkObj(&err, vi, kPanelLink, vi.Identity(), &load.Get());
        if (!links) return err;
        VISettingsRecord& settings = vi.Settings();
        TMTypeList* const known = settings.sharedTypes ? settings.sharedTypes.get() : &settings.types;
        PersistTDData types(known, ContextOfVI(&vi), settings.fileVersion);
        MemInputBuf buffer(bytes, size);
        QXDataReader reader(&types, &buffer, GetSwappingEndianizer(), QXDataReader::kFromFile);
        return UnflattenLinkRefs(*links, reader, tags, &load.Get());
    });
}

void BindPanelLinks(VirtualInstrument& clone) {
    const LinkObj* const links = FindHeapLinkObj(*clone.GetMasterVI(), kPanelLink);
    if (!links) return;
    LinkRefWalk walk;
    walk.refs = links->GetHeldLinkRefs();
    // The loop goes by index and asks for the size in each round, so it holds no iterator that a
    // change to walk.refs during BindPanel could spoil.
    for (size_t i = 0; i < walk.refs.size(); i++)
        if (LinkRef* const ref = walk.refs[i]; ref && ref->IsKindOf(kHeapToAnything))
            static_cast<HeapLinkRef*>(ref)->BindPanel(clone);
}

void UnlinkPanel(VirtualInstrument& vi) {
    HeapLinkObj* const links = FindHeapLinkObj(vi, kPanelLink);
    if (!links) return;
    // The refees are asked to close before Remove(), since they are reached through the references
    // that links holds.
    for (const LinkRef* const ref : links->GetHeldLinkRefs())
        if (ref->KeepsRefee() && ref->GetRefee() && ref->GetRefee()->GetRealLinkObj())
            RequestDeferredClose(*ref->GetRefee()->GetRealLinkObj());  // without memory it isn't closed
    links->Remove();
}
