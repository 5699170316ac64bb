/*
 * Turns an array or cluster into a row of plot objects and sends each question about a plot to the
 * object that owns its number. The constructor numbers the members' plots one after the other, so
 * their first plots ascend, and MemberOf relies on that order for its binary search. Members get
 * the plot number unchanged, and one may be a group itself, which then searches its own members.
 * Searches without a given plot ask all members and keep the smallest distance.
 */
#include "graphs/PlotGroups.h"

#include <algorithm>

#include "graphs/Graph.h"
#include "graphs/PlotKinds.h"
#include "graphs/PlotValues.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Strings.h"
#include "tdcore/TDMeasureData.h"

ArrayOfPlotsType::ArrayOfPlotsType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind,
                                   int32_t element)
    : GraphTypeObject(graph, data, firstPlot, dataKind, element) {
    const auto add = [&](const PlotValue& value, int32_t kind, int32_t index) {
        const QXDataPtr part{value.type, const_cast<uint8_t*>(value.data)};
        // The first plot follows from the plots counted so far: in a group that begins at 3,
        // members with 2, 0 and 4 plots begin at 3, 5 and 5, and m_plotCount ends at 6.
        AutoPlotTypes member = New_GraphTypeObject(graph, part, firstPlot + m_plotCount, kind, index);
        // An element without an object is skipped, and so is one whose plots would take the
        // numbering past INT32_MAX. Neither uses up plot numbers, so the ranges stay contiguous.
        if (!member || member->PlotCount() > INT32_MAX - firstPlot - m_plotCount) return;
        member->m_group = this;
        m_plotCount += member->PlotCount();
        m_members.push_back(std::move(member));
    };
    // Takes the type by value because ClassifyPlotData overwrites it with the type of the plotted
    // element, while add still needs the element's full type.
    const auto kindOf = [&](TDImpPtr type) {
        return type ? ClassifyPlotData(graph->graphType, &type) : int32_t{kNotPlottable};
    };
    const PlotValue value{m_data.type, static_cast<const uint8_t*>(m_data.data)};
    if (value.type.IsArray()) {
        const PlotArray elements = value.Array();
        // Tests by division so that the product can't overflow: INT32_MAX / 70000 is 30678, so
        // sizes of 70000 and 70000 give a count of 0. A first size of zero is caught before it can
        // divide.
        const int32_t count = elements.sizes[0] && elements.sizes[1] > INT32_MAX / elements.sizes[0]
                                  ? 0
                                  : elements.sizes[0] * elements.sizes[1];
        const int32_t kind = count ? kindOf(*elements.type) : int32_t{kNotPlottable};
        m_members.reserve(static_cast<size_t>(count));
        // The index is the position in the data, which runs ahead of the position in m_members
        // once an element was skipped.
        for (int32_t i = 0; i < count; i++) add(elements.At(i), kind, i);
    } else {
        for (uint32_t i = 0; i < value.type.NumElts(); i++) {
            const PlotValue part = value.Element(i);
            add(part, kindOf(part.type), static_cast<int32_t>(i));
        }
    }
}

GraphTypeObject* ArrayOfPlotsType::MemberOf(int32_t plot) const {
    if (!OwnsPlot(plot)) return nullptr;
    // A member without plots has the same first plot as the next member.
    const auto next = std::upper_bound(m_members.begin(), m_members.end(), plot,
                                       [](int32_t p, const AutoPlotTypes& member) { return p < member->FirstPlot(); });
    // upper_bound gives the first member that begins after the plot, so the one before it is the
    // owner. With first plots 3, 5 and 5, plot 5 gives the third member and passes over the empty
    // second. The ownership test above matters because begin() has no predecessor.
    return std::prev(next)->get();
}

GraphTypeObject* ArrayOfPlotsType::MemberOrReport(int32_t plot) const {
    GraphTypeObject* const member = MemberOf(plot);
    if (!member) DbgMsg(kDWarnInternal) << "Too many plots, plotNum falls outside of this gto";
    return member;
}

const QxVariant* ArrayOfPlotsType::GetPlotAttributes(int32_t plot) {
    GraphTypeObject* const member = MemberOf(plot);
    return member ? member->GetPlotAttributes(plot) : nullptr;
}

void ArrayOfPlotsType::Render(int32_t plot) {
    if (GraphTypeObject* const member = MemberOf(plot)) member->Render(plot);
}

void ArrayOfPlotsType::DrawLegendSample(int32_t plot, const Rect& r) {
    const auto drawDefault = [&] {
        const QXLocalValue none(MakeDigitalTableTD());
        const AutoPlotTypes table = New_GraphTypeObject(m_graph, none, 0, kDigitalTable, 0);
        if (table) table->DrawLegendSample(plot, r);
    };
    const int32_t members = GetMemberCount();
    // A negative number asks for a sample of no particular plot. The first digital member draws
    // it; the default table steps in only for a digital or mixed-signal graph without members.
    if (plot < 0) {
        const bool hasBuses = m_graph->graphType == kDigitalGraph || m_graph->graphType == kMixedSignalGraph;
        if (!members && hasBuses) drawDefault();
        for (int32_t i = 0; i < members; i++) {
            if (m_members[i]->IsDigitalMember(i)) return m_members[i]->DrawLegendSample(plot, r);
        }
        return;
    }
    // The clamp only selects the member, which still gets the original number: with plots 3 to 8,
    // plot 12 is drawn by the owner of plot 8. The clamped number lies in the group's range, so
    // the result is used without a null test.
    if (m_plotCount)
        return MemberOf(std::clamp(plot, m_firstPlot, m_firstPlot + m_plotCount - 1))->DrawLegendSample(plot, r);
    const PlotData* const record = m_graphData ? ItemAt(m_graphData->plots, plot) : nullptr;
    if (!members) {
        if (record) drawDefault();
        return;
    }
    // The members have no plots, so the plot's record names one by index. Without a record, or
    // with an index past the end, member 0 draws; a negative index draws nothing.
    const int32_t member = record ? record->gtoIndex : 0;
    if (member >= 0) m_members[member < members ? member : 0]->DrawLegendSample(plot, r);
}

void ArrayOfPlotsType::GetDataRange(PlotDataRange& range) {
    PlotDataRange all = range;
    for (const AutoPlotTypes& member : m_members) member->GetDataRange(all);
    if (all.found && !range.found) range = all;
}

// Finds the nearest point of all members; the first one if several are equally near. The status is that of the last
// member.
template <class Find>
PointStatus ArrayOfPlotsType::FindAmongMembers(int32_t* plot, int32_t* index, double* distance, const Find& find) {
    PointStatus status = kPointFound;
    int32_t bestPlot = kNoPlot, bestIndex = 0;
    double best = -1;
    for (const AutoPlotTypes& member : m_members) {
        // Each member gets fresh variables, so one that finds nothing can't disturb the best
        // result so far.
        int32_t itsPlot = *plot, itsIndex = 0;
        double itsDistance = -1;  // -1: the member has measured no distance
        bool counts = false;
        status = find(*member, &itsPlot, &itsIndex, &itsDistance, &counts);
        // Equal distances don't replace the best: of 5, 3 and 3 the second member wins.
        if (!counts || itsDistance == -1 || (best != -1 && itsDistance >= best)) continue;
        best = itsDistance;
        bestPlot = itsPlot;
        bestIndex = itsIndex;
    }
    if (best == -1) return status;
    *plot = bestPlot;
    if (index) *index = bestIndex;
    if (distance) *distance = best;
    return status;
}

PointStatus ArrayOfPlotsType::FindNearestPoint(const PixelSearch& search, int32_t* plot, int32_t* index,
                                               double* distance) {
    if (!search.allPlots) {
        GraphTypeObject* const member = MemberOf(*plot);
        return member ? member->FindNearestPoint(search, plot, index, nullptr) : kNoPlotData;
    }
    return FindAmongMembers(plot, index, distance,
                            [&](GraphTypeObject& member, int32_t* p, int32_t* i, double* d, bool* counts) {
                                const PointStatus status = member.FindNearestPoint(search, p, i, d);
                                *counts = status == kPointFound || status == kPointPinned;
                                // A pinned point competes here too, whereas FindPointAtValue lets
                                // only found points compete.
                                return status;
                            });
}

PointStatus ArrayOfPlotsType::FindPointAtValue(const ValueSearch& search, int32_t* plot, int32_t* index,
                                               double* distance) {
    if (*plot != kNoPlot) {
        GraphTypeObject* const member = MemberOf(*plot);
        return member ? member->FindPointAtValue(search, plot, index, nullptr) : kPointFound;
    }
    return FindAmongMembers(plot, index, distance,
                            [&](GraphTypeObject& member, int32_t* p, int32_t* i, double* d, bool* counts) {
                                const PointStatus status = member.FindPointAtValue(search, p, i, d);
                                *counts = status == kPointFound;
                                return status;
                            });
}

PointStatus ArrayOfPlotsType::GetPointValue(int32_t plot, int32_t index, double* x, double* y, double* z) {
    if (GraphTypeObject* const member = MemberOf(plot)) return member->GetPointValue(plot, index, x, y, z);
    *x = *y = *z = 0;
    // Numbers below kNoPlot stand for buses, counted down from -2: -2 is item 0 of the bus list
    // and -3 is item 1.
    const BusRecord* const bus =
        plot < kNoPlot && m_graphData ? ItemAt(m_graphData->buses, -2 - int64_t{plot}) : nullptr;
    if (!bus) return kPointFound;
    const int32_t* const first = ItemAt(bus->plotIndexes, 0);
    // A bus is answered by the member that owns its first plot, and that member gets the bus
    // number, not the number of the plot. Without such a member x, y and z stay 0.
    GraphTypeObject* const member = first ? MemberOf(*first) : nullptr;
    return member ? member->GetPointValue(plot, index, x, y, z) : kPointFound;
}

MgErr ArrayOfPlotsType::MapToPixels() {
    for (const AutoPlotTypes& member : m_members) member->MapToPixels();
    return kErrNone;
}

int32_t ArrayOfPlotsType::IsDigitalPlot(int32_t plot) {
    GraphTypeObject* const member = MemberOrReport(plot);
    return member ? member->IsDigitalPlot(plot) : -1;
}

int32_t ArrayOfPlotsType::GetPlotElementIndex(int32_t plot) {
    GraphTypeObject* const member = MemberOrReport(plot);
    if (!member) return -1;
    // For a plot in a nested group the answer is the nested group's m_elementNumber, not the index
    // of an element deeper inside.
    return member->IsArrayOfPlots() ? member->GetPlotOuterElementIndex(plot) : member->GetPlotElementIndex(plot);
}

int32_t ArrayOfPlotsType::GetPlotOuterElementIndex(int32_t plot) {
    return GetPlotElementIndex(plot) < 0 ? -1 : m_elementNumber;
}

DigitalBaseType* ArrayOfPlotsType::DigitalPlots(int32_t plot) {
    GraphTypeObject* const member = MemberOf(plot);
    return member ? member->DigitalPlots(plot) : nullptr;
}

bool ArrayOfPlotsType::IsDigitalMember(int32_t member) {
    return member < 0 || member >= GetMemberCount() || m_members[member]->IsDigitalMember(member);
}

// The name of the member, followed by that of the plot in it.
LStrHandle ArrayOfPlotsType::GetPlotName(int32_t plot) {
    GraphTypeObject* const member = MemberOf(plot);
    if (!member) return nullptr;
    AutoDSHandle<LStrHandle> plotName(member->GetDefaultPlotName(plot)), typeName(member->GetGTOTypeName(plot));
    if (!plotName || !typeName) return nullptr;
    AutoDSHandle<LStrHandle> name(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
    if (!name || LStrPrintf(name.Get(), "%H->%H", typeName.Get(), plotName.Get())) return nullptr;
    return name.Release();
}

LStrHandle ArrayOfPlotsType::GetGTOTypeName(int32_t plot) {
    GraphTypeObject* member = MemberOf(plot);
    if (!member) {
        DbgMsg(kDWarnInternal) << (m_plotCount ? "ArrayOfPlotsType::GetGTOTypeName plotNum is out of bounds"
                                               : "ArrayOfPlotsType::GetGTOTypeName GTO size is 0");
        member = MemberOf(m_firstPlot);
    }
    return member ? member->GetGTOTypeName(plot) : nullptr;
}

LStrHandle ArrayOfPlotsType::GetPointValueString(int32_t position, int32_t plot, const PlotData& format) {
    GraphTypeObject* const member = MemberOf(plot);
    return member && member->IsDigitalMember(plot) ? member->GetPointValueString(position, plot, format) : nullptr;
}

LStrHandle ArrayOfPlotsType::GetDefaultPlotName(int32_t plot) {
    GraphTypeObject* const member = MemberOf(plot);
    return member ? member->GetDefaultPlotName(plot) : nullptr;
}

// A plot object that isn't a group gives 0, even with digital data.
int32_t CountDigitalItems(GraphTypeObject& plots) {
    return plots.IsArrayOfPlots() ? static_cast<ArrayOfPlotsType&>(plots).CountDigitalItems() : 0;
}

int32_t ArrayOfPlotsType::CountDigitalItems() {
    int32_t count = 0;
    for (int32_t i = 0; i < GetMemberCount(); i++) {
        GraphTypeObject& member = *m_members[i];
        // A nested group adds the count of its own members instead of 1: a digital member beside a
        // group of two digital members gives 3. The :: is needed because the method hides the
        // function of the same name.
        count += member.IsArrayOfPlots() ? ::CountDigitalItems(member) : int32_t{IsDigitalMember(i)};
    }
    return count;
}
