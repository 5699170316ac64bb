/*
 * Keeps the lists of callers and callees, fills a new settings record from another one, and guards
 * the settings that have rules. The functions that are given a VI work on the record behind
 * Settings(), which a master shares with its clones, so a change made through one of them shows in
 * the others. Where memory can run out, the failure comes back as an MgErr.
 */
#include "vi/VISettings.h"

#include <algorithm>
#include <iterator>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Images.h"
#include "typedesc/InstrTypes.h"
#include "vi/ObjectTags.h"
#include "vi/VI.h"

int32_t VIList::Find(const VirtualInstrument* vi) const {
    const auto found = std::find(m_vis.begin(), m_vis.end(), vi);
    return found == m_vis.end() ? -1 : static_cast<int32_t>(found - m_vis.begin());
}

MgErr VIList::Add(VirtualInstrument* vi, int32_t position) {
    if (position < 0) return kErrBadArg;
    // A position beyond the end, such as kAtEnd, is cut to the size of the list and so appends.
    // Nothing looks for duplicates here, and Remove takes out only the first match.
    return TryMgErr([&] { m_vis.insert(m_vis.begin() + std::min<ptrdiff_t>(position, std::ssize(m_vis)), vi); });
}

void VIList::Remove(const VirtualInstrument* vi) {
    if (const int32_t index = Find(vi); index >= 0) m_vis.erase(m_vis.begin() + index);
}
void VIList::RemoveIf(bool (*goes)(const VirtualInstrument*)) {
    std::erase_if(m_vis, goes);
}

VISettingsRecord::VISettingsRecord(const LinkIdentity& vi) : identity(vi) {}
VISettingsRecord::~VISettingsRecord() {
    if (IIsImageInUse(icon)) IRelease(icon);  // false when all images have been freed before
}

MgErr VISettingsRecord::CopyFrom(const VISettingsRecord& other) {
    return TryMgErr([&]() -> MgErr {
        graphTypeMap = other.graphTypeMap;
        // Within one context both records share the library's list. Across contexts sharedTypes
        // stays null in a new record, so the next line copies the library's list into the record's
        // own types instead.
        if (Context() == other.Context()) sharedTypes = other.sharedTypes;
        types = other.sharedTypes && !sharedTypes ? *other.sharedTypes : other.types;
        if (Context() != other.Context())
            for (int32_t i = 0; i < types.Count(); i++)
                if (MgErr err = types.SetTD(i + 1, TypeInContext(types.GetTD(i), Context()))) return err;
        conPaneType = TypeInContext(other.conPaneType, Context());
        interfaceType = TypeInContext(other.interfaceType, Context());
        thirdType = TypeInContext(other.thirdType, Context());
        // Copies the VISavedSettings part as a whole, so a field added there comes along; one
        // added to VISettingsRecord itself needs its own line here.
        static_cast<VISavedSettings&>(*this) = other;
        helpFlagA = other.helpFlagA;
        helpFlagB = other.helpFlagB;
        return kErrNone;
    });
}

std::string VISettingsRecord::PathText() const {
    return PathRef(identity.GetPath()).ToString();
}

const QXGuidType& GetVISignature(const VirtualInstrument& vi, int32_t selector) {
    if (selector > 3) DbgMsg(kDWarnInternal) << "GetVISignature can return only one signature at time";
    return vi.Settings().signatures[selector >= 0 && selector <= 3 ? selector : 0];
}

void UnsafeSetVISignature(VirtualInstrument& vi, const QXGuidType& signature, int32_t selector) {
    if (selector == 4) {
        DbgMsg(kDWarnInternal) << "UnsafeSetVISignature can set only one signature at time";
        return;
    }
    vi.Settings().signatures[selector >= 0 && selector <= 3 ? selector : 0] = signature;
}

void SetInlineSetting(VirtualInstrument& vi, uint32_t setting) {
    if (setting > kInlineAlways) {
        DbgMsg(kDWarn) << "Thou shalt not set invalid values to the inline setting of a VI! ";
        setting = kInlineAutomatic;
    }
    uint32_t& current = vi.Settings().inlineSetting;
    // The flag changes only together with the setting. If inlineSetting were written directly, a
    // later call with the same value would end here and leave the flag as it was.
    if (setting == current) return;
    current = setting;
    vi.flags2 &= ~vi2AlwaysInline;
    if (setting == kInlineAlways) vi.flags2 |= vi2AlwaysInline;
}

void SetInterfaceTypes(VirtualInstrument& vi, const TDImpPtr& type) {
    vi.Settings().conPaneType = type;
    vi.Settings().interfaceType = type.Canonical();
}

MgErr SetGraphTypeMapIndex(VirtualInstrument& vi, int32_t uid, int32_t index) {
    // GetGraphTypeMapIndex answers -1 for a diagram without an index, so a negative number must
    // not get into the map.
    if (index < 0) {
        DbgMsg(kDWarn) << "the type map index of the graph (uid=" << uid << ") is invalid";
        return kErrBadArg;
    }
    return TryMgErr([&] { vi.Settings().graphTypeMap[uid] = index; });
}

int32_t GetGraphTypeMapIndex(const VirtualInstrument& vi, int32_t uid) {
    const auto& map = vi.Settings().graphTypeMap;
    const auto found = map.find(uid);
    return found == map.end() ? -1 : found->second;
}

bool HasHelp(const VirtualInstrument& vi) {
    const VISettingsRecord& settings = vi.Settings();
    // A path counts by itself, a document only while helpFlagB is set, and a tag not at all.
    return settings.helpPath || (settings.helpFlagB && settings.helpDocument);
}

MgErr GetHelpPath(const VirtualInstrument& vi, Path out) {
    const Path path = vi.Settings().helpPath;
    return path ? FPathCpy(out, path) : kErrNone;
}

MgErr SetHelpPath(VirtualInstrument& vi, Path path) {
    Path* const own = vi.Settings().helpPath.Var();
    if (!path) return FDestroyPath(own);
    if (!*own && !(*own = FEmptyPath(nullptr))) return kErrNoMemory;
    return FPathCpy(*own, path);
}

namespace {

void ReportIfClone(const VirtualInstrument& vi) {
    // This only logs. The disposal still goes ahead and takes the data from the master and its
    // other clones, too.
    if (vi.IsClone()) DbgMsg(kDWarn) << "Why is a clone disposing the shared data?!";
}

}  // namespace

void DisposeSharedData(VirtualInstrument& vi) {
    ReportIfClone(vi);
    vi.Settings().description.Reset();
}

void DisposeLoadData(VirtualInstrument& vi) {
    ReportIfClone(vi);
    VISettingsRecord& settings = vi.Settings();
    FDestroyPath(settings.helpPath.Var());
    settings.helpTag.Reset();
    settings.helpDocument.Reset();
    // Resets present as well as the loaded object, so Exist() turns false and NeedsPanelData no
    // longer counts these bindings.
    settings.bindings1 = {};
    settings.bindings2 = {};
}

float CodeSizeToLevel(uint32_t count) {
    constexpr uint32_t kLevels[] = {0, 1100, 2500, 4300, 6100, 8500, 12000, 18000, 26000, 36000, 48000};
    // Finds the first limit above count; as the table starts with 0, there is always one before
    // it. For 1800 these are 2500 and 1100, which gives 1 + 700 / 1400 = 1.5. From 48000 on no
    // limit is above, and each further 14000 adds one level: 62000 gives 11.
    const auto above = std::upper_bound(std::begin(kLevels), std::end(kLevels), count);
    const uint32_t from = above[-1], step = above == std::end(kLevels) ? 14000 : *above - from;
    return static_cast<float>(above - 1 - std::begin(kLevels)) +
           static_cast<float>(count - from) / static_cast<float>(step);
}
