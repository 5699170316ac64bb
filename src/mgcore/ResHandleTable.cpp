#include "mgcore/ResHandleTable.h"

#include <cstdlib>

bool ResHandleTable::Add(UHandle handle, QXResource* resource) {
    if ((!m_slots || m_count >= Capacity() / 2) && !Grow()) return false;
    Put(handle, resource);
    m_count++;
    return true;
}

void ResHandleTable::Put(UHandle handle, QXResource* resource) {
    uint32_t i = HomeOf(handle);
    while (m_slots[i].handle) i = Next(i);
    m_slots[i] = {handle, resource};
}

bool ResHandleTable::Grow() {
    ResHandleTable larger;
    larger.m_shift = m_slots ? m_shift - 1 : 64 - 8;
    larger.m_slots = static_cast<Slot*>(std::calloc(larger.Capacity(), sizeof(Slot)));
    if (!larger.m_slots) return false;
    for (uint32_t i = 0, end = m_slots ? Capacity() : 0; i < end; ++i)
        if (m_slots[i].handle) larger.Put(m_slots[i].handle, m_slots[i].resource);
    std::free(m_slots);
    m_slots = larger.m_slots;
    m_shift = larger.m_shift;
    return true;
}

void ResHandleTable::Remove(UHandle handle) {
    if (!m_slots) return;
    uint32_t hole = HomeOf(handle);
    while (m_slots[hole].handle && m_slots[hole].handle != handle) hole = Next(hole);
    if (!m_slots[hole].handle) return;
    m_count--;
    // What follows moves up, unless it would stand before its own slot.
    for (uint32_t i = Next(hole); m_slots[i].handle; i = Next(i)) {
        const uint32_t mask = Capacity() - 1;
        if (((i - HomeOf(m_slots[i].handle)) & mask) < ((i - hole) & mask)) continue;
        m_slots[hole] = m_slots[i];
        hole = i;
    }
    m_slots[hole] = {nullptr, nullptr};
}
