/* Paths and files as a host uses them. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "check.h"
#include "qxrt/Client.h"
#include "qxrt/Files.h"

static int UseFiles(void) {
    QXClientRef client = NULL;
    CHECK(InitQXClient(&client, kGenericClient, NULL) == kErrNone);

    const char* temporary = getenv("TMPDIR");
    Path folder = NULL, file = NULL;
    CHECK(FFileSystemCStrToPath(temporary ? temporary : "/tmp", &folder) == kErrNone);
    CHECK(FAppendName(folder, (ConstPStr) "\10qxrtHost") == kErrNone);
    CHECK(FCreateFolderChain(folder) == kErrNone && FExists(folder) == 2);
    file = folder;
    CHECK(FPathToPath(&file) == kErrNone && FAppendName(file, (ConstPStr) "\4text") == kErrNone);

    File stream;
    uint64_t size;
    CHECK(FCreateAlways(&stream, file, 0600, kOpenReadWrite, kDenyReadWrite, NULL) == kErrNone);
    CHECK(FPrintf(stream, "%d files\n", 3) == 8);
    CHECK(FGetEOF64(stream, &size) == kErrNone && size == 8);
    CHECK(FMClose(stream) == kErrNone);

    UHandle text = PathToCString(file);
    CHECK(text && strstr((const char*)*text, "/qxrtHost/text"));
    CHECK(FRemove(file) == kErrNone && FRemove(folder) == kErrNone && FExists(folder) == 0);
    FDestroyPath(&file);
    FDestroyPath(&folder);
    CHECK(UninitQXClient(client) == kErrNone);
    return 0;
}

int main(void) {
    return UseFiles() || UseFiles(); /* the engine starts again after its end */
}
