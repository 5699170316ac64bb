/*
 * Applies loading, saving and unloading to each datum of a group, skipping ids without one, and
 * keeps the process-wide set of loaded groups behind a mutex. A group enters the set after a load
 * without errors and leaves it as unloading begins.
 */
#include "mgcore/CfgSettings.h"

#include <mutex>
#include <set>

MgErr CfgSettings::Load(ConfigManager* manager, CfgDataValidator* validator, int32_t flags) {
    MgErr result = kErrNone;
    for (int32_t i = 0; i < Count(); i++) {
        CfgData* data = Item(i);
        if (!data) continue;
        const MgErr err = data->Load(manager, validator, flags, i, this);
        // The remaining data are not read, and the group isn't added to the registry.
        if (err == -1) return err;
        if (!result) result = err;
    }
    if (!result) CfgSettingsRegistry::Instance().Add(this);
    return result;
}

MgErr CfgSettings::Unload(int32_t savePolicy, ConfigManager* manager) {
    // Comes first, so that the registry no longer lists a group whose data are being finished and,
    // in CfgSettings_T, deleted.
    CfgSettingsRegistry::Instance().Remove(this);
    MgErr result = kErrNone;
    // Runs backwards, the reverse of Load: a count of 3 visits 2, 1, 0.
    for (int32_t i = Count(); i-- > 0;) {
        CfgData* data = Item(i);
        if (!data) continue;
        const MgErr saved = data->Save(savePolicy, manager);
        const MgErr finished = data->Finish();
        // Finish has run even if saving failed; of the two errors, the one from saving wins.
        if (!result) result = saved ? saved : finished;
    }
    return result;
}

MgErr CfgSettings::Save(ConfigManager* manager, int32_t savePolicy) {
    MgErr result = kErrNone;
    for (int32_t i = 0; i < Count(); i++) {
        const MgErr err = SaveItem(i, manager, savePolicy);
        if (!result) result = err;
    }
    return result;
}

MgErr CfgSettings::SaveItem(int32_t index, ConfigManager* manager, int32_t savePolicy) {
    // Tested before the index, so with this policy even a bad index gives kErrNone.
    if (savePolicy == kCfgDontSave) return kErrNone;
    if (index < 0 || index >= Count()) return kErrBadArg;
    CfgData* data = Item(index);
    return data ? data->Save(savePolicy, manager) : MgErr{kErrNone};
}

struct CfgSettingsRegistry::State {
    std::mutex mutex;  // guards the set
    std::set<CfgSettings*> settings;
};

// Never destroyed: settings may be static objects, which unload as the process ends.
CfgSettingsRegistry& CfgSettingsRegistry::Instance() {
    static auto* registry = new CfgSettingsRegistry;
    return *registry;
}

CfgSettingsRegistry::CfgSettingsRegistry() : m_state(new State) {}
CfgSettingsRegistry::~CfgSettingsRegistry() {
    delete m_state;
}

void CfgSettingsRegistry::Clear() {
    std::lock_guard hold(m_state->mutex);
    m_state->settings.clear();
}

bool CfgSettingsRegistry::Add(CfgSettings* settings) {
    std::lock_guard hold(m_state->mutex);
    return m_state->settings.insert(settings).second;
}

uint32_t CfgSettingsRegistry::Remove(CfgSettings* settings) {
    std::lock_guard hold(m_state->mutex);
    return static_cast<uint32_t>(m_state->settings.erase(settings));
}

uint32_t CfgSettingsRegistry::Count() const {
    std::lock_guard hold(m_state->mutex);
    // Only a snapshot: other threads may change the set once the lock is released.
    return static_cast<uint32_t>(m_state->settings.size());
}
