// The data of a heap as a whole: its root, its VI, its window and the window's place. This is an object of the heap
// itself, and saved with it.
#pragma once
#include "heapobjs/ObjList.h"
#include "qxrt/Windows.h"

class DoitPath;

// The data that a panel has only in memory.
struct DocWndRec {
    WindHandle mWind;  // null while the panel has no window
    uint32_t mFlags;
    Point mEdittimePos{-1, -1};  // -1: not set
    int16_t mEdittimeWidth, mEdittimeHeight;
};
struct ParentRec {
    ObjectHeap* mParentHeap;  // the panel that shows this one in a subpanel or the like
    uint32_t mParentObj;      // the UID of that object
};
struct VolatileHeapFields {
    ~VolatileHeapFields();
    DocWndRec window;
    ParentRec parent;
    DoitPath* focusPath;  // the path to the object with the focus; owned, null for none
    bool framesShow;      // whether the selected objects have frames
    bool editsCell;       // events about the edit of a cell are being delivered
};

class OHExtension final : public BasicObject {
public:
    BasicObject* root;
    VirtualInstrument* vi;               // null for a heap without a VI
    ObjList* selection;                  // the objects that the user has selected
    BasicObject* editObject;             // the object whose text is being edited, or null
    BasicObject* keyFocus;               // the object with the focus, or null: see panel/KeyFocus.h
    VolatileHeapFields* volatileFields;  // only for panels; owned
    uint16_t winFlags;
    uint16_t instrStyle;
    Rect pBounds, dBounds;  // the bounds of the panel, and of the diagram
    Point origin;           // the screen position of the panel's content, when its window was last closed
    BasicObject* growObj;   // the object that grows with the panel
    uint32_t stateFlags;
    ObjList* blinkList;
    ObjList* excluded;  // the objects that copies of the heap leave out
    BasicObject* ctlDataObj;
    Point minPanelSize, screenRes;
    uint8_t pctTransparent, pUseStoredPos, pUseStoredSize, scrollOrigin;
    // The place of the window while the program runs.
    int16_t pRuntimeTop, pRuntimeLeft, pRuntimeWidth, pRuntimeHeight, pRuntimeType, pRuntimeMonitor;

    BasicObject* Create() override;
    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr BeginLoadData(HeapLoad& load) override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    void RedirectToScratch() override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t Traverse(ObjTraversal& walk) override;
};

OHExtension* HeapExtension(const ObjectHeap* heap);  // null when the heap has no OHExtension
VirtualInstrument* HeapGetVI(const ObjectHeap* heap);
// Answers the version that saved the heap's VI; without a VI, that of the engine.
uint32_t HeapVIVersion(const ObjectHeap* heap);
ParentRec* HeapGetParentRec(const ObjectHeap* heap);
BasicObject* HeapGetHost(const ObjectHeap* heap);  // the object of another panel that shows this one, or null
// Sets the panel and the object that show this panel; null parent: nothing shows it. 1, and no change, when this panel
// shows the parent, directly or through others.
MgErr HeapSetParentHeapAndObjID(ObjectHeap* heap, ObjectHeap* parent, uint32_t object);
ObjectHeap* HeapGetTop(ObjectHeap* heap);        // the outermost panel that shows this one, or itself
WindHandle HeapGetWindow(ObjectHeap* heap);      // the window that shows the heap, or null
void InvalObj(ObjectHeap* heap, const Rect* r);  // invalidates a part of the window; null: all of it
// Removes all references to an object from its heap, before the object's disposal: selection, focus, mouse tracking and
// others.
void HeapForgetObject(BasicObject* object);
bool IsExcludedFromCopies(const BasicObject* object);
