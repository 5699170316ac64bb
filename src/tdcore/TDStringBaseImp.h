// Types of texts: strings, paths, pictures, tags and views of strings. Most values are handles of long strings; null is
// the empty text.
#pragma once
#include "tdcore/TDImpPtr.h"

class TDStringBaseImp : public TDImp {
public:
    // The length class. -1: any length; 0 and above: at most so many bytes; below -1 (the top bit is set): exactly as
    // many as the low 31 bits say.
    static constexpr int32_t kVariable = -1;

    explicit TDStringBaseImp(int32_t strlen = kVariable) : TDStringBaseImp(0, strlen) {}
    TDStringBaseImp(uint16_t plainCode, int32_t strlen) : TDImp(plainCode), m_strlen(strlen) {}
    TDStringBaseImp(const TDNameImpPtr& name, const TDTypedefImpPtr& typedefAttr, int32_t strlen,
                    uint16_t plainCode = 0)
        : TDImp(name, typedefAttr, plainCode), m_strlen(strlen) {}

    uint32_t ComputeHash() const override;
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    uint32_t VerifyData(const void* data) const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    int64_t DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const override;
    uint32_t ShapeCode(uint32_t selector) const override;
    int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    bool IsFixedSize() const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    MgErr ResetToDefaultData(void* data) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsStringBase() const override { return true; }

    int32_t StringKind() const { return m_strlen; }
    void SetStringKind(int32_t strlen) {
        ClearHash();
        m_strlen = strlen;
    }
    bool IsVariableLength() const { return m_strlen == kVariable; }
    bool IsFixedLength() const { return m_strlen < kVariable; }
    // For bounded and fixed texts.
    uint32_t LengthLimit() const { return static_cast<uint32_t>(m_strlen) & 0x7FFFFFFF; }
    static bool IsKind(const TDImp& type) { return type.IsStringBase(); }

private:
    int32_t m_strlen;
};
