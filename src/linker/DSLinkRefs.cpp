/*
 * Keeps pointers inside data spaces in step with the links they stand for. Each reference has a
 * list of offsets, and the PatchOffset of its type writes the pointer there: the refee's data
 * space or, for calls by reference, the reference itself. AfterPatch, AddOffsets and RemoveOffset
 * go through the refer's data space and its parallel ones, while BindClone and ReleaseClone treat
 * a single clone, using the references of its master. The readers at the end make references from
 * saved data, or merge the offsets into one that exists already.
 */
#include "linker/DSLinkRefs.h"

#include <algorithm>

#include "execsys/DataSpace.h"
#include "linker/LinkInfo.h"
#include "linker/LinkSaveInfo.h"
#include "linker/ScriptLinks.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"

static bool Has(const std::vector<int32_t>& offsets, int32_t offset) {
    return std::find(offsets.begin(), offsets.end(), offset) != offsets.end();
}

DataSpace* DataSpaceLinkRef::GetDataSpace() const {
    return GetRefer().GetType() == kDataSpaceLink ? &static_cast<DSLinkObj&>(GetRefer()).GetDataSpace() : nullptr;
}

void* DataSpaceLinkRef::PlaceAt(DataSpace& dataSpace, int32_t offset, uint32_t size) const {
    // The callee of a proxy lies in the header and is open to DSDS references alone. Any other
    // offset must be a multiple of the pointer's alignment: with 8 bytes, 24 will do and 28 won't.
    // A refused offset gives a warning and null.
    const bool isOfProxy = offset == offsetof(DSHeader, calleeOfProxy) && GetType() == FourCC("DSDS");
    const bool isValue =
        offset >= 0 && !(offset % alignof(void*)) && dataSpace.HasPlainPlace(static_cast<uint32_t>(offset), size);
    if (isOfProxy || isValue) return reinterpret_cast<uint8_t*>(dataSpace.Header()) + offset;
    DbgMsg(kDWarn) << "patching " << GetType() << " at bad offset(" << GetRefer().GetIdentity() << ","
                   << DbgFmtHex("0x%08x", static_cast<uint32_t>(offset)) << ") with DS(" << GetIdentity() << ")";
    return nullptr;
}

MgErr DataSpaceLinkRef::AfterPatch(LinkObj*) {
    for (DataSpace* space = GetDataSpace(); space; space = space->NextParallel())
        for (const int32_t offset : m_offsets) PatchOffset(*space, offset);
    return kErrNone;
}

void DataSpaceLinkRef::AddOffsets(const std::vector<int32_t>& offsets) {
    for (const int32_t offset : offsets) {
        // A known offset is skipped, as it has been patched before. A new one is patched at once
        // in the parallel data spaces, too, without waiting for AfterPatch.
        if (Has(m_offsets, offset)) continue;
        m_offsets.push_back(offset);
        for (DataSpace* space = GetDataSpace(); space; space = space->NextParallel()) PatchOffset(*space, offset);
    }
}

// True when no offset is left: Dispose has then been called, and the caller must not use the
// reference again.
bool DataSpaceLinkRef::RemoveOffset(int32_t offset) {
    if (std::erase(m_offsets, offset))
        for (DataSpace* space = GetDataSpace(); space; space = space->NextParallel())
            if (void** slot = SlotAt(*space, offset)) *slot = nullptr;
    if (!m_offsets.empty()) return false;
    Dispose();
    return true;
}

template <class Visit>
void DataSpaceLinkRef::ForEachOffset(DataSpace& clone, Visit visit) {
    const DSLinkObj* const links = FindDSLinkObj(*clone.Master());
    if (!links) return;
    for (LinkRef* const ref : links->GetHeldLinkRefs()) {
        // DSDS references are passed over, so BindClone and ReleaseClone leave those slots of a
        // clone alone.
        if (!ref->IsKindOf(FourCC("DSLR")) || ref->GetType() == FourCC("DSDS")) continue;
        auto& its = static_cast<DataSpaceLinkRef&>(*ref);
        for (const int32_t offset : its.m_offsets) visit(its, offset);
    }
}
void DataSpaceLinkRef::BindClone(DataSpace& clone) {
    ForEachOffset(clone, [&](DataSpaceLinkRef& ref, int32_t offset) { ref.PatchOffset(clone, offset); });
}
void DataSpaceLinkRef::ReleaseClone(DataSpace& clone) {
    ForEachOffset(clone, [&](DataSpaceLinkRef& ref, int32_t offset) { ref.ReleaseOffset(clone, offset); });
}

void DataSpaceLinkRef::MergeFrom(LinkRef& other) {
    AddOffsets(static_cast<DataSpaceLinkRef&>(other).m_offsets);  // both are of the same type
}

void DSToDSLinkRef::MergeFrom(LinkRef& other) {
    DataSpaceLinkRef::MergeFrom(other);
    const std::vector<int32_t>& theirs = static_cast<DSToDSLinkRef&>(other).m_cloneOffsets;
    m_cloneOffsets.insert(m_cloneOffsets.end(), theirs.begin(), theirs.end());
}

DSToDSLinkRef* DSToDSLinkRef::Create(MgErr* err, const LinkIdentity& refee, DSLinkObj& refer, int32_t offset) {
    auto* ref = static_cast<DSToDSLinkRef*>(FindHeldLinkRef(refer, refee, FourCC("DSDS")));
    *err = TryMgErr([&] {
        // A further call to the same callee adds its offset to the existing reference. AddOffsets
        // patches it, so no Load is needed.
        if (ref) return ref->AddOffsets({offset});
        ref = new DSToDSLinkRef(refee, refer, {offset});
        ref->Load(nullptr);
    });
    return *err ? nullptr : ref;
}

void DSToDSLinkRef::PatchOffset(DataSpace& dataSpace, int32_t offset) {
    void** const slot = SlotAt(dataSpace, offset);
    if (!slot) return;
    DataSpace* const callee = GetRefee() ? &static_cast<DSLinkObj*>(GetRefee())->GetDataSpace() : nullptr;
    // A slot that points to one of the callee's parallel data spaces is left as it is. With the
    // chain D0, D1, D2, a slot with D1 keeps it, and one with something else gets D0. Without a
    // refee it becomes null.
    for (const DataSpace* clone = callee; clone; clone = clone->NextParallel())
        if (*slot == clone) return;
    *slot = callee;
}

void DSToStaticVILinkRef::PatchOffset(DataSpace& dataSpace, int32_t offset) {
    if (void** slot = SlotAt(dataSpace, offset))
        *slot = GetRefee() ? &static_cast<DSLinkObj*>(GetRefee())->GetDataSpace() : nullptr;
}

DSToCallByRefLinkRef::DSToCallByRefLinkRef(const LinkIdentity& identity, LinkObj& refer,
                                           const std::vector<int32_t>& offsets)
    : DataSpaceLinkRef(identity, refer, {}) {
    // Added here and not passed to the base class, because AddOffsets calls PatchOffset, and a
    // virtual call reaches this class's version only once the base class is constructed. The slots
    // can be filled before a load, since they don't depend on the refee.
    AddOffsets(offsets);
}
void DSToCallByRefLinkRef::PatchOffset(DataSpace& dataSpace, int32_t offset) {
    if (void** slot = SlotAt(dataSpace, offset)) *slot = this;
}

namespace {

// Makes a reference, or gives its offsets to one that exists already.
template <class Ref>
MgErr MakeOrMerge(LinkObj& refer, const OffsetLinkSaveInfo& saved, uint32_t type, LoadState* load) {
    return TryMgErr([&] {
        if (!IsRedundant(refer, saved.refee, type)) return (new Ref(saved.refee, refer, saved.offsets))->Load(load);
        static_cast<Ref*>(FindHeldLinkRef(refer, saved.refee, type))->AddOffsets(saved.offsets);
    });
}

MgErr ReadDSToDS(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    DSToDSLinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    return TryMgErr([&] {
        if (IsRedundant(refer, saved.refee, FourCC("DSDS"))) {
            auto* const known = static_cast<DSToDSLinkRef*>(FindHeldLinkRef(refer, saved.refee, FourCC("DSDS")));
            // An existing reference takes the clone offsets even when no offsets were saved; a new
            // one isn't made then. In both cases they are set before AddOffsets or Load is called.
            known->SetCloneOffsets(std::move(saved.cloneOffsets));
            known->AddOffsets(saved.offsets);
        } else if (!saved.offsets.empty()) {
            auto* const ref = new DSToDSLinkRef(saved.refee, refer, std::move(saved.offsets));
            ref->SetCloneOffsets(std::move(saved.cloneOffsets));
            ref->Load(load);
        }
    });
}

template <class Ref>
MgErr ReadOffsetRef(QXDataReader& reader, uint32_t type, LinkObj& refer, LoadState* load) {
    OffsetLinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    return saved.offsets.empty() ? kErrNone : MakeOrMerge<Ref>(refer, saved, type, load);
}
MgErr ReadDSToStaticVI(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    return ReadOffsetRef<DSToStaticVILinkRef>(reader, FourCC("DSSV"), refer, load);
}
MgErr ReadDSToCallByRef(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    return ReadOffsetRef<DSToCallByRefLinkRef>(reader, FourCC("DSCB"), refer, load);
}
MgErr ReadDSToScript(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    return ReadOffsetRef<DSToScriptLinkRef>(reader, FourCC("DSSC"), refer, load);
}

MgErr ReadDSToCIN(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    DSToCINLinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    // Unlike ReadOffsetRef, this makes a reference even without offsets. Only the part of saved
    // that is an OffsetLinkSaveInfo is used.
    return MakeOrMerge<DSToCINLinkRef>(refer, saved, FourCC("DSCN"), load);
}

const LinkRefTypeRegistration gCalls(FourCC("DSDS"), ReadDSToDS), gStatic(FourCC("DSSV"), ReadDSToStaticVI),
    gByReference(FourCC("DSCB"), ReadDSToCallByRef), gScripts(FourCC("DSSC"), ReadDSToScript),
    gCodeNodes(FourCC("DSCN"), ReadDSToCIN);

}  // namespace
