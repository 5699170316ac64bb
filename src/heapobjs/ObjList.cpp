/*
 * Implements lists that store their elements within the object, so that the object's size
 * determines how many fit. Insertion is the operation that can enlarge and thereby move a list,
 * which is why it takes the address of the owner's pointer, while removal and reordering work in
 * place. Edits that change elements or their order call PlacesHaveChanged. Searches run from the
 * back, so removal and replacement affect the last occurrence.
 */
#include "heapobjs/ObjList.h"

#include <algorithm>

#include "heapobjs/HeapObjSaveTable.h"
#include "panes/PaneMap.h"

static HeapClassRegistration<ObjList> gListClass(kListClass, "List", -1, "LIST");
static HeapClassRegistration<CrossList> gCrossListClass(kCrossListClass, "CrossList", kListClass, "LIST");

int32_t ObjList::Capacity() const {
    // The class already contains one element, hence the 1: a list with space for three more
    // pointers has a capacity of 4.
    return int32_t((ObjSize(this) - sizeof(ObjList)) / sizeof(BasicObject*)) + 1;
}

// Falls back to index 0, which exists only in a list that isn't empty; callers check the count
// first.
static int32_t CheckedIndex(const ObjList* list, int32_t index) {
    if (index >= 0 && index < list->count) return index;
    DbgMsg(kDWarn) << "Out of bounds TypedObjList access (index: " << index << ", nObj: " << list->count << ")";
    return 0;
}
BasicObject* ObjList::AtOutside(int32_t index) const {
    return count > 0 ? m_elements[CheckedIndex(this, index)] : nullptr;
}
void ObjList::SetAt(int32_t index, BasicObject* object) {
    // After a report, a wrong index sets the first element; in an empty list nothing is set.
    if (count > 0) m_elements[CheckedIndex(this, index)] = object;
    PlacesHaveChanged();
}

// Refuses a wrong index instead of falling back to the first element as SetAt does, and doesn't
// call PlacesHaveChanged.
bool ObjList::SwizzleReference(int32_t index, BasicObject* target) {
    if (index < 0 || index >= count) return false;
    m_elements[index] = target;
    return true;
}
void ObjList::RedirectToScratch() {
    for (int32_t i = 0; i < count; i++) m_elements[i] = oGetScratch(m_elements[i]);
    BasicObject::RedirectToScratch();
}
void ObjList::Invalidate(int32_t mode) {
    for (int32_t i = 0; i < count; i++) {
        // Elements can be null, for instance in a list fresh from NewObjList.
        if (m_elements[i]) oUpdate(m_elements[i], mode);
    }
}

ObjList* NewObjList(ObjectHeap* heap, int32_t elements, int32_t listClass, bool empty) {
    // One element is part of the class, so 4 elements need 3 more pointers, and 0 elements still
    // leave room for one.
    const size_t more = size_t(std::max(elements, 1) - 1);
    auto* list = static_cast<ObjList*>(NewObject(heap, sizeof(ObjList) + more * sizeof(BasicObject*), listClass));
    if (list && !empty) list->count = elements;
    return list;
}

bool IsValidObjList(const ObjList* list) {
    // Even an empty list must have room for one element; a smaller capacity means that this isn't
    // a proper list.
    return list && list->count >= 0 && list->Capacity() >= std::max(list->count, 1);
}
static bool CheckList(const char* caller, const ObjList* list) {
    if (IsValidObjList(list)) return true;
    DbgMsg(kDWarn) << caller << ": not a list, " << FormatHeapObj(list);
    return false;
}

MgErr ObjListInsert(ObjList** list, BasicObject* element, int32_t index) {
    if (!CheckList("ObjListInsert", *list)) return kErrBadArg;
    const int32_t count = (*list)->count, capacity = (*list)->Capacity();
    if (count == capacity) {
        // Brings the capacity to an even number: 1 grows to 2, 2 to 4 and 4 to 6.
        const size_t more = capacity & 1 ? 1 : 2;
        // Resizing works on a local pointer, so the owner's pointer stays as it was if memory runs
        // out.
        BasicObject* moved = *list;
        if (MgErr err = SetObjSize(moved->heap, &moved, ObjSize(moved) + more * sizeof(BasicObject*))) return err;
        *list = static_cast<ObjList*>(moved);
    }
    // Fetched after the growth, since the elements may have moved with the list.
    BasicObject** elements = (*list)->m_elements;
    index = std::clamp(index, 0, count);
    // Copies from the back because the ranges overlap: inserting at 1 in [a, b, c] moves c, then
    // b.
    std::copy_backward(elements + index, elements + count, elements + count + 1);
    elements[index] = element;
    (*list)->count++;
    PlacesHaveChanged();
    return kErrNone;
}

BasicObject* ObjListDelete(ObjList* list, int32_t index) {
    if (!CheckList("ObjListDelete", list) || !list->count) return nullptr;
    BasicObject** elements = list->m_elements;
    // An index beyond either end removes the nearest element rather than failing. The capacity
    // stays, so the room is used again by later insertions.
    index = std::clamp(index, 0, list->count - 1);
    BasicObject* element = elements[index];
    std::copy(elements + index + 1, elements + list->count, elements + index);
    elements[--list->count] = nullptr;
    PlacesHaveChanged();
    return element;
}

int32_t ObjListSearch(const ObjList* list, const BasicObject* element) {
    if (!CheckList("ObjListSearch", list)) return -1;
    int32_t i = list->count;
    // Without a match the last decrement leaves -1, which is also the result for an empty list.
    while (i-- > 0 && list->At(i) != element) {
    }
    return i;
}

bool ObjListRemove(ObjList* list, BasicObject* element) {
    // A null element is refused, although null elements may be in the list and ObjListSearch would
    // find them.
    if (!IsValidObjList(list) || !element) {
        DbgMsg(kDWarn) << "ObjListSearch: not a list or no e, " << FormatHeapObj(list)
                       << ", e= " << FormatHeapObj(element);
        return false;
    }
    const int32_t index = ObjListSearch(list, element);
    if (index >= 0) ObjListDelete(list, index);
    return index >= 0;
}

int32_t ObjListReplace(ObjList* list, BasicObject* old, BasicObject* replacement) {
    if (!CheckList("ObjListReplace", list)) return -1;
    const int32_t index = ObjListSearch(list, old);
    if (index >= 0) list->SetAt(index, replacement);
    return index;
}

bool MoveInList(ObjList* list, BasicObject* element, bool toFront, const char* caller) {
    const int32_t index = IsValidObjList(list) ? ObjListSearch(list, element) : -1;
    if (index < 0) {
        DbgMsg(kDWarn) << caller << ": elt (" << FormatHeapObj(element) << ") not in list " << FormatHeapObj(list);
        return false;
    }
    BasicObject **at = list->m_elements + index, **begin = list->m_elements, **end = begin + list->count;
    // An element already in place gives false, like an error, but without a report.
    if (at == (toFront ? begin : end - 1)) return false;
    PlacesHaveChanged();
    // Rotating keeps the order of the others: bringing c to the front of [a, b, c, d] gives [c, a,
    // b, d], and sending b to the back gives [a, c, d, b].
    toFront ? std::rotate(begin, at, at + 1) : std::rotate(at, at + 1, end);
    return true;
}
bool ObjListBringToFront(ObjList* list, BasicObject* element) {
    return MoveInList(list, element, true, "ObjListBringToFront");
}
bool ObjListSendToBack(ObjList* list, BasicObject* element) {
    return MoveInList(list, element, false, "ObjListSendToBack");
}
