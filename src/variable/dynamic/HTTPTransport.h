// Sends requests to the web service by which other controllers configure their I/O. One client serves the whole
// process, one request at a time.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "qxrt/MgTypes.h"
#include "variable/FeaturePack.h"

namespace zd::variable::dynamic {

// Header lines, "name: value", and fields of forms, "name=value". Separators in values do no harm: line breaks become
// blanks, and an "&" is escaped.
class HeaderLines {
public:
    HeaderLines& Add(std::string_view name, std::string_view value);
    HeaderLines& Add(std::string_view name, int64_t value) { return Add(name, std::to_string(value)); }
    const std::string& Text() const { return m_text; }

private:
    std::string m_text;
};
class FormFields {
public:
    FormFields& Add(std::string_view name, std::string_view value);
    FormFields& Add(std::string_view name, int64_t value) { return Add(name, std::to_string(value)); }
    FormFields& Add(std::string_view name, size_t index, std::string_view value) {
        return Add(std::string(name) + std::to_string(index), value);
    }
    const std::string& Text() const { return m_text; }

private:
    std::string m_text;
};

// Reads the fields of an answer, which are separated by tabs.
class ReplyFields {
public:
    explicit ReplyFields(std::string_view text) : m_rest(text) {}
    bool IsAtEnd() const { return m_isAtEnd || m_rest.empty(); }
    std::string_view NextOrEmpty();         // there is an empty field between two tabs in a row
    std::string_view Next(Status* status);  // fails with kErrControllerAnswer when the field is missing or empty
    int64_t NextNumber(Status* status);

private:
    std::string_view m_rest;
    bool m_isAtEnd = false;
};

void CloseHTTPTransport();  // call it when the engine ends; forgets what was learnt about other machines

class ControllerService {  // the service of one machine; if there is none, every request answers the same error
public:
    enum Method { kGet, kPost, kPut, kDelete };

    ControllerService(std::string host, ConnectionWord word);
    // Sends a request, and returns the part of the answer behind the result code.
    std::string Send(Method method, const std::string& path, const HeaderLines& headers, const FormFields& form,
                     ConnectionWord word, Status* status) const;
    const std::string& GetHost() const { return m_host; }
    uint32_t GetNegotiatedVersion() const;  // 0: no version was agreed on
    void SetNegotiatedVersion(uint32_t version) const;

private:
    const std::string m_host;
    std::string m_port;
    MgErr m_error = kErrNone;
};

}  // namespace zd::variable::dynamic
