// Tells programs that the application is being closed, if they handle that event. They may have much to save: the close
// goes on once all of them have handled the event, or have ended.
#pragma once
#include <functional>

struct AppCloseD;

// goOn is called on the UI thread after that. False: no program handles the event, and goOn isn't called.
bool TellProgramsOfClose(const AppCloseD& record, std::function<void()> goOn);
