// A program with a Boolean on its panel, and event structures in it.
#pragma once
#include "actions/RunningPanel.h"
#include "controls/Boolean.h"
#include "heapobjs/MultiCosmetic.h"
#include "panel/PanelEvents.h"
#include "qxrt/Events.h"
#include "qxrt/Occurrences.h"

// The cases that a compiler knows of: number, options, event, of what, UID of the control.
struct KnownCase {
    uint32_t index, options, type, flags, uid;
    // The defaults suit a static case of the user interface; isDynamic marks one that belongs to a
    // registration made at run time.
    uint32_t source = kSourceInterface, isDynamic = 0;
};
constexpr uint32_t kLocksPanel = 1;

// Plays the part of one event structure in compiled code. The constructor registers the cases and
// gets a queue, Take fetches an event, and Done finishes it. m_info and m_record are cast to the
// runtime's own types, so the order and size of their members must not change.
class EventStructure {
public:
    EventStructure(DSHeader* program, const std::vector<KnownCase>& cases) : m_program(program) {
        // The table begins with two words, the number of cases and a 0, and goes on with 12 words
        // for each case: case 1 starts at word 2 + 12 = 14.
        constexpr uint32_t kOfControlByUID = 3, kOfThisVI = 5, kCaseWords = 12;
        std::vector<uint32_t> words(2 + cases.size() * kCaseWords);
        words[0] = static_cast<uint32_t>(cases.size());
        for (size_t i = 0; i < cases.size(); i++) {
            const KnownCase& one = cases[i];
            // isDynamic is looked at first and gives kind 1 whatever the flags are. Otherwise the
            // flags decide between 3 and 5.
            const uint32_t kind = one.isDynamic ? 1 : one.flags == kOfControl ? kOfControlByUID : kOfThisVI;
            // These are 11 words; the twelfth stays 0 as the vector was filled.
            const uint32_t known[] = {one.index, kind, one.options, one.source, one.type,     one.flags,
                                      one.uid,   0,    0,           0,          one.isDynamic};
            std::copy(std::begin(known), std::end(known), words.begin() + static_cast<long>(2 + i * kCaseWords));
        }
        m_info.cases = DSNewHClr(words.size() * 4);
        std::memcpy(*m_info.cases, words.data(), words.size() * 4);
        // The last argument, 1, starts the registration and fills in queue; Stop passes 0 to end
        // it.
        EXPECT_EQ(0, EventNodeRTInit(program, Info(), &queue, nullptr, 1));
    }
    ~EventStructure() {
        // The registration must end before the occurrence and the table that it was given are
        // freed.
        Stop();
        DeallocOccur(m_info.wakeUp);
        DSDisposeHandle(m_info.cases);
    }
    EventStructure(const EventStructure&) = delete;
    EventStructure& operator=(const EventStructure&) = delete;

    void Stop() {
        if (!queue) return;
        EXPECT_EQ(0, EventNodeRTInit(m_program, Info(), &queue, nullptr, 0));
    }
    // The number of the case, or -43. Of a registration, when it is given.
    int32_t Take(uint32_t registration = 0) {
        // The call below gets m_from by address and may change it. Done has to name the same
        // queue, so it is kept in a member.
        m_from = queue;
        DynEventRegInfo** its;
        uint32_t type, source, flags;
        uint64_t ref;
        const int32_t position =
            GetPendingEventRTInfo(&m_from, registration != 0, &registration, &its, &type, &source, &flags, &ref);
        return GetEventRTData(m_program, Info(), m_from, reinterpret_cast<EventNodeRecord*>(&m_record), position > 0, 0,
                              0, 0);
    }
    // Finishes the event of the last Take, so it must follow a Take that found one.
    void Done(bool discard = false) {
        EventNodeDoneProcessing(m_from, m_record.event, nullptr, 0, discard, 0, 0, m_program, 0, 0);
    }
    // Leaves an event unfinished when Take gives a negative number, unlike HandleNext.
    int32_t TakeAndFinish() {
        const int32_t which = Take();
        if (which >= 0) Done();
        return which;
    }
    // As compiled code does: also what has no case is done with.
    int32_t HandleNext() {
        // Cleared first, so that an event left from an earlier call is not finished a second time
        // when nothing is pending.
        m_record.event = nullptr;
        const int32_t which = Take();
        if (m_record.event) Done();
        return which;
    }
    // The cast is unchecked: Record must be the type of the event that was taken.
    template <class Record>
    Record& Event() {
        return static_cast<Record&>(*m_record.event);
    }
    uint32_t queue = 0;

private:
    const EventNodeInfo* Info() const { return reinterpret_cast<const EventNodeInfo*>(&m_info); }

    DSHeader* const m_program;
    uint32_t m_from = 0;
    struct {
        MagicCookie wakeUp = AllocOccur();
        uint32_t reserved = 0;
        UHandle cases = nullptr;
    } m_info;
    struct {
        void* unused;
        EventD* event;
        uint32_t unused2[10];
    } m_record = {};
};

class EventPanelTest : public RunningPanelTest {  // the program runs until the Boolean is true
protected:
    void SetUp() override {
        RunningPanelTest::SetUp();
        const Rect place = {10, 20, 30, 80};
        boolean = AddControl<StdBool>(MakeFullPanel(program->vi), kBooleanClass, GetBooleanTDR(), place);
        AddPart<MultiCosmetic>(boolean, kMultiCosmeticClass, kButtonPart, place);
        window = Open();
        // Started last, so that the program finds the Boolean and the open window.
        ASSERT_EQ(0, program->vi.Execution().Go());
    }
    DSHeader* Header() const { return program->vi.Execution().DataBlock()->Header(); }
    int32_t Send(int32_t what, uint32_t character = 0, uint16_t virtualKey = 0) {
        WEvent event = {};
        event.what = what;
        event.window = window;
        event.input.character = character;
        event.input.virtualKey = virtualKey;
        return WSendEvent(&event);
    }
    void MoveTo(Point where) {
        WEvent move = {};
        move.what = weMouseMove;
        move.window = window;
        move.input.where = where;
        WSendEvent(&move);
    }
    // For tests that leave the Boolean false, with which the program would run on.
    void EndProgram() {
        program->vi.Execution().Abort();
        EXPECT_TRUE(Ends());
    }

public:  // for functions that tests post
    ObjectHeap* Panel() const { return program->vi.GetFPHeap(); }
    StdBool* boolean = nullptr;
    WindHandle window = nullptr;
};
