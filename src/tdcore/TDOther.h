// Small kinds of types: void, Booleans, addresses that only external code understands, and polymorphic VIs.
#pragma once
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"

// Void occupies no bytes, so copying it does nothing, and converting it works only towards another
// void.
class TDVoidImp final : public TDImp {
public:
    uint16_t TypeCode() const override { return kTCVoid; }
    TDImpPtr MakeNew() const override;
    uint32_t DataSize(const ITargetPlatformAlignment*) const override { return 0; }
    // False even for a properly made void type, so this can't serve as a test for a missing type
    // or a failed allocation.
    bool IsValid() const override { return false; }
    bool IsFixedSize() const override { return true; }
    // Succeeds without looking at its arguments, so both addresses may be null.
    MgErr CopyData(const void*, void*, uint32_t, uint64_t) const override { return kErrNone; }
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    bool IsVoid() const override { return true; }
    // Asks the virtual predicate, so the kind can be tested on any TDImp without a cast.
    static bool IsKind(const TDImp& type) { return type.IsVoid(); }
};

class TDBooleanImp final : public TDImp {  // has one byte; every value but 0 is true
public:
    using TDImp::TDImp;
    uint16_t TypeCode() const override { return kTCBoolean; }
    TDImpPtr MakeNew() const override;
    uint32_t DataSize(const ITargetPlatformAlignment*) const override { return 1; }
    // Depends on the version of the writer, not on the value: 2 bytes for old data and 1 for later
    // data, while DataSize stays 1. The data argument is ignored, so it may be null.
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    bool IsFixedSize() const override { return true; }
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    // The destination holds one byte, or two when bit 0 of the options asks for the old form; both
    // addresses must be valid.
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    // True means that *result holds a new type of the other kind. When it is false, the caller
    // goes on with the present type or handles a failed allocation.
    bool ConvertBooleanKind(TDImpPtr* result, bool toOld) override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    bool IsBoolean() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsBoolean(); }
};

class TDBooleanU16Imp final : public TDImp {  // Booleans of old programs: 16 bits, with the top bit for true
public:
    using TDImp::TDImp;
    uint16_t TypeCode() const override { return kTCBooleanU16; }
    TDImpPtr MakeNew() const override;
    // Two bytes for each element, so arrays of this kind can't be walked as arrays of
    // TDBooleanImp. ConvertBooleanKind gives the matching type, and CopyData converts a value.
    uint32_t DataSize(const ITargetPlatformAlignment*) const override { return 2; }
    bool IsFixedSize() const override { return true; }
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    // Takes two bytes from the source and writes one to the destination, so the copy is a value of
    // TDBooleanImp and no longer of this type. The options have no effect.
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    bool ConvertBooleanKind(TDImpPtr* result, bool toOld) override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    bool IsBooleanU16() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsBooleanU16(); }
};

// An address has no meaning outside of its process. It is saved as zeros, and read as null.
class TDPtrImp final : public TDImp {
public:
    uint16_t TypeCode() const override { return kTCPtr; }
    TDImpPtr MakeNew() const override;
    // The size in memory follows the target layout, or is 8 without one; it says nothing about the
    // saved size, which FlatDataSize gives.
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    // Succeeds only when the destination is a TDPtrImp too; for other kinds it logs both type
    // codes and returns kErrBadArg.
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    bool IsPtr() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsPtr(); }
};

// The element type is held by the container base and describes the target. A value is only the
// address, so reading, writing and sizing don't visit the element, which may be null.
class TDPtrToImp final : public TDSingleContainerImp {
public:
    using TDSingleContainerImp::TDSingleContainerImp;
    uint16_t TypeCode() const override { return kTCPtrTo; }
    TDImpPtr MakeNew() const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    // Ignores the data and writes zeros for each address, so the data may be null.
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    bool IsPtrTo() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsPtrTo(); }
};

class TDPStrImp final : public TDImp {  // the address of a short string
public:
    uint16_t TypeCode() const override { return kTCPStr; }
    TDImpPtr MakeNew() const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    // The same code as TDCStrImp, whatever the argument; TypeCode is what tells the two kinds
    // apart.
    uint32_t ShapeCode(uint32_t) const override { return 2; }
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    bool IsPStr() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsPStr(); }
};

// Works on addresses just as TDPStrImp does: the characters are neither saved nor read, and a
// value read back is null.
class TDCStrImp final : public TDImp {  // the address of a C string
public:
    uint16_t TypeCode() const override { return kTCCStr; }
    TDImpPtr MakeNew() const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    uint32_t ShapeCode(uint32_t) const override { return 2; }
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    bool IsCStr() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsCStr(); }
};

// Tells one poly VI from another by a time stamp alone. Most operations on values log a warning
// and return 0 or an error, so a caller should sort out this kind before it handles data.
class TDPolyVIImp final : public TDImp {  // there are no values of it
public:
    // MakeNew passes the current stamp on, so a new type made from this one still equals it in
    // that respect.
    explicit TDPolyVIImp(uint32_t timeStamp = 0) : m_timeStamp(timeStamp) {}
    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCPolyVI; }
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    TDImpPtr MakeNew() const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    // With a size of 0, no room is set aside for a value in memory.
    uint32_t DataSize(const ITargetPlatformAlignment*) const override { return 0; }
    uint32_t Alignment(const ITargetPlatformAlignment* layout) const override;
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    int64_t DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const override;
    int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    // Writes nothing and leaves *status as the caller set it, while ReadData sets kErrBadArg.
    size_t WriteData(QXDataWriter&, const void*, size_t, MgErr*) const override { return 0; }
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    // other must be a poly VI type. Use CmpTD where the kind is not yet known.
    int32_t Compare(const TDImp& other) const override;
    bool IsPolyVI() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsPolyVI(); }
    uint32_t GetTimeStamp() const { return m_timeStamp; }

private:
    // Part of the hash, of equality and of the saved body. Code that changes it has to clear the
    // hash first, as ReadTDBody does.
    uint32_t m_timeStamp;  // belongs to the type
};

void RegisterOtherFactories();  // called when the type manager starts

// For these functions a null or empty name gives an unnamed type, and a null result means that
// memory ran out. The types are not made canonical here, so a caller can still adjust them.
TDImpPtr MakeVoidTD(const char* name = nullptr);
TDImpPtr MakeBooleanU16TD(const char* name = nullptr);
TDImpPtr MakePtrTD(const char* name = nullptr);
// A null element is allowed and means that the target is not known.
TDImpPtr MakePtrToTD(const TDImpPtr& element, const char* name = nullptr);
TDImpPtr MakePolyVITD(uint32_t timeStamp);  // interned
const TDImpPtr& GetPtrToTDR();              // a pointer without a known target

// A poly VI type with the stamp 0 gives the same answer, so test the kind where the difference
// matters.
uint32_t PolyVITimeStamp(const TDImpPtr& type);  // 0 for any other type
// False for a null type as well as for a cleared flag.
bool GetBooleanFlag(const TDImpPtr& type);       // a flag that Boolean types keep when they are saved
// Returns kErrGeneric for a null or interned type and changes nothing then. The kind is not
// checked, so the caller must pass a Boolean type.
MgErr SetBooleanFlag(const TDImpPtr& type, bool on);
