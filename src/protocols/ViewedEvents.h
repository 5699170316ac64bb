// Events for programs that run on other machines while their user sits here. Events of viewed panels are sent there,
// and what the user wants to do waits for the program's answer where it wants to be asked. On the UI thread.
#pragma once
#include "protocols/PanelConnection.h"

void WantViewedEvent(const FPClientConnection& connection, FPClientVIRec& record, const FPEventRegistration& event,
                     bool on);
// Ends them all: the program there wants no more events.
void ForgetViewedEvents(FPClientVIRec& record);
void TakeEventAnswer(const FPClientConnection& connection, const VirtualInstrument& vi, const FPFilteredEvent& answer);
void UnlockViewedPanel(const VirtualInstrument& vi);  // the program has handled the event that has locked the panel
// The user loses control, or begins anew: what he has done before may never be answered.
void ForgetViewedInput(const VirtualInstrument& vi);
void TakeTagNames(const FPClientConnection& connection, const FPBytes& answer);  // names of instruments there
