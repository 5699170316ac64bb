/* Hosts that run out of memory somewhere between the start of the engine and its end: for a moment or a while.
 * They get errors, or what they asked for; none is ended or waits for ever. */
#include <stdatomic.h>
#include <stddef.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include "qxrt/Hosts.h"

enum { kPoints = 45, kApart = 251 /* allocations; a run has some 11000 */ };

extern void* __libc_malloc(size_t size);
extern void* __libc_calloc(size_t count, size_t size);
extern void* __libc_realloc(void* block, size_t size);

static atomic_long gAllocations;
static long gFirst = -1, gLast; /* those that fail */

static int Fails(void) {
    const long number = gAllocations++;
    return gFirst >= 0 && number >= gFirst && number <= gLast;
}
void* malloc(size_t size) {
    return Fails() ? NULL : __libc_malloc(size);
}
void* calloc(size_t count, size_t size) {
    return Fails() ? NULL : __libc_calloc(count, size);
}
void* realloc(void* block, size_t size) {
    return Fails() ? NULL : __libc_realloc(block, size);
}

static void Use(void) {
    const QXHostFunctions* const qx = GetCInterfaceFunctionTable();
    char text[256];
    uint32_t version = 0, vi = 0;
    QXClientRef client = NULL;
    if (qx->InitQXClient(&client, kGenericClient, NULL)) return;
    qx->GetAppProperty(0, 55, &version, text);
    qx->OpenVIRef(0, "/nowhere/None.vi", 0, 0, &vi, NULL, NULL, text);
    qx->UninitQXClient(client);
}

static int RunWithout(long first, long count) {
    const pid_t child = fork();
    if (child == 0) {
        alarm(60);
        if (!freopen("/dev/null", "w", stderr)) _exit(1);
        gFirst = gAllocations + first;
        gLast = gFirst + count - 1;
        Use();
        _exit(0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    if (status) printf("without %ld allocations after %ld it ended with %x\n", count, first, (unsigned)status);
    return status;
}

int main(void) {
    int failed = 0;
    for (long i = 0; i < kPoints; i++) failed |= RunWithout(i * kApart, i % 3 == 0 ? 1 : i % 3 == 1 ? 40 : 400);
    return failed != 0;
}
