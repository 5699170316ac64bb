// The general run time of compiled code, module 1.
#include "data/ArrayBlocker.h"
#include "data/ArrayRoutines.h"
#include "data/ErrorMerge.h"
#include "data/InterfaceToDataGenCodeCallbacks.h"
#include "data/MatrixRoutines.h"
#include "execsupp/ArrayKernelCalls.h"
#include "execsupp/CallByReference.h"
#include "execsupp/CallChain.h"
#include "execsupp/ExternalCalls.h"
#include "execsupp/RsrcObjNames.h"
#include "execsupp/ScriptNodes.h"
#include "execsupp/TimedLoops.h"
#include "execsys/Clumps.h"
#include "execsys/CodeProcs.h"
#include "execsys/EContext.h"
#include "execsys/GencodeCallbacksRegistry.h"
#include "execsys/PanelTransfer.h"
#include "execsys/VIRuns.h"
#include "gencode/SessionRoutines.h"
#include "mdt/MeasurementData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Random.h"
#include "panel/UpdateQueue.h"
#include "qxrt/Charts.h"
#include "qxrt/DataInterfaces.h"
#include "qxrt/DebugOutput.h"
#include "qxrt/ErrorClusters.h"
#include "qxrt/Events.h"
#include "qxrt/Execution.h"
#include "qxrt/FileIO.h"
#include "qxrt/FixedPoint.h"
#include "qxrt/Matrices.h"
#include "qxrt/Numerics.h"
#include "qxrt/ObjectReferences.h"
#include "qxrt/PanelData.h"
#include "qxrt/PostedProcedures.h"
#include "qxrt/RealTimeFIFOs.h"
#include "qxrt/References.h"
#include "qxrt/Sessions.h"
#include "qxrt/Sorting.h"
#include "qxrt/Strings.h"
#include "qxrt/TextFunctions.h"
#include "qxrt/Time.h"
#include "qxrt/TypedData.h"
#include "qxrt/Types.h"
#include "qxrt/Variant.h"
#include "qxrt/Windows.h"
#include "sync/DataValueReferences.h"
#include "tdcore/TDDataManager.h"

namespace gencode {

// Gathers the general run-time routines of compiled code into one long table and publishes it as a
// single module object. The table ties a slot number to a routine purely by position, so the order
// of the entries is the contract, and the leading comments only help a reader count. An entry is a
// routine, a MISSING that still names what belongs in the slot, or this filler, which holds the
// place without a name. The getter at the end binds the table to the object on its first call and
// returns the same object from then on.
#define NOTHING CallToNonexistentRoutine  // no routine, or one that has no name yet

// Used for the last slot, 461. It goes through ROUTINE like any real routine, so a call to that
// slot returns with no effect, which sets it apart from the slots holding NOTHING. Being static,
// it can be reached from other source files only through the table. It takes no arguments and
// gives no result, so nothing should be read from a call to it.
static void DoNothing() {}

// clang-format off
static const Routine kRoutines[] = {
    /*   0 */ NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING,
    /*  10 */ ROUTINE(CopyRsrcObjNameToStr), ROUTINE(CopyRefObjNameToStr), ROUTINE(FindRefObj),
    /*  13 */ ROUTINE(FindRefObjCookie),
    /*  14 */ ROUTINE(CpyCvtSessionArrayToUDRefnumArrayDSTM), ROUTINE(CpyCvtUDRefnumArrayToSessionArrayDSTM),
    /*  16 */ ROUTINE(CpyCvtStrArrayToUDRefnumArrayDSTM), ROUTINE(CpyCvtUDRefnumArrayToStrArrayDSTM),
    /*  18 */ ROUTINE(ResourceObjNameCmp), ROUTINE(RefObjCookieNameCmp), ROUTINE(ResourceObjNameStrCmp),
    /*  21 */ ROUTINE(RefObjCookieNameStrCmp), ROUTINE(ResourceObjNameSubStrCmp),
    /*  23 */ ROUTINE(RefObjCookieNameSubStrCmp), MISSING(TevrinGetAttribute), MISSING(TevrinSetAttribute),
    /*  26 */ MISSING(ProgRetrieveRun), ROUTINE(EnQRunQ), ROUTINE(CondSchedClmp), ROUTINE(WriteDCOTransferData),
    /*  30 */ ROUTINE(EnqPrRunQ), ROUTINE(RemQEVIEntry), ROUTINE(UnitAccess), ROUTINE(ExecPostedProcRecPost),
    /*  34 */ MISSING(InitAllocProfStats), NOTHING, ROUTINE(QueueUpdate), ROUTINE(CallSubroutine),
    /*  38 */ ROUTINE(ReturnFromSubroutine), ROUTINE(RealWait), ROUTINE(VINormalInitCProcsHelper),
    /*  41 */ ROUTINE(WriteFlatTransferData), ROUTINE(WriteFlatHandleTransferData), ROUTINE(ReadFlatTransferData),
    /*  44 */ ROUTINE(ReadFlatHandleTransferData), ROUTINE(VICodeFailure), ROUTINE(NormalVIInitProc),
    /*  47 */ ROUTINE(NormalVIDisposeProc), ROUTINE(NormalVILoadProc), ROUTINE(RTSetCleanupProc),
    /*  50 */ ROUTINE(FlagAnxiousDeallocVarProc), ROUTINE(OpenSubWindow), ROUTINE(Write2DStripChartHistoryData),
    /*  53 */ ROUTINE(WriteNonFlatVectChartHistoryData), ROUTINE(WriteVectStripChartHistoryDataUID),
    /*  55 */ ROUTINE(ReadDCOTransferData), ROUTINE(LatchedBoolTxDataHasBeenRead),
    /*  57 */ ROUTINE(InitDisposeProtectedStripChartRec), ROUTINE(WriteQXGlobal), ROUTINE(ResetToDefaultDataDSTM),
    /*  60 */ ROUTINE(NormalVIRunProc), ROUTINE(CopyToOperate), ROUTINE(CopyFromOperate), NOTHING, NOTHING, NOTHING,
    /*  66 */ NOTHING, NOTHING,
    /*  68 */ ROUTINE(GetCallChain), ROUTINE(SetErrorIOClust), ROUTINE(SetErrorIOClustFromRsrc),
    /*  71 */ ROUTINE(SetErrorIOClustWithArg), ROUTINE(DBPrintf), ROUTINE(StopHere), NOTHING, NOTHING, NOTHING,
    /*  77 */ NOTHING, ROUTINE(LockFlat), ROUTINE(UnlockUnflat), NOTHING, ROUTINE(FlattenInLStrDSTM),
    /*  82 */ ROUTINE(UnFlattenFromLStrDSTM), ROUTINE(TypeCast), ROUTINE(FlatArrayResize), ROUTINE(FlatVectorResize),
    /*  86 */ ROUTINE(FlatHandleResize), ROUTINE(ArrayResizeDSTM), ROUTINE(VectorResizeRT),
    /*  89 */ ROUTINE(SetArraySizeDSTM), ROUTINE(DeflateDataDSTM), NOTHING, NOTHING, NOTHING, NOTHING,
    /*  95 */ ROUTINE(DeflateSubDataDSTM), ROUTINE(InflateDefDataDSTM), NOTHING, NOTHING, NOTHING,
    /* 100 */ ROUTINE(ConvertNum), ROUTINE(LStrToXStr), ROUTINE(XStrToLStr), ROUTINE(LStrToInnerLStrXStr),
    /* 104 */ ROUTINE(InnerLStrXStrToLStr), ROUTINE(CopyDataDSTM), ROUTINE(CopyLStr), ROUTINE(CopySString),
    /* 108 */ ROUTINE(CopyPath), ROUTINE(CopyFlatArray), ROUTINE(CopyFlatPreallocArray), ROUTINE(CopyBndFixString),
    /* 112 */ ROUTINE(CopySBndFixString), ROUTINE(CopyConvertMeasureData), MISSING(GetComVTable),
    /* 115 */ ROUTINE(QxVariantCompare), ROUTINE(QxVariantCopy), ROUTINE(QxVariantIsEmpty),
    /* 118 */ ROUTINE(QxVariantSetToEmpty), ROUTINE(ConvertFlatGDataToQxVariant),
    /* 120 */ ROUTINE(ConvertQxVariantToFlatGData), ROUTINE(ConvertGDataToQxVariantExec),
    /* 122 */ ROUTINE(SwapGDataWithQxVariant), ROUTINE(ConvertQxVariantToGDataExec), ROUTINE(SwapQxVariantWithGData),
    /* 125 */ ROUTINE(QxVariantSetAttribute), ROUTINE(QxVariantGetAttribute), ROUTINE(QxVariantAttributeDestroy),
    /* 128 */ ROUTINE(QxVariantGetAllAttributes), ROUTINE(QSort2), ROUTINE(NArrayElts), ROUTINE(NSubArrayElts),
    /* 132 */ ROUTINE(RotateArray), ROUTINE(RotateSubArray), ROUTINE(ReshapeArray), ROUTINE(ReshapeSubArray),
    /* 136 */ ROUTINE(TransposeArray), ROUTINE(ReverseArray), ROUTINE(ArrayToTable), ROUTINE(TableToArray),
    /* 140 */ ROUTINE(InitArray), ROUTINE(InsertDefDataIntoArray), ROUTINE(DeleteFromArray), ROUTINE(MilliSecs),
    /* 144 */ ROUTINE(TimeInSecs), ROUTINE(ATime128ToQXDateRec), ROUTINE(QXDateRecToATime128), ROUTINE(DateLStr),
    /* 148 */ ROUTINE(TimeLStr), ROUTINE(FormatDateTimeString), MISSING(StringInBVTagList), ROUTINE(WIsAtRootLevel),
    /* 152 */ ROUTINE(InflateDefDataForCINDSTM), ROUTINE(RandomGen), ROUTINE(RandomGenWithState),
    /* 155 */ ROUTINE(RandomGenInitState), MISSING(QXShutDown), ROUTINE(ScriptNodeExec), ROUTINE(ScriptNodeCleanup),
    /* 159 */ ROUTINE(ScriptNodeInitServer), MISSING(RTVelkasRefOpen), MISSING(RTVelkasRefClose),
    /* 162 */ MISSING(RTVelkasRefRead), MISSING(RTVelkasRefWrite), ROUTINE(QXObjUIDGetImplicitControlRef),
    /* 165 */ ROUTINE(VIRefPrepNativeCall), ROUTINE(CBRPrepareCall), ROUTINE(CBRPrepareFromPristine),
    /* 168 */ ROUTINE(CBRMoveDataCrossContext),
    /* 169 */ ROUTINE(VIRefFinishNativeCall), ROUTINE(QXAppRefRelease), ROUTINE(VIRefRelease), NOTHING,
    /* 173 */ ROUTINE(QXObjRefRelease), ROUTINE(KillQXObjAsyncRef), ROUTINE(PostVIRefRelease),
    /* 176 */ ROUTINE(SetArraySzAndInflateNewEltDSTM), ROUTINE(GetDSFromVIRef), ROUTINE(SignalFPActivity),
    /* 179 */ ROUTINE(ErrorOutOccurred), ROUTINE(EventNodeRTInit), ROUTINE(GetEventRTData),
    /* 182 */ ROUTINE(EventNodeDoneProcessing), ROUTINE(SetEventNodeVariantData), ROUTINE(FlattenQXXMLDSTM),
    /* 185 */ ROUTINE(UnFlattenQXXMLDSTM), MISSING(KillFPAsyncRef), ROUTINE(ExtFuncWrapper),
    /* 188 */ ROUTINE(CBRCheckConPaneFlags),
    /* 189 */ ROUTINE(VectorSwapReplaceElt), ROUTINE(GMCookieToSesn), ROUTINE(GMCookieDataToSesn),
    /* 192 */ ROUTINE(GMCookieToRefnum), ROUTINE(GMRefnumToCookie),
    /* 194 */ ROUTINE(GMRegisterSesn), ROUTINE(GMRegisterSesnCookie), ROUTINE(MergeSignalsRT), ROUTINE(SplitSignalsRT),
    /* 198 */ ROUTINE(GMCloseSesn),
    /* 199 */ ROUTINE(GMOpenSesn), ROUTINE(GMAddRCGenEventInfo), ROUTINE(ConvertTime), ROUTINE(CmpTime),
    /* 203 */ ROUTINE(AddAbsTime), ROUTINE(SubAbsTime), ROUTINE(GetCurrentATime128),
    /* 206 */ ROUTINE(SetErrorIOClustWithArgAndSrc), ROUTINE(CmpDigitalTableData), ROUTINE(CopyConvertDynamicData),
    /* 209 */ MISSING(KelvastGetProperty), MISSING(KelvastSetProperty), ROUTINE(GetPendingEventRTInfo),
    /* 212 */ ROUTINE(DynEventAllocRegInfo), ROUTINE(DynEventCheckRegInfo), ROUTINE(DynEventFreeRegInfo),
    /* 215 */ ROUTINE(DynEventRegister), ROUTINE(UserEventCreate), ROUTINE(UserEventDestroy), ROUTINE(UserEventPost),
    /* 219 */ ROUTINE(PrimitiveDDTFixup), ROUTINE(StartNewExtraESystem), ROUTINE(StopExtraESystem),
    /* 222 */ ROUTINE(GetVIRefForStatVIRef), ROUTINE(StatVIRefRelease), ROUTINE(DynEventAllocGUIDInfo),
    /* 225 */ ROUTINE(EventToEventTypeEnum), MISSING(PlugInDDOGenCodeCallBack), ROUTINE(ScheduleWait),
    /* 228 */ ROUTINE(TimedLoopReserveUnreserveProc), ROUTINE(TimedLoopActivateAlarm),
    /* 230 */ ROUTINE(TimedLoopDeActivateAlarm), ROUTINE(TimedLoopAbortAlarm), ROUTINE(CompareQXObjRefs),
    /* 233 */ ROUTINE(CompareVIRefs), ROUTINE(CompareQXAppRefs), ROUTINE(QXObjGetThisAppRef),
    /* 236 */ ROUTINE(QXObjGetThisVIRef), MISSING(UDClassInstCopy), MISSING(UDClassInstSeparateFromDefaultDefault),
    /* 239 */ MISSING(DataContainingUDClassInstSeparateFromDefaultDefault), MISSING(UDClassInstCompareDowncast),
    /* 241 */ MISSING(UDClassInstDeflate), MISSING(UDClassInstResetForZeroIteration),
    /* 243 */ MISSING(UDClassInstNotEqualTest), MISSING(UDClassInstCompare), MISSING(UDClassInstGetDispatchIndex),
    /* 246 */ MISSING(UDClassGetDSFromHTable), NOTHING, MISSING(UDClassInstGetDispatchReservedDSH), NOTHING,
    /* 250 */ MISSING(GetOfstOfOneLvlDataOfstForOMUDClass), ROUTINE(RTSetCleanupProcForVIRefs),
    /* 252 */ ROUTINE(MakeTDRFromDSTM), ROUTINE(ClearTDR), MISSING(GetDragDataGenCodeCallback),
    /* 255 */ MISSING(ProjRefRelease), ROUTINE(SetErrorIOClustWithRsrcAndParamBlock),
    /* 257 */ ROUTINE(SetErrorIOClustWithRsrcAndErrString), ROUTINE(SetErrorIOClustForPropNode),
    /* 259 */ MISSING(CompareProjRefs), ROUTINE(RegExpReplace), ROUTINE(DataNodeSpecialCopy),
    /* 262 */ ROUTINE(LocaleAwareStringArraySort), MISSING(DIderedaDDOGenCodeCallBack),
    /* 264 */ ROUTINE(ConvertSystemStringToUTF8), ROUTINE(ConvertUTF8StringToSystem), ROUTINE(GMFindSesnOfClass),
    /* 267 */ ROUTINE(GMDisposeSesnPrivate), ROUTINE(GMUnregisterSesnCookie), ROUTINE(StatVIRefReserve),
    /* 270 */ ROUTINE(ExtFuncCBWrapper),
    /* 271 */ ROUTINE(ExtFuncDynLibWrapper), ROUTINE(ExtFuncParamSizeWrapper),
    /* 273 */ ROUTINE(ExtFuncParamCheckGuardWrapper), ROUTINE(ExtFuncParamSrcGuardWrapper),
    /* 275 */ ROUTINE(ExtFuncParamSrcCheckGuardWrapper), ROUTINE(RTFIFOSysInit), ROUTINE(RTFIFOReset),
    /* 278 */ ROUTINE(RTFIFOUnreserve), ROUTINE(RTFIFOCreate), ROUTINE(RTFIFORead), ROUTINE(RTFIFOWrite),
    /* 282 */ ROUTINE(RTFIFODelete), ROUTINE(RTFIFOReadArray), ROUTINE(RTFIFOWriteArray),
    /* 285 */ ROUTINE(RTFIFOReadWaveform), ROUTINE(RTFIFOWriteWaveform), MISSING(SceneGraphProcessUpdateQueue),
    /* 288 */ MISSING(CompareSceneRefs), ROUTINE(GetVariantPtrIfValid), ROUTINE(IndexArrayInterface),
    /* 291 */ ROUTINE(InsertDefDataIntoArrayInterface), ROUTINE(CopyArrayInterfaceToInterface),
    /* 293 */ ROUTINE(CopyArrayInterfaceToHandle), ROUTINE(CopyArrayHandleToInterface),
    /* 295 */ ROUTINE(ResizeArrayInterface), ROUTINE(GetArrayInterfaceDataPtr), ROUTINE(GetArrayInterfaceDimSize),
    /* 298 */ ROUTINE(SetFileIOErrorText), ROUTINE(NewDataValueReference), ROUTINE(DeleteDataValueReference),
    /* 301 */ ROUTINE(DataValueReferenceLock), ROUTINE(DataValueReferenceUnlock),
    /* 303 */ ROUTINE(DataValueReferenceCancelLock), ROUTINE(DataValueReferencePostLock),
    /* 305 */ ROUTINE(DataValueReferencePreUnlock), ROUTINE(DataValueStoreInit),
    /* 307 */ ROUTINE(DataValueReferenceCheckValidityOfDowncast), ROUTINE(ExternalDataValueReferenceWriteCopyHelper),
    /* 309 */ ROUTINE(FlatArrayInterfaceResize), ROUTINE(ArrayInterfaceResizeDSTM), ROUTINE(GetArraySpecifier),
    /* 312 */ ROUTINE(RTBuildMatrixAppendElem_Real), ROUTINE(RTBuildMatrixAppendElem_Complex),
    /* 314 */ ROUTINE(RTBuildMatrixAppendVector_Real), ROUTINE(RTBuildMatrixAppendVector_Complex),
    /* 316 */ ROUTINE(RTBuildMatrixAppendMatrix_Real), ROUTINE(RTBuildMatrixAppendMatrix_Complex),
    /* 318 */ ROUTINE(RTGetMatrixDiagonal_Real), ROUTINE(RTGetMatrixDiagonal_Complex),
    /* 320 */ ROUTINE(RTGetMatrixElement_Real), ROUTINE(RTGetMatrixElement_Complex),
    /* 322 */ ROUTINE(RTGetMatrixElements_Real), ROUTINE(RTGetMatrixElements_Complex), ROUTINE(RTGetSubmatrix_Real),
    /* 325 */ ROUTINE(RTGetSubmatrix_Complex), ROUTINE(RTSetMatrixDiagonal_Real),
    /* 327 */ ROUTINE(RTSetMatrixDiagonal_Complex), ROUTINE(RTSetMatrixDiagonalVector_Real),
    /* 329 */ ROUTINE(RTSetMatrixDiagonalVector_Complex), ROUTINE(RTSetMatrixDiagonalScalar_Real),
    /* 331 */ ROUTINE(RTSetMatrixDiagonalScalar_Complex), ROUTINE(RTSetMatrixElement_Real),
    /* 333 */ ROUTINE(RTSetMatrixElement_Complex), ROUTINE(RTSetMatrixElements_Real),
    /* 335 */ ROUTINE(RTSetMatrixElements_Complex), ROUTINE(RTSetSubmatrixScalar_Real),
    /* 337 */ ROUTINE(RTSetSubmatrixScalar_Complex), ROUTINE(RTSetSubmatrix_Real), ROUTINE(RTSetSubmatrix_Complex),
    /* 340 */ ROUTINE(RTResizeMatrix_Real), ROUTINE(RTResizeMatrix_Complex), ROUTINE(RTTransposeMatrix_Real),
    /* 343 */ ROUTINE(RTTransposeMatrix_Complex), ROUTINE(RTFXPDiv32by16), ROUTINE(RTFXPDiv64by32),
    /* 346 */ ROUTINE(RTFXPDiv64by64), ROUTINE(RTMakeStrTDR), ROUTINE(RTStrToNumTDR), ROUTINE(RTFXPFloat32ToFXP),
    /* 350 */ ROUTINE(RTFXPFloat64ToFXP), ROUTINE(RTFXPFloatExtToFXP), ROUTINE(ConvertQXDataToInterface),
    /* 353 */ ROUTINE(ConvertInterfaceToQXData), ROUTINE(ReleaseDataInterface), ROUTINE(SetInterfaceDataPtr),
    /* 356 */ ROUTINE(RTFXPSqrt), NOTHING, NOTHING, NOTHING,
    /* 360 */ MISSING(SharedVariableDynamicReadCallback), MISSING(SharedVariableDynamicWriteCallback), NOTHING,
    /* 363 */ NOTHING, ROUTINE(CopyArrayFixedSizeDSTM), ROUTINE(ArrayBinaryKernel), ROUTINE(ArrayUnaryKernel),
    /* 367 */ ROUTINE(ArrayReduceKernel), ROUTINE(ArrayCompareKernel), ROUTINE(ArrayConvertKernel),
    /* 370 */ ROUTINE(GMRegisterClassDefTree),
    /* 371 */ ROUTINE(GMRegisterClassDefNode), ROUTINE(ExtFuncResizeElementsInPlace),
    /* 373 */ ROUTINE(ExtFuncWarnTerminalCorruption), ROUTINE(GMOpenSesnForClassDef), MISSING(GetToProbeString),
    /* 376 */ ROUTINE(GMCloseSesnProxy), ROUTINE(GMCleanupCloseSesn), NOTHING,
    /* 379 */ ROUTINE(RTBuildMatrixAppendElem_RealToComplex), ROUTINE(RTBuildMatrixAppendVector_RealToComplex),
    /* 381 */ ROUTINE(RTBuildMatrixAppendMatrix_RealToComplex), NOTHING, NOTHING, ROUTINE(ExtFuncDWarnOnCorruption),
    /* 385 */ MISSING(GeneratedCodeProfiler::InitCallback),
    /* 386 */ MISSING(GeneratedCodeProfiler::BeginCallback), MISSING(GeneratedCodeProfiler::EndCallback), NOTHING,
    /* 389 */ ROUTINE(GMFindSesnOfClassInfo), NOTHING, NOTHING, NOTHING, ROUTINE(TimedLoopLoadLibrary),
    /* 394 */ ROUTINE(TimedLoopUnloadLibrary),
    /* 395 */ NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING,
    /* 404 */ ROUTINE(GMFindSesnOfClassAux), NOTHING,
    /* 406 */ NOTHING, ROUTINE(RunCategory), ROUTINE(EnterDS), ROUTINE(ReleaseDS), ROUTINE(EnterReentrantDS),
    /* 411 */ ROUTINE(ReleaseReentrantDS), ROUTINE(EnterPooledDS), ROUTINE(ReleasePooledDS),
    /* 414 */ ROUTINE(VIRefPrepNativeAsyncCall), ROUTINE(VIRefStartAsyncCall),
    /* 416 */ ROUTINE(ACBRReturnJoinedDS), ROUTINE(ACBRTryJoin), ROUTINE(ExtFuncCheckQXLibStatus), ROUTINE(GMAddSesnToTopVI), NOTHING,
    /* 421 */ MISSING(FPOpenDynamicBitfileReference), ROUTINE(FlushEventQueue), NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING,
    /* 429 */ NOTHING, MISSING(ValidateRequestedConpaneMatchesChannelProbeConpane),
    /* 431 */ MISSING(GetAddressOfChannelProbeRefnum), MISSING(MakeNewChannelProbeRefnum),
    /* 433 */ MISSING(OpenPythonSession), MISSING(ClosePythonSession), MISSING(CallPythonFunction),
    /* 436 */ MISSING(QXObjectToPyObject), MISSING(PyObjectToQXObject), ROUTINE(PrepareBlocks),
    /* 439 */ ROUTINE(IterateBlocks), ROUTINE(NewL1CacheBlock), MISSING(QXObjectToPyObjectEx), ROUTINE(PaddingFill),
    /* 443 */ ROUTINE(AllocateUninitializedNumberic1DArray), ROUTINE(DSSetAlignedHandleSize),
    /* 445 */ ROUTINE(DSNewAlignedHandle), MISSING(UDClassInstGetDispatchIndexInterfaceOrClass),
    /* 447 */ MISSING(UDClassInstGetDispatchReservedDSHWithDispatchId), ROUTINE(MergeErrorClusters),
    /* 449 */ ROUTINE(MergeErrorsAsJSON), NOTHING, NOTHING,
    /* 452 */ MISSING(QXObjectToPyObjectEx2), MISSING(CallPythonFunctionEx),
    /* 454 */ ROUTINE(SingleExternalDataValueReferenceLock), ROUTINE(SingleExternalDataValueReferenceUnlock),
    /* 456 */ NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, ROUTINE(DoNothing),
};
// clang-format on

namespace {
// The count must move with the table. The last row starts at 456 with five fillers, 456 to 460,
// and DoNothing takes 461, so there are 462 slots with slot 0 included. A routine added at the end
// would get slot 462 and raise the count to 463, while one that takes over a filler leaves the
// count and all other slots as they are. Some runs also keep a pattern inside: from 312 to 343 the
// matrix routines come in pairs, the _Real form in the even slot and the _Complex form in the odd
// slot after it.
struct LegacyGencodeCallbacks final : CallbackModule_T<LegacyGencodeCallbacks, 1, 462> {
    // Belongs to the class and not to an object, so the base template can read it through its
    // first argument, which is this very class. That works only inside the bodies of the base's
    // functions, since this class is still incomplete while its base is being set up. The using
    // line below takes over the base's constructors, which is how the object can be built straight
    // from the table.
    static constexpr const char* kName = "LegacyGencodeCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

// The only way in from other source files: the table is static and the class sits in an unnamed
// namespace, so neither can be named elsewhere. The result is the interface type, which keeps the
// slot count and the class out of the callers' sight, and a change to either needs no change in
// them.
ICallbackModule* GetLegacyGencodeCallbacks() {
    // Being a local static, the object is built when control first gets here, not at program
    // start, and the language makes concurrent first calls wait until one of them has finished
    // building it. The name kRoutines is used for the table in several of these source files; it
    // is static in each, so they don't clash as long as each is compiled on its own.
    static LegacyGencodeCallbacks module(kRoutines);
    // The object keeps its address until the program ends its statics, so callers may hold the
    // pointer but must not delete it.
    return &module;
}

}  // namespace gencode
