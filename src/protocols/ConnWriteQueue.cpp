/*
 * Keeps waiting messages in a doubly linked list in sending order, and those with a key also in a
 * hash table whose slots are chains through the messages themselves. Enqueue searches the key's
 * chain to drop either the new message or an older one. Adding and unlinking keep list, chains and
 * totals in step under one lock.
 */
#include "protocols/ConnWriteQueue.h"

#include <utility>

ConnWriteQueue::~ConnWriteQueue() {
    for (ConnWriteQueElm* one = m_first; one;) delete std::exchange(one, one->m_next);
}
uint32_t ConnWriteQueue::Count() const {
    const std::lock_guard lock(m_mutex);
    return m_count;
}
size_t ConnWriteQueue::Bytes() const {
    const std::lock_guard lock(m_mutex);
    return m_bytes;
}

void ConnWriteQueue::GrowSlotsLocked() {
    m_slots.assign(m_slots.empty() ? 64 : 2 * m_slots.size(), nullptr);
    for (ConnWriteQueElm* one = m_last; one; one = one->m_previous)
        if (one->m_key) one->m_nextOfSlot = std::exchange(SlotLocked(one->m_key), one);
}

bool ConnWriteQueue::Enqueue(std::unique_ptr<ConnWriteQueElm> message, bool coalesce, bool atFront) {
    const uint64_t key = message->CoalescingKey();
    std::unique_ptr<ConnWriteQueElm> replaced;  // freed after the lock is released
    const std::lock_guard lock(m_mutex);
    // This must come before the first SlotLocked, since the table starts empty. With 64 keyed
    // messages waiting, the next one doubles it to 128 slots.
    if (key && m_keyed >= m_slots.size()) GrowSlotsLocked();
    if (coalesce && key) {
        for (ConnWriteQueElm* one = SlotLocked(key); one; one = one->m_nextOfSlot) {
            // Different keys can share a slot, so the key is compared first.
            const auto outcome = one->m_key == key ? one->Matches(*message) : ConnWriteQueElm::kBothGo;
            if (outcome == ConnWriteQueElm::kNewerIsRedundant) return false;
            if (outcome == ConnWriteQueElm::kBothGo) continue;
            // The newer message doesn't inherit this place: it goes to the end, or to the front
            // with atFront.
            replaced = UnlinkLocked(one);
            break;
        }
    }
    ConnWriteQueElm* const its = message.release();
    its->m_key = key;
    if (key) {
        its->m_nextOfSlot = std::exchange(SlotLocked(key), its);
        m_keyed++;
    }
    its->m_previous = atFront ? nullptr : m_last;
    its->m_next = atFront ? m_first : nullptr;
    (its->m_previous ? its->m_previous->m_next : m_first) = its;
    (its->m_next ? its->m_next->m_previous : m_last) = its;
    m_count++;
    m_bytes += its->Bytes();
    return true;
}

std::unique_ptr<ConnWriteQueElm> ConnWriteQueue::UnlinkLocked(ConnWriteQueElm* message) {
    (message->m_previous ? message->m_previous->m_next : m_first) = message->m_next;
    (message->m_next ? message->m_next->m_previous : m_last) = message->m_previous;
    m_count--;
    // Bytes() must answer the same here as in Enqueue, or the total drifts.
    m_bytes -= message->Bytes();
    if (message->m_key) {
        ConnWriteQueElm** at = &SlotLocked(message->m_key);
        while (*at != message) at = &(*at)->m_nextOfSlot;
        *at = message->m_nextOfSlot;
        m_keyed--;
    }
    message->m_previous = message->m_next = message->m_nextOfSlot = nullptr;
    return std::unique_ptr<ConnWriteQueElm>(message);
}
std::unique_ptr<ConnWriteQueElm> ConnWriteQueue::Dequeue() {
    const std::lock_guard lock(m_mutex);
    return m_first ? UnlinkLocked(m_first) : nullptr;
}
