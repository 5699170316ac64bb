// Switches, limits and colors of the settings file, with what holds when it has nothing. Most of the switches are only
// for programs, which find them by name.
//
//     if (GetSetting("suppressPopups")) ...
//     if (GetSetting(kShowTips)) ...  // which the table has by its number
//
// The compiler refuses a name that is not in the table below. Settings are read when the engine starts; any thread may
// ask.
#pragma once
#include <iosfwd>  // for std::string

#include "mgcore/MgTypes.h"

enum class SettingType : uint8_t { kBool, kNumber, kColor };
struct SettingGroup {
    SettingType type;
    int32_t standard;
    // Each may have "=" and another standard value; "#" and a number stand for a name among the application's texts.
    const char* names;
};
// clang-format off
inline constexpr SettingGroup kSettingGroups[] = {
    {SettingType::kBool, 1,
     "doObjPathChecking #29 #94 #132 #109 #288 #248 #244 #247 #187 #189 #331 #328 #19 funkyErrClustWire #340 #513 "
     "#349 #391 #388 controlPropertyPages usePropPageForFormatting #342 graphReadsAttributes #343 #344 "
     "closeConfVIOnBDClose drawFPTermArrow allowNoLockingForEvents #345 CacheMyDrift AllowPPLMemberVIsToCompile "
     "FindSpaceOnCreate #347 addBulletCastInWDTMutation int64Enabled serviceLocatorEnabled helpServerEnabled "
     "UseDefaultNumDisplayFormat #412 enableVIBasedProviders editInMultipleContexts autoDeployOnVIRun #417 #418 #567 "
     "#568 #569 #587 #588 #426 #434 #435 #436 #437 #439 #440 #441 #487 #488 TimeTriggeredVariableEnabled #510 "
     "runSCSemanticCheck #545 #546 scInlineTopLevelGraphAttr UnveilQXClassesRT loadLibsInProjects "
     "updateDependenciesAutomatically #529 VariableQtDialog fastTypeProp enableWCharPathCaching "
     "enableCFileHashCaching enablePsuedoPathCaching ShowLoadProgressDialog activeXUseStandardExecSystem "
     "autoResizeScrollbars sourceOnlyEnabled sourceOnlyRemoveAdjacentObjFile #565 rtDownloadPackedLibraries "
     "LazyLoadIcons skipLoadingProjectProviderInBlackList CoerceWrongPlatformPathInput=0 Bookending.Enabled "
     "AllowCLFNTakeSlice EnableGenCodeDebugInfo EnableDebugInfoDumper UseZipDirCacheForQXLibp "
     "EnableLibraryScopeOptimization QuickBold=0 EnablePackwrightLoadCodeOptimization disableFindGSW #586 "
     "disablePathCorrectionInBoundFile disableBoundVIsInMultiThreadLoad SubPanelDiagramEditing #589 #590 "
     "SelectiveDeallocation.UseBufferCache #591 EnableInheritanceLinkRefs=0 EnableInheritanceLinkRefAddition "
     "EnableInheritanceLinkRefsSignatureCheck EnableExcursionFreeExecSystems PackwrightExcludeQXRTShippedLibs "
     "UseGeneratedCopyProcsForUDClasses UseSelectiveDeallocationForAsynchronousCallByRef "
     "UseQXTracingEnvoyToGenerateKWOTEvent SuppressIntermediateBuildContextTypeProp AllowAsyncCBRChannels "
     "DisconnectPrivateTypedefsInPPLs AllowMarshalToNamedTuple #57 #242 DbgSkipAssertIdentsAndVIsMatch #86 #42 "
     "enableAutoScales enableMultiScales SaveBackIntoOriginalFile honorOffScreenSettings #245 skipSVNFolders "
     "FeatureToggle.Editor.EnableChmToUrlTransformation GarbageCollectOnVIDispose "
     "GVariantTDR.AllowVariantsWithPlaceholders InplacerFindArraySlices SmoothLineDrawing UnloadDebugInfoOnDetach "
     "useDesktopColorPicker animateImages dialogClickFocus EnableReusableCode EnableReusableCodeCPUExt "
     "EnableSSEOptimization FPProtocol.PrintContextOnConnect FPProtocol.Server.SendPPLsInBottomUpOrder "
     "loadAlwaysSearches LoadFromBIMGIfPresent menuBarsInWindows panels.keepAlive QXAddons.Enabled RT.DeployTypedefs "
     "AddExecThreadsDynamically UsePublicCacheForInstCache useOldData useOldDataOnArrays UseXftFonts XFloatersFloat "
     "XShowHideFloaters useControlAsMeta writeToStatusLogFile"},
    {SettingType::kBool, 0,
     "#35 #65 #34 #52 #56 #165 #193 #276 ExecHiliteTracing #320 #236 #238 suppressPopups #138 #225 #226 #200 "
     "coerceFromVariant #264 allowOpenFPOfInstanceVIs allowStaticVIRefInstanceDragDrop showFullPathOfInstanceVIs "
     "dontGiveInstanceVIsTitles expressLeaveWizardsOpenAfterLaunch #392 #361 showDefaultErrorHandlingDebugBtn "
     "quickMenuProperties smartProbesEnabled showConfVIFrontPanel preAllocateUIEnabled autoPreallocate "
     "ExternalNodesEnabled ExternalNodeDebugging DAzavWizardMode allowBrokenForeverAbsolution DisableLazyLoadDAzav "
     "ForceLazyLoadDAzav TestDAzavsReentrant TestDAzavsSharedReentrant XTraceAll XTraceDAzav #348 debugVHDL #350 #351 "
     "#352 #353 #356 useIPInfoInQXEmbedded useOldLibInterfaceInQXEmbedded UnwiredRecomendedWarning "
     "serviceLocatorLocalOnly allowPreallocsInDll #393 suppressFileDlgForMissingVIs pinPlotLegendLeft "
     "preAllocateStringsUIEnabled #400 stressCompactObjHeap launchNewWorkspaceOnStart promptToSaveNewProjects #449 "
     "showExePathInWindowTitle #419 #420 #414 #415 #416 #438 #455 #459 #486 #471 #472 #473 recursiveTypesEnabled "
     "showHiddenUserDefinedRefnumClasses preloadSCScriptingVIs #518 enableStatechartInCore scCodeGenUseCaseStructure "
     "#547 ShowHiddenLibraryItems ShowAllVIsInErrorWindow #515 #516 #517 suppressAllProgressProcs "
     "suppressResolveLoadConflictDlg suppressInitialProjectDependencyConflictDlg "
     "suppressNormalProjectDependencyConflictDlg suppressInternalHierarchyConflictDlg "
     "dWarnWhenCrossLinkDialogsAreShown showMissingDependenciesOfInMemoryItems ignoreDIderedaTimeStamps viewLadderBD "
     "enableWireTracing showFlagsInProjectTree showSaveAllWithChangesInProject reorderUIDsAtSave "
     "whileLoopSharedCloneOptions viewHiddenLib enableLadder enableFileRedirection resizeObjectsOnBlockDiagram "
     "allowDeferredDAzavCodeGen #548 GenericsAreGo QLNSkipDiagram #490 showHardwareDetails #564 #566 "
     "QXNotebookBehaviorEnabled QXNotebookCrappyWindowSuppressionEnabled RTCloseVIsOnDocMod #571 "
     "ShowRawCodeComplexity operateCursorRunningVIs useSmallerMapLimit useLargerMapLimit UDCAlwaysQueryRemoteHardware "
     "#583 CrashBeforeHardBreakPoint disableErrorDlgSearchHyperlink disableDialogVIsAndLatchButtonsForAutomation "
     "EnableCocoaLogging SelectiveDeallocation SelectiveDeallocation.EnableForAllVIs DontCopyMissingVIIcon "
     "VIPurgeDisposesIcons TargetStructureNodeEnabled TargetStructureShowScriptedDiagram TargetStructureSyntaxCheck "
     "TargetStructureNodeDetectNestedEnabled TargetStructureNodeShowLocationTerminal RaceStructureNodeEnabled "
     "ClosureStructureNodeEnabled EnableInheritanceLinkRefSanityCheck ModernBD "
     "PPLLoadInCompatibleQXVersionDefaultValue Treat2016AsBinaryCompatible ShowConsoleForPythonNode "
     "AllowFreezingTypePropInBuildContext ShowCommandWindowForMATLABNode #23 #241 #30 #41 #83 #116 #117 #111 #112 "
     "#113 #274 #341 unattended #203 #74 sourceOnlyEnvironment skipAllLaunchVIs "
     "LoadBinaryCompatibleCodeWithoutRecompile #561=0xFFD742 AsyncRefs.Debug BrokenVI.DisableLogging "
     "BrokenVI.ShouldDWarn ButtonBar.SuppressContinuousRunButton checkFontSize customizeFPPopupMenus "
     "drawGraphsOffScreen EnableVerboseProgressOutput fadeEphemeralWires flashInvalidRects flushAfterDisplay "
     "FPProtocol.EnableMessageLog FPProtocolSuppressPutUpDialog GarbageCollectionAtVIClose GPIBCloseBoard "
     "hideRemotePopupMenus Invert3DPictImage keepIntensityBitmaps KWOT.DumpInformationalMessages KWT.useCPUID "
     "Linker.NotifyOnMissingExtFunc RefObject.CheckRefObjListSortedAndLog RefObject.ValidityChecker.LogOnly "
     "RelaxQualifiedNameMatching scrollChartsDirectly silentDatalogConvert VILoad.LocationLogging "
     "alwaysAllocateL1CacheBlocks beVerboseInBlocker ClipboardDebugOutput DisableContextHelp "
     "DoBIMGAppLoadSanityChecks DWarnForUnreservedOrUnClonedVI enterTogglesOnlyButtons FilterExec ObjCacheNextToDist "
     "pretendToUseCyrillicScript readAllOpDataInLoadProc ReportExtLibCrossLink reportsAllOfDownloads "
     "RTEHasObjCacheAccess ServiceLocator.LazyInit shareDefaultsAmongClones simpleCloneSuffixes "
     "StatePanel.TestAlternateResetButton "
     "VisaCloseSessionsOnIdle #46 DisableUTF8 DPrintWhenThreadsAreAdded DWarnOnOutOfMemory EnableXThreads "
     "gCachedArc.extreme=1 PrintTx TestMethodSerialization useLocaleDecimalPt usePixelFontSize "
     "debugkeys exclusiveMetaKey sunKeyboard dumpLoadLog EnableRovOredozaLoadCodeOptimization"},
    {SettingType::kNumber, 0,
     "#105=1000 #168 #265=41 #368=50 #329=10000 #330=10000 FindSpaceCreateZone=150 compileOptimizeFlags "
     "numStatusItemsToLog disableCrossLinkWarningDlgs projectInternalOptions=192 #421 #422 PlotHitThreshold=2 #424=32 "
     "#425=16 #450=10000 subTypeSubVIInputsEnabled=1 #508 maxSizeToPutInConglomerate oskVaneOptions #572=1 #573=5 "
     "#576 #577 #578 Bookending.MinThreshold=20 Bookending.Step1Threshold=50 Bookending.Step2Threshold=100 "
     "Bookending.MaxThreshold=250 Bookending.WaitCoefficient=100 DefaultNewControlVIType=1 "
     "SelectiveDeallocation.LargeBufferThreshold=65536 VisaSelectionIndex=1 extFuncCatching=1 #480=16000 #284 #167=99 "
     "#593 sourceOnlyTransactionFrequency=1 asynchWiresEnabled=1 blinkInterval=1000 DeepestAllowableRecursion=10000 "
     "initialClonePoolSize=1 CIntSimulatedFlags ForceCodePageMapping graphRepeatIntervalMs=100 MaxCPUsSystemPool "
     "abortMin=1024 animationMinFrameDelay BIMGThreadCount=-1 CodeRegistryMaxCacheEntries "
     "CodeRegistryMaxCacheMem=131072 dateSeparatorChar=47 FPUpdateRate=10 maxUndoSteps=99 "
     "RegExpMatchLimitRecursion=10000 RemoteIOVConfigurationTimeout=60 resettingDlgDelay=1100 scriptServerDelay "
     "SelectiveDeallocation.CacheRefreshStrategy.MaxNumCallsWithEmptyCache=5 "
     "SelectiveDeallocation.CacheRefreshStrategy.MaxRefreshCycle=500000 "
     "SelectiveDeallocation.CacheRefreshStrategy.RefreshCycle=5 "
     "SelectiveDeallocation.CacheRefreshStrategy.RefreshCycleMultiplier=10 SIMDExtLimit=-1 timeSeparatorChar=58 "
     "warnMin=10240 ZCompressLevel=6 CDIntervalTicks=55 EDVRCacheSize=8 Max_Sockets=-1 serviceLocatorTimeout=500"},
    {SettingType::kColor, 0,
     "#4=0xE2E2E2 #11 #12=0x01000030 #106=0xFFFF00 #107=0xFF0000 #519 #520=0x0000FF #521 #522=0x0000FF #523=0x0000FF "
     "#524=0x842AFF #525=0x969696 #526=0x009999 #527=0xC80061 #528=0x208900 #580 #32=0x01000031 #33=0x01000032 "
     "blinkForeground=0xFFFF00 blinkBackground=0xFF0000"},
};
// clang-format on

// Calls visit(group, name, its length) for each setting, in the order of the table.
template <class Visitor>
constexpr void ForEachSetting(const Visitor& visit) {
    for (const SettingGroup& group : kSettingGroups) {
        for (const char* at = group.names; *at;) {
            const char* end = at;
            while (*end && *end != ' ' && *end != '=') end++;
            visit(group, at, static_cast<uint32_t>(end - at));
            for (at = end; *at && *at != ' ';) at++;
            if (*at) at++;
        }
    }
}

class Setting {
public:
    consteval Setting(const char* name) {
        uint32_t length = 0;
        int32_t i = 0;
        while (name[length]) length++;
        ForEachSetting([&](const SettingGroup&, const char* other, uint32_t otherLength) {
            bool isSame = length == otherLength;
            for (uint32_t k = 0; isSame && k < length; k++) isSame = name[k] == other[k];
            if (isSame) index = i;
            i++;
        });
        if (index < 0) throw "there is no such setting";
    }
    constexpr explicit Setting(int32_t place) : index(place) {}
    int32_t index = -1;
};

// Those that the table has by their numbers, as far as the engine itself asks for them. In the file they are called
// token4 and so on, or as list 11400 of resource/strings.txt says: such a name stands beside them here.
inline constexpr char kNewPaneColor[] = "#4";
inline constexpr char kDrawOffScreen[] = "#29";  // panels, before they are shown
inline constexpr char kScrollBarColor[] = "#32";
inline constexpr char kScrollTrackColor[] = "#33";
inline constexpr char kReturnKeyAction[] = "#34";       // returnKeyAction: Return ends a text, as Enter does
inline constexpr char kLimitCommands[] = "#35";         // menus have fewer items, and F1 opens no help
inline constexpr char kCheckTempSpace[] = "#46";        // checkTempSpace
inline constexpr char kCursorsScrollScales[] = "#86";   // when they are dragged out of the plots
inline constexpr char kShowTips[] = "#109";             // of the toolbar's buttons, and of texts that are cut off
inline constexpr char kFixedMarksLieBehind[] = "#200";  // cursors and annotations that can't be dragged
inline constexpr char kKeepPicturesPacked[] = "#241";   // in memory; only with kPackPictures
inline constexpr char kPackPictures[] = "#242";
inline constexpr char kDataPreallocationAllowed[] = "#244";            // dataPreallocationAllowed
inline constexpr char kShowObjectTips[] = "#248";                      // of controls and indicators
inline constexpr char kControlLabelPlace[] = "#421";                   // where labels of new objects come: a LabelPlace
inline constexpr char kControlLabelPlaceElsewhere[] = "#422";          // not on panels
inline constexpr char kDefaultFixedPointWordLength[] = "#424";         // defaultFixedPointWordLength
inline constexpr char kDefaultFixedPointIntegerWordLength[] = "#425";  // defaultFixedPointIntegerWordLength
inline constexpr char kDefaultFixedPointIsSigned[] = "#426";           // defaultFixedPointIsSigned
inline constexpr char kHelpTextLimit[] = "#480";                       // in bytes
inline constexpr char kIndicatorLabelPlace[] = "#576";
inline constexpr char kIndicatorLabelPlaceElsewhere[] = "#577";
inline constexpr char kOtherLabelPlaceElsewhere[] = "#578";

int32_t GetSetting(Setting setting);              // 0 or 1; a number; a color
void SetSetting(Setting setting, int32_t value);  // holds until the process ends, unless SaveSettings keeps it

// Finds a Boolean setting by its name in the file. For programs, whose changes hold until the process ends: settings
// that SaveSettings keeps aren't found. Index -1: there is none.
Setting FindSwitch(const std::string& name);

void LoadSettings();  // call it when the settings file and the application's texts are open
void SaveSettings();  // saves what the user has changed since then; a standard value is removed from the file

// Whether searches of folders skip the name: those of a version control system.
bool IsSkippedFolderName(const std::string& name);

// Settings that aren't in the table, such as paths and lists, are read from the file where they are needed. List 11400
// has the names of these:
//
//     CfgGetDefault(FourCC("I32 "), GetConfigTokenName(kRecentFilesMaxSetting).c_str(), &most);
enum SettingNumber : int32_t {
    kTempDirSetting = 1,
    kVISearchPathSetting = 3,
    kRecentFoldersSetting = 92,
    kRecentFoldersOfProgramsSetting = 93,
    kSkipDocumentMenusSetting = 133,
    kRecentFilesMaxSetting = 219,
    kRecentFilesFullPathsSetting = 220,
    kRecentFilesSetting = 221,
    kKelvastConnectTimeoutMsSetting = 283,
    kRVIDirSetting = 338,
    kExamplesDirSetting = 339,
    kDefaultDataDirSetting = 357,
    kKelvastReconnectPeriodMsSetting = 389,
    kUserLibDirSetting = 395,
    kMenuShortcutsSetting = 413,
    kRemoteDebuggingEnabledSetting = 443,
    kConditionalSymbolsSetting = 453,
    kRecentProjectsSetting = 468,
    kKelvastWriteTimeoutMsSetting = 562,
};
std::string GetConfigTokenName(int32_t token);  // the name of a setting that is known by a number
