/* A process that forks while it uses the engine: the child can't use it, but ends as it likes. */
#include <stdio.h>
#include <sys/wait.h>
#include <unistd.h>

#include "qxrt/Hosts.h"

static int EndChild(QXClientRef client) {
    QXClientRef other = NULL;
    uint32_t version;
    alarm(20); /* it must not wait for threads that it does not have */
    return InitQXClient(&other, kGenericClient, NULL) == 53 &&
                   GetCInterfaceFunctionTable()->GetAppProperty(0, 55, &version, NULL) == 53 && !UninitQXClient(client)
               ? 0
               : 1;
}

int main(void) {
    QXClientRef client = NULL;
    if (InitQXClient(&client, kGenericClient, NULL)) return puts("no engine"), 1;
    const pid_t child = fork();
    if (child == 0) return EndChild(client);
    int status = -1;
    waitpid(child, &status, 0);
    if (status) return printf("the child ended with %x\n", (unsigned)status), 1;
    return UninitQXClient(client) ? 1 : 0;
}
