// Writes and reads clusters of plain numbers as flex data.
#include <cstring>
#include <vector>

#include "../Bench.h"
#include "Types.h"
#include "tdcore/FlexData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataType.h"

// Ours is slower: it copies bytes as a plan says, which was made from the type; the alternative has this in its code.
BENCH(FlexClusters, "a million clusters of a byte and a double as flex data") {
    constexpr int32_t kCount = 1000000;
    struct Record {
        uint8_t byte;
        double real;
    };
    static Types types;
    static const TDImpPtr element = (MakeClusterTD() << GetUInt8TDR() << GetFloat64TDR()).Canonical();
    static const TDImpPtr array = MakeArrayTD(1, element).Canonical();
    static UHandle records;
    SetArraySize(element, &records, kCount);
    bench.Ours([] {
        CZDLBlob blob;
        FlattenToVIFlexData(&blob, array, &records, true, true, false);
        Keep(blob.GetLength());
    });
    bench.Against("a loop over the fields", [] {
        std::vector<uint8_t> bytes(kCount * 10);
        const auto* record = reinterpret_cast<const Record*>(*records + 8);
        for (uint8_t* at = bytes.data(); at < bytes.data() + bytes.size(); at += 10, record++) {
            at[0] = record->byte;
            std::memcpy(at + 2, &record->real, 8);
        }
        Keep(bytes.data());
    });
}
