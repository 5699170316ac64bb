// Charts on panels that others see: they know a chart by the place of its control on the panel, and by its own place
// among the charts of that control. On the UI thread, but for the last function.
#pragma once
#include <cstdint>

class StdGraph;
class VirtualInstrument;

StdGraph* FindChartOfControl(const VirtualInstrument& vi, int32_t control, uint32_t chart);  // null for none
bool FPGetChartOfDDO(const StdGraph* chart, int32_t* control, uint32_t* place);
void FPClearChartHistoryOfDDO(const VirtualInstrument& vi, int32_t control, uint32_t chart);
// Its viewers need it from its first point on.
void FPClearRemoteChartHistory(const VirtualInstrument& vi, int32_t control, uint32_t chart);
