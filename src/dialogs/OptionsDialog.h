// A dialog for settings with a few named values each. A click on a setting chooses its next value. For the UI thread.
#pragma once
#include <functional>
#include <string>
#include <vector>

struct DialogOption {
    std::string name;
    uint32_t value;                                   // an index in values
    std::function<void(uint32_t value)> change;       // called after OK, if the value has changed
    std::vector<std::string> values = {"Off", "On"};  // the user can't choose empty ones
};
void ShowOptionsDialog(const std::vector<DialogOption>& options);
