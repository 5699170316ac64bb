/*
 * Compares reading a type from an old record with reading the same type from saved records. A
 * cluster of 25 numbers and 25 strings is built and written once in both forms, and then only the
 * reading is repeated, 1000 times on either side.
 */
#include <string>

#include "Bench.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TypeManager.h"
#include "typedesc/OldTD.h"

BENCH(OldTDRead, "the type of an old record of 50 numbers and strings, against that of present saved records") {
    GetTypeManagerService()->Acquire();
    TDImpPtr type = MakeClusterTD("settings");
    for (int i = 0; i < 25; i++) {
        type.AppendEltTD(MakeNumericTD(kTCFloat64, ("value " + std::to_string(i)).c_str()));
        type.AppendEltTD(MakeStringTD(("name " + std::to_string(i)).c_str()));
    }
    // These are static because the lambdas capture nothing, and both forms are made from the same
    // canonical type.
    static const TDImpPtr shared = type.Canonical();
    static const UPtr record = ConvertTDRToOldTD(shared, kRunningVersion);
    static PersistTDData persist(kRunningVersion);
    static AutoDSHandle<> saved;
    FlattenOneType(persist, shared, saved.Var());
    bench.Ours([] {
        for (int i = 0; i < 1000; i++) Keep(ConvertOldTDToTDR(record, 0, kRunningVersion).Get());
    });
    bench.Against("saved records", [] {
        TDImpPtr read;
        for (int i = 0; i < 1000; i++) UnFlattenOneType(persist, saved.Get(), &read);
        Keep(read.Get());
    });
}
