/*
 * Keeps a list of texts as an array of string handles which the object owns, and loads, copies,
 * walks and disposes of that array. Reading goes through CLStrObjCount, so a null object or array
 * counts as an empty list, and a null string reads as a missing text. CLStrObjSetString only grows
 * the list. Owners that clear texts therefore call CLStrObjTrim afterwards, which can also set
 * their pointer to null.
 */
#include "heapobjs/CLStrObj.h"

#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "mgcore/MemoryManager.h"
#include "saveload/ObjectLoaders.h"

static HeapClassRegistration<CLStrObj> gClass(kStringListClass, "CLStrObject", -1, "GNRC");

static const SaveField kFields[] = {SavedByClass("strings")};
const HeapObjSaveTable& CLStrObj::SaveTable() const {
    static const HeapObjSaveTable table(kFields);
    return table;
}

// The class has one saved field, so the tag and the field needn't be looked at. The loader refers
// to the member itself, because setting the size can change the handle. The size must be set
// before an element is read into its place.
SaveLoadErr CLStrObj::LoadObjectData(HeapLoad& load, const SLTag&, const SaveField&) {
    struct Loader final : IGenericArrayLoader {
        explicit Loader(LStrArrayHandle& array) : strings(array) {}
        SaveLoadErr SetSize(int32_t count) override {
            return LStrArraySetSize(&strings, count) ? kSLNoMemory : kSLDone;
        }
        SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override {
            return reader.ReadLStr(&(*strings)->elt[index]);
        }
        LStrArrayHandle& strings;
    } loader(strings);
    return loader.Load(load.reader);
}

MgErr CLStrObj::Dispose(int32_t) {
    return LStrArraySetSize(&strings, 0);
}

MgErr CLStrObj::CompleteCopy(BasicObject* source, int32_t) {
    // The byte copy still holds the source's handle. Without this, the resizing and copying below
    // would change the source's texts.
    strings = nullptr;
    const auto* from = static_cast<const CLStrObj*>(source);
    const int32_t count = CLStrObjCount(from);
    // An empty source leaves the array null. Null texts of the source are skipped in the loop.
    if (MgErr err = count ? LStrArraySetSize(&strings, count) : kErrNone) return err;
    for (int32_t i = 0; i < count; i++) {
        if (const UHandle text = reinterpret_cast<UHandle>((*from->strings)->elt[i])) {
            if (MgErr err = DSCopyHandle(reinterpret_cast<UHandle*>(&(*strings)->elt[i]), text)) return err;
        }
    }
    return kErrNone;
}

uint32_t CLStrObj::Traverse(ObjTraversal& walk) {
    uint32_t reply = walk.options & ObjTraversal::kBefore ? walk.function(this, walk, ObjTraversal::kBefore) : 0;
    // There are no parts between the two calls. A reply that skips the children also suppresses
    // the second call.
    if (!(reply & kReplyEndsWalk) && walk.options & ObjTraversal::kAfter)
        reply |= walk.function(this, walk, ObjTraversal::kAfter);
    return reply;
}

int32_t CLStrObjCount(const CLStrObj* object) {
    return object && object->strings ? (*object->strings)->cnt : 0;
}

const LStr* CLStrObjStringAt(const CLStrObj* object, int32_t index) {
    if (index < 0 || index >= CLStrObjCount(object)) return nullptr;
    const LStrHandle text = (*object->strings)->elt[index];
    return text ? *text : nullptr;
}

static MgErr SetText(LStrHandle* to, const LStr* from) {
    const int32_t length = from ? from->cnt : 0;
    // Copies the count together with the characters: 3 characters take 4 + 3 = 7 bytes. Without a
    // source, the four bytes of the zero length make an empty text.
    if (MgErr err =
            DSSetHandleFromBytes(reinterpret_cast<UHandle*>(to), from ? from : static_cast<const void*>(&length),
                                 sizeof length + size_t(length)))
        return err;
    return kErrNone;
}

MgErr CLStrObjGetString(const CLStrObj* object, int32_t index, LStrHandle* text) {
    return SetText(text, CLStrObjStringAt(object, index));
}

MgErr CLStrObjSetString(ObjectHeap* heap, CLStrObj** object, const LStr* text, int32_t index) {
    if (index < 0) return kErrBadArg;
    if (!*object) *object = static_cast<CLStrObj*>(NewObject(heap, 0, kStringListClass));
    if (!*object) return kErrNoMemory;
    if (index >= CLStrObjCount(*object)) {
        // Setting index 5 in a list of 2 makes 6 places. An index inside the list leaves its size
        // alone.
        if (MgErr err = LStrArraySetSize(&(*object)->strings, index + 1)) return err;
    }
    return SetText(&(*(*object)->strings)->elt[index], text);
}

void CLStrObjTrim(CLStrObj** object) {
    int32_t count = CLStrObjCount(*object);
    // Only the end is dropped, so the remaining texts keep their indices: "a", "", "b", "" becomes
    // "a", "", "b".
    while (count) {
        const LStr* last = CLStrObjStringAt(*object, count - 1);
        if (last && last->cnt) break;
        count--;
    }
    if (!*object || count == CLStrObjCount(*object)) return;
    LStrArraySetSize(&(*object)->strings, count);
    if (count) return;
    DisposeObject(*object);
    *object = nullptr;
}
