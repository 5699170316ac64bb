// What the terminals of an interface's method are to each other: which output gives back which input, and which output
// stands alone. Terminals count from 0; -1 stands for none.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class QXDataReader;
class TDImpPtr;

struct MethodSignature {
    struct Pair {
        int16_t input = -1, output = -1;
    };
    int16_t lone = -1;
    std::vector<Pair> pairs;

    MgErr Load(QXDataReader& reader);  // as the resource 'VIMS'; on an error nothing is left

    // Where a terminal is: 0 for the lone output, the number of its pair, or -1.
    int32_t FindTerminal(int16_t terminal, bool isOutput) const;
    // An input becomes an output, or the other way round: it goes to the other side of its pair when that is free.
    void FlipTerminal(int16_t terminal, bool wasOutput);
    // Before the pair at that position, which counts from 1, or behind the last one. 0: the lone output.
    MgErr InsertPair(Pair pair, int32_t position);

    // Of a function type: all terminals are there, each is used once and the right way round. 1: not so.
    MgErr Check(const TDImpPtr& function) const;
    // Whether a method of that type can have it: the values of a pair have the same type, too.
    bool Fits(const TDImpPtr& function) const;
};
constexpr int32_t kLastPair = 0x7fffffff;
