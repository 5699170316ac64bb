// Makes the objects of a saved panel out of its stream. What goes wrong within one field costs the rest of that
// object's fields, and no more.
#pragma once
#include <optional>
#include <unordered_map>
#include <vector>

#include "heapobjs/ObjList.h"
#include "saveload/LoadFormat.h"

class RFReader;

// One run through a stream. No object is disposed of or moves before it ends, so that they can point to each other.
class HeapLoad {
public:
    HeapLoad(LoadFormat& from, ObjectHeap* to, uint32_t savedVersion, RFReader* file)
        : reader(from), heap(to), version(savedVersion), resources(file) {}
    HeapLoad(const HeapLoad&) = delete;
    HeapLoad& operator=(const HeapLoad&) = delete;

    LoadFormat& reader;
    ObjectHeap* const heap;
    const uint32_t version;     // of the program that saved it
    RFReader* const resources;  // of its file, where images and texts are; or null

    SaveLoadErr LoadRoot(BasicObject** root);  // the whole stream
    SaveLoadErr LoadStock();                   // the same for one of stock objects
    // The object whose element has begun, which then is to be ended. Over *object when it is of that class.
    SaveLoadErr LoadObject(BasicObject* owner, BasicObject** object);
    SaveLoadErr LoadSavedField(BasicObject* object, const SLTag& tag, const SaveField& field);

    // An object that may come later in the stream: then the holder is told by SwizzleReference.
    SaveLoadErr LoadReference(BasicObject* holder, int32_t tag, BasicObject** object) {
        return LoadObjectRef(holder, tag, nullptr, object);
    }

    SaveLoadErr SkipElements();  // of the array that has begun

private:
    struct Pending {
        BasicObject* object;
        int32_t tag;  // of the field, or the index in a list
        uint32_t uid;
    };
    BasicObject* TakeStockObject(int32_t number, int32_t classId);  // null: there is none of the class
    SaveLoadErr LoadObjectRef(BasicObject* holder, int32_t tag, BasicObject* owner, BasicObject** object);
    SaveLoadErr LoadObjectList(BasicObject* owner, ObjList** list, int32_t listClass);
    void ResolveReferences();

    std::vector<Pending> m_pending;
    std::unordered_map<uint32_t, BasicObject*> m_objects;  // by the UIDs in the stream
    std::optional<AutoReserveScratch> m_copying;  // for all stock objects at once: it takes time in large heaps
};

// Loads the panel that the bytes are into the heap, whose extension gets its root. form: HeapStreamFormat.
MgErr LoadHeap(ObjectHeap* heap, uint32_t form, const void* bytes, size_t size, uint32_t savedVersion, RFReader* file);
extern const SLTag* const kHeapClassTags;  // by the names that streams of text have for them
