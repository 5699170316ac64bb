/*
 * Adds colors at the end; in a unique list a repeated color first leaves its old place, so nothing
 * else is dropped for it.
 */
#include "controls/ColorHistory.h"

#include <utility>

void ColorHistory::Push(uint32_t color, std::string name) {
    constexpr uint32_t kTransparent = 0x1000000;
    if (!m_capacity || color == kUnused || (m_unique && color == kTransparent)) return;
    if (m_unique) std::erase_if(m_entries, [=](const Entry& entry) { return entry.color == color; });
    if (m_entries.size() == m_capacity) RemoveAt(0);
    m_entries.push_back({color, std::move(name)});
}
