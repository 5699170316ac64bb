// Converts typed values to JSON text and back. Numbers, Booleans and strings stay what they are, and an array of
// several dimensions becomes arrays in arrays. A cluster becomes an object with the elements' names, or "0", "1" and so
// on when no element has a name. Text is in UTF-8; strings and names in values have the encoding of the process.
#pragma once
#include <exception>
#include <string>
#include <string_view>
#include <vector>

#include "tdcore/TDImpPtr.h"

class DSTM;
class JSONGenerator;
class JSONTree;
struct JSONNode;

constexpr int32_t kJSONFailed = -1;  // the answer for failures without a code of their own

namespace zd::json {
class JSONException : public std::exception {
public:
    explicit JSONException(int32_t code) : m_code(code) {}
    int32_t Code() const { return m_code; }
    const char* what() const noexcept override { return "JSON"; }

private:
    int32_t m_code;
};
}  // namespace zd::json

// For compiled code. The flags are one byte each, and may be null. extendedValues (null: true) allows NaN and
// infinities.
MgErr FlattenJSONDSTM(const DSTM* types, LStrHandle* text, int32_t index, const void* data,
                      const uint8_t* extendedValues);
// Reads the value at a path: an array of strings with the keys and indices that lead there; null: the whole text.
// Without data the text is only checked. nullAsDefault (null: false): a JSON null leaves a value unchanged. strict
// (null: false): refuses objects with members that the cluster doesn't have.
MgErr UnFlattenJSONDSTM(const DSTM* types, int32_t index, void* data, const LStrHandle* text, const UHandle* path,
                        const uint8_t* nullAsDefault, const uint8_t* strict, const uint8_t* extendedValues);

// Write or read a single value. Both throw JSONException.
void JSONWriteValue(bool extendedValues, JSONGenerator& generator, const TDImpPtr& type, const void* data);
struct JSONReadOptions {
    bool nullAsDefault = false;
    bool strict = false;
    bool extendedValues = true;
};
void JSONReadValue(const JSONReadOptions& options, const JSONTree& tree, const JSONNode& node, const TDImpPtr& type,
                   void* data);

// Characters that can't be converted become "?". The answer is the given text if it is plain ASCII, and otherwise the
// buffer.
std::string_view AnsiStrToUtf8Str(std::string_view text, std::string* buffer);
void Utf8StrToLStr(std::string_view utf8, LStrHandle* text);  // throws

// The keys for the elements of a cluster, in UTF-8. They are kept while a text is written or read.
class JSONKeys {
public:
    explicit JSONKeys(const TDImpPtr& cluster, bool refuseEqual);  // throws when the names can't be keys
    const std::string& operator[](size_t index) const { return m_keys[index]; }
    bool AreDifferent() const { return m_different; }

private:
    std::vector<std::string> m_keys;
    bool m_different;
};
