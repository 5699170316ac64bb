// How threads wait for short times.
#pragma once

// Whether waits are made for time-critical work; true by default on real-time targets.
bool GetHardWaitTimeCritical();

class IServiceObject;
IServiceObject* GetHardWaitBehaviorService();
