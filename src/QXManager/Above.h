// What printing asks of the floors above.
#pragma once
#include <cstdint>

struct PrintRecord;

// Dialogs. 0: the user has cancelled them.
int32_t RunPrintStyleDialog();                    // the paper, how it lies, and the print command
int32_t RunPrintJobDialog(PrintRecord** record);  // which pages
