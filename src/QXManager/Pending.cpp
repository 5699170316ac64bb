// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "QXManager/qxpict.h"
#include "mgcore/DebugStream.h"

void IRecord(int32_t opcode, ...) {
    DbgMsg(kDWarn) << "IRecord: pictures are not supported; lost operation " << opcode;
}
