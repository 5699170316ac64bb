// Messages that wait for a connection to send them. A new message may make a waiting one pointless, or be pointless
// itself: a panel's control, say, is only shown as it is last.
#pragma once
#include <memory>
#include <mutex>
#include <vector>

#include "mgcore/MemoryManager.h"

class Connection;

class ConnWriteQueElm {
public:
    virtual ~ConnWriteQueElm() = default;
    // Makes the bytes to send, or adds them to the batch. Neither: the message isn't sent any more.
    virtual AutoDSHandle<> PrepareSendBuffer(Connection& connection, std::vector<uint8_t>* batch) = 0;
    virtual uint32_t OpCode() const = 0;
    virtual size_t Bytes() const { return 0; }  // the memory that the message holds while it waits
    virtual bool IsForVI(uint32_t) const { return false; }

    // Messages with the same key may replace each other. 0: this message is always sent.
    virtual uint64_t CoalescingKey() const { return 0; }
    enum Outcome { kBothGo, kNewerIsRedundant, kOlderIsRedundant };
    virtual Outcome Matches(const ConnWriteQueElm& /*newer*/) const { return kBothGo; }

    void (*written)(Connection& connection) = nullptr;

protected:
    ConnWriteQueElm() = default;
    ConnWriteQueElm(const ConnWriteQueElm&) = delete;
    ConnWriteQueElm& operator=(const ConnWriteQueElm&) = delete;

private:
    friend class ConnWriteQueue;
    ConnWriteQueElm *m_previous = nullptr, *m_next = nullptr;
    ConnWriteQueElm* m_nextOfSlot = nullptr;
    uint64_t m_key = 0;
};

class ConnWriteQueue {  // usable from all threads
public:
    ConnWriteQueue() = default;
    ~ConnWriteQueue();
    ConnWriteQueue(const ConnWriteQueue&) = delete;
    ConnWriteQueue& operator=(const ConnWriteQueue&) = delete;

    // False: the message is redundant.
    bool Enqueue(std::unique_ptr<ConnWriteQueElm> message, bool coalesce, bool atFront = false);
    std::unique_ptr<ConnWriteQueElm> Dequeue();  // null when the queue is empty
    template <class May>
    bool FirstIs(May may) const {  // false when the queue is empty
        const std::lock_guard lock(m_mutex);
        return m_first && may(*m_first);
    }
    template <class Is>
    bool Has(Is is) const {
        const std::lock_guard lock(m_mutex);
        const ConnWriteQueElm* one = m_first;
        while (one && !is(*one)) one = one->m_next;
        return one;
    }
    uint32_t Count() const;
    size_t Bytes() const;
    template <class Is>
    uint32_t RemoveIf(Is is) {  // answers how many messages it removed
        const std::lock_guard lock(m_mutex);
        uint32_t removed = 0;
        for (ConnWriteQueElm* one = m_first; one;) {
            ConnWriteQueElm* const next = one->m_next;
            if (is(*one)) {
                RemoveLocked(one);
                removed++;
            }
            one = next;
        }
        return removed;
    }
    uint32_t RemoveForVI(uint32_t viRef) {
        return RemoveIf([viRef](const ConnWriteQueElm& one) { return one.IsForVI(viRef); });
    }

private:
    std::unique_ptr<ConnWriteQueElm> UnlinkLocked(ConnWriteQueElm* message);
    void RemoveLocked(ConnWriteQueElm* message) { UnlinkLocked(message); }
    ConnWriteQueElm*& SlotLocked(uint64_t key) {
        return m_slots[(key * 0x9E3779B97F4A7C15) >> 32 & (m_slots.size() - 1)];
    }
    void GrowSlotsLocked();

    mutable std::mutex m_mutex;
    ConnWriteQueElm *m_first = nullptr, *m_last = nullptr;  // the ends of the list, which owns its messages
    uint32_t m_count = 0, m_keyed = 0;
    size_t m_bytes = 0;
    std::vector<ConnWriteQueElm*> m_slots;  // the messages by their keys; the size is a power of two
};
