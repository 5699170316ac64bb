// The texts of error codes; what external code may call stands in the public header.
#pragma once
#include <string>

#include "mgcore/Strings.h"
#include "qxrt/ErrorTexts.h"

constexpr int32_t kQXE_Unspecified = 1018;

// Reads the engine's own error file alone, which is much faster than reading all of them. Either output may be null.
// The short string gets 255 bytes at most, and is empty when there is no text; the caller owns the handle.
bool GetErrorText(int32_t code, PStr shortText, LStrHandle* text);
// Gets the text of a code, or that of the unspecified error for codes that have none; an empty text for code 0.
void GetErrorTextOrUnspecified(int32_t code, PStr text);
MgErr GetErrorHandleOrUnspecified(int32_t code, LStrHandle* text);
// The same for codes that programs report: they and their drivers may have files with texts of their own.
std::string MeaningOfError(int32_t code);

// The texts as they are sent to other machines. Big-endian: the number of codes, and for each a 32-bit code, a 32-bit
// length and the bytes.
MgErr ImportErrorTexts(UHandle flattened);                          // they replace and add to the texts here
MgErr ExportErrorTexts(CPStrHandle fileNames, UHandle* flattened);  // those of the error files with these names

class IServiceObject;
IServiceObject* GetQXErrorsService();
