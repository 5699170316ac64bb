// The profile of compiled code that counts and times its nodes: each node has a slot in the data space, and the VI
// knows what the slots stand for. The numbers are statistics; nobody waits for a running program to read or clear them.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class QXDataReader;
struct DSHeader;
struct QXDataPtr;

struct CodeProfile {
    struct Node {
        uint32_t numbers[4] = {};  // only the maker of the code knows their meaning
        std::string name;
    };
    uint32_t timeKind = 0;  // one of the timer kinds below; kinds 2 and 4 show times in nanoseconds
    bool flags[5] = {};     // only the maker of the code knows their meaning
    std::vector<Node> nodes;
    MgErr Read(QXDataReader& in);  // reads the form that is saved with the VI
};

// Called by compiled code, which knows how many slots it has. Timer kinds 1 and 2 count seconds and nanoseconds in a
// word each, 3 and 4 in the halves of one word; other kinds only count.
namespace GeneratedCodeProfiler {
void InitCallback(DSHeader* program, uint32_t slot);
void BeginCallback(DSHeader* program, uint32_t slot, uint32_t timer);
void EndCallback(DSHeader* program, uint32_t slot, uint32_t timer);
}  // namespace GeneratedCodeProfiler

void InitProfileSlots(DSHeader* program, const uint32_t* codeInfo);
// Writes an array of clusters: count, time, the numbers and the name of each node. Converts them to other types of
// arrays.
MgErr GetProfileResults(DSHeader* program, QXDataPtr array);
void ResetProfileCounters(DSHeader* program);
