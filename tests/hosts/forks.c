/* A process that forks while it uses the engine: the child can't use it, but ends as it likes. */
#include <stdio.h>
#include <sys/wait.h>
#include <unistd.h>

#include "qxrt/Client.h"

int main(void) {
    QXClientRef client = NULL, other = NULL;
    if (InitQXClient(&client, kGenericClient, NULL)) return puts("no engine"), 1;
    const pid_t child = fork();
    if (child == 0) {
        alarm(20); /* it must not wait for threads that it does not have */
        _exit(InitQXClient(&other, kGenericClient, NULL) == 53 && !UninitQXClient(client) ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    if (status) return printf("the child ended with %x\n", (unsigned)status), 1;
    return UninitQXClient(client) ? 1 : 0;
}
