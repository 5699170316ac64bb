/* A process that ends while the engine's thread is in a function of the host that never comes back, as run times of
 * languages have it: they hold the threads that call them from then on. */
#include <pthread.h>
#include <stdatomic.h>
#include <stdio.h>
#include <unistd.h>

#include "qxrt/Hosts.h"

static atomic_int gIsHeld;

static void Hold(uint64_t word1, uint64_t word2, uint64_t word3, uint64_t word4) {
    (void)word1, (void)word2, (void)word3, (void)word4;
    gIsHeld = 1;
    for (;;) pause();
}
static void* Call(void* unused) {
    GetCInterfaceFunctionTable()->CallInUIThread(0, Hold, 0, 0, 0);
    return unused;
}

int main(void) {
    QXClientRef client;
    pthread_t thread;
    if (InitQXClient(&client, kGenericClient, NULL)) return puts("no engine"), 1;
    if (pthread_create(&thread, NULL, Call, NULL)) return puts("no thread"), 1;
    while (!gIsHeld) usleep(1000);
    alarm(8); /* seconds, which end it with another code */
    return 0;
}
