/* A host that gives the engine its settings file, and asks for texts of error codes. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "check.h"
#include "qxrt/BrowserPlugin.h"
#include "qxrt/Client.h"
#include "qxrt/Configuration.h"
#include "qxrt/DebugOutput.h"
#include "qxrt/ErrorTexts.h"
#include "qxrt/Errors.h"
#include "qxrt/MemoryManager.h"

/* Packs four characters into one number, the first in the lowest byte: TYPE('I', '3', '2', ' ') is
   0x20323349. The casts come before the shifts, so that none of them reaches the sign bit of an
   int. */
#define TYPE(a, b, c, d) ((uint32_t)(a) | (uint32_t)(b) << 8 | (uint32_t)(c) << 16 | (uint32_t)(d) << 24)

static int UseSettings(const char* file) {
    FILE* stream = fopen(file, "w");
    CHECK(stream);
    fputs("; the host's\n[QXRT]\nspeed = 7\n", stream);
    fclose(stream);

    QXClientRef client = NULL;
    CHECK(InitQXClient2(&client, kGenericClient, NULL, file) == kErrNone);
    int32_t speed = 1, missing = 5;
    /* Names go in as Pascal strings: \5 is the length byte of speed. A name that isn't in the file
       gives kErrNoSetting and leaves the caller's 5 as it was. */
    CHECK(CfgGetDefault(TYPE('I', '3', '2', ' '), (ConstPStr) "\5speed", &speed) == kErrNone && speed == 7);
    CHECK(CfgGetDefault(TYPE('I', '3', '2', ' '), (ConstPStr) "\4none", &missing) == kErrNoSetting && missing == 5);
    speed = 8;
    CHECK(CfgWrite(TYPE('I', '3', '2', ' '), (ConstPStr) "\5speed", &speed) == kErrNone);

    LStrHandle text = NULL;
    CHECK(GGetOneErrorCode(kErrNotFound, &text) && (*text)->cnt > 10);
    CHECK(DSDisposeHandle((UHandle)text) == kErrNone);
    char why[256];
    CHECK(NPGetRemotePanelErrorString(1340, why) == (int32_t)strlen(why));
    CHECK(DBPrintf("not printed") == 0 && UsingZDER() == 0);
    CHECK(UninitQXClient(client) == kErrNone);
    CHECK(WaitQXShuttingDown(0)); /* the next client gets an engine that reads the file anew */

    char written[100] = "";
    stream = fopen(file, "r");
    CHECK(stream && fread(written, 1, sizeof written - 1, stream));
    fclose(stream);
    /* The changed line has lost the blanks around its equals sign; the comment and the header come
       back as they were. */
    CHECK(!strcmp(written, "; the host's\n[QXRT]\nspeed=8\n"));
    return 0;
}

int main(void) {
    const char* folder = getenv("TMPDIR");
    char file[4096];
    snprintf(file, sizeof file, "%s/qxrt-host-%d.conf", folder ? folder : "/tmp", (int)getpid());
    /* The second round writes 7 again where the first left 8, so an engine that kept the old
       settings would fail it. */
    const int failed = UseSettings(file) || UseSettings(file);
    remove(file);
    return failed;
}
