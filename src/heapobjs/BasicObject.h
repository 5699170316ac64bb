// The base of all objects in heaps: controls, their parts, labels, lists. A class overrides only the functions that
// concern it. Functions that answer a reply give bits, which callers combine: see ObjReply.
//
// Objects are made by NewObject and move in memory; see heapobjs/ObjectHeap.h for what their fields may be.
#pragma once
#include "QXManager/Rectangles.h"
#include "heapobjs/ObjectHeap.h"
#include "mgcore/DebugStream.h"
#include "saveload/SaveLoadErr.h"

class CLStrObj;
class DataManagerRecipe;
class HeapLoad;
class HeapObjSaveTable;
class PaneHierarchyWalker;
class TDImpPtr;
class VirtualInstrument;
struct ActionRecord;  // goes with actions: heapobjs/Actions.h
struct DoitStep;
struct ToolRecord;
struct BasicCell;  // a cell of a grid: its height, width and attributes
struct DragData;
struct GrowRecord;
struct MethodCall;
struct ObjRecipe;  // the way to an object's value: heapobjs/ObjRecipe.h
struct ObjSearch;
struct PropCall;
struct SaveField;
struct SLTag;
typedef struct _XRegion* Region;

enum ObjFlags : uint32_t {
    kObjIndicator = 0x1,
    kObjHidden = 0x8,
    kObjNotHit = 0x10,
    kObjHasFocus = 0x40,  // has the focus, and shows it
    kObjGreyed = 0x80,
    kObjDisabled = 0x200,
    kObjNoPopUp = 0x800,
    kObjMoved = 0x1000,  // has moved, and must be drawn again
    kObjTypeChanged = 0x8000,
};
// The answers of objects to actions, messages and new values. The owner of a part does what the part's answer asks for,
// and passes on the other bits.
enum ObjReply : uint32_t {
    kReplyTrackOn = 0x1,  // the object still follows the mouse
    kReplyValueChanged = 0x8,
    kReplyFailed = 0x10,  // the action is undone as far as it got
    kReplyRedraw = 0x20,
    kReplyTextEdited = 0x40,
    kReplyResized = 0x80,  // the owner must lay out its parts again
    kReplyRecolored = 0x100,
    kReplyNewPageBounds = 0x400,
    kReplyNotTaken = 0x800,  // the object didn't want the key: others may
    kReplyReplace = 0x4000,  // put the object's scratch copy in its place
    kReplyDelete = 0x8000,
    kReplyLookChanged = 0x10000,
    kReplyRedrawn = 0x20000,
    kReplyMarkTransfer = 0x40000,
    kReplyKeyUsed = 0x100000,
    kReplyValueSent = 0x2000000,  // the program has the new value already; with kReplyFailed: undo it without a message
    kReplyMemberReplaced = 0x4000000,
    kReplyEndEdit = 0x8000000,  // with kReplyFailed: accept the text that is being edited
    kReplyConsumed = 0x10000000,
    kReplyEndsMessage = kReplyFailed | kReplyConsumed,

    kReplyStopHere = 0x1,  // for traversals, as is the next one
    kReplySkipChildren = 0x2,
    kReplyEndsWalk = kReplyStopHere | kReplySkipChildren | kReplyFailed,
};

// The results of ShowHide: no change, shown, or hidden.
enum ShowHideStatus : int32_t { kShowHideNothing = 2, kShowHideShown = 3, kShowHideHidden = 4 };

// A walk through an object and its parts. Callers derive from it to pass data to the function.
struct ObjTraversal {
    enum Options : uint32_t {
        kBefore = 0x1,  // call the function before the parts
        kAfter = 0x2,
        kCallerDoesAfter = 0x4,
        kSkipNamedParts = 0x8,  // skip parts with an id, except the control in a type definition
    };
    uint32_t options;
    uint32_t (*function)(BasicObject* object, ObjTraversal& walk, Options phase);
};

// Messages, which `Message` passes on to all objects below the one that gets them.
enum PanelMessage : int32_t {
    kFontsMessage = 21,          // the fonts have changed
    kNewValueMessage = 26,       // NewValueMessage: a value for the selected control was pasted or dropped
    kExportStringsMessage = 52,  // the texts are written to a file
    kImportStringsMessage = 53,  // the texts were read from a file
    kPanelOpensMessage = 55,
    kValuesMessage = 60,  // ValuesMessage: objects may look at their values, or change them
    kGrownBesideMessage = 63,
    kScaledMessage = 66,
    kLibrariesMessage = 82,  // for libraries that define controls
    kPanelClosesMessage = 129,
    kResetSizesMessage = 140,
    kCopiedMessage = 141,
};
// The data of a message. Objects that answer put their place here.
struct ObjMessage {
    int16_t partID = 0, partOrder = 0;
    uint32_t options = 0;
};

// The value that `DataPtr` is to find. An element beyond the end of an array has no value of its own.
enum DataMode : int32_t {
    kDataWritten = 0,  // the array grows to have the element
    kDataDefault = 1,
    kDataShown = 2,  // a missing element shows the default value
    kDataIfThere = 3,
    kDataDefaultSaved = 6,
};

class BasicObject {
public:
    ObjectHeap* heap;
    uint32_t uid;  // its number in the VI's map; 0 while it isn't there
    uint32_t objFlags;
    BasicObject* owner;  // the object that contains it; null for the root, and for lists, texts and the like

    // Adopts a child, then tells the objects that have come to the panel with it. mode 3: the argument is the child's
    // place.
    virtual uint32_t AdoptAndAttach(BasicObject* child, int32_t argument, int32_t mode = 3);
    virtual uint32_t ReleaseChild(BasicObject*, uint32_t) { return 0; }  // 1: the child is being removed
    // Answers the action for an event at a place, or 0 when the object doesn't want the event. The object fills in its
    // step of the path, and a part to which it passes the event fills in the next one.
    virtual uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record);
    // Adds the way from the object to the value of an element inside it. kErrBadArg: there is none.
    virtual MgErr BuildRecipe(BasicObject* element, ObjRecipe& recipe);
    virtual MgErr BuildTextRecipe(BasicObject* part, ObjRecipe& recipe);
    // Copies the object, with all that belongs to it, unless the other heap has its counterpart already. Answers a
    // MgErr, or another code of the class.
    virtual MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags);
    // Compares the object with what is searched for. The number has flags; *bool: whether to search inside, too.
    virtual uint32_t FindMatch(ObjSearch&, uint32_t, bool*) { return 0; }
    virtual uint32_t OffsetBy(Point) { return 0; }
    virtual uint32_t MarkChanged(void*) { return 0; }
    // Gives the object a new size. Null: fits it to its parts, of which the one with the given id has changed.
    virtual uint32_t Size(const Rect*, int32_t) { return 0; }
    virtual BasicObject* Create() { return nullptr; }  // completes a new object; null when that fails
    virtual BasicObject* BindDDO(BasicObject*) { return nullptr; }
    virtual uint32_t TypeDefHook() { return 0; }
    virtual BasicObject* InitWithDefinition(Point, void*) { return nullptr; }
    virtual BasicObject* Init(Point, int16_t) { return nullptr; }  // completes a new object from a built-in template
    // The type of the object's value, as an index into the VI's types; 0: none.
    virtual uint32_t TypeDescIndex() const { return 0; }
    // Sets the colours of a part. The arguments: its id and order, the foreground, the background, and a mask of the
    // colours to set.
    virtual uint32_t SetColors(int32_t, int32_t, uint32_t, uint32_t, uint32_t) { return 0; }
    // Finds the value of an object inside this one. The number is a DataMode.
    virtual void* DataPtr(BasicObject*, int32_t) { return nullptr; }
    // Scrolls to a place inside. 0: not found, 1: found, 2: also selected.
    virtual uint32_t LocateObject(ObjRecipe&) { return 0; }
    // Whether the object has drawn its picture for the help window.
    virtual bool Help() { return false; }
    // Answers reply bits: see heapobjs/ObjectProperties.h, also for properties.
    virtual uint32_t Method(MethodCall& call);
    virtual Region RegionOfObject() { return nullptr; }  // a new region, owned by the caller
    // Sets or clears the flags of the objects that meet the rectangle within the region, and removes their places from
    // the region.
    virtual uint32_t MarkIfInRect(const Rect&, Region, uint32_t) { return 0; }
    virtual uint32_t PrintPage(int32_t) { return 0; }
    virtual uint32_t PrintBegin() { return 0; }
    virtual uint32_t PrintRect(const Rect&, Region, int32_t) { return 0; }  // the last argument is the page
    virtual int32_t PrivateDataOffset(int32_t id);
    virtual uint32_t Property(PropCall& call);
    virtual MgErr BuildDataRecipes() { return kErrNone; }
    virtual DataManagerRecipe* PrivateDataRecipe() { return nullptr; }  // owned by the caller, as are the next two
    virtual DataManagerRecipe* OperateDataRecipe() { return nullptr; }
    virtual DataManagerRecipe* DefaultDataRecipe() { return nullptr; }
    virtual bool IsTypeCompatible(const TDImpPtr&) { return false; }
    virtual uint32_t SetRunMode(int32_t) { return 0; }  // 1: its VI runs, 2: it is edited

    virtual const HeapObjSaveTable& SaveTable() const { return Table(); }
    static const HeapObjSaveTable& Table();
    SaveLoadErr LoadFields(HeapLoad& load);
    void DisposeAll() { Dispose(0); }
    void DisposeFieldData();  // disposes of the data in its saved fields
    virtual SaveLoadErr BeginLoadData(HeapLoad&) { return kSLDone; }
    virtual SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field);
    virtual MgErr EndLoadData(HeapLoad&) { return kErrNone; }  // called when all objects of the heap are loaded
    // Sets a field that refers to an object which was loaded later. False when the field can't hold that object.
    virtual bool SwizzleReference(int32_t tag, BasicObject* target);
    // Called after loading, when `bounds` has the panel's coordinates: converts the other coordinates of the object.
    // The flag: an older version has saved it.
    virtual void CoordinatesAreAbsolute(bool) {}
    virtual uint32_t SetIndicator(bool) { return 0; }
    virtual MgErr Dispose(int32_t) { return kErrNone; }  // disposes of the object's data, not of the object
    // Gives a byte copy its own data in place of the source's. This version does it for saved texts, lists of texts and
    // paths.
    virtual MgErr CompleteCopy(BasicObject* source, int32_t mode);
    virtual MgErr InspectState() { return kErrNone; }  // makes missing data that belong beside its value
    virtual void PropagateToElements(int32_t) {}

    virtual void Draw(void*, int32_t) {}          // the object's value, and a drawing mode
    virtual void DrawOutline(Point, uint32_t) {}  // the offset; mode bits: 0x10 the focus frame, 0x20 invalidate
    virtual void GetRect(Rect*, int32_t) {}
    virtual void GetBounds(Rect* out) { GetRect(out, 4); }
    virtual bool GetLabelRect(Rect*) { return false; }
    virtual void DisposeAuxData(void*) {}
    virtual BasicCell* GetCellInfo(int32_t, int32_t) { return nullptr; }  // row, column; null: no such cell
    virtual bool GetScrollPosition(int32_t*, int32_t*) { return false; }  // horizontal, vertical, in pixels
    virtual uint32_t ResetPartSize() { return 0; }
    virtual uint32_t MarkForRedraw() { return 0; }
    // Shows or hides a part with text, by its id. *status: kShowHideNothing when nothing changed. 0: the class doesn't
    // handle that part.
    virtual uint32_t ShowHide(int32_t, int32_t, ActionRecord&, int32_t* status);
    virtual uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp);
    virtual void LocalToGlobal(Point* point);  // converts to the window's coordinates
    virtual void GlobalToLocal(Point* point);
    // Answers the visible area, in the child's coordinates.
    virtual void CalcCoordSystemClipRect(BasicObject* child, Rect* clip);
    virtual void PointToParentCoords(Point*) {}  // converts from the coordinates inside it to its own
    virtual void ParentPointToObjCoords(Point*) {}
    virtual BasicObject* PaneAtPoint(Point);
    virtual void VisitPanes(PaneHierarchyWalker&);
    virtual VirtualInstrument* GetReferencedVI() { return nullptr; }
    virtual void SetReferencedVI(VirtualInstrument* vi);
    virtual void Reconfigure(int32_t) {}
    virtual MgErr MakeDragData(DragData&) { return kErrBadArg; }  // kErrBadArg: nothing to drag
    virtual uint32_t UpdateSystemScrollbarSize() { return 0; }
    virtual TDImpPtr DataType();
    virtual void DropExternalRefs() {}
    // Draws what is behind the object, or else the colour.
    virtual void PaintBackground(const Rect& r, uint32_t color, bool grey);
    virtual void RedirectToScratch();  // makes its pointers lead to the copies of their objects
    virtual void RemoveReferencesTo(BasicObject*) {}
    virtual CLStrObj* GetDescription() const { return nullptr; }
    virtual void SetDescription(CLStrObj*) {}
    // 1: done. *adopted is the object that was adopted in the child's place, or stays null.
    virtual uint32_t Adopt(BasicObject*, int32_t, int32_t, BasicObject**) { return 0; }
    virtual uint32_t Attached() { return 0; }
    virtual uint32_t PrepareDispose() { return 0; }
    virtual uint32_t PrivateDataBackup(int32_t, int32_t) { return 0; }
    // Shows a new value of the object's type. The first argument is the old value, or null.
    virtual uint32_t DisplayVal(const void*, const void*, int32_t) { return 0; }
    // Answers reply bits, as do the next two.
    virtual uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record);
    virtual uint32_t Message(int32_t, ObjMessage&) { return 0; }
    virtual uint32_t InternalPopUp(ActionRecord&) { return 0; }
    virtual uint32_t Traverse(ObjTraversal&) { return 0; }
    virtual void Invalidate(int32_t) {}  // marks its area for drawing
    virtual uint32_t PrepareGrow(uint32_t options, GrowRecord& grow);
    // For heap classes whose objects belong to different classes for programs: see GetQXObjClass. 0: the heap class
    // decides.
    virtual int32_t RefClass() const { return 0; }
    // Answers the element of an array, or the control in a refnum.
    virtual BasicObject* ContainedControl() const { return nullptr; }
    // Answers the index of an object inside this one; -1: it isn't inside.
    virtual int32_t IndexOf(const BasicObject*) const { return -1; }

    const HeapClass* Class() const { return HeapClassById(ObjClassId(this)); }  // null for a deleted object
    bool IsKindOf(int32_t classId) const { return ObjIsKindOf(this, classId); }
    bool IsHidden() const { return objFlags & kObjHidden; }

protected:
    ~BasicObject() = default;
};

// Answers the class by which programs know an object, see typedesc/ObjectClasses.h, or one of its parts that are no
// objects: subType 1 a plot, 2 a cursor, 4 the connector pane. 0: there is no class. report: logs a missing class, and
// answers Generic.
int32_t GetQXObjClass(const BasicObject* object, int32_t subType = 0, bool report = false);

// Functions for calling objects; use these, not the virtual functions of the same name.
void oUpdate(BasicObject* object, int32_t mode);  // draws the object again if it is visible
uint32_t oMessage(BasicObject* object, int32_t code, ObjMessage& message);
uint32_t oTraverse(BasicObject* object, ObjTraversal& walk);
// Adds the object's items to the shortcut menu, or carries out the chosen item: record.popUp tells which. An external
// control around the object comes first.
uint32_t oInternalPopUp(BasicObject* object, ActionRecord& record);
uint32_t oPrivateDataBackup(BasicObject* object, int32_t kind, int32_t argument);
uint32_t oPrepareDispose(BasicObject* object);  // also removes the comments that point to it
BasicObject* oGetScratch(BasicObject* object);  // null for null
TDImpPtr ObjGetTDR(const BasicObject* object);  // the type of its data; null when it has none
// The object's counterpart in the heap: the one with the same UID, or the one that the scratch record names.
BasicObject* ObjCounterpart(BasicObject* object, ObjectHeap* heap, bool byUID);
// Copies the given number of bytes, from objFlags on.
void CopyPrivateBytes(const BasicObject* source, BasicObject* destination, int32_t count);
void DisposeHeapWithData(ObjectHeap* heap);  // also disposes of the data of its objects

// "{HeapClass=FPHP,UID=3,DPId=10,o=0x...}". SafeDbgFmtHeapObj takes any pointer.
struct FormatHeapObj final : DbgFmtToDebugStream {
    explicit FormatHeapObj(const BasicObject* object) : m_object(object) {}
    void Write(DebugStream& stream) const override;

private:
    const BasicObject* m_object;
};
struct SafeDbgFmtHeapObj final : DbgFmtToDebugStream {
    explicit SafeDbgFmtHeapObj(const BasicObject* object) : m_object(object) {}
    void Write(DebugStream& stream) const override;

private:
    const BasicObject* m_object;
};
