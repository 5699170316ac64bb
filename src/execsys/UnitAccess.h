// What the engine's own resources need beside UnitAccess.
#pragma once
#include "qxrt/Execution.h"

// One that counts: an element that asks again for what it has, has it until it has released it as often.
UnitAccessRecord* NewCountingUnitAccessRecord();
bool HasUnit(UnitAccessRecord* record, const QE* element);
// Whether it had it. Null stands for who has it exclusively.
bool ReleaseUnit(UnitAccessRecord* record, const QE* element);
