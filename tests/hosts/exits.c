/* A process that ends while its threads start the engine, ask it and let it go: it ends soon, and in order. Some panels
 * are just closing then, since the engine shows that it searches. */
#include <pthread.h>
#include <stdatomic.h>
#include <stdio.h>

#include "display.h"
#include "qxrt/Hosts.h"

static atomic_int gRounds;

static void* Use(void* unused) {
    const QXHostFunctions* const qx = GetCInterfaceFunctionTable();
    for (;;) {
        char text[256];
        uint32_t version = 0, vi = 0;
        QXClientRef client = NULL;
        const MgErr err = qx->InitQXClient(&client, kGenericClient, NULL);
        qx->GetAppProperty(0, 55, &version, text);
        qx->OpenVIRef(0, "/nowhere/None.vi", 0, 0, &vi, NULL, NULL, text);
        if (!err) qx->UninitQXClient(client);
        gRounds++;
    }
    return unused;
}

int main(void) {
    StartDisplay();
    alarm(60); /* which ends it with another code */
    for (int i = 0; i < 4; i++) {
        pthread_t thread;
        if (pthread_create(&thread, NULL, Use, NULL)) return puts("no thread"), 1;
    }
    while (gRounds < 40) usleep(1000);
    return 0;
}
