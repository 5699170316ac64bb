/* Eight threads make, resize and free a million handles, of which the engine finds none left at its end. Handles that
 * grow step by step keep their contents, and once they are free others use their memory. With guards on, the engine
 * reports who writes past a block. */
#include <malloc.h>
#include <pthread.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/resource.h>
#include <unistd.h>

#include "qxrt/Client.h"
#include "qxrt/DebugOutput.h"
#include "qxrt/MemoryManager.h"

enum { kThreads = 8, kHandlesEach = 125000 };

static int gLeftOver = -1;
static char gDamage[256];

static void Listen(const char* file, int32_t line, int32_t severity, uint32_t hash, const char* text, void* reserved) {
    (void)file, (void)line, (void)hash, (void)reserved;
    sscanf(text, "Recovered %d Handles", &gLeftOver);
    if (strncmp(text, "Memory corruption", 17) == 0) snprintf(gDamage, sizeof gDamage, "%s", text);
    if (severity == 4) fprintf(stderr, "%s\n", text);
}

static void* MakeAndFree(void* arg) {
    const uint8_t mark = *(const uint8_t*)arg;
    UHandle* all = malloc(kHandlesEach * sizeof *all);
    size_t wrong = 0;
    for (int i = 0; i < kHandlesEach; i++) {
        all[i] = DSNewHandle(1 + i % 100);
        memset(*all[i], mark, 1 + i % 100);
    }
    for (int i = 0; i < kHandlesEach; i++) {
        wrong += DSSetHandleSize(all[i], 1 + i % 1500) != 0;
        wrong += DSGetHandleSize(all[i]) != 1 + i % 1500 || **all[i] != mark;
    }
    for (int i = 0; i < kHandlesEach; i++) wrong += DSDisposeHandle(all[i]) != 0;
    free(all);
    return (void*)wrong;
}

static size_t RunThreads(void) {
    pthread_t threads[kThreads];
    uint8_t marks[kThreads];
    size_t wrong = 0;
    for (int i = 0; i < kThreads; i++) {
        marks[i] = (uint8_t)(i + 1);
        pthread_create(&threads[i], NULL, MakeAndFree, &marks[i]);
    }
    for (int i = 0; i < kThreads; i++) {
        void* result;
        pthread_join(threads[i], &result);
        wrong += (size_t)result;
    }
    return wrong;
}

/* Three handles in turn, so that none can always grow where it lies. */
static size_t GrowInTurn(void) {
    enum { kHandles = 3, kSteps = 30000, kStep = 8 };
    UHandle all[kHandles];
    size_t wrong = 0;
    for (int i = 0; i < kHandles; i++) all[i] = DSNewHandle(0);
    for (size_t size = kStep; size <= kSteps * kStep; size += kStep) {
        for (int i = 0; i < kHandles; i++) {
            wrong += DSSetHSzClr(all[i], size) != 0 || DSGetHandleSize(all[i]) != (int64_t)size;
            const uint64_t value = size + i;
            wrong += (*all[i])[size - 1] != 0;
            memcpy(*all[i] + size - kStep, &value, kStep);
        }
    }
    for (size_t size = kSteps * kStep; size; size -= kStep) {
        for (int i = 0; i < kHandles; i++) {
            const uint64_t value = size + i;
            wrong += memcmp(*all[i] + size - kStep, &value, kStep) != 0;
            wrong += DSSetHandleSize(all[i], size - kStep) != 0 || DSGetHandleSize(all[i]) != (int64_t)(size - kStep);
        }
    }
    for (int i = 0; i < kHandles; i++) wrong += DSDisposeHandle(all[i]) != 0;
    return wrong;
}

/* As programs make texts: of all sizes, again and again. Answers the kilobytes that stay. */
static size_t MakeTexts(void) {
    const size_t before = mallinfo2().uordblks;
    for (size_t i = 0; i < 400000; i++) {
        UHandle text = DSNewHandle(4);
        if (!text || DSSetHandleSize(text, 40 + i % 900)) return SIZE_MAX;
        DSDisposeHandle(text);
    }
    return (mallinfo2().uordblks - before) / 1024;
}

/* When memory is full, arrays grow into what is kept of freed ones. */
static int GrowsWhenFull(void) {
    enum { kMB = 1 << 20, kKept = 3 };
    UHandle array = DSNewHandle(8 * kMB), kept[kKept];
    for (int i = 0; i < kKept; i++) kept[i] = DSNewHandleCache(9 * kMB);
    for (int i = 0; i < kKept; i++) DSDisposeHandleCache(kept[i]);
    unsigned long pages = 0;
    FILE* const sizes = fopen("/proc/self/statm", "r");
    const int isRead = sizes && fscanf(sizes, "%*s %*s %*s %*s %*s %lu", &pages) == 1;
    if (sizes) fclose(sizes);
    struct rlimit before, full;
    getrlimit(RLIMIT_DATA, &before);
    full = before;
    full.rlim_cur = pages * (rlim_t)sysconf(_SC_PAGESIZE) + 4 * kMB;
    setrlimit(RLIMIT_DATA, &full);
    const int grows = !DSSetHandleSize(array, 24 * kMB);
    setrlimit(RLIMIT_DATA, &before);
    DSDisposeHandle(array);
    return isRead && grows;
}

/* The engine reads the variable when it is loaded: a process of its own for the guards. */
static int RunWithGuards(const char* self) {
    setenv("QXGuardBytes", "check", 1);
    execl(self, self, "guards", (char*)NULL);
    return 1;
}

int main(int argc, char** argv) {
    QXClientRef client;
    if (InitQXClient(&client, kGenericClient, NULL)) return 1;
    SetDebugOutputProc(Listen);
    const int guards = argc > 1;
    if (guards) {
        UHandle h = DSNewHandle(100);
        (*h)[100] = 0;
        if (DSDisposeHandle(h) != kErrBadZone) return 2;
        if (!strstr(gDamage, "overrun") || !strstr(gDamage, "handle of 100 bytes")) return 3;
    } else if (MakeTexts() > 4096) {
        return 7;
    } else if (!GrowsWhenFull()) {
        return 8;
    } else if (RunThreads() || GrowInTurn()) {
        return 4;
    }
    if (UninitQXClientNoDelay(client) || !WaitQXShuttingDown(0)) return 5;
    if (gLeftOver != guards) { /* the damaged one stays */
        fprintf(stderr, "%d handles left\n", gLeftOver);
        return 6;
    }
    return guards ? 0 : RunWithGuards(argv[0]);
}
