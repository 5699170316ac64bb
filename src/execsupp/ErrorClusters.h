// Errors of running programs; most functions for them are in the public header.
#pragma once
#include <string>
#include <string_view>

#include "qxrt/ErrorClusters.h"

// The tags that open the appended part of an error's source.
enum class ErrorSourceTag { kNone, kDescription, kDetail, kObject };
std::string_view GetErrorSourceTag(ErrorSourceTag tag);  // "<ERR>", "<APPEND>", "<OBJ>"
// Finds the first tag in angle brackets. *start and *end are the positions of its brackets, else -1.
ErrorSourceTag FindErrorSourceTag(std::string_view text, int32_t* start, int32_t* end);

// The name of a node, with its argument. list: its list of texts, or 0 for the common one. argument: from 1; 0 for
// none.
std::string NodeName(int32_t list, int32_t argument);

// Puts the next argument in the place of each "%s" of the text. A "%s" within an argument stays.
std::string FillText(std::string_view text, std::initializer_list<std::string_view> arguments);

// Describes an error for users. The sentence has a "%s" for the code and one for where the error comes from. What the
// source says behind a tag follows it; of several errors that a program has merged each gets a sentence.
std::string ErrorInWords(std::string_view sentence, int32_t code, const std::string& source);

MgErr SetErrorIOClustWithAppendInfo(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t sourceKind,
                                    const void* source, LStrHandle appended, DSHeader* dataSpace, uint32_t trace,
                                    bool addsDetail);
