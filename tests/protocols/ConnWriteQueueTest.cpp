/*
 * Checks which messages wait in a connection's write queue, and in which order they leave it. Put
 * wraps a short Message in an FPMsgInfo whose content compares by its number, and TakeAll empties
 * the queue into a vector for comparison. One test mixes repeated, outdated and urgent messages,
 * the other takes those of one VI out of a thousand. No connection takes part, so the results
 * depend on the queue alone.
 */
#include "protocols/ConnWriteQueue.h"

#include <gtest/gtest.h>

#include "protocols/PanelQueue.h"

namespace {

struct Value final : FPMsgContent {
    explicit Value(int32_t its) : value(its) {}
    bool IsDuplicateOf(const FPMsgContent& other) const override {
        // The cast relies on Put, which gives its messages a Value as content.
        return static_cast<const Value&>(other).value == value;
    }
    void PassFields(FPFields&) override {}
    const int32_t value;
};

// Messages as "op vi control", and what waits afterwards.
struct Message {
    uint32_t opCode, vi, control;
    int32_t value = 0;
    bool operator==(const Message&) const = default;
};
bool Put(ConnWriteQueue& queue, const Message& message, bool coalesce = true, bool atFront = false) {
    FPMsgInfo info;
    info.opCode = message.opCode;
    info.viKey = info.viRef = message.vi;
    info.control = message.control;
    info.content = std::make_shared<Value>(message.value);
    return queue.Enqueue(std::make_unique<FPConnWriteQueElm>(info), coalesce, atFront);
}
std::vector<Message> TakeAll(ConnWriteQueue& queue) {
    std::vector<Message> all;
    // Dequeue gives null once nothing waits, which ends the loop.
    while (const std::unique_ptr<ConnWriteQueElm> one = queue.Dequeue()) {
        const FPMsgInfo& its = static_cast<const FPConnWriteQueElm&>(*one).Message();
        all.push_back({its.opCode, its.viKey, its.control, static_cast<const Value&>(*its.content).value});
    }
    return all;
}

TEST(ConnWriteQueueTest, OnlyWhatIsStillNewsWaits) {
    ConnWriteQueue queue;
    EXPECT_TRUE(Put(queue, {kFPServerScheduleUpdateDCODisplay, 1, 5}));
    EXPECT_FALSE(Put(queue, {kFPServerScheduleUpdateDCODisplay, 1, 5}));
    EXPECT_TRUE(Put(queue, {kFPServerScheduleUpdateDCODisplay, 1, 6}));
    EXPECT_TRUE(Put(queue, {kFPServerSetVIState, 1, 1}));
    EXPECT_TRUE(Put(queue, {kFPRTransaction, 0, 0, 7}));
    // The state 1 was queued before transaction 7, but the state 2 comes out behind it: the old
    // one is dropped and the new one goes to the end.
    EXPECT_TRUE(Put(queue, {kFPServerSetVIState, 1, 2})) << "in place of the older one";
    EXPECT_FALSE(Put(queue, {kFPRTransaction, 0, 0, 7}));
    EXPECT_TRUE(Put(queue, {kFPRTransaction, 0, 0, 8}));
    EXPECT_TRUE(Put(queue, {kFPRTransaction, 0, 0, 8}, false)) << "when the protocol doesn't want it";
    EXPECT_TRUE(Put(queue, {99, 2, 0}, true, true));
    // Of 5, 10 and 15 just 15 is left, in front of the 99 that was at the front before.
    for (const int32_t number : {5, 10, 15})
        EXPECT_TRUE(Put(queue, {kFPReceivedMsgSeqNoAck, 0, 0, number}, true, true));
    const std::vector<Message> expected = {{kFPReceivedMsgSeqNoAck, 0, 0, 15},
                                           {99, 2, 0},
                                           {kFPServerScheduleUpdateDCODisplay, 1, 5},
                                           {kFPServerScheduleUpdateDCODisplay, 1, 6},
                                           {kFPRTransaction, 0, 0, 7},
                                           {kFPServerSetVIState, 1, 2},
                                           {kFPRTransaction, 0, 0, 8},
                                           {kFPRTransaction, 0, 0, 8}};
    EXPECT_EQ(expected, TakeAll(queue));
}

TEST(ConnWriteQueueTest, AVIsMessagesGoWithItFromAnyPlace) {
    ConnWriteQueue queue;
    for (uint32_t i = 0; i < 1000; i++) EXPECT_TRUE(Put(queue, {kFPServerScheduleUpdateDCODisplay, i % 3, i}));
    // Of the numbers 0 to 999, 333 leave 1 when divided by 3 (1, 4, up to 997), so 667 stay.
    EXPECT_EQ(333u, queue.RemoveForVI(1));
    EXPECT_EQ(667u, queue.Count());
    EXPECT_TRUE(Put(queue, {kFPServerScheduleUpdateDCODisplay, 1, 1})) << "the older one has gone";
    const std::vector<Message> left = TakeAll(queue);
    ASSERT_EQ(668u, left.size());
    EXPECT_EQ(1u, left.back().control);
    // The emptied queue still takes messages.
    EXPECT_TRUE(Put(queue, {99, 0, 0}));
}

}  // namespace
