/* Keys for external code, for the user-interface thread only.
 *
 *     int32_t OnKey(const KeyboardHookRecord* key, uint32_t reference) { return key->character == 'q'; }
 *     SetKeyboardHandlerProc(1, OnKey, 1, 0); // panels get no "q" any more
 */
#ifndef QXRT_KEYBOARDHOOK_H
#define QXRT_KEYBOARDHOOK_H

#include "qxrt/Windows.h"

typedef struct {
    int32_t what; /* 6: a key was pressed; 7: it is held down and repeats */
    WindHandle window;
    PackedPoint where, globalWhere;
    uint32_t modifiers;
    uint32_t character;
    uint16_t virtualKey, scanCode;
} KeyboardHookRecord;
typedef int32_t (*KeyboardHandlerProc)(const KeyboardHookRecord* key,
                                       uint32_t reference); /* a result other than 0: the key has been handled */

/* Operation 1 installs the handler; 1 when there is one already, which stays. Operation 0 removes it; 1 when there
 * was none. In mode 0 the handler gets the keys that panels don't handle, and modifiers such as Shift and Control;
 * in other modes it gets every key before the panel does. */
QX_EXPORT int32_t SetKeyboardHandlerProc(int32_t operation, KeyboardHandlerProc handler, int32_t mode,
                                         uint32_t reference);

#endif
