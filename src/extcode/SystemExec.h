// Runs commands of the operating system in its shell.
#pragma once
#include <string>
#include <string_view>

#include "mgcore/MgTypes.h"

struct SystemCommand {
    std::string text;
    std::string folder = {};  // the working folder; that of the engine if it is empty or doesn't exist
    std::string_view input = {};
    bool wait = true;  // false: the command runs in the background, and its result is lost
};
struct SystemCommandResult {
    std::string output, errors;
    int32_t exitCode = 0;
};
// kErrGeneric when the command can't be started. *process is the shell's process, which leads a group of its own; it is
// stored before the command ends.
MgErr SystemExec(const SystemCommand& command, SystemCommandResult* result, int32_t* process = nullptr);

std::string QuotedForShell(std::string_view text);  // makes a single word that the shell takes literally
// Changes a command so that it only tells whether it fails at once: after that many seconds it continues in the
// background, and counts as successful.
std::string UnlessItLasts(const std::string& command, int32_t seconds);

// Like SetSignalHandler of the public header, but also for the signal that is reserved for the engine.
MgErr AddProdProc(int32_t signal, void (*procedure)(int32_t signal), int32_t add);
