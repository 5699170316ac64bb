// What dialogs ask of VIs that work for them, of help, and of those who show panels on other machines. For the UI
// thread.
#pragma once
#include <functional>
#include <string>

#include "qxrt/Paths.h"
#include "qxrt/PostedProcedures.h"
#include "qxrt/Windows.h"

class VICallParams;
class VirtualInstrument;

// Calls of VIs whose terminals are named: see server/CallVI.h. The UI thread's events go on. 1: a terminal is missing,
// or of the other direction; 1039: the call was aborted.
enum CallPanelOptions : uint32_t {
    kCallAsDialog = 0x1,  // when its panel shows, it is a dialog,
    kCallIsModal = 0x2,   // before all others
};
MgErr CallVIByPath(Path path, uint32_t options, const VICallParams& params, uint32_t application = UINT32_MAX);

MgErr OpenHelpOfVI(VirtualInstrument& vi);  // what its author has named; 7: nothing is there
bool HelpDocumentExists(int32_t number);    // see GetHelpPath
MgErr OpenHelpTopic(int32_t number, const char* topic);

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
