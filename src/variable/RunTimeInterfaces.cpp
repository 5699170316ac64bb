// Keeps the interfaces by their GUIDs, and the variables that running programs name.
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <tuple>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "variable/Industrial.h"
#include "variable/NetworkVariable.h"
#include "variable/RealTimeVariables.h"
#include "variable/RunTimeInterface.h"
#include "variable/SingleProcess.h"

namespace zd::variable {

namespace {

// The interface of variables in time-triggered networks, which have nodes of their own. Other nodes reach it only by
// mistake.
class DeterministicRunTimeInterface final : public IVariableRunTimeProcs {
public:
    DeterministicRunTimeInterface() : IVariableRunTimeProcs(kTimeTriggeredInterface, 0) {}
    // Succeeds with null data, so programs with such variables still link; the refusal comes only
    // when a node reserves, reads or writes.
    MgErr InitConfigVolatileData(const TDImpPtr&, uint64_t, const std::string&, const void*, void** data) override {
        *data = nullptr;
        return kErrNone;
    }
    MgErr DisposeConfigVolatileData(const TDImpPtr&, const void*, void*) override { return kErrNone; }
    MgErr Reserve(const TDImpPtr&, DSHeader*, VariableNode*) override { return Refuse(); }
    MgErr Unreserve(const TDImpPtr&, DSHeader*, VariableNode*) override { return Refuse(); }
    MgErr Read(const TDImpPtr&, DSHeader*, VariableNode*, void*, ATime128*, uint32_t* failed, uint64_t) override {
        *failed = 1;
        return Refuse();
    }
    MgErr Write(const TDImpPtr&, DSHeader*, VariableNode*, const void*, uint32_t* failed, uint64_t) override {
        *failed = 1;
        return Refuse();
    }
    // The error code that Refuse returns makes this false, so callers get no text, though the
    // warning is logged here too.
    bool GetErrorText(const VariableNode*, MgErr, std::string*) override { return !Refuse(); }
    bool FirstProcedureQuery() const override { return true; }
    MagicCookie GetNewDataNotificationOccurrence(const VariableNode*) override { return 0; }

private:
    static MgErr Refuse() {
        DbgMsg(kDWarn) << "Time-triggered still implemented using DAzav.  Why are we calling Reserve on the RTI?";
        return kErrTypeNotSupported;
    }
};

// Nodes get the address of the RunTimeInfo base, so the object stays at one place on the heap
// until UnlinkVariableNode deletes it.
struct LinkedVariable : RunTimeInfo {
    using Key = std::tuple<uint64_t, pemso::Guid, std::string, TDImp*>;  // context, interface, URL, type
    TDImpPtr type;
    std::vector<uint64_t> storedConfig;  // in words, so that anything in the record is aligned
    // Iterators of a std::map survive changes to other entries, so this one can erase the entry
    // without a search.
    std::map<Key, LinkedVariable*>::iterator place;
    uint32_t programs = 1;
};

std::mutex gMutex;  // guards the two maps, and is held while variables are made
std::map<pemso::Guid, std::unique_ptr<IVariableRunTimeBase>> gInterfaces;
std::map<LinkedVariable::Key, LinkedVariable*> gLinked;

}  // namespace

void RegisterRunTimeInterface(IVariableRunTimeBase* runTime) {
    // Owns the interface at once, in case the insertion throws. Being declared before the lock, it
    // also deletes a replaced interface, which the swap puts here, only after the mutex is free.
    std::unique_ptr<IVariableRunTimeBase> added(runTime);
    const std::lock_guard lock(gMutex);
    std::unique_ptr<IVariableRunTimeBase>& place = gInterfaces[runTime->GetGuid()];
    if (place) DbgMsg(kDWarn) << "Adding duplicate VariableRunTimeInterface GUID into registry";
    place.swap(added);
}

void RegisterRunTimeInterfaces() {
    for (const auto make : {NewSharedRunTimeInterface, NewGlobalRunTimeInterface, NewGlobal8ByteFlatRunTimeInterface})
        RegisterRunTimeInterface(make());
    RegisterRunTimeInterface(new DeterministicRunTimeInterface);
    for (const auto make : {NewRTSharedRunTimeInterface, NewRTGlobalBufferedRunTimeInterface,
                            NewRTGlobalNonBufferedRunTimeInterface, NewIndustrialRunTimeInterface})
        RegisterRunTimeInterface(make());
    // Runs after the registrations and without gMutex, which isn't recursive, so that Startup may
    // look up interfaces. Nothing else may change the map meanwhile.
    for (const auto& [guid, runTime] : gInterfaces) runTime->Startup();
}

void DisposeRunTimeInterfaces() {
    const std::lock_guard lock(gMutex);
    // Linked variables keep plain pointers to these interfaces, so they must be unlinked before.
    gInterfaces.clear();
}

IVariableRunTimeBase* FindRunTimeInterface(const pemso::Guid& guid) {
    const std::lock_guard lock(gMutex);
    const auto found = gInterfaces.find(guid);
    return found == gInterfaces.end() ? nullptr : found->second.get();
}

MgErr LinkVariableNode(uint64_t context, const pemso::Guid& guid, const TDImpPtr& type, const std::string& url,
                       const void* config, uint32_t configBytes, const RunTimeInfo** info) {
    *info = nullptr;
    // Takes and frees gMutex itself, so it has to come before the lock below.
    IVariableRunTimeBase* const runTime = FindRunTimeInterface(guid);
    if (!runTime || !type || !config || configBytes < runTime->LeastConfigBytes()) return kErrGeneric;
    return TryMgErr([&]() -> MgErr {
        const TDImpPtr stored = type.Canonical();
        const std::lock_guard lock(gMutex);
        // Puts in a null entry first when the variable is new. Other threads can't see it, since
        // the lock is held until it is filled or erased.
        const auto [place, isNew] = gLinked.try_emplace({context, guid, url, stored.Get()}, nullptr);
        if (!isNew) {
            place->second->programs++;
            *info = place->second;
            return kErrNone;
        }
        // Stays in force if something below throws, so that the null entry is erased.
        MgErr err = kErrNoMemory;
        try {
            auto variable = std::make_unique<LinkedVariable>();
            variable->type = stored;
            // Rounds up to whole words: a record of 36 bytes takes (36 + 7) / 8 = 5 words, 40
            // bytes, with the last 4 zero.
            variable->storedConfig.resize((configBytes + 7) / 8);
            std::memcpy(variable->storedConfig.data(), config, configBytes);
            variable->place = place;
            variable->runTime = runTime;
            variable->config = variable->storedConfig.data();
            // The key's copy of the URL lives as long as the entry, whereas the caller's may not.
            variable->url = &std::get<std::string>(place->first);
            err = runTime->InitConfigVolatileData(stored, context, url, variable->config, &variable->data);
            // Only success hands the object over. After a failure it is freed here without
            // DisposeConfigVolatileData, so the interface must clean up by itself.
            if (!err) *info = place->second = variable.release();
        } catch (const std::exception&) {
        }
        if (err) {
            DbgMsg(kDWarn) << "VRTILO::Load: calling InitConfigVolatileData " << err;
            gLinked.erase(place);
        }
        return err;
    });
}

void UnlinkVariableNode(const RunTimeInfo* info) {
    if (!info) return;
    auto* const variable = const_cast<LinkedVariable*>(static_cast<const LinkedVariable*>(info));
    const std::lock_guard lock(gMutex);
    // With two links the first call leaves 1 and returns; the second goes on to dispose.
    if (--variable->programs) return;
    // The order matters: the URL that the interface was given lies in the map's key, and the
    // iterator for erase lies in the variable.
    variable->runTime->DisposeConfigVolatileData(variable->type, variable->config, variable->data);
    gLinked.erase(variable->place);
    delete variable;
}

}  // namespace zd::variable
