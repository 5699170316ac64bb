// The components that file routines work with. Start-up hands them over before the first program runs.
#pragma once
#include "mgcore/MgTypes.h"

class QXEditor;  // editor/QXEditor.h
class IExec;
class IExecVI;
class IQXDataManager;  // data/DataManager.h
class IVirtualInstrument;
class IObjectManager;
class IArcCaching;
class IQXArchive;
class ILinker;
class IQXLibrary;

struct FileIOComponentImports {  // null: that component is missing
    QXEditor* mi_Editor = nullptr;
    IExec* mi_Exec = nullptr;
    IExecVI* mi_ExecVI = nullptr;
    IQXDataManager* mi_QXDataManager = nullptr;
    IVirtualInstrument* mi_VirtualInstrument = nullptr;
    IObjectManager* mi_ObjectManager = nullptr;
    IArcCaching* mi_ArcCaching = nullptr;
    IQXArchive* mi_QXArchive = nullptr;
    ILinker* mi_Linker = nullptr;
    IQXLibrary* mi_QXLibrary = nullptr;
};
const FileIOComponentImports& GetFileIOComponentImports();
MgErr SetFileIOComponentImports(
    const FileIOComponentImports& imports);  // 1, and a report of each, when some are missing
