/* A host has signals, a locale and an environment of its own, which stay as they are while the engine runs. */
#include <locale.h>
#include <setjmp.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include "qxrt/Client.h"

/* The host sets its own handlers for SIGSEGV and SIGFPE, starts the engine, and then causes these
   signals to see that its handlers still get them. GoBack notes the address in gAddress and jumps
   back into Traps through gBack, so gBack must be set before a signal comes. Two forked children
   check SIGALRM and SIGXFSZ first, each with an engine of its own, before this process starts one.
   Locale and environment are compared at the end. */
static sigjmp_buf gBack;
static void* volatile gAddress;

static void GoBack(int number, siginfo_t* info, void* context) {
    (void)number, (void)context;
    gAddress = info->si_addr;
    /* Returning would run the failing instruction again. The jump also restores the signal mask
       that sigsetjmp saved; otherwise SIGSEGV would stay blocked, and the second one would end the
       process. */
    siglongjmp(gBack, 1);
}

static int Traps(int number) { /* as run times of languages do */
    /* volatile keeps the compiler from working out the division beforehand. */
    static volatile int zero;
    int* volatile const nowhere = (int*)0x120;
    gAddress = NULL;
    /* For SIGFPE the address is that of the instruction, so any will do; for SIGSEGV it is the one
       that was written to, 0x120. */
    if (sigsetjmp(gBack, 1)) return number == SIGFPE ? gAddress != NULL : gAddress == (void*)0x120;
    if (number == SIGSEGV) *nowhere = 1;
    return 5 / zero;
}

static int EndsAtItsAlarm(void) {
    QXClientRef client;
    const pid_t child = fork();
    if (child == 0) {
        if (InitQXClient(&client, kGenericClient, NULL)) _exit(1);
        /* The signal's default action has to end the child here. If the engine had put a handler
           in its place, the child would reach the next line and exit with 2. */
        kill(getpid(), SIGALRM);
        _exit(2);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFSIGNALED(status) && WTERMSIG(status) == SIGALRM;
}

static int IsToldOfLimits(void) { /* by the call that reaches one, when it ignores the signal */
    QXClientRef client;
    const pid_t child = fork();
    if (child == 0) {
        struct sigaction now;
        signal(SIGXFSZ, SIG_IGN);
        if (InitQXClient(&client, kGenericClient, NULL)) _exit(1);
        _exit(sigaction(SIGXFSZ, NULL, &now) || now.sa_handler != SIG_IGN);
    }
    int status = 1;
    waitpid(child, &status, 0);
    return !status;
}

int main(void) {
    QXClientRef client;
    struct sigaction action = {.sa_sigaction = GoBack, .sa_flags = SA_SIGINFO};
    if (!EndsAtItsAlarm()) return puts("an alarm doesn't end the process"), 1;
    if (!IsToldOfLimits()) return puts("limits"), 1;
    sigaction(SIGSEGV, &action, NULL);
    sigaction(SIGFPE, &action, NULL);
    /* A process stays in the locale "C" until it calls setlocale. With LC_ALL set, an engine that
       took the locale from the environment would show up below as C.UTF-8. */
    setenv("LC_ALL", "C.UTF-8", 1);
    setenv("OMP_NUM_THREADS", "3", 1);
    if (InitQXClient(&client, kGenericClient, NULL)) return puts("no engine"), 1;
    if (!Traps(SIGSEGV) || !Traps(SIGFPE) || !Traps(SIGSEGV)) return puts("other handlers"), 1;
    if (strcmp(setlocale(LC_TIME, NULL), "C") || strcmp(setlocale(LC_NUMERIC, NULL), "C")) return puts("locale"), 1;
    if (strcmp(getenv("OMP_NUM_THREADS"), "3")) return puts("environment"), 1;
    return UninitQXClient(client);
}
