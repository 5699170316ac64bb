// Settings with a few named values each, which the user goes through by clicks. For the UI thread.
#pragma once
#include <functional>
#include <string>
#include <vector>

struct DialogOption {
    std::string name;
    uint32_t value;                                   // an index
    std::function<void(uint32_t value)> change;       // once the user has chosen another one, and OK
    std::vector<std::string> values = {"Off", "On"};  // an empty one can't be chosen
};
void ShowOptionsDialog(const std::vector<DialogOption>& options);
