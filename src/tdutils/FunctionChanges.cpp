/*
 * Explains in words why a caller no longer fits the connector pane of its target. One comparison
 * of the whole types decides whether there is anything to say; the finer checks after it only add
 * phrases and don't change the answer. They go from the pane as a whole to its single terminals.
 * When none of them finds a cause, the text is just the opening statement.
 */
#include "tdutils/FunctionChanges.h"

#include <algorithm>
#include <string>
#include <vector>

#include "tdcore/TDFunction.h"
#include "tdcore/TDImp.h"

namespace {

// The terminals whose type follows that of another terminal.
std::vector<uint16_t> ThrallKeys(const TDImpPtr& function) {
    // Asks for the size first, as the list is filled in place and must already have room for the
    // keys.
    std::vector<uint16_t> keys(FunctionThrallMapSize(function));
    FunctionThrallKeys(function, keys.data(), static_cast<uint32_t>(keys.size()));
    return keys;
}
// Takes the keys of a from the caller, who has them already. Without any keys the answer is false.
// Lists of different length count as different, because std::equal gets both ends.
bool HaveSameThralls(const TDImpPtr& a, const TDImpPtr& b, const std::vector<uint16_t>& keys) {
    return !keys.empty() && keys == ThrallKeys(b) && std::all_of(keys.begin(), keys.end(), [&](uint16_t key) {
        const uint16_t *first, *end, *otherFirst, *otherEnd;
        FunctionThrallList(a, key, &first, &end);
        FunctionThrallList(b, key, &otherFirst, &otherEnd);
        return std::equal(first, end, otherFirst, otherEnd);
    });
}

}  // namespace

bool DescribeFunctionIncompatibility(const TDImpPtr& expected, const TDImpPtr& target, std::string* text) {
    constexpr uint32_t kWhole = 0x8400228, kElement = 0x8000220, kDescendants = 0x40000, kDiffers = 0x1340;
    if (!expected.CmpTD(target, kWhole)) return false;
    *text += "The target function is incompatible";
    if (!(FunctionPaneInfo(expected) == FunctionPaneInfo(target))) *text += ", the connector pane pattern has changed";
    const uint32_t count = expected.NumElts(), others = target.NumElts();
    if (count != others) *text += ", the number of terminals has changed";
    const std::vector<uint16_t> keys = ThrallKeys(expected);
    if (keys.size() != FunctionThrallMapSize(target)) *text += ", the number of thralled terminals has changed";
    const bool sameThralls = HaveSameThralls(expected, target, keys);

    // Visits only the terminals that both panes have; with 5 and 7 terminals these are 0 to 4, and
    // the other two show up in the count above.
    for (uint32_t i = 0; i < std::min(count, others); i++) {
        const std::string number = std::to_string(i);
        // True for a change in either direction.
        const auto changes = [&](TDPtabFlags flag) {
            return FunctionEltHas(expected, i, flag) != FunctionEltHas(target, i, flag);
        };
        if (changes(kPtabOutput)) *text += ", output terminal " + number + " has been changed to an input";
        if (changes(kPtabRequired)) *text += ", optional terminal " + number + " has been changed to required";
        if (changes(kPtabDynamic))
            *text += ", terminal " + number +
                     (FunctionEltHas(expected, i, kPtabDynamic) ? " is no longer a dynamic dispatch terminal"
                                                                : " is now a dynamic dispatch terminal");
        // Compares the canonical types. A terminal without one has nothing to compare, so it is
        // reported and skipped.
        const TDImpPtr type = expected.GetEltTDW(i).Canonical(), other = target.GetEltTDW(i).Canonical();
        if (!type || !other) {
            *text += ", terminal " + number + " is now unused";
            continue;
        }
        const bool isOutput = FunctionEltHas(expected, i, kPtabOutput);
        // An input gets kDescendants when both types are class instances. An output gets it only
        // when its type follows another terminal and both panes have the same such links: with
        // keys {4}, output 4 can get it but output 5 can't.
        const bool mayDescend = isOutput ? sameThralls && std::find(keys.begin(), keys.end(), i) != keys.end()
                                         : other.IsUDClassInst() && type.IsUDClassInst();
        // Differences outside the bits of kDiffers are passed over in silence.
        if (type.CmpTD(other, kElement | (mayDescend ? kDescendants : 0)) & kDiffers)
            *text += ", terminal " + number + " has changed type";
    }
    return true;
}
