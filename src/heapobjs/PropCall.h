// The requests by which programs read and write the properties of panel objects, and call their methods. A request
// names a property by its id, or by a path of ids: each but the last leads from the object to one of its parts.
//
// The functions that handle them are listed in rows: see heapobjs/ObjectProperties.h. They answer the changes as
// ObjReply bits. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"
#include "tdcore/QXDataPtr.h"

class QXObjRef;

struct PropPath {
    int32_t count;
    uint32_t ids[1];  // more follow, the outermost first
};

struct PropEntry {
    enum Flags : uint32_t {
        kRead = 0x1,  // reads the property; otherwise it is written
        kHasPath = 0x2,
        kHasOwnFlags = 0xC,  // either bit: no table describes the property
    };
    uint32_t flags = kRead;
    uint32_t id = 0;
    PropPath* path = nullptr;
    uint64_t descFlags = 0;
    TDImpPtr type;         // the type of the data
    void* data = nullptr;  // the new value, or room for the current one; null: not wired
};

struct PropCall {
    PropEntry* prop = nullptr;  // the requested property
    QXObjRef* objRef = nullptr;
    uint32_t classId = 0;  // the class by which programs know the object
    uint32_t nextClassId = 0;
    uint32_t level = 0;  // the index in the path
    int32_t partID = 0, partOrder = 0;
    MgErr error = kErrNone;     // the first error
    bool suppressDraw = false;  // the caller draws the object again, later
    bool useUpdate = false;     // shows a new value by drawing all of the object again
    bool layoutFlag = false;    // for graphs: redraws only the data
    bool windowUpdate = false;
    bool raisesEvent = false;  // raises events, as for changes by the user

    bool IsRead() const { return prop->flags & PropEntry::kRead; }
    uint32_t Id() const;
    void SetId(uint32_t id) const;  // for passing the request to a class that uses another id
    bool GoesOn() const;            // whether the path continues behind this id
    uint32_t Fail(MgErr err) {      // answers 0, the reply for no change
        if (!error) error = err;
        return 0;
    }

    // The caller's data, if they have the type in question. Null when the caller wants no data, and, with an error, for
    // data of another type.
    uint32_t* Refnum() { return static_cast<uint32_t*>(DataIf(prop->type.IsRefnum() || prop->type.IsNumeric(), 4)); }
    LStrHandle* String() { return static_cast<LStrHandle*>(DataIf(prop->type.IsString(), sizeof(UHandle))); }
    Path* PathVar() { return static_cast<Path*>(DataIf(prop->type.IsPath(), sizeof(Path))); }
    UHandle* Array(bool (TDImpPtr::*ofWhat)() const, uint32_t elementSize);  // for arrays with one dimension

    // The value in the request, which may have any numeric type.
    QXDataPtr Value() const { return {prop->type, prop->data}; }
    uint32_t Give(int32_t value) const;  // writes the value for a program that reads it; answers 0, the reply
    uint32_t Give(bool value) const;
    MgErr Give(const LStr* text) const;  // null gives an empty text
    bool TakeBool() const { return prop->data && *static_cast<const uint8_t*>(prop->data); }
    int32_t TakeInt32() const { return prop->data ? Value().GetInt32() : 0; }

private:
    void* DataIf(bool fits, size_t size);
};

struct MethodRequest;

struct MethodCall {
    uint32_t id = 0;
    PropEntry* parameters = nullptr;  // the first one is the result
    int32_t count = 0;
    QXObjRef* objRef = nullptr;
    uint32_t classId = 0;
    MethodRequest* request = nullptr;  // the request as the server got it; null for other callers
    MgErr error = kErrNone;

    uint32_t Fail(MgErr err) {
        if (!error) error = err;
        return 0;
    }
};

// Handles a property that is a part of the object: answers a reference to the part, or passes on the rest of the path
// to it. The part may be null.
uint32_t PropertyOfSubObject(BasicObject* part, uint32_t partClass, PropCall& call, int32_t subType = 0,
                             int32_t index = -1);
uint32_t PropertyOfPart(BasicObject* object, int32_t partID, uint32_t partClass, PropCall& call);
// Handles the property as the one with the id first + place, since many controls have their own ids for these.
constexpr uint32_t kControlValue = 0x6332012, kControlDefaultValue = 0x6332013, kControlSignalValue = 0x6332024;
uint32_t PropertyAs(BasicObject* object, uint32_t first, uint32_t place, PropCall& call);
// Whether the object lies in a type definition that forbids writing this property.
bool StrictTypeDefBlocksWrite(const BasicObject* object, const PropCall& call);
