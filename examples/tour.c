/* A first host: starts the engine, works with its memory, and ends it again. */
#include <stdio.h>
#include <string.h>

#include "qxrt/Client.h"
#include "qxrt/MemoryManager.h"

/* Appends text to a counted string, growing its handle. */
static MgErr Append(LStrHandle string, const char* text) {
    const size_t length = strlen(text);
    const int32_t old = (*string)->cnt;
    const MgErr err = DSSetHandleSize((UHandle)string, sizeof(int32_t) + old + length);
    if (err) return err;
    memcpy((*string)->str + old, text, length);
    (*string)->cnt = old + (int32_t)length;
    return kErrNone;
}

int main(void) {
    QXClientRef client = NULL;
    MgErr err = InitQXClient(&client, kGenericClient, NULL);
    if (err) {
        fprintf(stderr, "The engine did not start: error %d\n", err);
        return 1;
    }

    LStrHandle string = (LStrHandle)DSNewHClr(sizeof(int32_t));
    if (!string) return 1;
    const char* words[] = {"Relocatable ", "memory ", "is ", "up."};
    for (size_t i = 0; i < sizeof words / sizeof *words && !err; i++) err = Append(string, words[i]);
    printf("%.*s\n", (int)(*string)->cnt, (const char*)(*string)->str);
    printf("The string's handle takes %lld bytes.\n", (long long)DSGetHandleSize((UHandle)string));
    DSDisposeHandle((UHandle)string);

    const MgErr stopped = UninitQXClient(client);
    return err || stopped;
}
