/*
 * Serves plug-in instances: an event on which a thread can wait for its panel, the running and the
 * oldest version, texts for errors, and new instances for VIs that run on this machine. The event
 * belongs to its instance; it must be created before it is waited for or signalled, and destroyed
 * after both. A new local instance gets its flags and path before its address is posted in a user
 * event.
 */
#include "qxrt/BrowserPlugin.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "execsys/UIThreadTime.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "protocols/PluginPanels.h"
#include "qxrt/Main.h"
#include "tdcore/QXData.h"
#include "windows/Windows.h"

void NPThreadFunc(PluginInstance* instance, uint32_t operation) {
    // Callers pass these as plain numbers, 0 to 3, so their order must stay.
    enum { kCreate, kWait, kSignal, kDestroy };
    if (!instance) return;
    switch (operation) {
        case kCreate:
            instance->error = static_cast<uint32_t>(ThEventCreate(&instance->event, "plug-in", 0));
            break;
        case kWait:
            WaitForExecEvent(instance->event, true);  // the UI thread opens the panel meanwhile
            break;
        case kSignal:
            ThEventSignal(instance->event);
            break;
        case kDestroy:
            // The field is cleared as the event goes, so the instance keeps no pointer to a
            // destroyed event.
            ThEventDestroy(std::exchange(instance->event, nullptr));
            break;
        default:
            instance->error = kErrBadArg;
    }
}

void GetPluginCompatVers(uint32_t* engine, uint32_t* oldest) {
    constexpr uint32_t kOldest = 0x09008001;
    if (engine) *engine = kRunningVersion;
    if (oldest) *oldest = kOldest;
}

int32_t NPGetRemotePanelErrorString(int32_t error, char* text) {
    constexpr int32_t kTexts = 27002, kAnyOther = 22;
    constexpr struct {
        int32_t error, entry;
    } kEntries[] = {{2, 3},     {43, 21},   {54, 6},    {55, 2},    {58, 4},    {63, 7},    {66, 5},
                    {1337, 3},  {1338, 4},  {1339, 5},  {1340, 6},  {1341, 7},  {1343, 9},  {1344, 10},
                    {1345, 11}, {1346, 12}, {1347, 20}, {1348, 13}, {1349, 14}, {1350, 15}, {1351, 16},
                    {1352, 17}, {1353, 18}, {1354, 19}, {1583, 31}};
    if (!text) return 0;
    // Error 1347 gives entry 20; an error without a row, such as 5, gives entry 22.
    const auto* const found =
        std::find_if(std::begin(kEntries), std::end(kEntries), [error](const auto& one) { return one.error == error; });
    const std::string its = GetAppIndString(kTexts, found == std::end(kEntries) ? kAnyOther : found->entry);
    // The caller's buffer needs 256 bytes: a text of 300 bytes is cut to 255, and the ending zero
    // follows. The answer doesn't count the zero.
    const size_t size = std::min<size_t>(its.size(), 255);
    std::memcpy(text, its.data(), size);
    text[size] = 0;
    return static_cast<int32_t>(size);
}

// Only VIs that run on this machine. Panels of other machines are opened with an instance that has a window: see the
// header.
MgErr PostCreateNewPluginClient(LStrHandle viName, LStrHandle server, uint32_t port, uint32_t flags,
                                LStrHandle localPath) {
    const std::string vi = LStrHandleToStdString(viName), from = LStrHandleToStdString(server),
                      path = LStrHandleToStdString(localPath);
    if (vi.empty() || from.empty() || path.empty() || !(flags & kPluginRunsHere)) return kErrBadArg;
    PluginInstance* const instance = FPNewPluginInstance(vi, from, port, true);
    if (!instance) return kErrNoMemory;
    // No other flags of the caller: the instance is the engine's own.
    instance->flags |= flags & (kPluginRunsHere | kPluginLoadsFromPath);
    instance->loadsFromPath = (flags & kPluginLoadsFromPath) != 0;
    MgErr err = TryMgErr([&] { return PathRef(path, PathRefFormatDisplay()).CopyToPath(&instance->localPath); });
    if (!err)
        err = PostUserEvent(kApplicationWindow, kCreatePluginPanel, reinterpret_cast<uint64_t>(instance), 0, 0, 0, 0, 0,
                            0, -1, 0, 0, 0);
    // Once the event is posted, its handler needs the instance, so it is disposed of here only if
    // the path or the posting failed.
    if (err) FPDisposePluginInstance(instance);
    return err;
}
