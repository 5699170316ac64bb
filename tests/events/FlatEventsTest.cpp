/*
 * Flattens a cell edit question and a value change to bytes, has GenerateEvent rebuild them and
 * compares the fields. The same bytes are then cut short, inverted, damaged at random or replaced;
 * for those an event and none are equally good, and the calls merely have to return. Each test
 * opens the type table before it makes an event.
 */
#include "events/FlatEvents.h"

#include "Fuzz.h"
#include "events/EventRecords.h"
#include "execsupp/TextResults.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/BuiltinTypes.h"
#include "typedesc/Table.h"

namespace {

constexpr EventSource kSender{nullptr, 5, kOfControl};

// Bytes that end too early or say something else give an event or none, and never more than was sent.
void ReadDamaged(uint32_t type, const std::string& bytes, const QXDataPtr& value = {}) {
    // Tries each proper prefix, from no bytes up to one byte less than the whole.
    for (size_t size = 0; size < bytes.size(); size++) GenerateEvent(kSender, type, bytes.substr(0, size), value);
    for (size_t i = 0; i < bytes.size(); i++) {
        std::string damaged = bytes;
        damaged[i] = static_cast<char>(~damaged[i]);
        GenerateEvent(kSender, type, damaged, value);
    }
}

TEST(FlatEvents, ComeBackAsTheyWere) {
    OpenTable open;
    std::string bytes;
    EventOf<TreeCellEditD> edit(MakeEventD(kSender, kCellEditQuestion), EventText("tag", 3), EventText("cell", 4), 7);
    edit.Data().ref = 12345;
    ASSERT_EQ(0, FlattenEvent(edit, &bytes));
    // The receiver passes its own source, so the uid must be 9 and not the sender's 5. The ref of
    // 12345 is not carried over and comes back as 0. Without the last argument the same bytes give
    // no event, as checked below.
    const EventPtr made = GenerateEvent({nullptr, 9, kOfControl}, kCellEditQuestion, bytes, {}, TreeCellEditD::kSlot);
    ASSERT_NE(nullptr, made);
    const auto& record = static_cast<const TreeCellEditD&>(made->Data());
    EXPECT_EQ(9u, record.uid);
    EXPECT_EQ(0u, record.ref);
    EXPECT_EQ("cell", TextOf(record.text.Get()));
    EXPECT_EQ(7, record.column);
    ReadDamaged(kCellEditQuestion, bytes);
    EXPECT_EQ(nullptr, GenerateEvent(kSender, kCellEditQuestion, bytes)) << "of which control?";
    EXPECT_EQ(nullptr, GenerateEvent(kSender, kUserEventCode, bytes));

    const int32_t before = 3, now = 4;
    int32_t receivers = 40;
    const EventOf<ValueChangedD> change(MakeEventD(kSender, kValueChangeEvent), &before, &now, GetInt32TDR());
    ASSERT_EQ(0, FlattenEvent(change, &bytes));
    const QXDataPtr value{GetInt32TDR(), &receivers};
    // In the first round the bytes hold the old and the new value, so the sender's 4 wins over the
    // 40 in `value`. The second round lacks the last four bytes, and the 40 of the receiver is
    // taken instead.
    for (const int32_t expected : {now, receivers}) {
        const EventPtr changed = GenerateEvent(kSender, kValueChangeEvent, bytes, value);
        ASSERT_NE(nullptr, changed);
        const auto& values = static_cast<const ValueChangedD&>(changed->Data());
        EXPECT_EQ(3, *static_cast<int32_t*>(values.oldValue));
        EXPECT_EQ(expected, *static_cast<int32_t*>(values.newValue));
        ReadDamaged(kValueChangeEvent, bytes, value);
        bytes.resize(bytes.size() - sizeof now);  // as from a sender who doesn't tell it
    }
}

TEST(FlatEvents, FuzzedBytesAreEventsOrNone) {
    OpenTable open;
    const int32_t before = 3, now = 4;
    std::string change, edit;
    ASSERT_EQ(0,
              FlattenEvent(EventOf<ValueChangedD>(MakeEventD(kSender, kValueChangeEvent), &before, &now, GetInt32TDR()),
                           &change));
    ASSERT_EQ(0, FlattenEvent(EventOf<TreeCellEditD>(MakeEventD(kSender, kCellEditQuestion), EventText("tag", 3),
                                                     EventText("cell", 4), 7),
                              &edit));
    uint32_t made = 0;
    const uint32_t all = Fuzz(5000, [&](FuzzRandom& random) {
        int32_t receivers = 40;
        const QXDataPtr value{GetInt32TDR(), &receivers};
        std::string bytes = Damaged(random() % 2 ? change : edit, random);
        if (random() % 4 == 0) bytes.assign(random() % 64, static_cast<char>(random() % 4));
        // Half of the types are arbitrary numbers below 100; the rest are split between the two
        // kinds that were flattened, so that enough runs reach the reading of their data.
        const uint32_t type = random() % 2 ? random() % 100 : random() % 2 ? kValueChangeEvent : kCellEditQuestion;
        const EventPtr event = GenerateEvent(kSender, type, bytes, random() % 2 ? value : QXDataPtr(),
                                             static_cast<int32_t>(random() % 40) - 1);
        std::string again;
        made += event && !FlattenEvent(*event, &again);
    });
    // Keeps the test from passing when nearly everything is refused: for 5000 runs, more than 250
    // events must be made and flattened again.
    EXPECT_LT(all / 20, made);
}

}  // namespace
