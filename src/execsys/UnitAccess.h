// More functions for the records of UnitAccess, for the engine's own resources.
#pragma once
#include "qxrt/Execution.h"

// Makes a record that counts: an element that asks again for the resource has it until it has released it as often.
UnitAccessRecord* NewCountingUnitAccessRecord();
// Takes the resource if that needs no waiting. With kUnitHadIt it also needs no further release. element null: only
// looks whether the resource is free.
enum UnitTrial { kUnitOfOthers, kUnitHadIt, kUnitNowHasIt };
UnitTrial TryUnit(UnitAccessRecord* record, QE* element);
bool HasUnit(UnitAccessRecord* record, const QE* element);
// Releases the resource; false when the element didn't have it. element null: the element that has it exclusively.
bool ReleaseUnit(UnitAccessRecord* record, const QE* element);
