// Writes JSON text in one pass. Each operation answers a status; after a failure all later operations fail, too, and
// the text is empty.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

class JSONGenerator {
public:
    enum Status : int32_t {
        kOk = 0,
        kKeyNotString = 1,
        kTooDeep = 2,
        kInErrorState = 3,
        kComplete = 4,       // the text holds a whole value already
        kInvalidNumber = 5,  // NaN or an infinity, where that isn't allowed
    };
    static constexpr uint32_t kMostOpen = 127;  // objects and arrays within each other

    // Beautified text has a line for each member and element, indented by four blanks.
    explicit JSONGenerator(bool beautify = false) : m_beautify(beautify) {}
    void AllowExtendedValues(bool allow) { m_extendedValues = allow; }  // the tokens NaN, Infinity and -Infinity

    Status OpenMap() { return Open('{'); }
    Status CloseMap() { return Close('}'); }
    Status OpenArray() { return Open('['); }
    Status CloseArray() { return Close(']'); }
    Status String(std::string_view utf8);  // for values, and for keys of objects
    Status Key(std::string_view quoted);   // a key that Quote has made: spares the escapes of a key that comes often
    Status Integer(int64_t value);
    Status Number(std::string_view text);  // writes the text as it is
    Status Double(double value);
    Status Bool(bool value);

    Status GetStatus() const { return m_status; }
    std::string_view Text() const { return m_status ? std::string_view() : std::string_view(m_text); }
    static void Quote(std::string_view utf8, std::string* out);  // appends to out
    static char* WriteDouble(double value, char* out);           // a finite number, in up to 30 bytes; answers the end

private:
    enum Place : uint8_t { kValue, kFirstKey, kKey, kMemberValue, kFirstElement, kElement, kEnd };
    bool Begin(bool isString);  // writes what stands before a value
    void End();                 // writes what stands behind a value
    Status Open(char bracket);
    Status Close(char bracket);
    Status Fail(Status status);
    void Indent() { m_text.append(4 * size_t{m_open}, ' '); }

    std::string m_text;
    Status m_status = kOk;
    uint32_t m_open = 0;
    Place m_places[kMostOpen + 1] = {};  // one for each depth
    const bool m_beautify;
    bool m_extendedValues = false;
};
