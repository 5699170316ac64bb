// Values and types as hexadecimal text, for the web services of controllers.
#pragma once
#include <string>
#include <vector>

#include "tdcore/TDImpPtr.h"

namespace zd::variable::dynamic {

std::string EncodeHex(const void* bytes, size_t count);
MgErr DecodeHex(std::string_view text, std::vector<uint8_t>* bytes);  // 42 for other signs; an odd last one is dropped

TDImpPtr TypeForText(const TDImpPtr& type);  // names of instruments and variables, and arrays of them, travel as texts
MgErr ValueToHexText(const TDImpPtr& type, uint32_t version, const void* value, std::string* text);
// *consumed may be null: bytes of the text.
MgErr HexTextToValue(const TDImpPtr& type, uint32_t version, std::string_view text, void* value,
                     size_t* consumed = nullptr);
MgErr TypeToHexText(const TDImpPtr& type, uint32_t version, std::string* text);
MgErr HexTextToType(std::string_view text, uint32_t version, TDImpPtr* type);

// See the public header for blocks.
MgErr SerializeParameterBlock(const TDImpPtr& type, uint32_t version, bool release, std::string* text,
                              std::vector<std::string>* pointerTexts, void* block);
MgErr DeserializeParameterBlock(const TDImpPtr& type, uint32_t version, const std::string& text,
                                const std::vector<std::string>& pointerTexts, void** block);
// Into the values that the block's pointers point to; those that are null pass their texts over.
MgErr UnflattenPointerTexts(const TDImpPtr& type, uint32_t version, const std::vector<std::string>& pointerTexts,
                            void* block);

}  // namespace zd::variable::dynamic
