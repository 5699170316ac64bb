/*
 * Reads and writes the properties of scene objects for programs. A table gives for each id the
 * shape of the value and what becomes of the library's status. The entry points near the end tell
 * AccessProperty which classes of ids an object has; it finds the row, checks it and goes to Read
 * or WriteTo, which convert by shape. Calls into the library are made under ScnLock, and where a
 * length is asked first or a cluster is changed in part, one lock spans both steps. The helpers
 * for numbers, records and arrays also serve the methods.
 */
#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <iterator>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "qxrt/Numerics.h"
#include "qxscene/SceneAppServer.h"
#include "qxscene/SceneArrays.h"
#include "qxscene/SceneRefs.h"
#include "qxscene/SceneValues.h"
#include "server/PropertyAccess.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "wuq_shared/String.h"

namespace {

enum Shape : uint8_t {
    kNumber,      // of the type code `detail`, converted from and to that of the program
    kShortWord,   // a U32, of which programs write 16 bits
    kRecord,      // `detail` bytes
    kFlag,        // a byte
    kStrictFlag,  // true only for 1
    kSingles,     // `detail` of them, in a cluster of numbers
    kWords,       // the same of U32
    // Light property 0x0A, for instance, is member 1 of the cluster 0x08.
    kMember,      // number `detail` of the cluster `whole`
    kArray,       // of records of `detail` bytes
    kName,        // as kArray, of a string
    kWideText,
    // A path for the program, text in Unix form for the library.
    kFile,
    kMatrix,
    kHeights,
    kImage,
};
// What a write answers; reads don't look at it.
enum Write : uint8_t {
    kStatus,    // answers what the library says
    kQuiet,     // succeeds, whatever it says
    // Writing gives kErrNotSupported, as for an unknown id, where kReadOnly gives kErrReadOnly.
    kNever,     // and isn't known
    kReadOnly,  // 1029
};
struct Property {
    uint32_t id;
    // A count of 3 at kLightIds + 0x01 covers 0x01, 0x02 and 0x03.
    uint8_t count;  // of such ones, with consecutive ids
    Shape shape;
    uint8_t detail;
    Write write;
    uint8_t whole = 0;  // the last byte of its id
};

// Each ends in a zero byte, so an id less its remainder by kIdsOfClass is the class it belongs to.
enum Class : uint32_t {  // the ids of a class begin there
    kNodeIds = 0x23F44800,
    kClipPlaneIds = 0x1BF41000,
    kLightIds = 0x276F0800,
    kObjectIds = 0x2D877800,
    kGeometryIds = 0x5436BC00,
    kBoxIds = 0x1530B000,
    kConeIds = 0x0D8DCC00,
    kCylinderIds = 0x7F5A8C00,
    kSphereIds = 0x05E5D400,
    kHeightFieldIds = 0x74541000,
    kMeshIds = 0x62A43000,
    kTextIds = 0x00C07000,
    kTextureIds = 0x022C3800,
    kViewIds = 0x0C55E800,
};
constexpr uint32_t kIdsOfClass = 0x100;

// The ranges of ids don't overlap, so the order of the rows is free. The detail of kSingles and
// kWords must not exceed Numbers::kMost, and the whole of a kMember needs a row of its own.
constexpr Property kProperties[] = {
    {kNodeIds, 1, kName, 1, kQuiet},

    {kClipPlaneIds, 1, kRecord, 16, kQuiet},
    {kClipPlaneIds + 0x01, 1, kNumber, kNumI32, kStatus},

    {kLightIds, 1, kNumber, kNumI32, kStatus},
    {kLightIds + 0x01, 3, kRecord, 16, kStatus},
    {kLightIds + 0x04, 1, kRecord, 12, kQuiet},
    {kLightIds + 0x06, 2, kNumber, kNumSingle, kStatus},
    {kLightIds + 0x08, 1, kSingles, 3, kStatus},
    {kLightIds + 0x09, 1, kMember, 0, kStatus, 0x08},
    {kLightIds + 0x0A, 1, kMember, 1, kStatus, 0x08},
    {kLightIds + 0x0B, 1, kMember, 2, kStatus, 0x08},
    {kLightIds + 0x0C, 1, kFlag, 0, kQuiet},
    {kLightIds + 0x0D, 1, kRecord, 12, kQuiet},

    {kObjectIds + 0x03, 1, kNumber, kNumU32, kStatus},
    {kObjectIds + 0x04, 1, kNumber, kNumU32, kQuiet},
    {kObjectIds + 0x06, 1, kNumber, kNumU32, kStatus},
    {kObjectIds + 0x0A, 3, kNumber, kNumU32, kStatus},
    {kObjectIds + 0x0E, 2, kNumber, kNumSingle, kStatus},
    {kObjectIds + 0x10, 1, kNumber, kNumU32, kStatus},
    {kObjectIds + 0x11, 3, kNumber, kNumSingle, kStatus},
    {kObjectIds + 0x14, 1, kRecord, 16, kStatus},
    {kObjectIds + 0x15, 1, kNumber, kNumU32, kStatus},
    {kObjectIds + 0x16, 3, kRecord, 16, kStatus},
    {kObjectIds + 0x1A, 1, kNumber, kNumSingle, kStatus},
    {kObjectIds + 0x1B, 2, kNumber, kNumU32, kQuiet},
    {kObjectIds + 0x1D, 1, kNumber, kNumU32, kStatus},
    {kObjectIds + 0x22, 3, kNumber, kNumU32, kQuiet},
    {kObjectIds + 0x25, 1, kNumber, kNumU32, kStatus},
    {kObjectIds + 0x27, 1, kRecord, 16, kStatus},
    {kObjectIds + 0x28, 1, kMatrix, 0, kQuiet},
    {kObjectIds + 0x29, 1, kNumber, kNumU32, kStatus},
    {kObjectIds + 0x2A, 1, kRecord, 16, kStatus},
    {kObjectIds + 0x2C, 1, kNumber, kNumU32, kStatus},
    {kObjectIds + 0x2D, 1, kNumber, kNumI32, kStatus},
    {kObjectIds + 0x2E, 1, kNumber, kNumU16, kStatus},
    {kObjectIds + 0x2F, 1, kNumber, kNumU32, kNever},
    {kObjectIds + 0x30, 2, kRecord, 12, kNever},
    {kObjectIds + 0x32, 1, kArray, 12, kNever},
    {kObjectIds + 0x33, 1, kNumber, kNumU32, kStatus},
    {kObjectIds + 0x34, 2, kNumber, kNumSingle, kStatus},
    {kObjectIds + 0x36, 1, kStrictFlag, 0, kStatus},

    {kGeometryIds, 1, kNumber, kNumU32, kQuiet},
    {kGeometryIds + 0x01, 2, kRecord, 16, kQuiet},
    {kBoxIds, 3, kNumber, kNumSingle, kStatus},
    {kBoxIds + 0x04, 1, kRecord, 16, kStatus},
    {kConeIds, 3, kNumber, kNumSingle, kStatus},
    {kConeIds + 0x03, 1, kRecord, 16, kStatus},
    {kCylinderIds, 3, kNumber, kNumSingle, kStatus},
    {kCylinderIds + 0x03, 1, kRecord, 16, kStatus},
    {kSphereIds, 2, kNumber, kNumSingle, kStatus},
    {kSphereIds + 0x02, 1, kRecord, 16, kStatus},
    {kHeightFieldIds, 1, kHeights, 0, kStatus},
    {kHeightFieldIds + 0x01, 3, kNumber, kNumSingle, kStatus},
    {kHeightFieldIds + 0x05, 1, kRecord, 16, kStatus},
    {kMeshIds, 1, kNumber, kNumU32, kReadOnly},
    {kMeshIds + 0x01, 1, kArray, 12, kReadOnly},
    {kMeshIds + 0x03, 1, kArray, 12, kReadOnly},
    {kMeshIds + 0x05, 1, kNumber, kNumU32, kReadOnly},
    {kMeshIds + 0x06, 1, kArray, 16, kReadOnly},
    {kMeshIds + 0x08, 1, kNumber, kNumU32, kReadOnly},
    {kMeshIds + 0x09, 1, kArray, 8, kReadOnly},
    {kMeshIds + 0x0A, 1, kArray, 4, kReadOnly},
    {kMeshIds + 0x0B, 1, kFlag, 0, kQuiet},

    {kTextIds, 1, kWideText, 0, kStatus},
    {kTextIds + 0x01, 1, kRecord, 16, kStatus},
    {kTextIds + 0x03, 1, kWords, 2, kQuiet},
    {kTextIds + 0x05, 1, kFlag, 0, kQuiet},
    {kTextIds + 0x06, 2, kNumber, kNumSingle, kQuiet},
    {kTextIds + 0x08, 1, kFile, 0, kStatus},
    {kTextIds + 0x09, 1, kMember, 1, kQuiet, 0x03},
    {kTextIds + 0x0A, 1, kMember, 0, kQuiet, 0x03},
    {kTextIds + 0x0B, 1, kNumber, kNumU32, kQuiet},

    {kTextureIds, 1, kImage, 0, kStatus},
    {kTextureIds + 0x01, 4, kNumber, kNumU32, kQuiet},
    {kTextureIds + 0x05, 1, kRecord, 16, kStatus},
    {kTextureIds + 0x0A, 1, kMatrix, 0, kQuiet},

    {kViewIds + 0x01, 1, kMatrix, 0, kQuiet},
    {kViewIds + 0x02, 1, kRecord, 16, kStatus},
    {kViewIds + 0x07, 1, kNumber, kNumU16, kStatus},
    {kViewIds + 0x09, 1, kMatrix, 0, kQuiet},
    {kViewIds + 0x0D, 1, kShortWord, 0, kQuiet},
};
const Property* FindProperty(uint32_t id) {
    // One unsigned comparison tests both ends. With the row 0x01 of count 3, id 0x03 gives 2 and
    // fits, 0x04 gives 3 and doesn't, and 0x00 wraps to a huge number.
    const auto* const found =
        std::ranges::find_if(kProperties, [id](const Property& row) { return id - row.id < row.count; });
    return found == std::end(kProperties) ? nullptr : found;
}

MgErr Check(bool fits) {
    return fits ? kErrNone : MgErr{kErrBadArg};
}

// Takes the lock for this one call; steps that belong together need a ScnLock around them.
int32_t SetValue(SceneElement& element, uint32_t id, const void* value, uint32_t size) {
    const ScnLock hold;
    return element.Set(id, value, size);
}
void GetValue(SceneElement& element, uint32_t id, void* value, uint32_t size) {
    const ScnLock hold;
    element.Get(id, value, size);
}

// Clusters of numbers, and their members.
struct Numbers {
    // Size of values, which the library fills with the whole cluster.
    static constexpr uint32_t kMost = 3;
    // Lets a member and its cluster share one path. For light property 0x0A whole is 0x08, count
    // 3, first 1 and last 2; for 0x08 itself first is 0 and last 3.
    Numbers(const Property& property, uint32_t id) {
        const bool isMember = property.shape == kMember;
        whole = isMember ? id - id % kIdsOfClass + property.whole : id;
        // A member takes number type and count from its cluster's row, so that row must exist.
        const Property& row = isMember ? *FindProperty(whole) : property;
        code = row.shape == kSingles ? kNumSingle : kNumU32;
        count = row.detail;
        first = isMember ? property.detail : 0;
        last = isMember ? first + 1 : count;
    }
    uint32_t Size() const { return count * uint32_t{sizeof(uint32_t)}; }
    QXDataPtr Place(const PropEntry& entry, uint32_t index) const {  // of a cluster the element
        // A member's data is the number itself, not a cluster around it.
        if (last - first == 1) return {entry.type, entry.data};
        if (entry.type) return QXDataPtr{entry.type, entry.data}.Element(int32_t(index));
        // Without a type the numbers are taken to lie 4 bytes apart.
        return {nullptr, static_cast<uint8_t*>(entry.data) + index * sizeof(uint32_t)};
    }
    // Only the number of elements is checked here; whether each is numeric shows when it is
    // converted.
    bool Fits(const PropEntry& entry) const {
        return last - first == 1 || !entry.type || (entry.type.IsCluster() && entry.type.NumElts() == count);
    }
    uint32_t whole, count, first, last;
    int32_t code;
    uint32_t values[kMost] = {};
};
MgErr ReadNumbers(SceneElement& element, const Property& property, const PropEntry& entry) {
    Numbers numbers(property, entry.id);
    if (!numbers.Fits(entry)) return kErrBadArg;
    // The library knows only whole clusters, so a member too is read by way of all of them.
    GetValue(element, numbers.whole, numbers.values, numbers.Size());
    // The loop goes on after a number that doesn't fit; the others are still given, and the error
    // comes at the end.
    bool fits = true;
    for (uint32_t i = numbers.first; i < numbers.last; i++)
        fits &= GiveSceneNumber(numbers.Place(entry, i), numbers.code, &numbers.values[i]);
    return Check(fits);
}
MgErr WriteNumbers(SceneElement& element, const Property& property, const PropEntry& entry, int32_t* status) {
    Numbers numbers(property, entry.id);
    if (!numbers.Fits(entry)) return kErrBadArg;
    const ScnLock hold;  // between the others' getting and setting nobody changes them
    if (property.shape == kMember) element.Get(numbers.whole, numbers.values, numbers.Size());
    // Returns before Set, so a cluster with one unsuitable number changes nothing in the library.
    for (uint32_t i = numbers.first; i < numbers.last; i++)
        if (!TakeSceneNumber(numbers.Place(entry, i), numbers.code, &numbers.values[i])) return kErrBadArg;
    *status = element.Set(numbers.whole, numbers.values, numbers.Size());
    return kErrNone;
}

// Arrays and texts.

MgErr MakeRoom(UHandle* array, uint64_t size) {
    // The size is of 64 bits so that a large count times the element size can't wrap before this
    // test.
    if (size > INT32_MAX) return kErrNoMemory;
    if (*array) return DSSetHandleSize(*array, size);
    *array = DSNewHandle(size);
    return *array ? kErrNone : MgErr{kErrNoMemory};
}
// A null handle is how an empty array is given to the program.
void Empty(UHandle* array) {
    if (*array) DSDisposeHandle(*array);
    *array = nullptr;
}
// For arrays, and for names with elements of one byte. The first call, with null, only asks for
// the count; the second copies.
MgErr ReadElements(SceneElement& element, uint32_t id, UHandle* array, uint32_t size) {
    const ScnLock hold;  // there are as many as it has told
    const int32_t count = element.GetElements(id, nullptr);
    if (count < 0) return kErrNoMemory;
    if (!count) {
        Empty(array);
        return kErrNone;
    }
    // Ten elements of 12 bytes need 4 + 120 = 124 bytes. This may move the array, so its address
    // is taken only afterwards.
    if (const MgErr err = MakeRoom(array, sizeof count + uint64_t(count) * size)) return err;
    std::memcpy(**array, &count, sizeof count);
    element.GetElements(id, **array + sizeof count);
    return kErrNone;
}
// Serves both directions, as Read and WriteTo each come here; the flag in entry tells which is
// meant.
MgErr AccessName(SceneNode& node, const PropEntry& entry) {
    if (entry.type && !entry.type.IsString()) return kErrBadArg;
    auto* const text = static_cast<UHandle*>(entry.data);
    if (entry.flags & PropEntry::kRead) return ReadElements(node, entry.id, text, 1);
    // A null handle is an empty string and goes to the library as null with length 0.
    const auto* const string = *text ? reinterpret_cast<const LStr*>(**text) : nullptr;
    const ScnLock hold;
    node.SetElements(entry.id, string ? string->str : nullptr, string ? string->cnt : 0);
    return kErrNone;
}

// Text is std::string or std::wstring, and the library counts in its characters. The lock spans
// both calls, so the text can't grow between measuring and copying.
template <class Text>
Text GetText(SceneElement& element, uint32_t id) {
    const ScnLock hold;
    // A negative count is taken as no text.
    Text text(size_t(std::max(element.GetElements(id, nullptr), 0)), 0);
    if (!text.empty()) element.GetElements(id, text.data());
    return text;
}
// length is in characters of the text's own width, not in bytes.
int32_t SetText(SceneElement& element, uint32_t id, const void* text, size_t length) {
    const ScnLock hold;
    return element.SetElements(id, length ? text : nullptr, int32_t(length));
}

// Matrices and heights.

MgErr ReadMatrix(SceneElement& element, const PropEntry& entry) {
    UHandle* const array = SceneArrayOf(entry, 2, sizeof(float));
    if (!array) return kErrBadArg;
    const ScnLock hold;
    const ScnOwned<SceneMatrix> matrix(element.GetMatrix(entry.id));
    const MgErr err = SceneMatrixToArray(array, matrix.get());
    // The missing matrix of a texture is an error; for other elements the result of
    // SceneMatrixToArray stands. An id below kTextureIds wraps and so counts as another element's.
    return !matrix && entry.id - kTextureIds < kIdsOfClass ? MgErr{kErrNoMemory} : err;
}
MgErr WriteMatrix(SceneElement& element, const PropEntry& entry) {
    const UHandle* const array = SceneArrayOf(entry, 2, sizeof(float));
    if (!array) return kErrBadArg;
    ScnOwned<SceneMatrix> matrix;
    // Refuses anything but 4 x 4 before the element is touched.
    if (const MgErr err = ScnMatrixFromArray(*array, &matrix)) return err;
    const ScnLock hold;
    // The matrix still belongs to this function, which disposes of it on return.
    element.SetMatrix(entry.id, *matrix);
    return kErrNone;
}

// How an array of two dimensions lies in memory: two sizes, then rows * columns elements, for
// which elements[1] stands.
struct HeightArray {
    int32_t rows, columns;
    float elements[1];
};
MgErr ReadHeights(const SceneHeightField& field, const PropEntry& entry) {
    UHandle* const array = SceneArrayOf(entry, 2, sizeof(float));
    if (!array) return kErrBadArg;
    const ScnLock hold;
    const int32_t rows = field.GetRows(), columns = field.GetColumns();
    // Negative sizes mean failure, whereas a zero in either direction is an empty array.
    if (rows < 0 || columns < 0) return kErrNoMemory;
    if (!rows || !columns) {
        Empty(array);
        return kErrNone;
    }
    // Multiplied in 64 bits, as two large I32 could overflow. A field of 3 x 4 has 12 heights and
    // needs 8 + 48 = 56 bytes.
    const uint64_t count = uint64_t(rows) * uint64_t(columns);
    if (count > INT32_MAX) return kErrNoMemory;
    if (const MgErr err = MakeRoom(array, offsetof(HeightArray, elements) + count * sizeof(float))) return err;
    auto& out = *reinterpret_cast<HeightArray*>(**array);
    out.rows = rows;
    out.columns = columns;
    float* next = out.elements;
    for (int32_t i = 0; i < rows; i++)
        for (int32_t j = 0; j < columns; j++) *next++ = field.GetHeight(i, j);
    return kErrNone;
}
MgErr WriteHeights(SceneHeightField& field, const PropEntry& entry) {
    const UHandle* const array = SceneArrayOf(entry, 2, sizeof(float));
    if (!array) return kErrBadArg;
    const auto* const heights = *array ? reinterpret_cast<const HeightArray*>(**array) : nullptr;
    const int32_t rows = heights ? heights->rows : 0, columns = heights ? heights->columns : 0;
    // Either 0 x 0, which a null handle also means, or at least 2 x 2. Both 1 x 5 and 0 x 5 are
    // refused, and so are negative sizes.
    if ((rows || columns) && (rows <= 1 || columns <= 1)) return kErrBadHeights;
    const ScnLock hold;
    // The field must have its new size before heights are put in; if that fails, none is set.
    if (const MgErr err = ScnStatusToError(field.SetSize(rows, columns))) return err;
    // Null only when both sizes are 0, and then the loop doesn't run.
    const float* next = heights ? heights->elements : nullptr;
    for (int32_t i = 0; i < rows; i++)
        for (int32_t j = 0; j < columns; j++) field.SetHeight(i, j, *next++);
    return kErrNone;
}

// One property.

MgErr Read(SceneElement& element, const Property& property, PropEntry& entry) {
    const PropertyAccess to{entry};
    switch (property.shape) {
        case kNumber:
        case kShortWord: {
            // A kShortWord is read in full as a U32; only its writing goes through 16 bits.
            const int32_t code = property.shape == kNumber ? property.detail : int32_t{kNumU32};
            uint32_t value = 0;
            GetValue(element, entry.id, &value, uint32_t(NumTypeSize(code)));
            return Check(GiveSceneNumber(to.Value(), code, &value));
        }
        case kRecord:
            if (!HasSceneRecord(entry, property.detail)) return kErrBadArg;
            // Written straight into the program's data, which is why its size had to match first.
            GetValue(element, entry.id, entry.data, property.detail);
            return kErrNone;
        case kFlag:
        case kStrictFlag: {
            uint8_t value = 0;
            GetValue(element, entry.id, &value, sizeof value);
            return to.Give(value != 0);
        }
        case kSingles:
        case kWords:
        case kMember:
            return ReadNumbers(element, property, entry);
        case kArray: {
            // Null when the program's array has other dimensions or elements of another size than
            // the row's detail.
            UHandle* const array = SceneArrayOf(entry, 1, property.detail);
            return array ? ReadElements(element, entry.id, array, property.detail) : MgErr{kErrBadArg};
        }
        case kName:
            // The cast holds because ids of kNodeIds are admitted only by ScnNodeProperty, whose
            // element is a SceneNode. In the same way heights and images come only from their own
            // entry points.
            return AccessName(static_cast<SceneNode&>(element), entry);
        case kWideText: {
            const zd::pemso::Utf8String utf8{zd::pemso::WideString(GetText<std::wstring>(element, entry.id).c_str())};
            return to.Give(std::string(utf8.CStr(), utf8.Length()));
        }
        case kFile: {
            const std::string file = GetText<std::string>(element, entry.id);
            // No text gives a path without any parts, not one made from an empty string.
            const PathRef path = file.empty() ? PathRef(PathRef::kAbsolute) : PathRef(file, PathRefFormatUnix());
            return to.GivePath(AutoPath(path));
        }
        case kMatrix:
            return ReadMatrix(element, entry);
        case kHeights:
            return ReadHeights(static_cast<SceneHeightField&>(element), entry);
        case kImage:
            return AccessSceneImage(static_cast<SceneTexture&>(element), entry);
    }
    return kErrNotSupported;
}

// What the library says goes to *status.
MgErr WriteTo(SceneElement& element, const Property& property, PropEntry& entry, int32_t* status) {
    constexpr uint32_t kTextSize = kTextIds + 0x06;
    const PropertyAccess from{entry};
    switch (property.shape) {
        case kNumber:
        case kShortWord: {
            // The program's number is narrowed to a U16, yet the library gets all four bytes of
            // value, whose upper half is still zero.
            const int32_t code = property.shape == kNumber ? property.detail : int32_t{kNumU16};
            uint32_t value = 0;
            if (!TakeSceneNumber(from.Value(), code, &value)) return kErrBadArg;
            float size;
            std::memcpy(&size, &value, sizeof size);
            // Written this way round it refuses NaN as well as zero and negative sizes, since a
            // comparison with NaN is false. It applies to this one id; for others size is merely
            // computed.
            if (entry.id == kTextSize && !(size > 0)) return kErrBadValue;
            *status = SetValue(element, entry.id, &value,
                               property.shape == kNumber ? uint32_t(NumTypeSize(code)) : uint32_t{sizeof value});
            return kErrNone;
        }
        case kRecord:
            if (!HasSceneRecord(entry, property.detail)) return kErrBadArg;
            *status = SetValue(element, entry.id, entry.data, property.detail);
            return kErrNone;
        case kFlag:
        case kStrictFlag: {
            if (entry.type && !entry.type.IsBoolean()) return kErrBadArg;
            const uint8_t byte = *static_cast<const uint8_t*>(entry.data);
            // A byte of 2 is true for kFlag but false for kStrictFlag.
            const uint8_t value = property.shape == kStrictFlag ? byte == 1 : byte != 0;
            *status = SetValue(element, entry.id, &value, sizeof value);
            return kErrNone;
        }
        case kSingles:
        case kWords:
        case kMember:
            return WriteNumbers(element, property, entry, status);
        case kName:
            return AccessName(static_cast<SceneNode&>(element), entry);
        case kWideText: {
            const zd::pemso::WideString text = zd::pemso::Utf8String(from.TakeText().c_str()).ToWide();
            *status = SetText(element, entry.id, text.CStr(), text.Length());
            return kErrNone;
        }
        case kFile: {
            if (!from.HasPath()) return kErrBadArg;
            const Path path = *static_cast<const Path*>(entry.data);
            const PathRef file = path ? PathRef(path) : PathRef();
            // A null path, or one without parts, clears the file: SetText then passes null and
            // length 0.
            const std::string text = file.Depth() ? file.ToString(PathRefFormatUnix()) : "";
            *status = SetText(element, entry.id, text.c_str(), text.size());
            return kErrNone;
        }
        case kMatrix:
            return WriteMatrix(element, entry);
        case kHeights:
            return WriteHeights(static_cast<SceneHeightField&>(element), entry);
        case kImage:
            return AccessSceneImage(static_cast<SceneTexture&>(element), entry);
        case kArray:
            break;  // none is written
    }
    return kErrNotSupported;
}

// classes: whose properties the object has. complaint: of an id that is none of them; may be null.
MgErr AccessProperty(SceneElement& element, std::initializer_list<uint32_t> classes, const char* complaint,
                     PropEntry& entry) {
    // Three things count as unsupported: an id without a row, a write where the row says kNever,
    // and an id of a class the object doesn't have. The last keeps, say, a light's property from
    // reaching a clip plane and makes the casts in Read and WriteTo hold.
    const Property* const property = FindProperty(entry.id);
    const bool isRead = entry.flags & PropEntry::kRead;
    if (!property || (!isRead && property->write == kNever) ||
        std::ranges::find(classes, entry.id - entry.id % kIdsOfClass) == classes.end()) {
        if (complaint) DbgMsg(kDWarnInternal) << complaint;
        return kErrNotSupported;
    }
    if (!isRead && property->write == kReadOnly) return kErrReadOnly;
    if (!entry.data) return kErrBadArg;
    if (isRead) return Read(element, *property, entry);
    // Names, matrices, heights and images don't set it and answer through err alone, so it must
    // start as success.
    int32_t status = 0;
    const MgErr err = WriteTo(element, *property, entry, &status);
    // An error in the program's value comes first; then the library's status counts unless the row
    // is kQuiet.
    return err || property->write == kQuiet ? err : ScnStatusToError(status);
}

}  // namespace

// value needs room for a number of the type code. Data without a type is taken to have that type
// already; otherwise it is converted, such as a program's double to the SGL the library wants.
bool TakeSceneNumber(const QXDataPtr& from, int32_t code, void* value) {
    if (!from.data || (from.type && !from.type.IsNumeric())) return false;
    const TDImpPtr& own = GetScalarTDRByTypeCode(uint16_t(code));
    ConvertNumericByTDR(from.type ? from.type : own, from.data, own, value);
    return true;
}
bool GiveSceneNumber(const QXDataPtr& to, int32_t code, const void* value) {
    if (!to.data || (to.type && !to.type.IsNumeric())) return false;
    const TDImpPtr& own = GetScalarTDRByTypeCode(uint16_t(code));
    ConvertNumericByTDR(own, value, to.type ? to.type : own, to.data);
    return true;
}
// Data without a type has nothing to compare and passes. With one, the size must match exactly and
// be fixed, so that plain bytes can be copied.
bool HasSceneRecord(const PropEntry& value, uint32_t size) {
    return value.data && (!value.type || (value.type.DataSize() == size && value.type.IsFixedSize()));
}
// Answers the place of the handle, not the handle, so that a reader can replace it. The handle
// there may be null for an empty array.
UHandle* SceneArrayOf(const PropEntry& value, uint32_t dimensions, uint32_t elementSize) {
    const auto array = static_cast<UHandle*>(value.data);
    if (!array || !value.type) return array;
    if (!value.type.IsArray() || value.type.IsSubArray() || value.type.NumDims() != dimensions) return nullptr;
    const TDImpPtr& element = GetEltTDRFromContainer(value.type);
    const uint32_t header = dimensions * uint32_t{sizeof(int32_t)};
    // The elements must start right behind the sizes, where the readers here put them. After the 4
    // bytes of one dimension, an element aligned to 8 would start at 8 and is refused.
    const bool fits =
        element.IsFixedSize() && element.DataSize() == elementSize && element.AlignOffset(header) == header;
    return fits ? array : nullptr;
}

MgErr ScnNodeProperty(SceneNode& node, PropEntry& entry) {
    // Indexed by kind. A kind beyond the table gets kNodeIds twice and thus only what all nodes
    // have.
    constexpr uint32_t kOwn[] = {kObjectIds, kLightIds, kClipPlaneIds};
    const uint32_t kind = node.GetKind();
    const bool isRead = entry.flags & PropEntry::kRead;
    return AccessProperty(node, {kNodeIds, kind < std::size(kOwn) ? kOwn[kind] : uint32_t{kNodeIds}},
                          isRead ? "Invalid SceneNode Property! " : "Invalid SceneNode Property!", entry);
}
MgErr ScnDrawableProperty(SceneDrawable& drawable, PropEntry& entry) {
    constexpr uint32_t kOwn[] = {kMeshIds, kBoxIds, kConeIds, kCylinderIds, kSphereIds, kHeightFieldIds};
    const uint32_t kind = drawable.GetKind();
    // Texts don't have the properties of kGeometryIds that the other drawables share.
    if (kind == SceneDrawable::kText) return AccessProperty(drawable, {kTextIds}, "bad property", entry);
    return AccessProperty(drawable, {kGeometryIds, kind < std::size(kOwn) ? kOwn[kind] : uint32_t{kGeometryIds}},
                          "Invalid SceneGeometry Property", entry);
}
MgErr ScnTextureProperty(SceneTexture& texture, PropEntry& entry) {
    return AccessProperty(texture, {kTextureIds}, "Invalid SceneTexture Property", entry);
}

// The root is a reference; SceneCalls.cpp answers who reads it.
static MgErr SetRoot(SceneView& view, const PropEntry& entry) {
    // Refnum 0 takes the root away. Any other must lead to an object, and that object must be a
    // node; these two failures have different errors.
    const auto refnum = static_cast<uint32_t>(PropertyAccess{const_cast<PropEntry&>(entry)}.TakeNumber());
    const Held<ProjRef> ref = ResolveProjRef(refnum);
    if (refnum && !ref) return kErrNoObject;
    SceneNode* const node = refnum ? GetSceneNodeOfRefnum(refnum) : nullptr;
    if (refnum && !node) return kErrBadArg;
    const ScnLock hold;
    view.SetRoot(node);
    return kErrNone;
}
MgErr ScnViewProperty(SceneView* view, PropEntry& entry) {
    constexpr uint32_t kRoot = kViewIds, kFirstOfControl = 0x50F27400;
    // The index is the control's number, the value the view's: 0x50F27403 becomes kViewIds + 0x09.
    // A 0 has no counterpart, and its id is then refused as unknown.
    constexpr uint32_t kOfControl[] = {0x01, 0x02, 0, 0x09, 0x07, 0x0D};
    if (!ScnIsAvailable()) return kErrNoScenes;
    if (!view) return kErrBadArg;
    if (entry.id == kRoot) {
        if (!(entry.flags & PropEntry::kRead)) return entry.data ? SetRoot(*view, entry) : MgErr{kErrBadArg};
        DbgMsg(kDWarnInternal) << "Should handle this elsewhere";
        return kErrNotSupported;
    }
    const uint32_t index = entry.id - kFirstOfControl;
    // Only the copy gets the other id. Its data still points to the program's value, so what is
    // read arrives there.
    PropEntry own = entry;
    if (index < std::size(kOfControl) && kOfControl[index]) own.id = kViewIds + kOfControl[index];
    return AccessProperty(*view, {kViewIds}, nullptr, own);
}
