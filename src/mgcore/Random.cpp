// The combined generator of Wichmann and Hill (AS 183): three short sequences whose sum has a period of 7e12.
#include "mgcore/Random.h"

#include <emmintrin.h>

#include <cmath>

#include "mgcore/ThMutex.h"
#include "mgcore/Time.h"

static constexpr RandomGenState kDefaultState = {1234, 15150, 1234};

static ThMutex gMutex;  // guards gState; null until the engine starts
static RandomGenState gState = kDefaultState;

// Products may wrap if a caller has invented the state.
static int32_t Next(int32_t factor, int32_t value, int32_t modulus) {
    // Multiplied as unsigned numbers because signed overflow is undefined. From 1234 the first
    // sequence goes to 211014 % 30269 = 29400.
    return static_cast<int32_t>(static_cast<uint32_t>(factor) * static_cast<uint32_t>(value)) % modulus;
}
static void Step(RandomGenState* state) {
    *state = {Next(171, state->s1, 30269), Next(172, state->s2, 30307), Next(170, state->s3, 30323)};
}
static double ValueOf(const RandomGenState& state) {
    const double sum = state.s1 * (1.0 / 30269) + state.s2 * (1.0 / 30307) + state.s3 * (1.0 / 30323);
    return sum - std::floor(sum);
}

// An all-zero state would stay zero forever, so seed 0 gets the default. The mask keeps the second
// and third number below their moduli; seed 1 gives {1, 8191, 1}.
static RandomGenState StateFrom(int32_t seed) {
    if (!seed) return kDefaultState;
    const auto scramble = [](int32_t value) { return value * 8191 & 0x3FFF; };
    return {seed, scramble(seed), scramble(scramble(seed))};
}

MgErr RandomGenSeed() {
    // Written without the lock, which does not exist yet, so this must run before other threads
    // draw numbers. The mask leaves 16384 possible starts.
    gState = StateFrom(static_cast<int32_t>(MilliSecs() & 0x3FFF));
    return ThMutexCreate(&gMutex, "RandomGen");
}
MgErr RandomGenShutdown() {
    ThMutexDestroy(gMutex);
    gMutex = nullptr;
    return kErrNone;
}

void RandomGen(double* out) {
    RandomGenState state;
    {
        ThMutexScope lock(gMutex);
        Step(&gState);
        state = gState;
    }
    *out = ValueOf(state);
}
void RandomGenWithState(double* out, RandomGenState* state) {
    Step(state);
    *out = ValueOf(*state);
}
void RandomGenInitState(RandomGenState* state) {
    double value;
    // value is below 1, so the seed is from 0 to 29999 and stays below the first modulus.
    RandomGen(&value);
    *state = StateFrom(static_cast<int32_t>(value * 30000.0));
}

int32_t RndToNearest(double value) { return _mm_cvtsd_si32(_mm_set_sd(value)); }
int64_t RndToNearestInt64(double value) { return _mm_cvtsd_si64(_mm_set_sd(value)); }
int64_t RndToNearestNonNegInt64(double value) { return value < 0 ? 0 : RndToNearestInt64(value); }
uint64_t RndToNearestUInt64(double value) {
    if (value < 0) return 0;
    if (value < 0x1p63 || std::isnan(value)) return static_cast<uint64_t>(RndToNearestInt64(value));
    // The signed conversion ends below 2^63, so that much is taken off first and added back: 2^63
    // + 4096 is converted as 4096.
    return static_cast<uint64_t>(RndToNearestInt64(value - 0x1p63)) + (uint64_t{1} << 63);
}
