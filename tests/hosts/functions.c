/* A host that knows nothing but the table of functions: it starts the engine, asks the application things from a thread
 * of its own, and ends it. */
#include <pthread.h>
#include <stdio.h>
#include <string.h>

#include "qxrt/Hosts.h"

/* Main takes the table of functions, checks its version, sees that a question fails before the
   engine runs, and then starts the engine. A thread of the host's own asks the rest, and main
   joins it before it ends the engine. Both report through Expect, which prints what failed, counts
   it in gFailures and goes on, so one run shows all failures. The counter needs no lock, since the
   two threads never use it at the same time. */
static const QXHostFunctions* qx;
static int gFailures;
static void Expect(int holds, const char* what) {
    if (!holds) gFailures++, printf("%s\n", what);
}

static void* Ask(void* unused) {
    char text[256];
    /* application starts as 1, so the 0xFFFFFFFF expected below can only come from the call. */
    uint32_t application = 1, version = 0, vi = 0;
    QXHostParameter* values;
    QXHostType pane;
    LStrHandle language = NULL;
    Expect(!qx->OpenAppRef(NULL, 0, 0, &application, text) && application == 0xFFFFFFFF, "no application");
    Expect(qx->OpenAppRef("elsewhere", 3363, 100, &application, text) && *text, "no error for another machine");
    Expect(!qx->GetAppProperty(0, 99, &language, text) && language && (*language)->cnt, "no language");
    Expect(
        !qx->GetAppProperty(0, 2, &language, text) && (*language)->cnt == 8 && !memcmp((*language)->str, "22.3.1f8", 8),
        "no text of the version");
    /* The highest byte holds the two digits of 22 as hexadecimal ones, 0x22, and not the number
       22, which would be 0x16. */
    Expect(!qx->GetAppProperty(0, 55, &version, text) && version >> 24 == 0x22, "no version");
    Expect(qx->GetAppProperty(0, 64, &version, text) == 1028, "property 64 is none");
    Expect(qx->OpenVIRef(0, "/nowhere/None.vi", 0, 0, &vi, &values, &pane, text) == 7 && strstr(text, "None.vi"),
           "no error for a VI that isn't there");
    qx->DSDisposeHandle((UHandle)language);
    return unused;
}

int main(void) {
    QXClientRef client;
    pthread_t thread;
    qx = GetCInterfaceFunctionTable();
    Expect(qx->version == 49 && GetCIntVIServerFuncs()->version == 17, "other tables");
    /* client only lends its memory for an answer here; InitQXClient sets it afterwards. */
    Expect(qx->GetAppProperty(0, 55, &client, NULL) != 0, "an answer without an engine");
    if (qx->InitQXClient(&client, kGenericClient, NULL) || qx->WaitQXClientReady(client)) return puts("no engine"), 1;
    if (pthread_create(&thread, NULL, Ask, NULL)) return 1;
    pthread_join(thread, NULL);
    qx->UninitQXClient(client);
    Expect(qx->WaitQXShuttingDown(10000), "the engine doesn't end");
    return gFailures;
}
