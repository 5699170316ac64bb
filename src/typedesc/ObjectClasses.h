// The classes of the objects that programs refer to - applications, VIs, controls and others - and how they descend
// from each other. A class has an id, which types store, and a row in the table of classes.
#pragma once
#include <cstdint>

class IQXObjectManagerForTDCore;
class TDImpPtr;

// Their ids. Types store them.
enum RefClass : int32_t {
    kApplicationRefClass = 1,
    kVIRefClass = 2,
    kGenericRefClass = 3,
    kTextRefClass = 5,
    kControlRefClass = 6,
    kPanelRefClass = 31,
    kGObjectRefClass = 36,
    kPlotRefClass = 37,
    kCursorRefClass = 38,
    kNumericTextRefClass = 39,
    kGraphScaleRefClass = 42,
    kColorGraphScaleRefClass = 43,
    kSubsystemVIRefClass = 62,
    kPlugInContainerRefClass = 71,
    kProjectRefClass = 73,
    kItemRefClass = 74,
    kBuildRefClass = 77,
    kFacadeVIRefClass = 79,
    kLibraryRefClass = 80,
    kVariableRefClass = 81,
    kTagSetRefClass = 82,
    kSceneWindowRefClass = 84,
    kClassRefClass = 85,
    kMethodVIRefClass = 87,
    kXControlRefClass = 88,
    kDAzavRefClass = 89,
    kMachineRefClass = 91,
    kProviderRefClass = 93,
    kCopyOperationRefClass = 94,
    kTargetRefClass = 95,
    kItemTypeRefClass = 96,
    kCopyItemRefClass = 97,
    kCopyConflictRefClass = 98,
    kCopyExpertRefClass = 99,
    kPolymorphicVIRefClass = 101,
    kXInterfaceRefClass = 103,
    kSceneNodeRefClass = 104,
    kSceneObjectRefClass = 105,
    kSceneLightRefClass = 106,
    kSceneClipPlaneRefClass = 110,
    kSceneTextureRefClass = 111,
    kSceneGeometryRefClass = 112,
    kSceneBoxRefClass = 113,
    kSceneConeRefClass = 114,
    kSceneCylinderRefClass = 115,
    kSceneHeightFieldRefClass = 116,
    kSceneSphereRefClass = 117,
    kSceneMeshRefClass = 118,
    kXPropertyFolderRefClass = 119,
    kPropertyFolderRefClass = 120,
    kLibraryDataRefClass = 125,
    kStatechartRefClass = 126,
    kSceneDrawableRefClass = 128,
    kSceneTextRefClass = 129,
    kFilesViewRefClass = 133,
    kPropertyDefinitionRefClass = 134,
};

// Finds the row of each class id, by the fixed types. Until then, and after the disposal, no class is known.
void GetObjInfoTableIdx();
void DisposeObjInfoTableIdx();

int32_t QXObjClassTableIndex(
    int32_t classId);  // the row; -1 for an id out of range. Ids without a row have that of Generic
int32_t QXObjClassCount();                    // rows
const char* QXObjClassName(int32_t classId);  // null for an id without a row of its own
const TDImpPtr& QXObjClassType(int32_t row);  // of references to objects of the class
int32_t QXObjClassParent(int32_t row);        // -1 for none
bool QXObjClassIsA(int32_t classId, int32_t ancestorId);
bool QXObjClassIsHeapObject(int32_t classId);  // of what stands on panels and diagrams
int32_t QXObjClassOfHeapClass(int32_t heapClass);  // of most objects of a class of heapobjs/HeapClasses.h; 0 for none
bool QXObjClassHasData(int32_t classId);  // whether references of the class tell the type of the object's data

IQXObjectManagerForTDCore* GetQXObjectManager();
