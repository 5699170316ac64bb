/*
 * Implements the void, Boolean, address and poly VI types: how their values are sized, read,
 * written, copied and converted, and how the types are made, compared and registered. The version
 * held by a reader or writer selects the stored form of Booleans and plain pointers, so one value
 * in memory can have two saved forms. Addresses never reach the data; zeros or nothing are stored,
 * and reading gives null. A poly VI type has no values, only a time stamp that is part of its
 * hash, equality and saved body. New types come from the Make functions or from the factories
 * registered at the end, and the shared getters return canonical ones.
 */
#include "tdcore/TDOther.h"

#include <cstring>
#include <string>

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDTypeFactory.h"

namespace {

constexpr uint32_t kFirstByteBoolean = 0x04502004;  // earlier data have 16 bits for a Boolean
constexpr uint32_t kFirstWithoutPointers = 0x08602026;  // earlier data have 4 bytes for a pointer, later ones none

// Without a layout the result is 8, whatever the pointer size of the running process.
uint32_t PointerSize(const ITargetPlatformAlignment* layout) { return layout ? layout->GetPointerSize() : 8; }

// Writes a line for the kind, and then the common part of all types.
void DumpKind(const TDImp& type, const char* prefix, const char* kind) {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = " << kind;
    // The qualified name calls the base version directly. A virtual call would land in the Dump of
    // the kind, which calls DumpKind again without end.
    type.TDImp::Dump(inner.c_str());
}

MgErr RefuseConversion(const TDImp& source, const TDImpPtr& destination) {
    DbgMsg(kDWarn) << "CopyDataConvert tcDst=" << DbgFmtNum("0x%04x", destination.TypeCode()) << ", tcSrc="
                   << DbgFmtNum("0x%04x", source.TypeCode());
    return kErrBadArg;
}

// Writes pieces of up to 64 bytes from one constant block, so 150 bytes go out as 64, 64 and 22.
// The loop stops at the first error; the result is then the count written so far, and *status
// holds the error.
size_t WriteZeros(QXDataWriter& writer, size_t bytes, MgErr* status) {
    static constexpr uint8_t kZeros[64] = {};
    size_t written = 0;
    while (written < bytes && !writer.Status())
        written += writer.WriteBytes(kZeros, std::min(bytes - written, sizeof kZeros));
    *status = writer.Status();
    return written;
}

// Skips the bytes of saved addresses, and sets all addresses to null.
size_t ReadAddresses(QXDataReader& reader, void* data, size_t count, size_t storedSize, MgErr* status) {
    // Stays 0 when nothing is stored or CheckCount refuses the count, so the product is formed
    // only for a count that has passed the check.
    size_t bytes = 0;
    // Addresses that take no stored bytes still fill memory, so that memory is charged to the
    // reader: 1000 addresses count as 8000 bytes where a pointer has 8. Skipping with null data
    // costs nothing.
    if (!storedSize)
        reader.ChargeMemory(data ? static_cast<double>(count) * sizeof(void*) : 0);
    else if (reader.CheckCount(count, storedSize))
        bytes = count * storedSize;
    reader.ReadBytes(nullptr, bytes);
    // Runs even after a failed read, so the caller finds nulls and not leftover bytes. The array
    // needs room for count pointers of this process.
    if (data) std::memset(data, 0, count * sizeof(void*));
    *status = reader.Status();
    return bytes;
}

// TDPtrImp takes the size from here for measuring, reading and writing, which keeps the three in
// step for one version. Three pointers take 12 bytes in earlier data and none in later data.
size_t StoredPointerSize(uint32_t version) {
    return VersionShouldMutateToCurrent(version, kFirstWithoutPointers) ? 4 : 0;
}

// Makes a type of kind T, passing the arguments to its constructor. A null or empty name leaves
// the type unnamed, and the result is null when there is no memory.
template <class T, class... Arguments>
TDImpPtr Named(const char* name, const Arguments&... arguments) {
    const TDImpPtr type(new (std::nothrow) T(arguments...));
    if (type && name && *name) type.SetName(name);
    return type;
}

}  // namespace

// MakeNew gives a default type of the same kind: the name is not carried over, nor is the element
// of a PtrTo.
#define TD_KIND(name)                                                                             \
    TDImpPtr TD##name##Imp::MakeNew() const { return TDImpPtr(new (std::nothrow) TD##name##Imp); } \
    TD_ACCEPT(TD##name##Imp, name)
TD_KIND(Void)
TD_KIND(Boolean)
TD_KIND(BooleanU16)
TD_KIND(Ptr)
TD_KIND(PtrTo)
TD_KIND(PStr)
TD_KIND(CStr)
#undef TD_KIND

MgErr TDVoidImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void*, void*, uint32_t) const {
    // Void to void succeeds without touching either address, since there is nothing to copy.
    if (destinationType.IsVoid()) return kErrNone;
    DbgMsg(kDWarn) << "CopyDataConvert:  cannot convert void type to non void type";
    return kErrBadArg;
}
void TDVoidImp::Dump(const char* prefix) const { DumpKind(*this, prefix, "void"); }

// A Boolean of old data: u16 with the top bit for true. Arrays of Booleans pack them, arrays of clusters don't.

size_t TDBooleanImp::FlatDataSize(QXDataWriter& writer, const void*) const {
    // ReadData and WriteData test the same boundary. If one of the three moved alone, the measured
    // sizes would no longer match the data.
    return writer.GetVersion() < kFirstByteBoolean ? 2 : 1;
}

// *status must be kErrNone on entry for the old form: the loop tests it before the first value, so
// an earlier error means that nothing is read and 0 is returned.
size_t TDBooleanImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    if (reader.GetVersion() >= kFirstByteBoolean) return TDImp::ReadData(reader, data, count, status);
    for (size_t i = 0; i < count && !*status; i++) {
        // The top bit is the sign bit of an int16: 0x8000 reads as -32768 and is true, while
        // 0x7FFF is positive and false.
        const bool value = reader.ReadInt16() < 0;
        *status = reader.Status();
        // A value whose read failed is stored as false, and the ones after it keep what they had.
        // With null data the loop only moves the reader forward.
        if (data) static_cast<uint8_t*>(data)[i] = value && !*status;
    }
    return *status ? 0 : 2 * count;
}

// Null data writes false for each of the count values. In the old form a byte of 5 becomes 0x8000,
// so what is read back is 1.
size_t TDBooleanImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    if (writer.GetVersion() >= kFirstByteBoolean) return TDImp::WriteData(writer, data, count, status);
    size_t written = 0;
    for (size_t i = 0; i < count; i++)
        written += writer.WriteUInt16(data && static_cast<const uint8_t*>(data)[i] ? 0x8000 : 0);
    *status = writer.Status();
    return written;
}

MgErr TDBooleanImp::CopyData(const void* source, void* destination, uint32_t options, uint64_t) const {
    const uint8_t value = *static_cast<const uint8_t*>(source);
    // Bit 0 of the options asks for the old form, so the destination then needs two bytes instead
    // of one. memcpy is used because the destination may not be aligned for a uint16_t.
    if (options & 1) {
        const uint16_t old = value ? 0x8000 : 0;
        std::memcpy(destination, &old, sizeof old);
    } else {
        *static_cast<uint8_t*>(destination) = value;
    }
    return kErrNone;
}

// Both sides hold one byte, which goes over unchanged: a true value of 5 stays 5.
MgErr TDBooleanImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                        uint32_t) const {
    if (!destinationType.IsBoolean()) return RefuseConversion(*this, destinationType);
    *static_cast<uint8_t*>(destination) = *static_cast<const uint8_t*>(source);
    return kErrNone;
}

// Only a request for the old kind changes this type. The result is left alone when no change is
// needed; false can also mean that the new type could not be allocated, and *result is null then.
bool TDBooleanImp::ConvertBooleanKind(TDImpPtr* result, bool toOld) {
    if (!toOld) return false;
    // The new type keeps the name but gets a null typedef.
    result->Assign(new (std::nothrow) TDBooleanU16Imp(NameAttr(), TDTypedefImpPtr()));
    return static_cast<bool>(*result);
}
void TDBooleanImp::Dump(const char* prefix) const { DumpKind(*this, prefix, "Boolean"); }

// The old kind has no handling of its own here: after the warning the base class reads the values
// in its general way.
size_t TDBooleanU16Imp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    DbgMsg(kDWarn) << "Can't unflatten old style boolean.";
    return TDImp::ReadData(reader, data, count, status);
}
size_t TDBooleanU16Imp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    DbgMsg(kDWarn) << "Can't flatten old style boolean.";
    return TDImp::WriteData(writer, data, count, status);
}

// Turns the two-byte form into the one-byte form: 0x8000 gives 1 and 0x7FFF gives 0. The old value
// is read into a local first, so source and destination may be the same address.
MgErr TDBooleanU16Imp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    uint16_t old;
    std::memcpy(&old, source, sizeof old);
    *static_cast<uint8_t*>(destination) = old >> 15;
    return kErrNone;
}

// The mirror of the conversion in TDBooleanImp: only a request for the new kind gives a type.
bool TDBooleanU16Imp::ConvertBooleanKind(TDImpPtr* result, bool toOld) {
    if (toOld) return false;
    result->Assign(new (std::nothrow) TDBooleanImp(NameAttr(), TDTypedefImpPtr()));
    return static_cast<bool>(*result);
}
void TDBooleanU16Imp::Dump(const char* prefix) const { DumpKind(*this, prefix, "Boolean U16"); }

uint32_t TDPtrImp::DataSize(const ITargetPlatformAlignment* layout) const { return PointerSize(layout); }
size_t TDPtrImp::FlatDataSize(QXDataWriter& writer, const void*) const {
    return StoredPointerSize(writer.GetVersion());
}
size_t TDPtrImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    return ReadAddresses(reader, data, count, StoredPointerSize(reader.GetVersion()), status);
}
size_t TDPtrImp::WriteData(QXDataWriter& writer, const void*, size_t count, MgErr* status) const {
    return WriteZeros(writer, count * StoredPointerSize(writer.GetVersion()), status);
}
// Copies the address and not what it points to. The size is that of this process, where DataSize
// follows the layout it is given.
MgErr TDPtrImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    std::memmove(destination, source, sizeof(void*));
    return kErrNone;
}
MgErr TDPtrImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                    uint32_t) const {
    return destinationType.IsPtr() ? CopyData(source, destination, 0, 0) : RefuseConversion(*this, destinationType);
}
void TDPtrImp::Dump(const char* prefix) const { DumpKind(*this, prefix, "pointer"); }

// Addresses of texts and of typed values. In saved data they are zeros, as many as the address has bytes.
#define TD_ADDRESS(name)                                                                                           \
    uint32_t TD##name##Imp::DataSize(const ITargetPlatformAlignment* layout) const { return PointerSize(layout); } \
    size_t TD##name##Imp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {          \
        return ReadAddresses(reader, data, count, sizeof(void*), status);                                          \
    }                                                                                                              \
    size_t TD##name##Imp::WriteData(QXDataWriter& writer, const void*, size_t count, MgErr* status) const {        \
        return WriteZeros(writer, count * sizeof(void*), status);                                                  \
    }
// The stored size here is that of a pointer in this process and does not depend on the version,
// unlike for TDPtrImp. With 8-byte pointers, three addresses are 24 zero bytes.
TD_ADDRESS(PtrTo)
TD_ADDRESS(PStr)
TD_ADDRESS(CStr)
#undef TD_ADDRESS

void TDPtrToImp::Dump(const char* prefix) const {
    // DumpKind is not used because it calls the TDImp part only, which would pass over the Dump of
    // the container base.
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = pointer to";
    TDSingleContainerImp::Dump(inner.c_str());
}
void TDPStrImp::Dump(const char* prefix) const { DumpKind(*this, prefix, "PStr"); }
void TDCStrImp::Dump(const char* prefix) const { DumpKind(*this, prefix, "CStr"); }

TD_ACCEPT(TDPolyVIImp, PolyVI)
TDImpPtr TDPolyVIImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDPolyVIImp(m_timeStamp)); }
// The stamp is part of equality, so it is mixed into the hash as well; the sum wraps around on
// overflow.
uint32_t TDPolyVIImp::ComputeHash() const { return TDImp::ComputeHash() + m_timeStamp; }

MgErr TDPolyVIImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    *size += sizeof m_timeStamp;
    // The base adds its own share to the four bytes of the stamp that WriteTDBody writes.
    return TDImp::FlatTDSize(size, writer, index);
}
bool TDPolyVIImp::IsEqual(const TDImp& other) const {
    // The cast is reached only after the base comparison has found the two equal.
    return this == &other ||
           (TDImp::IsEqual(other) && m_timeStamp == static_cast<const TDPolyVIImp&>(other).m_timeStamp);
}
MgErr TDPolyVIImp::WriteTDBody(TDDataWriter& writer) const {
    writer.WriteUInt32(m_timeStamp);
    return writer.Status();
}
MgErr TDPolyVIImp::ReadTDBody(TDDataReader& reader) {
    // The hash depends on the stamp, so a remembered one would be wrong once the new stamp is in.
    ClearHash();
    m_timeStamp = reader.ReadUInt32();
    return reader.Status();
}
// The warning marks a call that has no meaning for a type without values; the 0 is no usable
// alignment.
uint32_t TDPolyVIImp::Alignment(const ITargetPlatformAlignment*) const {
    DbgMsg(kDWarn) << "What's the caller doing?";
    return 0;
}
MgErr TDPolyVIImp::InflateDefData(void*, bool, bool, HandleAllocationInterface*) const {
    DbgMsg(kDWarn) << "InflateDefData makes no sense on a polyVI TD.";
    return kErrBadArg;
}
int64_t TDPolyVIImp::DeflateData(void*, void*, bool, HandleAllocationInterface*) const {
    DbgMsg(kDWarn) << "DeflateData makes no sense on a polyVI TD.";
    return 0;
}
int64_t TDPolyVIImp::ShrinkData(void*, void*, bool, HandleAllocationInterface*) const {
    DbgMsg(kDWarn) << "ShrinkData makes no sense on a polyVI TD.";
    return 0;
}
size_t TDPolyVIImp::FlatDataSize(QXDataWriter&, const void*) const {
    DbgMsg(kDWarn) << "FlatDataSize makes no sense on a polyVI TD.";
    return 0;
}
// Reads nothing and reports kErrBadArg, so a caller that checks the status stops here and does not
// go on at a wrong position.
size_t TDPolyVIImp::ReadData(QXDataReader&, void*, size_t, MgErr* status) const {
    DbgMsg(kDWarn) << "ReadData does not handle polyVIs!";
    *status = kErrBadArg;
    return 0;
}
void TDPolyVIImp::Dump(const char* prefix) const {
    DumpKind(*this, prefix, "poly VI");
    DbgMsg(kDPrintf) << prefix << "\ttime stamp = " << DbgFmtNum("0x%08x", m_timeStamp);
}
// Unlike Compare, this accepts other kinds. For two poly VI types it gives 0 for equal stamps and
// 1 for different ones.
uint32_t TDPolyVIImp::CmpTD(const TDImp& other, uint32_t, uint32_t) const {
    if (!other.IsPolyVI()) return kTDDifferent;
    return m_timeStamp != static_cast<const TDPolyVIImp&>(other).m_timeStamp;
}
// Gives an order for two poly VI types; the cast is unchecked, so other must be one. Stamps are
// ordered as signed numbers, which puts 0x80000000 before 0.
int32_t TDPolyVIImp::Compare(const TDImp& other) const {
    const auto mine = static_cast<int32_t>(m_timeStamp);
    const auto theirs = static_cast<int32_t>(static_cast<const TDPolyVIImp&>(other).m_timeStamp);
    return mine < theirs ? -1 : mine > theirs;
}

const TDImpPtr& GetVoidTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeVoidTD().Canonical(); });
}
const TDImpPtr& GetBooleanTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeBooleanTD().Canonical(); });
}
// The element is null, so this stands for a pointer whose target is not known.
const TDImpPtr& GetPtrToTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakePtrToTD(TDImpPtr()).Canonical(); });
}

TDImpPtr MakeVoidTD(const char* name) { return Named<TDVoidImp>(name); }
TDImpPtr MakeBooleanTD(const char* name) { return Named<TDBooleanImp>(name); }
TDImpPtr MakeBooleanU16TD(const char* name) { return Named<TDBooleanU16Imp>(name); }
TDImpPtr MakePtrTD(const char* name) { return Named<TDPtrImp>(name); }
TDImpPtr MakePtrToTD(const TDImpPtr& element, const char* name) { return Named<TDPtrToImp>(name, element); }
// The canonical type is returned, so it must not be changed afterwards; the others in this group
// return the new type as it was made.
TDImpPtr MakePolyVITD(uint32_t timeStamp) { return Named<TDPolyVIImp>(nullptr, timeStamp).Canonical(); }

uint32_t PolyVITimeStamp(const TDImpPtr& type) {
    return type.IsPolyVI() ? static_cast<const TDPolyVIImp*>(type.Get())->GetTimeStamp() : 0;
}
bool GetBooleanFlag(const TDImpPtr& type) { return type && (type->Flags() & kTDBooleanFlag); }
MgErr SetBooleanFlag(const TDImpPtr& type, bool on) {
    // An interned type is shared, so changing its flags would affect its other users. Set the flag
    // before the type is made canonical.
    if (!type || type->IsInterned()) return kErrGeneric;
    // SetFlags replaces the whole word, so the other bits are taken over from the present flags.
    type->SetFlags(on ? type->Flags() | kTDBooleanFlag : type->Flags() & ~kTDBooleanFlag);
    return kErrNone;
}

// The registry gets the addresses of these factories, so they are static and outlive the call.
// Void, Boolean and PtrTo also pass the getter of their shared type.
void RegisterOtherFactories() {
    static TDSimpleFactory<TDVoidImp> voids(GetVoidTDR);
    static TDSimpleFactory<TDBooleanImp> booleans(GetBooleanTDR);
    static TDSimpleFactory<TDBooleanU16Imp> oldBooleans;
    static TDSimpleFactory<TDPtrImp> pointers;
    static TDSimpleFactory<TDPtrToImp> pointersTo(GetPtrToTDR);
    static TDSimpleFactory<TDPStrImp> shortStrings;
    static TDSimpleFactory<TDCStrImp> cStrings;
    static TDSimpleFactory<TDPolyVIImp> polyVIs;
    RegisterTypeFactory(kTCBoolean, &booleans);
    RegisterTypeFactory(kTCBooleanU16, &oldBooleans);
    RegisterTypeFactory(kTCVoid, &voids);
    RegisterTypeFactory(kTCPtrTo, &pointersTo);
    RegisterTypeFactory(kTCPtr, &pointers);
    RegisterTypeFactory(kTCPStr, &shortStrings);
    RegisterTypeFactory(kTCCStr, &cStrings);
    RegisterTypeFactory(kTCPolyVI, &polyVIs);
}
