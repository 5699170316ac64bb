/*
 * Tests objects that change through transactions: groups of methods that are collected, delivered
 * to a server and passed on to its mirrors. The tests follow this path from the builder's nested
 * brackets through the observers to the flat bytes and back, mostly by comparing the sums of
 * counters. Damaged, cut and misdirected bytes must be refused before a single method has run. The
 * last test feeds random damage to a debugger's methods and to its saved state, where only
 * surviving counts.
 */
#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "FuzzTexts.h"
#include "debugger/DebuggerMethods.h"
#include "debugger/VIDebugger.h"
#include "protocols/RemoteVI.h"
#include "remote/Counters.h"

namespace {

class RemoteObjTest : public ConfigTest {};

TEST_F(RemoteObjTest, AMirrorAndItsServerFollowEachOther) {
    Counter server(1), mirror(2, false), other(3, false);
    const MirrorLink first(server, mirror), second(server, other);
    // Lets the mirror's additions go to the server. Without the number they would be told only to
    // the mirror's own observers.
    mirror.builder.SetServerRef(server.ServerRef());
    const auto add = [](Counter& counter, int32_t number, uint32_t flags = 0) {
        counter.builder.AddMethod(Add(number, flags));
        counter.builder.EndTransaction();
    };
    add(server, 3);
    add(mirror, 4);  // goes to the server, and on to the other one; nobody gets it twice
    EXPECT_EQ(7, server.sum);
    EXPECT_EQ(7, mirror.sum);
    EXPECT_EQ(7, other.sum);
    // The flag keeps the method at the server: its sum goes from 7 to 17, while the mirrors stay
    // at 7.
    add(mirror, 10, kRMethodServerRequest);
    EXPECT_EQ(17, server.sum);
    EXPECT_EQ(7, mirror.sum);
    // Dispatch needs no builder and no flag, and the mirrors hear of it: 7 + 1 = 8.
    server.Dispatch(Add(1));
    EXPECT_EQ(8, other.sum);
}

TEST_F(RemoteObjTest, BracketsMakeOneTransaction) {
    Counter counter;
    TxBuilder& builder = counter.builder;
    // AddMethod opens a bracket of its own, which EndTransaction closes. Called alone this sends
    // one method at once, and inside another bracket it only adds to that.
    const auto add = [&] {
        EXPECT_EQ(0, builder.AddMethod(Add(1)));
        builder.EndTransaction();
    };
    builder.BeginTransaction(kSetVIPausedRTxID);
    add();
    builder.BeginTransaction();
    add();
    builder.EndTransaction();
    EXPECT_EQ(0, counter.sum);
    // The depth went 1, 2, 1, 2, 3, 2, 1 and only now reaches 0, so both methods leave in one
    // delivery, which is recorded as {2}.
    builder.EndTransaction();
    EXPECT_EQ(std::vector<size_t>{2}, counter.deliveries);
    builder.BeginTransaction();
    builder.EndTransaction();
    EXPECT_EQ(1u, counter.deliveries.size()) << "an empty one goes nowhere";

    // What a delivery sets off follows it.
    DebugCapture messages;
    bool isFirst = true;
    counter.onAdd = [&] {
        // Only the first call adds something. Otherwise each delivery would cause the next without
        // end.
        if (!std::exchange(isFirst, false)) return;
        add();
        // The sum was 2 and the outer method made it 3. The inner one waits until that delivery is
        // over and makes it 4, in a delivery of its own.
        EXPECT_EQ(3, counter.sum);
    };
    add();
    EXPECT_EQ(4, counter.sum);
    EXPECT_EQ((std::vector<size_t>{2, 1, 1}), counter.deliveries);

    // An exception doesn't keep the next ones back.
    counter.onAdd = [] { throw std::bad_alloc(); };
    // The number is added before the hook throws, so the sum is 5 here and 6 after the next one.
    // If the builder still believed it was delivering, that next one would never leave.
    EXPECT_THROW(add(), std::bad_alloc);
    counter.onAdd = nullptr;
    add();
    EXPECT_EQ(6, counter.sum);
}

TEST_F(RemoteObjTest, ObserversMayLeaveWhileTheyAreTold) {
    // A channel that takes another one off the object in the middle of being told. With null it
    // asks for the removal of nobody, which changes nothing.
    struct Leaves final : RChannel {
        Leaves(RemoteObj& its, RChannel* gone, int32_t& calls) : object(its), leaves(gone), told(calls) {}
        MgErr SendTransaction(const RTransaction&) override {
            told++;
            object.RemoveObserver(leaves);
            return kErrNone;
        }
        MgErr SendMethod(uint32_t, const RMethod&) override { return kErrNone; }
        RemoteObj& object;
        RChannel* leaves;
        int32_t& told;
    };
    Counter counter;
    int32_t told = 0;
    Leaves first(counter, nullptr, told), second(counter, nullptr, told), third(counter, &second, told);
    for (RChannel* const channel : {&first, &second, &third}) counter.AddObserver(channel);
    counter.AddObserver(&third);
    // The three channels and the counter's own one, which every object has for itself. Adding the
    // third again had no effect.
    EXPECT_EQ(4u, counter.CountObservers()) << "each is there once";
    RTransaction transaction;
    transaction.methods.push_back(std::make_shared<Add>(1));
    counter.NotifyObservers(transaction);
    // The third is told before the second and removes it, so the second never hears of the
    // transaction. Only the third and the first count.
    EXPECT_EQ(2, told);
    // The counter's own channel is among the observers, and through it the method reaches the
    // counter itself.
    EXPECT_EQ(1, counter.sum);
    EXPECT_EQ(3u, counter.CountObservers());
    EXPECT_EQ(kErrBadArg, counter.RemoveObserver(&second));
}

TEST_F(RemoteObjTest, ATransactionArrivesWholeOrNotAtAll) {
    Counter counter;
    RTransaction transaction;
    transaction.domain = 1;
    transaction.serverRef = counter.ServerRef();
    transaction.kind = kClearVIReservedRTxID;
    // The head alone takes 16 bytes. Each Add brings 12 more, the last four being its number, so
    // two of them make 40.
    EXPECT_EQ(16u, Flat(transaction).size());
    for (const int32_t number : {5, 6}) transaction.methods.push_back(std::make_shared<Add>(number));
    const std::vector<uint8_t> bytes = Flat(transaction);
    ASSERT_EQ(40u, bytes.size());
    size_t consumed;
    const auto copy = RTransaction::UnFlatten(1, bytes.data(), bytes.size(), &consumed);
    ASSERT_TRUE(copy);
    EXPECT_EQ(bytes.size(), consumed);
    EXPECT_TRUE(transaction.Equals(*copy));
    EXPECT_EQ(kClearVIReservedRTxID, static_cast<int32_t>(copy->kind));

    DebugCapture messages;
    const auto receive = [&](std::vector<uint8_t> what) {
        return counter.OwnChannel().ReceiveFlat(1, what.data(), what.size(), 0);
    };
    // Every length from 0 to 39 is tried, so the cut falls into each field once.
    for (size_t size = 0; size < bytes.size(); size++)
        EXPECT_NE(0, receive({bytes.begin(), bytes.begin() + ptrdiff_t(size)})) << size;
    const struct {
        size_t at;
        // The head has the object's number in bytes 8 to 11 and the count in 12 to 15, highest
        // byte first. The faults make the count 8,323,074 or 3 instead of 2. The second method
        // starts at 28, and byte 30 turns its id 9001 (0x2329) into 0x0129.
        uint8_t value;
    } faults[] = {{13, 0x7F}, {15, 3}, {30, 1}, {11, 0xFF}};  // counts, an unknown method, nobody's number
    for (const auto& [at, value] : faults) {
        std::vector<uint8_t> damaged = bytes;
        damaged[at] = value;
        EXPECT_NE(0, receive(damaged)) << at;
    }
    // It names an object that has no such methods.
    class Other final : public RemoteObj {
    public:
        Other() : RemoteObj(1, true) {}
    } other;
    transaction.serverRef = other.ServerRef();
    EXPECT_NE(0, receive(Flat(transaction)));
    // In several of these cases the first Add was intact, yet it wasn't carried out either. The
    // unharmed bytes then add 5 + 6 = 11.
    EXPECT_EQ(0, counter.sum);
    EXPECT_EQ(0, receive(bytes));
    EXPECT_EQ(11, counter.sum);
}

TEST_F(RemoteObjTest, TheServerIsKnownByItsNumber) {
    DebugCapture messages;
    Counter object(7, false);
    EXPECT_EQ(nullptr, FindRemoteObj(0, 7)) << "the mirror has no server yet";
    // As a server the object is known by its own number, and only in its own domain. When it turns
    // back into a mirror, the number is taken away again.
    object.SetServer(true);
    EXPECT_EQ(object.GetSelfRef(), object.ServerRef());
    EXPECT_EQ(&object, FindRemoteObj(object.ServerRef(), 7));
    EXPECT_EQ(nullptr, FindRemoteObj(object.ServerRef(), 8));
    object.SetServer(false);
    EXPECT_EQ(0u, object.ServerRef());
}

// What debuggers on other machines say to the one of a VI.
TEST_F(RemoteObjTest, FuzzedTransactionsDoNoHarm) {
    // Holds methods for both kinds of object, so whichever gets it also meets ones it can't carry
    // out. The rounds share it and change only the number of the object addressed.
    RTransaction sound;
    sound.domain = 1;
    for (const uint32_t id : {kChangeUserBreakPoints, kChangeDebugState, kShowBreakNodeIdx, kStartHilitingMethod,
                              kSubVICallMethod, kSetOpenFPWhenSteppedIn})
        sound.methods.push_back(std::make_shared<NumbersMethod>(static_cast<DebuggerMethodId>(id), 1, 2, 3));
    sound.methods.push_back(std::make_shared<FireMethod>(std::vector<int32_t>{1, 2}));
    sound.methods.push_back(std::make_shared<Add>(5));
    Fuzz(3000, [&](FuzzRandom& random) {
        // New in each round, so that what one damaged transaction did can't hide or cause the
        // trouble of another.
        const auto debugger = std::make_shared<VIDebugger>(nullptr, 1, true);
        Counter counter;
        sound.serverRef = random() % 4 ? debugger->Id() : counter.ServerRef();
        const std::vector<uint8_t> flat = Flat(sound);
        std::string bytes(flat.begin(), flat.end());
        // The first four bytes are kept, so the damage falls on what follows them. One round in
        // eight stays undamaged here.
        if (random() % 8) bytes = bytes.substr(0, 4) + Damaged(bytes.substr(4), random);
        if (random() % 8 == 0) bytes.resize(random() % bytes.size());
        // A string has a terminator and perhaps spare room behind its end. A vector of just these
        // bytes lets a memory checker notice a read beyond them.
        const std::vector<uint8_t> exact(bytes.begin(), bytes.end());
        counter.OwnChannel().ReceiveFlat(1, exact.data(), exact.size(), 0);
        std::vector<uint8_t> state = FlatDebuggerState(*debugger);
        if (!state.empty()) {
            const std::string damaged = Damaged(std::string(state.begin(), state.end()), random);
            const std::vector<uint8_t> other(damaged.begin(), damaged.end());
            bool isOther = false;
            // The result doesn't matter, since damage may happen to leave a state that can be
            // read.
            debugger->state.Unflatten(other.data(), other.size(), random() % 2, &isOther);
        }
    });
}

}  // namespace
