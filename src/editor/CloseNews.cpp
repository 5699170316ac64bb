#include "editor/CloseNews.h"

#include <memory>
#include <utility>

#include "events/EventRecords.h"
#include "windows/MainLoop.h"

namespace {

// The event that programs get. They may share it, or have events of their own with the same End: the close goes on when
// the last one is deleted.
class CloseNews final : public Event {
public:
    struct End {
        std::unique_ptr<std::function<void()>> goOn;  // made early, as memory may be short at the end
        ~End() {
            if (!goOn) return;
            auto* const its = goOn.release();
            const auto call = [](uint64_t address, uint64_t, uint64_t, uint64_t) {
                (*std::unique_ptr<std::function<void()>>(reinterpret_cast<std::function<void()>*>(address)))();
            };
            const uint64_t address = reinterpret_cast<uintptr_t>(its);
            if (PostUserProcEvent(call, address, 0, 0, 0, false, nullptr, LoopKind::kRoot)) delete its;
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

}  // namespace

bool TellProgramsOfClose(const AppCloseD& record, std::function<void()> goOn) {
    if (!IsEventRegistered(EventSource(), kAppInstanceCloseEvent)) return false;
    const auto end = std::make_shared<CloseNews::End>(std::make_unique<std::function<void()>>(std::move(goOn)));
    if (OccurEvent(std::make_shared<CloseNews>(record, end))) return true;
    end->goOn = nullptr;
    return false;
}
