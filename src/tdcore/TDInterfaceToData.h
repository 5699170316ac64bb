// The type of interfaces to data. Such interfaces aren't data themselves, and their values have no size.
#pragma once
#include "tdcore/TDImp.h"
#include "tdcore/TDImpPtr.h"

// Descriptors with equal base parts still differ when their flags differ, so whatever copies or
// compares this type must include the flag.
class TDInterfaceToDataImp final : public TDImp {
public:
    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCInterfaceToData; }
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    TDImpPtr MakeNew() const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    uint32_t DataSize(const ITargetPlatformAlignment*) const override { return 0; }
    bool IsValid() const override { return false; }
    uint32_t ShapeCode(uint32_t) const override { return 1; }
    // There are no bytes to copy, so this succeeds at once. TDImpPtr::CopyData still refuses null
    // addresses before it gets here.
    MgErr CopyData(const void*, void*, uint32_t, uint64_t) const override { return kErrNone; }
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    void Accept(ITDVisitor& visitor) override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool IsInterfaceToData() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsInterfaceToData(); }

    uint8_t GetInterfaceFlag() const { return m_interfaceFlag; }  // for users of the type
    void SetInterfaceFlag(uint8_t flag) {
        // ComputeHash mixes in the flag, so a hash kept from before the change would no longer
        // fit.
        ClearHash();
        m_interfaceFlag = flag;
    }

private:
    // The same value that ReadTDBody assumes for records without the byte, so new descriptors and
    // those from such records agree.
    uint8_t m_interfaceFlag = 1;
};

void RegisterInterfaceToDataFactory();  // called when the type manager starts
