// What the dialogs of programs ask of those who show panels on other machines.
#pragma once
#include <functional>
#include <string>

#include "qxrt/PostedProcedures.h"

struct ProgramQuestion {
    std::string message, firstButton, secondButton;
    bool hasSecond = false;
    std::function<void(bool isFirst)> answered = {};  // which button; only while the program waits
};
// Who operates the panel of the program, or of one that has called it, may sit elsewhere: then he sees the dialog.
// True: the posted procedure goes on, and ends with his answer.
bool AskViewer(const PostedProcBlock& posted, const ProgramQuestion& question);

// While a program asks for a file. Who debugs it from another machine knows that it waits; who operates its panel from
// there can't choose files here: it isn't asked then.
class FileDialogOfProgram {
public:
    explicit FileDialogOfProgram(const PostedProcBlock& posted);
    ~FileDialogOfProgram();
    FileDialogOfProgram(const FileDialogOfProgram&) = delete;
    FileDialogOfProgram& operator=(const FileDialogOfProgram&) = delete;
    bool MayAsk() const { return m_mayAsk; }

private:
    VirtualInstrument* m_vi;
    bool m_mayAsk;
};
