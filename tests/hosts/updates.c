/* A service that loads the library by a relative name, and leaves that folder before it starts the engine. While it
 * runs an update replaces the file. The engine starts again, and stays the only one in the process. */
#define _GNU_SOURCE /* dladdr */
#include <dlfcn.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "qxrt/Client.h"

/* Counts runs of lines that name the same file below the folder. A library has several mappings
   one after another, so 1.so, 1.so, 2.so gives 2. */
static int CountFilesInMaps(const char* folder) {
    char line[4200], last[4200] = "";
    int count = 0;
    FILE* maps = fopen("/proc/self/maps", "r");
    while (maps && fgets(line, sizeof line, maps)) {
        const char* const file = strstr(line, folder);
        if (!file || !strcmp(file, last)) continue;
        strcpy(last, file);
        count++;
    }
    if (maps) fclose(maps);
    return count;
}

static int Use(void* library, const char* folder) {
    /* Looked up through the handle, because this program is linked with the library too, and a
       direct call would reach that copy. */
    MgErr (*const init)(QXClientRef*, uint32_t, void*) =
        (MgErr(*)(QXClientRef*, uint32_t, void*))(intptr_t)dlsym(library, "InitQXClient");
    MgErr (*const uninit)(QXClientRef) = (MgErr(*)(QXClientRef))(intptr_t)dlsym(library, "UninitQXClientNoDelay");
    int32_t (*const wait)(int32_t) = (int32_t(*)(int32_t))(intptr_t)dlsym(library, "WaitQXShuttingDown");
    QXClientRef client = NULL;
    const MgErr err = init(&client, kGenericClient, NULL);
    if (err) return printf("no client: %d\n", err), 1;
    const int engines = CountFilesInMaps(folder);
    if (engines != 1) printf("%d engines\n", engines);
    /* A wrong count has only been printed so far. The client is released and the engine waited for
       before it makes the result a failure. */
    return uninit(client) || !wait(10000) || engines != 1;
}

int main(void) {
    char folder[] = "/tmp/qxrt-updates-XXXXXX", original[4096], command[13000];
    Dl_info own;
    /* The path has to be absolute before chdir, as dladdr may give the name that the library was
       loaded by. */
    if (!dladdr((void*)(intptr_t)&InitQXClient, &own) || !realpath(own.dli_fname, original)) return 1;
    if (!mkdtemp(folder) || chdir(folder)) return 1;
    snprintf(command, sizeof command, "cp '%s' 1.so && ln -s 1.so engine.so && ln -s \"$(dirname '%s')/standins\" .",
             original, original);
    int failed = system(command);
    void* const library = failed ? NULL : dlopen("./engine.so", RTLD_NOW);
    if (!library || chdir("/")) failed = 1;
    if (!failed) failed = Use(library, folder);
    /* The link moves to 2.so before 1.so goes. The handle stays the one from the first dlopen, so
       the second round runs code whose file has no name any more. */
    snprintf(command, sizeof command, "cd %s && cp 1.so 2.so && ln -sfn 2.so engine.so && rm 1.so", folder);
    if (!failed) failed = system(command) || Use(library, folder);
    snprintf(command, sizeof command, "rm -r %s", folder);
    /* The folder goes even when a step has failed. */
    return system(command) || failed;
}
