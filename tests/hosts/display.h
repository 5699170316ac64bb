/* A display for hosts that test the engine with panels. It ends with the process. */
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/prctl.h>
#include <unistd.h>

static void StartDisplay(void) {
    int ends[2];
    char name[16] = ":";
    if (pipe(ends)) return;
    if (!fork()) {
        prctl(PR_SET_PDEATHSIG, SIGTERM);
        dup2(ends[1], 3);
        execlp("Xvfb", "Xvfb", "-displayfd", "3", "-screen", "0", "800x600x24", NULL);
        _exit(1);
    }
    close(ends[1]);
    for (char* at = name + 1; at < name + sizeof name - 1 && read(ends[0], at, 1) == 1 && *at != '\n';) at++;
    close(ends[0]);
    name[strcspn(name, "\n")] = 0;
    if (name[1]) setenv("DISPLAY", name, 1);
}
