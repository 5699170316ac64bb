/* A first host: starts the engine, works with its text, numbers and memory, and ends it again. */
#include <stdio.h>

#include "qxrt/Client.h"
#include "qxrt/Kernels.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Strings.h"

int main(void) {
    QXClientRef client = NULL;
    MgErr err = InitQXClient(&client, kGenericClient, NULL);
    if (err) {
        fprintf(stderr, "The engine did not start: error %d\n", err);
        return 1;
    }

    LStrHandle string = NULL; /* the first text makes the handle */
    const char* words[] = {"Relocatable ", "memory ", "is ", "up."};
    for (size_t i = 0; i < sizeof words / sizeof *words && !err; i++) err = LHStrAppendCStr(&string, words[i]);
    if (err) return 1;
    printf("%.*s\n", (int)(*string)->cnt, (const char*)(*string)->str);

    const double x = 2;
    double root;
    RTfSqrtD(&x, &root);
    err = LStrPrintf(string, "The root of %g is %.16e, and the string's handle takes %Id bytes.", x, root,
                     DSGetHandleSize((UHandle)string));
    if (!err) printf("%.*s\n", (int)(*string)->cnt, (const char*)(*string)->str);
    DSDisposeHandle((UHandle)string);

    const MgErr stopped = UninitQXClient(client);
    return err || stopped;
}
