/*
 * Measures two uses of refnum types: writing and reading values through the type, and finding the
 * shared instance of a type with Canonical. The rivals are a loop that swaps bytes, and a hash map
 * whose key is the flattened type. Both benchmarks acquire the type manager before they make a
 * type, and keep their data in statics, which lambdas without captures can use.
 */
#include <string>
#include <unordered_map>

#include "Bench.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TypeManager.h"

namespace {

TDImpPtr Task(int number) {
    return MakeEphemeralRefnumTD(
        MakeEphemeralUserDefinedOMId(kRefnumUserDefinedTag, "type", std::to_string(number).c_str()));
}

// Makes a map key from a type, which relies on equal types being flattened to equal bytes. The
// string gets an explicit length because the bytes may contain zeros, and it is a copy that
// outlives the handle.
std::string Record(const TDImpPtr& type) {
    PersistTDData persist(kRunningVersion);
    AutoDSHandle<> flat;
    FlattenOneType(persist, type, flat.Var());
    return std::string(reinterpret_cast<char*>(*flat), DSGetHandleSize(flat.Get()));
}

}  // namespace

BENCH(RefnumValues, "a million saved refnum values, written and read, against swapping them in a loop") {
    static std::vector<uint32_t> values(1000000, 0x01020304), read(values.size());
    GetTypeManagerService()->Acquire();
    static const TDImpPtr type = NewRefnumTDOfKind(kRefnumTCPNetConn).Canonical();
    static std::vector<uint8_t> saved(4 * values.size());
    bench.Ours([] {
        StaticOutputBuf out(saved.data(), saved.size());
        QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
        MgErr err = kErrNone;
        type.WriteData(writer, values.data(), values.size(), &err);
        MemInputBuf in(saved.data(), saved.size());
        QXDataReader reader(&in, kRunningVersion, 0, GetSwappingEndianizer());
        type.ReadData(reader, read.data(), read.size(), &err);
        Keep(read[0]);
    });
    bench.Against("loop", [] {
        auto* bytes = reinterpret_cast<uint32_t*>(saved.data());
        // 0x01020304 is stored as 0x04030201, and the second loop swaps it back.
        for (size_t i = 0; i < values.size(); i++) bytes[i] = __builtin_bswap32(values[i]);
        Keep(bytes[0]);
        for (size_t i = 0; i < values.size(); i++) read[i] = __builtin_bswap32(bytes[i]);
        Keep(read[0]);
    });
}

BENCH(RefnumIntern, "the shared type of 10000 refnum classes, against a hash map by the saved record") {
    GetTypeManagerService()->Acquire();
    constexpr int kClasses = 10000;
    static std::vector<TDImpPtr> shared, asked;
    static std::unordered_map<std::string, TDImpPtr> map;
    for (int i = 0; i < kClasses; i++) {
        asked.push_back(Task(i));
        // Holding the shared types keeps them alive, so the measured calls find existing ones.
        shared.push_back(asked.back().Canonical());
        map[Record(shared.back())] = shared.back();
    }
    bench.Ours([] {
        for (const TDImpPtr& type : asked) Keep(type.Canonical().Get());
    });
    bench.Against("map", [] {
        // Flattening is part of each look-up here. The operator [] would add an empty entry for an
        // unknown key, but all these types were entered above.
        for (const TDImpPtr& type : asked) Keep(map[Record(type)].Get());
    });
}
