/*
 * Picks the picture and the tip of the abort button. HostStep objects keep a list of the data
 * spaces that call on behalf of a host, guarded by a mutex since steps may begin and end on any
 * thread. A VI counts as part of a step when its outermost caller is on that list; then the
 * installed picture and tip are loaded on first use and replace the usual ones.
 */
#include "panel/AbortButton.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "execsupp/ErrorClusters.h"
#include "execsys/DataSpace.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panel/VIWindows.h"
#include "qxrt/Files.h"
#include "qxrt/Images.h"
#include "vi/VI.h"

static struct {
    int32_t image = 0;  // loaded once, and never freed
    std::string tip;    // "%s" stands for the VI; empty: the usual tip
} gAlternateReset;

static bool LoadAlternateReset() {
    PathRef folder;
    if (FResDir(&folder)) return false;
    folder.Append("oskvaneassets");
    PathRef settings = folder;
    settings.Append("oskvane.ini");
    if (!settings.IsFile()) return false;
    std::string picture = "alternateResetButton.png";
    gAlternateReset.tip.clear();
    CfgGetDefaultFrom(&settings, FourCC("NStr"), AsPStr("AlternateResetTipStripString"), &gAlternateReset.tip);
    CfgGetDefaultFrom(&settings, FourCC("NStr"), AsPStr("AlternateResetImageFileName"), &picture);
    return !IGetFile(&folder.Append(picture), &gAlternateReset.image, 0);
}

static struct {
    std::mutex mutex;
    std::vector<const DSHeader*> callers;
} gSteps;

HostStep::HostStep(const DSHeader* caller) : m_caller(caller) {
    if (!caller) return;
    const std::lock_guard lock(gSteps.mutex);
    gSteps.callers.push_back(caller);
}
HostStep::~HostStep() {
    if (!m_caller) return;
    const std::lock_guard lock(gSteps.mutex);
    std::erase(gSteps.callers, m_caller);
}
// Climbs from the VI's data space to its outermost caller and looks up only that one. If a listed
// S calls A, and A calls B, the climb from B ends at S, so B counts too. A VI without a data space
// belongs to no step.
bool RunsForHostStep(const VirtualInstrument& vi) {
    const std::lock_guard lock(gSteps.mutex);
    const DataSpace* const space = gSteps.callers.empty() ? nullptr : vi.Execution().DataBlock();
    if (!space) return false;
    const DSHeader* program = space->Header();
    while (const DSHeader* const caller = CallerDataSpace(program)) program = caller;
    return std::ranges::find(gSteps.callers, program) != gSteps.callers.end();
}

int32_t AlternateResetImage(const VirtualInstrument& vi) {
    const bool isAsked = GetSetting("StatePanel.TestAlternateResetButton") && vi.Execution().DataBlock();
    if (!isAsked && !RunsForHostStep(vi)) return 0;
    // While no image is in use, each call tries to load it again.
    return IIsImageInUse(gAlternateReset.image) || LoadAlternateReset() ? gAlternateReset.image : 0;
}
std::string GetRunStateTitle(const VirtualInstrument& vi) {
    constexpr int32_t kTitles = 11720, kAbortsVI = 8;
    // The image is asked for first, because loading it also fills in the tip.
    const bool isAlternate = AlternateResetImage(vi) && !gAlternateReset.tip.empty();
    return FillText(isAlternate ? gAlternateReset.tip : GetAppIndString(kTitles, kAbortsVI), {BuildVIWindowTitle(vi)});
}
