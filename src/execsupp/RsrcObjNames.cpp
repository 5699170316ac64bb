/*
 * Copies, measures, hands out and compares the names of the objects behind refnums, and finds
 * objects by name. A refnum comes as a pointer to an object, as a cookie or as raw data of a type;
 * the ObjectOf overloads reduce these to an object pointer, null if there is none. The object is
 * then put under a RefObjHold, and its name is read only if the hold succeeded. The comparisons
 * end in one function on string views, where a missing name counts as empty text.
 */
#include "execsupp/RsrcObjNames.h"

#include <algorithm>
#include <cstring>

#include "execsupp/TextResults.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"
#include "qxrt/Errors.h"
#include "tdcore/Above.h"
#include "tdcore/LoadValue.h"
#include "tdcore/QXData.h"

constexpr int64_t kLStrHeader = sizeof(int32_t);

// Gives the object's own handle and not a copy, so it may be used only as long as the caller's
// hold lasts. An empty string gives null just as a missing one does, which spares callers a test
// of the length.
LStrHandle GetRefObjName(const RefObject* object, bool excludeUnnamed) {
    if (!object->name || !(*object->name)->cnt || (excludeUnnamed && IsUnnamedRefObj(object))) return nullptr;
    return object->name;
}

ThReaderWriterMutex GetRefObjListMutex(const RefObject* object) {
    // An object with an index finds its mutex by that. Otherwise the list is looked up by kind,
    // and for user-defined objects by class name too; without such a list the result is null.
    if (object->cookie.refListVectorIndex) return GetRefObjMutex(object->cookie.refListVectorIndex);
    const UserDefinedRefObject* const sessions = AsUserDefinedRefObject(object);
    const RefObjList* const list = GetRefObjList(object->kind, sessions ? sessions->className : nullptr, false);
    return list ? list->mutex : nullptr;
}

// Null stands for a missing refnum as well as a zero cookie. The functions below may pass it to
// RefObjHold, and touch the object only if the hold is true.
static RefObject* ObjectOf(RefObject* const* refnum) { return refnum ? *refnum : nullptr; }
static RefObject* ObjectOf(const RefObjCookie* refnum) {
    return refnum && refnum->cookie ? RefObjCookieToRefObj(*refnum) : nullptr;
}

MgErr CopyRefObjName(RefObject* const* refnum, LStrHandle* name, uint32_t maxLength, bool excludeUnnamed) {
    if (!refnum || !name) return kErrBadArg;
    const RefObjHold hold(*refnum);
    const LStrHandle text = hold ? GetRefObjName(*refnum, excludeUnnamed) : nullptr;
    // Without a name the string is disposed of, so that no earlier text is taken for the name.
    if (!text) return DSDisposeHandleVar(reinterpret_cast<UHandle*>(name));
    // This test must precede the mask: 0xFFFFFFFF has the top bit set and would otherwise be taken
    // for a length of 0x7FFFFFFF bytes.
    if (maxLength == kWholeRefObjName) return LStrFromPtr(name, (*text)->cnt, (*text)->str);
    const auto limit = static_cast<int32_t>(maxLength & 0x7FFFFFFF);
    // For 0x80000010 the limit is 16, and a string handle of at least 20 bytes, count included, is
    // filled in place. Otherwise the name is cut: with a limit of 16, a name of 20 bytes gives its
    // first 16.
    if (limit && *name && DSGetHandleSize(reinterpret_cast<UHandle>(*name)) >= int64_t{limit} + kLStrHeader)
        return CopyBndFixString(text, name,
                                static_cast<int32_t>(maxLength));  // a string of a bounded type keeps its room
    return LStrFromPtr(name, std::min((*text)->cnt, limit), (*text)->str);
}
MgErr CopyRsrcObjNameToStr(RefObject* const* refnum, LStrHandle* name, uint32_t maxLength) {
    return CopyRefObjName(refnum, name, maxLength, false);
}
MgErr CopyRefObjNameToStr(const RefObjCookie* refnum, LStrHandle* name, uint32_t maxLength, int32_t excludeUnnamed) {
    if (!refnum || !name) return kErrBadArg;
    RefObject* const object = ObjectOf(refnum);
    // A cookie without an object is no error and leaves the string alone, whereas CopyRefObjName
    // disposes of the string when it gets a null object.
    return object ? CopyRefObjName(&object, name, maxLength, excludeUnnamed != 0) : MgErr{kErrNone};
}

// The hold ends on return, so the name may have changed by the time a caller copies it; the length
// is good for an estimate only.
static uint32_t NameLength(const RefObject* object, bool countUnnamed) {
    if (!object) return 0;
    const RefObjHold hold(object);
    const LStrHandle name = hold ? GetRefObjName(object, !countUnnamed) : nullptr;
    return name ? static_cast<uint32_t>((*name)->cnt) : 0;
}
uint32_t RefObjNameLength(RefObject* const* refnum, bool countUnnamed) {
    return NameLength(ObjectOf(refnum), countUnnamed);
}
uint32_t RefObjNameLengthByCookie(const RefObjCookie* refnum, bool countUnnamed) {
    return NameLength(ObjectOf(refnum), countUnnamed);
}

void PutRefObjName(const RefObject* object, RefObjNameReceiver receive, void* receiver) {
    const RefObjHold hold(object);
    // The receiver runs while the hold lasts, and is called with null too when there is no name to
    // give.
    receive(receiver, hold ? GetRefObjName(object, true) : nullptr);
}

// Comparing.

static int32_t Compare(std::string_view a, std::string_view b, int32_t caseSensitive, int32_t reverse) {
    // Swapping the texts turns the order round without touching the result: "A" against "B"
    // becomes "B" against "A".
    if (reverse) std::swap(a, b);
    const auto bytes = [](std::string_view text) { return reinterpret_cast<const uint8_t*>(text.data()); };
    const auto length = [](std::string_view text) { return static_cast<int32_t>(text.size()); };
    return (caseSensitive ? PtrLenStrCmp : PtrLenStrCaseCmp)(bytes(a), length(a), bytes(b), length(b));
}
int32_t RefObjNameCompare(LStrHandle a, LStrHandle b, bool caseSensitive, bool reverse) {
    return Compare(TextOf(a), TextOf(b), caseSensitive, reverse);
}

static int32_t CompareWithText(const RefObject* object, std::string_view text, int32_t caseSensitive, int32_t reverse) {
    const RefObjHold hold(object);
    return Compare(TextOf(hold ? GetRefObjName(object, false) : nullptr), text, caseSensitive, reverse);
}

// One name is copied, since the objects may be in two lists, whose mutexes nobody takes together.
static int32_t CompareNames(RefObject* a, RefObject* b, int32_t caseSensitive, int32_t reverse) {
    // Also covers two missing refnums, which are equal.
    if (a == b) return 0;
    AutoDSHandle<LStrHandle> name;
    // The hold on b ends inside this call, before the one on a begins.
    CopyRefObjName(&b, name.Var(), kWholeRefObjName, false);
    return CompareWithText(a, TextOf(name.Get()), caseSensitive, reverse);
}

static std::string_view TextOf(const LStrHandle* text) { return TextOf(text ? *text : nullptr); }
static std::string_view TextOf(const SubStringRec* text) {
    return text ? TextOf(text->data, text->length) : std::string_view();
}

int32_t ResourceObjNameCmp(RefObject* const* a, RefObject* const* b, int32_t caseSensitive, int32_t reverse) {
    return CompareNames(ObjectOf(a), ObjectOf(b), caseSensitive, reverse);
}
int32_t ResourceObjNameStrCmp(RefObject* const* refnum, const LStrHandle* text, int32_t caseSensitive,
                              int32_t reverse) {
    return CompareWithText(ObjectOf(refnum), TextOf(text), caseSensitive, reverse);
}
int32_t ResourceObjNameSubStrCmp(RefObject* const* refnum, const SubStringRec* text, int32_t caseSensitive,
                                 int32_t reverse) {
    return CompareWithText(ObjectOf(refnum), TextOf(text), caseSensitive, reverse);
}

int32_t RefObjCookieNameCmp(const RefObjCookie* a, const RefObjCookie* b, int32_t caseSensitive, int32_t reverse) {
    return CompareNames(ObjectOf(a), ObjectOf(b), caseSensitive, reverse);
}

// Without a refnum the name differs from every text but the empty one, whatever the order.
static int32_t CompareCookie(const RefObjCookie* refnum, std::string_view text, int32_t caseSensitive,
                             int32_t reverse) {
    // Only a missing or zero cookie ends here. A cookie whose object is gone goes on as an empty
    // name, and there the order does count.
    if (!refnum || !refnum->cookie) return text.empty() ? 0 : 1;
    return CompareWithText(ObjectOf(refnum), text, caseSensitive, reverse);
}
int32_t RefObjCookieNameStrCmp(const RefObjCookie* refnum, const LStrHandle* text, int32_t caseSensitive,
                               int32_t reverse) {
    return CompareCookie(refnum, TextOf(text), caseSensitive, reverse);
}
int32_t RefObjCookieNameSubStrCmp(const RefObjCookie* refnum, const SubStringRec* text, int32_t caseSensitive,
                                  int32_t reverse) {
    return CompareCookie(refnum, TextOf(text), caseSensitive, reverse);
}

// Names of refnum values, for the classes of types.

static bool HoldsCookie(const TDImp& type) { return type.IsUDRefnum() && UDRefnumDataIsCookie(); }
static RefObject* ObjectOf(const TDImp& type, const void* value) {
    // The type decides how the bytes are read; a cookie taken for a pointer would be followed as
    // an address.
    if (!HoldsCookie(type)) return Load<RefObject*>(value);
    const auto cookie = Load<RefObjCookie>(value);
    return ObjectOf(&cookie);
}

// Counts names made up by the engine, as CopyRefnumName copies them too.
size_t RefnumNameLength(const TDImp& type, const void* value) {
    return NameLength(ObjectOf(type, value), true);
}
// A length of -1 becomes kWholeRefObjName in the cast.
MgErr CopyRefnumName(const TDImp& type, const void* value, LStrHandle* name, int32_t length) {
    const auto cookie = Load<RefObjCookie>(value);
    if (HoldsCookie(type)) return CopyRefObjNameToStr(&cookie, name, static_cast<uint32_t>(length), false);
    RefObject* const object = Load<RefObject*>(value);
    return CopyRsrcObjNameToStr(&object, name, static_cast<uint32_t>(length));
}
void WriteRefnumName(const TDImp& type, const void* value, QXDataWriter& writer) {
    const RefObject* const object = ObjectOf(type, value);
    // The hold has to last until the writer is done, since it gets the string itself and not a
    // copy.
    const RefObjHold hold(object);
    const LStrHandle name = hold ? GetRefObjName(object, false) : nullptr;
    writer.WriteLStr(name ? *name : nullptr);
}

template <class T>
static MgErr Find(MgErr (*find)(const LStr*, T*, const TDImpPtr&, uint64_t), const TDImpPtr& type, const LStr* name,
                  void* value) {
    // Starts as zeros and is stored even after an error, so a finder that sets nothing leaves a
    // null refnum in the value and not the former one.
    T found = {};
    const MgErr err = find(name, &found, type, kDefaultRefObjOwner);
    std::memcpy(value, &found, sizeof found);
    return err;
}
MgErr FindTagRefnum(const TDImpPtr& type, const LStr* name, void* value) {
    // Only a name with text needs the lists to be set up; an empty one goes on to the finder. The
    // name itself must not be null.
    if (name->cnt > 0 && !IsRefObjListInitialised()) return kErrNotSupported;
    return HoldsCookie(*type) ? Find(FindRefObjCookieTDR, type, name, value) : Find(FindRefObjTDR, type, name, value);
}
