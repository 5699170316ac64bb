// How values of programs reach the library for 3-D scenes.
#pragma once
#include "heapobjs/PropCall.h"
#include "qxscene/SceneInterface.h"

// A number of the type code, in the caller's type or, when he doesn't tell it, in the library's. false: it is none.
bool TakeSceneNumber(const QXDataPtr& from, int32_t code, void* value);
bool GiveSceneNumber(const QXDataPtr& to, int32_t code, const void* value);
// The library gets a record where it lies: it must be there, have that size, and own nothing.
bool HasSceneRecord(const PropEntry& value, uint32_t size);
// One of so many dimensions, whose elements are such records. null: it isn't one.
UHandle* SceneArrayOf(const PropEntry& value, uint32_t dimensions, uint32_t elementSize);
MgErr AccessSceneImage(SceneTexture& texture, PropEntry& entry);
