// A window with a message and up to three buttons, for which the user has to answer before he does anything else.
#pragma once
#include <functional>
#include <string>
#include <vector>

struct AlertWindow {
    std::string message, title;
    std::vector<std::string> buttons;
    int32_t defaultButton = 1;
    int32_t h, v;                     // on the screen; beyond 32765: in its middle
    int32_t otherButton = 0;          // this one does something and leaves the alert open; 0: none
    std::function<void()> otherWork;  // of that button; without it the button is gray
};
constexpr int32_t kAlertClosed = 0, kAlertNotShown = -1;  // the second one without a display, or on another thread
int32_t ShowAlertWindow(const AlertWindow& alert);        // the number of the button
