// Bytes as text for settings and documents: Base64 (RFC 4648), printable six-bit text, and XML escapes.
#pragma once
#include <iosfwd>  // names std::string

#include "wuq_shared/Buffer.h"
#include "wuq_shared/String.h"

namespace zd::pemso {

NarrowString Base64Encode(ConstBuffer bytes);         // with padding, without line breaks
NarrowString Base64Decode(const NarrowString& text);  // malformed text throws DeserializationError
void Base64Decode(std::string* text);                 // decodes a text of any length in place

// Each character, from "!" to "`", stands for six bits. There is no padding, and reading checks nothing.
NarrowString BytesToPrintable(ConstBuffer bytes);
AutoBuffer PrintableToBytes(const NarrowString& text);

// Writes the text up to its first NUL, with escapes for character data and quoted values.
void XmlEscape(IOutputBuffer& out, const void* text, uint32_t count);

}  // namespace zd::pemso
