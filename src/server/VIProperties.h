// What programs read and change of a VI, by the numbers of its properties. ThisApp has made sure that the request is
// allowed, and has loaded the panel where it is needed. On the UI thread.
#pragma once
#include "heapobjs/ObjectProperties.h"
#include "server/References.h"

uint32_t VIPropertyFlags(uint32_t property);  // PropFlags of heapobjs/ObjectProperties.h
PropType VIPropertyType(uint32_t property);

// Reads or writes the one that the entry names. 1028: there is none; 1029: it can't be written; 1043: only editors have
// it; 53: not on this system. program: whose node asks.
MgErr AccessVIProperty(VIRef& ref, PropEntry& entry, const VirtualInstrument* program = nullptr,
                       std::string* errorText = nullptr);

// The states that programs know of a panel's window.
enum PanelWindowState : uint32_t {
    kPanelUnset = 0,
    kPanelNormal = 1,
    kPanelClosed = 2,
    kPanelHidden = 3,
    kPanelMinimized = 4,
    kPanelMaximized = 5,
};
constexpr bool IsOnScreen(PanelWindowState state) {
    return state == kPanelNormal || state == kPanelMaximized;
}
// 1151: it is no state of a window; 1013: it can't be opened. program: whose node asks; who operates it from elsewhere
// sees the panel as long as it isn't hidden.
MgErr SetPanelWindowState(VirtualInstrument& vi, PanelWindowState state, bool activate,
                          const VirtualInstrument* program);
