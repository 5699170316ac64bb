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
    kTDInterned = 0x1,     // the shared copy held by the dictionary: never changed
    kTDBooleanFlag = 0x2,  // Booleans only
    kTDEphemeral = 0x4,
    kTDFlag3 = 0x8,
    kTDRecursiveMark = 0x10,
    kTDGeneric = 0x2000,
    kTDFlag14 = 0x4000,  // carried through saving
};

// Options of CmpTD.
enum TDCmpOptions : uint32_t {
    kCmpNames = 0x1,
    kCmpNamesBelow = 0x2,          // from the next level down
    kCmpTypedefIsDifferent = 0x4,  // a typedef difference counts as kTDDifferent
    kCmpTypedefAloneIsFine = 0x8,
    kCmpLengthsMayDiffer = 0x10,  // of texts and arrays; a view counts as what it views
    kCmpTerminalsOnly = 0x20,     // of functions, what their callers see
    kCmpFlags = 0x40,
    kCmpFormatsMayDiffer = 0x80,  // of fixed-point numbers
    kCmpAsSaved = 0x100,          // a cluster may equal a set or map, a plain value a refnum or enumeration: as saved
    kCmpUserRefnums = 0x200,      // of kinds that libraries define, by all that their types say
    kCmpTypedefIs0x20 = 0x400,    // a typedef difference counts as kTD0x20
    kCmpInCollection = 0x800,     // a reference to a narrower class of objects serves without conversion
    kCmpTellLosses = 0x2000,      // which conversions there are, and what they lose
    kCmpOfValues = 0x4000,        // for a value to convert: variants decide, units may be missing, arrays take clusters
    kCmpIgnoreTypedefTimes = 0x8000,
    kCmpTablesStay = 0x10000,      // digital tables don't become waveforms
    kCmpAncestorsServe = 0x10000,  // the same bit for refnums: classes need only be related
    kCmpByStructure = 0x20000,     // measurement data as the clusters that they are
    kCmpIgnoreTypedefs = 0x40000,
    kCmpDispatchMayDiffer = 0x40000,  // the same bit for functions: the classes of their dispatch terminals
    kCmpPolymorphicUnitsMatch = 0x80000,
    kCmpTypedefDone = 0x100000,       // internal: the typedef level has been handled
    kCmpOnlyWaveforms = 0x200000,     // measurement data match nothing else
    kCmpClassesMayDiffer = 0x400000,  // of a function's terminals
    kCmpNarrowerIsFine = 0x800000,    // an enumeration for a plain number, a narrower class of objects
    kCmpTerminalLengthsMayDiffer = 0x1000000,
    kCmpUnwrapped = 0x2000000,      // set by CmpTDUnwrapped
    kCmpOnlyDimsCount = 0x4000000,  // of arrays, not the sizes
    kCmpGeneric = 0x8000000,
    kCmpEphemeral = 0x10000000,
    kCmpIgnoreThralls = 0x20000000,
    kCmpSkipIds = 0x40000000,  // all classes of a refnum kind count as one
    kCmpIgnoreHeldTypes = 0x80000000,
};

// Bits of its result; 0 is the same type.
enum TDCmpResult : uint32_t {
    kTDTypedefsDiffer =
        0x1,          // also: only the sign of integers, or one refnum is of any kind. The bytes serve as they are
    kTDServes = 0x2,  // a value of one serves as the other: names and texts, an object for its ancestor
    kTDLengthsDiffer = 0x8,
    kTDConverts = 0x10,      // a conversion settles it
    kTD0x20 = 0x20,          // typedefs differ, where kCmpTypedefIs0x20 asked for it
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
    kTDLoses = 0x80000,         // the conversion loses something
    kTDUnconvertible = 0x7FC0,  // any of these: there is no conversion
};

// Options of CopyData and CopyDataConvert.
enum TDCopyOptions : uint32_t {
    kCopyOtherBooleans = 0x1,      // CopyData: the destination holds Booleans of the other style
    kConvertSkipArrays = 0x2,      // arrays in clusters stay as they are
    kConvertProbe = 0x4,           // for people to see: collections as clusters of count and array, refnums as names
    kConvertIgnoreOverflow = 0x8,  // of fixed-point numbers
    kCopyKeepContexts = 0x40,      // what variants hold stays in its application context
};

// VisitElts: -1 skips what is inside the node, any other value but 0 ends the walk. The visit may put a descriptor into
// replacement (never null), which then takes the node's place in a writable tree.
using TDVisitProc = int32_t (*)(TDImp& node, void* argument, TDImpPtr* replacement);
using TDDescendProc = bool (*)(TDImp& node, void* argument);

class TDImp : public TDRefCountedHashedObj {
public:
    TDImp();  // no attributes
    TDImp(const TDNameImpPtr& name, const TDTypedefImpPtr& typedefAttr,
          uint16_t plainCode = 0);  // attributes may be null
    ~TDImp() override;

    // The virtual operations keep their order: others extend this class.
    uint32_t Hash() const override;  // cached only in interned descriptors
    uint32_t ComputeHash() const override;
    virtual uint16_t TypeCode() const = 0;
    // Adds the size of the record to *size, or nothing when the writer holds the type; *index: its index there or -1.
    virtual MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const;
    virtual bool IsEqual(const TDImp& other) const;
    virtual TDImpPtr MakeNew() const = 0;  // empty, writable, of the same class; null when memory runs out
    // Fill a new descriptor of the same class with writable, or interned, copies of everything that this one has. They
    // throw std::bad_alloc when memory runs out: half a copy would be another type.
    virtual void MemberCheckOut(TDImp& target) const;
    virtual void MemberCheckIn(TDImp& target) const;
    virtual bool HasEnum() const { return false; }
    virtual bool HasUnits() const { return false; }
    virtual bool EphemeralizeTD(bool queryOnly);  // the previous state, here and below
    virtual bool UnEphemeralizeTD(bool queryOnly);
    virtual MgErr FlattenTD(TDDataWriter& writer, int32_t* index) const;
    virtual MgErr WriteTDBody(TDDataWriter& writer) const;
    virtual MgErr ReadTDBody(TDDataReader& reader);
    virtual size_t ResolveEltIndices(TDBodyCursor& cursor) const;  // the bytes appended to the cursor's spare area

    // Values of the type. Sizes in bytes; without a layout those of this process.
    virtual uint32_t VerifyData(const void* data) const;  // 0 is good
    virtual uint32_t DataSize(const ITargetPlatformAlignment* layout) const = 0;
    virtual uint32_t Alignment(const ITargetPlatformAlignment* layout) const;
    virtual uint32_t AlignOffset(uint32_t offset, const ITargetPlatformAlignment* layout) const;
    virtual bool IsValid() const;
    // Makes a default value. Initialised: only what is missing. Clear: the bytes hold nothing yet.
    virtual MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const;
    // Free and shrink what the value in [begin, end) owns; the bytes released. With dispose its handles go too.
    virtual int64_t DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const;
    virtual uint32_t ShapeCode(uint32_t selector) const;  // 0: values own nothing and are copied as bytes
    virtual int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const;
    virtual size_t FlatDataSize(QXDataWriter& writer, const void* data) const;  // without data: the least of any value
    virtual bool IsFixedSize() const;  // whether that is the size of every value
    // Count consecutive values; a null address skips them, or writes defaults. The bytes consumed or produced.
    virtual size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const;
    virtual size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const;
    virtual MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const;
    // Asked of the destination type before a conversion: true when it has converted the value itself.
    virtual bool CopyDataConvertAsDestination(const TDImpPtr& sourceType, const void* source, void* destination,
                                              uint32_t options, MgErr* result) const;
    // Asked of the source type otherwise.
    virtual MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                      uint32_t options) const;
    virtual MgErr ResetToDefaultData(void* data) const;
    virtual uint32_t RefineCmpResult(uint32_t result, const void* context, const TDImpPtr& other,
                                     TDImpPtr* resolved) const;
    virtual bool ConvertBooleanKind(TDImpPtr* result, bool toOld);  // true when *result is a new descriptor
    virtual void Accept(ITDVisitor& visitor);
    virtual void Dump(const char* prefix) const;

    // Types among themselves. CmpTD gets two descriptors whose attributes have been compared.
    virtual uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const;
    virtual bool CmpTDOverride(const TDImp& other, uint32_t options, uint32_t* bits) const;
    virtual int32_t Compare(const TDImp& other) const;  // order among types of one code with equal attributes
    virtual bool IsCoercibleTo(const TDImp& other) const;

#define TD_PREDICATE(name)      \
    virtual bool name() const { \
        return false;           \
    }
    TD_PREDICATES_1(TD_PREDICATE)
    virtual bool IsErrorCluster([[maybe_unused]] bool lenient) const {
        return false;
    }  // lenient: any integer as code
    virtual bool IsFPGAInterfaceDynamicRefnum() const {
        return false;
    }
    virtual bool HasFlag13() const {
        return (m_flags & kTDGeneric) != 0;
    }
    virtual bool ContainsFlag13() const {
        return false;
    }
    TD_PREDICATES_2(TD_PREDICATE)
#undef TD_PREDICATE

    virtual int32_t VisitElts(TDVisitProc visit, void* argument, TDDescendProc descend, TDImpPtr* replacement);
    virtual uint64_t GetContext() const;
    virtual void SetContext(uint64_t context);
    virtual void SetFlag13(bool on);
    virtual bool HasContext() const;

    bool IsInterned() const {
        return (m_flags & kTDInterned) != 0;
    }
    uint32_t Flags() const {
        return m_flags;
    }
    void SetFlags(uint32_t flags);  // all but kTDInterned
    const TDNameImpPtr& NameAttr() const {
        return m_name;
    }
    const TDTypedefImpPtr& TypedefAttr() const {
        return m_typedef;
    }
    void SetNameAttr(const TDNameImpPtr& name);
    void SetTypedefAttr(const TDTypedefImpPtr& typedefAttr);

    // What frequent operations learn without a virtual call. The type code without what items or units add, of numbers,
    // strings and clusters; 0 for other types.
    uint16_t PlainCode() const {
        return m_plainCode;
    }
    // The bytes of a value in this process when the type has noted them, else 0.
    uint32_t KnownSize() const {
        return __atomic_load_n(&m_knownSize, __ATOMIC_RELAXED);
    }

    // True when the writer holds the element and its index has been written.
    static bool WriteEltIndex(const TDImp& element, TDDataWriter& writer);
    static bool IsKind(const TDImp&) {
        return true;
    }  // each class has its own; TDRead and TDWrite ask it

protected:
    explicit TDImp(uint16_t plainCode);  // no attributes
    // Only a size that stays: a constant one, or that of an interned type.
    void NoteSize(uint32_t size) const {
        __atomic_store_n(&m_knownSize, size, __ATOMIC_RELAXED);
    }
    [[noreturn]] static void AbandonCopy();  // for these two, when a part answers that it has no memory
    // The walk's common part. True: go on with the elements; false: *result is the answer.
    bool VisitSelf(TDVisitProc visit, void* argument, TDDescendProc descend, TDImpPtr* replacement, int32_t* result);

private:
    friend class TDDictionary;
    TDNameImpPtr m_name;
    TDTypedefImpPtr m_typedef;
    uint32_t m_flags = 0;
    const uint16_t m_plainCode = 0;
    mutable uint32_t m_knownSize = 0;  // atomic
};

// The full comparison of two descriptors, attributes included.
uint32_t CompareTD(const TDImp& a, const TDImp& b, uint32_t options);
// The total order: type codes, names, typedefs, then the kind's own order.
int32_t CompareTDOrder(const TDImp& a, const TDImp& b);
// The same for two types that CompareTD tells apart, with the names last: types that it takes for one have one place
// among the others.
int32_t CompareTDOrderNamesLast(const TDImp& a, const TDImp& b);
