/* The library of a kind of sessions, for tests: it opens cameras. Sessions are numbers that count up. */
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#define EXPORT __attribute__((visibility("default")))

typedef struct {
    int32_t count;
    char text[1];
} * *Text;

static char gCalls[4096];
static uint64_t gLast;

/* What was called, which is forgotten then; the next session gets the number after the given one. */
EXPORT void CamCalls(char* calls, uint64_t last) {
    strcpy(calls, gCalls);
    gCalls[0] = 0;
    if (last) gLast = last;
}

static void Note(const char* what, uint64_t session) {
    const size_t used = strlen(gCalls);
    snprintf(gCalls + used, sizeof gCalls - used, "%s %u;", what, (unsigned)session);
}

EXPORT void (*gCamOpens)(void);  /* what the test does meanwhile */
EXPORT int32_t CamOpen(Text* name, uint64_t* session) {
    const int length = name && *name ? (**name)->count : 0;
    char what[64];
    if (gCamOpens) gCamOpens();
    if (length == 6 && !memcmp((**name)->text, "broken", 6)) return 77;
    *session = ++gLast;
    snprintf(what, sizeof what, name ? "open[%.*s]" : "open", length, length ? (**name)->text : "");
    Note(what, *session);
    return 0;
}
EXPORT int32_t CamClose(uint64_t session) {
    Note("close", session);
    return 0;
}
EXPORT int32_t CamDuplicate(uint64_t session, uint64_t* copy) {
    *copy = session + 1000;
    return 0;
}
/* Nobody waits for the event any more. */
EXPORT int32_t CamForget(uint64_t refnum, uint32_t event, uint64_t argument) {
    char what[64];
    snprintf(what, sizeof what, "forget[%u, %u]", event, (unsigned)argument);
    Note(what, refnum);
    return 0;
}

/* Of a chain of classes: with the class that the leaf function found. */
EXPORT int32_t ChainOpen(Text* name, Text leafClass, Text second, uint64_t* session) {
    (void)second;
    (void)name;
    if (leafClass && (*leafClass)->count == 4 && !memcmp((*leafClass)->text, "Fail", 4) && gLast % 10 == 1) return 78;
    *session = ++gLast;
    Note("chain", *session);
    return 0;
}

/* What a session saves is its number as text. */
EXPORT int32_t CamFlatten(uint64_t session, uint32_t* size, Text data) {
    char text[24];
    *size = (uint32_t)snprintf(text, sizeof text, "%u", (unsigned)session);
    if (data) memcpy((*data)->text, text, *size);
    return 0;
}
/* In one go, with a name that is saved in place of the refnum's. The test makes the texts. */
EXPORT Text (*gCamNewText)(const char* text);
EXPORT int32_t CamFlatten3(uint64_t session, Text* data, uint32_t flags, void* context, int64_t key, Text* name) {
    char text[24];
    (void)flags;
    (void)context;
    (void)key;
    snprintf(text, sizeof text, "%u", (unsigned)session);
    *data = gCamNewText(text);
    *name = gCamNewText("the name that the library gives");
    return 0;
}
/* A live picture, which grows each time. */
EXPORT int32_t CamFlattenLive(uint64_t session, Text* data, uint32_t flags, void* context, int64_t key, Text* name) {
    static int count;
    char text[24] = "0000000000000000000000";
    (void)session;
    (void)flags;
    (void)context;
    (void)key;
    text[++count % 20] = 0;
    *data = gCamNewText(text);
    *name = gCamNewText("live");
    return 0;
}
EXPORT int32_t CamUnflatten(uint64_t* session, Text* data) {
    char text[24] = "";
    const int32_t length = (**data)->count;
    if (length > 20) return 79;
    memcpy(text, (**data)->text, (size_t)length);
    *session = (uint64_t)atoi(text) + 5000;
    return 0;
}

/* Of user data, which the test gives as numbers. Meanwhile a thread of the library may have something to do. */
EXPORT void (*gCamThread)(void);
EXPORT int32_t CamCompare(const void* a, const void* b, uint64_t context, uint32_t* bits) {
    if (gCamThread) gCamThread();
    *bits = a == b ? 0 : 2;
    return context == 1 ? 0 : 5;
}
EXPORT int32_t CamHasType(const void* refnum, uint64_t context, uint32_t* answer) {
    (void)context;
    *answer = refnum != 0;
    return 0;
}
