/*
 * Remembers that an allocation has failed, and tells the user later. The hook NoticeFailure only
 * stores a size in an atomic; MMShowMemFullInfo takes that size away and shows a text loaded when
 * the service started. Failures that come in between merge into the first.
 */
#include "windows/MemFullNotice.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "QXManager/Alert.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"

namespace {

constexpr int32_t kTexts = 6, kFirstAppString = 78;
// A Pascal string: octal 055 is its length, 45. With that byte and the closing zero the array has
// 47 bytes, hence the 2 in the check.
constexpr uint8_t kDefaultText[] = "\055Not enough memory to complete this operation.";
static_assert(kDefaultText[0] == sizeof kDefaultText - 2);

// The size of the failed request; 0: no notice is pending. Atomic, since any failed allocation sets it.
std::atomic<size_t> gWanted;
int32_t gOnlyLogs;
uint8_t gTexts[kTexts][256];  // loaded early, since showing a notice must not need memory

void NoticeFailure(size_t size) {
    size_t none = 0;
    // Stores only while nothing is pending, so failures of 100 and then 5000 bytes leave 100. A
    // request for 0 bytes counts as 1, since 0 would mean no notice.
    gWanted.compare_exchange_strong(none, std::max(size, size_t{1}), std::memory_order_relaxed);
}

class MemFullInfoStringsService final : public RefcountedServiceObject_T<MemFullInfoStringsService> {
    const char* GetName() const override { return "MemFullInfoStrings"; }
    MgErr Initialize() override {
        for (int32_t i = 0; i < kTexts; i++)
            if (!MGApp() || MGApp()->GetAppString(kFirstAppString + i, gTexts[i], kDefaultText))
                std::memcpy(gTexts[i], kDefaultText, sizeof kDefaultText);
        gOnlyLogs = GetSetting("DWarnOnOutOfMemory");
        SetOutOfMemoryProc(NoticeFailure);
        return kErrNone;
    }
    MgErr Uninitialize() override {
        // Unhooked before the clearing, since a later failure would set the size again.
        SetOutOfMemoryProc(nullptr);
        ClearMemFullNotice();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetMemFullInfoStringsService() {
    return MemFullInfoStringsService::Instance();
}

bool MemFullPending(size_t* wanted) {
    const size_t size = gWanted.load(std::memory_order_relaxed);
    if (wanted) *wanted = size;
    return size != 0;
}
void ClearMemFullNotice() {
    gWanted = 0;
}

void MMShowMemFullInfo(int32_t text) {
    if (!gWanted.exchange(0)) return;  // cleared first, since showing the notice may fail for lack of memory, too
    if (text < 0) DbgMsg(kDAbort) << "MMShowMemFullInfo : strID < 0";
    // Numbers from 6 on, and texts loaded with length 0, fall back to the default.
    const uint8_t* const shown = text < kTexts && gTexts[text][0] ? gTexts[text] : kDefaultText;
    DbgMsg(gOnlyLogs ? kDWarnInternal : kDPrintf) << DbgFmtPStr(shown);
    if (!gOnlyLogs) WAlert(shown, 1);
}
