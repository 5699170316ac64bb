// The names of the saved fields of heap objects. A name's row in the table is its tag in saved panels: only add names
// at the end.
#pragma once
#include <cstdint>

// clang-format off
inline constexpr const char* kSaveTagNames[] = {
    "", "activeDiag", "activeMarker", "activePlot", "activeThumb", "activeXScale", "activeYScale", "alarmName", "bary",
    "bgColor", "bindings", "blinkList", "borderColor", "botOrRight", "bounds", "buf", "callOffset", "callType",
    "callee", "caller", "callerGlyphBounds", "caseSelDCO", "cboxDsOffset", "cboxTdOffset", "cbrIcon", "cinPath",
    "className", "clumpNum", "cnst", "code", "color", "colorDSO", "colorTDO", "cols", "commentMode", "companionDiag",
    "conId", "conNum", "conPane", "confState", "configNode", "connectorTM", "cons", "contRect", "ctlDataObj",
    "dBounds", "dIdx", "dataNodeList", "dco", "dcoAgg", "dcoFiller", "dcoList", "ddo", "ddoIndex", "ddoList",
    "ddoListList", "defaultDiag", "delDCO", "depth", "description", "diagDefined", "diagFiller1", "diagFiller2",
    "diagramList", "docBounds", "dsOffset", "dsw", "dynBounds", "dynLink", "eOracleIdx", "ePtrOff", "eSizeOff",
    "eltDCO", "embedToken", "errCode", "errIn", "errOfst", "errOut", "eventObj_unused", "fName", "fgColor", "filler",
    "filterNodeList", "firstNodeIdx", "focusRow", "format", "formula", "frontRow", "funcTD", "graphCursor",
    "graphType", "growAreaBounds", "growObj", "growTermsList", "growViewObj", "hFlags", "hGrowNodeList", "hSEnd",
    "hSStart", "headerImage", "hierarchyColor", "histDSOffset", "histTD", "histTDOffset", "hoodBounds", "hotPoint",
    "howGrow", "i", "iconBounds", "id", "image", "inArrDCO", "inVILib", "index", "indexPosCol", "indexPosRow",
    "indexing", "innerLpTunDCO", "innerR", "innerSeq", "inplace", "instance", "instanceSelector", "instrStyle",
    "intermediateList", "invokeFlags", "keyMappingList", "label", "lastSignalKind", "legendLbl", "lenDCO",
    "lengthDCOList", "level", "libPath", "listFlags", "listboxFlags", "loopEndDCO", "loopIndexDCO", "loopTimingDCO",
    "lpTunDCO", "lsrDCOList", "mJasterWizard", "mask", "master_unused", "masterPart", "mate", "maxPaneSize",
    "maxPanelSize", "mclFlags", "menuInstanceUsed", "methCode", "methName", "minPaneSize", "minPanelSize", "nChunks",
    "nConnections", "nDims", "nInputs", "nLabels", "nMajDivs", "nRC", "nVisItems", "npzFiller", "nodeInfo", "nodeList",
    "nodeName", "numFrozenCols", "numFrozenRows", "numRows", "numSubVIs", "oMId", "oRC", "objFlags", "omidDSOffset",
    "omidTDOffset", "omidTypeDesc", "orderList", "origin", "otherSide", "outerR", "outputDCO", "outputNode",
    "ownerSignal", "pBounds", "pMap", "pMapOfst", "pageList", "paneFlags", "paneHierarchy", "paramIdx",
    "paramTableOffset", "parmIndex", "partID", "partOrder", "partsList", "pattern", "pctTransparent", "permDCOList",
    "permutation", "pixmap", "pos", "preferredInstIndex", "primIndex", "primResID", "priv", "privDataList", "propList",
    "refList", "resetJumpLabel", "revisionInfoCreator", "revisionInfoTlkitID", "revisionInfoTlkitVersion",
    "ringDsOffset", "ringTdOffset", "root", "rowHeight", "rsrDCO", "rsrcID", "rtPopupData", "rtPopupString",
    "rtPopupVersion", "rtdsoff", "savedState", "screenRes", "scriptName", "sdllName", "selLabData", "selString",
    "selectionColor", "seqLocDCOList", "sequenceList", "shortCount", "signalIndex", "signalList", "simDiagFlags",
    "simparam", "simtype", "simulationDiag", "sizeRect", "slaveList_unused", "slocFiller", "snFiller", "splitterFlags",
    "srDCOList", "srcDCO", "stamp", "state", "stateTD", "streamData", "strings", "structColor", "subPanelFlags",
    "subVIGlyphBounds", "symmetry", "tInset", "tabWidth", "table", "tableFlags", "tagDevice", "tagDisplayFilter",
    "tagSubTypeClass", "tagType", "tagTypeClass", "tblOffset", "tdOffset", "termBMPs", "termBounds", "termHotPoint",
    "termList", "textDivider", "textRec", "threadInfo", "timeDataNodeDMux", "timeDataNodeMux", "timeLoop",
    "timeOutDCO", "tool", "topOrLeft", "treeFlags", "tsH", "tunnelList", "type", "typeCode", "typeDesc", "userDiagram",
    "vTblPtr", "varTypeDesc", "vblName", "version", "viPath", "viState", "visClust", "width", "winFlags",
    "wireGlyphID", "wireID", "wireTable", "wizData", "wizDataH", "wizDataID", "wizID", "wizVersion", "xflags",
    "zPlaneList", "zPlaneListList", "zoom", "srcDCO1", "srcDCO2", "srcDCO3", "srcDCO4", "cRectAbove", "cRectBelow",
    "variantIndex", "termListLength", "refListLength", "hGrowNodeListLength", "dataTypeDesc", "hair", "displayName",
    "selLabFlags", "lastSelRow", "lastSelCol", "scrollPosV", "scrollPosH", "totalBounds", "srcRect", "labelPosRow",
    "labelPosCol", "simparamOut", "innerMate", "outerMate", "flatSeq", "timeSeq", "slaveMods", "slaveOwner",
    "simConfigNode", "simOutputNode", "glyphs", "pUseStoredSize", "pUseStoredPos", "pRuntimeType", "pRuntimeTop",
    "pRuntimeLeft", "pRuntimeWidth", "pRuntimeHeight", "pRuntimeMonitor", "libVersion", "ratio", "annexDDOFlag",
    "xCtlState", "wizList", "lockedObjectList", "lockedSignalList", "masterStateEnum", "_Quit_StateEnum",
    "stopCodeEnum", "stateLoop", "stateCase", "stateCaseOutputTunnel", "stateList", "isSubVICall", "name",
    "transitionEnum", "transitionCase", "transCaseOutputTunnel", "transitionList", "stateBounds", "terminal",
    "stateConst", "exitAngle", "entranceAngle", "stiffness", "labelPos", "pinCorner", "currentlyScripting",
    "textNodeLabel", "heapFlags", "refreshFilter", "plugInData", "xTunDDO", "gridFlags", "headerFiles", "sceneView",
    "lastAutoScale", "autoScaleDelay", "reserveCB", "unreserveCB", "abortCB", "paramInfo", "extFuncFlags", "tMI",
    "lineNumbers", "fPath", "mDate", "errHandle", "xTunnelDir", "sCFlag", "sCStNGuid", "sCDiagSubType", "sCDiagFlag",
    "isLoopCaseTransition", "selectorDAzav", "iFeedbackLoop", "cellPosRow", "cellPosCol", "font", "mode", "height",
    "glyphIndex", "flags", "attributeList", "qtWidget", "fLoopCondTerm", "isInterface", "loopLimitDCO", "loopTestDCO",
    "overrideType", "maxWordLength", "override", "overflow", "quantize", "tunOrdList", "sceneGLContext", "poserList",
    "decomposer", "recomposer", "arrayDCO", "variantDCO", "valueDCO", "typeDCO", "inputDataDCO", "outputDataDCO",
    "poser", "dataValRefDCO", "write", "showTimestamp", "name", "privDataDSO", "privDataTMI", "disabledList",
    "multiSegPipeFlange1Size", "multiSegPipeFlange2Size", "multiSegPipeFlange1Depth", "multiSegPipeFlange2Depth",
    "multiSegPipeWidth", "staticState", "funcName", "mFilePath", "tagDLLPath", "recursiveFunc", "tagDLLName",
    "tunnelLink", "activeBus", "terminal ID", "implementingNode", "fboxlineList", "compressedWireTable",
    "sharedCloneAllocationFlags", "initOrderIndex", "ringSparseValues", "ringDisabledIndicies", "scrollbarMin",
    "scrollbarMax", "scrollbarInc", "scrollbarVis", "browseOptions", "decomposeArraySplitNodeSplitDimension",
    "rowHeaders", "columnHeaders", "activeCell", "scaleDMin", "scaleDMax", "scaleDStart", "scaleDIncr", "scaleDMinInc",
    "scaleDMultiplier", "scaleDOffset", "scaleRRef", "scaleRngf", "scaleCenter", "scaleRadius", "scaleRMin",
    "scaleRMax", "scaleFunIdx", "scaleLoColor", "scaleHiColor", "scaleColorData", "minDataSel", "maxDataSel",
    "pivotDataSel", "absTime_min", "absTime_max", "absTime_inc", "baseListboxItemStrings",
    "baseListboxDoubleClickedRow", "baseListboxClickedColumnHeader", "baseListboxDragRow", "listboxClickedCell",
    "listboxDisabledItems", "listboxGlyphColumns", "treeNodeArray", "treeDragIntoRow", "arrayIndices",
    "arraySelectionStart", "arraySelectionEnd", "comboBoxIndex", "comboBoxValues", "tabArrayFirstTab", "tabArrayFg",
    "tabArrayBg", "tabArrayTabInfoArray", "tabControlPageSelValue", "tabControlPageInfoArray", "StdNumMin",
    "StdNumMax", "StdNumInc", "CBRExecAlias", "CBRExecResolved", "CBRRefPathAlias", "CBRRefPath", "CBRCfgMode",
    "commentSelInfoArray", "commentSelLabData", "GVNGrowTerms", "GVNMaxGrowTerms", "GVMinGVWidth", "GVHoodTermWidth",
    "GVGrowTermsInfo", "PlugInDLLName", "PlugInLoadProcName", "PropItemName", "PropItemCode", "ActiveXItemDataSize",
    "ActiveXItemObjMgrFlags", "ActiveXItemOrigVarType", "ActiveXItemOrigIndex", "DotNetItemDataSize",
    "DotNetItemObjMgrFlags", "DotNetItemDotNetFlags", "DotNetItemType", "SharedVariableCustomRule", "GraphMPlot",
    "GraphActivePlot", "GraphActiveCursor", "GraphCursors", "GraphFlags", "GraphTreeData", "GraphPlotImages",
    "GraphAnnotations", "GraphActivePort", "GraphCursorButtons", "GraphCursorLegendData", "GraphPlotLegendData",
    "GraphMinPlotNum", "GraphBusOrg", "GraphScalePalette", "GraphScaleData", "IntensityGraphCT", "IntensityGraphBMP",
    "IntensityGraphBounds", "SimDiagFeedThroughData", "SimDiagSimNodeMapData", "SimDiagCompNodeMapData",
    "SimDiagSignalMapData", "SimDiagAdditionalData", "SelectDefaultCase", "SelectNRightType", "SelectRangeArray32",
    "SelectRangeArray64", "SelectStringArray", "EventNodeEvents", "DefaultData", "ParForWorkers",
    "ParForIndexDistribution", "StateData", "MinButSize", "possibleQLNDCOTypes", "feedbackNodeDelay", "englishName",
    "SharedVariableDynamicResID", "ParForNumStaticWorkers", "OMRCFlags", "SimDiagSimParamData", "SelectSelLabFlags",
    "SelectSelLabData", "CommentSelLabFlags", "CommentSelLabData", "UDClassItemDataSize", "UDClassItemPropName",
    "ConstValue", "EventNodeOccurrence", "EventSelLabFlags", "EventSelLabData", "ChunkSize", "DebuggingEnabled",
    "SlaveFBInputNode", "HiddenFBNode", "InnerChunkSize", "savedSize", "nodeFlags2", "OutputInstanceNumberFromP",
    "CBRSaveStyle", "JoinCBRTimeout", "OffScreenSceneView", "OffScreenGLContext", "scaleRMin32", "scaleRMax32",
    "TunnelType", "DefaultTunnelType", "FpgaImplementation", "IsConditional", "ConditionDCOList", "LpTunConditionDCO",
    "QLNFlags", "arrayOfStringsIsCellArray", "MouseWheelSupport", "GraphMPlot2013", "GraphBusOrg2013",
    "attachedObject", "attachment", "ScaleAutoscalePadding", "ThralledTunnelUID", "GraphCursors2014",
    "GraphAnnotations2014", "kSLHDefaultValueMatchesCtlVI", "kSLHFieldDefaultValueMatchesCtlVI", "FpgaEnableBoundsMux",
    "typeEnableMode", "extEdWizContainer", "extEdWizObject", "extEdWizPath", "map", "scrollOrigin", "paneScrollOrigin",
    "ShouldMarshallToNumpy", "ShouldMarshallToNamedTuple", "ShouldMarshallFromNamedTuple",
};
// clang-format on
constexpr int32_t kSaveTagNameCount = sizeof kSaveTagNames / sizeof *kSaveTagNames;

// Eleven names have the tags of earlier ones, since two lists were joined. No class has both names of such a pair.
constexpr int32_t SaveTagOfRow(int32_t row) {
    // The bounds are plain row numbers, so they hold only while the names before them stay where
    // they are: a name put in or taken out above row 440 would shift the tags after it and also
    // move the joined names out of this range. A row outside the range is its own tag, as with
    // bounds, 14, or tunnelLink, 451. The row is not checked against the table: a negative one, or
    // one past the end, comes back unchanged, so the caller must bring a row that exists.
    if (row < 440 || row > 450) return row;
    // Rows 440 to 448 go back by 18: row 440, multiSegPipeFlange1Size, gets 422, the tag of
    // sceneGLContext, and row 448, tagDLLPath, gets 430. From row 449 the step is 19, so
    // recursiveFunc gets 430 as well, and row 450, tagDLLName, gets 431 like outputDataDCO. Tag
    // 430 thus belongs to three rows, inputDataDCO being the third, and no row gets a tag from 440
    // to 450. Going from a tag back to a name needs the object's class for 422 to 431; the number
    // alone does not decide it.
    return row < 449 ? row - 18 : row - 19;
}

// The tag of a field, for tables and case labels: SaveTag("bounds"). An unknown name does not compile.
consteval int32_t SaveTagRow(const char* name) {
    // The search starts at row 1, so no name can get tag 0. It goes upwards and stops at the first
    // match, which matters for a name that is in the table twice: "name" is in rows 361 and 436,
    // and a lookup gives 361. Tag 436 cannot be had by name, only from its row through
    // SaveTagOfRow. A linear search costs the program nothing, as it runs in the compiler.
    for (int32_t row = 1; row < kSaveTagNameCount; row++) {
        // Both pointers start afresh for each row, since the comparison moves them. It is written
        // out by hand because strcmp is not constexpr in standard C++, and this has to be
        // evaluated by the compiler. The name must end in a null, as a literal does.
        const char *a = kSaveTagNames[row], *b = name;
        while (*a && *a == *b) a++, b++;
        // The characters are equal here only if both names ended together. When "id" is looked up,
        // row 107, "i", stops with its null against a d and is passed over, row 108, "iconBounds",
        // stops with c against d, and row 109 matches. So a name that is just the start of another
        // is not taken for it. Upper and lower case count as different.
        if (*a == *b) return row;
    }
    // Reached when no row matches. An exception cannot leave a constant evaluation, so a call that
    // gets here is no constant expression and the compiler rejects it; nothing is thrown while the
    // program runs. A misspelt name, or one in the wrong case such as "Bounds", is therefore found
    // where it is written.
    throw "no such tag";
}
// For a number that stands in a saved panel, use this and not SaveTagRow, since the two differ for
// rows 440 to 450. Being consteval, it takes only a name that the compiler knows, such as a
// literal; a name read at run time cannot be passed.
consteval int32_t SaveTag(const char* name) {
    // The name gives the row, and only then the row gives the tag. For example, "funcName" is in
    // row 446 and gives 428, which is also the tag of "valueDCO". One switch cannot have case
    // labels for both of these, as the compiler rejects equal ones, so fields that share a tag
    // must be handled separately for their classes.
    return SaveTagOfRow(SaveTagRow(name));
}
