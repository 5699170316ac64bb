// Errors of running programs; most stands in the public header.
#pragma once
#include <string>
#include <string_view>

#include "qxrt/ErrorClusters.h"

// What opens the appended part of an error's source.
enum class ErrorSourceTag { kNone, kDescription, kDetail, kObject };
std::string_view GetErrorSourceTag(ErrorSourceTag tag);  // "<ERR>", "<APPEND>", "<OBJ>"
// The first thing in angle brackets, when it is a tag; *start and *end are those of its brackets, else -1.
ErrorSourceTag FindErrorSourceTag(std::string_view text, int32_t* start, int32_t* end);

// Of a list of names, 0 for the common one; empty when it isn't there. argument: from 1, 0 for none.
std::string NodeName(int32_t list, int32_t argument);

// Each "%s" of the text gets the next argument, whatever that holds.
std::string FillText(std::string_view text, std::initializer_list<std::string_view> arguments);

// For users. The sentence has a "%s" for the code and one for where the error comes from. What the source says behind a
// tag follows it; of several errors that a program has merged each gets a sentence.
std::string ErrorInWords(std::string_view sentence, int32_t code, const std::string& source);

MgErr SetErrorIOClustWithAppendInfo(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t sourceKind,
                                    const void* source, LStrHandle appended, DSHeader* dataSpace, uint32_t trace,
                                    bool addsDetail);
