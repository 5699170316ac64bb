/* Processes that end while a driver's thread goes on writing its news into a text of the engine's: none of them
 * crashes. */
#include <pthread.h>
#include <stdatomic.h>
#include <stdio.h>
#include <sys/wait.h>
#include <unistd.h>

#include "qxrt/Client.h"
#include "qxrt/MemoryManager.h"

static atomic_int gTurns;

static void* Drive(void* unused) {
    const UHandle text = DSNewHandle(100);
    for (;; gTurns++) {
        DSSetHandleSize(text, 100 + (size_t)gTurns % 300);
        (*text)[50] = 1;
        usleep(100);
    }
    return unused;
}

static int LiveAndEnd(void) {
    QXClientRef client = NULL;
    pthread_t thread;
    alarm(60);
    if (InitQXClient(&client, kGenericClient, NULL) || pthread_create(&thread, NULL, Drive, NULL)) return 1;
    while (gTurns < 100) usleep(100);
    return 0;
}

int main(void) {
    enum { kProcesses = 5 };
    int failed = 0;
    for (int i = 0; i < kProcesses; i++)
        if (!fork()) return LiveAndEnd();
    for (int i = 0, status; i < kProcesses; i++) failed += wait(&status) < 0 || status;
    if (failed) printf("%d of %d processes didn't end well\n", failed, kProcesses);
    return failed != 0;
}
