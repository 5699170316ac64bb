// A crash may happen anywhere, even within malloc or the dynamic linker. So the handler uses static buffers, and writes
// each part of the report as soon as it is known. Symbols come last, because finding them may wait for a lock that will
// never be released: an alarm ends such a wait.
#include "debugger/CrashHandler.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <memory>

#include "debugger/LogText.h"
#include "mgcore/FileLoc.h"
#include "mgcore/MGAppInterface.h"

constexpr int kMostFrames = 36;
constexpr unsigned kSecondsForSymbols = 10;

static constexpr struct {
    int signal;
    const char* name;
    bool handled;
} kSignals[] = {
    {SIGILL, "SIGILL", true},   {SIGABRT, "SIGABRT", false}, {SIGBUS, "SIGBUS", true},   {SIGFPE, "SIGFPE", false},
    {SIGSEGV, "SIGSEGV", true}, {SIGXCPU, "SIGXCPU", true},  {SIGXFSZ, "SIGXFSZ", true},
};

static struct sigaction gFormerActions[std::size(kSignals)];  // the former actions of the handled signals and of SIGFPE
static bool gInstalled;
static char gFailureLogPath[4352];
static char gVersion[64];
static volatile sig_atomic_t gFatalSignal;  // the signal that is being reported

// --- The failure log

static void PrepareFailureLog() {
    PrepareLogText();
    const std::unique_ptr<FileLoc> place(NewFileLoc(kFileLocLog, "Qarnix_Failure_Log", true));
    snprintf(gFailureLogPath, sizeof gFailureLogPath, "%s", place ? place->GetPath() : "");
    snprintf(gVersion, sizeof gVersion, "%s", MGApp() ? MGApp()->GetVersionString() : "<NULL_MGApp_unk_vers>");
    void* frame;
    backtrace(&frame, 1);  // the first call loads a library, which must not happen in a crash
}

// Writes the caller's stack, without the innermost `skip` frames.
static void WriteStack(int file, int skip) {
    void* frames[kMostFrames + 8];
    const int count = backtrace(frames, static_cast<int>(std::size(frames)));
    for (int i = skip; i < count && i < skip + kMostFrames; i++) {
        LogTextBuffer<512> line;
        AppendLogFrame(line, frames[i]);
        WriteLogText(file, line);
    }
}

void AppendToFailureLog(const char* description, const char* revision) {
    PrepareFailureLog();
    const int file = OpenOwnLog(gFailureLogPath, true);
    if (file < 0) return;
    LogTextBuffer<4096> header;
    AppendLogHeader(header << "\n\n", description, revision);
    WriteLogText(file, header);
    WriteStack(file, 3);
    close(file);
}

// --- The report

static const char* NameOf(int signal) {
    for (const auto& row : kSignals)
        if (row.signal == signal) return row.name;
    return nullptr;
}

enum Detail { kNoDetail, kAddress, kAddressSymbol, kInstruction };  // the line that follows the reason

static constexpr struct {
    int signal;
    int code;  // 0: any code that isn't listed
    const char* text;
    Detail detail;
} kReasons[] = {
    {SIGILL, 1, "illegal opcode", kInstruction},
    {SIGILL, 2, "illegal operand", kInstruction},
    {SIGILL, 3, "illegal addressing mode", kInstruction},
    {SIGILL, 5, "privileged opcode", kInstruction},
    {SIGILL, 6, "privileged register", kInstruction},
    {SIGILL, 7, "co-processor error", kInstruction},
    {SIGILL, 8, "internal stack error", kInstruction},
    {SIGILL, 0, "unknown", kInstruction},
    {SIGFPE, 1, "integer divide by zero", kInstruction},
    {SIGFPE, 2, "integer overflow", kInstruction},
    {SIGFPE, 3, "floating point divide by zero", kInstruction},
    {SIGFPE, 4, "floating point overflow", kInstruction},
    {SIGFPE, 5, "floating point underflow", kInstruction},
    {SIGFPE, 6, "floating point inexact result", kInstruction},
    {SIGFPE, 7, "floating point invalid operation", kInstruction},
    {SIGFPE, 8, "subscript out of range", kInstruction},
    {SIGFPE, 0, "unknown", kInstruction},
    {SIGSEGV, 1, "address not mapped to object", kAddress},
    {SIGSEGV, 2, "invalid permissions for mapped object", kAddress},
    {SIGSEGV, 0, "unknown", kAddress},
    {SIGBUS, 1, "invalid address alignment", kAddressSymbol},
    {SIGBUS, 2, "non-existent physical address", kAddress},
    {SIGBUS, 3, "object specific hardware error", kAddress},
    {SIGBUS, 0, "unknown", kNoDetail},
};

static Detail AppendReason(LogText& text, const siginfo_t& info) {
    for (const auto& row : kReasons) {
        if (row.signal != info.si_signo || (row.code && row.code != info.si_code)) continue;
        text << "Reason: " << row.text << "\n";
        if (row.detail == kAddress) (text << "Attempt to reference address: ").Pointer(info.si_addr) << "\n";
        return row.detail;
    }
    text << "Reason: no additional information available\n";
    return kNoDetail;
}

static void AppendSender(LogText& text, const siginfo_t& info) {
    // The types for the codes -1 to -4.
    static constexpr const char* kTypes[] = {"SI_QUEUE", "SI_TIMER", "SI_MESGQ", "SI_ASYNCIO"};
    text << "Sent by pid " << int64_t{info.si_pid} << ", user " << int64_t{info.si_uid} << "\n";
    text << "Type: " << (info.si_code >= -4 ? kTypes[-1 - info.si_code] : "unknown") << "\n";
}

static void AppendSymbol(LogText& text, Detail detail, void* address) {
    Dl_info found{};
    const bool known = dladdr(address, &found) && found.dli_sname;
    text << (detail == kInstruction ? "Faulting instuction at: " : "Attempt to reference address: ")
         << (known ? found.dli_sname : "<unknown>") << "() + 0x";
    text.Hex(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address) -
                                   reinterpret_cast<uintptr_t>(known ? found.dli_saddr : nullptr)))
        << "\n";
}

// --- The signals

static void EndWithSignal(int signal) {
    for (size_t i = 0; i < std::size(kSignals); i++)
        if (kSignals[i].signal == signal && kSignals[i].handled) sigaction(signal, &gFormerActions[i], nullptr);
    sigset_t one;
    sigemptyset(&one);
    sigaddset(&one, signal);
    pthread_sigmask(SIG_UNBLOCK, &one, nullptr);
    raise(signal);
}

static void LimitTimeForSymbols() {
    struct sigaction action {};
    action.sa_handler = [](int) { EndWithSignal(gFatalSignal); };
    sigaction(SIGALRM, &action, nullptr);
    sigset_t alarms;
    sigemptyset(&alarms);
    sigaddset(&alarms, SIGALRM);
    pthread_sigmask(SIG_UNBLOCK, &alarms, nullptr);
    alarm(kSecondsForSymbols);
}

// Only one thread runs it at a time. Its stack may be small.
static void ReportSignal(int signal, const siginfo_t& info) {
    static char buffers[4][2048];
    LogText report(buffers[0], sizeof buffers[0]);
    report << "\nQarnix caught fatal signal\n" << gVersion << " - Received ";
    if (const char* name = NameOf(signal))
        report << name << "\n";
    else
        report << "SIGNAL " << int64_t{signal} << "\n";
    Detail detail = kNoDetail;
    if (info.si_signo >= 1 && info.si_signo <= 31) {
        if (info.si_code < 0)
            AppendSender(report, info);
        else
            detail = AppendReason(report, info);
    }
    WriteLogText(STDERR_FILENO, report);

    const int file = OpenOwnLog(gFailureLogPath, true);
    LogText header(buffers[1], sizeof buffers[1]);
    AppendLogHeaderStart(header << "\n\n", report.Begin() + 1);
    if (file >= 0) WriteLogText(file, header);

    LimitTimeForSymbols();
    if (detail == kInstruction || detail == kAddressSymbol) {
        LogText symbol(buffers[2], sizeof buffers[2]);
        AppendSymbol(symbol, detail, info.si_addr);
        WriteLogText(STDERR_FILENO, symbol);
        if (file >= 0) WriteLogText(file, symbol);
    }
    if (file >= 0) {
        LogText rest(buffers[3], sizeof buffers[3]);
        AppendLogHeaderEnd(rest << "\n", "unspecified");
        WriteLogText(file, rest);
        WriteStack(file, 3);
        close(file);
    }
    alarm(0);
}

static void HandleSignal(int signal, siginfo_t* info, void*) {
    static int reporting;
    if (__atomic_exchange_n(&reporting, 1, __ATOMIC_ACQUIRE)) {
        for (;;) pause();  // another thread is reporting its own signal, and ends the process
    }
    gFatalSignal = signal;
    ReportSignal(signal, *info);
    // If a host's own handler continues, further signals can be reported.
    __atomic_store_n(&reporting, 0, __ATOMIC_RELEASE);
    EndWithSignal(signal);
}

void InstallCrashHandler() {
    if (gInstalled) return;
    PrepareFailureLog();
    struct sigaction action {};
    action.sa_sigaction = HandleSignal;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    sigfillset(&action.sa_mask);
    struct sigaction ignore {};
    ignore.sa_handler = SIG_IGN;
    for (size_t i = 0; i < std::size(kSignals); i++) {
        const bool isIgnored = kSignals[i].signal == SIGFPE;
        if (!kSignals[i].handled && !isIgnored) continue;
        sigaction(kSignals[i].signal, nullptr, &gFormerActions[i]);
        // A host's own handler stays installed, since some languages cause signals on purpose and continue. If the host
        // ignores a limit, the call that reaches the limit fails.
        const bool isLimit = kSignals[i].signal == SIGXCPU || kSignals[i].signal == SIGXFSZ;
        const auto former = gFormerActions[i].sa_handler;
        if (former != SIG_DFL && (former != SIG_IGN || isLimit)) continue;
        sigaction(kSignals[i].signal, isIgnored ? &ignore : &action, nullptr);
    }
    gInstalled = true;
}

// Restores the host's handlers, except where it has installed others meanwhile.
void RemoveCrashHandler() {
    if (!gInstalled) return;
    for (size_t i = 0; i < std::size(kSignals); i++) {
        struct sigaction current {};
        sigaction(kSignals[i].signal, nullptr, &current);
        const bool ours = kSignals[i].handled ? current.sa_flags & SA_SIGINFO && current.sa_sigaction == HandleSignal
                                              : kSignals[i].signal == SIGFPE && current.sa_handler == SIG_IGN;
        if (ours) sigaction(kSignals[i].signal, &gFormerActions[i], nullptr);
    }
    gInstalled = false;
}
