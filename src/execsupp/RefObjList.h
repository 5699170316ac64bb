// The lists of refnum objects: one for VISA and IVI names, and one for each class of user-defined refnums. Each is in
// order, has a mutex, and gives out cookies for its objects, which end with them.
//
// The mutex of the table of lists is taken after that of a list, and never before it.
#pragma once
#include "execsupp/RefObject.h"
#include "mgcore/CookieManager.h"
#include "mgcore/Sorting.h"
#include "mgcore/ThMutex.h"

constexpr uint64_t kDefaultRefObjOwner = 0;
constexpr int32_t kDefaultRefObjList = -1;  // the index of the list for VISA and IVI

struct RefObjList {
    int32_t index = 0;              // as in cookies
    LStrHandle className = nullptr;  // null in the default list
    ThReaderWriterMutex mutex = nullptr;  // guards what follows, and the objects
    HObjListHandle objects = nullptr;
    CookieJar<RefObject*> jar;
    bool searchesAll = false;    // the objects are in no order
    bool caseSensitive = false;  // like that of the first object
};

MgErr InitRefObjList(bool useMutexOptimizations);  // gives the setting's default; the second call does nothing
void UnInitRefObjList();                           // disposes of all objects; nobody may use them any more
bool IsRefObjListInitialised();
bool RTUseMutexOptimizations();
class IServiceObject;
IServiceObject* GetRefObjListService();

RefObjList* GetRefObjList(int32_t kind, LStrHandle className, bool create);  // null when there is none
ThReaderWriterMutex GetRefObjMutex(int32_t listIndex);                       // null when there is none
void SetRefObjListCaseSensitivity(int32_t listIndex, bool caseSensitive);    // for the list of a class
void SetRefObjListLinearSearch(int32_t listIndex);

// Holds the mutex of an object's list, so that it stays alive; false when the object is not alive and listed.
class RefObjHold {
public:
    explicit RefObjHold(const RefObject* object);
    ~RefObjHold();
    RefObjHold(const RefObjHold&) = delete;
    RefObjHold& operator=(const RefObjHold&) = delete;
    explicit operator bool() const { return m_mutex != nullptr; }

private:
    ThReaderWriterMutex m_mutex;
};

// The order of objects in lists; 0 for two objects that are the same. Unnamed ones come first and equal none.
int32_t RefObjCompare(const RefObject* a, const RefObject* b);

// An object stays while the caller holds its list's mutex. lock: the function takes the mutex; else the caller holds
// it.
RefObject* RefObjCookieToRefObj(const RefObjCookie& cookie);
bool RefObjCookieToListPosition(const RefObjCookie& cookie, bool lock, RefObject** object, int32_t* position);
inline bool IsNullRefObjCookie(const RefObjCookie& cookie) { return !cookie.refListVectorIndex && !cookie.cookie; }
inline void ClearRefObjCookie(RefObjCookie* cookie) { *cookie = {}; }
bool IsValidRefObj(const RefObject* object);  // alive and listed

// Finds the listed object that equals the given one. When there is none the given object is listed.
MgErr FindOrAddRefObj(RefObject* object, RefObject** out, bool lock);
// These find objects by name. created may be null. caseFlag: kCaseOfClass, 1 or 0.
MgErr FindOrAddRefObjForTD(const LStr* name, RefObject** out, const TDImpPtr& type, bool allowEmpty, bool lock,
                           bool* created, uint64_t owner, int32_t caseFlag);
MgErr FindOrAddRefObjEx(const LStr* name, RefObject** out, const TDImpPtr& type, bool lock, bool* created,
                        uint64_t owner, int32_t caseFlag);
MgErr FindOrAddRefObjCookieEx(const LStr* name, RefObjCookie* out, const TDImpPtr& type, bool* created, uint64_t owner,
                              int32_t caseFlag);
MgErr FindRefObjTDR(const LStr* name, RefObject** out, const TDImpPtr& type, uint64_t owner);
MgErr FindRefObjCookieTDR(const LStr* name, RefObjCookie* out, const TDImpPtr& type, uint64_t owner);
MgErr FindRefObjCookie(const LStr* name, RefObjCookie* out, const DSTM* types, uint32_t index);
// Finds the object that has an open session; the flags say where to look. Without such an object, serial becomes a
// number that no other call gets.
RefObject* FindRefObjBySession(uint64_t session, bool visa, bool ivi, bool userDefined, LStrHandle className,
                               uint32_t* serial);

void RefObjDisposeByCookie(RefObjCookie cookie);  // takes the object from its list, whose mutex the caller holds
void FreeRefObj(UserDefinedRefObject* object, bool lock,
                bool dispose);  // true: disposes of a duplicate; else the object can be used again
// These replace the object by a copy with a generation of its own. Objects of other classes than variables stay.
MgErr DuplicateRefObjByCookie(RefObjCookie* cookie);
MgErr DuplicateRefObj(RefObject** object);
MgErr FindOrAddStampedRefObj(UserDefinedRefObject* object, RefObject** out);

int32_t GetDefaultListCount();
RefObject* GetDefaultListRefObjAt(int32_t position);
