/* Paths and files as a host uses them. */
#define _GNU_SOURCE
#include <fcntl.h>
#include <pthread.h>
#include <sched.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include "check.h"
#include "qxrt/Client.h"
#include "qxrt/Files.h"

/* The same work with paths and files is done twice: on a thread bound to one processor, and then
   on the main thread, each time with a start and an end of the engine. Before both, a forked child
   checks what the engine does when the standard streams are closed. A failed CHECK returns 1 at
   once from the function it stands in, and the results travel up to main. */
static int UseFiles(void) {
    QXClientRef client = NULL;
    CHECK(InitQXClient(&client, kGenericClient, NULL) == kErrNone);

    const char* temporary = getenv("TMPDIR");
    Path folder = NULL, file = NULL;
    CHECK(FFileSystemCStrToPath(temporary ? temporary : "/tmp", &folder) == kErrNone);
    /* The first byte is the length of the name in octal: \10 is 8, for the eight letters of
       qxrtHost. */
    CHECK(FAppendName(folder, (ConstPStr) "\10qxrtHost") == kErrNone);
    CHECK(FCreateFolderChain(folder) == kErrNone && FExists(folder) == 2);
    /* FPathToPath replaces the borrowed pointer with a path of its own. Without it, appending the
       file's name would change folder, too, and both are destroyed below. */
    file = folder;
    CHECK(FPathToPath(&file) == kErrNone && FAppendName(file, (ConstPStr) "\4text") == kErrNone);

    File stream;
    uint64_t size;
    CHECK(FCreateAlways(&stream, file, 0600, kOpenReadWrite, kDenyReadWrite, NULL) == kErrNone);
    /* "3 files" and the line's end make 8 characters, which is also the size of the file below. */
    CHECK(FPrintf(stream, "%d files\n", 3) == 8);
    CHECK(FGetEOF64(stream, &size) == kErrNone && size == 8);
    CHECK(FMClose(stream) == kErrNone);

    UHandle text = PathToCString(file);
    CHECK(text && strstr((const char*)*text, "/qxrtHost/text"));
    /* The file goes first, since a folder has to be empty to be removed. */
    CHECK(FRemove(file) == kErrNone && FRemove(folder) == kErrNone && FExists(folder) == 0);
    FDestroyPath(&file);
    FDestroyPath(&folder);
    CHECK(UninitQXClient(client) == kErrNone);
    return 0;
}

static void* UseFilesOnOneProcessor(void* failed) {
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    /* Here 0 means the calling thread, and threads started from it inherit its single processor. A
       failure returns the argument, success NULL. */
    return sched_setaffinity(0, sizeof one, &one) || UseFiles() ? failed : NULL;
}

/* Daemons close their streams. No file may take these places: messages are written there. */
static int HasStreamsForMessages(void) {
    /* Starts as a failure, in case waitpid can't fill it in. */
    int status = 1;
    const pid_t child = fork();
    if (child == 0) {
        QXClientRef client;
        for (int stream = 0; stream < 3; stream++) close(stream);
        if (InitQXClient(&client, kGenericClient, NULL)) _exit(1);
        for (int stream = 0; stream < 3; stream++)
            if (write(stream, "x", 1) != 1) _exit(2);
        /* open takes the lowest free number, so a result below 3 means that the engine left one of
           the three places empty. */
        _exit(open("/dev/null", O_RDONLY) < 3);
    }
    waitpid(child, &status, 0);
    return !status;
}

int main(void) {
    pthread_t critical;
    /* Any address but NULL serves as the mark of a failure. */
    void* failed = &critical;
    CHECK(HasStreamsForMessages());
    CHECK(!pthread_create(&critical, NULL, UseFilesOnOneProcessor, failed));
    CHECK(!pthread_join(critical, &failed) && !failed);
    /* The engine's thread for files, which began there, may use all processors of the process. */
    CHECK(!system("cd /proc/$PPID/task; until file=$(grep -ls QX_Files */comm); do :; done; "
                  "grep -h ^Cpus_allowed: ${file%comm}status $PPID/status | uniq -d | grep -q :"));
    return UseFiles(); /* the engine starts again after its end */
}
