/*
 * Records the first error of a chain of calls together with the place that raised it; running out
 * of memory costs only the place, not the error.
 */
#include "variable/Status.h"

#include <cstring>
#include <new>

namespace zd::variable {

namespace {

template <size_t size>
void KeepTail(char (&field)[size], const char* text) {
    const size_t length = std::strlen(text);
    // Keeps the end of a long text: of 25 characters, a field of 21 takes the last 20, from index
    // 5, and the final zero.
    const char* tail = length < size ? text : text + length - (size - 1);
    std::strncpy(field, tail, size - 1);
    field[size - 1] = 0;
}

}  // namespace

void StatusDetail::Release() {
    if (!--references) delete this;
}

bool Status::SetError(int32_t newCode, const char* component, const char* file, uint32_t line) {
    if (!newCode || IsError()) return false;
    // Flag and code come first, since SetDetail records nothing unless the status already holds an
    // error.
    isError = 1;
    code = newCode;
    SetDetail(component, file, line);
    return true;
}

void Status::SetDetail(const char* component, const char* file, uint32_t line) {
    if (detail) std::exchange(detail, nullptr)->Release();
    if (!IsError()) return;
    detail = new (std::nothrow) StatusDetail{1, {}, {}, line};
    if (!detail) return;
    KeepTail(detail->component, component);
    KeepTail(detail->file, file);
}

void MergeStatusError(Status* status, int32_t code, bool failed, const char* file, uint32_t line) {
    if (failed) {
        status->SetError(code, kEngineComponent, file, line);
    } else if (!status->code) {
        status->SetWarning(code);
    }
}

}  // namespace zd::variable
