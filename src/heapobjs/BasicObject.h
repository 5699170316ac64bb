// What all objects of heaps are: controls, their parts, labels, lists. The functions that classes replace stand in one
// order for all of them; a class answers only what concerns it. Functions that answer a reply give bits, which callers
// combine: see ObjReply.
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
struct ActionRecord;  // of actions: heapobjs/Actions.h
struct DoitStep;
struct ToolRecord;
struct BasicCell;  // of a grid: its height, width and attributes
struct DragData;
struct GrowRecord;
struct MethodCall;
struct ObjRecipe;  // where an object has its value: heapobjs/ObjRecipe.h
struct ObjSearch;
struct PropCall;
struct SaveField;
struct SLTag;
typedef struct _XRegion* Region;

enum ObjFlags : uint32_t {
    kObjIndicator = 0x1,
    kObjHidden = 0x8,
    kObjNotHit = 0x10,
    kObjHasFocus = 0x40,  // and shows it
    kObjGreyed = 0x80,
    kObjDisabled = 0x200,
    kObjNoPopUp = 0x800,
    kObjMoved = 0x1000,  // and is to be drawn again
    kObjTypeChanged = 0x8000,
};
// What objects answer to actions, messages and new values. The owner of a part does what its answer asks for, and hands
// on the rest.
enum ObjReply : uint32_t {
    kReplyTrackOn = 0x1,  // the mouse is still being followed
    kReplyValueChanged = 0x8,
    kReplyFailed = 0x10,  // what the action did so far is undone
    kReplyRedraw = 0x20,
    kReplyTextEdited = 0x40,
    kReplyResized = 0x80,  // the owner lays out the parts again
    kReplyRecolored = 0x100,
    kReplyNewPageBounds = 0x400,
    kReplyNotTaken = 0x800,  // a key that others may want
    kReplyReplace = 0x4000,  // put the object's scratch copy in its place
    kReplyDelete = 0x8000,
    kReplyLookChanged = 0x10000,
    kReplyRedrawn = 0x20000,
    kReplyMarkTransfer = 0x40000,
    kReplyKeyUsed = 0x100000,
    kReplyValueSent = 0x2000000,  // the program has the new value already; after a failure: undo it without a word
    kReplyMemberReplaced = 0x4000000,
    kReplyEndEdit = 0x8000000,  // after a failure: take over the text that is being edited
    kReplyConsumed = 0x10000000,
    kReplyEndsMessage = kReplyFailed | kReplyConsumed,

    kReplyStopHere = 0x1,  // of a traversal, as the next one
    kReplySkipChildren = 0x2,
    kReplyEndsWalk = kReplyStopHere | kReplySkipChildren | kReplyFailed,
};

// Of ShowHide: what was asked for, and what came of it.
enum ShowHideStatus : int32_t { kShowHideNothing = 2, kShowHideShown = 3, kShowHideHidden = 4 };

// A walk through an object and its parts. The function's caller adds what it needs in a class of its own.
struct ObjTraversal {
    enum Options : uint32_t {
        kBefore = 0x1,  // call it before the parts
        kAfter = 0x2,
        kCallerDoesAfter = 0x4,
        kSkipNamedParts = 0x8,  // parts with an id other than that of a type definition's control
    };
    uint32_t options;
    uint32_t (*function)(BasicObject* object, ObjTraversal& walk, Options phase);
};

// What `Message` tells all objects below the one that gets it.
enum PanelMessage : int32_t {
    kFontsMessage = 21,          // they have changed
    kNewValueMessage = 26,       // NewValueMessage: for the control that is selected, pasted or dropped there
    kExportStringsMessage = 52,  // texts are written to a file,
    kImportStringsMessage = 53,  // or have come from one
    kPanelOpensMessage = 55,
    kValuesMessage = 60,  // ValuesMessage: an object may look at its values, or change them
    kGrownBesideMessage = 63,
    kScaledMessage = 66,
    kLibrariesMessage = 82,  // for plug-ins
    kPanelClosesMessage = 129,
    kResetSizesMessage = 140,
    kCopiedMessage = 141,
};
// What a message is about. Objects that answer leave their place here.
struct ObjMessage {
    int16_t partID = 0, partOrder = 0;
    uint32_t options = 0;
};

// Which value `DataPtr` finds. An element that an array lacks has none of its own.
enum DataMode : int32_t {
    kDataWritten = 0,  // the array grows for it
    kDataDefault = 1,
    kDataShown = 2,  // it looks as a new one would
    kDataIfThere = 3,
    kDataDefaultSaved = 6,
};

class BasicObject {
public:
    ObjectHeap* heap;
    uint32_t uid;  // in its VI's map; 0 while it is in none
    uint32_t objFlags;
    BasicObject* owner;  // what contains it; null for the root, and for lists, texts and the like

    // Adopts and then tells what has come under the panel. mode 3: at the place that the argument says.
    virtual uint32_t AdoptAndAttach(BasicObject* child, int32_t argument, int32_t mode = 3);
    virtual uint32_t ReleaseChild(BasicObject*, uint32_t) { return 0; }  // 1: it is being removed
    // Whether the event at that place is the object's: the action that it calls for, 0 for none. The object fills in
    // its step of the path that leads to it, and what it hands on to a part the next one.
    virtual uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record);
    // Adds the way to where an object within it has its value. 1: there is none.
    virtual MgErr BuildRecipe(BasicObject* element, ObjRecipe& recipe);
    virtual MgErr BuildTextRecipe(BasicObject* part, ObjRecipe& recipe);
    // Copies it, with what belongs to it, unless it has a counterpart there already. MgErr or another answer of a
    // class.
    virtual MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags);
    virtual uint32_t FindMatch(ObjSearch&, uint32_t, bool*) { return 0; }  // flags; whether to search within it too
    virtual uint32_t OffsetBy(Point) { return 0; }
    virtual uint32_t MarkChanged(void*) { return 0; }
    virtual uint32_t Size(const Rect*, int32_t) { return 0; }  // null: as its parts need it, of which one has changed
    virtual BasicObject* Create() { return nullptr; }          // completes a new object; null when that fails
    virtual BasicObject* BindDDO(BasicObject*) { return nullptr; }
    virtual uint32_t TypeDefHook() { return 0; }
    virtual BasicObject* InitWithDefinition(Point, void*) { return nullptr; }
    virtual BasicObject* Init(Point, int16_t) { return nullptr; }  // the same, from a template of the engine's
    virtual uint32_t TypeDescIndex() const { return 0; }           // of its data, in the VI's types; 0: none
    // Of a part, by its id and order: foreground, background, and a mask of what is meant.
    virtual uint32_t SetColors(int32_t, int32_t, uint32_t, uint32_t, uint32_t) { return 0; }
    // Where the value of an object within it lies, by DataMode.
    virtual void* DataPtr(BasicObject*, int32_t) { return nullptr; }
    virtual uint32_t LocateObject(ObjRecipe&) { return 0; }  // brings it into view. 1: it is the one, 2: and selected
    virtual bool Help() { return false; }                    // whether it made a picture for the help window
    virtual uint32_t Method(MethodCall& call);  // reply bits: see heapobjs/ObjectProperties.h, as for properties
    virtual Region RegionOfObject() { return nullptr; }  // the caller's
    // Sets or clears the flags of what meets the rectangle within the region, and takes that from the region.
    virtual uint32_t MarkIfInRect(const Rect&, Region, uint32_t) { return 0; }
    virtual uint32_t PrintPage(int32_t) { return 0; }
    virtual uint32_t PrintBegin() { return 0; }
    virtual uint32_t PrintRect(const Rect&, Region, int32_t) { return 0; }  // page
    virtual int32_t PrivateDataOffset(int32_t id);
    virtual uint32_t Property(PropCall& call);
    virtual MgErr BuildDataRecipes() { return kErrNone; }
    virtual DataManagerRecipe* PrivateDataRecipe() { return nullptr; }  // the caller's, as the next two
    virtual DataManagerRecipe* OperateDataRecipe() { return nullptr; }
    virtual DataManagerRecipe* DefaultDataRecipe() { return nullptr; }
    virtual bool IsTypeCompatible(const TDImpPtr&) { return false; }
    virtual uint32_t SetRunMode(int32_t) { return 0; }  // 1: its VI runs, 2: it is edited

    virtual const HeapObjSaveTable& SaveTable() const { return Table(); }
    static const HeapObjSaveTable& Table();
    SaveLoadErr LoadFields(HeapLoad& load);
    void DisposeAll() { Dispose(0); }
    void DisposeFieldData();  // what its saved fields hold
    virtual SaveLoadErr BeginLoadData(HeapLoad&) { return kSLDone; }
    virtual SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field);
    virtual MgErr EndLoadData(HeapLoad&) { return kErrNone; }  // when all objects of the heap are there
    // A reference that was read before its object. False when the object may not stand there.
    virtual bool SwizzleReference(int32_t tag, BasicObject* target);
    virtual void CoordinatesAreAbsolute(bool) {}  // after loading: what else has any follows; of an older version?
    virtual uint32_t SetIndicator(bool) { return 0; }
    virtual MgErr Dispose(int32_t) { return kErrNone; }  // of what it holds, not of itself
    // A byte copy gets its own of what the source has. This does it for saved texts, lists of texts and paths.
    virtual MgErr CompleteCopy(BasicObject* source, int32_t mode);
    virtual MgErr InspectState() { return kErrNone; }  // makes the data that it keeps beside its value, if it lacks it
    virtual void PropagateToElements(int32_t) {}

    virtual void Draw(void*, int32_t) {}          // its data, and how
    virtual void DrawOutline(Point, uint32_t) {}  // moved by so much; mode bits: 0x10 its focus frame, 0x20 invalidate
    virtual void GetRect(Rect*, int32_t) {}
    virtual void GetBounds(Rect* out) { GetRect(out, 4); }
    virtual bool GetLabelRect(Rect*) { return false; }
    virtual void DisposeAuxData(void*) {}
    virtual BasicCell* GetCellInfo(int32_t, int32_t) { return nullptr; }  // row, column; null: no such cell
    virtual bool GetScrollPosition(int32_t*, int32_t*) { return false; }  // horizontal, vertical, in pixels
    virtual uint32_t ResetPartSize() { return 0; }
    virtual uint32_t MarkForRedraw() { return 0; }
    // A part with text, by its id. *status: kShowHideNothing when it was so already. 0: it has no say.
    virtual uint32_t ShowHide(int32_t, int32_t, ActionRecord&, int32_t* status);
    virtual uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp);
    virtual void LocalToGlobal(Point* point);  // into the coordinates of the window
    virtual void GlobalToLocal(Point* point);
    virtual void CalcCoordSystemClipRect(BasicObject* child,
                                         Rect* clip);  // what of it can be seen, as the child has it
    virtual void PointToParentCoords(Point*) {}        // of what lies in it, into its own
    virtual void ParentPointToObjCoords(Point*) {}
    virtual BasicObject* PaneAtPoint(Point);
    virtual void VisitPanes(PaneHierarchyWalker&);
    virtual VirtualInstrument* GetReferencedVI() { return nullptr; }
    virtual void SetReferencedVI(VirtualInstrument* vi);
    virtual void Reconfigure(int32_t) {}
    virtual MgErr MakeDragData(DragData&) { return kErrBadArg; }  // 1: nothing to drag
    virtual uint32_t UpdateSystemScrollbarSize() { return 0; }
    virtual TDImpPtr DataType();
    virtual void DropExternalRefs() {}
    virtual void PaintBackground(const Rect& r, uint32_t color,
                                 bool grey);  // with what lies behind it, else the colour
    virtual void RedirectToScratch();         // its pointers lead to the counterparts of their objects now
    virtual void RemoveReferencesTo(BasicObject*) {}
    virtual CLStrObj* GetDescription() const { return nullptr; }
    virtual void SetDescription(CLStrObj*) {}
    // 1: done. *adopted is the object that was taken in the child's place, or stays null.
    virtual uint32_t Adopt(BasicObject*, int32_t, int32_t, BasicObject**) { return 0; }
    virtual uint32_t Attached() { return 0; }
    virtual uint32_t PrepareDispose() { return 0; }
    virtual uint32_t PrivateDataBackup(int32_t, int32_t) { return 0; }
    // Shows a new value, of the kind that its class has; the old one may be null.
    virtual uint32_t DisplayVal(const void*, const void*, int32_t) { return 0; }
    virtual uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record);  // reply bits, as the next two
    virtual uint32_t Message(int32_t, ObjMessage&) { return 0; }
    virtual uint32_t InternalPopUp(ActionRecord&) { return 0; }
    virtual uint32_t Traverse(ObjTraversal&) { return 0; }
    virtual void Invalidate(int32_t) {}  // has it drawn again
    virtual uint32_t PrepareGrow(uint32_t options, GrowRecord& grow);
    // For classes of which not all objects are the same to programs: see GetQXObjClass. 0: as its heap class says.
    virtual int32_t RefClass() const { return 0; }
    virtual BasicObject* ContainedControl() const { return nullptr; }  // an array's element, or what a refnum's has
    virtual int32_t IndexOf(const BasicObject*) const { return -1; }   // of what is in it; -1 when it isn't there

    const HeapClass* Class() const {
        return HeapClassById(ObjClassId(this));
    }  // null for an object that is disposed of
    bool IsKindOf(int32_t classId) const { return ObjIsKindOf(this, classId); }
    bool IsHidden() const { return objFlags & kObjHidden; }

protected:
    ~BasicObject() = default;
};

// The class, see typedesc/ObjectClasses.h, by which programs know an object, or a part of a graph or a panel that is no
// object: subType 1 a plot, 2 a cursor, 4 the connector pane. 0 for none; when report is set that is logged, and
// Generic stands for it.
int32_t GetQXObjClass(const BasicObject* object, int32_t subType = 0, bool report = false);

// The wrappers by which others call objects.
void oUpdate(BasicObject* object, int32_t mode);  // draws it again when it can be seen
uint32_t oMessage(BasicObject* object, int32_t code, ObjMessage& message);
uint32_t oTraverse(BasicObject* object, ObjTraversal& walk);
// Adds its items to the shortcut menu that is being built, or does what was chosen there: record.popUp says which. An
// external control around the object comes first.
uint32_t oInternalPopUp(BasicObject* object, ActionRecord& record);
uint32_t oPrivateDataBackup(BasicObject* object, int32_t kind, int32_t argument);
uint32_t oPrepareDispose(BasicObject* object);  // with the comments that point to it
BasicObject* oGetScratch(BasicObject* object);  // null for null
TDImpPtr ObjGetTDR(const BasicObject* object);  // the type of its data; null when it has none
// What stands for the object in the heap: by its UID, or as the scratch says.
BasicObject* ObjCounterpart(BasicObject* object, ObjectHeap* heap, bool byUID);
void CopyPrivateBytes(const BasicObject* source, BasicObject* destination, int32_t count);  // from the flags on
void DisposeHeapWithData(ObjectHeap* heap);  // with all that its objects hold

// "{HeapClass=FPHP,UID=3,DPId=10,o=0x...}". The safe one takes any pointer.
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
