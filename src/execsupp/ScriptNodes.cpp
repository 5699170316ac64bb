/*
 * Runs a script node through its server's table of entry points, moving values between the
 * program's data space and the server. The node's table carries the state: initialization stores
 * an instance number, execution needs that number, and cleanup hands it back and zeroes it. An
 * execution sends the inputs, sets the script text, runs it and fetches the outputs, stopping at
 * the first error. What went wrong is gathered in one record, from which the message for the
 * caller's error cluster is built at the end.
 */
#include "execsupp/ScriptNodes.h"

#include <memory>
#include <new>
#include <string>
#include <string_view>

#include "execsupp/ErrorClusters.h"
#include "execsupp/qxerrors.h"
#include "execsys/DSHeader.h"
#include "linker/ScriptLinks.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "mgcore/ThThread.h"
#include "qxrt/Errors.h"
#include "tdcore/QXData.h"
#include "typedesc/DSTM.h"
#include "typedesc/OldTD.h"

namespace {

// The node must not be null, since the tag is read through it. The callers check the tag before
// they use the table's other fields.
void Check(const ScriptNodeTable* node, const char* message) {
    if (node->tag != ScriptNodeTable::kTag) DbgMsg(kDAbort) << message;
}

// Filled in as an execution proceeds and read only when it has failed. The buffer must be
// allocated before the first call that takes a text from the server.
struct Failure {
    MgErr code = kErrNone;
    const ScriptTerminal* terminal = nullptr;
    int32_t line = 1, column = 1;
    std::unique_ptr<char[]> text;  // a message of the server
};

// Calls the server with its buffer for texts, and terminates the text, whatever the server did.
template <class Call>
bool Succeeds(Failure& failure, Call call) {
    // Only a result of exactly 1 counts as success, so other nonzero results are failures too.
    const bool isDone = call(failure.text.get()) == 1;
    failure.text[kScriptErrorSize - 1] = 0;
    return isDone;
}

// Moves one value in the direction given by the terminal's flags. The server works directly on the
// value's place in the data space, described to it by a type converted for this call and released
// on return.
MgErr MoveValue(DSHeader* program, const ScriptNodeTable& node, const ScriptTerminal& terminal, Failure& failure) {
    const bool isOutput = terminal.flags & 1;
    const ScriptDLLObj& server = *node.server;
    const AutoDSPtr<uint8_t> type(ConvertTDRToOldTD(program->typeMap->Get(terminal.type).type, kRunningVersion));
    // Recorded before the first return, so that a message about a failure here can name the
    // terminal.
    failure.terminal = &terminal;
    if (!type.Get()) return kErrScriptOutput;
    void* const data = reinterpret_cast<uint8_t*>(program) + terminal.data;
    const auto plain = isOutput ? server.GetQarnixData : server.SetQarnixData;
    const auto withText = isOutput ? server.GetQarnixDataEx : server.SetQarnixDataEx;
    // The entry that also takes a text buffer is preferred, then the plain one. A server with
    // neither yields 0, which counts as a failure.
    const bool isDone = Succeeds(failure, [&](char* text) {
        return withText ? withText(node.instance, data, terminal.name, type.Get(), text)
               : plain  ? plain(node.instance, data, terminal.name, type.Get())
                        : 0;
    });
    return isDone ? MgErr{kErrNone} : isOutput ? kErrScriptOutput : kErrScriptInput;
}
// Makes one pass over the terminals and moves those of one direction, stopping at the first error.
// On an error the failure still points at the terminal concerned.
MgErr MoveValues(DSHeader* program, const ScriptNodeTable& node, bool outputs, Failure& failure) {
    const ScriptTerminal* const first = node.terminals;
    for (const ScriptTerminal* one = first; one < first + node.terminalCount; one++) {
        const ScriptTerminal& terminal = *one;
        // The masked flag is 0 or 1, so it compares directly with the bool: with outputs true, a
        // terminal with flags 0 is skipped.
        if ((terminal.flags & 1) != outputs) continue;
        if (const MgErr err = MoveValue(program, node, terminal, failure)) return err;
    }
    failure.terminal = nullptr;
    return kErrNone;
}

// The order matters: the script reads the inputs when it executes, and the outputs have their
// values only afterwards. The first failing step ends the run, so outputs are not fetched from a
// script that failed.
MgErr Run(DSHeader* program, const ScriptNodeTable& node, Failure& failure) {
    const ScriptDLLObj& server = *node.server;
    if (const MgErr err = MoveValues(program, node, false, failure)) return err;
    // The offset leads to the place that holds the string handle, so the server receives the
    // address of the handle and not the handle itself.
    auto* const script = reinterpret_cast<LStrHandle*>(reinterpret_cast<uint8_t*>(program) + node.script);
    if (!server.SetScript || server.SetScript(node.instance, script) != 1) return kErrScriptRefused;
    // The server gets the addresses of the line and column, and what it leaves there goes into the
    // message.
    if (!server.Execute || !Succeeds(failure, [&](char* text) {
            return server.Execute(node.instance, &failure.line, &failure.column, text);
        }))
        return kErrScriptFailed;
    return MoveValues(program, node, true, failure);
}

std::string Message(const Failure& failure) {
    const std::string server = failure.text.get();
    const bool isSomewhere = failure.code == kErrScriptFailed && (!failure.line || !failure.column);
    AutoDSHandle<LStrHandle> handle;
    GetErrorText(isSomewhere ? kErrScriptFailedSomewhere : failure.code, nullptr, handle.Var());
    const std::string text = LStrHandleToStdString(handle.Get());
    switch (failure.code) {
        case kErrScriptInput:
        case kErrScriptOutput: {
            const char* const name = failure.terminal ? failure.terminal->name : nullptr;
            return FillText(text, {name ? name : ""}) + " Server:\"" + server + "\"";
        }
        case kErrScriptFailed:
            return isSomewhere ? FillText(text, {server})
                               : FillText(text, {std::to_string(failure.line), std::to_string(failure.column), server});
        case kErrNoScriptServer:
            return FillText(text, {ScriptDLLObj::GetFolder().ToString()});
        default:
            return text;
    }
}

}  // namespace

void ScriptNodeInitServer(ScriptNodeTable* node) {
    Check(node, "Corrupted Script Node Runtime Table!");
    // Without a server the instance keeps its value; if that is 0, executing the node reports an
    // error.
    if (!node->server || !node->server->InitNew) return;
    const int32_t delayMs = GetSetting("scriptServerDelay");  // gives time to attach a debugger
    if (delayMs > 0) ThSleep(static_cast<uint32_t>(delayMs));
    node->instance = node->server->InitNew(1);
}
void ScriptNodeCleanup(ScriptNodeTable* node) {
    Check(node, "Corrupted Script Node Runtime Table!");
    if (!node->instance || !node->server) return;
    if (node->server->Cleanup) node->server->Cleanup(node->instance);
    // Zeroing the number makes a second cleanup do nothing and lets a later execution see that
    // there is no instance.
    node->instance = 0;
}

// The handler belongs to the whole body, so running out of memory for the buffer or the message
// becomes an error code instead of an exception in the compiled code that called.
MgErr ScriptNodeExec(DSHeader* program, ScriptNodeTable* node, ErrorCluster* error, uint32_t trace) try {
    Check(node, "ScriptNodeExec: Corrupted Script RunTime Table!");
    Failure failure;
    failure.text = std::make_unique<char[]>(kScriptErrorSize);
    if (!node->server || !node->instance) {
        failure.code = node->server ? kErrNoScriptInstance : kErrNoScriptServer;
    } else {
        if (node->server->BeginExecute) node->server->BeginExecute(node->instance);
        failure.code = Run(program, *node, failure);
        // Reached after a failed run as well, so a server that was told of the beginning is also
        // told of the end when an error code comes back.
        if (node->server->EndExecute) node->server->EndExecute(node->instance);
    }
    // The cluster is written only on failure and may be null; the code is returned either way.
    if (failure.code && error)
        SetErrorIOClust(error, 1, failure.code, kSourceIsCStr, Message(failure).c_str(), program, trace);
    return failure.code;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
