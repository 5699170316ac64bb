// What typed data tell and ask the floors above.
#pragma once
#include "mgcore/MgTypes.h"

class BasicObject;
class TDImpPtr;

// The history of a chart begins anew. Those who see it on another machine are told by the indices of its terminal and
// of its object in it; nothing happens for null or an index below 0. Any thread.
void TellViewersOfChartReset(const void* dataSpace, int32_t terminal, int32_t object);
void DrawResetChart(BasicObject* chart);
uint32_t ChartHistoryTypeIndex(BasicObject* chart);  // in its VI's types; 0 for what is no chart, or has none

// Of the data of a panel's object. 1055 when the reference is none, 1 for an object without data.
MgErr TypeOfControlRef(uint32_t control, TDImpPtr* type);
