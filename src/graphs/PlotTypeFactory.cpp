/*
 * Chooses and makes the object that draws a graph's data. GraphTypeObjectForGraph gets the type
 * and value from the graph, has the kind of data classified, and passes all three to
 * New_GraphTypeObject, where a switch turns the kind into a class. Dynamic data and variants are
 * unwrapped and sent through the same function again. Plot objects only borrow their data, so when
 * an empty value has to be made, the new object also takes ownership of it.
 */
#include "graphs/AnalogPlotTypes.h"
#include "graphs/DigitalPlotTypes.h"
#include "graphs/Graph.h"
#include "graphs/IntensityPlotType.h"
#include "graphs/PicturePlot.h"
#include "graphs/PlotGroups.h"
#include "graphs/PlotKinds.h"
#include "heapobjs/FindPart.h"
#include "mgcore/DebugStream.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureDataImp.h"

AutoPlotTypes New_GraphTypeObject(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind,
                                  int32_t elementNumber) {
    // The null pointer argument only tells the lambda which class to make. If memory runs out, the
    // result is null, just as for data that can't be drawn.
    const auto make = [&]<class Type>(Type*) {
        return AutoPlotTypes(new (std::nothrow) Type(graph, data, firstPlot, dataKind, elementNumber));
    };
    if (data.type.IsExpressDynamic()) {  // plots the waveforms in dynamic data
        const TDImpPtr record = MeasureElementTD(data.type);
        // dataKind is passed on and not worked out again, so it must already describe the
        // waveforms inside. The address stays the same because element 0 lies at the start of the
        // record.
        return New_GraphTypeObject(graph, {GetEltTDR(record, 0), data.data}, firstPlot, dataKind, elementNumber);
    }
    switch (dataKind) {
        case kChartValue:
        case kChartValues:
        case kChartArray:
        case kChartClusters:
        case kChartRows:
        case kChartWaveform:
        case kChartWaveforms:
            return make(static_cast<ChartPlotType*>(nullptr));
        case kValueArray:
        case kValueArrays:
        case kValueRows:
        case kSteppedArray:
        case kSteppedArrays:
        case kSteppedValueArrays:
        case kSteppedRows:
        case kWaveform:
        case kWaveforms:
            return make(static_cast<WaveformPlotType*>(nullptr));
        case kXYPoints:
        case kXYPointArrays:
        case kXYArrays:
        case kXYArrayPairs:
        case kComplexXYPlot:
        case kMultiComplexXYPlot:
            return make(static_cast<XYPlotType*>(nullptr));
        case kMagPhase:
        case kMagPhases:
        case kMagPhasePoints:
        case kMagPhasePointArrays:
            return make(static_cast<MagPhasePlotType*>(nullptr));
        case kPackedDigital:
        case kMaskedDigital:
            return make(static_cast<Digital60ClusterType*>(nullptr));
        case kDigitalTable:
        case kDigitalWaveform:
            return make(static_cast<DigitalTableType*>(nullptr));
        case kPackedDigitals:
        case kMaskedDigitals:
        case kDigitalTables:
        case kDigitalWaveforms:
        // These kinds hold several plot sources, so they get a group object. In its members,
        // elementNumber tells which element of the array each one draws.
        case kPlotGroup:
            return make(static_cast<ArrayOfPlotsType*>(nullptr));
        case kIntensityRows:
            return make(static_cast<IntensityPlotType*>(nullptr));
        case kPicture:
            return make(static_cast<PicturePlot*>(nullptr));
        case kVariantPlots: {
            const QXDataPtr held = data.LookThroughVariants();
            TDImpPtr type = held.type;
            // An empty variant has no type or a void one. It becomes kNotPlottable, which has no
            // case in this switch, so the call below returns null.
            const int32_t kind =
                type && !type.IsVoid() ? ClassifyPlotData(graph->graphType, &type) : int32_t{kNotPlottable};
            // A kind that is still kVariantPlots after the unwrapping would lead back to this case
            // without end, so it gives null.
            return kind == kVariantPlots ? nullptr : New_GraphTypeObject(graph, held, firstPlot, kind, elementNumber);
        }
    }
    return nullptr;
}

AutoPlotTypes GraphTypeObjectForGraph(StdGraph* graph, bool empty) {
    const TDImpPtr type = ObjGetTDR(graph);
    if (!type) return nullptr;
    // The classification works on a copy of the type, because the objects below need the graph's
    // own type together with its value.
    TDImpPtr plotted = type;
    const int32_t kind = ClassifyPlotData(graph->graphType, &plotted);
    void* const value = graph->owner && !empty ? graph->owner->DataPtr(graph, kDataShown) : nullptr;
    if (value) return New_GraphTypeObject(graph, {type, value}, 0, kind, 0);
    if (!empty) DbgMsg(kDPrintf) << "no operate data for graph - only OK when graph owned by StdRefNum";
    MgErr err = kErrNone;
    auto none = std::make_unique<QXLocalValue>(type, &err);
    if (err) return nullptr;
    AutoPlotTypes plots = New_GraphTypeObject(graph, {type, none->data}, 0, kind, 0);
    // The plot object points into this value, so it must live as long as the object does. Moving
    // the owner leaves the value at its address. If no object was made, the value is freed on
    // return.
    if (plots) plots->m_emptyValue = std::move(none);
    return plots;
}
