#include "UDClass/VIToClassRefs.h"

#include <algorithm>

#include "UDClass/UDClassAPILinkObj.h"
#include "UDClass/UDClassLibrary.h"
#include "execsys/DataSpace.h"
#include "execsys/Reservations.h"
#include "linker/LinkInfo.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDFunction.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

static constexpr uint32_t kVIToInterface = FourCC("VIPI"), kVIToReferencedData = FourCC("RVPI");

static void SkipIdentity(QXDataReader& reader) {
    QualifiedName name;
    AutoPath path;
    if (const MgErr err = name.Unflatten(reader)) reader.SetStatus(err);
    reader.ReadPath(path.Var());
}
// As many as the data can hold.
static uint32_t ReadCount(QXDataReader& reader, size_t leastSize) {
    const uint32_t count = reader.ReadUInt32();
    return reader.CheckCount(count, leastSize) ? count : 0;
}

// What every reference begins with, which names the item in the class, and the path of the class | padding to 4 |
// 4 u16 version | bool: the refer is a member | bool: it may use the item | u8 mode | i32 size, and a type |
// u32 relations: an identity and a bool each | bool | u32 classes: an identity and u32 parents, an identity each
MgErr ClassLinkSaveInfo::Read(QXDataReader& reader, const LinkObj& refer) {
    if (const MgErr err = LinkSaveInfo::Read(reader, refer)) return err;
    return TryMgErr([&]() -> MgErr {
        reader.Align(4);
        for (uint16_t& part : version) part = reader.ReadUInt16();
        reader.ReadBool();
        reader.ReadBool();
        mode = reader.ReadUInt8();
        const int32_t size = reader.ReadInt32();
        if (const MgErr err = reader.Status()) return err;
        if (size < 0 || size_t(size) > reader.BytesLeft()) return kErrBadFlattened;
        std::string bytes(size_t(size), '\0');
        reader.ReadBytes(bytes.data(), bytes.size());
        if (!bytes.empty()) {
            MemInputBuf in(bytes.data(), bytes.size());
            QXDataReader own(&in, reader.GetVersion(), refer.GetIdentity().GetContext(), GetSwappingEndianizer());
            type = own.ReadTD();
        }
        if (!VersionShouldMutateToCurrent(reader.GetVersion(), 0x16002019)) {
            for (uint32_t left = ReadCount(reader, 5); left && !reader.Status(); left--)
                SkipIdentity(reader), reader.ReadBool();
            reader.ReadBool();
        }
        if (!VersionShouldMutateToCurrent(reader.GetVersion(), 0x20002092))
            for (uint32_t left = ReadCount(reader, 8); left && !reader.Status(); left--) {
                SkipIdentity(reader);
                for (uint32_t parents = ReadCount(reader, 4); parents && !reader.Status(); parents--)
                    SkipIdentity(reader);
            }
        return reader.Status();
    });
}

bool VIToUDClassAPILinkRef::IsKindOf(uint32_t type) const {
    const bool isOfVI = m_type == kVIToInterface || m_type == kVIToReferencedData;
    return (isOfVI && (type == kVIToInterface || type == kVIToAnything)) || LinkRef::IsKindOf(type);
}

LinkObj* VIToUDClassAPILinkRef::LoadRefee(LoadState& load, MgErr* err) {
    return LoadUDClassAPILinkObj(err, GetIdentity(), load);
}

// Methods are called as other VIs are: so they are reserved with the caller. One that comes while the caller runs must
// be reserved as often.
static void AddCallee(VirtualInstrument& caller, VirtualInstrument& method) {
    if (caller.Settings().callees.Find(&method) >= 0) return;
    if (const MgErr err = LinkVIs(caller, method)) {
        DbgOutVI(DbgMsg(kDWarn) << "nobody knows that it calls a method (" << err << "): ", &caller);
        return;
    }
    for (uint32_t count = caller.Execution().ReservedCount(); count; count--) ReserveUnreserveVI(&method, true);
    const DataSpace* const memory = caller.Execution().DataBlock();
    if (!memory || FunctionFirstDynamicInput(method.Settings().interfaceType) == 0xFFFF) return;
    for (int32_t count = memory->Header()->reservationCount; count > 0; count--)
        ReserveUnreserveDS(method.Execution().DataBlock(), true);
}

void VIToUDClassAPILinkRef::TakeRefee() {
    const auto* const interface = static_cast<const UDClassAPILinkObj*>(GetRefee());
    VirtualInstrument* const vi = GetRefer().GetVI();
    if (!interface || !vi || GetRefer().GetRealLinkObj() != &GetRefer()) return;
    const VirtualInstrument* const member = interface->GetMemberVI();
    const TDImpPtr now = member ? member->Settings().interfaceType : TDImpPtr();
    constexpr uint32_t kSameTerminals = 0x48201;
    if (m_savedType && now && m_savedType.CmpTD(now, kSameTerminals))
        NotifyVIOfChangedLink(*vi, "VIToUDClassAPILinkRef::PatchCore", GetIdentity());
    const std::vector<VirtualInstrument*> methods = interface->GetImplementations();
    if (std::find(methods.begin(), methods.end(), vi) != methods.end()) return;  // a method that calls its like
    for (VirtualInstrument* const method : methods) AddCallee(*vi, *method);
}
MgErr VIToUDClassAPILinkRef::AfterPatch(LinkObj*) {
    TakeRefee();
    return kErrNone;
}
MgErr VIToUDClassAPILinkRef::RefeeChanged() {
    TakeRefee();
    return kErrNone;
}

namespace {

MgErr Make(const ClassLinkSaveInfo& saved, uint32_t type, LinkObj& refer, LoadState* load) {
    if (FindLinkRef(refer.GetHeldLinkRefs(), saved.refee, type)) return kErrNone;
    return TryMgErr([&] { (new VIToUDClassAPILinkRef(saved.refee, refer, type, saved.type))->Load(load); });
}
template <char a, char b>
MgErr ReadOfVI(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    ClassLinkSaveInfo saved;
    const MgErr err = saved.Read(reader, refer);
    return err ? err : Make(saved, FourCC({a, b, 'P', 'I', 0}), refer, load);
}
// Behind that, padding to 4 | i32 count | the objects that have such values: i32 each. The panel finds them itself.
template <char a, char b>
MgErr ReadOfHeap(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    ClassLinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    reader.Align(4);
    const int32_t count = reader.ReadInt32();
    if (!reader.CheckCount(size_t(std::max(count, 0)), 4)) return reader.Status();
    reader.ReadBytes(nullptr, size_t(std::max(count, 0)) * 4);
    const MgErr err = reader.Status();
    return err ? err : Make(saved, FourCC({a, b, 'P', 'I', 0}), refer, load);
}

const LinkRefTypeRegistration gOfVIs(kVIToInterface, ReadOfVI<'V', 'I'>),
    gOfReferences(kVIToReferencedData, ReadOfVI<'R', 'V'>), gOfPanels(FourCC("FPPI"), ReadOfHeap<'F', 'P'>),
    gOfData(FourCC("DDPI"), ReadOfHeap<'D', 'D'>), gOfDiagrams(FourCC("DOPI"), ReadOfHeap<'D', 'O'>),
    gOfHeaps(FourCC("HOPI"), ReadOfHeap<'H', 'O'>), gOfReferencedData(FourCC("VRPI"), ReadOfHeap<'V', 'R'>),
    gOfCasts(FourCC("TCPI"), ReadOfHeap<'T', 'C'>);

}  // namespace
