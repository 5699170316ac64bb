/* A server of script nodes, for tests: its scripts give all outputs the sum of the inputs, unless they read "fail". */
#include <stdint.h>
#include <stdio.h>
#include <string.h>

#define EXPORT __attribute__((visibility("default")))

typedef struct {
    int32_t count;
    char text[1];
} * *Text;

static int32_t gSum, gFails;

EXPORT uint64_t qxsnInitNew(int32_t on) {
    return on ? 17 : 0;
}
EXPORT void qxsnCleanup(uint64_t instance) {
    gSum = instance == 17 ? 0 : -1;
}
EXPORT void qxsnBeginExecute(uint64_t instance) {
    (void)instance;
    gSum = 0;
}
EXPORT int32_t qxsnSetScript(uint64_t instance, Text* script) {
    gFails = *script && (**script)->count == 4 && !memcmp((**script)->text, "fail", 4);
    return instance == 17;
}
EXPORT int32_t qxsnExecute(uint64_t instance, int32_t* line, int32_t* column, char* error) {
    (void)instance;
    if (!gFails) return 1;
    *line = 3;
    *column = gSum;
    memset(error, '%', 16384); /* a text without an end */
    memcpy(error, "%s%n", 5);
    return 0;
}
EXPORT int32_t qxsnSetQarnixData(uint64_t instance, int32_t* data, const char* name, void* type) {
    (void)instance;
    gSum += *data;
    return type && strcmp(name, "refused");
}
EXPORT int32_t qxsnGetQarnixDataEx(uint64_t instance, int32_t* data, const char* name, void* type, char* error) {
    (void)instance;
    (void)name;
    *error = 0;
    *data = gSum;
    return type != 0;
}
