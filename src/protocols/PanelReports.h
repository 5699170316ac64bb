// Reports for programs about viewed panels. The arrays must have the types that programs use for them. isServing: about
// viewers of panels here; otherwise about panels of other machines that are viewed here. On the UI thread.
#pragma once
#include "tdcore/QXDataPtr.h"

MgErr FPGetNetLoadData(const QXDataPtr& array, uint32_t since, bool isServing);  // since: TimeInSecs()
MgErr FPGetConnectionStatus(const QXDataPtr& array, bool isServing);
