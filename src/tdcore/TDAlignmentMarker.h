// A type without data. In a cluster it aligns the following element for the type that it names, but only in the layout
// of one platform; elsewhere it has no effect.
#pragma once
#include "tdcore/TDContainer.h"

class TDAlignmentMarkerImp final : public TDSingleContainerImp {
public:
    TDAlignmentMarkerImp(const TDNameImpPtr& name, const TDTypedefImpPtr& typedefAttr)
        : TDSingleContainerImp(TDImpPtr(), name, typedefAttr) {
        SetFlags(kTDFlag3);
    }
    TDAlignmentMarkerImp() { SetFlags(kTDFlag3); }
    uint16_t TypeCode() const override { return kTCAlignmentMarker; }
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    TDImpPtr MakeNew() const override;
    uint32_t DataSize(const ITargetPlatformAlignment*) const override { return 0; }
    uint32_t Alignment(const ITargetPlatformAlignment* layout) const override;
    MgErr CopyData(const void*, void*, uint32_t, uint64_t) const override { return kErrNone; }
    void Accept(ITDVisitor& visitor) override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool IsAlignmentMarker() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsAlignmentMarker(); }
};

void RegisterAlignmentMarkerFactory();  // called when the type manager starts
