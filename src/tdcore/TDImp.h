// A type descriptor: what kind of data a value is, its label and type definition, and the operations on such values.
//
// Code holds descriptors through TDImpPtr. A descriptor is born writable, is filled, and is then interned: the type
// dictionary keeps one immutable copy of each distinct type, which all threads share. To change a type, make a writable
// copy, change it, and intern that.
#pragma once
#include "tdcore/TDAttributeRefs.h"
#include "tdcore/TDKinds.h"
#include "tdcore/TDRefCounted.h"

class HandleAllocationInterface;
class ITargetPlatformAlignment;
class ITDVisitor;
class QXDataReader;
class QXDataWriter;
class TDDataReader;
class TDDataWriter;
class TDImpPtr;
struct TDBodyCursor;

// Bits of a descriptor's flags.
enum TDFlags : uint32_t {
    kTDInterned = 0x1,     // the shared copy in the dictionary, which never changes
    kTDBooleanFlag = 0x2,  // only for Booleans
    kTDEphemeral = 0x4,
    kTDFlag3 = 0x8,
    kTDRecursiveMark = 0x10,
    kTDGeneric = 0x2000,
    kTDFlag14 = 0x4000,  // only kept when types are saved and read
};

// Options of CmpTD.
enum TDCmpOptions : uint32_t {
    kCmpNames = 0x1,
    kCmpNamesBelow = 0x2,          // compares names from the next level down
    kCmpTypedefIsDifferent = 0x4,  // a difference of type definitions counts as kTDDifferent
    kCmpTypedefAloneIsFine = 0x8,
    kCmpLengthsMayDiffer = 0x10,  // for texts and arrays; a view counts as the viewed type
    kCmpTerminalsOnly = 0x20,     // for functions: compares only what callers see
    kCmpFlags = 0x40,
    kCmpFormatsMayDiffer = 0x80,  // for fixed-point numbers
    // A cluster may equal a set or map, and a plain value a refnum or enumeration, since they are saved alike.
    kCmpAsSaved = 0x100,
    kCmpUserRefnums = 0x200,      // compares refnums of kinds that libraries define by all parts of their types
    kCmpTypedefIs0x20 = 0x400,    // a difference of type definitions counts as kTD0x20
    kCmpInCollection = 0x800,     // a reference to a narrower class of objects fits without conversion
    kCmpTellLosses = 0x2000,      // the result tells the possible conversions, and what they lose
    // Compares for a conversion of values: variants decide, units may be missing, arrays accept clusters.
    kCmpOfValues = 0x4000,
    kCmpIgnoreTypedefTimes = 0x8000,
    kCmpTablesStay = 0x10000,      // digital tables don't convert to waveforms
    kCmpAncestorsServe = 0x10000,  // the same bit for refnums: classes need only be related
    kCmpByStructure = 0x20000,     // measurement data count as the clusters of which they consist
    kCmpIgnoreTypedefs = 0x40000,
    kCmpDispatchMayDiffer = 0x40000,  // the same bit for functions: ignores the classes of their dispatch terminals
    kCmpPolymorphicUnitsMatch = 0x80000,
    kCmpTypedefDone = 0x100000,       // internal: type definitions have been compared already
    kCmpOnlyWaveforms = 0x200000,     // measurement data match no other types
    kCmpClassesMayDiffer = 0x400000,  // for the terminals of a function
    kCmpNarrowerIsFine = 0x800000,    // accepts an enumeration for a plain number, and a narrower class of objects
    kCmpTerminalLengthsMayDiffer = 0x1000000,
    kCmpUnwrapped = 0x2000000,      // set by CmpTDUnwrapped
    kCmpOnlyDimsCount = 0x4000000,  // for arrays: ignores the sizes
    kCmpGeneric = 0x8000000,
    kCmpEphemeral = 0x10000000,
    kCmpIgnoreThralls = 0x20000000,
    kCmpSkipIds = 0x40000000,  // ignores the classes of refnums
    kCmpIgnoreHeldTypes = 0x80000000,
};

// Bits of the result; 0 means equal types.
enum TDCmpResult : uint32_t {
    kTDTypedefsDiffer =
        // Also when only the sign of integers differs, or one refnum is of any kind. The bytes need no conversion.
        0x1,
    kTDServes = 0x2,  // a value of one type can be used as the other one: names and texts, an object for its ancestor
    kTDLengthsDiffer = 0x8,
    kTDConverts = 0x10,      // a conversion is possible
    kTD0x20 = 0x20,          // type definitions differ, if kCmpTypedefIs0x20 is set
    kTDValueDecides = 0x40,  // see RefineCmpResult
    kTDItemsDiffer = 0x80,
    kTDDifferent = 0x100,
    kTDDimsDiffer = 0x200,
    kTDElementMatches = 0x400,
    kTDUnitsDiffer = 0x800,
    kTDEltCountsDiffer = 0x1000,
    kTDPaneDiffers = 0x2000,
    kTDRefnumKindsDiffer = 0x4000,
    kTDNamesDiffer = 0x8000,
    kTDLoses = 0x80000,         // the conversion loses information
    kTDUnconvertible = 0x7FC0,  // any of these bits: no conversion is possible
};

// Options of CopyData and CopyDataConvert.
enum TDCopyOptions : uint32_t {
    kCopyOtherBooleans = 0x1,      // for CopyData: the destination has Booleans of the other style
    kConvertSkipArrays = 0x2,      // doesn't convert arrays in clusters
    // Converts for display: collections become clusters of count and array, refnums become names.
    kConvertProbe = 0x4,
    kConvertIgnoreOverflow = 0x8,  // for fixed-point numbers
    kCopyKeepContexts = 0x40,      // the contents of variants stay in their application context
};

// For VisitElts. An answer of -1 skips the contents of the node, any other value but 0 ends the walk. A visitor may
// store a descriptor in replacement (never null), which then replaces the node in a writable tree.
using TDVisitProc = int32_t (*)(TDImp& node, void* argument, TDImpPtr* replacement);
using TDDescendProc = bool (*)(TDImp& node, void* argument);

class TDImp : public TDRefCountedHashedObj {
public:
    TDImp();  // without attributes
    TDImp(const TDNameImpPtr& name, const TDTypedefImpPtr& typedefAttr,
          uint16_t plainCode = 0);  // attributes may be null
    ~TDImp() override;

    // The order of the virtual functions is fixed, since other components extend this class.
    uint32_t Hash() const override;  // only interned descriptors cache it
    uint32_t ComputeHash() const override;
    virtual uint16_t TypeCode() const = 0;
    // Adds the size of the record to *size. Adds nothing when the writer has the type already: then *index is its
    // index, else -1.
    virtual MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const;
    virtual bool IsEqual(const TDImp& other) const;
    virtual TDImpPtr MakeNew() const = 0;  // an empty writable descriptor of the same class; null when memory runs out
    // Copy all parts of this descriptor into a new one of the same class, as writable or as interned types. They throw
    // std::bad_alloc when memory runs out, since half a copy would be another type.
    virtual void MemberCheckOut(TDImp& target) const;
    virtual void MemberCheckIn(TDImp& target) const;
    virtual bool HasEnum() const { return false; }
    virtual bool HasUnits() const { return false; }
    virtual bool EphemeralizeTD(bool queryOnly);  // answers the previous state, here and below
    virtual bool UnEphemeralizeTD(bool queryOnly);
    virtual MgErr FlattenTD(TDDataWriter& writer, int32_t* index) const;
    virtual MgErr WriteTDBody(TDDataWriter& writer) const;
    virtual MgErr ReadTDBody(TDDataReader& reader);
    // Answers the number of bytes that it has added to the cursor's spare area.
    virtual size_t ResolveEltIndices(TDBodyCursor& cursor) const;

    // Values of the type. Sizes are in bytes; without a layout they are those of this process.
    virtual uint32_t VerifyData(const void* data) const;  // 0 for a valid value
    virtual uint32_t DataSize(const ITargetPlatformAlignment* layout) const = 0;
    virtual uint32_t Alignment(const ITargetPlatformAlignment* layout) const;
    virtual uint32_t AlignOffset(uint32_t offset, const ITargetPlatformAlignment* layout) const;
    virtual bool IsValid() const;
    // Makes a default value. initialised: fills in only missing parts. clear: the bytes have no contents yet.
    virtual MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const;
    // Free or shrink what the value in [begin, end) owns, and answer the number of freed bytes. dispose: frees its
    // handles, too.
    virtual int64_t DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const;
    virtual uint32_t ShapeCode(uint32_t selector) const;  // 0: values own nothing, and can be copied as bytes
    virtual int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const;
    virtual size_t FlatDataSize(QXDataWriter& writer, const void* data) const;  // data null: the smallest possible size
    virtual bool IsFixedSize() const;  // whether every value has that size
    // These handle count consecutive values. A null address skips them, or writes defaults. They answer the number of
    // bytes read or written.
    virtual size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const;
    virtual size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const;
    virtual MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const;
    // Called for the destination type before a conversion. True when it has converted the value.
    virtual bool CopyDataConvertAsDestination(const TDImpPtr& sourceType, const void* source, void* destination,
                                              uint32_t options, MgErr* result) const;
    // Called for the source type if that has not happened.
    virtual MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                      uint32_t options) const;
    virtual MgErr ResetToDefaultData(void* data) const;
    virtual uint32_t RefineCmpResult(uint32_t result, const void* context, const TDImpPtr& other,
                                     TDImpPtr* resolved) const;
    virtual bool ConvertBooleanKind(TDImpPtr* result, bool toOld);  // true when *result is a new descriptor
    virtual void Accept(ITDVisitor& visitor);
    virtual void Dump(const char* prefix) const;

    // Comparisons of types. CmpTD gets two descriptors whose attributes have been compared already.
    virtual uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const;
    virtual bool CmpTDOverride(const TDImp& other, uint32_t options, uint32_t* bits) const;
    virtual int32_t Compare(const TDImp& other) const;  // the order of types with the same code and equal attributes
    virtual bool IsCoercibleTo(const TDImp& other) const;

#define TD_PREDICATE(name)      \
    virtual bool name() const { \
        return false;           \
    }
    TD_PREDICATES_1(TD_PREDICATE)
    virtual bool IsErrorCluster([[maybe_unused]] bool lenient) const {
        return false;
    }  // lenient: accepts any integer as a code
    virtual bool IsFPGAInterfaceDynamicRefnum() const {
        return false;
    }
    virtual bool IsGeneric() const {
        return (m_flags & kTDGeneric) != 0;
    }
    virtual bool ContainsGeneric() const {
        return false;
    }
    TD_PREDICATES_2(TD_PREDICATE)
#undef TD_PREDICATE

    virtual int32_t VisitElts(TDVisitProc visit, void* argument, TDDescendProc descend, TDImpPtr* replacement);
    virtual uint64_t GetContext() const;
    virtual void SetContext(uint64_t context);
    virtual void SetGeneric(bool on);
    virtual bool HasContext() const;

    bool IsInterned() const {
        return (m_flags & kTDInterned) != 0;
    }
    uint32_t Flags() const {
        return m_flags;
    }
    void SetFlags(uint32_t flags);  // sets all flags but kTDInterned
    const TDNameImpPtr& NameAttr() const {
        return m_name;
    }
    const TDTypedefImpPtr& TypedefAttr() const {
        return m_typedef;
    }
    void SetNameAttr(const TDNameImpPtr& name);
    void SetTypedefAttr(const TDTypedefImpPtr& typedefAttr);

    // Fast answers for frequent operations, without a virtual call. The type code of numbers, strings and clusters
    // without the additions for items or units; 0 for other types.
    uint16_t PlainCode() const {
        return m_plainCode;
    }
    // The size of a value in this process if the type has noted it, else 0.
    uint32_t KnownSize() const {
        return __atomic_load_n(&m_knownSize, __ATOMIC_RELAXED);
    }

    // Writes the index of an element. True when the writer has the element's record.
    static bool WriteEltIndex(const TDImp& element, TDDataWriter& writer);
    static bool IsKind(const TDImp&) {
        return true;
    }  // every class defines its own, which TDRead and TDWrite call

protected:
    explicit TDImp(uint16_t plainCode);  // without attributes
    // Notes a size that never changes: a constant one, or that of an interned type.
    void NoteSize(uint32_t size) const {
        __atomic_store_n(&m_knownSize, size, __ATOMIC_RELAXED);
    }
    [[noreturn]] static void AbandonCopy();  // for the two functions that copy, when memory runs out for a part
    // The common part of the walk. True: continue with the elements; false: *result is the answer.
    bool VisitSelf(TDVisitProc visit, void* argument, TDDescendProc descend, TDImpPtr* replacement, int32_t* result);

private:
    friend class TDDictionary;
    TDNameImpPtr m_name;
    TDTypedefImpPtr m_typedef;
    uint32_t m_flags = 0;
    const uint16_t m_plainCode = 0;
    mutable uint32_t m_knownSize = 0;  // atomic
};

// The complete comparison of two descriptors, including their attributes.
uint32_t CompareTD(const TDImp& a, const TDImp& b, uint32_t options);
// A total order: by type codes, names, type definitions, and then the kind's own order.
int32_t CompareTDOrder(const TDImp& a, const TDImp& b);
// The same with names last, for two types that CompareTD distinguishes. Types that it finds equal then have one place
// in the order.
int32_t CompareTDOrderNamesLast(const TDImp& a, const TDImp& b);
