// Signals named by cookies, and the handlers that wait for them.
#pragma once

class IServiceObject;
IServiceObject* GetOccurrenceManagerService();
