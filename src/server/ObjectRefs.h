// References to the objects of panels, by which programs know them. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class BasicObject;
class QXObjRef;
class VirtualInstrument;

// A reference to the object, with the rights of the one that the request came through, which may be null. subType and
// index say which part of a graph or a list is meant; 0 and -1: the object itself.
MgErr GetObjRefnum(BasicObject* object, int32_t subType, int32_t index, uint32_t classId, const QXObjRef* through,
                   uint32_t* refnum);
BasicObject* ObjectOfRefnum(uint32_t refnum);  // null when it has gone, and for a part that is none itself
int32_t SubKindOfRef(const QXObjRef* ref);     // of the object that it names, as GetQXObjClass takes it; 0 for null
int32_t SubIndexOfRef(const QXObjRef* ref);    // which plot, cursor or the like; -1: the object itself
void ReleaseRefsOfObject(const BasicObject* object);  // which is being disposed of: another one may get its UID
MgErr GetRefOfVI(VirtualInstrument* vi, const QXObjRef* through, uint32_t* refnum);
