/*
 * Turns the fixed numbers that programs store for types into the types themselves. Two tables feed
 * one map that is worked out during compilation: runs of numbers lead to places in the table of
 * fixed types, and single numbers lead to functions that return types built in code. The map keeps
 * one signed 16-bit value per number, and its sign tells the two cases apart, so a lookup is one
 * array access followed by one call. No type is kept here; it is fetched when its number is asked
 * for.
 */
#include "typedesc/CompatibilityTypes.h"

#include <array>

#include "mgcore/DebugStream.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDString.h"
#include "typedesc/BuiltinTypes.h"
#include "typedesc/TDArrayInterface.h"
#include "typedesc/TDTable.h"
#include "typedesc/TraceTypes.h"

namespace {

// The first number gets the place in entry, and each further one the next place: {180, 9, 169}
// leads 180 to 169, 181 to 170, and so on up to 188, which gets 177. Where the places do not
// follow one another a new run has to begin, as for 178 and 179.
struct Run {  // consecutive numbers, which stand for consecutive entries
    int16_t from, count, entry;
};
// No number occurs twice here or again in kBuilt; the map would silently keep the value written
// last. A number in neither table, such as 168 or 204, has no type.
constexpr Run kRuns[] = {
    {19, 1, 0},     {22, 1, 911},  {23, 3, 3},     {27, 1, 912},   {28, 1, 92},   {29, 3, 6},    {32, 1, 686},
    {33, 2, 9},     {35, 1, 54},   {36, 1, 144},   {37, 1, 81},    {38, 1, 115},  {39, 1, 119},  {40, 2, 111},
    {42, 1, 80},    {43, 1, 139},  {44, 1, 141},   {45, 1, 82},    {46, 1, 89},   {47, 1, 147},  {48, 1, 43},
    {49, 1, 69},    {50, 1, 148},  {51, 1, 12},    {52, 1, 122},   {53, 1, 121},  {54, 1, 118},  {55, 1, 44},
    {56, 1, 132},   {57, 1, 120},  {58, 1, 90},    {59, 1, 117},   {60, 1, 75},   {61, 1, 108},  {62, 1, 127},
    {63, 1, 142},   {64, 1, 145},  {65, 1, 143},   {66, 1, 146},   {67, 1, 149},  {68, 1, 47},   {69, 1, 50},
    {70, 1, 46},    {71, 1, 51},   {72, 1, 48},    {73, 1, 45},    {74, 1, 78},   {75, 1, 65},   {76, 1, 52},
    {77, 1, 84},    {78, 1, 73},   {79, 1, 24},    {80, 1, 18},    {81, 1, 126},  {82, 1, 42},   {83, 1, 17},
    {84, 1, 32},    {85, 1, 41},   {86, 1, 123},   {87, 1, 70},    {88, 1, 62},   {89, 1, 61},   {90, 1, 11},
    {91, 1, 131},   {92, 1, 28},   {93, 1, 74},    {94, 1, 31},    {95, 1, 88},   {96, 1, 76},   {97, 1, 79},
    {98, 1, 56},    {99, 1, 34},   {100, 1, 40},   {101, 1, 64},   {102, 2, 37},  {104, 1, 57},  {105, 1, 22},
    {106, 2, 59},   {108, 1, 110}, {109, 1, 135},  {110, 1, 116},  {111, 1, 29},  {112, 1, 27},  {113, 1, 58},
    {114, 1, 71},   {115, 1, 26},  {116, 1, 67},   {117, 1, 25},   {118, 1, 151}, {119, 1, 150}, {120, 1, 124},
    {121, 1, 86},   {122, 1, 128}, {123, 1, 130},  {124, 1, 19},   {125, 1, 30},  {126, 1, 49},  {127, 1, 114},
    {128, 1, 33},   {129, 1, 85},  {130, 1, 39},   {131, 1, 77},   {132, 1, 68},  {133, 1, 66},  {134, 1, 23},
    {135, 1, 53},   {136, 1, 72},  {137, 1, 63},   {138, 1, 20},   {139, 2, 35},  {141, 1, 113}, {142, 1, 109},
    {143, 1, 87},   {144, 1, 138}, {145, 1, 21},   {146, 2, 133},  {148, 1, 91},  {149, 1, 94},  {150, 1, 129},
    {151, 1, 93},   {152, 1, 908}, {157, 1, 152},  {159, 1, 153},  {165, 3, 154}, {169, 3, 158}, {172, 2, 162},
    {174, 4, 165},  {178, 1, 164}, {179, 1, 161},  {180, 9, 169},  {190, 1, 910}, {191, 6, 180}, {197, 1, 179},
    {198, 2, 186},  {200, 1, 178}, {202, 1, 909},  {205, 1, 188},  {207, 1, 914}, {209, 1, 913}, {210, 5, 189},
    {219, 4, 200},  {226, 6, 204}, {233, 2, 211},  {235, 6, 214},  {242, 1, 221}, {246, 2, 225}, {248, 1, 916},
    {249, 47, 227}, {296, 2, 277}, {298, 16, 280}, {314, 37, 307}, {351, 8, 351}, {359, 1, 344}, {360, 4, 359},
    {364, 1, 345},  {365, 2, 363}, {367, 3, 346},  {370, 10, 365}, {382, 3, 375}, {385, 2, 349}, {388, 2, 427},
    {390, 1, 83},   {391, 1, 210}, {392, 1, 429},  {393, 4, 95},   {397, 3, 105}, {400, 1, 100}, {401, 1, 104},
    {403, 2, 887},  {405, 1, 891}, {407, 1, 889},  {408, 3, 900},  {420, 1, 306}, {423, 1, 917}, {424, 1, 906},
    {425, 1, 279},  {426, 1, 919}, {427, 2, 925},  {429, 1, 920},  {436, 4, 13},  {440, 1, 950}, {444, 1, 952},
    {445, 1, 382},  {446, 1, 418}, {447, 1, 385},  {448, 4, 387},  {452, 1, 384}, {453, 1, 383}, {454, 2, 391},
    {456, 1, 380},  {457, 1, 137}, {458, 1, 136},  {459, 1, 386},  {460, 1, 381}, {461, 1, 125}, {462, 1, 379},
    {463, 1, 420},  {464, 2, 407}, {466, 1, 413},  {467, 1, 399},  {468, 1, 409}, {469, 2, 411}, {471, 1, 410},
    {472, 1, 194},  {473, 1, 419}, {474, 1, 406},  {475, 1, 398},  {476, 1, 414}, {477, 2, 423}, {479, 2, 421},
    {481, 1, 405},  {482, 2, 416}, {484, 1, 425},  {485, 1, 396},  {486, 1, 393}, {487, 1, 404}, {488, 1, 403},
    {489, 1, 395},  {490, 1, 402}, {491, 1, 400},  {492, 1, 426},  {493, 1, 397}, {494, 1, 394}, {495, 1, 401},
    {496, 1, 415},  {497, 1, 432}, {498, 1, 431},  {499, 1, 430},  {500, 1, 433},
};

// Keeps functions instead of types, so that the table can be a constant and a type is only
// requested when its number is looked up. The rows may stand in any order, because a row's
// position is used nowhere but in kMap.
constexpr struct {
    int16_t index;
    const TDImpPtr& (*get)();
} kBuilt[] = {
    {0, GetVoidTDR},
    {1, GetInt8TDR},
    {2, GetInt16TDR},
    {3, GetInt32TDR},
    {4, GetInt64TDR},
    {5, GetUInt8TDR},
    {6, GetUInt16TDR},
    {7, GetUInt32TDR},
    {8, GetUInt64TDR},
    {9, GetFloat32TDR},
    {10, GetFloat64TDR},
    {11, GetFloatExtTDR},
    {12, GetComplex64TDR},
    {13, GetComplex128TDR},
    {14, GetComplexExtTDR},
    {15, GetStringTDR},
    {16, GetBooleanTDR},
    {17, GetPathTDR},
    {18, GetPictTDR},
    {20, GetEmptyClusterTDR},
    {21, GetVariantTDR},
    {26, GetErrorIOTDR},
    {153, GetInt16ArrayTDR},
    {154, GetInt32ArrayTDR},
    {155, GetUInt8ArrayTDR},
    {156, GetUInt32ArrayTDR},
    {158, GetFloat64ArrayTDR},
    {160, GetInt8ArrayTDR},
    {161, GetUInt16ArrayTDR},
    {162, GetFloat32ArrayTDR},
    {163, GetInt64ArrayTDR},
    {164, GetUInt64ArrayTDR},
    {189, GetStringUserEventRefnumTDR},
    {201, GetFixedPointTDR},
    {203, GetLibraryVersionStateTDR},
    {206, GetTimestampTDR},
    {208, GetEntry913ArrayTDR},
    {215, GetTraceMasterClusterArrayTDR},
    {216, GetTraceEventBufferTDR},
    {217, GetTraceOptionsTDR},
    {218, GetTraceDSLegendTDR},
    {223, GetRootClassInstTDR},
    {224, GetMutationRecordTDR},
    {225, GetMutationHistoryTDR},
    {232, GetTraceCallChainTableTDR},
    {380, GetArrayInterfaceTDR},
    {381, GetTagTDR},
};

// Places in the table of fixed types start at 0, which leaves the negative values free. Row 2 of
// kBuilt is stored as -2 - 2 = -4, and the lookup gets the row back as -2 - (-4) = 2.
constexpr int16_t kNothing = -1, kFirstBuilt = -2;  // the rows of kBuilt have the numbers -2, -3, ...

constexpr auto kMap = [] {
    // The compiler evaluates this, so a run or row with a number of 501 or more stops the build
    // instead of writing past the array.
    std::array<int16_t, GetCompatibilityTableSize()> map{};
    // The array starts out as zeros, but 0 is a real place, that of number 19. Without this step a
    // number without a type would get that entry.
    map.fill(kNothing);
    for (const Run& run : kRuns)
        for (int16_t i = 0; i < run.count; i++) map[run.from + i] = static_cast<int16_t>(run.entry + i);
    for (int16_t row = 0; row < static_cast<int16_t>(std::size(kBuilt)); row++)
        map[kBuilt[row].index] = static_cast<int16_t>(kFirstBuilt - row);
    return map;
}();

}  // namespace

const TDImpPtr& GetCompatibilityTableTDR(uint32_t index) {
    // A negative number converted to the unsigned index becomes very large, so it fails this test
    // too.
    const int16_t place = index < kMap.size() ? kMap[index] : kNothing;
    if (place >= 0) return LazyInitTDRTableEntry(place);
    // kNothing must be excluded first: it is negative as well, and would give row -2 - (-1) = -1,
    // before the start of kBuilt.
    if (place != kNothing) return kBuilt[kFirstBuilt - place].get();
    DbgMsg(kDWarn) << "Accessing invalid index: " << index;
    return GetEmptyTDR();
}
