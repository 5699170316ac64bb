// What references and their requests ask of the floors above.
#pragma once
#include "qxrt/Strings.h"

void GetLanguageCode(uint32_t language, PStr code);  // as in "zh-cn"

class IWebConnection;
int32_t FPPHandOverConnection(IWebConnection* connection);  // of a viewer of panels; 0: it is taken. Any thread
void FPReleaseAdoptedConns();                               // all of them, before the web server goes
