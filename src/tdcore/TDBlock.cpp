#include "tdcore/TDBlock.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "mgcore/DebugStream.h"
#include "tdcore/DefaultMemory.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"

namespace {

// Differences between types that prevent copying a block's bytes.
constexpr uint32_t kNeedsOtherBytes =
    kTDEltCountsDiffer | kTDDimsDiffer | kTDDifferent | kTDConverts | kTDLengthsDiffer;

void DumpLine(const char* prefix, const char* label, uint32_t number) {
    DbgMsg(kDPrintf) << prefix << label << number;
}

// Writes a line for the kind. The rest gets a longer prefix.
std::string DumpKind(const char* prefix, const char* kind) {
    std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = " << kind;
    return inner;
}

// Compares two blocks of the same kind by their elements.
uint32_t CmpElements(const TDSingleContainerImp& a, const TDImp& b, uint32_t options) {
    const TDImpPtr& theirs = static_cast<const TDSingleContainerImp&>(b).Elt();
    return a.Elt() && theirs ? a.Elt().CmpTD(theirs, options) : uint32_t{kTDDifferent};
}

uint32_t EltAlignment(const TDImpPtr& element, const ITargetPlatformAlignment* layout) {
    return element ? element->Alignment(layout) : 1;
}

template <class T>
const T& As(const TDImp& other) {
    return static_cast<const T&>(other);
}

}  // namespace

#define TD_BLOCK(name, ...)                                             \
    TDImpPtr TD##name##Imp::MakeNew() const {                           \
        return TDImpPtr(new (std::nothrow) TD##name##Imp(__VA_ARGS__)); \
    }                                                                   \
    TD_ACCEPT(TD##name##Imp, name)
TD_BLOCK(Block, m_size)
TD_BLOCK(AlignedBlock, m_size, m_alignment)
TD_BLOCK(TypeBlock)
TD_BLOCK(VoidBlock)
TD_BLOCK(RepeatedBlock, m_count)
#undef TD_BLOCK
TD_ACCEPT(TDSizedBlockImp, SizedBlock)
TD_ACCEPT(TDBlockContainerImp, BlockContainer)

// Plain bytes. Saved body: u32 size, and u16 alignment for the aligned kind.

uint32_t TDSizedBlockImp::ComputeHash() const {
    return TDImp::ComputeHash() + m_size;
}
uint32_t TDAlignedBlockImp::ComputeHash() const {
    return TDSizedBlockImp::ComputeHash() + m_alignment;
}

bool TDSizedBlockImp::IsEqual(const TDImp& other) const {
    return TDImp::IsEqual(other) && m_size == As<TDSizedBlockImp>(other).m_size;
}
bool TDAlignedBlockImp::IsEqual(const TDImp& other) const {
    return TDSizedBlockImp::IsEqual(other) && m_alignment == As<TDAlignedBlockImp>(other).m_alignment;
}

MgErr TDSizedBlockImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    *size += 4;
    return TDImp::FlatTDSize(size, writer, index);
}
MgErr TDAlignedBlockImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    *size += 2;
    return TDSizedBlockImp::FlatTDSize(size, writer, index);
}

MgErr TDSizedBlockImp::WriteTDBody(TDDataWriter& writer) const {
    writer.WriteUInt32(m_size);
    return writer.Status();
}
MgErr TDAlignedBlockImp::WriteTDBody(TDDataWriter& writer) const {
    TDSizedBlockImp::WriteTDBody(writer);
    writer.WriteUInt16(m_alignment);
    return writer.Status();
}

MgErr TDSizedBlockImp::ReadTDBody(TDDataReader& reader) {
    SetBlockSize(reader.ReadUInt32());
    return reader.Status();
}
MgErr TDAlignedBlockImp::ReadTDBody(TDDataReader& reader) {
    TDSizedBlockImp::ReadTDBody(reader);
    SetBlockAlignment(reader.ReadUInt16());
    return reader.Status();
}

MgErr TDSizedBlockImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    std::memmove(destination, source, m_size);
    return kErrNone;
}

MgErr TDSizedBlockImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                           uint32_t) const {
    if (destinationType.TypeCode() != TypeCode()) {
        DbgMsg(kDWarn) << "CopyDataConvert tcDst=" << DbgFmtNum("0x%08x", destinationType.TypeCode())
                       << ", tcSrc=" << DbgFmtNum("0x%08x", TypeCode());
        return kErrBadArg;
    }
    if (destinationType.BlockSize() != m_size) {
        DbgMsg(kDWarn) << "CopyDataConvert sz=" << static_cast<int32_t>(destinationType.BlockSize())
                       << ", szSrc=" << static_cast<int32_t>(m_size);
        return kErrBadArg;
    }
    return CopyData(source, destination, 0, 0);
}

void TDSizedBlockImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "block size = " << static_cast<int32_t>(m_size);
    TDImp::Dump(prefix);
}
void TDBlockImp::Dump(const char* prefix) const {
    TDSizedBlockImp::Dump(DumpKind(prefix, "block").c_str());
}
void TDAlignedBlockImp::Dump(const char* prefix) const {
    const std::string inner = DumpKind(prefix, "aligned block");
    DumpLine(inner.c_str(), "alignment = ", m_alignment);
    TDSizedBlockImp::Dump(inner.c_str());
}

uint32_t TDBlockImp::CmpTD(const TDImp& other, uint32_t, uint32_t) const {
    return other.IsBlock() && As<TDBlockImp>(other).m_size == m_size ? 0 : uint32_t{kTDDifferent};
}
uint32_t TDAlignedBlockImp::CmpTD(const TDImp& other, uint32_t, uint32_t) const {
    const bool same = other.IsAlignedBlock() && As<TDAlignedBlockImp>(other).m_size == m_size &&
                      As<TDAlignedBlockImp>(other).m_alignment == m_alignment;
    return same ? 0 : uint32_t{kTDDifferent};
}

int32_t TDSizedBlockImp::Compare(const TDImp& other) const {
    const uint32_t theirs = As<TDSizedBlockImp>(other).m_size;
    return m_size < theirs ? -1 : m_size > theirs;
}
int32_t TDAlignedBlockImp::Compare(const TDImp& other) const {
    const int32_t order = TDSizedBlockImp::Compare(other);
    return order ? order : m_alignment - As<TDAlignedBlockImp>(other).m_alignment;
}

// Blocks with an element. Values of the first two kinds are plain bytes, whatever the element's type.

MgErr TDBlockContainerImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                               uint32_t) const {
    if (TDImpPtr(const_cast<TDBlockContainerImp*>(this)).CmpTD(destinationType) & kNeedsOtherBytes) {
        DbgMsg(kDWarn) << "CopyDataConvert block reallooc? tcDst=" << DbgFmtNum("0x%08x", destinationType.TypeCode())
                       << ", tcSrc=" << DbgFmtNum("0x%08x", TypeCode());
        return kErrBadArg;
    }
    std::memmove(destination, source, destinationType.DataSize());
    return kErrNone;
}

uint32_t TDTypeBlockImp::Alignment(const ITargetPlatformAlignment* layout) const {
    return EltAlignment(Elt(), layout);
}

MgErr TDTypeBlockImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    std::memmove(destination, source, DataSize(nullptr));
    return kErrNone;
}

void TDTypeBlockImp::Dump(const char* prefix) const {
    const std::string inner = DumpKind(prefix, "type block");
    DumpLine(inner.c_str(), "alignment = ", Alignment(nullptr));
    TDBlockContainerImp::Dump(inner.c_str());
}

uint32_t TDTypeBlockImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    return other.IsTypeBlock() ? CmpElements(*this, other, options) : uint32_t{kTDDifferent};
}

int32_t TDTypeBlockImp::Compare(const TDImp& other) const {
    const int32_t order = TDBlockContainerImp::Compare(other);
    return order ? order : static_cast<int32_t>(Alignment(nullptr) - other.Alignment(nullptr));
}

uint32_t TDVoidBlockImp::ComputeHash() const {
    return TDBlockContainerImp::ComputeHash() + m_alignment;
}

bool TDVoidBlockImp::IsEqual(const TDImp& other) const {
    return TDBlockContainerImp::IsEqual(other) && m_alignment == As<TDVoidBlockImp>(other).m_alignment;
}

void TDVoidBlockImp::MemberCheckOut(TDImp& target) const {
    TDBlockContainerImp::MemberCheckOut(target);
    static_cast<TDVoidBlockImp&>(target).m_alignment = m_alignment;
}
void TDVoidBlockImp::MemberCheckIn(TDImp& target) const {
    TDBlockContainerImp::MemberCheckIn(target);
    static_cast<TDVoidBlockImp&>(target).m_alignment = m_alignment;
}

void TDVoidBlockImp::Dump(const char* prefix) const {
    const std::string inner = DumpKind(prefix, "void block");
    DumpLine(inner.c_str(), "alignment = ", m_alignment);
    TDBlockContainerImp::Dump(inner.c_str());
}

uint32_t TDVoidBlockImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    return other.IsVoidBlock() ? CmpElements(*this, other, options) : uint32_t{kTDDifferent};
}

int32_t TDVoidBlockImp::Compare(const TDImp& other) const {
    const int32_t order = TDBlockContainerImp::Compare(other);
    return order ? order : m_alignment - As<TDVoidBlockImp>(other).m_alignment;
}

// Several values of one type in a row. Saved body: u32 count, then the element's index.

uint32_t TDRepeatedBlockImp::ComputeHash() const {
    return TDBlockContainerImp::ComputeHash() + m_count;
}

MgErr TDRepeatedBlockImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    *size += 4;
    return TDBlockContainerImp::FlatTDSize(size, writer, index);
}

bool TDRepeatedBlockImp::IsEqual(const TDImp& other) const {
    return TDBlockContainerImp::IsEqual(other) && m_count == As<TDRepeatedBlockImp>(other).m_count;
}

MgErr TDRepeatedBlockImp::WriteTDBody(TDDataWriter& writer) const {
    writer.WriteUInt32(m_count);
    return TDBlockContainerImp::WriteTDBody(writer);
}

MgErr TDRepeatedBlockImp::ReadTDBody(TDDataReader& reader) {
    m_count = reader.ReadUInt32();
    return TDBlockContainerImp::ReadTDBody(reader);
}

size_t TDRepeatedBlockImp::ResolveEltIndices(TDBodyCursor& cursor) const {
    cursor.Skip(4);
    return TDBlockContainerImp::ResolveEltIndices(cursor);
}

// Calls visit(offset) for each value until it answers anything but 0, and answers that. Values without a size aren't
// visited, since their count may be huge.
template <class Visit>
auto TDRepeatedBlockImp::VisitData(Visit visit) const {
    const size_t step = Elt().DataSize();
    decltype(visit(step)) answer{};
    for (uint32_t i = 0; i < m_count && step && !answer; i++) answer = visit(i * step);
    return answer;
}

uint32_t TDRepeatedBlockImp::DataSize(const ITargetPlatformAlignment* layout) const {
    return ClampValueSize(uint64_t{Elt().DataSize(layout)} * m_count);
}

uint32_t TDRepeatedBlockImp::Alignment(const ITargetPlatformAlignment* layout) const {
    const uint32_t most = layout ? layout->GetMaxDataAlignment() : gTDSwitches.defaultMaxAlignment;
    if (most < 2) return 1;
    return layout && layout->GetPlatformAlignmentMode() ? most : EltAlignment(Elt(), layout);
}

bool TDRepeatedBlockImp::IsValid() const {
    return m_count && Elt().IsValid();
}
bool TDRepeatedBlockImp::IsFixedSize() const {
    return !m_count || Elt().IsFixedSize();
}
uint32_t TDRepeatedBlockImp::ShapeCode(uint32_t selector) const {
    return m_count && Elt() && Elt()->ShapeCode(selector) ? 1 : 0;
}

uint32_t TDRepeatedBlockImp::VerifyData(const void* data) const {
    if (!ShapeCode(1)) return 0;
    return VisitData([&](size_t offset) {
        const uint32_t problem = Elt()->VerifyData(ValueAt(data, offset));
        return problem ? ReportEltProblem(*this, problem, data, offset) : 0;
    });
}

MgErr TDRepeatedBlockImp::InflateDefData(void* data, bool initialised, bool clear,
                                         HandleAllocationInterface* allocator) const {
    if (DataSize(nullptr) > kMostValueSize) return kErrNoMemory;
    TDBlockContainerImp::InflateDefData(data, initialised, clear, allocator);
    const DefaultMemory together;
    return VisitData(
        [&](size_t offset) { return Elt()->InflateDefData(ValueAt(data, offset), initialised, clear, allocator); });
}

MgErr TDRepeatedBlockImp::ResetToDefaultData(void* data) const {
    return VisitData([&](size_t offset) { return Elt()->ResetToDefaultData(ValueAt(data, offset)); });
}

int64_t TDRepeatedBlockImp::DeflateData(void* begin, void* end, bool dispose,
                                        HandleAllocationInterface* allocator) const {
    if (!begin) return 0;
    const size_t size = Elt().DataSize();
    int64_t released = 0;
    VisitData([&](size_t offset) {
        uint8_t* first = ValueAt(begin, offset);
        if (first >= end) return true;
        released += Elt()->DeflateData(first, std::min(first + size, static_cast<uint8_t*>(end)), dispose, allocator);
        return false;
    });
    return released;
}

int64_t TDRepeatedBlockImp::ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const {
    int64_t released = 0;
    VisitData([&](size_t offset) {
        if (ValueAt(begin, offset) >= end) return true;
        released += Elt()->ShrinkData(ValueAt(begin, offset), end, keep, allocator);
        return false;
    });
    return released;
}

size_t TDRepeatedBlockImp::FlatDataSize(QXDataWriter& writer, const void* data) const {
    if (!data) return m_count * Elt().FlatDataSize(writer, nullptr);
    size_t size = 0;
    VisitData([&](size_t offset) {
        size += Elt()->FlatDataSize(writer, ValueAt(data, offset));
        return false;
    });
    return size;
}

size_t TDRepeatedBlockImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    if (!DataSize(nullptr)) return 0;
    if (!__builtin_mul_overflow(count, size_t{m_count}, &count)) return Elt()->ReadData(reader, data, count, status);
    reader.SetStatus(*status = kErrPastEnd);
    return 0;
}

size_t TDRepeatedBlockImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    return DataSize(nullptr) ? Elt()->WriteData(writer, data, count * m_count, status) : 0;
}

MgErr TDRepeatedBlockImp::CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const {
    if (!Elt().DataSize()) return kErrNone;  // the count doesn't matter then
    const TDImpPtr target = options & kCopyOtherBooleans ? OtherBooleansTD(Elt()) : Elt();
    return target ? CopyElts(Elt(), target, source, destination, m_count, options, context) : MgErr{kErrNoMemory};
}

MgErr TDRepeatedBlockImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                              uint32_t options) const {
    const TDRead<TDRepeatedBlockImp> other(destinationType);
    if (!other) {
        DbgMsg(kDWarn) << "CopyDataConvert:  destination is not a repeated block!";
        return kErrBadArg;
    }
    if (other->m_count != m_count) {
        DbgMsg(kDWarn) << "CopyDataConvert elts=" << other->m_count << ", eltsSrc=" << m_count;
        return kErrBadArg;
    }
    size_t there = 0;
    return VisitData([&](size_t offset) {
        const MgErr err =
            Elt().CopyDataConvert(other->Elt(), ValueAt(source, offset), ValueAt(destination, there), options);
        there += other->Elt().DataSize();
        return err;
    });
}

void TDRepeatedBlockImp::Dump(const char* prefix) const {
    const std::string inner = DumpKind(prefix, "repeated block");
    DumpLine(inner.c_str(), "number of blocks = ", m_count);
    TDBlockContainerImp::Dump(inner.c_str());
}

uint32_t TDRepeatedBlockImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    if (!other.IsRepeatedBlock()) return kTDDifferent;
    if (As<TDRepeatedBlockImp>(other).m_count != m_count) return kTDEltCountsDiffer;
    return CmpElements(*this, other, options);
}

int32_t TDRepeatedBlockImp::Compare(const TDImp& other) const {
    if (const int32_t order = TDBlockContainerImp::Compare(other)) return order;
    const uint32_t theirs = As<TDRepeatedBlockImp>(other).m_count;
    return m_count < theirs ? -1 : m_count > theirs;
}

// Questions about types that may be blocks.

uint32_t TDImpPtr::BlockSize() const {
    return IsSizedBlock() ? DataSize() : UINT32_MAX;
}
uint32_t TDImpPtr::BlockAlignment() const {
    return IsAlignedBlock() ? m_object->Alignment(nullptr) : 0;
}
uint32_t TDImpPtr::RepeatCount() const {
    return IsRepeatedBlock() ? static_cast<TDRepeatedBlockImp*>(m_object)->RepeatCount() : 0;
}

MgErr TDImpPtr::SetBlockSize(uint32_t size) const {
    const TDWrite<TDSizedBlockImp> block(*this);
    if (!block) return kErrGeneric;
    block->SetBlockSize(size);
    return kErrNone;
}

MgErr TDImpPtr::SetBlockAlignment(uint16_t alignment) const {
    if (const TDWrite<TDAlignedBlockImp> block(*this); block)
        block->SetBlockAlignment(alignment);
    else if (const TDWrite<TDVoidBlockImp> empty(*this); empty)
        empty->SetBlockAlignment(alignment);
    else
        return kErrGeneric;
    return kErrNone;
}

MgErr TDImpPtr::SetRepeatCount(uint32_t count) const {
    const TDWrite<TDRepeatedBlockImp> block(*this);
    if (!block) return kErrGeneric;
    block->SetRepeatCount(count);
    return kErrNone;
}

// Functions that make blocks. Reading saved records uses the shared ones.

namespace {

template <class T, class... Arguments>
TDImpPtr Interned(const Arguments&... arguments) {
    return TDImpPtr(new (std::nothrow) T(arguments...)).Canonical();
}

template <class T, uint16_t... kArguments>
const TDImpPtr& Shared() {
    static StaticTDR holder;
    return holder.Get([] { return Interned<T>(kArguments...); });
}

}  // namespace

void RegisterBlockFactories() {
    static TDSimpleFactory<TDBlockImp> block(Shared<TDBlockImp>);
    static TDSimpleFactory<TDAlignedBlockImp> alignedBlock(Shared<TDAlignedBlockImp, 0, 1>);
    static TDSimpleFactory<TDTypeBlockImp> typeBlock;
    static TDSimpleFactory<TDVoidBlockImp> voidBlock(Shared<TDVoidBlockImp>);
    static TDSimpleFactory<TDRepeatedBlockImp> repeatedBlock(Shared<TDRepeatedBlockImp>);
    RegisterTypeFactory(kTCBlock, &block);
    RegisterTypeFactory(kTCAlignedBlock, &alignedBlock);
    RegisterTypeFactory(kTCTypeBlock, &typeBlock);
    RegisterTypeFactory(kTCVoidBlock, &voidBlock);
    RegisterTypeFactory(kTCRepeatedBlock, &repeatedBlock);
}

TDImpPtr MakeAlignedBlockTD(uint32_t size, uint16_t alignment) {
    return Interned<TDAlignedBlockImp>(size, alignment);
}
TDImpPtr MakeVoidBlockTD(const TDImpPtr& element) {
    return Interned<TDVoidBlockImp>(element);
}
TDWrite<TDRepeatedBlockImp> MakeRepeatedBlockTD() {
    return TDWrite<TDRepeatedBlockImp>(TDImpPtr(new (std::nothrow) TDRepeatedBlockImp));
}
