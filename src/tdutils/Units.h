// Physical units of numbers, as text: "km/h", "m s^-2", "degF", and $1 to $9 for units that are not known yet. A value
// in a unit is (value + offset) * scale in the base units.
#pragma once
#include <map>
#include <string>
#include <string_view>

#include "mgcore/MgTypes.h"

using UnitExponents = std::map<int32_t, int16_t>;  // exponents by base unit, as in TDUnitsImp::Units; none is 0

struct CompiledUnit {
    double offset = 0, scale = 1;
    UnitExponents exponents;
};

enum UnitError : int32_t {
    kUnitOffsetWithExponent = 1,
    kUnitBadNumber = 2,
    kUnitNameMissing = 3,
    kUnitExponentMissing = 4,
    kUnitUnknown = 5,  // also for a misplaced prefix or "/"
    kUnitBadAnonymous = 6,
    kUnitArithmetic = 7,  // only definitions may contain arithmetic
};
constexpr int32_t kNoUnitPrefix = 100;

// Reads the units in a text, and moves the text to where reading stopped. *prefix gets the decimal exponent of the
// first unit's prefix if numbers could use another prefix, and 100 otherwise; it may be null.
int32_t CompileUnitText(std::string_view* text, CompiledUnit* unit, bool definition, int32_t* prefix = nullptr);
bool UnitTextMatches(std::string_view text, const UnitExponents& wanted, CompiledUnit* unit, int32_t* prefix);
std::string UnitsToText(const UnitExponents& units);
// Changes the prefix of the first unit to that of a decimal exponent. kErrBadArg: the unit can't have a prefix;
// kErrNotSupported: there is no such prefix.
MgErr ReprefixUnitText(std::string* text, int32_t exponent);
