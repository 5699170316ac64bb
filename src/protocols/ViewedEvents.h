// What programs on other machines want to know of their user, who sits here: events of the panels that windows here
// show go to them, and what he wants to do waits for their answer. On the UI thread.
#pragma once
#include "protocols/PanelConnection.h"

void WantViewedEvent(const FPClientConnection& connection, FPClientVIRec& record, const FPEventRegistration& event,
                     bool on);
void ForgetViewedEvents(const FPClientConnection& connection, FPClientVIRec& record);  // nobody there wants any more
void TakeEventAnswer(const FPClientConnection& connection, const VirtualInstrument& vi, const FPFilteredEvent& answer);
void UnlockViewedPanel(const VirtualInstrument& vi);  // the program has handled what has happened there
void TakeTagNames(const FPClientConnection& connection, const FPBytes& answer);  // of instruments there
