// Finds the entry that is due next: a pairing heap whose links lie in its entries, so that it needs no memory.
#pragma once
#include "mgcore/MgTypes.h"

struct DueEntry {
    int64_t due = 0;
    int64_t order = 0;  // decides between entries that are due at the same time
    DueEntry* child = nullptr;
    DueEntry* next = nullptr;
    DueEntry* before = nullptr;  // the left sibling, or the parent of a first child
    bool linked = false;
};

class DueHeap {
public:
    DueEntry* First() const { return m_root; }

    void Insert(DueEntry* entry, int64_t due, int64_t order) {
        *entry = {due, order, nullptr, nullptr, nullptr, true};
        m_root = m_root ? Join(m_root, entry) : entry;
    }

    void Remove(DueEntry* entry) {
        if (!entry->linked) return;
        DueEntry* below = JoinSiblings(entry->child);
        if (entry == m_root) {
            m_root = below;
        } else {
            (entry->before->child == entry ? entry->before->child : entry->before->next) = entry->next;
            if (entry->next) entry->next->before = entry->before;
            if (below) m_root = Join(m_root, below);
        }
        *entry = {};
    }

private:
    static DueEntry* Join(DueEntry* a, DueEntry* b) {
        if (b->due < a->due || (b->due == a->due && b->order < a->order)) {
            DueEntry* later = a;
            a = b;
            b = later;
        }
        b->before = a;
        b->next = a->child;
        if (a->child) a->child->before = b;
        a->child = b;
        return a;
    }

    // Joins neighbours in pairs, and then the pairs from the last to the first.
    static DueEntry* JoinSiblings(DueEntry* first) {
        DueEntry* pairs = nullptr;  // linked by next
        while (first) {
            DueEntry *a = first, *b = a->next;
            first = b ? b->next : nullptr;
            a->next = a->before = nullptr;
            if (b) {
                b->next = b->before = nullptr;
                a = Join(a, b);
            }
            a->next = pairs;
            pairs = a;
        }
        DueEntry* all = pairs;
        if (!all) return nullptr;
        pairs = all->next;
        all->next = nullptr;
        while (pairs) {
            DueEntry* pair = pairs;
            pairs = pair->next;
            pair->next = nullptr;
            all = Join(all, pair);
        }
        return all;
    }

    DueEntry* m_root = nullptr;
};
