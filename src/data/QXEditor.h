// What others ask of the application's shell about panels. So far only what the charts' histories need.
#pragma once
#include "mgcore/Path.h"
#include "tdcore/TDImpPtr.h"

class BasicObject;
class DSTM;
class VirtualInstrument;

class QXEditor {
public:
    virtual void ClearChartHistory(VirtualInstrument* vi, BasicObject* chart) = 0;  // of its display
    virtual uint32_t ObjectTypeIndex(BasicObject* object) = 0;  // of its data, in the VI's map; 0 when there is none
    virtual const DSTM* VITypeMap(VirtualInstrument* vi) = 0;   // null for null

protected:
    ~QXEditor() = default;
};
