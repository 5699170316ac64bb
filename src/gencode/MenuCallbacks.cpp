// Menus of running programs, module 29.
#include "gencode/CallbackModules.h"
#include "panelmenus/MenuQuestions.h"
#include "panelmenus/RunTimeMenus.h"

namespace gencode {

// Position is the routine's number, 0 to 4, so a new routine goes after the last one.
static const Routine kRoutines[] = {
    /* 0 */ ROUTINE(RTMGetMenuSelection), ROUTINE(RTMGetMenuItemInfo), ROUTINE(RTMGetMenuShortcutInfo),
    /* 3 */ ROUTINE(RTMAddMenuSelOccur),  ROUTINE(RTMGetCurVIsMenu),
};

namespace {
// Module number, then the number of table entries.
struct RunTimeMenuGencodeCallbacks final : CallbackModule_T<RunTimeMenuGencodeCallbacks, 29, 5> {
    static constexpr const char* kName = "RunTimeMenuGencodeCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

// Built on first use and shared by later callers, who don't own it.
ICallbackModule* GetRunTimeMenuCallbacks() {
    static RunTimeMenuGencodeCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
