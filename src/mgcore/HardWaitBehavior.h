// How threads wait for short times.
#pragma once

class IServiceObject;
IServiceObject* GetHardWaitBehaviorService();
