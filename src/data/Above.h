// What typed data need from the layers above.
#pragma once
#include "mgcore/MgTypes.h"

class BasicObject;
class TDImpPtr;

// Tells viewers on other machines that the history of a chart begins anew. They know the chart by the indices of its
// terminal and of the object in it. Does nothing for null or an index below 0. Any thread.
void TellViewersOfChartReset(const void* dataSpace, int32_t terminal, int32_t object);
void DrawResetChart(BasicObject* chart);
// The history's index in the VI's types; 0 when there is none, or the object isn't a chart.
uint32_t ChartHistoryTypeIndex(BasicObject* chart);

// Gives the type of a control's data. kErrNoObject for an invalid reference, kErrBadArg for an object without data.
MgErr TypeOfControlRef(uint32_t control, TDImpPtr* type);
