// Questions to the user, and notices that he has to confirm; how the arguments are meant stands in the public header.
// For the UI thread; other events are handled meanwhile, and programs may close panels.
//
// Nobody sees an alert of an unattended application: the log tells of it, and the answer is the default button. Without
// a display the text goes where WAlert puts it, and the answer is that of who closes the alert.
#pragma once
#include <initializer_list>
#include <iosfwd>  // names std::string

#include "qxrt/Alerts.h"

class PathRef;

constexpr uint32_t kMessageIsHandle = 48, kMessageIsCText = 52, kMessageIsPStr = 53;
constexpr int32_t kAnyPlace = 32767;

void OneButtonAlert(uint32_t kind, const void* message, ConstPStr button = nullptr, int32_t h = kAnyPlace,
                    int32_t v = kAnyPlace, ConstPStr title = nullptr);
int32_t TwoButtonAlert(uint32_t kind, const void* message, ConstPStr first, ConstPStr second, int32_t defaultButton,
                       int32_t h = kAnyPlace, int32_t v = kAnyPlace, ConstPStr title = nullptr);
// The number of the button, from 1; 3 when the alert is closed.
int32_t ThreeButtonAlert(uint32_t kind, const void* message, ConstPStr first, ConstPStr second, ConstPStr third,
                         int32_t defaultButton, int32_t h = kAnyPlace, int32_t v = kAnyPlace,
                         ConstPStr title = nullptr);
// With a button that opens a topic of a help document.
void OneButtonAlertWithHelp(uint32_t kind, const void* message, ConstPStr button, uint32_t document, const char* topic,
                            int32_t h = kAnyPlace, int32_t v = kAnyPlace);
// With buttons for "OK" and "Cancel".
bool TwoButtonAlertStockButtons(ConstPStr message, int32_t defaultButton, int32_t h = kAnyPlace, int32_t v = kAnyPlace);

// The same with strings, of which an empty one stands for the usual text.
void OneButtonAlertStd(const std::string& message, const std::string& button, const std::string& title,
                       int32_t h = kAnyPlace, int32_t v = kAnyPlace);
bool TwoButtonAlertStd(const std::string& message, const std::string& first, const std::string& second,
                       int32_t defaultButton, const std::string& title, int32_t h = kAnyPlace, int32_t v = kAnyPlace);
void OneButtonAlertWithHelpStd(const std::string& message, const std::string& button, uint32_t document,
                               const char* topic, int32_t h = kAnyPlace, int32_t v = kAnyPlace);
// For questions whose last button does harm: 0 when the alert is closed, or cannot be shown. Up to three buttons.
int32_t AskUser(const std::string& message, std::initializer_list<std::string> buttons, int32_t defaultButton);

// About a file: the message is a text of the application with a place for the path, which is shortened to fit.
std::string GetPathMessage(int32_t list, int32_t entry, const PathRef& path);
bool PathMessageAlertStd(int32_t list, int32_t entry, const PathRef& path, bool oneButton, const std::string& first,
                         const std::string& second, int32_t defaultButton);
bool PathMessageAlert(int32_t list, int32_t entry, const PathRef& path, bool oneButton, ConstPStr first,
                      ConstPStr second, int32_t defaultButton);
MgErr ShortenPathForDisplay(const PathRef& path, int32_t most, PStr out);  // bytes

// What an error code means, and the file that it concerns or more about it. Nothing for code 0, nor while such an alert
// is open already.
void ErrDialog(MgErr code, const PathRef* path = nullptr);
void ErrDialogWithHelp(MgErr code, const PathRef* path, uint32_t document, const char* topic);
void ErrDialogStd(MgErr code, const std::string& more);
