// Windows do not bring their menus up to date yet, so whoever asks them goes on as if they had.
#include "menus/MenusPriv.h"

int32_t AnswerToMenuInit(int32_t) {
    return 1;
}
