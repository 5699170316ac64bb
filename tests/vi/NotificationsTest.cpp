/*
 * Tests who hears a broadcast when listeners choose their kinds, and when notifiers or VIs vanish
 * while it is under way. A notifier shares ownership of its handler and is known by a cookie. The
 * listeners write down what reaches them, so the strings show the order of events as well as the
 * end of a listener.
 */
#include "vi/Notifications.h"

#include <gtest/gtest.h>

#include <string>

#include "vi/VIKinds.h"

namespace {

class Listener final : public INotificationEventHandler {
public:
    explicit Listener(std::string* heard) : m_heard(heard) {}
    // The full stop marks the moment when the last owner lets go, which shows whether a notifier
    // still holds its handler.
    ~Listener() override { *m_heard += "."; }
    void HandleEvent(const NotificationEvent& event) override {
        *m_heard += std::to_string(event.kind) + " ";
        if (endsItself) {
            EXPECT_EQ(0, DestroyNotifier(endsItself));
        }
    }
    // The cookie to destroy from inside HandleEvent, which may be that of another listener. Zero
    // means none, as CreateNotifier gives 0 only for failure here.
    MagicCookie endsItself = 0;

private:
    // Not owned: the string has to outlive the listener, whose destructor still writes to it.
    std::string* const m_heard;
};

TEST(NotificationsTest, ReachWhoWantsThem) {
    std::string heardA, heardB;
    const NotificationKind values[] = {kDCOExecValueChanged, kDCOOperateValueChanged},
                           states[] = {kVIExecStateIsChanged};
    const auto listener = std::make_shared<Listener>(&heardB);
    const MagicCookie a = CreateNotifier(std::make_shared<Listener>(&heardA), values),
                      b = CreateNotifier(listener, states);
    BroadcastNotification(VINotificationEvent(kDCOOperateValueChanged, nullptr));
    BroadcastNotification({kVIExecStateIsChanged});
    // The second argument leaves out that notifier, so b hears 16 from the line above but not from
    // this one.
    BroadcastNotification({kVIExecStateIsChanged}, b);
    BroadcastNotification({kVIPaused});
    // A number just past the valid kinds reaches nobody.
    BroadcastNotification({kNotificationKinds});
    EXPECT_EQ("26 ", heardA);
    EXPECT_EQ("16 ", heardB);
    EXPECT_EQ(0, DestroyNotifier(a));
    // The notifier was the only owner of this listener, so destroying it ends the listener at
    // once.
    EXPECT_EQ("26 .", heardA);
    EXPECT_EQ(kErrBadArg, DestroyNotifier(a));
    listener->endsItself = b;
    BroadcastNotification({kVIExecStateIsChanged});
    BroadcastNotification({kVIExecStateIsChanged});
    // The first of the two broadcasts was heard and ended the notifier, so the second found
    // nobody. There is no full stop because the test still owns the listener.
    EXPECT_EQ("16 16 ", heardB);
    EXPECT_EQ(0u, CreateNotifier(nullptr, states));
}

// Whoever has ended his notifier may have gone, too.
TEST(NotificationsTest, NobodyHearsAfterHisEnd) {
    std::string heard, unheard;
    const NotificationKind kinds[] = {kVIPaused};
    const auto first = std::make_shared<Listener>(&heard);
    const MagicCookie own = CreateNotifier(first, kinds),
                      other = CreateNotifier(std::make_shared<Listener>(&unheard), kinds);
    first->endsItself = other;
    BroadcastNotification({kVIPaused});
    EXPECT_EQ("1 ", heard);
    // The second listener was destroyed during the broadcast, before its turn came, so it has its
    // full stop but no event.
    EXPECT_EQ(".", unheard);
    EXPECT_EQ(0, DestroyNotifier(own));
}

// The first one who hears of a VI ends it.
TEST(NotificationsTest, NobodyHearsOfAVIThatHasGone) {
    struct Ender final : INotificationEventHandler {
        std::unique_ptr<StandardVI> vi = std::make_unique<StandardVI>(LinkIdentity());
        int32_t heard = 0;
        void HandleEvent(const NotificationEvent& event) override {
            heard++;
            if (event.vi == vi.get()) vi.reset();
        }
    };
    const NotificationKind kinds[] = {kVIExecStateIsChanged};
    const auto first = std::make_shared<Ender>(), second = std::make_shared<Ender>();
    const MagicCookie notifiers[] = {CreateNotifier(first, kinds), CreateNotifier(second, kinds)};
    BroadcastNotification(VINotificationEvent(kVIExecStateIsChanged, first->vi.get()));
    BroadcastNotification(VINotificationEvent(kVIExecStateIsChanged, second->vi.get()));
    // The first broadcast stops after one listener, because its VI has gone. In the second one the
    // first listener sees a VI that isn't its own and leaves it, so both hear: 1 + 1 and 0 + 1.
    EXPECT_EQ(2, first->heard);
    EXPECT_EQ(1, second->heard);
    for (const MagicCookie notifier : notifiers) EXPECT_EQ(0, DestroyNotifier(notifier));
}

}  // namespace
