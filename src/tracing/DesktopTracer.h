// Writes the desktop trace from the envoy's events. It is enabled while contexts are traced, if the setting
// UseQXTracingEnvoyToGenerateKWOTEvent is on.
#pragma once

class QXTracer;
QXTracer& DesktopExecutionEventTracer();
