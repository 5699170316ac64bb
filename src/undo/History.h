// What the user of a panel can take back, for the sources of undo.
//
//     done     the oldest first   undo takes the last one, and puts it into
//     undone                      redo takes the last one back
//     open     what is being done; when it has changed something it goes to those that are done, and nothing can be
//              redone any more
#pragma once
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "heapobjs/FPDCO.h"
#include "heapobjs/KeptObjects.h"
#include "tdcore/QXDataPtr.h"

// The value of a control from before a change. After an undo it is the one from after it.
class ValueBackup {
public:
    // heap: the controller's. Shared, because heaps look through all that watch them whenever one ends.
    ValueBackup(std::shared_ptr<const KeptHeap> heap, const FPDCO* controller, int32_t which)
        : m_heap(std::move(heap)), m_uid(controller->uid), m_which(which) {}
    ValueBackup(ValueBackup&&) = default;
    ValueBackup& operator=(ValueBackup&&) = default;
    MgErr Take(const QXDataPtr& value);
    MgErr Exchange(bool tellsProgram);
    bool IsOf(const FPDCO* controller, int32_t which) const;
    const QXDataPtr& Value() const { return *m_value; }
    size_t Bytes() const { return m_bytes; }  // about as many as the value takes up

private:
    struct Deleter {
        void operator()(QXDataPtr* value) const;
    };
    BasicObject* Controller() const;  // null once it is gone

    std::shared_ptr<const KeptHeap> m_heap;
    uint32_t m_uid;
    int32_t m_which;  // 0 the one that is shown, 1 the default one
    std::unique_ptr<QXDataPtr, Deleter> m_value;
    size_t m_bytes = 0;
};

struct Transaction {
    int32_t action = 0;
    std::string name;
    uint32_t group = 0;             // 0: it stands alone
    uint64_t step = 0;              // counts on from one to the next; the same within a group
    uint64_t tracking = 0;          // while the mouse is held: what it does until it is let go is one step
    std::vector<ValueBackup> backups;
    std::vector<std::function<void()>> others;  // see StateBackup.h
    size_t otherBytes = 0;                      // that these keep
    bool IsEmpty() const { return backups.empty() && others.empty(); }
};

struct UndoHistory {
    std::deque<Transaction> done, undone;
    std::optional<Transaction> open;
    uint32_t group = 0, lastGroup = 0;     // that is being done, and the number of the last one
    std::shared_ptr<const KeptHeap> heap;  // of the last backup
};
UndoHistory* HistoryOf(const VirtualInstrument* vi);  // null: it has none
