// The type of a VI's connector pane: the types of its terminals, and how each one is used. It describes code: there are
// no values of it, and all operations on values fail.
#pragma once
#include <map>
#include <vector>

#include "tdcore/TDContainer.h"

class TDFunctionImp : public TDMultiContainerImp {
public:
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
    size_t ResolveEltIndices(TDBodyCursor& cursor) const override;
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
    bool ContainsGeneric() const override;
    bool HasFunctionExtra() const override;
    static bool IsKind(const TDImp& type) { return type.IsFunction(); }

    uint16_t Pattern() const { return m_pattern; }
    void SetPattern(uint16_t pattern);
    uint16_t FunctionFlags() const { return m_functionFlags; }
    void SetFunctionFlags(uint16_t flags);
    const std::vector<uint32_t>& Ptab() const { return m_ptab; }
    MgErr AppendPtabEntry(uint32_t entry);
    MgErr SetPtabEntry(uint32_t entry, uint32_t index);
    const std::map<uint16_t, std::vector<uint16_t>>& Thralls() const { return m_thralls; }
    void GetTimestamp(uint32_t* seconds, uint32_t* milliseconds) const;
    void SetTimestamp(uint32_t seconds, uint32_t milliseconds);
    TDImpPtr RecursiveElement() const;  // null for none, and when recursive types are off
    MgErr SetRecursiveElement(const TDImpPtr& element);  // kErrNotSupported when recursive types are off
    uint16_t FirstDynamicInput() const;                  // 0xFFFF for none

private:
    MgErr ReadThralls(TDDataReader& reader);
    void WriteThralls(TDDataWriter& writer) const;
    size_t ThrallSize() const;  // the size of the saved map without its size field
    void CopyFunction(TDFunctionImp& target) const;

    // From terminals to those that follow them, without duplicates.
    std::map<uint16_t, std::vector<uint16_t>> m_thralls;
    std::vector<uint32_t> m_ptab;                         // the use of each terminal, in the order of the elements
    uint16_t m_pattern = 0xFFFF;                          // of the connector pane; 0xFFFF: none
    uint16_t m_functionFlags = 0;
    uint32_t m_timeSeconds = 0;  // valid, like m_timeMilliseconds, only when the flags say so
    uint32_t m_timeMilliseconds = 0;
    mutable uint32_t m_firstDynamicInput = kUnknownInput;  // a cache
    static constexpr uint32_t kUnknownInput = 65534;
    TDImpPtr m_recursiveElement;
};
