// Finds the resource of a handle among all open files. A resource stands in the first free slot from its handle's own
// slot on. Changes are made under the mutex of the files. m_changes is odd meanwhile, so that a search without the
// mutex can tell whether its result is valid.
#pragma once
#include "mgcore/MgTypes.h"

class QXResource;

class ResHandleTable {
public:
    // Searches without a lock. False when the table has changed meanwhile: then call Find under the mutex.
    bool TryFind(UHandle handle, QXResource** resource) const {
        const uint32_t before = __atomic_load_n(&m_changes, __ATOMIC_ACQUIRE);
        *resource = Find(handle);
        return !(before & 1) && __atomic_load_n(&m_changes, __ATOMIC_RELAXED) == before;
    }
    QXResource* Find(UHandle handle) const {  // null for a handle of no resource
        const Slots* slots = Load(m_slots);
        if (!slots) return nullptr;
        for (uint32_t i = slots->HomeOf(handle);; i = slots->Next(i)) {
            UHandle found = Load(slots->slots[i].handle);
            if (!found) return nullptr;
            if (found == handle) return Load(slots->slots[i].resource);
        }
    }
    bool Add(UHandle handle, QXResource* resource);  // false when memory runs out
    void Remove(UHandle handle);

private:
    struct Slot {
        UHandle handle;  // null in a free slot
        QXResource* resource;
    };
    struct Slots {
        Slots* smaller;  // earlier tables are kept, since other threads may still search them
        uint32_t shift;  // 64 less the number of bits in a slot's index
        Slot slots[1];

        uint32_t HomeOf(UHandle handle) const {
            return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(handle) * 0x9E3779B97F4A7C15 >> shift);
        }
        uint32_t Count() const { return uint32_t{1} << (64 - shift); }
        uint32_t Next(uint32_t i) const { return (i + 1) & (Count() - 1); }
        uint32_t FirstFrom(uint32_t i,
                           UHandle handle) const;  // the slot of the handle, or the free slot for it
    };

    template <class T>
    static T Load(T const& place) {
        return __atomic_load_n(&place, __ATOMIC_ACQUIRE);
    }
    static void Store(Slot* slot, UHandle handle, QXResource* resource);
    bool Grow();

    Slots* m_slots = nullptr;
    uint32_t m_count = 0;
    uint32_t m_changes = 0;
};
