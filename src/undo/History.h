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

// A control's value, or a part of it, from before a change. After an undo it holds the value from after the change.
class ValueBackup {
public:
    // heap: of the controller. It is shared because the end of any heap looks through all its watchers.
    ValueBackup(std::shared_ptr<const KeptHeap> heap, const FPDCO* controller, int32_t which, ObjRecipe place)
        : m_heap(std::move(heap)), m_uid(controller->uid), m_which(which), m_place(std::move(place)) {}
    ValueBackup(ValueBackup&&) = default;
    ValueBackup& operator=(ValueBackup&&) = default;
    MgErr Take(const QXDataPtr& value);
    // For an array that is about to get so many more elements in each dimension, with the value added.
    MgErr TakeGrowth(const QXDataPtr& array, const std::vector<int32_t>& more, const QXDataPtr& added);
    // Does nothing when a program has removed the element or resized the array. The next exchange then does nothing
    // either, since it would undo this one.
    void Exchange(const QXDataPtr& whole);
    bool IsOf(const FPDCO* controller, int32_t which) const;
    bool Covers(const ObjRecipe& place) const { return m_back.empty() && place.BeginsWith(m_place); }
    size_t Bytes() const { return m_bytes; }  // about what the value takes up
    FPDCO* Controller() const;                // null when the control or its value has gone
    int32_t Which() const { return m_which; }
    const ObjRecipe& Place() const { return m_place; }

private:
    struct Deleter {
        void operator()(QXDataPtr* value) const;
    };
    bool ExchangeWith(const QXDataPtr& live);
    bool Resize(const QXDataPtr& array);

    std::shared_ptr<const KeptHeap> m_heap;
    uint32_t m_uid;
    int32_t m_which;  // 0 for the value on the panel, 1 for the default value
    ObjRecipe m_place;
    std::unique_ptr<QXDataPtr, Deleter> m_value;
    std::vector<int32_t> m_sizes, m_back;  // of an array that has grown: its sizes, and the changes that take it back
    bool m_isSkipped = false;
    size_t m_bytes = 0;
};

struct Transaction {
    int32_t action = 0;
    std::string name;
    uint32_t group = 0;     // 0: it belongs to no group
    uint64_t step = 0;      // rises from one to the next; equal within a group
    uint64_t tracking = 0;  // all that happens while the mouse button is held is one step
    std::vector<ValueBackup> backups;
    std::vector<std::function<void()>> others;  // see StateBackup.h
    size_t otherBytes = 0;                      // the memory that others keep
    void ExchangeValues(bool fromLast, bool tellsProgram);
    bool IsEmpty() const { return backups.empty() && others.empty(); }
};

struct UndoHistory {
    std::deque<Transaction> done, undone;
    std::optional<Transaction> open;
    uint32_t group = 0, lastGroup = 0;     // the open group, and the number of the last one
    std::shared_ptr<const KeptHeap> heap;  // the heap of the last backup
};
UndoHistory* HistoryOf(const VirtualInstrument* vi);  // null for a VI without one
