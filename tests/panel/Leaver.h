// A control that does something when it loses the keys, as a program that hears of a new value.
#pragma once
#include <functional>
#include <utility>

#include "heapobjs/Actions.h"
#include "heapobjs/DDO.h"
#include "windows/Input.h"

constexpr int32_t kLeaverClass = 405;
inline std::function<void()> gOnLeave;

class Leaver final : public DDO {
public:
    uint32_t Doit(DoitStep, uint32_t, ActionRecord& record) override {
        if (record.event.input.virtualKey == vkFinish && gOnLeave) std::exchange(gOnLeave, nullptr)();
        return record.event.input.virtualKey == vkEnter ? uint32_t{kReplyTrackOn} : 0;  // it keeps them
    }
};
inline const HeapClassRegistration<Leaver> gLeaverClass(kLeaverClass, "Leaver", kDDOClass, "DDO ");
