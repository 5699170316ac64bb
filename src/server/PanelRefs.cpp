/*
 * Gives each pair of a VI and a control UID one number, and finds the pair again by that number.
 * Two maps hold the two directions under one mutex, so each function locks once and sees both in
 * step. Numbers come from a shared counter that isn't set back when the pairs of a VI are
 * forgotten.
 */
#include "server/PanelRefs.h"

#include <map>
#include <mutex>
#include <new>
#include <tuple>
#include <utility>

#include "events/Above.h"

namespace {

using PanelObject = std::pair<VirtualInstrument*, uint32_t>;  // with the UID of a control, or 0
struct PanelRefs {
    std::mutex mutex;
    std::map<PanelObject, uint32_t> refs;
    std::map<uint32_t, PanelObject> objects;
    uint32_t last = 0x5A000000;  // so that hardly any other number is taken for a reference
};
PanelRefs& ThePanelRefs() {
    static PanelRefs& refs = *new PanelRefs;  // programs may still run while the process ends
    return refs;
}

}  // namespace

uint32_t RefOfPanelObject(VirtualInstrument* vi, uint32_t uid) try {
    if (!vi) return 0;
    PanelRefs& its = ThePanelRefs();
    const std::lock_guard hold(its.mutex);
    const auto found = its.refs.try_emplace({vi, uid}, 0u).first;
    // Zero marks a pair without a number: a new one, or one left by a call that ran out of memory
    // in the next statement. The counter moves only after that statement, so a later call can try
    // again with the same number, at first 0x5A000001.
    if (!found->second) {
        its.objects.emplace(its.last + 1, found->first);
        found->second = ++its.last;
    }
    return found->second;
} catch (const std::bad_alloc&) {
    return 0;
}

bool FindPanelObject(uint32_t ref, VirtualInstrument** vi, uint32_t* uid) {
    PanelRefs& its = ThePanelRefs();
    const std::lock_guard hold(its.mutex);
    const auto found = its.objects.find(ref);
    if (found == its.objects.end()) return false;
    std::tie(*vi, *uid) = found->second;
    return true;
}

void ForgetRefsOfVI(const VirtualInstrument* vi) {
    PanelRefs& its = ThePanelRefs();
    const std::lock_guard hold(its.mutex);
    std::erase_if(its.refs, [vi](const auto& one) { return one.first.first == vi; });
    std::erase_if(its.objects, [vi](const auto& one) { return one.second.first == vi; });
}
