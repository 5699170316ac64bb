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
        const auto look = [](uint64_t, uint64_t, uint64_t, uint64_t) {
            const auto now = action;  // it may ask for another one
            now(WActiveDocWind(0));
        };
        PostUserProcEvent(look, 0, 0, 0, 0);
    }
    // As soon as another window asks him. When none comes, he closes the one that is there.
    static void AnswerNext(WindHandle before, const std::function<void(WindHandle)>& act, int32_t looks = 20000) {
        Answer([=](WindHandle now) {
            if (now && now != before && WIsVisible(now)) return act(now);
            if (looks) return AnswerNext(before, act, looks - 1);
            ADD_FAILURE() << "no other window has come";
            if (now) Press(now, vkEscape);
        });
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
