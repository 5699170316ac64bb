/* A process that forks while it uses the engine: the child can't use it, but ends as it likes. */
#include <pthread.h>
#include <stdio.h>
#include <sys/wait.h>
#include <unistd.h>

#include "qxrt/Hosts.h"

/* Two kinds of fork are tried. ForksDuringFirstStart forks while another thread is starting the
   engine, and does so 20 times with growing delays; then main forks with the engine running, and
   EndChild expects error 53 from the engine's functions. A child has only the thread that called
   fork, so waiting for any other would last until its alarm, whose signal makes the status
   nonzero. */
static int EndChild(QXClientRef client) {
    QXClientRef other = NULL;
    uint32_t version;
    alarm(20); /* it must not wait for threads that it does not have */
    return InitQXClient(&other, kGenericClient, NULL) == 53 &&
                   GetCInterfaceFunctionTable()->GetAppProperty(0, 55, &version, NULL) == 53 && !UninitQXClient(client)
               ? 0
               : 1;
}

static void* Start(void* client) {
    return InitQXClient(client, kGenericClient, NULL) ? client : NULL;
}
/* Each attempt gets a process of its own, because an engine can start for the first time only once
   in a process. The delays go from 0 to 190 microseconds to meet different moments of the start. */
static int ForksDuringFirstStart(int delayUs) {
    int status = 1;
    const pid_t process = fork();
    if (process == 0) {
        QXClientRef client = NULL, other = NULL;
        pthread_t thread;
        if (pthread_create(&thread, NULL, Start, &client)) _exit(1);
        usleep((unsigned)delayUs);
        const pid_t child = fork();
        if (child == 0) {
            alarm(5);
            const MgErr err = InitQXClient(&other, kGenericClient, NULL);
            /* The fork may have come before the start or during it, so both success and error 53
               are right. What counts is that the call returns. */
            _exit(err && err != 53);
        }
        waitpid(child, &status, 0);
        pthread_join(thread, NULL);
        _exit(status != 0);
    }
    waitpid(process, &status, 0);
    return !status;
}

int main(void) {
    QXClientRef client = NULL;
    for (int i = 0; i < 20; i++)
        if (!ForksDuringFirstStart(10 * i)) return puts("a process that was forked early waits"), 1;
    if (InitQXClient(&client, kGenericClient, NULL)) return puts("no engine"), 1;
    const pid_t child = fork();
    if (child == 0) return EndChild(client);
    int status = -1;
    waitpid(child, &status, 0);
    if (status) return printf("the child ended with %x\n", (unsigned)status), 1;
    return UninitQXClient(client) ? 1 : 0;
}
