// A context's list of error codes and messages, for later questions.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class QXContextErrors {
public:
    void Add(MgErr code, std::string message) { m_errors.push_back({code, std::move(message)}); }
    void Clear() { m_errors.clear(); }
    size_t Count() const { return m_errors.size(); }
    MgErr GetCode(size_t index) const;                  // -1 for a wrong index
    const std::string& GetMessage(size_t index) const;  // an empty text for a wrong index

private:
    struct Error {
        MgErr code;
        std::string message;
    };
    std::vector<Error> m_errors;
};
