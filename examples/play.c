/* Opens a VI as a user does: its panel shows, and it runs until its window is closed.
 *
 * Without a display the VI is called instead, as other programs would do it, ten times with all its buttons pressed,
 * and its numbers are printed. */
#define _XOPEN_SOURCE 700 /* for realpath, also with -std=c11 */
#include <limits.h>
#include <stdio.h>
#include <stdlib.h>

#include "qxrt/Hosts.h"
#include "qxrt/Main.h"

static void PrintNumbers(const QXHostFunctions* qx, QXHostType pane, const QXHostParameter* values) {
    enum { kInt32 = 4, kDouble = 9 }; /* as GetNumberCode has them */
    QXHostType type;
    for (uint32_t i = 0; (type = qx->GetTerminalType(pane, i)); i++) {
        if (!values[i].value) continue;
        if (qx->GetNumberCode(type) == kInt32) printf("%8d", *(const int32_t*)values[i].value);
        if (qx->GetNumberCode(type) == kDouble) printf("%8.3f", *(const double*)values[i].value);
    }
    printf("\n");
}

static void PressButtons(const QXHostFunctions* qx, QXHostType pane, QXHostParameter* values) {
    enum { kBoolean = 14 };
    QXHostType type;
    for (uint32_t i = 0; (type = qx->GetTerminalType(pane, i)); i++) {
        if (!values[i].value || qx->GetNumberCode(type) != kBoolean) continue;
        *(uint8_t*)values[i].value = 1;
        values[i].kind = 0; /* it has this value, not that of its control */
    }
}

static int Call(const char* name) {
    const QXHostFunctions* const qx = GetCInterfaceFunctionTable();
    QXClientRef client = NULL;
    uint32_t vi = 0;
    QXHostParameter* values = NULL;
    QXHostType pane = NULL;
    char text[256] = "", path[PATH_MAX];
    if (!realpath(name, path)) {
        perror(name);
        return 1;
    }
    MgErr err = qx->InitQXClient(&client, kGenericClient, NULL);
    if (!err) err = qx->OpenVIRef(0, path, 0, 0, &vi, &values, &pane, text);
    for (int call = 0; call < 10 && !err; call++) {
        PressButtons(qx, pane, values);
        err = qx->CallVI(vi, 0, NULL, text);
        if (!err) PrintNumbers(qx, pane, values);
    }
    if (err) fprintf(stderr, "%s: error %d %s\n", path, err, text);
    if (vi) qx->CloseVIRef(&vi);
    if (client) qx->UninitQXClient(client);
    return err != 0;
}

int main(int count, char** words) {
    if (count != 2) {
        fprintf(stderr, "usage: %s VI\n", words[0]);
        return 2;
    }
    const char* const display = getenv("DISPLAY");
    return display && *display ? QXRTMain(words[0], count, words) != 0 : Call(words[1]);
}
