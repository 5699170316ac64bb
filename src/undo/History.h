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
#include "heapobjs/ObjRecipe.h"
#include "tdcore/QXDataPtr.h"

// A part of a control's value from before a change, often all of it. After an undo it is the one from after it.
class ValueBackup {
public:
    // heap: the controller's. Shared, because heaps look through all that watch them whenever one ends.
    ValueBackup(std::shared_ptr<const KeptHeap> heap, const FPDCO* controller, int32_t which, ObjRecipe place)
        : m_heap(std::move(heap)), m_uid(controller->uid), m_which(which), m_place(std::move(place)) {}
    ValueBackup(ValueBackup&&) = default;
    ValueBackup& operator=(ValueBackup&&) = default;
    MgErr Take(const QXDataPtr& value);
    // Of an array: it is about to get so many elements more in each dimension, with that value.
    MgErr TakeGrowth(const QXDataPtr& array, const std::vector<int32_t>& more, const QXDataPtr& added);
    // Nothing happens where the program has taken out the element, or given the array another size, and neither does
    // the next time, which would be to take that back.
    void Exchange(const QXDataPtr& whole);
    bool IsOf(const FPDCO* controller, int32_t which) const;
    bool Covers(const ObjRecipe& place) const { return m_back.empty() && place.BeginsWith(m_place); }
    size_t Bytes() const { return m_bytes; }  // about as many as the value takes up
    FPDCO* Controller() const;                // null once it is gone, or its value
    int32_t Which() const { return m_which; }

private:
    struct Deleter {
        void operator()(QXDataPtr* value) const;
    };
    bool ExchangeWith(const QXDataPtr& live);
    bool Resize(const QXDataPtr& array);

    std::shared_ptr<const KeptHeap> m_heap;
    uint32_t m_uid;
    int32_t m_which;  // 0 the one that is shown, 1 the default one
    ObjRecipe m_place;
    std::unique_ptr<QXDataPtr, Deleter> m_value;
    std::vector<int32_t> m_sizes, m_back;  // of an array that has grown: as it is now, and by how much it has to change
    bool m_isSkipped = false;
    size_t m_bytes = 0;
};

struct Transaction {
    int32_t action = 0;
    std::string name;
    uint32_t group = 0;     // 0: it stands alone
    uint64_t step = 0;      // counts on from one to the next; the same within a group
    uint64_t tracking = 0;  // while the mouse is held: what it does until it is let go is one step
    std::vector<ValueBackup> backups;
    std::vector<std::function<void()>> others;  // see StateBackup.h
    size_t otherBytes = 0;                      // that these keep
    void ExchangeValues(bool fromLast, bool tellsProgram);
    bool IsEmpty() const { return backups.empty() && others.empty(); }
};

struct UndoHistory {
    std::deque<Transaction> done, undone;
    std::optional<Transaction> open;
    uint32_t group = 0, lastGroup = 0;     // that is being done, and the number of the last one
    std::shared_ptr<const KeptHeap> heap;  // of the last backup
};
UndoHistory* HistoryOf(const VirtualInstrument* vi);  // null: it has none
