// What the dialogs of programs ask of those who show panels on other machines.
#pragma once
#include <string>

#include "qxrt/PostedProcedures.h"

struct ProgramQuestion {
    std::string message, firstButton, secondButton;
    bool hasSecond = false;
    uint8_t* answer = nullptr;  // of the caller; 1 for the first button
};
// Who operates the panel of the program, or of one that has called it, may sit elsewhere: then he sees the dialog. True:
// the posted procedure goes on, and ends with his answer.
bool AskViewer(const PostedProcBlock& posted, const ProgramQuestion& question);
