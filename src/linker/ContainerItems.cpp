/*
 * Finds and removes the references that a VI and its panel hold to items inside containers, and
 * reads their saved forms. A panel's reference is paired with one of the VI by identity and name,
 * so that removing the first can remove the second. Each saved form reads its base form and then
 * its own data, in the order of the file. The readers registered at the end use these forms only
 * to get past data that isn't kept.
 */
#include "linker/ContainerItems.h"

#include "linker/LinkInfo.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "vi/VI.h"

bool VIToContainerItemLinkRef::IsKindOf(uint32_t type) const {
    return type == kVIToContainerItem || type == kVIToAnything || LinkRef::IsKindOf(type);
}

VIToContainerItemLinkRef* FindVIToCItemRef(const std::vector<LinkRef*>& list, const LinkIdentity& identity,
                                           const std::string& name) {
    for (LinkRef* const ref : list) {
        if (!ref->IsKindOf(kVIToContainerItem) || !ref->GetIdentity().Matches(identity)) continue;
        auto* const its = static_cast<VIToContainerItemLinkRef*>(ref);
        if (its->GetItemName() == name) return its;
    }
    return nullptr;
}

bool HeapToContainerItemLinkRef::RemoveRef(int32_t uid) {
    // RemoveObject may dispose of this reference, so all that the search needs is taken before it,
    // and no member is used after it.
    const LinkIdentity identity = GetIdentity();
    const std::string name = GetItemName();
    const VirtualInstrument* const vi = GetRefer().GetVI();
    if (!RemoveObject(uid)) return false;
    LinkRef* const its = vi && vi->linkObj ? FindVIToCItemRef(vi->linkObj->GetHeldLinkRefs(), identity, name) : nullptr;
    if (its) its->Dispose();
    return true;
}

// The data of every reference | text | text | the type as a GUID in braces, or an empty text.
MgErr BaseToCItemSaveInfo::Read(QXDataReader& reader, const LinkObj& refer) {
    if (const MgErr err = LinkSaveInfo::Read(reader, refer)) return err;
    return TryMgErr([&]() -> MgErr {
        std::string type;
        for (std::string* const text : {&first, &second, &type}) {
            reader.ReadLStrString(*text);
            if (const MgErr err = reader.Status()) return err;
        }
        // An empty text leaves itemType at its default, and a text that isn't a GUID ends the
        // reading with kErrPastEnd.
        const std::wstring wide(type.begin(), type.end());
        return !type.empty() && zd::pemso::GuidFromWideCStr(wide.c_str(), &itemType) ? kErrPastEnd : kErrNone;
    });
}

// As BaseToCItemSaveInfo | i32 count | as many numbers; none for a negative count.
MgErr HeapToCItemSaveInfo::Read(QXDataReader& reader, const LinkObj& refer) {
    if (const MgErr err = BaseToCItemSaveInfo::Read(reader, refer)) return err;
    return TryMgErr([&]() -> MgErr {
        const int32_t count = reader.ReadInt32();
        if (const MgErr err = reader.Status()) return err;
        if (count <= 0) return kErrNone;
        // Checked before resize, so that a wrong count doesn't decide how much is allocated:
        // 1,000,000,000 would take 4 GB.
        if (!reader.CheckCount(static_cast<size_t>(count), sizeof(uint32_t))) return reader.Status();
        objects.resize(static_cast<size_t>(count));
        for (uint32_t& object : objects) object = reader.ReadUInt32();
        return reader.Status();
    });
}

// References to items of a project that only editors follow. They are read and dropped.
namespace {
template <class SaveInfo>
MgErr ReadProjectItemRef(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState*) {
    SaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    // Read only to move the reader past it.
    reader.ReadBool();
    return reader.Status();
}
const LinkRefTypeRegistration gOfVIs(FourCC("XVPR"), ReadProjectItemRef<BaseToCItemSaveInfo>),
    gOfHeaps(FourCC("XHPR"), ReadProjectItemRef<HeapToCItemSaveInfo>);
}  // namespace
