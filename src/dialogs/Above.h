// What dialogs need from other parts of the engine: calls of VIs, help, and viewers of panels on other machines. For
// the UI thread.
#pragma once
#include <functional>
#include <string>

#include "qxrt/Paths.h"
#include "qxrt/PostedProcedures.h"
#include "qxrt/Windows.h"

class VICallParams;
class VirtualInstrument;

// Options of CallVIByPath, which calls a VI whose terminals are given by name: see server/CallVI.h. The UI thread goes
// on handling events meanwhile. kErrBadArg: a terminal is missing, or has the other direction; kErrCallAborted: the
// call was aborted.
enum CallPanelOptions : uint32_t {
    kCallAsDialog = 0x1,  // if its panel shows, it is a dialog,
    kCallIsModal = 0x2,   // in front of all others
};
MgErr CallVIByPath(Path path, uint32_t options, const VICallParams& params, uint32_t application = UINT32_MAX);

MgErr OpenHelpOfVI(VirtualInstrument& vi);  // the document that the author has named; kErrNotFound: there is none
bool HelpDocumentExists(int32_t number);    // see GetHelpPath
MgErr OpenHelpTopic(int32_t number, const char* topic);

struct ProgramQuestion {
    std::string message, firstButton, secondButton;
    bool hasSecond = false;
    std::function<void(bool isFirst)> answered = {};  // isn't called when the program no longer waits
};
// Shows a program's question to the viewer on another machine who operates the panel of the program, or of one of its
// callers. True: the viewer has been asked, and the posted procedure ends with the answer.
bool AskViewer(const PostedProcBlock& posted, const ProgramQuestion& question);

// Make one while a program asks for a file. A debugger on another machine is told that the program waits. When a viewer
// on another machine operates the program's panel, nobody is asked, since the viewer can't choose files here.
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
