// The dialog for developers with options that they may change while the engine runs: where messages go, and all
// switches that users can set.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "QXManager/PrintSettings.h"
#include "debugger/ErrorTools.h"
#include "dialogs/OptionsDialog.h"
#include "mgcore/Settings.h"
#include "panel/Above.h"

static DialogOption OptionOf(std::string name, Setting setting) {
    return {std::move(name), uint32_t(GetSetting(setting)),
            [=](uint32_t value) { SetSetting(setting, int32_t(value)); }};
}
static DialogOption OptionOf(const char* name, int32_t* value) {
    const auto change = [=](uint32_t now) { __atomic_store_n(value, int32_t(now), __ATOMIC_RELAXED); };
    return {name, uint32_t(*value), change};
}

void ShowDebugOptions() {
    static bool isShown;
    if (isShown) return void(DbgMsg(kDPrintf) << "Ignoring command to show multiple debug options dialogs.");
    std::vector<DialogOption> options = {
        OptionOf("Debug Printing {Ctrl+Shft+|}", &gDebugSwitches.debugging),
        OptionOf("dwarn_logging", GetMessageSwitch(MessageSwitch::kLogsWarnings)),
        OptionOf("dprintf_logging", GetMessageSwitch(MessageSwitch::kLogsPrints)),
        OptionOf("dwarn_dialog", GetMessageSwitch(MessageSwitch::kShowsWarnings)),
        OptionOf("dwarn_dialog_multiples", GetMessageSwitch(MessageSwitch::kShowsThemAgain)),
        OptionOf("PostScriptPrinting", static_cast<int32_t*>(PrintConfig().postScriptPrinting.ValuePtr())),
        OptionOf("Z Compress VPK Level", "ZCompressLevel"),
    };
    options.back().values = {"0", "1", "2", "3", "4", "5", "6", "7", "8", "9"};
    const auto fixed = int32_t(options.size());
    int32_t place = 0;
    ForEachSetting([&](const SettingGroup& group, const char* name, uint32_t length) {
        const Setting setting(place++);
        if (group.type != SettingType::kBool) return;
        const bool isNumber = name[0] == '#';
        options.push_back(
            OptionOf(isNumber ? GetConfigTokenName(std::atoi(name + 1)) : std::string(name, length), setting));
    });
    std::sort(options.begin() + fixed, options.end(), [](const DialogOption& a, const DialogOption& b) {
        return strcasecmp(a.name.c_str(), b.name.c_str()) < 0;
    });
    isShown = true;
    ShowOptionsDialog(options);
    isShown = false;
}
