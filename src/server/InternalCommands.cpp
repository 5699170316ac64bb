/*
 * Looks up a command by its exact name in the table kCommands and runs the function found there.
 * The function gets a Call, which reads the optional parameter with a fallback and puts the answer
 * into the caller's variant. Some commands act through the debug keys, others on memory counters,
 * the debug print mirror or named settings. Help is built from the same table, so a new entry
 * shows up there without further work.
 */
#include "server/InternalCommands.h"

#include <charconv>
#include <cstring>
#include <string>
#include <utility>

#include "QXManager/LStrOutput.h"
#include "debugger/ErrorTools.h"
#include "debugger/MemoryReports.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panel/DebugKeys.h"
#include "qxrt/MemoryManager.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"

namespace {

// Lives for one command and owns neither variant; either pointer may be null, and the methods
// below deal with that.
struct Call {
    const QxVariant* params;
    QxVariant** output;

    // A missing parameter and one that can't be read as an int32 both give the usual number, so a
    // command can't tell them apart.
    int32_t Number(int32_t usual) const {
        int32_t number = usual;
        return params && !QxVariant::GetTypedValue(params, &number, GetInt32TDR()) ? number : usual;
    }
    // Gives empty text when there is no parameter or it can't be read as a string. Help takes that
    // as a request for the whole list, and SetOption refuses it, as it has no equals sign.
    std::string Text() const {
        const QXLocalValue value(GetStringTDR());
        std::string text;
        if (params && !QxVariant::GetTypedValue(params, value.data, value.type)) value.GetString(&text);
        return text;
    }
    // A command that has an answer to give fails here with kErrBadArg when the caller passed no
    // place for it.
    MgErr Give(const void* data, const TDImpPtr& type) const {
        return output ? QxVariant::SetTypedValueInHolder(data, type, output) : MgErr{kErrBadArg};
    }
    MgErr Give(const std::string& text) const {
        QXLocalValue value(GetStringTDR());
        const MgErr err = value.SetString(text);
        return err ? err : Give(value.data, value.type);
    }
};

// Does as if a developer had pressed Control, Shift and D, and then this key.
void PressDebugKey(char key) {
    constexpr uint32_t kModifiers = 42;
    // Debug keys are switched on for as long as this object lives. The destructor puts the earlier
    // setting back on each way out, also when a key's handler throws.
    const struct Forced {
        int32_t before = std::exchange(gDebugSwitches.debugkeys, 1);
        ~Forced() { gDebugSwitches.debugkeys = before; }
    } forced;
    const auto press = [](char one) {
        WEvent event = {};
        event.what = 6;
        event.input.modifiers = kModifiers;
        event.input.character = uint32_t(one);
        HandleDebugKey(event);
    };
    if (!DebugKeysArmed()) press('D');  // shortly after another command it is one itself
    press(key);
}

// The record is handed over as it lies in memory, so MemCounters must stay four int32_t in the
// order of the cluster, 16 bytes together. The type is built on the first call and kept.
MgErr DumpCounters(const Call& call) {
    MemCounters counters;
    GetMemCounters(&counters);
    static const TDImpPtr type =
        (MakeClusterTD() << GetInt32TDR() << GetInt32TDR() << GetInt32TDR() << GetInt32TDR()).Canonical();
    return call.Give(&counters, type);
}

// A missing parameter counts as 0 and turns the mirror off; a number such as 3 is refused and
// changes nothing.
MgErr SetMirrorState(const Call& call) {
    enum State : int32_t { kOff = 0, kOn = 1, kClear = 2 };
    LStrOutput* const mirror = GetDebugPrintMirror();
    if (!mirror) return kErrBadArg;
    switch (call.Number(kOff)) {
        case kOff:
            // Printed before the switch, while a mirror that was on can still take the message;
            // kOn has the reverse order for the same reason.
            mirror->Printf("gDPrintf Mirroring Off\n");
            mirror->SetOn(false);
            return kErrNone;
        case kOn:
            // Turning the mirror off again doesn't undo this.
            gDebugSwitches.debugging = 1;
            mirror->SetOn(true);
            mirror->Printf("gDPrintf Mirroring On\n");
            return kErrNone;
        case kClear:
            mirror->Open(StringOutput::kTruncate);
            return kErrNone;
        default:
            return kErrBadArg;
    }
}
MgErr GetMirror(const Call& call) {
    const LStrOutput* const mirror = GetDebugPrintMirror();
    return mirror ? call.Give(LStrHandleToStdString(mirror->Text())) : MgErr{kErrNoMemory};
}

// Changes a setting that is on or off, by its name.
MgErr SetOption(const Call& call) {
    // For foo=1 the sign is at place 3: the name is the 3 characters before it, and the number is
    // read from place 4. Blanks aren't skipped: in "foo =1" the blank belongs to the name, and
    // from_chars refuses "foo= 1".
    const std::string text = call.Text();
    const size_t equals = text.find('=');
    if (equals == std::string::npos) return kErrBadArg;
    const Setting option = FindSwitch(text.substr(0, equals));
    int32_t value;
    const char* const end = text.data() + text.size();
    // A number beyond the range of int32_t fails too, with result_out_of_range, so value is used
    // below only when it was set.
    if (option.index < 0 || std::from_chars(text.data() + equals + 1, end, value).ec != std::errc()) return kErrBadArg;
    SetSetting(option, value);
    return kErrNone;
}
MgErr ReadOption(const Call& call) {
    const Setting option = FindSwitch(call.Text());
    if (option.index < 0) return kErrBadArg;
    const int32_t value = GetSetting(option);
    return call.Give(&value, GetInt32TDR());
}

// Declared ahead, since the table below names Help and Help reads the table.
MgErr Help(const Call& call);

// Macros, because adjacent literals join into one at compile time, which a constant of type const
// char* couldn't do.
#define NO_PARAMS R"(\nParams: connect to constant\nOutput: ignore\n)"
#define SYNTAX                                                                                 \
    R"(\n        the parser is very naive, so please be careful to match the syntax exactly\)" \
    "\n"

// The texts have "\n" as two characters, since programs show them as they are.
constexpr struct {
    // Compared as a whole, with case and blanks. Help lists the commands with a null run as well,
    // and gives their texts.
    const char* name;
    MgErr (*run)(const Call& call);  // null: this engine has nothing for the command to work on
    const char* help;
} kCommands[] = {
    {"Clear Mem Counters",
     [](const Call&) {
         SetMemCounters({});
         return MgErr{kErrNone};
     },
     "Clears the internal memory counters in memory" NO_PARAMS},
    {"Dump Mem Counters", DumpCounters,
     R"(reads the internal memory counters and places them into a variant for transport back to the calling VI. Params: connect to constant\nOutput: The variant consists of a cluster of 4 int32s:\n1) DSNewHandle Counter\n2) DSNewPointer Counter\n3) DSSetHandleSize Counter\n4) Calls to DSSetHandleSize that caused the buffer to move\n)"},
    {"Toggle DPrintfs",
     [](const Call&) {
         PressDebugKey('|');
         return MgErr{kErrNone};
     },
     "simulates pressing the key to toggle DPrintfs to the output window" NO_PARAMS},
    {"Toggle HeapPeek", nullptr, "simulates pressing the key to toggle heappeek display" NO_PARAMS},
    {"Toggle Sanity Checking", nullptr, "simulates pressing the key to toggle sanity checking" NO_PARAMS},
    {"Print OLE Variants", nullptr, "simulates pressing the key print OLE variants" NO_PARAMS},
    {"Toggle Window Monitor",
     [](const Call&) {
         PressDebugKey('W');
         return MgErr{kErrNone};
     },
     "simulates pressing the key to show the window monitor" NO_PARAMS},
    {"Toggle File Debugging", nullptr, "simulates pressing the key to toggle file debugging" NO_PARAMS},
    {"Toggle Memory Debugging",
     [](const Call&) {
         ToggleMemoryChecking();
         return MgErr{kErrNone};
     },
     "simulates pressing the key to toggle memory debugging" NO_PARAMS},
    {"DS Heap Check", [](const Call&) { return DSHeapCheck(1); },
     "simulates pressing the key to start an DSHeapCheck" NO_PARAMS},
    {"Toggle NConnInfo", nullptr, "simulates pressing the key to turn on/off connection manager dprintfs" NO_PARAMS},
    {"SetDPrintfMirrorState", SetMirrorState,
     R"(Enables, disables, or clears the gDPrintf mirror\nParams: connect to integer\n0-Turn mirroring off\n1-Turn mirroring on\n2-Clear mirror\nOutput: ignore\n)"},
    {"GetDPrintfMirror", GetMirror,
     R"(Gets the log of gDPrintf messages\nParams: connect to constant\nOutput: Variant containing a string with the gDPrintf message log\n)"},
    {"DoHeapCheckAction",
     [](const Call&) {
         HeapCheckNow();
         return MgErr{kErrNone};
     },
     R"(Performs a MemCheckHeap()\nParams: connect to constant\nOutput: Ignore\n)"},
    {"Help", Help,
     R"(Prints out the list of commands\nParams: connect to constant\nOutput: Variant containing string with the help information\n)"},
    {"?", Help,
     R"(Prints out the list of commands\nParams: connect to constant\nOutput: Variant containing string with the help information\n)"},
    {"ForceRecompileAll", nullptr,
     R"(simulates pressing Ctrl-Shift-Run to force all VIs in memory to be recompiled\nIMPORTANT: Make sure the VI that calls this is marked as Run In UI!\nParams: pop-up and choose create constant\nOutput: ignore\n)"},
    {"Print DS Stats", [](const Call& call) { return call.output ? call.Give(WriteDSStatsFile()) : MgErr{kErrNone}; },
     R"(simulates pressing the key to send dataspace stats to a file\nParams: ignored\nOutput: file path in string native form\n)"},
    {"SetStressHeaps",
     [](const Call& call) {
         DbgMsg(kDPrintf) << (call.Number(0) ? "Heap Stressing On" : "Heap Stressing Off");
         return MgErr{kErrNone};
     },
     R"(Sets the status of heap stressing\nParams: connect to integer\n0-Stress Heaps Off\n1-Stress Heaps On\nOutput: ignore\n)"},
    {"Test Aliases", nullptr,
     R"(Tests machine aliases only in debug buildParams:\nOutput: Result of the Test: Zero Success\n)"},
    {"Set Zud Option", SetOption,
     R"(Sets an option in Zud, but via VI Server instead\nParams: setting (name as it appears in Zud) to change = <integer>\n        e.g.: foo=1)" SYNTAX
     "Output: ignore\\n"},
    {"Read Zud Option", ReadOption,
     R"(Reads an option from Zud, but via VI Server instead\nParams: setting (name as it appears in Zud) to read\n        e.g.: foo)" SYNTAX
     "Output: the integer value of that variable.\\n"},
};

// A known name gets its help text alone. An unknown one gets a notice and then the full list; no
// name gets the list without the notice. Without an output the result is kErrBadArg, from Give.
MgErr Help(const Call& call) {
    const std::string wanted = call.Text();
    std::string text;
    for (const auto& command : kCommands)
        if (wanted == command.name) return call.Give(std::string(command.help) + "\\n");
    if (!wanted.empty()) text = "Command Not Found\\n";
    text += "Command List:\\n";
    for (const auto& command : kCommands) text += std::string(command.name) + "\\n";
    return call.Give(text +
                     "\\nFor help on an individual command, wire a string up to the 'Params' input containing the name "
                     "of the command you want help on.\\n");
}

}  // namespace

// A null run is passed over like a name that doesn't match, so the loop runs out and both end in
// the same error. TryMgErr surrounds the command because building strings can throw.
MgErr ExecuteNamedAction(const char* name, const QxVariant* params, QxVariant** output, uint64_t) {
    if (!name) return kErrBadArg;
    for (const auto& command : kCommands)
        if (!std::strcmp(name, command.name) && command.run)
            return TryMgErr([&] { return command.run({params, output}); });
    return kErrNotSupported;
}
