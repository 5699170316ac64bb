// What the engine's own resources need beside UnitAccess.
#pragma once
#include "qxrt/Execution.h"

// One that counts: an element that asks again for what it has, has it until it has released it as often.
UnitAccessRecord* NewCountingUnitAccessRecord();
// Without waiting. kUnitHadIt also needs no further release. Null stands for nobody, and finds out only.
enum UnitTrial { kUnitOfOthers, kUnitHadIt, kUnitNowHasIt };
UnitTrial TryUnit(UnitAccessRecord* record, QE* element);
bool HasUnit(UnitAccessRecord* record, const QE* element);
// Whether it had it. Null stands for who has it exclusively.
bool ReleaseUnit(UnitAccessRecord* record, const QE* element);
