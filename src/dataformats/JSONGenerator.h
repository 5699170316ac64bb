// Writes JSON text in one pass. Each operation answers a status; after a failure all do, and there is no text.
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
        kComplete = 4,       // there is a whole value already
        kInvalidNumber = 5,  // not a number or infinite, when that is not allowed
    };
    static constexpr uint32_t kMostOpen = 127;  // objects and arrays

    // Beautified text has a line for each member and element, indented by four blanks.
    explicit JSONGenerator(bool beautify = false) : m_beautify(beautify) {}
    void AllowExtendedValues(bool allow) { m_extendedValues = allow; }  // the tokens NaN, Infinity and -Infinity

    Status OpenMap() { return Open('{'); }
    Status CloseMap() { return Close('}'); }
    Status OpenArray() { return Open('['); }
    Status CloseArray() { return Close(']'); }
    Status String(std::string_view utf8);  // also the keys of objects
    Status Key(std::string_view quoted);   // a key as Quote makes it, which spares the escapes of one that comes often
    Status Integer(int64_t value);
    Status Number(std::string_view text);  // as it is
    Status Double(double value);
    Status Bool(bool value);

    Status GetStatus() const { return m_status; }
    std::string_view Text() const { return m_status ? std::string_view() : std::string_view(m_text); }
    static void Quote(std::string_view utf8, std::string* out);  // appends
    static char* WriteDouble(double value, char* out);           // a finite one, in up to 30 bytes; answers the end

private:
    enum Place : uint8_t { kValue, kFirstKey, kKey, kMemberValue, kFirstElement, kElement, kEnd };
    bool Begin(bool isString);  // what goes before a value
    void End();                 // and after it
    Status Open(char bracket);
    Status Close(char bracket);
    Status Fail(Status status);
    void Indent() { m_text.append(4 * size_t{m_open}, ' '); }

    std::string m_text;
    Status m_status = kOk;
    uint32_t m_open = 0;
    Place m_places[kMostOpen + 1] = {};  // by depth
    const bool m_beautify;
    bool m_extendedValues = false;
};
