#include "QXManager/Alert.h"

#include <cstdio>

void WAlert(ConstPStr text, int32_t) {
    fprintf(stderr, "%.*s\n", text[0], text + 1);
}
