// The properties of VIs for programs, by number. ThisApp has checked that the request is allowed, and has loaded the
// panel where it is needed. On the UI thread.
#pragma once
#include "heapobjs/ObjectProperties.h"
#include "server/References.h"

uint32_t VIPropertyFlags(uint32_t property);  // answers PropFlags of heapobjs/ObjectProperties.h
PropType VIPropertyType(uint32_t property);

// Reads or writes the property of the entry. kErrNoProperty: there is no such property; kErrReadOnly: it can't be
// written; kErrNotServed: only editors have it; kErrNotSupported: not on this system. program: the VI whose node makes
// the request.
MgErr AccessVIProperty(VIRef& ref, PropEntry& entry, const VirtualInstrument* program = nullptr,
                       std::string* errorText = nullptr);

// The states of a panel's window for programs.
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
// kErrNoWindowState: the state doesn't exist; kErrNoPanel: the panel can't be opened. program: the VI whose node makes
// the request; a viewer who operates its panel from another machine sees this panel, too, unless it is hidden.
MgErr SetPanelWindowState(VirtualInstrument& vi, PanelWindowState state, bool activate,
                          const VirtualInstrument* program);
// Opens a panel in a window here. Without a display it is enough that a viewer sees it: see ShowDynamicPanelToViewer.
bool OpenPanelOrLeaveItToViewer(VirtualInstrument& vi, bool show, bool isSeenByViewer);
