/* A host whose threads open VIs, and ask what errors mean, while another one ends the engine, and starts it again. */
#include <pthread.h>
#include <stdatomic.h>
#include <stdio.h>
#include <string.h>

#include "qxrt/Hosts.h"

/* Four threads keep opening a VI that doesn't exist and asking for the text of error 7, while main
   starts and ends the engine up to 100 times. Main then sets gHasEnded, the flag that stops the
   threads, and joins them. A thread returns NULL if all went well and its non-null argument if an
   answer was wrong, so main only has to look for results that aren't NULL. */
static atomic_int gHasEnded;

static void* Ask(void* unused) {
    const QXHostFunctions* const qx = GetCInterfaceFunctionTable();
    while (!gHasEnded) {
        char text[256];
        uint32_t vi;
        if (!qx->OpenVIRef(0, "/nowhere/None.vi", 0, 0, &vi, NULL, NULL, text)) return puts("no error"), unused;
        qx->GetErrorText(7, text);
        /* Both texts are right, as the engine may be running or ended at the moment of the call. */
        if (!strstr(text, "not found") && !strstr(text, "has ended")) return puts(text), unused;
    }
    return NULL;
}

int main(void) {
    const QXHostFunctions* const qx = GetCInterfaceFunctionTable();
    pthread_t threads[4];
    int failed = 0;
    for (int i = 0; i < 4; i++)
        if (pthread_create(&threads[i], NULL, Ask, &gHasEnded)) return puts("no thread"), 1;
    for (int i = 0; i < 100 && !failed; i++) {
        QXClientRef client = NULL;
        failed = qx->InitQXClient(&client, kGenericClient, NULL) || qx->UninitQXClientNoDelay(client) ||
                 !qx->WaitQXShuttingDown(0);
    }
    gHasEnded = 1;
    for (int i = 0; i < 4; i++) {
        void* wrong;
        pthread_join(threads[i], &wrong);
        failed |= wrong != NULL;
    }
    return failed;
}
