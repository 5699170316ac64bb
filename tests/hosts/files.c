/* Paths and files as a host uses them. */
#define _GNU_SOURCE
#include <dirent.h>
#include <pthread.h>
#include <sched.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "check.h"
#include "qxrt/Client.h"
#include "qxrt/Files.h"

static int UseFiles(void) {
    QXClientRef client = NULL;
    CHECK(InitQXClient(&client, kGenericClient, NULL) == kErrNone);

    const char* temporary = getenv("TMPDIR");
    Path folder = NULL, file = NULL;
    CHECK(FFileSystemCStrToPath(temporary ? temporary : "/tmp", &folder) == kErrNone);
    CHECK(FAppendName(folder, (ConstPStr) "\10qxrtHost") == kErrNone);
    CHECK(FCreateFolderChain(folder) == kErrNone && FExists(folder) == 2);
    file = folder;
    CHECK(FPathToPath(&file) == kErrNone && FAppendName(file, (ConstPStr) "\4text") == kErrNone);

    File stream;
    uint64_t size;
    CHECK(FCreateAlways(&stream, file, 0600, kOpenReadWrite, kDenyReadWrite, NULL) == kErrNone);
    CHECK(FPrintf(stream, "%d files\n", 3) == 8);
    CHECK(FGetEOF64(stream, &size) == kErrNone && size == 8);
    CHECK(FMClose(stream) == kErrNone);

    UHandle text = PathToCString(file);
    CHECK(text && strstr((const char*)*text, "/qxrtHost/text"));
    CHECK(FRemove(file) == kErrNone && FRemove(folder) == kErrNone && FExists(folder) == 0);
    FDestroyPath(&file);
    FDestroyPath(&folder);
    CHECK(UninitQXClient(client) == kErrNone);
    return 0;
}

/* How many processors the engine's thread for files may use. */
static int CountProcessors(void) {
    char name[300], text[20];
    cpu_set_t processors;
    CPU_ZERO(&processors);
    DIR* const threads = opendir("/proc/self/task");
    for (const struct dirent* thread; threads && (thread = readdir(threads));) {
        snprintf(name, sizeof name, "/proc/self/task/%s/comm", thread->d_name);
        FILE* const file = fopen(name, "r");
        if (file && fgets(text, sizeof text, file) && !strcmp(text, "QX_Files\n"))
            sched_getaffinity(atoi(thread->d_name), sizeof processors, &processors);
        if (file) fclose(file);
    }
    if (threads) closedir(threads);
    return CPU_COUNT(&processors);
}

static void* UseFilesOnOneProcessor(void* failed) {
    cpu_set_t all, one;
    CPU_ZERO(&one);
    sched_getaffinity(0, sizeof all, &all);
    for (int i = 0; !CPU_COUNT(&one); i++)
        if (CPU_ISSET(i, &all)) CPU_SET(i, &one);
    sched_setaffinity(0, sizeof one, &one);
    return UseFiles() ? failed : NULL;
}

int main(void) {
    void* failed = NULL;
    cpu_set_t all;
    pthread_t critical;
    CHECK(!pthread_create(&critical, NULL, UseFilesOnOneProcessor, &failed) && !pthread_join(critical, &failed));
    CHECK(!failed && !sched_getaffinity(0, sizeof all, &all));
    for (int i = 0; CountProcessors() != CPU_COUNT(&all); i++, usleep(1000)) CHECK(i < 20000);
    return UseFiles(); /* the engine starts again after its end */
}
