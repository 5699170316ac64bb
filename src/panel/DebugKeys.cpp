#include "panel/DebugKeys.h"

#include <cstring>

#include "QXManager/RenderControl.h"
#include "context/QXContext.h"
#include "debugger/ErrorTools.h"
#include "debugger/MemoryReports.h"
#include "execsys/ExecSystem.h"
#include "execsys/RunQueue.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "panel/Above.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Time.h"
#include "typedesc/InstrTypes.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/Input.h"
#include "windows/MainLoop.h"

static uint32_t gArmedUntilMs;  // 0: not armed

static const char* OnOff(bool on) {
    return on ? "on" : "off";
}
static void ToggleSwitch(int32_t* value, const char* name) {
    *value = !*value;
    DbgMsg(kDPrintf) << name << " is " << OnOff(*value);
}

static void ListKeys();
static void ListVIs() {
    int32_t number = 0;
    for (const QXContext* const context : QXContext::All()) {
        DebugStream title(QX_SOURCE_NAME, __LINE__, kDPrintf);
        DbgFmtQXContext(title << "*** VIs in ", context->GetNumber());
        for (TestSetIterator all(context->GetNumber()); const VirtualInstrument* const vi = all.Next();) {
            DebugStream line(QX_SOURCE_NAME, __LINE__, kDPrintf);
            DbgOutVI(line << "     " << number++ << " state " << vi->GetInstrState() << " ", vi);
        }
    }
}

// Shows test warnings. The user chooses: a single one, or many from one place or two.
static void WarnForTest() {
    static uint32_t tests;
    std::string kind;
    if (CfgGetDefault(FourCC("NStr"), "MorvikSpecialDWarn", &kind)) return;
    const auto is = [&](const char* wanted) { return !strcasecmp(kind.c_str(), wanted); };
    const bool fromTwo = is("multiLots"), fromOne = is("singleLots");
    if (!fromTwo && !fromOne && !is("single") && !is("true")) return;
    const int32_t count = fromTwo || fromOne ? 30 : 1;
    for (int32_t i = 0; i < count; i++) {
        DbgMsg(kDWarn) << "Morvik Special " << kind.c_str() << " gDWarn #" << tests << " iteration " << i;
        if (fromTwo)
            DbgMsg(kDWarn) << "Morvik Special " << kind.c_str() << " gDWarn #" << tests << " B iteration " << i;
    }
    tests++;
}
static void CrashForTest() {
    int32_t isWanted = 0;
    if (!CfgGetDefault(FourCC("I32 "), "MorvikSpecialCrash", &isWanted) && isWanted == 1)
        DbgMsg(kDAbort) << "Morvik Special gDAbort";
}

static constexpr struct {
    char key;
    const char* what;
    void (*carryOut)();
} kCommands[] = {
    {'A', "check the heap", [] { DSHeapCheck(1); }},
    {'B', "statistics of types",
     [] {
         DebugStream message(QX_SOURCE_NAME, __LINE__, kDPrintf);
         DumpTDDictionaryStats(message);
     }},
    {'C', "end the engine, when \"MorvikSpecialCrash\" is 1", CrashForTest},
    {'D', "the sizes of all programs' values, in a file",
     [] { DbgMsg(kDPrintf) << "Sizes of values are in " << WriteDSStatsFile().c_str(); }},
    {'E', "check what the execution queues, or no longer",
     [] {
         SetCheckQElements(!ChecksQElements());
         DbgMsg(kDPrintf) << "Checking of queued elements is " << OnOff(ChecksQElements());
     }},
    {'M', "check the memory all the time, or no longer",
     [] { DbgMsg(kDPrintf) << "Memory checking is " << OnOff(ToggleMemoryChecking()); }},
    {'N', "change switches", ShowDebugOptions},
    {'O', "draw panels off the screen first, or no longer",
     [] {
         SetSetting(kDrawOffScreen, !GetSetting(kDrawOffScreen));
         DbgMsg(kDPrintf) << "Drawing off the screen is " << OnOff(GetSetting(kDrawOffScreen));
     }},
    {'P', "this list", ListKeys},
    {'W', "the windows, from the front", DumpWindows},
    {'Z', "the execution queues, and the events that wait",
     [] {
         DumpExecSystems();
         DumpEventQueue();
     }},
    {':', "warnings for a test, as \"MorvikSpecialDWarn\" says", WarnForTest},
    {';', "the same", WarnForTest},
    {'_', "edges of solid controls alone, or all of them",
     [] {
         RMToggleWireFrame();
         WInvalRect(kEveryWindow, nullptr);
     }},
    {'>', "the VIs in memory", ListVIs},
    {'{', "check the heap when that is on", [] { HeapCheckIfEnabled(); }},
    {'|', "echo every message, or no longer, also on targets",
     [] {
         ToggleSwitch(&gDebugSwitches.debugging, "The echo of messages");
         for (const QXContext* const context : std::vector<QXContext*>(QXContext::All()))
             SendDebugPrintingToTarget(context->GetNumber(), gDebugSwitches.debugging);
     }},
    {'~', "no alerts, or again", [] { ToggleSwitch(&gDebugSwitches.unattended, "Unattended mode"); }},
};
static void ListKeys() {
    DbgMsg(kDPrintf) << "Control, Shift and D, and within 3/4 of a second one of these:";
    for (const auto& command : kCommands) DbgMsg(kDPrintf) << " " << command.key << "  " << command.what;
}

bool DebugKeysArmed() {
    if (!gDebugSwitches.debugkeys || !gArmedUntilMs) return false;
    if (MillisecCmp(MilliSecs(), gArmedUntilMs) <= 0) return true;
    gArmedUntilMs = 0;
    return false;
}
bool HandleDebugKey(const WEvent& key) {
    constexpr uint32_t kWaitMs = 750;
    if (!gDebugSwitches.debugkeys || !(key.input.modifiers & kMenuModifier)) return false;
    const uint32_t character = key.input.character;
    if (!DebugKeysArmed()) {
        if (character == 'P') ListKeys();
        if (character == 'D') gArmedUntilMs = MilliSecs() + kWaitMs;
        return character == 'P';
    }
    for (const auto& command : kCommands)
        if (uint32_t(command.key) == character) command.carryOut();
    return true;
}
