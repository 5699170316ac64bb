// The type of paths. A value is a Path that the value owns. The default is the empty path; null means no path.
#pragma once
#include "tdcore/SharedTDs.h"
#include "tdcore/TDStringBaseImp.h"

// Because each value owns its path, copying the pointer bytes alone would give one path two
// owners. Copy through CopyData and release through DeflateData.
class TDPathImp final : public TDStringBaseImp {
public:
    using TDStringBaseImp::TDStringBaseImp;
    uint16_t TypeCode() const override { return kTCPath; }
    TDImpPtr MakeNew() const override;
    uint32_t VerifyData(const void* data) const override;
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    int64_t DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const override;
    int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    // The saved size depends on the path, so each value has to be measured with FlatDataSize.
    bool IsFixedSize() const override { return false; }
    // With null data the paths are skipped in the input; otherwise each element is replaced and
    // its old path destroyed.
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    // Empties an existing path in place; a null value stays null.
    MgErr ResetToDefaultData(void* data) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool IsPath() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsPath(); }
};

// A null or empty name gives an unnamed type; strlen goes on to the string base. The result is
// null when memory runs out.
TDImpPtr MakePathTD(const char* name = nullptr, int32_t strlen = -1);
void RegisterPathFactory();  // called when the type manager starts
