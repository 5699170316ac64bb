// Why a VI cannot run, for users and programs.
#pragma once
#include <string>

class VirtualInstrument;

// A line for each reason, also of the VIs that it calls: what is missing, and by whom; or what else is wrong. Empty for
// a VI that can run.
std::string ExplainWhyVINotRunnable(VirtualInstrument& vi);
