// Commands of the operating system, run by its shell.
#pragma once
#include <string>
#include <string_view>

#include "mgcore/MgTypes.h"

struct SystemCommand {
    std::string text;
    std::string folder = {};  // where it runs; that of the engine when it is empty or does not exist
    std::string_view input = {};
    bool wait = true;  // else it runs on in the background, and nothing is known of its end
};
struct SystemCommandResult {
    std::string output, errors;
    int32_t exitCode = 0;
};
// 42 when it cannot be started. *process is that of its shell, which leads a group of its own; it is stored before the
// wait.
MgErr SystemExec(const SystemCommand& command, SystemCommandResult* result, int32_t* process = nullptr);

std::string QuotedForShell(std::string_view text);  // one word, taken literally
// The command for who only wants to know whether it fails at once: what runs longer than that goes on by itself.
std::string UnlessItLasts(const std::string& command, int32_t seconds);

// As SetSignalHandler of the public header, also for the engine's own signal.
MgErr AddProdProc(int32_t signal, void (*procedure)(int32_t signal), int32_t add);
