// Questions to the user, and notices that he has to confirm. The arguments are explained in the public header. For the
// UI thread; other events are handled meanwhile, and programs may close panels. An unattended application shows no
// alerts: they go into the log, and the default button is the answer. Without a display the text goes where WAlert puts
// it, and the answer is as if the alert had been closed.
#pragma once
#include "QXManager/Above.h"  // declares the alerts that lower folders use, too
#include "qxrt/Alerts.h"
#include "qxrt/Windows.h"

constexpr uint32_t kMessageIsHandle = 48, kMessageIsCText = 52, kMessageIsPStr = 53;

void OneButtonAlert(uint32_t kind, const void* message, ConstPStr button = nullptr, int32_t h = kAnyPlace,
                    int32_t v = kAnyPlace, ConstPStr title = nullptr);
int32_t TwoButtonAlert(uint32_t kind, const void* message, ConstPStr first, ConstPStr second, int32_t defaultButton,
                       int32_t h = kAnyPlace, int32_t v = kAnyPlace, ConstPStr title = nullptr);
// An alert with a button that opens a topic of a help document.
void OneButtonAlertWithHelpStd(const std::string& message, const std::string& button, uint32_t document,
                               const char* topic, int32_t h = kAnyPlace, int32_t v = kAnyPlace);

// As AskUser. Whoever destroys the window takes the question back: the answer is as if the user had closed it.
int32_t AskUserIn(WindHandle* window, const std::string& message, std::initializer_list<std::string> buttons,
                  int32_t defaultButton);
// The same for a notice or a question that can be switched off, as OneButtonAlertStd and TwoButtonAlertStd.
int32_t AlertIn(WindHandle* window, const std::string& message, std::initializer_list<std::string> buttons);

// Messages about a file: a text of the application with a place for the path, which is shortened to fit.
std::string GetPathMessage(int32_t list, int32_t entry, const PathRef& path);
bool PathMessageAlertStd(int32_t list, int32_t entry, const PathRef& path, bool oneButton, const std::string& first,
                         const std::string& second, int32_t defaultButton);
MgErr ShortenPathForDisplay(const PathRef& path, int32_t most, PStr out);  // most: how many bytes
