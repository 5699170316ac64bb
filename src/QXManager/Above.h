// What those who draw, print, load and run ask of dialogs. For the UI thread.
#pragma once
#include <initializer_list>
#include <iosfwd>  // names std::string

#include "mgcore/MgTypes.h"

class PathRef;
struct PrintRecord;

// Notices and questions: see dialogs/Alerts.h. An empty text stands for the usual one.
constexpr int32_t kAnyPlace = 32767;
void OneButtonAlertStd(const std::string& message, const std::string& button, const std::string& title,
                       int32_t h = kAnyPlace, int32_t v = kAnyPlace);
bool TwoButtonAlertStd(const std::string& message, const std::string& first, const std::string& second,
                       int32_t defaultButton, const std::string& title, int32_t h = kAnyPlace, int32_t v = kAnyPlace);
// For questions whose last button does harm: 0 when the alert is closed, or cannot be shown. Up to three buttons.
int32_t AskUser(const std::string& message, std::initializer_list<std::string> buttons, int32_t defaultButton);
// What an error code means, and the file that it concerns or more about it. Nothing for code 0, nor while such an alert
// is open already.
void ErrDialog(MgErr code, const PathRef* path = nullptr);
void ErrDialogStd(MgErr code, const std::string& more);

// Printing. 0: the user has cancelled them.
int32_t RunPrintStyleDialog();                    // the paper, how it lies, and the print command
int32_t RunPrintJobDialog(PrintRecord** record);  // which pages
