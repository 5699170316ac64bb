// Why a VI cannot run, for users and programs.
#pragma once
#include <string>

class VirtualInstrument;

// One line for each reason, also for reasons in the VIs that it calls: what is missing and who needs it, or what else
// is wrong. Empty for a VI that can run.
std::string ExplainWhyVINotRunnable(VirtualInstrument& vi);
