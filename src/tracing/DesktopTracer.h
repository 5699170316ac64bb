// Writes the desktop trace from the events of the envoy; it is enabled while the setting
// UseQXTracingEnvoyToGenerateKWOTEvent has that done here.
#pragma once

class QXTracer;
QXTracer& DesktopExecutionEventTracer();
