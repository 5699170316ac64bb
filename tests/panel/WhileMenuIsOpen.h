// What a program does while a menu is open, before the user goes on.
#pragma once
#include <functional>

#include "menus/Menus.h"
#include "windows/EventQueue.h"

inline void WhileMenuIsOpen(const std::function<void()>& act) {  // which has to live until then
    const auto run = [](uint64_t one, uint64_t, uint64_t, uint64_t) {
        (*reinterpret_cast<const std::function<void()>*>(one))();
    };
    PostUserProcEvent(run, reinterpret_cast<uint64_t>(&act), 0, 0, 0, false,
                      [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
}
