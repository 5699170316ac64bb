/* A host that becomes a service while the engine runs: it closes all descriptors, and opens files of its own. The
 * engine goes on, lets those files alone, and ends when it is asked to. */
#include <stdio.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include "qxrt/Client.h"
#include "qxrt/Hosts.h"

enum { kFiles = 6, kDescriptors = 1024 };

int main(void) {
    const QXHostFunctions* const qx = GetCInterfaceFunctionTable();
    int files[kFiles], failed = 0;
    uint32_t version = 0;
    char text[256];
    QXClientRef client = NULL;
    alarm(60);
    if (InitQXClient(&client, kGenericClient, NULL)) return 1;
    for (int i = STDERR_FILENO + 1; i < kDescriptors; i++) close(i);
    for (int i = 0; i < kFiles; i++) {
        char name[] = "serviceXXXXXX";
        files[i] = mkstemp(name);
        unlink(name);
    }
    for (int i = 0; i < 20; i++) failed |= qx->GetAppProperty(0, 55, &version, text);
    if (failed) puts("the engine doesn't answer any more");
    failed |= UninitQXClient(client);
    if (InitQXClient(&client, kGenericClient, NULL)) { /* it waits for the end of the first one */
        puts("the engine doesn't end");
        return 1;
    }
    failed |= UninitQXClient(client);
    for (int i = 0; i < kFiles; i++) {
        struct stat info;
        if (!fstat(files[i], &info) && !info.st_size) continue;
        puts("the engine has used a file of the host's");
        failed = 1;
    }
    return failed;
}
