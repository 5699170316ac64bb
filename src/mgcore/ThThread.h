// The threads of the engine.
#pragma once

class IServiceObject;
IServiceObject* GetThThreadService();

// Makes the caller the start-up thread, which is the UI thread; once, before other threads exist.
void ThRegisterStartUpThread();
