/*
 * Remembers where the objects of each pane lie, so that a search for those near a rectangle
 * needn't ask the objects. Of looks up the pane's map and has Follow rebuild it when the shared
 * stamp, the list or its length has changed. Find then tests the bounds of whole blocks before the
 * places inside them.
 */
#include "panes/PaneMap.h"

#include <algorithm>
#include <climits>
#include <unordered_map>

#include "heapobjs/Label.h"
#include "panes/Pane.h"

// Starts at 1 as new maps hold 0, so that a new map counts as outdated.
uint32_t gPlacesStamp = 1;

static std::unordered_map<const Pane*, PaneMap>& Maps() {
    // Never destroyed, so panes that go late at exit can still call Forget.
    static auto& maps = *new std::unordered_map<const Pane*, PaneMap>;
    return maps;
}
const PaneMap& PaneMap::Of(const Pane* pane) {
    PaneMap& map = Maps()[pane];
    map.Follow(pane->zPlaneList);
    return map;
}
void PaneMap::Forget(const Pane* pane) {
    Maps().erase(pane);
}

static constexpr Rect kEverywhere = {INT16_MIN, INT16_MIN, INT16_MAX, INT16_MAX};

static Rect PlaceOf(BasicObject* object) {
    if (!object) return {};
    // Comments may point to something far away.
    if (ObjClassId(object) == kLabelClass && static_cast<const Label*>(object)->attachment) return kEverywhere;
    constexpr int32_t kFrames = 12;  // around an object: the focus frame and others
    // The sums are made in 32 bits and then limited: an edge at 32760 gives 32772 and is kept as
    // 32767, where it would otherwise wrap to the far side.
    const auto pinned = [](int32_t edge) { return int16_t(std::clamp<int32_t>(edge, INT16_MIN, INT16_MAX)); };
    Rect r = {};
    object->GetBounds(&r);
    return {pinned(r.top - kFrames), pinned(r.left - kFrames), pinned(r.bottom + kFrames), pinned(r.right + kFrames)};
}

void PaneMap::Follow(const ObjList* objects) {
    const int32_t count = objects ? objects->count : 0;
    if (m_stamp == gPlacesStamp && m_list == objects && m_places.size() == size_t(count)) return;
    m_places.clear();
    m_blocks.clear();
    for (int32_t i = 0; i < count; i++) {
        // Null entries get a place too, so that indexes here match those of the list.
        const Rect place = PlaceOf(objects->At(i));
        if (i % kBlock == 0) m_blocks.push_back(place);
        Rect& block = m_blocks.back();
        block = {std::min(block.top, place.top), std::min(block.left, place.left), std::max(block.bottom, place.bottom),
                 std::max(block.right, place.right)};
        m_places.push_back(place);
    }
    m_list = objects;
    m_stamp = gPlacesStamp;
}

static bool Meet(const Rect& a, const Rect& b) {
    return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}
void PaneMap::Find(const Rect& r, std::vector<int32_t>* found) const {
    for (size_t block = m_blocks.size(); block-- > 0;) {
        if (!Meet(m_blocks[block], r)) continue;
        const size_t first = block * kBlock;
        // The last block may be short: of 70 objects, block 2 has the indexes 64 to 69.
        for (size_t i = std::min(first + kBlock, m_places.size()); i-- > first;) {
            if (Meet(m_places[i], r)) found->push_back(int32_t(i));
        }
    }
}
