/*
 * Hashes handles into a table with linear probing that doubles when half full. Add, Grow and
 * Remove change it under the mutex while TryFind may read the same slots without one, which
 * dictates the order of the atomic stores. Remove closes the gap it makes instead of marking it,
 * so a search can stop at the first free slot.
 */
#include "mgcore/ResHandleTable.h"

#include <cstdlib>

void ResHandleTable::Store(Slot* slot, UHandle handle, QXResource* resource) {
    // The resource goes first: a search without the mutex that already sees the new handle then
    // sees its resource, too.
    __atomic_store_n(&slot->resource, resource, __ATOMIC_RELEASE);
    __atomic_store_n(&slot->handle, handle, __ATOMIC_RELEASE);
}

uint32_t ResHandleTable::Slots::FirstFrom(uint32_t i, UHandle handle) const {
    while (slots[i].handle && slots[i].handle != handle) i = Next(i);
    return i;
}

bool ResHandleTable::Add(UHandle handle, QXResource* resource) {
    // At least half of the slots stay free, so FirstFrom and Find reach a free one and end.
    if ((!m_slots || m_count >= m_slots->Count() / 2) && !Grow()) return false;
    // Writes one free slot: a simultaneous search finds the resource or doesn't.
    Store(&m_slots->slots[m_slots->FirstFrom(m_slots->HomeOf(handle), handle)], handle, resource);
    m_count++;
    return true;
}

bool ResHandleTable::Grow() {
    const uint32_t shift = m_slots ? m_slots->shift - 1 : 64 - 8;
    auto* larger = static_cast<Slots*>(std::calloc(1, sizeof(Slots) + (size_t{1} << (64 - shift)) * sizeof(Slot)));
    if (!larger) return false;
    larger->smaller = m_slots;
    larger->shift = shift;
    for (uint32_t i = 0, end = m_slots ? m_slots->Count() : 0; i < end; ++i) {
        const Slot& slot = m_slots->slots[i];
        if (slot.handle) larger->slots[larger->FirstFrom(larger->HomeOf(slot.handle), slot.handle)] = slot;
    }
    __atomic_store_n(&m_slots, larger, __ATOMIC_RELEASE);
    return true;
}

void ResHandleTable::Remove(UHandle handle) {
    if (!m_slots) return;
    uint32_t hole = m_slots->FirstFrom(m_slots->HomeOf(handle), handle);
    Slot* slots = m_slots->slots;
    if (!slots[hole].handle) return;
    __atomic_store_n(&m_changes, m_changes + 1, __ATOMIC_RELAXED);
    // Later entries move up, unless they would then stand before their own slots.
    for (uint32_t i = m_slots->Next(hole); slots[i].handle; i = m_slots->Next(i)) {
        const uint32_t mask = m_slots->Count() - 1;
        // With 256 slots, hole 6 and i 7, an entry whose own slot is 5 moves, since 2 isn't below
        // 1; one whose own slot is 7 stays, since 0 is.
        if (((i - m_slots->HomeOf(slots[i].handle)) & mask) < ((i - hole) & mask)) continue;
        Store(&slots[hole], slots[i].handle, slots[i].resource);
        hole = i;
    }
    Store(&slots[hole], nullptr, nullptr);
    m_count--;
    __atomic_store_n(&m_changes, m_changes + 1, __ATOMIC_RELEASE);
}
