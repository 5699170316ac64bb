/*
 * Decides from a data type alone, without looking at values, what kind of plots a graph makes of
 * it. ClassifyPlotData unwraps dynamic data and fills a Classifier; Classify then tries the
 * families of shapes that suit the graph type, and the first match wins. The tested type stays
 * unchanged throughout, while Found records the plotted element's type on success. Data that fit
 * no shape may still become a group in mixed-signal and digital graphs, whose elements are then
 * classified by further calls.
 */
#include "graphs/PlotKinds.h"

#include "graphs/GraphData.h"
#include "mgcore/DebugStream.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDKinds.h"
#include "tdcore/TDMeasureData.h"

bool IsPlottableNumber(const TDImpPtr& type) {
    // Only the low byte is compared. Both ranges depend on the numeric order of the type codes,
    // and codes between them are refused.
    const uint16_t code = type.TypeCode() & 0xFF;
    return (code >= kTCInt8 && code <= kTCFloatExt) || (code >= kTCUnitFloat32 && code <= kTCUnitFloatExt);
}

namespace {

bool IsArrayOfDims(const TDImpPtr& type, uint32_t dimensions) {
    return type.IsArrayOrSubArray() && type.NumDims() == dimensions;
}
bool IsComplexNumber(const TDImpPtr& type) {
    const uint16_t code = type.TypeCode() & 0xFF;
    return code >= kTCInt8 && code <= kTCUnitComplexExt && type.IsComplex();
}
bool AreNumbers(const TDImpPtr& cluster, int32_t count, bool orTimestamps) {
    if (count < 0) return true;
    // The caller must make sure that the cluster has at least count elements, as the index isn't
    // tested here.
    for (int32_t i = 0; i < count; i++) {
        const TDImpPtr& element = GetEltTDR(cluster, static_cast<uint32_t>(i));
        if (!IsPlottableNumber(element) && !(orTimestamps && element.IsTimestamp())) return false;
    }
    return count > 0;
}

}  // namespace

bool IsNumericArrayOfDims(const TDImpPtr& type, uint32_t dimensions) {
    return IsArrayOfDims(type, dimensions) && IsPlottableNumber(GetEltTDRFromContainer(type));
}
bool IsTimestampArray(const TDImpPtr& type) {
    return IsArrayOfDims(type, 1) && GetEltTDRFromContainer(type).IsTimestamp();
}
bool IsPointCluster(const TDImpPtr& cluster, int32_t count) {
    return AreNumbers(cluster, count, true);
}
bool IsNumericCluster(const TDImpPtr& cluster, int32_t count) {
    return AreNumbers(cluster, count, false);
}

namespace {

// Gives 0 for anything but a cluster, so comparing the count with 1 or more also tests that the
// type is a cluster before its elements are fetched.
int32_t ElementCount(const TDImpPtr& cluster) {
    return cluster.IsCluster() ? static_cast<int32_t>(cluster.NumElts()) : 0;
}
bool IsAllNumbers(const TDImpPtr& type) {
    return type.IsCluster() && IsNumericCluster(type, ElementCount(type));
}
bool IsPoint(const TDImpPtr& type, int32_t count) {
    return ElementCount(type) == count && IsPointCluster(type, count);
}
bool IsRealWaveform(const TDImpPtr& type) {
    if (!type.IsAnalogWaveform()) return false;
    const TDImpPtr samples = WaveformSampleTD(type);
    const uint16_t code = samples.TypeCode() & 0xFF;
    // Wider than IsPlottableNumber: codes between its two ranges pass here too, unless complex.
    return code >= kTCInt8 && code <= kTCUnitComplexExt && !samples.IsComplex();
}
bool IsDigitalDataCluster(const TDImpPtr& type) {
    if (ElementCount(type) != 4) return false;
    const TDImpPtr& bytes = GetEltTDR(type, 2);
    // The third element must hold integers, and the fourth must be a single number. In a
    // mixed-signal graph that keeps out {x0, dx, magnitudes, phases}, which also has four elements
    // but ends in an array and is left for Waveforms.
    return IsNumericArrayOfDims(bytes, 1) && GetEltTDRFromContainer(bytes).IsInteger() &&
           IsPlottableNumber(GetEltTDR(type, 0)) && IsPlottableNumber(GetEltTDR(type, 1)) &&
           IsPlottableNumber(GetEltTDR(type, 3));
}
bool IsCoordinateArray(const TDImpPtr& type) {
    return IsNumericArrayOfDims(type, 1) || IsTimestampArray(type);
}
bool AreCoordinateArrays(const TDImpPtr& type) {
    return ElementCount(type) == 2 && IsCoordinateArray(GetEltTDR(type, 0)) && IsCoordinateArray(GetEltTDR(type, 1));
}
bool IsWrappedArray(const TDImpPtr& type) {  // true for a cluster whose only element is an array of numbers
    return ElementCount(type) == 1 && IsNumericArrayOfDims(GetEltTDR(type, 0), 1);
}
bool BeginsWithOriginAndStep(const TDImpPtr& type, int32_t count) {
    // count is the size of the whole cluster, while only the first two elements must be numbers; a
    // time stamp as origin is refused.
    return ElementCount(type) == count && IsNumericCluster(type, 2);
}
bool IsMagPhase(const TDImpPtr& type) {
    return BeginsWithOriginAndStep(type, 4) && IsNumericArrayOfDims(GetEltTDR(type, 2), 1) &&
           IsNumericArrayOfDims(GetEltTDR(type, 3), 1);
}
bool UnitsOfStepFit(const TDImpPtr& cluster) {  // true when both have no unit, or units of the same quantity
    const TDImpPtr &origin = GetEltTDR(cluster, 0), &step = GetEltTDR(cluster, 1);
    if (origin.HasUnits() != step.HasUnits()) return false;
    return !origin.HasUnits() || origin.GetUnits()->Units() == step.GetUnits()->Units();
}

// Holds one classification. Since kNotPlottable is 0, the kind that a method returns can be tested
// as a truth value.
struct Classifier {
    const int32_t graphType;
    TDImpPtr type;       // the type of the data
    TDImpPtr plotted{};  // the type of the plotted element, if it is another one

    int32_t Found(int32_t kind, const TDImpPtr& element) {
        plotted = element;
        return kind;
    }
    int32_t Chart();
    int32_t Digital();
    int32_t XY();
    int32_t Waveforms(bool* hopeless);
    int32_t Members(bool checkMembers) const;
    int32_t DigitalMembers() const;
};

int32_t Classifier::Chart() {
    const bool isArray = IsArrayOfDims(type, 1);
    // One array level is peeled off so that the same tests serve single data and arrays: a double
    // gives kChartValue, an array of doubles kChartArray with the double as plotted element.
    const TDImpPtr element = isArray ? GetEltTDRFromContainer(type) : type;
    if (IsPlottableNumber(element)) return isArray ? Found(kChartArray, element) : int32_t{kChartValue};
    if (IsAllNumbers(element)) return isArray ? Found(kChartClusters, element) : int32_t{kChartValues};
    if (IsNumericArrayOfDims(element, 2)) return Found(kChartRows, GetEltTDRFromContainer(element));
    if (IsRealWaveform(element)) return Found(isArray ? kChartWaveforms : kChartWaveform, MeasureElementTD(element));
    return kNotPlottable;
}

int32_t Classifier::Digital() {
    const bool isArray = type.IsArrayOrSubArray();
    const TDImpPtr element = isArray ? GetEltTDRFromContainer(type) : type;
    if (element.IsDigitalTable()) return isArray ? kDigitalTables : kDigitalTable;
    if (element.IsDigitalWaveform()) {
        // Only waveforms record another plotted type; for tables and packed data the whole type
        // stays in place, even an array.
        return Found(isArray ? kDigitalWaveforms : kDigitalWaveform, GetEltTDR(MeasureElementTD(element), 0));
    }
    if (IsDigitalDataCluster(element)) return isArray ? kPackedDigitals : kPackedDigital;
    if (ElementCount(element) != 2 || !IsDigitalDataCluster(GetEltTDR(element, 0))) return kNotPlottable;
    const TDImpPtr& mask = GetEltTDR(element, 1);
    if (!IsNumericArrayOfDims(mask, 1) && !IsNumericArrayOfDims(mask, 2)) return kNotPlottable;
    return isArray ? kMaskedDigitals : kMaskedDigital;
}

int32_t Classifier::XY() {
    if (!type.IsArrayOrSubArray()) {
        return AreCoordinateArrays(type) ? Found(kXYArrays, GetEltTDR(type, 0)) : int32_t{kNotPlottable};
    }
    if (type.NumDims() != 1) return kNotPlottable;
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    if (IsComplexNumber(element)) return Found(kComplexXYPlot, element);
    if (IsPoint(element, 2)) return Found(kXYPoints, element);
    if (IsPoint(element, 3)) return Found(kMagPhasePoints, element);
    // Two arrays also make a cluster of two elements, but IsPoint refused them above because
    // arrays aren't numbers or time stamps.
    if (AreCoordinateArrays(element)) return Found(kXYArrayPairs, GetEltTDR(element, 0));
    if (ElementCount(element) != 1 || !IsArrayOfDims(GetEltTDR(element, 0), 1)) return kNotPlottable;
    // Here the points lie deeper, in an array inside a cluster of one element, so the point and
    // complex tests are repeated on them.
    const TDImpPtr& point = GetEltTDRFromContainer(GetEltTDR(element, 0));
    if (IsPoint(point, 2)) return Found(kXYPointArrays, point);
    if (IsPoint(point, 3)) return Found(kMagPhasePointArrays, point);
    if (IsComplexNumber(point)) return Found(kMultiComplexXYPlot, point);
    return kNotPlottable;
}

int32_t Classifier::Waveforms(bool* hopeless) {
    const bool isMixed = graphType == kMixedSignalGraph;
    if (!type.IsArrayOrSubArray()) {
        if (IsRealWaveform(type)) return Found(kWaveform, GetEltTDR(MeasureElementTD(type), 0));
        if (isMixed && IsMagPhase(type)) return Found(kMagPhase, GetEltTDR(type, 0));
        if (!BeginsWithOriginAndStep(type, 3)) return kNotPlottable;
        const TDImpPtr &origin = GetEltTDR(type, 0), &values = GetEltTDR(type, 2);
        if (IsNumericArrayOfDims(values, 1)) return Found(kSteppedArray, origin);
        if (IsNumericArrayOfDims(values, 2)) return Found(kSteppedRows, origin);
        if (IsArrayOfDims(values, 1) && IsWrappedArray(GetEltTDRFromContainer(values))) {
            return Found(kSteppedValueArrays, origin);
        }
        *hopeless = !UnitsOfStepFit(type);
        // Origin and step are numbers but the third element fits no shape. If the units agree,
        // {number, number, string} can still become a group of a mixed-signal graph; if not,
        // hopeless keeps Classify from trying.
        return kNotPlottable;
    }
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    if (IsNumericArrayOfDims(type, 2)) return Found(kValueRows, element);
    if (type.NumDims() != 1) return kNotPlottable;
    if (IsRealWaveform(element)) return Found(kWaveforms, MeasureElementTD(element));
    if (IsPlottableNumber(element)) return Found(kValueArray, element);
    if (IsWrappedArray(element)) return Found(kValueArrays, element);
    const bool isStepped = BeginsWithOriginAndStep(element, 3) && IsNumericArrayOfDims(GetEltTDR(element, 2), 1);
    if (!isStepped && !(isMixed && IsMagPhase(element))) return kNotPlottable;
    *hopeless = !UnitsOfStepFit(element);
    if (*hopeless) return kNotPlottable;
    return isStepped ? Found(kSteppedArrays, element) : Found(kMagPhases, GetEltTDR(element, 0));
}

int32_t Classifier::Members(bool checkMembers) const {
    if (!type.IsCluster()) return kNotPlottable;
    // Without checkMembers any cluster is a group, even an empty one, and its elements are judged
    // when ArrayOfPlotsType classifies them.
    for (int32_t i = 0; checkMembers && i < ElementCount(type); i++) {
        TDImpPtr member = GetEltTDR(type, static_cast<uint32_t>(i));
        const int32_t kind = ClassifyPlotData(graphType, &member);
        // The call above leaves checkMembers off, so {string} comes back as kPlotGroup in a
        // mixed-signal graph. Refusing that kind rules out inner clusters that aren't plots
        // themselves.
        if (kind == kNotPlottable || kind == kPlotGroup) return kNotPlottable;
    }
    return kPlotGroup;
}

bool IsDigitalOrPicture(const TDImpPtr& type) {
    return type.IsPict() || type.IsDigitalTable() || type.IsDigitalWaveform();
}

int32_t Classifier::DigitalMembers() const {
    if (type.IsPict()) return kPicture;
    if (type.IsArrayOrSubArray()) {
        TDImpPtr element = GetEltTDRFromContainer(type);
        // Any kind other than kNotPlottable will do, so the recursion follows the element type
        // inward: an array of {digital table, picture} is a group because its element is one.
        return ClassifyPlotData(graphType, &element) ? kPlotGroup : kNotPlottable;
    }
    if (!type.IsCluster()) return kNotPlottable;
    for (int32_t i = 0; i < ElementCount(type); i++) {
        const TDImpPtr& member = GetEltTDR(type, static_cast<uint32_t>(i));
        const bool isArray = member.IsArrayOrSubArray();
        // One array level is allowed around each member. Packed clusters are refused here,
        // although Digital takes them when they are the whole data.
        if (!IsDigitalOrPicture(isArray ? GetEltTDRFromContainer(member) : member)) return kNotPlottable;
    }
    return kPlotGroup;
}

int32_t Classify(Classifier& data, bool checkMembers) {
    const int32_t graphType = data.graphType;
    // An intensity chart takes only rows, so it must be handled before Chart, which would also
    // accept numbers and waveforms.
    if (IsIntensityChartType(graphType)) {
        if (!IsNumericArrayOfDims(data.type, 2)) return kNotPlottable;
        return data.Found(kIntensityChartRows, GetEltTDRFromContainer(data.type));
    }
    if (IsChartType(graphType)) return data.Chart();
    if (IsIntensityType(graphType)) {
        if (!IsNumericArrayOfDims(data.type, 2)) return kNotPlottable;
        return data.Found(kIntensityRows, GetEltTDRFromContainer(data.type));
    }
    const bool isMixed = graphType == kMixedSignalGraph, isDigital = graphType == kDigitalGraph;
    int32_t kind = kNotPlottable;
    bool hopeless = false;
    // The order decides where shapes overlap: a mixed-signal graph tries digital, XY and waveform
    // data, and each later step runs only while kind is still 0.
    if (isMixed || isDigital) kind = data.Digital();
    if (!kind && (isMixed || graphType == kXYGraph || IsSpecialXYType(graphType))) kind = data.XY();
    if (!kind && (isMixed || graphType == kWaveformGraph || graphType == kTransposedWaveformGraph)) {
        kind = data.Waveforms(&hopeless);
    }
    if (kind || hopeless) return kind;
    if (isMixed) return data.Members(checkMembers);
    return isDigital ? data.DigitalMembers() : int32_t{kNotPlottable};
}

}  // namespace

int32_t ClassifyPlotData(int32_t graphType, TDImpPtr* type, bool checkMembers) {
    if (!*type) {
        DbgMsg(kDWarn) << "no type descriptor";
        return kNotPlottable;
    }
    // Dynamic data contain waveforms.
    Classifier data{graphType, type->IsExpressDynamic() ? GetEltTDR(MeasureElementTD(*type), 0) : *type};
    const int32_t kind = Classify(data, checkMembers);
    *type = data.plotted ? data.plotted : data.type;
    // By now *type may have changed even if nothing fitted: dynamic data are left unwrapped.
    return kind;
}
