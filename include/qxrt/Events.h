/* Events of applications, VIs and controls. */
#ifndef QXRT_EVENTS_H
#define QXRT_EVENTS_H

#include "qxrt/MgTypes.h"

#ifdef __cplusplus
extern "C" {
#endif

/* What programs know an event by: an item of the enumeration "Event Type"; 0 for events that they do not get. */
QX_EXPORT void EventToEventTypeEnum(int32_t event, uint32_t* type);

#ifdef __cplusplus
}
#endif

#endif
