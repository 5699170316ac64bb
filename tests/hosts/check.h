/* Ends a function that tests something, and tells where. */
#include <stdio.h>

#define CHECK(condition)                                                \
    if (!(condition)) {                                                 \
        fprintf(stderr, "%s:%d: %s\n", __FILE__, __LINE__, #condition); \
        return 1;                                                       \
    }
