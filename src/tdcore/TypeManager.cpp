/*
 * Starts and stops the type core as a service, and collects types that are no longer used.
 * Starting registers the dictionaries that hold interned types and then the factories that make
 * types; stopping drops what is left and takes these down again. A collection first trims the
 * cache of flattened types and then purges the registered dictionaries in passes until nothing
 * more goes. The list of dictionaries links these parts: a collection reaches only what is on it.
 */
#include "tdcore/TypeManager.h"

#include <sys/time.h>

#include <atomic>
#include <cstdio>
#include <ctime>
#include <string>

#include "FixedPoint/FXP.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathManager.h"
#include "mgcore/ProtectedAtomicOperations.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/Time.h"
#include "tdcore/FlattenedTypeCache.h"
#include "tdcore/GDataDispatchTable.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDAlignmentMarker.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDAutoOMId.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDDictionary.h"
#include "tdcore/TDDotNetRefnum.h"
#include "tdcore/TDEventRegOMId.h"
#include "tdcore/TDExtData.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDIVIOMId.h"
#include "tdcore/TDInterfaceToData.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDPath.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDString.h"
#include "tdcore/TDSubString.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"
#include "tdcore/TDVariant.h"
#include "typedesc/TDArrayInterface.h"

namespace {

// Initialize registers eight, which leaves room for two more.
constexpr size_t kMostDictionaries = 10;

// Points to dictionaries that it doesn't own. It has no lock, so register and clear only while no
// other thread collects.
std::vector<ITDDictionary*> gDictionaries;
// Otherwise 0 for off and 1 for on. It is atomic because any thread may run a collection.
std::atomic<int8_t> gLogsCollections;  // -1: the setting hasn't been read

// Only writes a warning and returns to FXP; it doesn't end the process.
void ReportFXPAssertion(const char* file, int32_t line, const char* expression, const char* message) {
    DbgMsg(kDWarnInternal) << "FXP assertion failed in: " << file << ":" << line << ".  Failed assertion was "
                           << expression << " with message \"" << message << "\"";
}

class TypeManager_Service final : public RefcountedServiceObject_T<TypeManager_Service> {
public:
    const char* GetName() const override { return "TypeManager"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetMemoryManagerService());
        list.Add(GetPathManagerService());
        list.Add(GetProtectedAtomicOperationsService());
    }

protected:
    MgErr Initialize() override {
        // Makes the first collection after each start read the setting again.
        gLogsCollections = -1;
        InitGDataDispatchTableRegistry();
        // On failure the service stops here, before any dictionary or factory is registered.
        if (const MgErr err = InitRecursiveTypes()) return err;
        // The entries of a braced list in such a loop must share one type, hence the cast of the
        // first. Collections later purge the dictionaries in this order.
        for (ITDDictionary* dictionary :
             {static_cast<ITDDictionary*>(&GetTDDictionary()), &GetNameDictionary(), &GetTypedefDictionary(),
              &GetEnumDictionary(), &GetUnitsDictionary(), &GetEventRegOMIdInfoDictionary(), &GetIVISubTypeDictionary(),
              &GetOMIdDictionary()})
            RegisterDictionaryForGC(dictionary);
        RegisterNumericFactories();
        RegisterOtherFactories();
        RegisterStringFactories();
        RegisterSubStringFactory();
        RegisterVariantFactory();
        RegisterArrayFactories();
        RegisterArrayInterfaceFactory();
        RegisterClusterFactory();
        RegisterBlockFactories();
        RegisterCollectionFactories();
        RegisterFixedPointFactories();
        RegisterMeasureDataFactory();
        RegisterFunctionFactory();
        RegisterPathFactory();
        RegisterAlignmentMarkerFactory();
        RegisterRefnumFactories();
        RegisterAutoOMIdFactory();
        RegisterDotNetRefnumFactory();
        RegisterTagFactory();
        RegisterExtDataFactory();
        RegisterInterfaceToDataFactory();
        FXP::SetAssertHook(ReportFXPAssertion);
        return kErrNone;
    }
    MgErr Uninitialize() override {
        // Taken out first, so that FXP no longer calls into this service while it is being taken
        // down.
        FXP::SetAssertHook(nullptr);
        // Must come before the collection: types that only these static references hold become
        // unused through this, and can then be dropped.
        ReleaseStaticTDRs();
        // Needs the dictionaries to be registered still; after ClearRegisteredDictionaries there
        // would be nothing to purge.
        GarbageCollectTypes();
        UninitRecursiveTypes();
        ClearRegisteredDictionaries();
        ClearTypeFactories();
        UninitGDataDispatchTableRegistry();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetTypeManagerService() {
    return TypeManager_Service::Instance();
}

// Duplicates aren't looked for: a dictionary that is registered twice is purged and counted twice
// in each pass. When the list is full, the new one is not added.
void RegisterDictionaryForGC(ITDDictionary* dictionary) {
    if (gDictionaries.size() == kMostDictionaries)
        DbgMsg(kDAbort) << "Too many dictionaries registered";
    else
        gDictionaries.push_back(dictionary);
}

void ClearRegisteredDictionaries() {
    GetFlattenedTypeCache().Clear();
    // Empties the dictionaries whether or not their types are in use, unlike Purge in a
    // collection. The list then forgets them, so a later start can register them again.
    for (ITDDictionary* dictionary : gDictionaries) dictionary->Clear();
    gDictionaries.clear();
}

// Answers the list itself, not a copy, so it changes as dictionaries are registered or cleared.
const std::vector<ITDDictionary*>& GetRegisteredDictionaries() {
    return gDictionaries;
}

namespace {

// Whether collections are logged. The first collection reads the setting.
bool LogsCollections() {
    if (gLogsCollections < 0) {
        int32_t on = 0;
        CfgGetDefault(FourCC("Bool"), "tdcore.garbageCollection.logging", &on);
        // Reduced to 0 or 1 before it is stored: a value such as 256 would lose its bits in an
        // int8_t and read as off.
        gLogsCollections = on != 0;
    }
    return gLogsCollections > 0;
}

// 5 of 20 gives 25. An empty whole gives 0, where the division would give no number.
double PercentOf(double part, double whole) {
    return whole ? part * 100 / whole : 0;
}

// Sums over the dictionaries for one pass: the entries before purging, and how many of them went.
struct Pass {
    uint32_t dropped, before;
};

// Needs at least one pass, as it reads the first and the last; the loop in CollectTypes runs once
// at least.
void LogCollection(uint32_t generation, const FlattenedTypeCache::Collected& cache, double cacheMs,
                   const std::vector<Pass>& passes, double ms) {
    timeval now;
    gettimeofday(&now, nullptr);
    tm local;
    localtime_r(&now.tv_sec, &local);
    char time[32];
    const size_t length = strftime(time, sizeof time, "%Y.%m.%d %H:%M:%S", &local);
    // The date and time take 19 characters, so the milliseconds overwrite the terminator at index
    // 19 and bring the text to 23, within the 32 of the buffer.
    snprintf(time + length, sizeof time - length, ".%03d", static_cast<int>(now.tv_usec / 1000));
    // The last pass dropped nothing, so its count before purging is also the final count. With
    // passes that drop 12, 3 and 0 of 100 entries, the counts before are 100, 88 and 85, and the
    // log shows 100[12,3,0]85 and 15%.
    const uint32_t before = passes.front().before, after = passes.back().before;
    std::string dropped;
    for (const Pass& pass : passes) dropped += (dropped.empty() ? "" : ",") + std::to_string(pass.dropped);
    DbgMsg(kDDump) << "TypeGC[" << generation << "] " << time << " {Flat:" << DbgFmtNum("%.3g", cacheMs) << "ms, "
                   << DbgFmtNum("%.3g", PercentOf(cache.removed, cache.visited)) << "%(" << cache.removed << "/"
                   << cache.visited << ")} {Dicts:" << DbgFmtNum("%.3g", ms) << "ms, " << before << "["
                   << dropped.c_str() << "]" << after << ", " << DbgFmtNum("%.3g", PercentOf(before - after, before))
                   << "%(" << before - after << "/" << before << ")}";
}

}  // namespace

static void CollectTypes() {
    static uint32_t generations;
    // The number only labels the log line, so it needs no ordering with other memory. The first
    // collection is 1.
    const uint32_t generation = __atomic_add_fetch(&generations, 1, __ATOMIC_RELAXED);
    PackedElapsedTime start;
    PackedElapsedNow(&start);
    // Moves the start forward at each call: the first call times the cache alone, the second the
    // passes alone.
    const auto elapsed = [&start] {  // milliseconds since the last call
        PackedElapsedTime now, since;
        PackedElapsedNow(&now);
        since = now;
        PackedElapsedSub(&since, &start);
        start = now;
        return PackedElapsedToSeconds(&since) * 1000;
    };
    const FlattenedTypeCache::Collected cache = GetFlattenedTypeCache().GarbageCollect();
    const double cacheMs = elapsed();
    std::vector<Pass> passes;
    // PurgeRecursiveTypes is asked only after a pass that dropped nothing. When it drops some,
    // another pass follows, since types that those held may now be unused.
    do {  // dropping a type may leave further types unused
        Pass pass{0, 0};
        for (ITDDictionary* dictionary : gDictionaries) {
            const uint32_t before = dictionary->Count();
            dictionary->Purge();
            const uint32_t after = dictionary->Count();
            pass.before += before;
            // Other threads may add types between the two counts. Growth then counts as 0, where
            // an unsigned difference would wrap to a huge number.
            pass.dropped += before > after ? before - after : 0;
        }
        passes.push_back(pass);
    } while (passes.back().dropped || PurgeRecursiveTypes());
    const double ms = elapsed();
    if (LogsCollections()) LogCollection(generation, cache, cacheMs, passes, ms);
}
void GarbageCollectTypes() {
    try {
        CollectTypes();
    } catch (const std::bad_alloc&) {  // collecting needs memory, too; the rest is dropped another time
    }
}
