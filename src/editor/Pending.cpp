// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "execsupp/Above.h"
#include "execsys/PanelTransfer.h"
#include "mgcore/DebugStream.h"

// There is no dialog yet that could tell of errors: the log does, and the program goes on.
bool UserSeesErrors() {
    return GetFrontPanelExec() != nullptr;
}
void ShowAutomaticErrorReport(const UnhandledError& error) {
    DbgMsg(kDWarn) << "Error " << error.code << " in " << error.callers.c_str() << ": " << error.source.c_str();
}
