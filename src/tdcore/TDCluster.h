// Clusters: several values one after the other in one block, each at an offset that suits its alignment.
#pragma once
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"

class TDClusterImp final : public TDMultiContainerImp {
public:
    TDClusterImp() : TDMultiContainerImp(kTCCluster) {}
    ~TDClusterImp() override;

    uint16_t TypeCode() const override { return kTCCluster; }
    TDImpPtr MakeNew() const override;
    bool UnEphemeralizeTD(bool queryOnly) override;
    uint32_t VerifyData(const void* data) const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    uint32_t Alignment(const ITargetPlatformAlignment* layout) const override;
    bool IsValid() const override;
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
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool IsCluster() const override { return true; }
    bool IsNumericCluster() const override;  // true without elements, too
    bool MatchesClusterShapeA() const override;
    bool MatchesClusterShapeB() const override;
    bool IsErrorCluster(bool lenient) const override;
    bool ContainsGeneric() const override;
    static bool IsKind(const TDImp& type) { return type.IsCluster(); }

    // The offset of an element in a value; 0 for an unknown element.
    virtual uint32_t EltOffset(uint32_t index, const ITargetPlatformAlignment* layout) const;
    uint32_t EltOffsetByName(const char* name, const ITargetPlatformAlignment* layout) const;
    uint32_t CountEltsDeep() const;
    const uint32_t* Offsets() const {  // of all elements; null for an empty cluster, and while the cluster may change
        const uint32_t* known = __atomic_load_n(&m_offsets, __ATOMIC_ACQUIRE);
        return known && IsInterned() ? known : FindOffsets();
    }
    // Without handles, gaps and extended numbers: saved values differ only in the order of bytes.
    bool IsSavedAsBytes() const;

private:
    enum Question : uint32_t;
    template <class Compute>
    bool Answer(Question question, Compute compute) const;
    const uint32_t* FindOffsets() const;
    template <class Visit>
    auto VisitData(Visit visit) const;
    template <class Visit>
    int64_t SumOverRanges(void* begin, void* end, Visit visit) const;
    MgErr ConvertToArray(const TDImpPtr& arrayType, const void* source, void* destination, uint32_t options) const;

    // Results that an interned cluster, which never changes, computes once. Several threads may do so at the same time.
    mutable uint64_t m_alignment = 0;  // with kKnown set
    mutable uint32_t m_answers = 0;         // two bits for each question: it has been asked; the answer is yes
    mutable uint32_t* m_offsets = nullptr;  // one for each element
};

using TDRCluster = TDRead<TDClusterImp>;

void RegisterClusterFactory();  // called when the type manager starts

TDRCluster MakeClusterTDFromTD(const char* name = nullptr);      // interned, without elements
// A copy to which elements can be added; empty for null.
TDWMultiContainer MakeClusterTDFromTD(const TDImpPtr& cluster);

inline uint32_t CountClusterEltsDeep(const TDClusterImp& cluster) {
    return cluster.CountEltsDeep();
}
uint32_t FlatClusterSize(const TDImpPtr& cluster);  // 0 for types whose values aren't saved as bytes
bool IsPlainNumericTD(const TDImpPtr& type);        // true for numbers except extended ones, and for clusters of them
