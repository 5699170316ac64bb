/*
 * Keeps a control connected to an item by URL, and tries again when the connection fails. Open
 * asks the library to connect and then plans a look at the outcome, which opens anew after a
 * failure. The library's callbacks arrive on its own threads, so they copy what they get and hand
 * it on under the binding's cookie. TakeStatus notices when a connection that worked is lost, and
 * starts the looks again.
 */
#include "bindings/FPKelvast.h"

#include <algorithm>
#include <utility>

#include "context/UserProcTimer.h"
#include "execsupp/ErrorClusters.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "qxrt/Errors.h"
#include "tdcore/FlexData.h"
#include "vi/VI.h"

// 25 seconds unless the setting says otherwise. A negative setting becomes 0, which turns the
// looks off in LookLater.
static uint32_t PauseMs() {  // before a failed connection is tried again
    int32_t ms = 25000;
    const std::string name = GetConfigTokenName(kKelvastReconnectPeriodMsSetting);
    if (!name.empty()) CfgGetDefault(FourCC("I32 "), name.c_str(), &ms);
    return static_cast<uint32_t>(std::max(ms, 0));
}

bool FPKelvast::HasLibrary() const {
    return GetConnection() || VI().flags7 & vi7ShowsRemoteVI;  // a viewer hears of the connection that the VI has
}

void FPKelvast::Open() {
    constexpr uint32_t kBoth = 7, kOnlyPublishes = 69, kOnlySubscribes = 3, kAsPanel = 128;
    if (!GetConnection()) return TakeStatus(kKelvastFailed, kKelvastNoConnection, "");
    const uint32_t access = Publishes() ? (Subscribes() ? kBoth : kOnlyPublishes) : Subscribes() ? kOnlySubscribes : 0;
    std::string url = Saved().url;
    CZDLBlobNoDispose text(url.data(), static_cast<int32_t>(url.size()));
    m_wasConnected = false;
    HResult result = Connect(&text, access | kAsPanel);
    // A refusal with the general failure code is tried once more without the panel bit, for
    // example with 7 instead of 135. Other errors are final for this attempt.
    if (result == kHResultFail) result = Connect(&text, access);  // older libraries don't know panels
    if (result < 0) TakeStatus(kKelvastFailed, result, "");
    // The look is planned even if Connect succeeds, because a failure may still be told later by a
    // status.
    LookLater();
}

void FPKelvast::LookLater() {
    const uint32_t pause = PauseMs();
    if (!pause) return;
    const UserProc look = [](uint64_t cookie, uint64_t number, uint64_t, uint64_t) {
        // The binding is found by its cookie and not kept as a pointer, since it may stop or be
        // deleted during the pause.
        auto* const its = static_cast<FPKelvast*>(Find(static_cast<MagicCookie>(cookie)));
        // After two calls of LookLater m_look is 2, so the look with number 1 ends here and just
        // one chain of looks goes on.
        if (!its || its->m_look != number) return;
        if (its->HasFailed())
            its->Open();
        else if (its->Status() == kKelvastReconnecting)
            its->LookLater();
    };
    PostUserProcAfterDelay(pause, look, Cookie(), ++m_look);
}

void FPKelvast::TakeStatus(uint32_t status, int32_t error, const std::string& text) {
    DataBinding::TakeStatus(status, error, text);
    if (status == kKelvastConnected) m_wasConnected = true;
    // The exchange lets just the first failure after a working connection plan a look. Further
    // failures would otherwise raise m_look each time and push the next attempt back.
    if (HasFailed() && std::exchange(m_wasConnected, false)) LookLater();
}

// ---- On threads of the library

HResult FPKelvast::OnDataUpdated(void*, IFlexData* value) {
    const CallbackScope scope(*this);
    return MakeKelvastHResult(TryMgErr([&]() -> MgErr {
        auto copy = std::make_unique<QxVariant>();
        if (const MgErr err = copy->AssignFrom(value)) return err;
        ValueHasArrived(Cookie(), std::move(copy));
        return kErrNone;
    }));
}

HResult FPKelvast::OnStatusUpdated(void*, uint32_t status, HResult error, IZDStr* message) {
    const CallbackScope scope(*this);
    return MakeKelvastHResult(TryMgErr([&] {
        const int32_t length = message ? message->GetLength() : 0;
        const std::string text(length > 0 ? message->GetData() : "", static_cast<size_t>(std::max(length, 0)));
        // Messages about the steps of a write tell nothing of the connection, so they are dropped
        // before they replace its status and text.
        for (const char* const step : {"Write begin: ", "Write end: ", "Write ack: "})
            if (text.find(step) != std::string::npos) return;
        StatusHasChanged(Cookie(), status, error, text);
    }));
}

// ---- For people

MgErr FPKelvast::GetStatus(uint32_t* status, std::string* text) const {
    if (!HasLibrary()) return kErrBadAddress;
    *status = Status();
    constexpr int32_t kUnconnected = 1, kConnectedTo = 15;
    *text = StatusText();
    // The library's own text goes first. These lines fill in when it gave none.
    if (text->empty())
        *text = Status() == kKelvastConnected ? FillText(GetAppIndString(kBindingTexts, kConnectedTo), {Saved().url})
                                              : GetAppIndString(kBindingTexts, kUnconnected);
    return kErrNone;
}
DataBinding::SignImage FPKelvast::Sign() const {
    if (!HasLibrary()) return VIRuns() ? kFailedSign : kWaitsSign;
    if (HasFailed()) return kFailedSign;
    return Status() == kKelvastConnected || Status() == kKelvastIdle ? kConnectedSign : kWaitsSign;
}
