/*
 * Implements the descriptor for interfaces to data, whose only state beyond the base class is a
 * one-byte flag. Hash, equality, copies and saved records all take the flag into account after the
 * base class has done its part. RecordHasFlag decides from the version whether a record contains
 * the byte; size, writing and reading must all ask it, or the record's layout would no longer fit
 * its length.
 */
#include "tdcore/TDInterfaceToData.h"

#include <new>

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDTypeFactory.h"

static bool RecordHasFlag(uint32_t version) {
    return !VersionShouldMutateToCurrent(version, 0x10002237);
}

TD_ACCEPT(TDInterfaceToDataImp, InterfaceToData)

uint32_t TDInterfaceToDataImp::ComputeHash() const {
    // Flag 1 gives 1 ^ 1 = 0 and leaves the base hash alone; flag 0 gives 1, whose negation has
    // all bits set and inverts the hash.
    return TDImp::ComputeHash() ^ -static_cast<uint32_t>(m_interfaceFlag ^ 1);
}
bool TDInterfaceToDataImp::IsEqual(const TDImp& other) const {
    return this == &other || (TDImp::IsEqual(other) &&
                              m_interfaceFlag == static_cast<const TDInterfaceToDataImp&>(other).m_interfaceFlag);
}
TDImpPtr TDInterfaceToDataImp::MakeNew() const {
    return TDImpPtr(new (std::nothrow) TDInterfaceToDataImp);
}

void TDInterfaceToDataImp::MemberCheckOut(TDImp& target) const {
    TDImp::MemberCheckOut(target);
    static_cast<TDInterfaceToDataImp&>(target).m_interfaceFlag = m_interfaceFlag;
}
void TDInterfaceToDataImp::MemberCheckIn(TDImp& target) const {
    TDImp::MemberCheckIn(target);
    static_cast<TDInterfaceToDataImp&>(target).m_interfaceFlag = m_interfaceFlag;
}

MgErr TDInterfaceToDataImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    *size += RecordHasFlag(writer.GetVersion());
    return TDImp::FlatTDSize(size, writer, index);
}
MgErr TDInterfaceToDataImp::WriteTDBody(TDDataWriter& writer) const {
    if (const MgErr err = TDImp::WriteTDBody(writer)) return err;
    if (RecordHasFlag(writer.GetVersion())) writer.WriteUInt8(m_interfaceFlag);
    return writer.Status();
}
MgErr TDInterfaceToDataImp::ReadTDBody(TDDataReader& reader) {
    if (const MgErr err = TDImp::ReadTDBody(reader)) return err;
    // Records without the byte count as flag 1, and nothing is read for them. Otherwise only a
    // byte of 1 gives 1; a 2 becomes 0.
    m_interfaceFlag = !RecordHasFlag(reader.GetVersion()) || reader.ReadUInt8() == 1;
    return reader.Status();
}

MgErr TDInterfaceToDataImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void*, void*, uint32_t) const {
    // Succeeds without touching either address, as these values have no bytes.
    if (destinationType.IsInterfaceToData()) return kErrNone;
    DbgMsg(kDWarn) << "TDInterfaceToDataImp::CopyDataConvert: Currently cannot convert interface type to non void type";
    return kErrBadArg;
}

uint32_t TDInterfaceToDataImp::CmpTD(const TDImp& other, uint32_t, uint32_t) const {
    if (!other.IsInterfaceToData()) return kTDDifferent;
    return m_interfaceFlag != static_cast<const TDInterfaceToDataImp&>(other).m_interfaceFlag;
}

void RegisterInterfaceToDataFactory() {
    class Factory final : public TDTypeFactory {
        TDImpPtr Create(TDDataReader&, uint16_t, MgErr* error) override {
            TDImpPtr type(new (std::nothrow) TDInterfaceToDataImp);
            *error = type ? kErrNone : kErrNoMemory;
            return type;
        }
    };
    static Factory factory;
    RegisterTypeFactory(kTCInterfaceToData, &factory);
}
