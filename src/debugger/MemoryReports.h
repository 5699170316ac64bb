// Text files that say what is in memory: for whoever looks for what takes it. They lie where logs do. For the UI
// thread.
#pragma once
#include <cstdint>
#include <iosfwd>  // names std::string

class QXContext;
class VirtualInstrument;

// A table of the values of all programs, with tabs between its columns: a line for each instance of a program, and the
// sums of each context. Appended to the file of the same second. The path; empty when there is no such file.
std::string WriteDSStatsFile();
// The programs of a context with what there is to say of their clones. number: of a debugged application, or 0. The
// name of the file.
std::string WriteContextContentsFile(const QXContext& context, const char* situation, bool isRunTime, uint32_t number);
const char* ReentrancyWord(const VirtualInstrument& vi);  // "non", "pre" or "pool"
