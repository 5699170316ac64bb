/* Notices that the user has to confirm, and questions. For the user-interface thread; other events are handled
 * meanwhile, and programs may close panels.
 *
 *     const int32_t stops = TwoButtonAlert(52, "Stop the pump?", (ConstPStr) "\4Stop", NULL, 2, 32767, 32767, NULL);
 *
 * kind says what the message is: 48 the address of an LStrHandle; 52 a text that ends with 0; 53 a PStr. A button
 * whose text is null has its usual text. Return presses the default button. h and v are the place of the alert;
 * 32767 puts it wherever it fits. */
#ifndef QXRT_ALERTS_H
#define QXRT_ALERTS_H

#include "qxrt/MgTypes.h"

QX_EXPORT void OneButtonAlert(uint32_t kind, const void* message, ConstPStr button, int32_t h, int32_t v,
                              ConstPStr title);
/* 1 for the first button; 0 for the second one, and when the alert is closed without any. */
QX_EXPORT int32_t TwoButtonAlert(uint32_t kind, const void* message, ConstPStr first, ConstPStr second,
                                 int32_t defaultButton, int32_t h, int32_t v, ConstPStr title);

#endif
