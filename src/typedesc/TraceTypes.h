// The types of what execution tracing records and returns.
#pragma once
#include "tdcore/TDImpPtr.h"

const TDImpPtr& GetTraceEventTDR();
const TDImpPtr& GetDataSpaceMapTDR();  // which VI a data space belongs to
const TDImpPtr& GetCallChainMapTDR();  // who called whom
const TDImpPtr& GetTraceDataTDR();     // all that is traced of one application
const TDImpPtr& GetTraceOptionsTDR();

const TDImpPtr& GetTraceMasterClusterArrayTDR();  // arrays of them
const TDImpPtr& GetTraceEventBufferTDR();
const TDImpPtr& GetTraceDSLegendTDR();
const TDImpPtr& GetTraceCallChainTableTDR();
