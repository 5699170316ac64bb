// Values of automation on another platform. Here such a variant is an empty slot, and interfaces have no values.
#pragma once
#include "tdcore/TDImp.h"
#include "tdcore/TDImpPtr.h"

// The common base of the three kinds, with behaviour that fits the interfaces: no size, no valid
// value, and errors for attempts to read, write or copy data. The variant overrides what it needs
// to act as a slot. Objects have no fields of their own here; the class itself carries the kind.
class TDExtDataImp : public TDImp {
public:
    // Saved types contain the numbers.
    enum Kind : uint16_t { kNone = 0, kOleVariant = 1, kIDispatch = 2, kIUnknown = 3 };

    using TDImp::TDImp;
    // The kind goes into the hash because IsEqual compares it; the type code is the same for all
    // three.
    uint32_t ComputeHash() const override { return TDImp::ComputeHash() + ExtDataTypeKind(); }
    uint16_t TypeCode() const override { return kTCExtData; }
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader&) override { return kErrNone; }  // the factory has read the body
    // Gives 0 with a warning, as an interface should not be asked for its size.
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    // Interfaces are not valid as types of data; the variant overrides this with true.
    bool IsValid() const override { return false; }
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    // There is nothing to release or to shrink, so both methods report 0 without looking at their
    // arguments.
    int64_t DeflateData(void*, void*, bool, HandleAllocationInterface*) const override { return 0; }
    int64_t ShrinkData(void*, void*, bool, HandleAllocationInterface*) const override { return 0; }
    // This is 0 without a warning, whereas ReadData and WriteData set an error on the stream.
    size_t FlatDataSize(QXDataWriter&, const void*) const override { return 0; }
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    void Accept(ITDVisitor& visitor) override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsExtData() const override { return true; }
    // Equality, order, hash and the saved body all rest on this number, so a new subclass needs a
    // value of its own, and MakeExtDataTD must know it to load it.
    virtual Kind ExtDataTypeKind() const = 0;
    static bool IsKind(const TDImp& type) { return type.IsExtData(); }
};

// The one kind with data: a slot for a pointer that is null after inflating and after reading.
// Since there is no content, copying and converting between variants succeed without doing
// anything.
class TDOleVariantImp final : public TDExtDataImp {
public:
    TDImpPtr MakeNew() const override;
    // The size of the pointer that InflateDefData and ReadData store; the layout of the target
    // platform doesn't change it.
    uint32_t DataSize(const ITargetPlatformAlignment*) const override { return 8; }
    bool IsValid() const override { return true; }
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    uint32_t ShapeCode(uint32_t) const override { return 1; }
    // Depends on the version of the writer and not on the value: 16 bytes for older versions, 4
    // for newer ones.
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    // The destination is not written, so it must already have been inflated; a copy doesn't turn a
    // fresh slot into null.
    MgErr CopyData(const void*, void*, uint32_t, uint64_t) const override { return kErrNone; }
    bool CopyDataConvertAsDestination(const TDImpPtr& sourceType, const void* source, void* destination,
                                      uint32_t options, MgErr* result) const override;
    void Accept(ITDVisitor& visitor) override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool IsOleVariant() const override { return true; }
    Kind ExtDataTypeKind() const override { return kOleVariant; }
    static bool IsKind(const TDImp& type) { return type.IsOleVariant(); }
};

// Adds just its identity to the base class, and inherits the methods that refuse data.
class TDIDispatchImp final : public TDExtDataImp {
public:
    TDImpPtr MakeNew() const override;
    void Accept(ITDVisitor& visitor) override;
    // The base class also uses this to choose the name in its warning about sizes.
    bool IsIDispatch() const override { return true; }
    Kind ExtDataTypeKind() const override { return kIDispatch; }
    static bool IsKind(const TDImp& type) { return type.IsIDispatch(); }
};

// Like the type before it, but with a number of its own, so the two are unequal and are saved as
// different kinds.
class TDIUnknownImp final : public TDExtDataImp {
public:
    TDImpPtr MakeNew() const override;
    void Accept(ITDVisitor& visitor) override;
    bool IsIUnknown() const override { return true; }
    Kind ExtDataTypeKind() const override { return kIUnknown; }
    static bool IsKind(const TDImp& type) { return type.IsIUnknown(); }
};

// Until this has run, the type manager has no factory from here for the type code, and saved types
// of these kinds can't be created through it.
void RegisterExtDataFactory();  // called when the type manager starts

// The type is checked before the cast, so other types may be passed; 0 is kNone, which none of the
// three classes returns.
uint16_t ExtDataTypeKind(const TDImpPtr& type);  // 0 for any other type
// Null can also mean that memory ran out.
TDImpPtr MakeExtDataTD(uint16_t kind);           // writable; null for an unknown kind
