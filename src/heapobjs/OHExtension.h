// What belongs to a heap as a whole: its root, its VI, its window and how that is placed. It is an object of the heap
// itself, and saved with it.
#pragma once
#include "heapobjs/ObjList.h"
#include "qxrt/Windows.h"

class DoitPath;

// What a panel has only while it is in memory.
struct DocWndRec {
    WindHandle mWind;  // null while the panel has no window
    uint32_t mFlags;
    Point mEdittimePos{-1, -1};  // -1: not set
    int16_t mEdittimeWidth, mEdittimeHeight;
};
struct ParentRec {
    ObjectHeap* mParentHeap;  // the panel that shows this one in itself
    uint32_t mParentObj;      // the UID of the object there that does
};
struct VolatileHeapFields {
    ~VolatileHeapFields();
    DocWndRec window;
    ParentRec parent;
    DoitPath* focusPath;  // to what has the key focus; owned, null for none
    bool framesShow;  // around what is selected
    bool editsCell;   // events about the edit of a cell are being delivered
};

class OHExtension final : public BasicObject {
public:
    BasicObject* root;
    VirtualInstrument* vi;               // null for a heap without one
    ObjList* selection;                  // what the user has selected
    BasicObject* editObject;             // whose text is being edited; null for none
    BasicObject* keyFocus;               // gets the keys; null for none: see panel/KeyFocus.h
    VolatileHeapFields* volatileFields;  // of panels; owned
    uint16_t winFlags;
    uint16_t instrStyle;
    Rect pBounds, dBounds;  // of the panel and of the diagram
    Point origin;           // of the panel's content on the screen, when its window was last closed
    BasicObject* growObj;   // grows with the panel
    uint32_t stateFlags;
    ObjList* blinkList;
    ObjList* excluded;  // what copies of the heap don't get
    BasicObject* ctlDataObj;
    Point minPanelSize, screenRes;
    uint8_t pctTransparent, pUseStoredPos, pUseStoredSize, scrollOrigin;
    // Where the window is to be while the program runs.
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

OHExtension* HeapExtension(const ObjectHeap* heap);  // null for a heap with none, or another class's
VirtualInstrument* HeapGetVI(const ObjectHeap* heap);
uint32_t HeapVIVersion(const ObjectHeap* heap);  // that saved its VI; the running one without a VI
ParentRec* HeapGetParentRec(const ObjectHeap* heap);
BasicObject* HeapGetHost(const ObjectHeap* heap);  // the object of another panel that shows this one; null for none
// Null for none. 1, and nothing changes, when the panel shows that one itself, directly or through others.
MgErr HeapSetParentHeapAndObjID(ObjectHeap* heap, ObjectHeap* parent, uint32_t object);
ObjectHeap* HeapGetTop(ObjectHeap* heap);        // the panel that shows it, or shows the one that does, and so on
WindHandle HeapGetWindow(ObjectHeap* heap);      // in which it appears; null for none
void InvalObj(ObjectHeap* heap, const Rect* r);  // has that part of its window drawn again; null: all of it
// It is being disposed of: nothing is selected, focused, followed by the mouse or pointed at that isn't there.
void HeapForgetObject(BasicObject* object);
bool IsExcludedFromCopies(const BasicObject* object);
