/* A host that closes the library as soon as it has released its client, while the engine's own thread still ends. This
 * program has the library from its start, so it loads a copy. That can't start as long as it lies there alone. */
#define _GNU_SOURCE
#include <dlfcn.h>
#include <sched.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include "qxrt/Client.h"

static int FindInMaps(const char* name, char* path) { /* path: room for 4096 bytes, or null */
    char line[4200];
    int found = 0;
    FILE* maps = fopen("/proc/self/maps", "r");
    while (!found && maps && fgets(line, sizeof line, maps)) {
        const char* const start = strchr(line, '/');
        found = start && strstr(start, name);
        if (found && path) snprintf(path, 4096, "%.*s", (int)strcspn(start, "\n"), start);
    }
    if (maps) fclose(maps);
    return found;
}

static int HasMemoryForCode(void) {
    char line[4200];
    int found = 0;
    FILE* maps = fopen("/proc/self/maps", "r");
    while (!found && maps && fgets(line, sizeof line, maps)) found = strstr(line, " rwxp ") != NULL;
    if (maps) fclose(maps);
    return found;
}

typedef int32_t (*Init)(QXClientRef*, uint32_t, void*);

/* Libraries that the process loads go before it does, and the engine's objects with them. */
static Init gLast;
static __attribute__((destructor)) void InitAfterTheEnd(void) {
    QXClientRef client;
    if (gLast && gLast(&client, kGenericClient, NULL) != 43) _exit(2);
}

static int Use(const char* copy, int32_t expected) {
    void* const library = dlopen(copy, RTLD_NOW);
    if (!library) return puts(dlerror()), 1;
    const Init init = (Init)(intptr_t)dlsym(library, "InitQXClient");
    int32_t (*const uninit)(QXClientRef) = (int32_t(*)(QXClientRef))(intptr_t)dlsym(library, "UninitQXClient");
    QXClientRef client = NULL;
    const int32_t err = init(&client, kGenericClient, NULL);
    if (err != expected) return printf("no client: %d\n", err), 1;
    if (!err && uninit(client)) return puts("not released"), 1;
    return dlclose(library);
}

/* As scripts do it that just end: their run time closes the library, and the process waits for the engine in it. */
static int EndsAfterItHasClosedIt(const char* copy) {
    dlclose(dlopen(NULL, RTLD_NOW)); /* waits for the engine's last thread, which may hold the loader's lock still */
    const pid_t child = fork();
    if (child == 0) {
        const struct sched_param none = {0};
        QXClientRef client;
        cpu_set_t one;
        CPU_ZERO(&one);
        CPU_SET(sched_getcpu(), &one);
        sched_setaffinity(0, sizeof one, &one);
        void* const library = dlopen(copy, RTLD_NOW);
        if (!library || ((Init)(intptr_t)dlsym(library, "InitQXClient"))(&client, kGenericClient, NULL)) _exit(1);
        sched_setscheduler(0, SCHED_BATCH, &none); /* the engine's thread has gone before this one goes on */
        exit(dlclose(library));
    }
    int status = 1;
    waitpid(child, &status, 0);
    return !status;
}

int main(void) {
    InitUIThreadClient();
    char original[4096], folder[] = "/tmp/qxrt-unload-XXXXXX", command[13000];
    if (!FindInMaps("/libqxrt.so", original) || !mkdtemp(folder)) return puts("no library"), 1;
    snprintf(command, sizeof command, "cp '%s' %s/copy.so", original, folder);
    int failed = system(command);
    snprintf(command, sizeof command, "%s/copy.so", folder);
    if (!failed) failed = Use(command, kErrNotFound);
    snprintf(command, sizeof command, "ln -s \"$(dirname '%s')/standins\" %s/standins", original, folder);
    if (!failed) failed = system(command);
    snprintf(command, sizeof command, "%s/copy.so", folder);
    for (int i = 0; i < 3 && !failed; i++) {
        failed = Use(command, kErrNone);
        for (int waited = 0; !failed && FindInMaps("/copy.so", NULL); waited++) {
            if (waited == 1000) failed = puts("the library stays in memory");
            usleep(10000);
        }
        if (!failed && HasMemoryForCode()) failed = puts("memory for code stays");
    }
    for (int i = 0; i < 5 && !failed; i++)
        if (!EndsAfterItHasClosedIt(command)) failed = puts("a host that closes the library doesn't end well");
    void* const last = dlopen(command, RTLD_NOW);
    if (last) gLast = (Init)(intptr_t)dlsym(last, "InitQXClient");
    snprintf(command, sizeof command, "rm -r %s", folder);
    return system(command) || failed;
}
