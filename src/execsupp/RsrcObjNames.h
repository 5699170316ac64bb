// The names of the resources behind I/O refnums, for compiled code and others; functions that take addresses are in the
// public header. Each function holds the mutex of the object's list.
#pragma once
#include "execsupp/RefObjList.h"

// maxLength is as in string types: kWholeRefObjName for all of it, at most so many bytes, or with the top bit exactly
// so many.
constexpr uint32_t kWholeRefObjName = 0xFFFFFFFF;

// The caller has a RefObjHold. Null for an object without a name; excludeUnnamed: also for names that the engine made
// up.
LStrHandle GetRefObjName(const RefObject* object, bool excludeUnnamed);
// The mutex of the list where the object is or belongs.
ThReaderWriterMutex GetRefObjListMutex(const RefObject* object);

MgErr CopyRefObjName(RefObject* const* refnum, LStrHandle* name, uint32_t maxLength, bool excludeUnnamed);
// Copies the name into the string, which stays as it is when no object has the cookie.
MgErr CopyRefObjNameToStr(const RefObjCookie* refnum, LStrHandle* name, uint32_t maxLength, int32_t excludeUnnamed);
uint32_t RefObjNameLength(RefObject* const* refnum, bool countUnnamed);
uint32_t RefObjNameLengthByCookie(const RefObjCookie* refnum, bool countUnnamed);
// Hands the name to a receiver, which may not keep it; null when the engine made it up.
using RefObjNameReceiver = void (*)(void* receiver, LStrHandle name);
void PutRefObjName(const RefObject* object, RefObjNameReceiver receive, void* receiver);

int32_t RefObjNameCompare(LStrHandle a, LStrHandle b, bool caseSensitive, bool reverse);
int32_t RefObjCookieNameCmp(const RefObjCookie* a, const RefObjCookie* b, int32_t caseSensitive, int32_t reverse);
int32_t RefObjCookieNameStrCmp(const RefObjCookie* refnum, const LStrHandle* text, int32_t caseSensitive,
                               int32_t reverse);
int32_t RefObjCookieNameSubStrCmp(const RefObjCookie* refnum, const SubStringRec* text, int32_t caseSensitive,
                                  int32_t reverse);
