// Describes the saved fields of a class: the tag, the form in the stream, and the place in the object. A class's table
// continues with that of its parent:
//
//     static const SaveField kFields[] = {Saved<&Part::bounds>("bounds", kSaveRect), ...};
//     const HeapObjSaveTable& Part::SaveTable() const {
//         static const HeapObjSaveTable table(kFields, &BasicObject::Table());
//         return table;
//     }
#pragma once
#include <span>
#include <utility>
#include <vector>

#include "QXManager/Rectangles.h"
#include "heapobjs/SaveTags.h"
#include "mgcore/Path.h"
#include "mgcore/Strings.h"
#include "saveload/Tags.h"

class BasicObject;
class ObjList;

enum SaveFieldKind : uint8_t {
    kSaveBool = 100,
    kSaveTypeID = 101,
    kSaveLStr = 104,
    kSaveInt32 = 105,
    kSaveInt16 = 106,
    kSaveInt8 = 107,
    kSaveFloat32 = 108,
    kSaveFloat64 = 109,
    kSaveColor = 110,
    kSaveRect = 112,
    kSavePoint = 113,
    kSavePStrList = 114,
    kSavePath = 115,
    kSaveList = 117,  // a list of objects, and of references to objects
    kSaveCrossList = 118,
    kSaveOwnObject = 119,
    kSaveObject = 120,     // an object without an owner
    kSaveReference = 121,  // a reference; read as kSaveObject is
    kSaveByClass = 124,    // read by the LoadObjectData of the class
    kSaveNever = 127,      // files don't contain the field
    kSaveIgnored = 131,
};

struct SaveField {
    int16_t row;  // the row of its name in the table of tags
    SaveFieldKind kind;
    void* (*place)(BasicObject* object);  // finds the field in an object; null when the class reads it
    int32_t Tag() const { return SaveTagOfRow(row); }
};

template <class T>
constexpr bool CanSaveAs(SaveFieldKind kind) {
    constexpr auto is = []<class U>(U*) { return __is_same(T, U); };
    switch (kind) {
        case kSaveBool:
            return is((bool*)nullptr);
        case kSaveTypeID:
        case kSaveColor:
            return is((uint32_t*)nullptr);
        case kSaveInt32:
            return is((int32_t*)nullptr) || is((uint32_t*)nullptr);
        case kSaveInt16:
            return is((int16_t*)nullptr) || is((uint16_t*)nullptr);
        case kSaveInt8:
            return is((int8_t*)nullptr) || is((uint8_t*)nullptr);
        case kSaveFloat32:
            return is((float*)nullptr);
        case kSaveFloat64:
            return is((double*)nullptr);
        case kSaveRect:
            return is((Rect*)nullptr);
        case kSavePoint:
            return is((Point*)nullptr);
        case kSaveLStr:
            return is((LStrHandle*)nullptr);
        case kSavePStrList:
            return is((CPStrHandle*)nullptr);
        case kSavePath:
            return is((Path*)nullptr);
        case kSaveList:
        case kSaveCrossList:
            return is((ObjList**)nullptr);
        // A file can name any object here: check its class with ObjIsKindOf before using it as more than a BasicObject.
        case kSaveOwnObject:
        case kSaveObject:
        case kSaveReference:
            return is((BasicObject**)nullptr);
        case kSaveByClass:
        case kSaveNever:
        case kSaveIgnored:
            return true;
    }
    return false;
}

template <auto member>
struct SavedMember;
template <class Class, class T, T Class::*member>
struct SavedMember<member> {
    using Type = T;
    static void* Place(BasicObject* object) { return &(static_cast<Class*>(object)->*member); }
};
template <auto member>
consteval SaveField Saved(const char* name, SaveFieldKind kind) {
    if (!CanSaveAs<typename SavedMember<member>::Type>(kind)) throw "the field has another type";
    return {int16_t(SaveTagRow(name)), kind, SavedMember<member>::Place};
}
consteval SaveField SavedByClass(const char* name) {
    return {int16_t(SaveTagRow(name)), kSaveByClass, nullptr};
}

class HeapObjSaveTable final : public ISLTagSet {
public:
    explicit HeapObjSaveTable(std::span<const SaveField> fields, const HeapObjSaveTable* parent = nullptr);
    HeapObjSaveTable(const HeapObjSaveTable&) = delete;
    HeapObjSaveTable& operator=(const HeapObjSaveTable&) = delete;

    const SaveField* FindEntryById(int32_t tag) const;  // null when the class has no such field
    const SLTag* FindById(int32_t tag) const override;
    const SLTag* FindByName(const char* name) const override;
    // All fields of the class, with those of its parents.
    const std::vector<std::pair<int32_t, const SaveField*>>& All() const { return m_fields; }

private:
    // Sorted by tag; the class's own fields come before its parent's.
    std::vector<std::pair<int32_t, const SaveField*>> m_fields;
};
