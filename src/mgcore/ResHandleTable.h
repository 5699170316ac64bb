// Finds the resource of a handle, over all open files. Open addressing: a resource stands in the first free slot from
// its handle's own one on.
#pragma once
#include "mgcore/MgTypes.h"

class QXResource;

class ResHandleTable {
public:
    QXResource* Find(UHandle handle) const {
        if (!m_slots) return nullptr;
        uint32_t i = HomeOf(handle);
        while (m_slots[i].handle && m_slots[i].handle != handle) i = Next(i);
        return m_slots[i].resource;
    }
    bool Add(UHandle handle, QXResource* resource);  // false when memory runs out
    void Remove(UHandle handle);

private:
    struct Slot {
        UHandle handle;  // null in a free slot
        QXResource* resource;
    };

    uint32_t HomeOf(UHandle handle) const {
        return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(handle) * 0x9E3779B97F4A7C15 >> m_shift);
    }
    uint32_t Next(uint32_t i) const { return (i + 1) & (Capacity() - 1); }
    uint32_t Capacity() const { return uint32_t{1} << (64 - m_shift); }
    void Put(UHandle handle, QXResource* resource);
    bool Grow();

    Slot* m_slots = nullptr;
    uint32_t m_shift = 64;  // 64 less the bits of a slot's number
    uint32_t m_count = 0;
};
