// Writes text files about the contents of memory, for finding out what uses so much of it. They are in the folder of
// logs. For the UI thread.
#pragma once
#include <cstdint>
#include <iosfwd>  // names std::string

class QXContext;
class VirtualInstrument;

// Writes a table with the memory of all programs' values, with tabs between its columns: a line for each instance of a
// program, and sums for each context. It is appended to a file of the same second. Answers the file's path; empty after
// a failure.
std::string WriteDSStatsFile();
// Writes a list of the programs in a context, with details of their clones. number: that of a debugged application, or
// 0. Answers the name of the file.
std::string WriteContextContentsFile(const QXContext& context, const char* situation, bool isRunTime, uint32_t number);
const char* ReentrancyWord(const VirtualInstrument& vi);  // "non", "pre" or "pool"
