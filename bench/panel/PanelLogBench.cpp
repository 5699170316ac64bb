// Logs a panel of 20 numbers again and again to a temporary file.
#include <unistd.h>

#include <filesystem>
#include <memory>

#include "Bench.h"
#include "execsupp/Datalog.h"
#include "mgcore/PathRef.h"
#include "mgcore/ServiceRegistry.h"
#include "panel/PanelLog.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TypeManager.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "vi/VIFactory.h"

namespace {

constexpr int kValues = 20, kRecords = 10000;

// The process id in the name keeps processes that run at the same time apart. A file left under
// that name is removed first, so no log starts with old records.
AutoPath PathOf(const char* name) {
    static const std::filesystem::path folder = std::filesystem::temp_directory_path();
    const std::string file = folder / (name + std::to_string(getpid()));
    std::filesystem::remove(file);
    return AutoPath(PathRef(file, PathRefFormatUnix()));
}

}  // namespace

BENCH(PanelLog, "10,000 records of what a panel with 20 numbers shows") {
    GetTypeManagerService()->Acquire();
    GetFileIOService()->Acquire();
    const std::shared_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    const TDImpPtr all = MakeClusterTD();
    // Builds the panel's data and the type of the plain records side by side, so both have 20
    // doubles in the same order. Release gives up the reference from New once the VI has been
    // given the value.
    for (int i = 0; i < kValues; i++) {
        FPDCOData* const value = FPDCOData::New(GetFloat64TDR());
        vi->FPData().AddDCO(i, value);
        value->Release();
        all.AppendEltTD(GetFloat64TDR());
    }
    const TDImpPtr time = (MakeClusterTD() << GetUInt32TDR() << GetUInt16TDR()).Canonical();
    // A record is a cluster of two clusters: the time, of 4 and 2 bytes, and the 20 doubles, 160
    // bytes; 166 bytes of values in all.
    const TDImpPtr record = (MakeClusterTD() << time << all.Canonical()).Canonical();
    SetLogPath(*vi, PathOf("panel-log-"));
    bench.Ours([=] {
        for (int i = 0; i < kRecords; i++) Keep(LogFrontPanelData(*vi, true));
    });

    // Each time ours first checks that the folder still exists: if not, the user chooses another file.
    MagicCookie refnum = 0;
    CreateFileForRefnum(PathOf("data-log-"), {true, kOpenReadWrite, kDenyWriteOnly}, record, &refnum);
    bench.Against("records of the same values", [=] {
        // The values are made once for each run and written 10000 times, so this loop measures the
        // writing alone.
        const QXLocalValue values(record);
        for (int i = 0; i < kRecords; i++) Keep(WriteDatalogRecords(refnum, record, values.data, record));
    });
}
