// Lists of the type descriptors' many uniform operations, and the names of the descriptor classes.
#pragma once
#include "mgcore/MgTypes.h"

// Type codes: the low byte of a saved record's type word. Never renumber them.
enum TDTypeCode : uint16_t {
    // Zero also serves as "no": BasicNumericCode in TDImpPtr answers 0 for whatever is not a basic
    // number, and PlainCode there takes a noted 0 to mean that nothing was noted and falls back on
    // TypeCode. No number can therefore have this code.
    kTCVoid = 0x00,
    // The basic numbers fill 0x01 to 0x0E without a gap, which lets BasicNumericCode recognise
    // them by an upper limit alone.
    kTCInt8 = 0x01,
    kTCInt16 = 0x02,
    kTCInt32 = 0x03,
    kTCInt64 = 0x04,
    // Each unsigned integer stands four above the signed one of the same width: kTCInt16 is 0x02,
    // and 0x02 + 4 gives 0x06, kTCUInt16.
    kTCUInt8 = 0x05,
    kTCUInt16 = 0x06,
    kTCUInt32 = 0x07,
    kTCUInt64 = 0x08,
    // The three real codes are followed by their complex partners, so a complex code is the real
    // one plus 3: 0x09 + 3 gives 0x0C, kTCComplex64.
    kTCFloat32 = 0x09,
    kTCFloat64 = 0x0A,
    kTCFloatExt = 0x0B,
    kTCComplex64 = 0x0C,
    kTCComplex128 = 0x0D,
    // The upper limit in BasicNumericCode: plain codes up to this one are returned as they are,
    // and greater ones, such as kTCFixedPoint, become 0. A basic number added above it would be
    // missed there, and also by ShapeCode in TDImpPtr, which builds on that answer.
    kTCComplexExt = 0x0E,
    // The code is that of the plain integer plus 0x10: 0x05 + 0x10 gives 0x15. It lies above
    // kTCComplexExt, so BasicNumericCode has to start from PlainCode, not from TypeCode, to find
    // the integer beneath.
    kTCEnumUInt8 = 0x15,  // an unsigned integer with item names
    kTCEnumUInt16 = 0x16,
    kTCEnumUInt32 = 0x17,
    // The step is 0x10 again: kTCFloat32, 0x09, becomes 0x19, and kTCComplexExt, 0x0E, becomes
    // 0x1E.
    kTCUnitFloat32 = 0x19,  // a floating-point number with a physical unit; the others follow in order
    kTCUnitFloat64 = 0x1A,
    kTCUnitFloatExt = 0x1B,
    kTCUnitComplex64 = 0x1C,
    kTCUnitComplex128 = 0x1D,
    kTCUnitComplexExt = 0x1E,
    kTCBooleanU16 = 0x20,
    kTCBoolean = 0x21,
    // This row mixes two groups. In TD_VISITED the string, path, picture, tag and substring kinds
    // lead to StringBase, but CStr and PStr stand directly under TD, so the upper four bits of a
    // code don't tell whether a type belongs to StringBase.
    kTCString = 0x30,
    kTCPath = 0x32,
    kTCPict = 0x33,
    kTCCStr = 0x34,
    kTCPStr = 0x35,
    kTCTag = 0x37,
    kTCSubString = 0x3F,
    // ArrayBase in TD_VISITED covers this code, kTCArrayDataPtr and kTCSubArray, but also
    // kTCArrayInterface, which is 0xA0. A range check from 0x40 to 0x4F would miss the last one.
    kTCArray = 0x40,
    kTCArrayDataPtr = 0x41,
    kTCSubArray = 0x4F,
    kTCCluster = 0x50,
    kTCVariant = 0x53,
    // One code for a whole family: timestamps, digital tables and the many waveforms lead to
    // MeasureData in TD_VISITED, and none of them has its own code here. Tell them apart with
    // predicates such as IsTimestamp.
    kTCMeasureData = 0x54,
    kTCComplexFixedPoint = 0x5E,
    kTCFixedPoint = 0x5F,
    // The order of the block codes doesn't follow their classes. In TD_VISITED 0x60 and 0x63 lead
    // to SizedBlock, while 0x61, 0x62 and 0x64 lead to BlockContainer, so no single range of codes
    // picks out either group.
    kTCBlock = 0x60,
    kTCTypeBlock = 0x61,
    kTCVoidBlock = 0x62,
    kTCAlignedBlock = 0x63,
    kTCRepeatedBlock = 0x64,
    kTCAlignmentMarker = 0x65,
    // The only refnum code in this list, although TD_VISITED tells many refnum classes apart. The
    // exact kind has to come from a predicate such as IsQueueRefnum.
    kTCRefnum = 0x70,
    // Sets and maps share the 0x70 row with refnums but are containers: in TD_VISITED a set leads
    // to SingleContainer and a map to MultiContainer. Compare with kTCRefnum itself, not with the
    // upper four bits.
    kTCSet = 0x73,
    kTCMap = 0x74,
    kTCPtr = 0x80,
    kTCPtrTo = 0x83,
    kTCExtData = 0x84,
    kTCArrayInterface = 0xA0,
    // TDInterfaceToDataImp answers this code from TypeCode, and its factory is registered under
    // the same one; the two have to agree.
    kTCInterfaceToData = 0xA1,
    kTCFunction = 0xF0,
    kTCTypedefPrefix = 0xF1,  // begins the typedef's part of a record; not a type
    kTCPolyVI = 0xF2,
    // Not the same as kTCVoid, which is a real type. BasicNumericCode doesn't pass this value on
    // but gives 0 for null.
    kTCNull = 0xFF,  // the code of a null reference
};

// The kind predicates without arguments, in slot order: false unless a kind overrides them. IsErrorCluster, which has
// an argument, stands in TDImp itself, between MatchesClusterShapeB and IsFPGAInterfaceDynamicRefnum.
#define TD_PREDICATES_1(X)                                                                                          \
    X(IsVoid) X(IsNumeric) X(IsBasicNumeric) X(IsInteger) X(IsFloatingPoint) X(IsComplex) X(IsFixedPoint)           \
    X(IsCluster) X(IsNumericCluster) X(IsArrayBase) X(IsArrayInterface) X(IsInterfaceToData) X(IsArrayOrSubArray)   \
    X(IsArray) X(IsSubArray) X(IsArrayDataPtr) X(IsStringBase) X(IsStringOrSubString) X(IsString) X(IsSubString)    \
    X(IsCollection) X(IsSetCollection) X(IsMapCollection) X(IsPict) X(IsPath) X(IsTag) X(IsUserDefinedTag)          \
    X(IsBoolean) X(IsBooleanU16) X(IsRefnum) X(IsRCRefnum) X(IsIORefnum) X(IsSyncRefnum) X(IsTagRefnum)             \
    X(IsGenericRefnum) X(IsByteStreamRefnum) X(IsDeviceRefnum) X(IsOccurrenceRefnum) X(IsReservedRefnumKind)        \
    X(IsTCPNetConnRefnum) X(IsMenuRefnum) X(IsKelvastRefnum) X(IsUDPNetConnRefnum) X(IsIrdaNetConnRefnum)           \
    X(IsBlueToothRefnum) X(IsContainerRefnum) X(IsDataLogRefnum) X(DataLogRefnumQuery) X(IsKVRFFileRefnum)          \
    X(IsNotifierRefnum) X(IsQueueRefnum) X(IsDataValueRefnum) X(IsFIFORefnum) X(IsUserEventRefnum)                  \
    X(IsTevrinRefnum) X(IsVisaRefnum) X(IsIVIRefnum) X(IsUDRefnum) X(IsUserDefinedRefnum) X(IsUDTagRefnum)          \
    X(IsUserDefinedTagFlattenRefnum) X(IsPlivexRefnum) X(IsCallbackRefnum) X(IsEventRegRefnum) X(IsQXObjRefnum)     \
    X(QXObjRefnumQuery1) X(QXObjRefnumQuery2) X(QXObjRefnumQuery3) X(QXObjRefnumOMIdQuery) X(QXObjRefnumQuery5)     \
    X(QXObjRefnumQuery6) X(QXObjRefnumQuery7) X(QXObjRefnumQuery8) X(IsDotNetRefnum) X(IsUDClassInst)               \
    X(IsAutoRefnum) X(IsMeasureData) X(IsTimestamp) X(IsDigitalTable) X(IsDigitalWaveform) X(IsExpressDynamic)      \
    X(IsWaveform) X(IsAnalogWaveform) X(IsInt8Waveform) X(IsInt16Waveform) X(IsInt32Waveform) X(IsInt64Waveform)    \
    X(IsUInt8Waveform) X(IsUInt16Waveform) X(IsUInt32Waveform) X(IsUInt64Waveform) X(IsFloat32Waveform)             \
    X(IsFloat64Waveform) X(IsOldFloat64Waveform) X(IsFloatExtWaveform) X(IsComplex64Waveform)                       \
    X(IsComplex128Waveform) X(IsComplexExtWaveform) X(IsFloat64WaveformArray) X(IsSizedBlock) X(IsBlock)            \
    X(IsAlignedBlock) X(IsTypeBlock) X(IsVoidBlock) X(IsRepeatedBlock) X(IsAlignmentMarker) X(IsPtrTo) X(IsVariant) \
    X(IsExtData) X(IsOleVariant) X(IsIDispatch) X(IsIUnknown) X(IsFunction) X(IsPStr) X(IsCStr) X(IsPtr)            \
    X(IsContainer) X(IsSingleContainer) X(IsMultiContainer) X(IsPolyVI) X(IsSubArrayOrSubString)                    \
    X(MatchesClusterShapeA) X(MatchesClusterShapeB)
// Continues the first list after the two predicates that stand between them in slot order. The
// caller supplies X, a macro that is applied to each name: with TD_PREDICATE from TDImpPtr,
// X(HasFunctionExtra) becomes a function of that name which answers false for null and otherwise
// asks the descriptor. A name added here thus appears in each class that expands the list.
#define TD_PREDICATES_2(X)                                                                                   \
    X(IsPythonSessionRefnum) X(IsTLSNetworkConfigRefnum) X(IsMATLABSessionRefnum) X(IsPythonObjectRefnum)    \
    X(HasFunctionExtra)

// What a visitor tells apart, in the order of its operations: X(name, class, the more general name). The ids of
// refnums come last, Y in place of X.
#define TD_VISITED(X, Y)                                                 \
    X(AlignmentMarker, TDAlignmentMarkerImp, SingleContainer)            \
    X(AnalogWaveform, TDAnalogWaveformImp, MeasureData)                  \
    X(Int8Waveform, TDInt8WaveformImp, AnalogWaveform)                   \
    X(Int16Waveform, TDInt16WaveformImp, AnalogWaveform)                 \
    X(Int32Waveform, TDInt32WaveformImp, AnalogWaveform)                 \
    X(Int64Waveform, TDInt64WaveformImp, AnalogWaveform)                 \
    X(UInt8Waveform, TDUInt8WaveformImp, AnalogWaveform)                 \
    X(UInt16Waveform, TDUInt16WaveformImp, AnalogWaveform)               \
    X(UInt32Waveform, TDUInt32WaveformImp, AnalogWaveform)               \
    X(UInt64Waveform, TDUInt64WaveformImp, AnalogWaveform)               \
    X(Float32Waveform, TDFloat32WaveformImp, AnalogWaveform)             \
    X(Float64Waveform, TDFloat64WaveformImp, AnalogWaveform)             \
    X(OldFloat64Waveform, TDOldFloat64WaveformImp, AnalogWaveform)       \
    X(FloatExtWaveform, TDFloatExtWaveformImp, AnalogWaveform)           \
    X(Complex64Waveform, TDComplex64WaveformImp, AnalogWaveform)         \
    X(Complex128Waveform, TDComplex128WaveformImp, AnalogWaveform)       \
    X(ComplexExtWaveform, TDComplexExtWaveformImp, AnalogWaveform)       \
    X(ArrayBase, TDArrayBaseImp, SingleContainer)                        \
    X(Array, TDArrayImp, ArrayBase)                                      \
    X(ArrayInterface, TDArrayInterfaceImp, ArrayBase)                    \
    X(SubArray, TDSubArrayImp, ArrayBase)                                \
    X(ArrayDataPtr, TDArrayDataPtrImp, ArrayBase)                        \
    X(SizedBlock, TDSizedBlockImp, TD)                                   \
    X(Block, TDBlockImp, SizedBlock)                                     \
    X(AlignedBlock, TDAlignedBlockImp, SizedBlock)                       \
    X(BlockContainer, TDBlockContainerImp, SingleContainer)              \
    X(TypeBlock, TDTypeBlockImp, BlockContainer)                         \
    X(VoidBlock, TDVoidBlockImp, BlockContainer)                         \
    X(RepeatedBlock, TDRepeatedBlockImp, BlockContainer)                 \
    X(Cluster, TDClusterImp, MultiContainer)                             \
    X(Container, TDContainerImp, TD)                                     \
    X(SingleContainer, TDSingleContainerImp, Container)                  \
    X(MultiContainer, TDMultiContainerImp, Container)                    \
    X(DataLogRefnum, TDDataLogRefnumImp, ContainerRefnum)                \
    X(NotifierRefnum, TDNotifierRefnumImp, ContainerRefnum)              \
    X(QueueRefnum, TDQueueRefnumImp, ContainerRefnum)                    \
    X(DataValueRefnum, TDDataValueRefnumImp, ContainerRefnum)            \
    X(UserEventRefnum, TDUserEventRefnumImp, ContainerRefnum)            \
    X(QXObjRefnum, TDQXObjRefnumImp, ContainerRefnum)                    \
    X(FIFORefnum, TDFIFORefnumImp, ContainerRefnum)                      \
    X(Function, TDFunctionImp, MultiContainer)                           \
    X(TevrinRefnum, TDTevrinRefnumImp, IORefnum)                         \
    X(VisaRefnum, TDVisaRefnumImp, IORefnum)                             \
    X(IVIRefnum, TDIVIRefnumImp, IORefnum)                               \
    X(UserDefinedRefnum, TDUserDefinedRefnumImp, UDRefnum)               \
    X(UserDefinedTagRefnum, TDUserDefinedTagRefnumImp, UDRefnum)         \
    X(UserDefinedTagFlattenRefnum, TDUserDefinedTagFlattenRefnumImp, UDRefnum) \
    X(PlivexRefnum, TDPlivexRefnumImp, UDRefnum)                         \
    X(MeasureData, TDMeasureDataImp, TD)                                 \
    X(Timestamp, TDTimestampImp, MeasureData)                            \
    X(DigitalTable, TDDigitalTableImp, MeasureData)                      \
    X(DigitalWaveform, TDDigitalWaveformImp, MeasureData)                \
    X(ExpressDynamic, TDExpressDynamicImp, MeasureData)                  \
    X(Numeric, TDNumericImp, TD)                                         \
    X(BasicNumeric, TDBasicNumericImp, Numeric)                          \
    X(Int8, TDInt8Imp, BasicNumeric)                                     \
    X(Int16, TDInt16Imp, BasicNumeric)                                   \
    X(Int32, TDInt32Imp, BasicNumeric)                                   \
    X(Int64, TDInt64Imp, BasicNumeric)                                   \
    X(UInt8, TDUInt8Imp, BasicNumeric)                                   \
    X(UInt16, TDUInt16Imp, BasicNumeric)                                 \
    X(UInt32, TDUInt32Imp, BasicNumeric)                                 \
    X(UInt64, TDUInt64Imp, BasicNumeric)                                 \
    X(Float32, TDFloat32Imp, BasicNumeric)                               \
    X(Float64, TDFloat64Imp, BasicNumeric)                               \
    X(FloatExt, TDFloatExtImp, BasicNumeric)                             \
    X(Complex64, TDComplex64Imp, BasicNumeric)                           \
    X(Complex128, TDComplex128Imp, BasicNumeric)                         \
    X(ComplexExt, TDComplexExtImp, BasicNumeric)                         \
    X(FixedPoint, TDFixedPointImp, Numeric)                              \
    X(RCRefnum, TDRCRefnumImp, Refnum)                                   \
    X(IORefnum, TDIORefnumImp, RCRefnum)                                 \
    X(UDRefnum, TDUDRefnumImp, RCRefnum)                                 \
    X(CallbackRefnum, TDCallbackRefnumImp, Refnum)                       \
    X(EventRegRefnum, TDEventRegRefnumImp, Refnum)                       \
    X(UDClassInst, TDUDClassInstImp, Refnum)                             \
    X(AutoRefnum, TDAutoRefnumImp, Refnum)                               \
    X(Boolean, TDBooleanImp, TD)                                         \
    X(BooleanU16, TDBooleanU16Imp, TD)                                   \
    X(Void, TDVoidImp, TD)                                               \
    X(ReservedKind, TDReservedKindImp, TD) /* no such class: holds a place */ \
    X(PtrTo, TDPtrToImp, SingleContainer)                                \
    X(Ptr, TDPtrImp, TD)                                                 \
    X(PStr, TDPStrImp, TD)                                               \
    X(CStr, TDCStrImp, TD)                                               \
    X(InterfaceToData, TDInterfaceToDataImp, TD)                         \
    X(PolyVI, TDPolyVIImp, TD)                                           \
    X(Refnum, TDRefnumImp, TD)                                           \
    X(SimpleRefnum, TDSimpleRefnumImp, Refnum)                           \
    X(ContainerRefnum, TDContainerRefnumImp, Refnum)                     \
    X(GenericRefnum, TDGenericRefnumImp, SimpleRefnum)                   \
    X(ByteStreamRefnum, TDByteStreamRefnumImp, SimpleRefnum)             \
    X(KVRFFileRefnum, TDKVRFFileRefnumImp, SimpleRefnum)                 \
    X(DeviceRefnum, TDDeviceRefnumImp, SimpleRefnum)                     \
    X(OccurrenceRefnum, TDOccurrenceRefnumImp, SimpleRefnum)             \
    X(TCPNetConnRefnum, TDTCPNetConnRefnumImp, SimpleRefnum)             \
    X(MenuRefnum, TDMenuRefnumImp, SimpleRefnum)                         \
    X(KelvastRefnum, TDKelvastRefnumImp, SimpleRefnum)                   \
    X(UDPNetConnRefnum, TDUDPNetConnRefnumImp, SimpleRefnum)             \
    X(IrdaNetConnRefnum, TDIrdaNetConnRefnumImp, SimpleRefnum)           \
    X(BlueToothRefnum, TDBlueToothRefnumImp, SimpleRefnum)               \
    X(StringBase, TDStringBaseImp, TD)                                   \
    X(String, TDStringImp, StringBase)                                   \
    X(Pict, TDPictImp, StringBase)                                       \
    X(Path, TDPathImp, StringBase)                                       \
    X(TagBase, TDTagBaseImp, StringBase)                                 \
    X(Tag, TDTagImp, TagBase)                                            \
    X(UserDefinedTag, TDUserDefinedTagImp, TagBase)                      \
    X(SubString, TDSubStringImp, StringBase)                             \
    X(QXVariant, TDQXVariantImp, TD)                                     \
    X(ExtData, TDExtDataImp, TD)                                         \
    X(OleVariant, TDOleVariantImp, ExtData)                              \
    X(IDispatch, TDIDispatchImp, ExtData)                                \
    X(IUnknown, TDIUnknownImp, ExtData)                                  \
    X(DotNetRefnum, TDDotNetRefnumImp, Refnum)                           \
    X(PythonSessionRefnum, TDPythonSessionRefnumImp, SimpleRefnum)       \
    X(SetCollection, TDSetCollectionImp, SingleContainer)                \
    X(MapCollection, TDMapCollectionImp, MultiContainer)                 \
    X(TLSNetworkConfigRefnum, TDTLSNetworkConfigRefnumImp, SimpleRefnum) \
    X(MATLABSessionRefnum, TDMATLABSessionRefnumImp, SimpleRefnum)       \
    X(PythonObjectRefnum, TDPythonObjectRefnumImp, SimpleRefnum)         \
    Y(BasicOMId, TDBasicOMIdImp, OMId)                                   \
    Y(IOBaseOMId, TDIOBaseOMIdImp, OMId)                                 \
    Y(IOOMId, TDIOOMIdImp, IOBaseOMId)                                   \
    Y(UserDefinedOMId, TDUserDefinedOMIdImp, IOBaseOMId)                 \
    Y(ContainerOMIdBase, TDContainerOMIdBaseImp, OMId)                   \
    Y(ContainerOMId, TDContainerOMIdImp, ContainerOMIdBase)              \
    Y(QXObjOMId, TDQXObjOMIdImp, ContainerOMIdBase)                      \
    Y(AutoOMId, TDAutoOMIdImp, OMId)                                     \
    Y(DotNetOMId, TDDotNetOMIdImp, OMId)                                 \
    Y(EventRegOMId, TDEventRegOMIdImp, OMId)                             \
    Y(IVIOMId, TDIVIOMIdImp, IOBaseOMId)                                 \
    Y(UDClassInstOMId, TDUDClassInstOMIdImp, OMId)

// Expands to nothing, for users of TD_VISITED who want only one of its two groups. Given as Y, it
// leaves out the twelve id rows at the end; given as X, it leaves only those. It needs all three
// parameters because each row passes three.
#define TD_VISIT_NOTHING(name, type, general)

// Declared by hand, because the rows use TD only as a more general name and none has TD as its
// own.
class TDImp;
// The same holds for OMId, the root of the id rows.
class TDOMIdImp;
// Uses only the class column and brings its own semicolon, as the rows have none between them:
// X(Int8, TDInt8Imp, BasicNumeric) becomes class TDInt8Imp;
#define TD_FORWARD(name, type, general) class type;
// Both groups get the same macro, so the id classes are declared along with the types. This is
// enough for pointers and references to them; using their members takes the full definitions.
// TDReservedKindImp is declared as well, which is harmless, since a class that is only declared
// needs no definition. A new row in the table is declared here without further work.
TD_VISITED(TD_FORWARD, TD_FORWARD)
#undef TD_FORWARD
