/* Somebody builds a VI anew while a program uses the old one. The old one runs on, and doesn't get the new one's panel.
 */
#define _XOPEN_SOURCE 700
#include <libgen.h>
#include <limits.h>

#include "check.h"
#include "display.h"
#include "qxrt/Hosts.h"

int main(int count, char** words) {
    char folder[PATH_MAX], command[3 * PATH_MAX], own[PATH_MAX], text[256] = "";
    snprintf(folder, sizeof folder, "%s/../../examples", dirname(words[0]));
    snprintf(command, sizeof command, "cp '%s/counter.vi' own.vi && cp '%s/dial.vi' new.vi", folder, folder);
    CHECK(count == 1 && !system(command) && realpath("own.vi", own));
    StartDisplay();
    const QXHostFunctions* const qx = GetCInterfaceFunctionTable();
    QXClientRef client;
    QXHostParameter* values;
    QXHostType pane;
    uint32_t vi;
    CHECK(!qx->InitQXClient(&client, kGenericClient, NULL));
    CHECK(!qx->OpenVIRef(0, own, 0, 0, &vi, &values, &pane, text));
    CHECK(!rename("new.vi", "own.vi"));
    CHECK(qx->InvokeVIMethod(vi, kQXOpenPanel, 0, NULL, text) == 1017);
    CHECK(qx->InvokeVIMethod(vi, kQXRunVI, 0, NULL, text) == 1013 && strstr(text, "has changed"));
    *(uint8_t*)values[2].value = 1; /* its button */
    values[2].kind = 0;
    CHECK(!qx->CallVI(vi, 0, NULL, text) && *(int32_t*)values[0].value == 1);
    qx->CloseVIRef(&vi);
    return qx->UninitQXClient(client);
}
