/* A host that ends without a word to the engine, whose programs may be calling a library: its objects go later. */
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

#include "qxrt/ExternalCode.h"
#include "qxrt/Hosts.h"

static void EndObjects(void) { /* made while the library was loaded, as its own are */
    uint32_t version;
    if (GetCInterfaceFunctionTable()->GetAppProperty(0, 55, &version, NULL)) return;
    puts("the engine still runs");
    fflush(stdout);
    _exit(1);
}

int main(void) {
    QXClientRef client;
    ExtLib_t* library;
    const QXHostFunctions* const qx = GetCInterfaceFunctionTable();
    if (qx->InitQXClient(&client, kGenericClient, NULL) || qx->WaitQXClientReady(client)) return puts("no engine"), 1;
    if (atexit(EndObjects)) return 1;
    if (LoadExternalLib("libanl.so.1", &library, NULL)) return puts("no library"), 1;
    return 0;
}
