/*
 * Follows a type and an address together from a value to its elements. Without data or an element,
 * the address is null and the number is 0.
 */
#include "graphs/PlotValues.h"

#include <cstring>

#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureDataImp.h"

PlotValue PlotValue::Element(uint32_t index) const {
    const TDImpPtr& cluster = type.IsMeasureData() ? static_cast<const TDMeasureDataImp*>(type.Get())->EltTD() : type;
    const TDImpPtr& element = GetEltTDR(cluster, index);
    return {element, element && data ? data + cluster.EltOffset(index) : nullptr};
}

PlotArray PlotValue::Array() const {
    PlotArray view;
    view.type = &GetEltTDRFromContainer(type);
    UHandle handle = nullptr;
    if (type.IsArray() && data) std::memcpy(&handle, data, sizeof handle);
    // Arrays with more than two dimensions count as empty, because sizes has room for two. A
    // one-dimensional array overwrites the first size and keeps the 1 of the second.
    if (!handle || !*handle || type.NumDims() > 2) return view;
    std::memcpy(view.sizes, *handle, type.NumDims() * sizeof(int32_t));
    for (int32_t& size : view.sizes) size = size < 0 ? 0 : size;
    view.first = ArrayElts(type, handle);
    view.size = view.type->DataSize();
    return view;
}

double PlotValue::Number() const {
    return data ? ValueRun{data, 0, PlotTypeCode(type)}.Value(0) : 0;
}
