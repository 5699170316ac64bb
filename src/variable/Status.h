// The result that the variable library passes down every call instead of throwing exceptions. An operation does nothing
// when the status holds an error already, so callers see the first error. A code without the flag is a warning: work
// goes on.
#pragma once
#include <cstdint>
#include <utility>

namespace zd::variable {

struct StatusDetail {  // the place where an error was raised; copies of a status share it, on one thread
    uint32_t references;
    char component[21];  // the last characters of longer texts
    char file[101];
    uint32_t line;

    void AddRef() { references++; }
    void Release();  // frees it with the last reference
};

struct Status {
    uint8_t isError = 0;
    int32_t code = 0;
    StatusDetail* detail = nullptr;  // null for warnings, and when memory ran out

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
    // False, with nothing changed, if the code is 0 or the status already holds an error.
    bool SetError(int32_t newCode, const char* component, const char* file, uint32_t line);
    void SetDetail(const char* component, const char* file, uint32_t line);  // tells where the present error was raised
    void SetWarning(int32_t newCode) {                                       // does not replace an error
        if (newCode && !IsError()) code = newCode;
    }
};

constexpr const char* kEngineComponent = "qxrt";  // the component that errors of the engine's own code name
static inline void Fail(Status* status, int32_t code, uint32_t line) {  // names the source that includes this
    status->SetError(code, kEngineComponent, QX_SOURCE_NAME, line);
}

// Enters the answer of a closed library: an error, or with failed 0 a warning, which is kept only in a clean status.
void MergeStatusError(Status* status, int32_t code, bool failed, const char* file, uint32_t line);

}  // namespace zd::variable
