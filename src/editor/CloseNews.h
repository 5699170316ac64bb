// Programs that handle the closing of their application are told of it. They may have much to save: the close goes on
// once all have handled the event, or have ended.
#pragma once
#include <functional>

struct AppCloseD;

// goOn is called on the UI thread afterwards. False: nobody wants to know, and it isn't called.
bool TellProgramsOfClose(const AppCloseD& record, std::function<void()> goOn);
