// Reads the data of graphs in place. Nothing is copied or counted: the type and the data must outlive the reader.
#pragma once
#include "graphs/PlotMapping.h"
#include "tdcore/TDImpPtr.h"

struct PlotArray;

struct PlotValue {
    const TDImpPtr& type;
    const uint8_t* data;  // null: there is no value; it counts as 0, without elements

    PlotValue Element(uint32_t index) const;  // of a cluster, or of the record in measurement data
    PlotArray Array() const;                  // empty when the value isn't an array
    double Number() const;                    // a time stamp becomes seconds
};

struct PlotArray {
    const TDImpPtr* type = &GetNullTDR();  // the type of the elements
    const uint8_t* first = nullptr;
    uint32_t size = 0;          // the size of an element in bytes
    int32_t sizes[2] = {0, 1};  // the first dimension, and the second one if the array has it

    int32_t Count() const { return sizes[0]; }
    PlotValue At(int32_t index) const { return {*type, first + int64_t{index} * size}; }
    ValueRun Run() const { return {first, static_cast<ptrdiff_t>(size), PlotTypeCode(*type)}; }
};
