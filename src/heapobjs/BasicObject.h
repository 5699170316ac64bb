// What all objects of heaps are: controls, their parts, labels, lists. The functions that classes replace stand in one
// order for all of them; a class answers only what concerns it. Functions that answer a reply give bits, which callers
// combine: see ObjReply.
//
// Objects are made by NewObject and move in memory; see objheap/objheap.h for what their fields may be.
#pragma once
#include "QXManager/Rectangles.h"
#include "mgcore/DebugStream.h"
#include "objheap/objheap.h"
#include "saveload/SaveLoadErr.h"

class HeapLoad;
class HeapObjSaveTable;
class CLStrObj;
struct SaveField;
struct SLTag;

enum ObjFlags : uint32_t {
    kObjIndicator = 0x1,
    kObjHidden = 0x8,
    kObjNotHit = 0x10,
    kObjGreyed = 0x80,
    kObjDisabled = 0x200,
    kObjMoved = 0x1000,  // and is to be drawn again
    kObjTypeChanged = 0x8000,
};
enum ObjReply : uint32_t {
    kReplyStopHere = 0x1,  // of a traversal, as the next one
    kReplySkipChildren = 0x2,
    kReplyFailed = 0x10,
    kReplyEndsWalk = kReplyStopHere | kReplySkipChildren | kReplyFailed,
    kReplyResized = 0x80,
    kReplyRedrawn = 0x20000,
    kReplyConsumed = 0x10000000,
};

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

// What a message is about. Objects that answer leave their place here.
struct ObjMessage {
    int16_t partID = 0, partOrder = 0;
    uint32_t options = 0;
};

class BasicObject {
public:
    ObjectHeap* heap;
    uint32_t uid;  // in its VI's map; 0 while it is in none
    uint32_t objFlags;
    BasicObject* owner;  // what contains it; null for the root, and for lists, texts and the like

    // Beside an object: adopts and then tells what has come under the panel.
    uint32_t AdoptAndAttach(BasicObject* child, int32_t argument);
    virtual uint32_t ReleaseChild(BasicObject*, uint32_t) { return 0; }
    // Copies it, with what belongs to it, unless it has a counterpart there already. MgErr or another answer of a
    // class.
    virtual MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags);
    virtual uint32_t OffsetBy(Point) { return 0; }
    virtual uint32_t Size(const Rect*, int32_t) { return 0; }  // null: as its parts need it, of which one has changed
    virtual BasicObject* Create() { return nullptr; }          // completes a new object; null when that fails
    virtual BasicObject* Init(Point, int16_t) { return nullptr; }  // the same, from a template of the engine's
    virtual uint32_t TypeDescIndex() const { return 0; }           // of its data, in the VI's types; 0: none
    virtual uint32_t SetColors(int32_t, int32_t, uint32_t, uint32_t, uint32_t) { return 0; }
    // Of the data of an object within it. Modes: 1 default, 4 as the running program has it now, else as it is shown.
    virtual void* DataPtr(BasicObject*, int32_t) { return nullptr; }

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
    virtual MgErr Dispose(int32_t) { return kErrNone; }                     // of what it holds, not of itself
    // A byte copy gets its own of what the source has. This does it for saved texts, lists of texts and paths.
    virtual MgErr CompleteCopy(BasicObject* source, int32_t mode);

    virtual void Draw(void*, int32_t) {}  // its data, and how
    virtual void GetRect(Rect*, int32_t) {}
    virtual void GetBounds(Rect* out) { GetRect(out, 4); }
    virtual bool GetLabelRect(Rect*) { return false; }
    virtual uint32_t EffectiveColor(uint32_t color) const;  // of a background with this one
    virtual void RedirectToScratch();  // its pointers lead to the counterparts of their objects now
    virtual void RemoveReferencesTo(BasicObject*) {}
    virtual CLStrObj* GetDescription() const { return nullptr; }
    virtual void SetDescription(CLStrObj*) {}
    // 1: done. *adopted is the object that was taken in the child's place, or stays null.
    virtual uint32_t Adopt(BasicObject*, int32_t, int32_t, BasicObject**) { return 0; }
    virtual uint32_t Attached() { return 0; }
    virtual uint32_t PrepareDispose() { return 0; }
    // Shows a new value, of the kind that its class has; the old one may be null.
    virtual uint32_t DisplayVal(const void*, const void*, int32_t) { return 0; }
    virtual uint32_t Message(int32_t, ObjMessage&) { return 0; }
    virtual uint32_t Traverse(ObjTraversal&) { return 0; }
    virtual void Invalidate(int32_t) {}  // has it drawn again

    const HeapClass* Class() const {
        return HeapClassById(ObjClassId(this));
    }  // null for an object that is disposed of
    bool IsKindOf(int32_t classId) const { return ObjIsKindOf(this, classId); }
    bool IsHidden() const { return objFlags & kObjHidden; }

protected:
    ~BasicObject() = default;
};

// The wrappers by which others call objects.
void oUpdate(BasicObject* object, int32_t mode);  // draws it again when it can be seen
uint32_t oMessage(BasicObject* object, int32_t code, ObjMessage& message);
uint32_t oTraverse(BasicObject* object, ObjTraversal& walk);
uint32_t oPrepareDispose(BasicObject* object);  // with the comments that point to it
BasicObject* oGetScratch(BasicObject* object);  // null for null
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
