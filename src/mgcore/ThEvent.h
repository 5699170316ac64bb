// Events that threads wait for.
#pragma once

class IServiceObject;
IServiceObject* GetThEventService();
