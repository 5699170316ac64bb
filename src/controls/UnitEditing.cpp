/*
 * Checks a unit name typed or written beside a number and shows the unchanged value in the new
 * unit. The constructor has to run before the text is edited, since it keeps the old name for
 * TakeOver to compare with or restore. TakeOver compiles the new name, compares its kind with the
 * number's type, converts the scale if there is one and displays the number again.
 */
#include "controls/UnitEditing.h"

#include <algorithm>
#include <string_view>

#include "controls/NumberEditing.h"
#include "controls/Numeric.h"
#include "execsupp/TextResults.h"
#include "graphs/Scale.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/UnitLabels.h"
#include "qxrt/Errors.h"
#include "qxrt/Windows.h"
#include "tdcore/TDAttributes.h"
#include "tdutils/Units.h"

static Label* UnitOf(const DDO* number) {
    Part* const part = FindPart(number, kUnitLabelPart);
    return ObjIsKindOf(part, kLabelClass) ? static_cast<Label*>(part) : nullptr;
}
static std::string TextOfUnit(const DDO* number) {
    const Label* const unit = UnitOf(number);
    std::string text = unit ? std::string(TextOf(unit->GetText())) : std::string();
    // Question marks are put in by an earlier refusal, so they are no part of the name.
    std::erase(text, '?');
    return text;
}
static uint32_t ShowInNewUnit(DDO* number) {
    const void* const value = ShownNumber(number);
    // The value itself is the same as before, so the display has to be told to show it anyway.
    const PanelStateScope again(gPanelState.displayUnchanged, true);
    return value ? DisplayObjNow(number, nullptr, value, 0) : 0;
}
// Needs a number with a unit label, which TakeOver has checked.
static uint32_t Refuse(DDO* number, const std::string& text, PropCall* program) {
    program ? void(program->Fail(kErrNoUnit)) : WBeep();
    Label* const unit = UnitOf(number);
    unit->SetText(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()));
    oUpdate(unit, 0);
    return kReplyResized | ShowInNewUnit(number);
}

NumberUnitEdit::NumberUnitEdit(DDO* number)
    : m_number(number), m_before(UnitOf(number) ? RememberUnitLabelText(UnitOf(number)) : std::string()) {}

uint32_t NumberUnitEdit::TakeOver(PropCall* program) const {
    constexpr size_t kLongest = 255;
    const TDImpPtr type = SingleNumberType(m_number);
    if (!UnitOf(m_number) || !type) return 0;
    std::string now = TextOfUnit(m_number);
    if (now.size() > kLongest) return Refuse(m_number, m_before, program);
    CompiledUnit unit, before;
    std::string_view rest = now;
    if (CompileUnitText(&rest, &unit, false)) {
        // The rest is what could not be compiled: for "mxs" with "xs" left, the mark goes in at 3
        // - 2 = 1 and gives "m?xs".
        now.insert(now.size() - rest.size(), 1, '?');
        return Refuse(m_number, program ? m_before : now, program);
    }
    const UnitExponents wanted = type.HasUnits() ? type.GetUnits()->Units() : UnitExponents();
    // A scale of 0 is refused too, as the map below divides by it.
    if (!UnitTextMatches(now, wanted, &unit, nullptr) || unit.scale == 0) return Refuse(m_number, m_before, program);
    if (now == m_before) return 0;
    uint32_t reply = kReplyLookChanged;
    Part* const part = FindPart(m_number, kScalePart);
    if (ObjIsKindOf(part, kScaleClass)) {
        auto* const scale = static_cast<Scale*>(part);
        ScaleMap& map = scale->map;
        const bool hadUnit = UnitTextMatches(m_before, wanted, &before, nullptr) && before.scale != 0;
        // Undoes the old unit and applies the new one. From scale 1 to 0.001, a multiplier of 1
        // becomes 1 * 1 / 0.001 = 1000. If the old name was no fitting unit, the map starts from 1
        // and 0.
        map.multiplier = (hadUnit ? map.multiplier * before.scale : 1) / unit.scale;
        map.offset = (hadUnit ? map.offset + before.offset : 0) - unit.offset;
        CalcScaleMarkers(scale, kNewIncrement);
        RelayoutScale(scale);
        reply |= DDOCheckReply(m_number, kScalePart, kReplyResized);
    }
    return reply | ShowInNewUnit(m_number);
}
