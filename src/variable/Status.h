// What the variable library passes down every call in place of exceptions. An operation does nothing when the status
// holds an error already, so the first one is what the caller sees. A code without the flag is a warning: work goes on.
#pragma once
#include <cstdint>
#include <utility>

namespace zd::variable {

struct StatusDetail {  // where an error was raised; shared by copies of a status, on one thread
    uint32_t references;
    char component[21];  // the last characters of longer texts
    char file[101];
    uint32_t line;

    void AddRef() { references++; }
    void Release();  // the last reference frees it
};

struct Status {
    uint8_t isError = 0;
    int32_t code = 0;
    StatusDetail* detail = nullptr;  // null when memory ran out, and for warnings

    Status() = default;
    Status(const Status& other) : isError(other.isError), code(other.code), detail(other.detail) {
        if (detail) detail->AddRef();
    }
    Status& operator=(Status other) noexcept {
        isError = other.isError;
        code = other.code;
        std::swap(detail, other.detail);
        return *this;
    }
    ~Status() {
        if (detail) detail->Release();
    }

    bool IsError() const { return isError && code; }
    // False, with nothing changed, for code 0 and for a status that holds an error.
    bool SetError(int32_t newCode, const char* component, const char* file, uint32_t line);
    void SetDetail(const char* component, const char* file, uint32_t line);  // of the error that it holds
    void SetWarning(int32_t newCode) {                                       // never over an error
        if (newCode && !IsError()) code = newCode;
    }
};

constexpr const char* kEngineComponent = "qxrt";  // reports what the engine's own variable code finds
static inline void Fail(Status* status, int32_t code, uint32_t line) {  // in the source that includes this
    status->SetError(code, kEngineComponent, QX_SOURCE_NAME, line);
}

// What a closed library answered: an error, or with failed 0 a warning, which enters only a clean status.
void MergeStatusError(Status* status, int32_t code, bool failed, const char* file, uint32_t line);

}  // namespace zd::variable
