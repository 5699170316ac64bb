// The type of a VI's connector pane: the types of its terminals and how each is used. It describes code: there are no
// values of it, and every operation on values refuses.
#pragma once
#include <map>
#include <vector>

#include "tdcore/TDContainer.h"

class TDFunctionImp : public TDMultiContainerImp {
public:
    TDFunctionImp() = default;

    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCFunction; }
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    TDImpPtr MakeNew() const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    MgErr FlattenTD(TDDataWriter& writer, int32_t* index) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    uint32_t Alignment(const ITargetPlatformAlignment* layout) const override;
    bool IsValid() const override;
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    int64_t DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const override;
    int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    MgErr ResetToDefaultData(void* data) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsFunction() const override { return true; }
    bool ContainsFlag13() const override;
    bool HasFunctionExtra() const override;
    int32_t VisitElts(TDVisitProc visit, void* argument, TDDescendProc descend, TDImpPtr* replacement) override;
    static bool IsKind(const TDImp& type) { return type.IsFunction(); }

private:
    friend class TDFunctionAccess;  // the accessors of connector panes

    std::map<uint16_t, std::vector<uint16_t>> m_thralls;  // terminal -> terminals that follow it, without duplicates
    std::vector<uint32_t> m_ptab;                         // how each terminal is used, in the order of the elements
    uint16_t m_pattern = 0xFFFF;                          // of the connector pane; 0xFFFF: none
    uint16_t m_functionFlags = 0;
    uint32_t m_timeSeconds = 0;  // with m_timeMilliseconds only when the flags say so
    uint32_t m_timeMilliseconds = 0;
    mutable uint16_t m_firstDynamicInput = 65534;  // cache: 65534 not computed, 65535 none
    TDImpPtr m_recursiveElement;
};
