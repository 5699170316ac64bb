// Dialogs that drawing, printing, loading and running code opens. For the UI thread.
#pragma once
#include <initializer_list>
#include <string>

#include "mgcore/MgTypes.h"

class PathRef;
struct PrintRecord;

// Notices and questions: see dialogs/Alerts.h. An empty text stands for the usual one.
constexpr int32_t kAnyPlace = 32767;
void OneButtonAlertStd(const std::string& message, const std::string& button, const std::string& title,
                       int32_t h = kAnyPlace, int32_t v = kAnyPlace);
bool TwoButtonAlertStd(const std::string& message, const std::string& first, const std::string& second,
                       int32_t defaultButton, const std::string& title, int32_t h = kAnyPlace, int32_t v = kAnyPlace);
// Asks a question whose last button does harm. Answers 0 when the alert is closed, or cannot be shown. Up to three
// buttons.
int32_t AskUser(const std::string& message, std::initializer_list<std::string> buttons, int32_t defaultButton,
                const std::string& title = {});
// Shows what an error code means, with the file that it concerns or more about it. Shows nothing for code 0, nor while
// such an alert is open already.
void ErrDialog(MgErr code, const PathRef* path = nullptr);
void ErrDialogStd(MgErr code, const std::string& more);

// The print dialogs. They answer 0 when the user has cancelled them.
int32_t RunPrintStyleDialog(uint32_t* landscape, uint32_t* pageSize);  // also asks for the print command
int32_t RunPrintJobDialog(PrintRecord** record);                       // asks which pages to print
