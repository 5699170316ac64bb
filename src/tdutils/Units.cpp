/*
 * Compiles unit texts such as "km/h" into an offset, a scale and base-unit exponents, and turns
 * exponents back into text. Compile reads a text term by term with ReadTerm and ReadExponent, and
 * folds each term into one CompiledUnit. Derived units come from the table that Definitions makes
 * at its first call by running Compile over kUnits itself. The readers move the text forward as
 * they go, so after an error its beginning is the place where reading stopped.
 */
#include "tdutils/Units.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numbers>
#include <vector>

#include "mgcore/DebugStream.h"
#include "qxrt/Units.h"

namespace {

// Indexes into kUnits. Base units are stored by index in UnitExponents, so the first nine rows
// must keep their order.
constexpr int32_t kBaseUnits = 9, kInvalidUnit = 9, kKilogram = 4;

// All units. Those without a definition are the base units; a definition only uses units above it.
constexpr struct {
    const char* name;
    const char* definition;
} kUnits[] = {
    {"rad", nullptr}, {"sr", nullptr}, {"s", nullptr}, {"m", nullptr}, {"kg", nullptr}, {"A", nullptr},
    {"K", nullptr}, {"mol", nullptr}, {"cd", nullptr}, {"g", "/ 1000 kg"}, {"Hz", "s^-1"}, {"N", "kg m/s^2"},
    {"Pa", "N/m^2"}, {"J", "N m"}, {"W", "J/s"}, {"C", "A s"}, {"V", "W/A"}, {"F", "C/V"}, {"Ohm", "V/A"},
    {"S", "A/V"}, {"Wb", "V s"}, {"T", "Wb/m^2"}, {"H", "Wb/A"}, {"lm", "cd sr"}, {"lx", "lm/m^2"},
    {"degC", "+ 273.15 K"}, {"Bq", "s^-1"}, {"Gy", "J/kg"}, {"Sv", "J/kg"}, {"min", "* 60 s"}, {"h", "* 60 min"},
    {"d", "* 24 h"}, {"deg", "/ 180 * pi rad"}, {"'", "/ 60 deg"}, {"\"", "/ 60 '"}, {"l", "/ 1000 m^3"},
    {"t", "* 1000 kg"}, {"ha", "* 10000 m^2"}, {"eV", "* 1.60217642e-19 J"}, {"u", "* 1.66053873e-27 kg"},
    {"b", "* 1e-24 cm^2"}, {"dyn", "g cm s^-2"}, {"erg", "dyn cm"}, {"bar", "* 1e6 dyn cm^-2"}, {"Mx", "/ 1e8 Wb"},
    {"Gs", "/ 1e4 T"}, {"Oe", "/4 / pi kA m^-1"}, {"emu", "/ 1000 A m^2"}, {"Rad", "* 1e-2 J/kg"},
    {"degF", "- 32 * 5 / 9 degC"}, {"Cdeg", "K"}, {"Fdeg", "* 5 / 9 Cdeg"}, {"a", "* 365.2531897 d"},
    {"lb", "* .45359237 kg"}, {"oz", "/ 16 lb"}, {"dr", "/ 16 oz"}, {"slug", "* 14.59390 kg"}, {"stone", "* 14 lb"},
    {"ton", "* 2000 lb"}, {"Ton", "* 2240 lb"}, {"gr", "/ 7000 lb"}, {"CM", "* 200 mg"}, {"fermi", "fm"},
    {"Angstrom", "/ 1e10 m"}, {"ft", "* 0.3048 m"}, {"in", "/ 12 ft"}, {"line", "/ 12 in"}, {"cubit", "* 20.6 in"},
    {"rod", "* 5.029210 m"}, {"mi", "* 5280 ft"}, {"yd", "* 3 ft"}, {"chain", "* 22 yd"}, {"furlong", "* 10 chain"},
    {"fathom", "* 2 yd"}, {"AU", "* 149597900000 m"}, {"ly", "* 9.46073 Pm"}, {"hubble", "Gly"},
    {"acre", "* 43560 ft^2"}, {"UKgal", "* 4.54609 l"}, {"gal", "* 3.7854118 l"}, {"quart", "/ 4 gal"},
    {"pint", "/ 2 quart"}, {"gill", "/ 4 pint"}, {"fl.oz", "/ 4 gill"}, {"fl.dr", "/ 32 gill"},
    {"minim", "/ 1920 gill"}, {"barrel", "* 42 gal"}, {"bushel", "* 8 gal"}, {"peck", "/ 4 bushel"},
    {"kn", "* 1852 m h^-1"}, {"lbf", "* 4.448222 N"}, {"atm", "* 1.01325 bar"}, {"torr", "/ 760 atm"},
    {"m.Hg", "ktorr"}, {"psi", "lbf in^-2"}, {"cal", "* 4.184 J"}, {"Btu", "* 1055.87 J"}, {"hp", "* 746 W"},
    {"P", "g cm^-1 s^-1"}, {"fc", "* 10.7639 lx"}, {"r", "* 2.58e-4 C/kg"}, {"rem", "Rad"}, {"Ci", "* 3.7e10 s^-1"},
    {"dpt", "m^-1"},
};

struct Prefix {
    const char* text;
    int32_t exponent;
};
constexpr Prefix kPrefixes[] = {{"Y", 24}, {"Z", 21}, {"E", 18}, {"P", 15},  {"T", 12},  {"G", 9},   {"M", 6},
                                {"k", 3},  {"h", 2},  {"da", 1}, {"d", -1},  {"c", -2},  {"m", -3},  {"u", -6},
                                {"n", -9}, {"p", -12}, {"f", -15}, {"a", -18}, {"z", -21}, {"y", -24}};

// Erases a unit whose exponents cancel, as in "m/m": maps are compared as a whole, and a stored 0
// would make equal units differ.
void Add(UnitExponents* units, int32_t unit, int32_t exponent) {
    const int32_t sum = (units->count(unit) ? (*units)[unit] : 0) + exponent;
    if (sum) (*units)[unit] = static_cast<int16_t>(sum);
    else units->erase(unit);
}

// Keeps "m" from being found at the beginning of "min".
bool EndsName(std::string_view rest) {
    return rest.empty() || std::string_view("\t /^").find(rest[0]) != std::string_view::npos;
}

// Finds the longest unit name at the beginning of the text; -1 for none.
int32_t FindUnit(std::string_view text) {
    int32_t found = -1;
    size_t longest = 0;
    for (size_t i = 0; i < std::size(kUnits); i++) {
        const std::string_view name = kUnits[i].name;
        if (name.size() <= longest || !text.starts_with(name) || !EndsName(text.substr(name.size()))) continue;
        found = static_cast<int32_t>(i);
        longest = name.size();
    }
    return found;
}

struct Term {
    int32_t unit = -1;  // an index, or a negative number for one of $1 to $9
    const Prefix* prefix = nullptr;
    size_t prefixLength = 0;  // includes the "-" after the prefix
};

// Whole names go before prefixes: "min" is the minute, while "m-in" is a thousandth of an inch. On
// an error the text stays at the beginning of the term.
int32_t ReadTerm(std::string_view* text, Term* term, const CompiledUnit* definitions) {
    if (text->starts_with('$')) {
        const char digit = text->size() > 1 ? (*text)[1] : '\0';
        // The digit is tested first because substr(2) would throw for a lone "$". "$12" is
        // refused, as the "2" doesn't end the name.
        if (digit < '1' || digit > '9' || !EndsName(text->substr(2))) return kUnitBadAnonymous;
        term->unit = -(digit - '0');
        text->remove_prefix(2);
        return 0;
    }
    term->unit = FindUnit(*text);
    for (const Prefix& prefix : kPrefixes) {
        if (term->unit >= 0) break;
        if (!text->starts_with(prefix.text)) continue;
        std::string_view rest = text->substr(std::string_view(prefix.text).size());
        if (rest.starts_with('-')) rest.remove_prefix(1);
        if (rest.empty()) return kUnitNameMissing;
        const int32_t unit = FindUnit(rest);
        if (unit < 0) continue;
        // The kilogram already has a prefix, so "mkg" is refused. A derived unit without exponents
        // is one that Definitions hasn't compiled yet.
        const bool takesPrefix = unit != kKilogram && (unit < kBaseUnits || !definitions[unit].exponents.empty());
        if (!takesPrefix) return kUnitUnknown;
        *term = {unit, &prefix, text->size() - rest.size()};
        *text = rest;
    }
    if (term->unit < 0) return kUnitUnknown;
    text->remove_prefix(std::string_view(kUnits[term->unit].name).size());
    return 0;
}

// Blanks are removed first because from_chars doesn't skip them. They are gone even after a
// failure, so the caller passes a copy.
bool ReadNumber(std::string_view* text, double* number) {
    while (!text->empty() && (text->front() == ' ' || text->front() == '\t')) text->remove_prefix(1);
    if (text->starts_with("pi")) {
        *number = std::numbers::pi;
        text->remove_prefix(2);
        return true;
    }
    const auto read = std::from_chars(text->data(), text->data() + text->size(), *number);
    if (read.ec != std::errc()) return false;
    text->remove_prefix(static_cast<size_t>(read.ptr - text->data()));
    return true;
}

int32_t ReadExponent(std::string_view* text, int32_t* exponent) {
    *exponent = 1;
    if (!text->starts_with('^')) return 0;
    text->remove_prefix(1);
    std::string_view digits = *text;
    // from_chars accepts a minus sign but no plus sign.
    if (digits.starts_with('+')) digits.remove_prefix(1);
    const auto read = std::from_chars(digits.data(), digits.data() + digits.size(), *exponent);
    if (read.ec != std::errc() || *exponent < -99 || *exponent > 99) return kUnitExponentMissing;
    *text = digits.substr(static_cast<size_t>(read.ptr - digits.data()));
    return 0;
}

// Applies an operator and its number, which only definitions have. 0: done; -1: there is no number operator here.
int32_t Calculate(std::string_view* text, CompiledUnit* unit, bool definition, bool divides) {
    const char sign = text->front();
    std::string_view rest = text->substr(1);
    double number;
    const bool found = ReadNumber(&rest, &number);
    // Goes before the test for definitions: in "m/s" no number follows, so this is a division by a
    // unit, which plain texts may have. "m/2" gets kUnitArithmetic below.
    if (sign == '/' && !found) return -1;
    if (!definition || divides) return kUnitArithmetic;
    if (!found) return kUnitBadNumber;
    *text = rest;
    if (sign == '*') unit->scale *= number;
    if (sign == '/') unit->scale /= number;
    // The offset applies before the scale, so a number added to the scaled value is divided by the
    // scale so far: "* 2 + 10" gives offset 5, as (v + 5) * 2 = 2v + 10.
    if (sign == '+') unit->offset += number / unit->scale;
    if (sign == '-') unit->offset -= number / unit->scale;
    return 0;
}

// Accumulates into unit, which must come in with its default values. The definitions are a
// parameter because Definitions is still running when it compiles the table, and must not be
// entered again from here.
int32_t Compile(std::string_view* text, CompiledUnit* unit, bool definition, int32_t* prefix,
                const CompiledUnit* definitions) {
    const auto skipBlanks = [text] { text->remove_prefix(std::min(text->find_first_not_of(" \t"), text->size())); };
    skipBlanks();
    // "-" alone is no unit.
    if (text->starts_with('-') && text->find_first_not_of(" \t", 1) == std::string_view::npos) return 0;
    bool divides = false, first = true;
    for (;; first = false) {
        skipBlanks();
        if (text->empty()) return 0;
        if (std::string_view("*+-/").find(text->front()) != std::string_view::npos) {
            const int32_t result = Calculate(text, unit, definition, divides);
            if (result > 0) return result;
            if (!result) continue;
            if (divides) return kUnitUnknown;
            // Holds for the next term only: in "J/kg K" the K is multiplied again.
            divides = true;
            text->remove_prefix(1);
            skipBlanks();
            if (text->empty()) return kUnitNameMissing;
        }
        Term term;
        int32_t exponent;
        if (const int32_t err = ReadTerm(text, &term, definitions)) return err;
        if (const int32_t err = ReadExponent(text, &exponent)) return err;
        const int32_t tenfold = term.prefix ? term.prefix->exponent : 0;
        // Only a leading unit with exponent 1 can change its prefix while the number changes by
        // the same power of ten. "km/h" gives 3; "km^2" and "/s" leave kNoUnitPrefix.
        if (prefix && first && !divides && !definition && exponent == 1) *prefix = tenfold;
        if (divides) exponent = -exponent;
        // The exponent applies to the prefix too: "km^2" has the scale 10^6, and "/cm" has 10^2.
        unit->scale *= std::pow(10.0, exponent * tenfold);
        // Also true for $1 to $9, whose negative numbers are kept as keys of their own.
        if (term.unit < kBaseUnits) {
            Add(&unit->exponents, term.unit, exponent);
        } else {
            const CompiledUnit& derived = definitions[term.unit];
            // "J/degC" is refused, as an offset has no meaning in a quotient or a power. "J/Cdeg"
            // works, because Cdeg has no offset.
            if (derived.offset != 0 && exponent != 1) return kUnitOffsetWithExponent;
            // Needs the scale before the next line changes it. In degF, the offset is -32 and the
            // scale 5/9 when degC is reached; 273.15 / (5/9) = 491.67 makes the offset 459.67. So
            // 212 degF is (212 + 459.67) * 5/9 = 373.15 K.
            unit->offset += derived.offset / unit->scale;
            unit->scale *= std::pow(derived.scale, exponent);
            for (const auto& [base, power] : derived.exponents) Add(&unit->exponents, base, power * exponent);
        }
        divides = false;
    }
}

// The static initializer runs once, and other threads wait for it. Rows are compiled in table
// order and read earlier results through all.data(), so the vector has its full size from the
// start. The entries of base units stay at their defaults.
const CompiledUnit* Definitions() {
    static const std::vector<CompiledUnit> units = [] {
        std::vector<CompiledUnit> all(std::size(kUnits));
        for (size_t i = kBaseUnits; i < all.size(); i++) {
            std::string_view text = kUnits[i].definition;
            if (const int32_t err = Compile(&text, &all[i], true, nullptr, all.data()))
                DbgMsg(kDAbort) << "error " << err << " on unit conversion:" << kUnits[i].definition;
        }
        return all;
    }();
    return units.data();
}

}  // namespace

int32_t CompileUnitText(std::string_view* text, CompiledUnit* unit, bool definition, int32_t* prefix) {
    *unit = CompiledUnit();
    if (prefix) *prefix = kNoUnitPrefix;
    const int32_t err = Compile(text, unit, definition, prefix, Definitions());
    // Powers can overflow: "Ym^99" would have the scale 10^2376, which is infinite as a double.
    return err || (std::isfinite(unit->scale) && std::isfinite(unit->offset)) ? err : int32_t{kUnitBadNumber};
}

// Only the exponents must agree, so "ft" matches a wanted metre, with the scale 0.3048. Without a
// match, unit is left with offset 0 and scale 1.
bool UnitTextMatches(std::string_view text, const UnitExponents& wanted, CompiledUnit* unit, int32_t* prefix) {
    if (!CompileUnitText(&text, unit, false, prefix) && unit->exponents == wanted) return true;
    *unit = CompiledUnit();
    return false;
}

// Prefers a derived unit that needs no conversion, the first in table order: s^-1 becomes "Hz",
// not "Bq". Otherwise the units are listed by key, so an acceleration is "s^-2 m". No units give
// an empty text.
std::string UnitsToText(const UnitExponents& units) {
    const CompiledUnit* definitions = Definitions();
    for (size_t i = kBaseUnits; i < std::size(kUnits); i++)
        if (definitions[i].offset == 0 && definitions[i].scale == 1 && definitions[i].exponents == units &&
            !units.empty())
            return kUnits[i].name;
    std::string text;
    for (const auto& [unit, exponent] : units) {
        if (!text.empty()) text += ' ';
        // kInvalidUnit must be tested before the table is used, where index 9 is "g".
        text += unit < 0 ? "$" + std::to_string(-unit) : unit == kInvalidUnit ? "??" : kUnits[unit].name;
        if (exponent != 1) text += "^" + std::to_string(exponent);
    }
    return text;
}

// Replaces the old prefix, its "-" and the name; blanks before them and the rest, such as "/h",
// stay.
MgErr ReprefixUnitText(std::string* text, int32_t exponent) {
    const size_t start = text->find_first_not_of(" \t");
    if (start == std::string::npos) return kErrBadArg;
    std::string_view rest = std::string_view(*text).substr(start);
    Term term;
    if (ReadTerm(&rest, &term, Definitions()) || term.unit < 0) return kErrBadArg;
    // The power would apply to the new prefix too, so the size would change by more than the
    // prefix says.
    if (rest.starts_with('^')) return kErrBadArg;
    if (term.unit >= kBaseUnits && Definitions()[term.unit].exponents.empty()) return kErrBadArg;
    const bool isKilogram = term.unit == kKilogram;
    if (exponent == (term.prefix ? term.prefix->exponent : 0)) return kErrNone;
    // "kg" counts as having no prefix: exponent 3 means 10^6 g, written "Mg", and -3 means "g".
    const int32_t wanted = isKilogram ? exponent + 3 : exponent;
    const std::string name = isKilogram ? "g" : kUnits[term.unit].name;
    std::string prefix;
    for (const Prefix& one : kPrefixes)
        if (one.exponent == wanted) prefix = one.text;
    if (wanted && prefix.empty()) return isKilogram ? kErrNotSupported : MgErr{kErrBadArg};
    // The "-" keeps the result from being read as another unit, as "min" would be for a
    // milli-inch. "kg" needs none, since 1000 g is the same as the kilogram.
    const bool isAnother = !prefix.empty() && FindUnit(prefix + name) >= 0 && prefix + name != "kg";
    const size_t length = text->size() - start - rest.size();
    text->replace(start, length, prefix + (isAnother ? "-" : "") + name);
    return kErrNone;
}

// Answers the error in the upper 16 bits and the place where reading stopped, counted from 1, in
// the lower ones; the place is 0 at the end of the text. "m^x" gives 4 * 0x10000 + 3. When
// compiling fails, the outputs aren't touched; with the two errors added here, offset and scale
// are already set.
int32_t UnitCompileFromG(const char* text, double* offset, double* scale, int8_t exponents[9]) {
    constexpr int32_t kExponentTooLarge = 8, kNoRoom = 9, kLowest = -64, kHighest = 63;
    std::string_view rest = text;
    CompiledUnit unit;
    int32_t err = CompileUnitText(&rest, &unit, true);
    if (!err) {
        if (offset) *offset = unit.offset;
        if (scale) *scale = unit.scale;
        if (!exponents) err = kNoRoom;
        for (int32_t i = 0; i < kBaseUnits && exponents; i++) {
            const auto found = unit.exponents.find(i);
            const int32_t exponent = found == unit.exponents.end() ? 0 : found->second;
            if (exponent < kLowest || exponent > kHighest) err = kExponentTooLarge;
            exponents[i] = static_cast<int8_t>(exponent);
        }
    }
    // The limit keeps the place of a very long text out of the upper half.
    const auto place = static_cast<int32_t>(std::min<ptrdiff_t>(rest.data() - text + 1, INT16_MAX));
    return err * 0x10000 + (rest.empty() ? 0 : place);
}
