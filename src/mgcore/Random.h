// The pseudo-random generator that all programs share, generators with a state of their own, and rounding to integers.
#pragma once
#include "mgcore/MgTypes.h"

MgErr RandomGenSeed();      // starts a sequence from the clock; called when the engine starts
MgErr RandomGenShutdown();  // called when the engine ends

struct RandomGenState {
    int32_t s1, s2, s3;
};
extern "C" {                                                  // also called by compiled code
void RandomGen(double* out);                                  // the next number, from 0 to below 1
void RandomGenWithState(double* out, RandomGenState* state);  // the same state gives the same numbers
void RandomGenInitState(RandomGenState* state);               // starts a new sequence
}

// To the nearest integer, ties to even. Beyond the type's range, and for NaN, the result is its lowest value.
int32_t RndToNearest(double value);
int64_t RndToNearestInt64(double value);
int64_t RndToNearestNonNegInt64(double value);  // 0 for negative values
uint64_t RndToNearestUInt64(double value);      // 0 for negative values and from 2^64 on; 2^63 for NaN
