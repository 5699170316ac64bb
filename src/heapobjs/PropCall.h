// How programs read and write the properties of panel objects and call their methods. A request names a property by its
// id, or by a path of them: each but the last leads from the object to one of its parts.
//
// The functions that answer one stand in rows: see heapobjs/ObjectProperties.h. They reply as ObjReply tells: what has
// changed. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"
#include "tdcore/QXDataPtr.h"

class QXObjRef;

struct PropPath {
    int32_t count;
    uint32_t ids[1];  // and more, the outermost first
};

struct PropEntry {
    enum Flags : uint32_t {
        kRead = 0x1,  // otherwise it is written
        kHasPath = 0x2,
        kHasOwnFlags = 0xC,  // either: no class describes it
    };
    uint32_t flags = kRead;
    uint32_t id = 0;
    PropPath* path = nullptr;
    uint64_t descFlags = 0;
    TDImpPtr type;         // of the data
    void* data = nullptr;  // the new value, or room for the one that is there; null: not wired
};

struct PropCall {
    PropEntry* prop = nullptr;  // the one that is wanted
    QXObjRef* objRef = nullptr;
    uint32_t classId = 0;  // by which programs know the object
    uint32_t nextClassId = 0;
    uint32_t level = 0;  // of the path
    int32_t partID = 0, partOrder = 0;
    MgErr error = kErrNone;     // the first one
    bool suppressDraw = false;  // the caller draws the object again, later
    bool useUpdate = false;     // a new value is shown by drawing all of the object again
    bool layoutFlag = false;    // of a graph only the data are drawn again
    bool windowUpdate = false;
    bool raisesEvent = false;  // as if the user had changed the value

    bool IsRead() const { return prop->flags & PropEntry::kRead; }
    uint32_t Id() const;
    void SetId(uint32_t id) const;  // for handing it to another class, which knows it by another one
    bool GoesOn() const;            // the path leads on from what this id names
    uint32_t Fail(MgErr err) {      // 0, the reply of whoever changes nothing
        if (!error) error = err;
        return 0;
    }

    // Where such a value lies. Null when nobody wants it, or, with an error, when the caller has one of another type.
    uint32_t* Refnum() { return static_cast<uint32_t*>(DataIf(prop->type.IsRefnum() || prop->type.IsNumeric(), 4)); }
    LStrHandle* String() { return static_cast<LStrHandle*>(DataIf(prop->type.IsString(), sizeof(UHandle))); }
    Path* PathVar() { return static_cast<Path*>(DataIf(prop->type.IsPath(), sizeof(Path))); }
    UHandle* Array(bool (TDImpPtr::*ofWhat)() const, uint32_t elementSize);  // of one dimension

    // The value in the request, whatever numeric type that has.
    QXDataPtr Value() const { return {prop->type, prop->data}; }
    uint32_t Give(int32_t value) const;  // answers a read; 0, the reply
    uint32_t Give(bool value) const;
    MgErr Give(const LStr* text) const;  // null is empty
    bool TakeBool() const { return prop->data && *static_cast<const uint8_t*>(prop->data); }
    int32_t TakeInt32() const { return prop->data ? Value().GetInt32() : 0; }

private:
    void* DataIf(bool fits, size_t size);
};

struct MethodRequest;

struct MethodCall {
    uint32_t id = 0;
    PropEntry* parameters = nullptr;  // the first one is the answer
    int32_t count = 0;
    QXObjRef* objRef = nullptr;
    uint32_t classId = 0;
    MethodRequest* request = nullptr;  // as it came to the server; null when nobody asks from there
    MgErr error = kErrNone;

    uint32_t Fail(MgErr err) {
        if (!error) error = err;
        return 0;
    }
};

// A property that is a part of the object: a reference to it, or what the rest of the path says of it. The part may be
// null.
uint32_t PropertyOfSubObject(BasicObject* part, uint32_t partClass, PropCall& call, int32_t subType = 0,
                             int32_t index = -1);
uint32_t PropertyOfPart(BasicObject* object, int32_t partID, uint32_t partClass, PropCall& call);
// What the object answers under another id, or one of those behind it. Many controls have numbers of their own for
// these.
constexpr uint32_t kControlValue = 0x6332012, kControlDefaultValue = 0x6332013, kControlSignalValue = 0x6332024;
uint32_t PropertyAs(BasicObject* object, uint32_t first, uint32_t place, PropCall& call);
// Whether the object lies within a type definition that doesn't allow this property to be written.
bool StrictTypeDefBlocksWrite(const BasicObject* object, const PropCall& call);
