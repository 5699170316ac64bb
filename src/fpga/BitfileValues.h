// Converts the texts of a bitfile's elements.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

std::string_view TrimBlanks(std::string_view text);  // trims both ends, but keeps a text of nothing but blanks
bool ParseBitfileBool(std::string_view text);
// The number at the beginning of the text, or 0; large numbers wrap.
uint32_t ParseBitfileUnsigned(const std::string& text);
int32_t ParseBitfileSigned(const std::string& text);
double ParseBitfileReal(std::string_view text);        // the decimal sign is a point in every locale
uint32_t ParseWholeUnsigned(const std::string& text);  // throws kErrBadBitfileValue when anything follows the number

using BitfileBytes = std::string;
BitfileBytes ParseHexBytes(std::string_view text);
BitfileBytes ParseBase64Bytes(std::string_view text);             // throws kErrBadBitfileValue
std::vector<uint32_t> ParseBitfileColors(std::string_view text);  // throws kErrBadBitfileValue

std::string BitfileTextToSystem(const std::string& text);  // converts from UTF-8, up to the first NUL

// For writing bitfiles.
std::string HexText(std::string_view bytes, bool isUpper = true);
