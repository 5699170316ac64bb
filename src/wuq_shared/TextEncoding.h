// Bytes as text for settings and documents: Base64 (RFC 4648), printable six-bit text, and XML escapes.
#pragma once
#include <iosfwd>  // names std::string

#include "wuq_shared/Buffer.h"
#include "wuq_shared/String.h"

namespace zd::pemso {

NarrowString Base64Encode(ConstBuffer bytes);         // padded, without line breaks
NarrowString Base64Decode(const NarrowString& text);  // anything else throws DeserializationError
void Base64Decode(std::string* text);                 // the same in its own place, of any length

// Six bits a character, "!" to "`", without padding. Reading checks nothing.
NarrowString BytesToPrintable(ConstBuffer bytes);
AutoBuffer PrintableToBytes(const NarrowString& text);

// Writes the text up to its first NUL, as character data or as a quoted value may hold it.
void XmlEscape(IOutputBuffer& out, const void* text, uint32_t count);

}  // namespace zd::pemso
