/* Opens a VI as a user does: its panel shows, and it runs until its window is closed.
 *
 * Without a display the VI is called instead, as other programs would do it, ten times with all its buttons pressed,
 * and its numbers and texts are printed. */
#define _XOPEN_SOURCE 700 /* for realpath, also with -std=c11 */
#include <limits.h>
#include <stdio.h>
#include <stdlib.h>

#include "qxrt/Hosts.h"
#include "qxrt/Main.h"

enum { kInt32 = 3, kDouble = 10, kBoolean = 0x21, kText = 0x30 };
static int CodeOf(QXHostType type) { /* in the old table types are records: their size, and the code under its flags */
    return ((const uint16_t*)type)[1] & 0xFF;
}

static void PrintValues(const QXHostFunctions* qx, QXHostType pane, const QXHostParameter* values) {
    QXHostType type;
    int printed = 0;
    for (uint32_t i = 0; (type = qx->GetTerminalType(pane, i)); i++) {
        const void* const value = values[i].value;
        if (!value) continue;
        if (CodeOf(type) == kInt32) printed += printf("%8d", *(const int32_t*)value);
        if (CodeOf(type) == kDouble) printed += printf("%8.3f", *(const double*)value);
        const LStrHandle text = CodeOf(type) == kText ? *(const LStrHandle*)value : NULL;
        if (text) printed += printf("  %.*s", (int)(*text)->cnt, (const char*)(*text)->str);
    }
    if (printed) printf("\n");
}

static void PressButtons(const QXHostFunctions* qx, QXHostType pane, QXHostParameter* values) {
    QXHostType type;
    for (uint32_t i = 0; (type = qx->GetTerminalType(pane, i)); i++) {
        if (!values[i].value || CodeOf(type) != kBoolean) continue;
        *(uint8_t*)values[i].value = 1;
        values[i].kind = 0; /* it has this value, not that of its control */
    }
}

static int Call(const char* name) {
    const QXHostFunctions* const qx = GetCIntVIServerFuncs();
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
        if (!err) PrintValues(qx, pane, values);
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
