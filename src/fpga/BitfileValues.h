// What the texts of a bitfile's elements stand for.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

std::string_view TrimBlanks(std::string_view text);  // at both ends, unless it is nothing else
bool ParseBitfileBool(std::string_view text);
// The number that the text begins with, else 0; it wraps.
uint32_t ParseBitfileUnsigned(const std::string& text);
int32_t ParseBitfileSigned(const std::string& text);
double ParseBitfileReal(std::string_view text);        // with a point, whatever the locale
uint32_t ParseWholeUnsigned(const std::string& text);  // throws -61070 when more follows

using BitfileBytes = std::string;
BitfileBytes ParseHexBytes(std::string_view text);
BitfileBytes ParseBase64Bytes(std::string_view text);             // throws -61070
std::vector<uint32_t> ParseBitfileColors(std::string_view text);  // the same

std::string BitfileTextToSystem(const std::string& text);  // from UTF-8, up to its first NUL

// For bitfiles that are written.
std::string HexText(std::string_view bytes, bool isUpper = true);
