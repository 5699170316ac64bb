// Reads the data of graphs where they lie. Nothing is copied or counted: the type and the data outlive the reader.
#pragma once
#include "graphs/PlotMapping.h"
#include "tdcore/TDImpPtr.h"

struct PlotArray;

struct PlotValue {
    const TDImpPtr& type;
    const uint8_t* data;  // null: there is no value. It has no elements, and is 0

    PlotValue Element(uint32_t index) const;  // of a cluster, or of the record that measurement data are
    PlotArray Array() const;                  // of another type: an empty one
    double Number() const;                    // of a time stamp the seconds
};

struct PlotArray {
    const TDImpPtr* type = &GetNullTDR();  // of the elements
    const uint8_t* first = nullptr;
    uint32_t size = 0;          // bytes of an element
    int32_t sizes[2] = {0, 1};  // of the first dimension and, where there are more, the second one

    int32_t Count() const { return sizes[0]; }
    PlotValue At(int32_t index) const { return {*type, first + int64_t{index} * size}; }
    ValueRun Run() const { return {first, static_cast<ptrdiff_t>(size), PlotTypeCode(*type)}; }
};
