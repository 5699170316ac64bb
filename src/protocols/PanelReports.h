// What programs are told about those who see panels on other machines. The arrays are of the types that programs have
// for them; isServing: of those who look here, otherwise of the panels that are looked at from here. On the UI thread.
#pragma once
#include "tdcore/QXDataPtr.h"

MgErr FPGetNetLoadData(const QXDataPtr& array, uint32_t since, bool isServing);  // since: TimeInSecs()
MgErr FPGetConnectionStatus(const QXDataPtr& array, bool isServing);
