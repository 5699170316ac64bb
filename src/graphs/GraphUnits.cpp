#include "graphs/GraphUnits.h"

#include <string_view>

#include "execsupp/TextResults.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphMarks.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/UnitLabels.h"
#include "qxrt/Errors.h"
#include "tdutils/Units.h"

static std::string TextOfLabel(const Part* part) {
    return ObjIsKindOf(part, kLabelClass) ? std::string(TextOf(static_cast<const Label*>(part)->GetText()))
                                          : std::string();
}
static bool Compile(std::string_view text, CompiledUnit* unit) {
    return !CompileUnitText(&text, unit, false) && unit->scale != 0;
}

// The digital display of a chart's plot names the same unit.
static void CopyUnitToDisplay(const StdGraph* graph, int32_t number, const std::string& text) {
    Part* const display = graph->IsChart() ? FindPart(graph, kValueDisplayPart, number) : nullptr;
    Part* const unit = display ? FindPart(display, kUnitLabelPart) : nullptr;
    if (!ObjIsKindOf(unit, kLabelClass)) return;
    static_cast<Label*>(unit)->SetText(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()));
    oUpdate(display, 1);
}

UnitLabelEdit::UnitLabelEdit(StdGraph* graph, const Part* label)
    : m_graph(graph),
      m_partID(label->partID),
      m_number(label->partOrder),
      m_before(ObjIsKindOf(label, kLabelClass) ? RememberUnitLabelText(static_cast<const Label*>(label)) : "") {}

uint32_t UnitLabelEdit::TakeOver(PropCall* program) const {
    constexpr int32_t kScaleData = -1004;
    Part* const part = FindPart(m_graph, m_partID, m_number);
    const std::string now = TextOfLabel(part);
    const int32_t kind = m_partID == kXUnitLabelPart   ? kXScalePart
                         : m_partID == kYUnitLabelPart ? kYScalePart
                                                       : kZScalePart;
    Scale* const scale = FindScale(m_graph, kind, m_number);
    if (!scale || !part || now == m_before) return 0;
    CompiledUnit before, unit;
    if (!Compile(m_before, &before) || !UnitTextMatches(now, before.exponents, &unit, nullptr) || unit.scale == 0) {
        static_cast<Label*>(part)->SetText(reinterpret_cast<const uint8_t*>(m_before.data()), int32_t(m_before.size()));
        oUpdate(part, 0);
        if (program) program->Fail(kErrNoUnit);
        return kReplyResized;
    }
    if (oPrivateDataBackup(scale, kScaleData, 0) & kReplyFailed) return kReplyFailed;
    if (m_partID == kYUnitLabelPart) CopyUnitToDisplay(m_graph, m_number, now);
    const Rect place = scale->bounds;
    oUpdate(scale, 0);
    const double oldOffset = scale->map.offset, oldMultiplier = scale->map.multiplier;
    scale->map.multiplier *= before.scale / unit.scale;
    scale->map.offset += before.offset - unit.offset;
    FreeMarksFollowUnit(m_graph, scale, oldOffset, oldMultiplier);
    CalcScaleMarkers(scale, kNewIncrement);
    ScaleCalcBounds(scale);
    oUpdate(scale, 0);
    GraphRedraw what;
    what.scaleKind = kind;
    what.scaleNumber = m_number;
    what.oldBounds = &place;
    return RedrawGraph(m_graph, what) ? uint32_t{kReplyFailed} : uint32_t{kReplyLookChanged};
}
