#include "editor/CloseNews.h"

#include <map>
#include <mutex>
#include <utility>

#include "context/UserProcTimer.h"
#include "events/EventRecords.h"
#include "windows/MainLoop.h"

namespace {

struct Waiting {
    std::mutex mutex;  // guards the rest
    std::map<uint32_t, std::function<void()>> closes;
    uint32_t lastNumber = 0;
};
Waiting& TheWaiting() {
    static Waiting& waiting = *new Waiting;
    return waiting;
}
bool IsWaiting(uint32_t number) {
    const std::lock_guard hold(TheWaiting().mutex);
    return TheWaiting().closes.contains(number);
}
std::function<void()> TakeClose(uint32_t number) {
    const std::lock_guard hold(TheWaiting().mutex);
    const auto found = TheWaiting().closes.extract(number);
    return found ? std::move(found.mapped()) : nullptr;
}
void GoOn(uint64_t number, uint64_t, uint64_t, uint64_t) {
    if (const std::function<void()> goOn = TakeClose(static_cast<uint32_t>(number))) goOn();
}

// Each program has an event of its own, or shares it. The last one that goes lets the close go on.
class CloseNews final : public Event {
public:
    struct End {
        const uint32_t number;
        ~End() {
            if (IsWaiting(number)) PostUserProcEvent(GoOn, number, 0, 0, 0, false, nullptr, LoopKind::kRoot);
        }
    };
    CloseNews(const AppCloseD& record, std::shared_ptr<End> end) : m_record(record), m_end(std::move(end)) {}
    EventD& Data() override { return m_record; }
    EventPtr Copy() const override { return std::make_shared<CloseNews>(m_record, m_end); }
    int32_t Slot() const override { return AppCloseD::kSlot; }

private:
    AppCloseD m_record;
    const std::shared_ptr<End> m_end;
};

constexpr uint32_t kMostMs = 10000;
void EndPatience(uint64_t number, uint64_t, uint64_t, uint64_t) {
    if (!IsWaiting(static_cast<uint32_t>(number))) return;
    if (!IsEventHandled(kAppInstanceCloseEvent) || PostUserProcAfterDelay(kMostMs, EndPatience, number))
        GoOn(number, 0, 0, 0);
}

}  // namespace

bool TellProgramsOfClose(const AppCloseD& record, std::function<void()> goOn) {
    if (!IsEventRegistered(EventSource(), kAppInstanceCloseEvent)) return false;
    uint32_t number;
    {
        const std::lock_guard hold(TheWaiting().mutex);
        number = ++TheWaiting().lastNumber;
        TheWaiting().closes.emplace(number, std::move(goOn));
    }
    if (!OccurEvent(std::make_shared<CloseNews>(record, std::make_shared<CloseNews::End>(number)))) {
        TakeClose(number);
        return false;
    }
    PostUserProcAfterDelay(kMostMs, EndPatience, number);
    return true;
}
