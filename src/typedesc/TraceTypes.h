// The types of the data that execution tracing records and returns.
#pragma once
#include "tdcore/TDImpPtr.h"

const TDImpPtr& GetTraceEventTDR();
const TDImpPtr& GetDataSpaceMapTDR();  // the VI of each data space
const TDImpPtr& GetCallChainMapTDR();  // the caller of each call
const TDImpPtr& GetTraceDataTDR();     // all traced data of an application
const TDImpPtr& GetTraceOptionsTDR();

const TDImpPtr& GetTraceMasterClusterArrayTDR();  // this and the next ones are arrays of the types above
const TDImpPtr& GetTraceEventBufferTDR();
const TDImpPtr& GetTraceDSLegendTDR();
const TDImpPtr& GetTraceCallChainTableTDR();
