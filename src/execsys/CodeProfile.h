// Compiled code that counts and times its nodes: each of them has a slot in the data space, and the VI knows what the
// slots stand for. The numbers are statistics; nobody waits for a running program to read or clear them.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class QXDataReader;
struct DSHeader;
struct QXDataPtr;

struct CodeProfile {
    struct Node {
        uint32_t numbers[4] = {};  // for who made the code
        std::string name;
    };
    uint32_t timeKind = 0;  // as the timer kinds below; 2 and 4 have times in nanoseconds for people
    bool flags[5] = {};     // for who made the code, too
    std::vector<Node> nodes;
    MgErr Read(QXDataReader& in);  // as saved with the VI
};

// For compiled code, which knows how many slots there are. Timer kinds: 1 and 2 count seconds and nanoseconds in a word
// each, 3 and 4 in the halves of one; others only count.
namespace GeneratedCodeProfiler {
void InitCallback(DSHeader* program, uint32_t slot);
void BeginCallback(DSHeader* program, uint32_t slot, uint32_t timer);
void EndCallback(DSHeader* program, uint32_t slot, uint32_t timer);
}  // namespace GeneratedCodeProfiler

void InitProfileSlots(DSHeader* program, const uint32_t* codeInfo);
// An array of clusters: count, time, the numbers and the name of each node; other types are converted.
MgErr GetProfileResults(DSHeader* program, QXDataPtr array);
void ResetProfileCounters(DSHeader* program);
