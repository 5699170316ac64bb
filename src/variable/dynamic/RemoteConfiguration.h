// Writes values and types as hexadecimal text for the web services of controllers, and reads them.
#pragma once
#include <string>
#include <vector>

#include "tdcore/TDImpPtr.h"

namespace zd::variable::dynamic {

std::string EncodeHex(const void* bytes, size_t count);
MgErr DecodeHex(std::string_view text,
                std::vector<uint8_t>* bytes);  // kErrGeneric: other characters; an odd last digit is dropped

// Names of instruments and variables, and arrays of them, are sent as texts.
TDImpPtr TypeForText(const TDImpPtr& type);
MgErr ValueToHexText(const TDImpPtr& type, uint32_t version, const void* value, std::string* text);
// consumed: the number of bytes that were read, two digits each; may be null.
MgErr HexTextToValue(const TDImpPtr& type, uint32_t version, std::string_view text, void* value,
                     size_t* consumed = nullptr);
MgErr TypeToHexText(const TDImpPtr& type, uint32_t version, std::string* text);
MgErr HexTextToType(std::string_view text, uint32_t version, TDImpPtr* type);

// The public header describes parameter blocks.
MgErr SerializeParameterBlock(const TDImpPtr& type, uint32_t version, bool release, std::string* text,
                              std::vector<std::string>* pointerTexts, void* block);
MgErr DeserializeParameterBlock(const TDImpPtr& type, uint32_t version, const std::string& text,
                                const std::vector<std::string>& pointerTexts, void** block);
// Reads values into the targets of the block's pointers. The texts for null pointers are skipped.
MgErr UnflattenPointerTexts(const TDImpPtr& type, uint32_t version, const std::vector<std::string>& pointerTexts,
                            void* block);

}  // namespace zd::variable::dynamic
