#include "wuq_shared/Exception.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <new>

#include "wuq_shared/NumericCast.h"
#include "wuq_shared/qx/ThrowIfQXError.h"

namespace zd::pemso {

void ThrowOutOfRange(const char* header, uint32_t line) {
    exception::ThrowAt(exception::OutOfRange(), header, line);
}

namespace exception {

static bool gReleaseAssertions = false;  // set while the library loads

SyntaxError::SyntaxError(const WideString& text) : m_message("SyntaxError") {
    if (!text.IsEmpty()) m_message = m_message + NarrowString(": ") + NarrowString(text);
}

void SetReleaseAssertions(bool on) {
    gReleaseAssertions = on;
}

void ReportReleaseAssertion(const char* expression, const char* message, const char* file, int32_t line) {
    if (!gReleaseAssertions) return;
    std::fprintf(stderr, "%s(%d): Release Assertion failed: %s\a\n", file, line, *message ? message : expression);
    std::fflush(stderr);
}

static const char* TextOrUnknown(const char* text) {
    return text ? text : "???";
}

int32_t ReportUnexpectedException(const std::exception& caught, const char* file, int32_t line) {
    char text[1024];
    if (auto* own = dynamic_cast<const Exception*>(&caught))
        std::snprintf(text, sizeof text,
                      "\n        Unexpected zd::pemso::exception caught \n        Thrown From File: %s\n"
                      "        Thrown From Line:%u\n\n        Description: %s\n",
                      TextOrUnknown(own->file), own->line, TextOrUnknown(own->what()));
    else
        std::snprintf(text, sizeof text, "\n        Unexpected std::exception caught \n        Description: %s\n",
                      TextOrUnknown(caught.what()));
    ReportReleaseAssertion("false", text, file, line);
    return ExceptionToErrorCode(caught);
}

int32_t ExceptionToErrorCode(const std::exception& caught) {
    if (auto* own = dynamic_cast<const Exception*>(&caught)) return own->GetErrorCode();
    if (dynamic_cast<const std::bad_alloc*>(&caught)) return kErrNoMemory;
    return static_cast<int32_t>(0x80004005);
}

}  // namespace exception

osdep::PosixError::PosixError(int32_t osError) : OSException(NarrowString(std::strerror(osError)), osError) {}

int32_t osdep::PosixError::GetErrorCode() const {
    switch (GetOSError()) {
        case 0:
            return kErrNone;
        case ENOENT:
            return kErrNotFound;
        default:
            return kErrGeneric;
    }
}

static NarrowString ErrorPrefix(MgErr code) {
    char prefix[48];
    std::snprintf(prefix, sizeof prefix, "Error Code: %d (%08x): ", code, static_cast<uint32_t>(code));
    return NarrowString(prefix);
}

qx::QXErrorException::QXErrorException(MgErr code) : m_message(ErrorPrefix(code)), m_code(code) {
    NarrowString text;
    ErrorTextForCode(code, &text);
    m_message.Append(text);
}

qx::QXErrorException::QXErrorException(MgErr code, const char* text) : m_message(ErrorPrefix(code)), m_code(code) {
    m_message.Append(text);
}

}  // namespace zd::pemso
