/*
 * Times finding the target of a key press, through KeyMap and through a std::map with the same
 * thousand keys. PanelWithKeys binds each key in both, and Press makes the events for both loops.
 */
#include <map>
#include <memory>

#include "Bench.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/SuperCluster.h"
#include "panel/KeyMap.h"
#include "windows/Input.h"

namespace {

constexpr int kKeys = 1000, kPresses = 1000000;

struct PanelWithKeys {
    PanelWithKeys() {
        auto* const panel = static_cast<SuperCluster*>(NewObject(heap, 0, kFrontPanelClass));
        HeapExtension(heap)->root = panel;
        KeyMap map(heap);
        for (int i = 0; i < kKeys; i++) {
            const QXKey key = {vkAscii, i, 0};
            map.bind(key, panel, KeyAction::PanelMessage);
            same[key] = panel;
        }
    }
    ~PanelWithKeys() { DisposeHeapWithData(heap); }
    static WEvent Press(int i) {
        WEvent event = {};
        event.input.virtualKey = vkAscii;
        // The remainder is below 1000, so each press hits a bound key: 1 gives 919, 2 gives 838.
        // For large i the unsigned product wraps around, which changes the key but not its range.
        event.input.character = uint32_t(i) * 7919 % kKeys;
        return event;
    }
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    std::map<QXKey, BasicObject*> same;
};

}  // namespace

BENCH(KeyMap, "a million keys on a panel that has bound a thousand") {
    const auto panel = std::make_shared<PanelWithKeys>();
    bench.Ours([=] {
        // A new KeyMap is made for each press, so making it is part of the measured time.
        for (int i = 0; i < kPresses; i++) Keep(KeyMap(panel->heap).targetForEvent(PanelWithKeys::Press(i)));
    });
    bench.Against("std::map::find", [=] {
        for (int i = 0; i < kPresses; i++) {
            const WEvent event = PanelWithKeys::Press(i);
            // There is no check for end(), as Press makes only keys that the constructor has
            // bound.
            Keep(panel->same.find({event.input.virtualKey, int32_t(event.input.character), 0})->second);
        }
    });
}
