/*
 * Writes a control's panel value into its program's data space, then broadcasts that the value has
 * changed. The reply path through DCOCheckReply also raises the value change on the control
 * itself, while GiveValueAhead does just the write and the broadcast.
 */
#include "heapobjs/GiveToProgram.h"

#include "execsys/DataSpace.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/ObjectQueries.h"
#include "qxrt/PanelData.h"
#include "vi/Notifications.h"
#include "vi/VI.h"

void GiveToProgram(FPDCO* controller) {
    const DataSpace* const program = GetPanelDataSpace(controller->heap);
    const int32_t index = controller->GetDCOIndex();
    void* const value = controller->DataPtr(controller->ddo, kDataWritten);
    if (!program || index < 0 || !value) return;
    // The write comes before the broadcast, so a receiver that reads the control at once finds the
    // new value.
    WriteDCOTransferData(program->Header(), index, value, kWriteFromPanel, nullptr, nullptr, false);
    BroadcastNotification(VINotificationEvent(kDCOOperateValueChanged, program->Header()->vi, uint32_t(index), true));
}
void GiveValueAhead(BasicObject* control) {
    BasicObject* const controller = FindDCOOwner(control);
    if (ObjIsKindOf(controller, kFPDCOClass)) GiveToProgram(static_cast<FPDCO*>(controller));
}
static void TellProgram(FPDCO* controller) {
    GiveToProgram(controller);
    if (controller->ddo) RaiseValueChange(controller->ddo);
}
uint32_t DCOCheckReply(BasicObject* controller, uint32_t reply) {
    // kReplyValueSent marks a value that was already given, which mustn't be given twice. The bit
    // is cleared below, so callers don't see it.
    if (reply & kReplyValueChanged && !(reply & kReplyValueSent) && ObjClassId(controller) == kFPDCOClass)
        TellProgram(static_cast<FPDCO*>(controller));
    return reply & ~uint32_t{kReplyValueSent};
}
