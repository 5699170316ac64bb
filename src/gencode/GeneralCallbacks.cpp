// The general run time of compiled code, module 1.
#include "UDClass/ClassRoutines.h"
#include "data/ArrayBlocker.h"
#include "data/ArrayRoutines.h"
#include "data/DataManager.h"
#include "data/ErrorMerge.h"
#include "data/InterfaceToDataGenCodeCallbacks.h"
#include "data/MatrixRoutines.h"
#include "data/MeasurementData.h"
#include "execsupp/ArrayKernelCalls.h"
#include "execsupp/CallByReference.h"
#include "execsupp/CallChain.h"
#include "execsupp/ExternalCalls.h"
#include "execsupp/RsrcObjNames.h"
#include "execsupp/ScriptNodes.h"
#include "execsupp/TimedLoops.h"
#include "execsys/Clumps.h"
#include "execsys/CodeProcs.h"
#include "execsys/CodeProfile.h"
#include "execsys/DefaultLists.h"
#include "execsys/EContext.h"
#include "execsys/PanelTransfer.h"
#include "execsys/Parameters.h"
#include "execsys/VIRuns.h"
#include "fpga/FpgaLibrary.h"
#include "gencode/CallbackModules.h"
#include "gencode/SessionRoutines.h"
#include "heapobjs/Above.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Random.h"
#include "panel/PanelLog.h"
#include "panel/UpdateQueue.h"
#include "protocols/PanelRequests.h"
#include "qxrt/Charts.h"
#include "qxrt/Connections.h"
#include "qxrt/Controls.h"
#include "qxrt/DataInterfaces.h"
#include "qxrt/DebugOutput.h"
#include "qxrt/DragData.h"
#include "qxrt/EditorFunctions.h"
#include "qxrt/ErrorClusters.h"
#include "qxrt/Events.h"
#include "qxrt/Execution.h"
#include "qxrt/FileIO.h"
#include "qxrt/FixedPoint.h"
#include "qxrt/Fpga.h"
#include "qxrt/Instruments.h"
#include "qxrt/Main.h"
#include "qxrt/Matrices.h"
#include "qxrt/Numerics.h"
#include "qxrt/ObjectReferences.h"
#include "qxrt/PanelData.h"
#include "qxrt/PlugInControls.h"
#include "qxrt/PostedProcedures.h"
#include "qxrt/Probes.h"
#include "qxrt/Python.h"
#include "qxrt/RealTimeFIFOs.h"
#include "qxrt/References.h"
#include "qxrt/Sessions.h"
#include "qxrt/Sorting.h"
#include "qxrt/Strings.h"
#include "qxrt/TextFunctions.h"
#include "qxrt/Time.h"
#include "qxrt/Tracing.h"
#include "qxrt/TypedData.h"
#include "qxrt/Types.h"
#include "qxrt/Variant.h"
#include "qxrt/Waveforms.h"
#include "qxrt/Windows.h"
#include "sync/DataValueReferences.h"
#include "tdcore/TDDataManager.h"
#include "variable/RealTimeVariables.h"
#include "variable/dynamic/Streams.h"

// Accepts any connector pane: the three values are not looked at, and the answer is 1 for all of
// them. It goes back through the pointer alone, as there is no return value, so the pointer must
// be valid. The unnamed parameters have to stay, because without them the pointer would no longer
// be the fourth argument. This is number 430 in the table below, and the next two routines are 431
// and 432.
void ValidateRequestedConpaneMatchesChannelProbeConpane(uint64_t, uint64_t, uint64_t, uint8_t* matches) {
    *matches = true;
}
// Has no refnum to point to, so the result is null on every call. A caller must test it before
// reading through it.
void* GetAddressOfChannelProbeRefnum() {
    return nullptr;
}
// Creates no refnum. It hands the waiting element to EnQRunQ and returns what that returns, so the
// result has the meaning that EnQRunQ gives it and is no refnum. The element is passed on without
// a test. Returning a constant here instead would leave the element out of the queue. Compiled
// code can also call EnQRunQ directly, as number 27.
int32_t MakeNewChannelProbeRefnum(QE* waiting) {
    return EnQRunQ(waiting);
}

namespace gencode {

using namespace zd::variable;
using namespace zd::variable::dynamic;

// Keeps the place of a number, since position in the table is what gives a routine its number. The
// ten at the start put CopyRsrcObjNameToStr at 10. A single one matters just as much: without the
// one at 35, QueueUpdate would move from 36 to 35, and each routine after it would move too. To
// give such a number a routine, replace the placeholder where it stands. It is written without
// ROUTINE, as it is already an entry by itself, and as a macro it stays defined to the end of the
// source.
#define NOTHING CallToNonexistentRoutine  // for numbers without a routine, or without a known name

// Has the last number, 461. Unlike the placeholder above, it is a real routine that returns at
// once, for a call that is valid but needs no work. In the table, each row's comment gives the
// number of its first entry, and the rest count on from there: the row of 60 ends with
// UsualDefaults at 63, and the next row starts with UsualDefaults again at 64. That routine thus
// serves two numbers, and a change to it reaches both. Formatting is switched off around the table
// so that the rows keep matching their numbers.
static void DoNothing() {}

// clang-format off
static const Routine kRoutines[] = {
    /*   0 */ NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING,
    /*  10 */ ROUTINE(CopyRsrcObjNameToStr), ROUTINE(CopyRefObjNameToStr), ROUTINE(FindRefObj),
    /*  13 */ ROUTINE(FindRefObjCookie), ROUTINE(CpyCvtSessionArrayToUDRefnumArrayDSTM),
    /*  15 */ ROUTINE(CpyCvtUDRefnumArrayToSessionArrayDSTM), ROUTINE(CpyCvtStrArrayToUDRefnumArrayDSTM),
    /*  17 */ ROUTINE(CpyCvtUDRefnumArrayToStrArrayDSTM), ROUTINE(ResourceObjNameCmp), ROUTINE(RefObjCookieNameCmp),
    /*  20 */ ROUTINE(ResourceObjNameStrCmp), ROUTINE(RefObjCookieNameStrCmp), ROUTINE(ResourceObjNameSubStrCmp),
    /*  23 */ ROUTINE(RefObjCookieNameSubStrCmp), ROUTINE(TevrinGetAttribute), ROUTINE(TevrinSetAttribute),
    /*  26 */ ROUTINE(ProgRetrieveRun), ROUTINE(EnQRunQ), ROUTINE(CondSchedClmp), ROUTINE(WriteDCOTransferData),
    /*  30 */ ROUTINE(EnqPrRunQ), ROUTINE(RemQEVIEntry), ROUTINE(UnitAccess), ROUTINE(ExecPostedProcRecPost),
    /*  34 */ ROUTINE(InitAllocProfStats), NOTHING, ROUTINE(QueueUpdate), ROUTINE(CallSubroutine),
    /*  38 */ ROUTINE(ReturnFromSubroutine), ROUTINE(RealWait),
    /*  40 */ ROUTINE(VINormalInitCProcsHelper), ROUTINE(WriteFlatTransferData), ROUTINE(WriteFlatHandleTransferData),
    /*  43 */ ROUTINE(ReadFlatTransferData), ROUTINE(ReadFlatHandleTransferData), ROUTINE(VICodeFailure),
    /*  46 */ ROUTINE(NormalVIInitProc), ROUTINE(NormalVIDisposeProc), ROUTINE(NormalVILoadProc),
    /*  49 */ ROUTINE(RTSetCleanupProc),
    /*  50 */ ROUTINE(FlagAnxiousDeallocVarProc), ROUTINE(OpenSubWindow), ROUTINE(Write2DStripChartHistoryData),
    /*  53 */ ROUTINE(WriteNonFlatVectChartHistoryData), ROUTINE(WriteVectStripChartHistoryDataUID),
    /*  55 */ ROUTINE(ReadDCOTransferData), ROUTINE(LatchedBoolTxDataHasBeenRead),
    /*  57 */ ROUTINE(InitDisposeProtectedStripChartRec), ROUTINE(WriteQXGlobal), ROUTINE(ResetToDefaultDataDSTM),
    /*  60 */ ROUTINE(NormalVIRunProc), ROUTINE(CopyToOperate), ROUTINE(CopyFromOperate), ROUTINE(UsualDefaults),
    /*  64 */ ROUTINE(UsualDefaults), ROUTINE(MarkWhenAnswered),
    /*  66 */ ROUTINE(UnflattenDefaultList), ROUTINE(CopyDefaultList), ROUTINE(GetCallChain), ROUTINE(SetErrorIOClust),
    /*  70 */ ROUTINE(SetErrorIOClustFromRsrc), ROUTINE(SetErrorIOClustWithArg), ROUTINE(DBPrintf), ROUTINE(StopHere),
    /*  74 */ NOTHING, NOTHING, NOTHING, NOTHING, ROUTINE(LockFlat), ROUTINE(UnlockUnflat),
    /*  80 */ NOTHING, ROUTINE(FlattenInLStrDSTM), ROUTINE(UnFlattenFromLStrDSTM), ROUTINE(TypeCast),
    /*  84 */ ROUTINE(FlatArrayResize), ROUTINE(FlatVectorResize), ROUTINE(FlatHandleResize), ROUTINE(ArrayResizeDSTM),
    /*  88 */ ROUTINE(VectorResizeRT), ROUTINE(SetArraySizeDSTM),
    /*  90 */ ROUTINE(DeflateDataDSTM), ROUTINE(InflateDefDataListDSTM), ROUTINE(DeflateDataListDSTM),
    /*  93 */ ROUTINE(NewEmptyPathList), ROUTINE(DisposePathList), ROUTINE(DeflateSubDataDSTM),
    /*  96 */ ROUTINE(InflateDefDataDSTM), ROUTINE(DisposeHandleList), ROUTINE(DisposeVariantList),
    /*  99 */ ROUTINE(InflateDataSpaceFromIndex),
    /* 100 */ ROUTINE(ConvertNum), ROUTINE(LStrToXStr), ROUTINE(XStrToLStr), ROUTINE(LStrToInnerLStrXStr),
    /* 104 */ ROUTINE(InnerLStrXStrToLStr), ROUTINE(CopyDataDSTM), ROUTINE(CopyLStr), ROUTINE(CopySString),
    /* 108 */ ROUTINE(CopyPath), ROUTINE(CopyFlatArray),
    /* 110 */ ROUTINE(CopyFlatPreallocArray), ROUTINE(CopyBndFixString), ROUTINE(CopySBndFixString),
    /* 113 */ ROUTINE(CopyConvertMeasureData), ROUTINE(GetComVTable), ROUTINE(QxVariantCompare), ROUTINE(QxVariantCopy),
    /* 117 */ ROUTINE(QxVariantIsEmpty), ROUTINE(QxVariantSetToEmpty), ROUTINE(ConvertFlatGDataToQxVariant),
    /* 120 */ ROUTINE(ConvertQxVariantToFlatGData), ROUTINE(ConvertGDataToQxVariantExec),
    /* 122 */ ROUTINE(SwapGDataWithQxVariant), ROUTINE(ConvertQxVariantToGDataExec), ROUTINE(SwapQxVariantWithGData),
    /* 125 */ ROUTINE(QxVariantSetAttribute), ROUTINE(QxVariantGetAttribute), ROUTINE(QxVariantAttributeDestroy),
    /* 128 */ ROUTINE(QxVariantGetAllAttributes), ROUTINE(QSort2),
    /* 130 */ ROUTINE(NArrayElts), ROUTINE(NSubArrayElts), ROUTINE(RotateArray), ROUTINE(RotateSubArray),
    /* 134 */ ROUTINE(ReshapeArray), ROUTINE(ReshapeSubArray), ROUTINE(TransposeArray), ROUTINE(ReverseArray),
    /* 138 */ ROUTINE(ArrayToTable), ROUTINE(TableToArray),
    /* 140 */ ROUTINE(InitArray), ROUTINE(InsertDefDataIntoArray), ROUTINE(DeleteFromArray), ROUTINE(MilliSecs),
    /* 144 */ ROUTINE(TimeInSecs), ROUTINE(ATime128ToQXDateRec), ROUTINE(QXDateRecToATime128), ROUTINE(DateLStr),
    /* 148 */ ROUTINE(TimeLStr), ROUTINE(FormatDateTimeString),
    /* 150 */ MISSING(StringInBVTagList), ROUTINE(WIsAtRootLevel), ROUTINE(InflateDefDataForCINDSTM),
    /* 153 */ ROUTINE(RandomGen), ROUTINE(RandomGenWithState), ROUTINE(RandomGenInitState), ROUTINE(QXShutDown),
    /* 157 */ ROUTINE(ScriptNodeExec), ROUTINE(ScriptNodeCleanup), ROUTINE(ScriptNodeInitServer),
    /* 160 */ ROUTINE(RTVelkasRefOpen), ROUTINE(RTVelkasRefClose), ROUTINE(RTVelkasRefRead), ROUTINE(RTVelkasRefWrite),
    /* 164 */ ROUTINE(QXObjUIDGetImplicitControlRef), ROUTINE(VIRefPrepNativeCall), ROUTINE(CBRPrepareCall),
    /* 167 */ ROUTINE(CBRPrepareFromPristine), ROUTINE(CBRMoveDataCrossContext), ROUTINE(VIRefFinishNativeCall),
    /* 170 */ ROUTINE(QXAppRefRelease), ROUTINE(VIRefRelease), NOTHING, ROUTINE(QXObjRefRelease),
    /* 174 */ ROUTINE(KillQXObjAsyncRef), ROUTINE(PostVIRefRelease), ROUTINE(SetArraySzAndInflateNewEltDSTM),
    /* 177 */ ROUTINE(GetDSFromVIRef), ROUTINE(SignalFPActivity), ROUTINE(ErrorOutOccurred),
    /* 180 */ ROUTINE(EventNodeRTInit), ROUTINE(GetEventRTData), ROUTINE(EventNodeDoneProcessing),
    /* 183 */ ROUTINE(SetEventNodeVariantData), ROUTINE(FlattenQXXMLDSTM), ROUTINE(UnFlattenQXXMLDSTM),
    /* 186 */ ROUTINE(KillFPAsyncRef), ROUTINE(ExtFuncWrapper), ROUTINE(CBRCheckConPaneFlags),
    /* 189 */ ROUTINE(VectorSwapReplaceElt),
    /* 190 */ ROUTINE(GMCookieToSesn), ROUTINE(GMCookieDataToSesn), ROUTINE(GMCookieToRefnum),
    /* 193 */ ROUTINE(GMRefnumToCookie), ROUTINE(GMRegisterSesn), ROUTINE(GMRegisterSesnCookie),
    /* 196 */ ROUTINE(MergeSignalsRT), ROUTINE(SplitSignalsRT), ROUTINE(GMCloseSesn), ROUTINE(GMOpenSesn),
    /* 200 */ ROUTINE(GMAddRCGenEventInfo), ROUTINE(ConvertTime), ROUTINE(CmpTime), ROUTINE(AddAbsTime),
    /* 204 */ ROUTINE(SubAbsTime), ROUTINE(GetCurrentATime128), ROUTINE(SetErrorIOClustWithArgAndSrc),
    /* 207 */ ROUTINE(CmpDigitalTableData), ROUTINE(CopyConvertDynamicData), ROUTINE(KelvastGetProperty),
    /* 210 */ ROUTINE(KelvastSetProperty), ROUTINE(GetPendingEventRTInfo), ROUTINE(DynEventAllocRegInfo),
    /* 213 */ ROUTINE(DynEventCheckRegInfo), ROUTINE(DynEventFreeRegInfo), ROUTINE(DynEventRegister),
    /* 216 */ ROUTINE(UserEventCreate), ROUTINE(UserEventDestroy), ROUTINE(UserEventPost), ROUTINE(PrimitiveDDTFixup),
    /* 220 */ ROUTINE(StartNewExtraESystem), ROUTINE(StopExtraESystem), ROUTINE(GetVIRefForStatVIRef),
    /* 223 */ ROUTINE(StatVIRefRelease), ROUTINE(DynEventAllocGUIDInfo), ROUTINE(EventToEventTypeEnum),
    /* 226 */ ROUTINE(PlugInDDOGenCodeCallBack), ROUTINE(ScheduleWait), ROUTINE(TimedLoopReserveUnreserveProc),
    /* 229 */ ROUTINE(TimedLoopActivateAlarm),
    /* 230 */ ROUTINE(TimedLoopDeActivateAlarm), ROUTINE(TimedLoopAbortAlarm), ROUTINE(CompareQXObjRefs),
    /* 233 */ ROUTINE(CompareVIRefs), ROUTINE(CompareQXAppRefs), ROUTINE(QXObjGetThisAppRef),
    /* 236 */ ROUTINE(QXObjGetThisVIRef), ROUTINE(UDClassInstCopy), ROUTINE(UDClassInstSeparateFromDefaultDefault),
    /* 239 */ ROUTINE(DataContainingUDClassInstSeparateFromDefaultDefault),
    /* 240 */ ROUTINE(UDClassInstCompareDowncast), ROUTINE(UDClassInstDeflate),
    /* 242 */ ROUTINE(UDClassInstResetForZeroIteration), ROUTINE(UDClassInstNotEqualTest), ROUTINE(UDClassInstCompare),
    /* 245 */ ROUTINE(UDClassInstGetDispatchIndex), ROUTINE(UDClassGetDSFromHTable), ROUTINE(UDClassDisposeDSHTable),
    /* 248 */ ROUTINE(UDClassInstGetDispatchReservedDSH), ROUTINE(UDClassInstGetParentDefault),
    /* 250 */ ROUTINE(GetOfstOfOneLvlDataOfstForOMUDClass), ROUTINE(RTSetCleanupProcForVIRefs),
    /* 252 */ ROUTINE(MakeTDRFromDSTM), ROUTINE(ClearTDR), ROUTINE(GetDragDataGenCodeCallback), ROUTINE(ProjRefRelease),
    /* 256 */ ROUTINE(SetErrorIOClustWithRsrcAndParamBlock), ROUTINE(SetErrorIOClustWithRsrcAndErrString),
    /* 258 */ ROUTINE(SetErrorIOClustForPropNode), ROUTINE(CompareProjRefs),
    /* 260 */ ROUTINE(RegExpReplace), ROUTINE(DataNodeSpecialCopy), ROUTINE(LocaleAwareStringArraySort),
    /* 263 */ ROUTINE(DIderedaDDOGenCodeCallBack), ROUTINE(ConvertSystemStringToUTF8),
    /* 265 */ ROUTINE(ConvertUTF8StringToSystem), ROUTINE(GMFindSesnOfClass), ROUTINE(GMDisposeSesnPrivate),
    /* 268 */ ROUTINE(GMUnregisterSesnCookie), ROUTINE(StatVIRefReserve),
    /* 270 */ ROUTINE(ExtFuncCBWrapper), ROUTINE(ExtFuncDynLibWrapper), ROUTINE(ExtFuncParamSizeWrapper),
    /* 273 */ ROUTINE(ExtFuncParamCheckGuardWrapper), ROUTINE(ExtFuncParamSrcGuardWrapper),
    /* 275 */ ROUTINE(ExtFuncParamSrcCheckGuardWrapper), ROUTINE(RTFIFOSysInit), ROUTINE(RTFIFOReset),
    /* 278 */ ROUTINE(RTFIFOUnreserve), ROUTINE(RTFIFOCreate),
    /* 280 */ ROUTINE(RTFIFORead), ROUTINE(RTFIFOWrite), ROUTINE(RTFIFODelete), ROUTINE(RTFIFOReadArray),
    /* 284 */ ROUTINE(RTFIFOWriteArray), ROUTINE(RTFIFOReadWaveform), ROUTINE(RTFIFOWriteWaveform),
    /* 287 */ ROUTINE(SceneGraphProcessUpdateQueue), ROUTINE(CompareSceneRefs), ROUTINE(GetVariantPtrIfValid),
    /* 290 */ ROUTINE(IndexArrayInterface), ROUTINE(InsertDefDataIntoArrayInterface),
    /* 292 */ ROUTINE(CopyArrayInterfaceToInterface), ROUTINE(CopyArrayInterfaceToHandle),
    /* 294 */ ROUTINE(CopyArrayHandleToInterface), ROUTINE(ResizeArrayInterface), ROUTINE(GetArrayInterfaceDataPtr),
    /* 297 */ ROUTINE(GetArrayInterfaceDimSize), ROUTINE(SetFileIOErrorText), ROUTINE(NewDataValueReference),
    /* 300 */ ROUTINE(DeleteDataValueReference), ROUTINE(DataValueReferenceLock), ROUTINE(DataValueReferenceUnlock),
    /* 303 */ ROUTINE(DataValueReferenceCancelLock), ROUTINE(DataValueReferencePostLock),
    /* 305 */ ROUTINE(DataValueReferencePreUnlock), ROUTINE(DataValueStoreInit),
    /* 307 */ ROUTINE(DataValueReferenceCheckValidityOfDowncast), ROUTINE(ExternalDataValueReferenceWriteCopyHelper),
    /* 309 */ ROUTINE(FlatArrayInterfaceResize),
    /* 310 */ ROUTINE(ArrayInterfaceResizeDSTM), ROUTINE(GetArraySpecifier), ROUTINE(RTBuildMatrixAppendElem_Real),
    /* 313 */ ROUTINE(RTBuildMatrixAppendElem_Complex), ROUTINE(RTBuildMatrixAppendVector_Real),
    /* 315 */ ROUTINE(RTBuildMatrixAppendVector_Complex), ROUTINE(RTBuildMatrixAppendMatrix_Real),
    /* 317 */ ROUTINE(RTBuildMatrixAppendMatrix_Complex), ROUTINE(RTGetMatrixDiagonal_Real),
    /* 319 */ ROUTINE(RTGetMatrixDiagonal_Complex),
    /* 320 */ ROUTINE(RTGetMatrixElement_Real), ROUTINE(RTGetMatrixElement_Complex), ROUTINE(RTGetMatrixElements_Real),
    /* 323 */ ROUTINE(RTGetMatrixElements_Complex), ROUTINE(RTGetSubmatrix_Real), ROUTINE(RTGetSubmatrix_Complex),
    /* 326 */ ROUTINE(RTSetMatrixDiagonal_Real), ROUTINE(RTSetMatrixDiagonal_Complex),
    /* 328 */ ROUTINE(RTSetMatrixDiagonalVector_Real), ROUTINE(RTSetMatrixDiagonalVector_Complex),
    /* 330 */ ROUTINE(RTSetMatrixDiagonalScalar_Real), ROUTINE(RTSetMatrixDiagonalScalar_Complex),
    /* 332 */ ROUTINE(RTSetMatrixElement_Real), ROUTINE(RTSetMatrixElement_Complex), ROUTINE(RTSetMatrixElements_Real),
    /* 335 */ ROUTINE(RTSetMatrixElements_Complex), ROUTINE(RTSetSubmatrixScalar_Real),
    /* 337 */ ROUTINE(RTSetSubmatrixScalar_Complex), ROUTINE(RTSetSubmatrix_Real), ROUTINE(RTSetSubmatrix_Complex),
    /* 340 */ ROUTINE(RTResizeMatrix_Real), ROUTINE(RTResizeMatrix_Complex), ROUTINE(RTTransposeMatrix_Real),
    /* 343 */ ROUTINE(RTTransposeMatrix_Complex), ROUTINE(RTFXPDiv32by16), ROUTINE(RTFXPDiv64by32),
    /* 346 */ ROUTINE(RTFXPDiv64by64), ROUTINE(RTMakeStrTDR), ROUTINE(RTStrToNumTDR), ROUTINE(RTFXPFloat32ToFXP),
    /* 350 */ ROUTINE(RTFXPFloat64ToFXP), ROUTINE(RTFXPFloatExtToFXP), ROUTINE(ConvertQXDataToInterface),
    /* 353 */ ROUTINE(ConvertInterfaceToQXData), ROUTINE(ReleaseDataInterface), ROUTINE(SetInterfaceDataPtr),
    /* 356 */ ROUTINE(RTFXPSqrt), NOTHING, ROUTINE(SetUpRTGlobalNode),
    /* 359 */ ROUTINE(ReleaseRTGlobalNode),
    /* 360 */ ROUTINE(SharedVariableDynamicReadCallback),
    /* 361 */ ROUTINE(SharedVariableDynamicWriteCallback),
    /* 362 */ ROUTINE(SharedVariableDynamicOpen),
    /* 363 */ ROUTINE(SharedVariableDynamicOpenForNode),
    /* 364 */ ROUTINE(CopyArrayFixedSizeDSTM), ROUTINE(ArrayBinaryKernel), ROUTINE(ArrayUnaryKernel),
    /* 367 */ ROUTINE(ArrayReduceKernel), ROUTINE(ArrayCompareKernel), ROUTINE(ArrayConvertKernel),
    /* 370 */ ROUTINE(GMRegisterClassDefTree), ROUTINE(GMRegisterClassDefNode), ROUTINE(ExtFuncResizeElementsInPlace),
    /* 373 */ ROUTINE(ExtFuncWarnTerminalCorruption), ROUTINE(GMOpenSesnForClassDef), ROUTINE(GetToProbeString),
    /* 376 */ ROUTINE(GMCloseSesnProxy), ROUTINE(GMCleanupCloseSesn), ROUTINE(CopyResults),
    /* 379 */ ROUTINE(RTBuildMatrixAppendElem_RealToComplex),
    /* 380 */ ROUTINE(RTBuildMatrixAppendVector_RealToComplex), ROUTINE(RTBuildMatrixAppendMatrix_RealToComplex),
    /* 382 */ NOTHING, ROUTINE(GetVariableObjRef), ROUTINE(ExtFuncDWarnOnCorruption),
    /* 385 */ ROUTINE(GeneratedCodeProfiler::InitCallback), ROUTINE(GeneratedCodeProfiler::BeginCallback),
    /* 387 */ ROUTINE(GeneratedCodeProfiler::EndCallback), NOTHING,
    /* 389 */ ROUTINE(GMFindSesnOfClassInfo),
    /* 390 */ ROUTINE(GetFpgaResourceIndex), ROUTINE(ReleaseFpgaResourceIndex), ROUTINE(SharedVariableDynamicSearch),
    /* 393 */ ROUTINE(TimedLoopLoadLibrary),
    /* 394 */ ROUTINE(TimedLoopUnloadLibrary), ROUTINE(NetworkStreamConnect),
    /* 396 */ ROUTINE(SharedVariableDynamicReadElements),
    /* 397 */ ROUTINE(SharedVariableDynamicWriteElements), ROUTINE(NetworkStreamIsLinked),
    /* 399 */ ROUTINE(NetworkStreamIsFlushPending),
    /* 400 */ ROUTINE(NetworkStreamReadMany), ROUTINE(NetworkStreamWriteMany), ROUTINE(NetworkStreamCreateEndpoint),
    /* 403 */ ROUTINE(NetworkStreamFlush), ROUTINE(GMFindSesnOfClassAux), NOTHING, NOTHING, ROUTINE(RunCategory),
    /* 408 */ ROUTINE(EnterDS), ROUTINE(ReleaseDS),
    /* 410 */ ROUTINE(EnterReentrantDS), ROUTINE(ReleaseReentrantDS), ROUTINE(EnterPooledDS), ROUTINE(ReleasePooledDS),
    /* 414 */ ROUTINE(VIRefPrepNativeAsyncCall), ROUTINE(VIRefStartAsyncCall), ROUTINE(ACBRReturnJoinedDS),
    /* 417 */ ROUTINE(ACBRTryJoin), ROUTINE(ExtFuncCheckQXLibStatus), ROUTINE(GMAddSesnToTopVI),
    /* 420 */ ROUTINE(GetRTNodeErrorText), ROUTINE(FPOpenDynamicBitfileReference), ROUTINE(FlushEventQueue),
    /* 423 */ ROUTINE(SetControlValuesByIndex), ROUTINE(GetControlValuesByIndex), NOTHING,
    /* 426 */ NOTHING, NOTHING, NOTHING, NOTHING,
    /* 430 */ ROUTINE(ValidateRequestedConpaneMatchesChannelProbeConpane), ROUTINE(GetAddressOfChannelProbeRefnum),
    /* 432 */ ROUTINE(MakeNewChannelProbeRefnum), ROUTINE(OpenPythonSession), ROUTINE(ClosePythonSession),
    /* 435 */ ROUTINE(CallPythonFunction), ROUTINE(QXObjectToPyObject), ROUTINE(PyObjectToQXObject),
    /* 438 */ ROUTINE(PrepareBlocks), ROUTINE(IterateBlocks),
    /* 440 */ ROUTINE(NewL1CacheBlock), ROUTINE(QXObjectToPyObjectEx), ROUTINE(PaddingFill),
    /* 443 */ ROUTINE(AllocateUninitializedNumberic1DArray), ROUTINE(DSSetAlignedHandleSize),
    /* 445 */ ROUTINE(DSNewAlignedHandle), ROUTINE(UDClassInstGetDispatchIndexInterfaceOrClass),
    /* 447 */ ROUTINE(UDClassInstGetDispatchReservedDSHWithDispatchId), ROUTINE(MergeErrorClusters),
    /* 449 */ ROUTINE(MergeErrorsAsJSON),
    /* 450 */ NOTHING, NOTHING, ROUTINE(QXObjectToPyObjectEx2), ROUTINE(CallPythonFunctionEx),
    /* 454 */ ROUTINE(SingleExternalDataValueReferenceLock), ROUTINE(SingleExternalDataValueReferenceUnlock), NOTHING,
    /* 457 */ NOTHING, NOTHING, NOTHING,
    /* 460 */ NOTHING, ROUTINE(DoNothing),
};
// clang-format on

namespace {
// Module 1 with 462 routines, numbers 0 to 461, placeholders included. A routine added at the end
// gets number 462, and the count then has to become 463. An entry put in the middle would keep the
// code compiling if the count were raised too, yet callers of all later numbers would reach the
// wrong routine. Such a call may also pass arguments that the routine does not expect. The class
// itself adds nothing but a name, and takes its constructor from the template.
struct LegacyGencodeCallbacks final : CallbackModule_T<LegacyGencodeCallbacks, 1, 462> {
    // The template receives this struct as its first argument, so it can read the name at compile
    // time without a virtual call. The text repeats the struct's own name, as in the other
    // modules. Nothing ties the two together, so a renamed struct needs its text changed by hand.
    static constexpr const char* kName = "LegacyGencodeCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

// Stands first in the table of InitGencodeCallbacks, so if registering this module fails, none of
// the others is tried. The return type is the interface, because the class is in an unnamed
// namespace and cannot be named in other sources.
ICallbackModule* GetLegacyGencodeCallbacks() {
    // The object is built when control first passes here and not during static initialization, so
    // it does not depend on the order in which other sources are initialized. If several threads
    // arrive at once, the language lets one build it while the others wait. The name kRoutines is
    // static and used again in other sources, so each getter gets the table of its own source.
    static LegacyGencodeCallbacks module(kRoutines);
    // Every call gives the same address. The object has static storage and belongs to this
    // function, so callers may keep the pointer while the program runs but must not delete it.
    return &module;
}

}  // namespace gencode
