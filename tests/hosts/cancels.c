/* A host that cancels its threads while they ask the engine. */
#include <pthread.h>
#include <stdio.h>
#include <unistd.h>

#include "qxrt/Hosts.h"

/* Main starts up to 200 threads that ask for property 55 again and again, and cancels each one a
   moment later. A cancelled thread's result is PTHREAD_CANCELED; only a thread whose call failed
   returns its argument, &client, and this ends the loop as a failure. */
static void* Ask(void* unused) {
    uint32_t version = 0;
    while (!GetCInterfaceFunctionTable()->GetAppProperty(0, 55, &version, NULL)) continue;
    return unused;
}

int main(void) {
    QXClientRef client;
    void* result = NULL;
    alarm(60);
    if (InitQXClient(&client, kGenericClient, NULL)) return puts("no engine"), 1;
    for (int i = 0; i < 200 && result != &client; i++) {
        pthread_t thread;
        if (pthread_create(&thread, NULL, Ask, &client)) return 1;
        /* The delay grows from 100 to 2090 microseconds, so the cancellations meet the call at
           different points. */
        usleep(100 + 10 * (unsigned)i);
        pthread_cancel(thread);
        pthread_join(thread, &result);
    }
    if (result == &client) return puts("the engine doesn't answer"), 1;
    return UninitQXClient(client);
}
