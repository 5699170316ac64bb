// Undo for other things than values of controls: settings of a VI, texts of objects. For the UI thread.
#pragma once
#include <functional>
#include <memory>
#include <utility>

class VirtualInstrument;

// exchange puts back the old state, and keeps the state that it replaces for the next time. Undo and redo call it in
// turn, as long as the VI's panel lives. Without an open transaction nothing is kept. bytes: about what exchange keeps
// in memory, where that may be much.
void BkUpOther(const VirtualInstrument* vi, std::function<void()> exchange, size_t bytes = 0);

// Changes something, and calls get before and after. When the answers differ, undo gives the old one to set, and the
// result is true.
template <class Get, class Set, class Change>
bool ChangeWithBackup(const VirtualInstrument* vi, const Get& get, const Set& set, const Change& change) {
    const auto old = std::make_shared<std::decay_t<decltype(get())>>(get());
    const auto keep = [&] {
        if (get() == *old) return false;
        BkUpOther(vi, [old, get, set] {
            auto now = get();
            set(*old);
            *old = std::move(now);
        });
        return true;
    };
    try {
        change();
    } catch (...) {
        keep();  // a part of the change may have happened
        throw;
    }
    return keep();
}
