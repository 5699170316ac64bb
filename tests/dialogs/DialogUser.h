// What a user does as soon as a window asks him.
#pragma once
#include <functional>

#include "actions/RunningPanel.h"
#include "windows/Input.h"

class DialogUserTest : public PanelProgramsTest {
protected:
    static void Answer(const std::function<void(WindHandle)>& act) {
        static std::function<void(WindHandle)> action;
        action = act;
        const auto look = [](uint64_t, uint64_t, uint64_t, uint64_t) { action(WActiveDocWind(0)); };
        PostUserProcEvent(look, 0, 0, 0, 0);
    }
    static void Press(WindHandle window, uint16_t key, uint32_t character = 0, uint32_t modifiers = 0) {
        WEvent event = {};
        event.what = weKey;
        event.window = window;
        event.input.virtualKey = key;
        event.input.character = character;
        event.input.modifiers = modifiers;
        WSendEvent(&event);
    }
};
