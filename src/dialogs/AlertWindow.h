// A window with a message and up to three buttons. The user has to answer it before he can do anything else.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "qxrt/Windows.h"

struct AlertWindow {
    std::string message, title;
    std::vector<std::string> buttons;
    int32_t defaultButton = 1;
    int32_t h, v;                     // the place on the screen; beyond 32765: the middle
    int32_t otherButton = 0;          // a button that leaves the alert open; 0: none
    std::function<void()> otherWork;  // what otherButton does; without it the button is gray
    WindHandle* shown = nullptr;      // gets the window; whoever destroys that closes the alert
};
constexpr int32_t kAlertClosed = 0, kAlertNotShown = -1;  // kAlertNotShown: there is no display, or on other threads
int32_t ShowAlertWindow(const AlertWindow& alert);        // answers the number of the button
