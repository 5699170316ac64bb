// Makes the objects of a saved panel from its stream. An error within a field skips the rest of that object's fields,
// and no more.
#pragma once
#include <optional>
#include <unordered_map>
#include <vector>

#include "heapobjs/ObjList.h"
#include "saveload/LoadFormat.h"

class RFReader;

// One pass through a stream. Until it ends, no object is disposed of or moves, so that objects can point to each other.
class HeapLoad {
public:
    HeapLoad(LoadFormat& from, ObjectHeap* to, uint32_t savedVersion, RFReader* file)
        : reader(from), heap(to), version(savedVersion), resources(file) {}
    HeapLoad(const HeapLoad&) = delete;
    HeapLoad& operator=(const HeapLoad&) = delete;

    LoadFormat& reader;
    ObjectHeap* const heap;
    const uint32_t version;     // the version of the program that saved the panel
    RFReader* const resources;  // the panel's file, with its images and texts; or null

    SaveLoadErr LoadRoot(BasicObject** root);  // reads the whole stream
    SaveLoadErr LoadStock();                   // reads a stream of stock objects
    // Reads the object whose element has begun, but not the element's end. An existing *object of the same class is
    // reused.
    SaveLoadErr LoadObject(BasicObject* owner, BasicObject** object);
    SaveLoadErr LoadSavedField(BasicObject* object, const SLTag& tag, const SaveField& field);

    // Reads a reference. If the object comes later in the stream, the holder gets it through SwizzleReference.
    SaveLoadErr LoadReference(BasicObject* holder, int32_t tag, BasicObject** object) {
        return LoadObjectRef(holder, tag, nullptr, object);
    }

    SaveLoadErr SkipElements();  // skips the rest of the current array

private:
    struct Pending {
        BasicObject* object;
        int32_t tag;  // the tag of the field, or the index in a list
        uint32_t uid;
    };
    BasicObject* TakeStockObject(int32_t number, int32_t classId);  // null when there is no such object of that class
    SaveLoadErr LoadObjectRef(BasicObject* holder, int32_t tag, BasicObject* owner, BasicObject** object);
    SaveLoadErr LoadObjectList(BasicObject* owner, ObjList** list, int32_t listClass);
    void ResolveReferences();

    std::vector<Pending> m_pending;
    std::unordered_map<uint32_t, BasicObject*> m_objects;  // the objects by their UIDs in the stream
    // Reserved once for all stock objects, since reserving takes time in large heaps.
    std::optional<AutoReserveScratch> m_copying;
};

// Loads a saved panel into the heap, and sets the root of its extension. form: HeapStreamFormat.
MgErr LoadHeap(ObjectHeap* heap, uint32_t form, const void* bytes, size_t size, uint32_t savedVersion, RFReader* file);
extern const SLTag* const kHeapClassTags;  // the names of the classes in streams of text
