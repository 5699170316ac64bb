// How the terminals of an interface's method belong together: which output returns which input, and which output stands
// alone. Terminals are numbered from 0; -1 means none.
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

    MgErr Load(QXDataReader& reader);  // reads the resource 'VIMS'; after an error the signature is empty

    // Finds a terminal: 0 for the lone output, otherwise the number of its pair; -1 for none.
    int32_t FindTerminal(int16_t terminal, bool isOutput) const;
    // Adjusts the pairs when an input becomes an output, or the other way round: the terminal moves to the other side
    // of its pair, if that is free.
    void FlipTerminal(int16_t terminal, bool wasOutput);
    // Inserts a pair before the one at the position, which counts from 1, or after the last one. 0: sets the lone
    // output.
    MgErr InsertPair(Pair pair, int32_t position);

    // Checks the signature against a function type: all terminals must exist, and be used once and in the right
    // direction. kErrBadArg: they aren't.
    MgErr Check(const TDImpPtr& function) const;
    // True when a method of the type can have this signature: the two values of each pair must also have the same type.
    bool Fits(const TDImpPtr& function) const;
};
constexpr int32_t kLastPair = 0x7fffffff;
