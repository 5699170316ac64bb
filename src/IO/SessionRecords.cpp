#include "IO/SessionRecords.h"

#include "IO/VisaTransfers.h"
#include "qxrt/Execution.h"

VISASessionRecord::VISASessionRecord() : unitAccess(nullptr), transfers(std::make_shared<VisaTransfers>()) {}
VISASessionRecord::~VISASessionRecord() {
    if (!unitAccess) return;
    SetUnitAccessActive(unitAccess, false);  // wakes waiting programs
    DisposeUnitAccessRecord(unitAccess);
}
