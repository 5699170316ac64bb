/* A host that closes the library as soon as it has released its client, while the engine's own thread still ends. This
 * program has the library from its start, so it loads a copy. */
#include <dlfcn.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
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

static int Use(const char* copy) {
    void* const library = dlopen(copy, RTLD_NOW);
    if (!library) return puts(dlerror()), 1;
    int32_t (*const init)(QXClientRef*, uint32_t, void*) =
        (int32_t(*)(QXClientRef*, uint32_t, void*))(intptr_t)dlsym(library, "InitQXClient");
    int32_t (*const uninit)(QXClientRef) = (int32_t(*)(QXClientRef))(intptr_t)dlsym(library, "UninitQXClient");
    QXClientRef client = NULL;
    const int32_t err = init(&client, kGenericClient, NULL);
    if (err) return printf("no client: %d\n", err), 1;
    if (uninit(client)) return puts("not released"), 1;
    return dlclose(library);
}

int main(void) {
    InitUIThreadClient();
    char original[4096], folder[] = "/tmp/qxrt-unload-XXXXXX", command[13000];
    if (!FindInMaps("/libqxrt.so", original) || !mkdtemp(folder)) return puts("no library"), 1;
    snprintf(command, sizeof command, "cp '%s' %s/copy.so && ln -s \"$(dirname '%s')/standins\" %s/standins", original,
             folder, original, folder);
    int failed = system(command);
    snprintf(command, sizeof command, "%s/copy.so", folder);
    for (int i = 0; i < 3 && !failed; i++) {
        failed = Use(command);
        for (int waited = 0; !failed && FindInMaps("/copy.so", NULL); waited++) {
            if (waited == 1000) failed = puts("the library stays in memory");
            usleep(10000);
        }
    }
    snprintf(command, sizeof command, "rm -r %s", folder);
    return system(command) || failed;
}
