// What the shared library throws. Every class has a text and a 32-bit code; a C function at the engine's boundary turns
// what it catches into that code:
//
//     } catch (const std::exception& caught) {
//         return ReportUnexpectedException(caught, QX_SOURCE_NAME, __LINE__);
//     }
#pragma once
#include <exception>

#include "mgcore/MgTypes.h"
#include "wuq_shared/String.h"

namespace zd::pemso::exception {

class Exception : public std::exception {
public:
    const char* what() const noexcept override { return "unspecified exception"; }
    virtual int32_t GetErrorCode() const { return -1; }

    uint32_t line = 0;           // the place of the throw
    const char* file = nullptr;  // a static text
};

// Throws an exception that knows the place of the throw.
#define ZDThrow(thrown) ::zd::pemso::exception::ThrowAt(thrown, QX_SOURCE_NAME, __LINE__)
template <class E>
[[noreturn]] void ThrowAt(E thrown, const char* file, uint32_t line) {
    thrown.line = line;
    thrown.file = file;
    throw thrown;
}

#define ZD_EXCEPTION(Name, Base, code, text)                                         \
    class Name : public Base {                                                       \
    public:                                                                          \
        const char* what() const noexcept override { return text; }                  \
        int32_t GetErrorCode() const override { return static_cast<int32_t>(code); } \
    };

// An exception whose text consists of the prefix and a detail.
#define ZD_EXCEPTION_WITH_DETAIL(Name, Base, code, prefix)                                      \
    class Name : public Base {                                                                  \
    public:                                                                                     \
        explicit Name(const NarrowString& detail) : m_message(NarrowString(prefix) + detail) {} \
        const char* what() const noexcept override { return m_message.CStr(); }                 \
        int32_t GetErrorCode() const override { return static_cast<int32_t>(code); }            \
                                                                                                \
    private:                                                                                    \
        NarrowString m_message;                                                                 \
    };

ZD_EXCEPTION(OutOfRange, Exception, 0x8ABC7007, "Out of range")
ZD_EXCEPTION_WITH_DETAIL(OutOfRange2, OutOfRange, 0x8ABC7007, "Out of range: ")
ZD_EXCEPTION(BoundExceeded, Exception, 0x8ABC7007, "Bounds exceeded")
ZD_EXCEPTION_WITH_DETAIL(BoundExceeded2, BoundExceeded, 0x8ABC7007, "A request was made that would exceed the bounds: ")
ZD_EXCEPTION(NotFound, Exception, 0x8ABC700A, "Not found")
ZD_EXCEPTION_WITH_DETAIL(NotFound2, NotFound, 0x8ABC700A, "Not found: ")
ZD_EXCEPTION(InvalidOperation, Exception, 0x8ABC700E, "Invalid operation")
ZD_EXCEPTION_WITH_DETAIL(InvalidOperation2, InvalidOperation, 0x8ABC700E, "Invalid operation: ")
ZD_EXCEPTION(InvalidArgument, Exception, 0x8ABC700F, "Invalid argument(s)")
ZD_EXCEPTION(InitializationFailure, Exception, 0x8ABC7010, "Initialization failed")
ZD_EXCEPTION(FileWriteFailed, Exception, 0x8ABC7011, "Write file operation failed")
ZD_EXCEPTION(DeserializationError, Exception, 0x8ABC7014, "Failed to deserialize")
ZD_EXCEPTION(BufferOverflow, Exception, 0x8ABC7017, "Buffer overflowed")
ZD_EXCEPTION(InvalidRefnum, Exception, 0x8ABC701C, "The provided refnum is invalid")
ZD_EXCEPTION(NullRefnum, InvalidRefnum, 0x8ABC701D, "A null refnum was provided as input")
ZD_EXCEPTION(InvalidLocale, Exception, 0x8ABC7024, "Invalid locale")
ZD_EXCEPTION(InvalidSequence, Exception, 0x8ABC7030, "Invalid UTF8 encoding sequence")
ZD_EXCEPTION(BadGuidString, Exception, 0x8ABC7032, "Badly formatted Guid string.")
ZD_EXCEPTION(UnableToConvert, Exception, 0x8ABC7034, "Unable to convert.")
ZD_EXCEPTION(FileReadFailed, Exception, -1, "Read file operation failed")
ZD_EXCEPTION(LibraryNotLoaded, Exception, -1, "Library not loaded")

class SyntaxError : public Exception {
public:
    explicit SyntaxError(const WideString& text);  // text: what could not be parsed; may be empty
    const char* what() const noexcept override { return m_message.CStr(); }
    int32_t GetErrorCode() const override { return static_cast<int32_t>(0x8ABC7004); }

private:
    NarrowString m_message;
};

class AccessDenied : public Exception {
public:
    explicit AccessDenied(NarrowString message = NarrowString("Access denied.")) : m_message(std::move(message)) {}
    const char* what() const noexcept override { return m_message.CStr(); }
    int32_t GetErrorCode() const override { return static_cast<int32_t>(0x8ABC7019); }

private:
    NarrowString m_message;
};

// Called with an exception that has reached the boundary of a C function, and the place of that. Reports it when
// release assertions are on. Returns its ExceptionToErrorCode.
int32_t ReportUnexpectedException(const std::exception& caught, const char* file, int32_t line);
// The exception's own code; 2 when memory ran out; 0x80004005 for exceptions without a code.
int32_t ExceptionToErrorCode(const std::exception& caught);

// Release assertions go to standard error. They are switched on while the library loads, or never.
void ReportReleaseAssertion(const char* expression, const char* message, const char* file, int32_t line);
void SetReleaseAssertions(bool on);

}  // namespace zd::pemso::exception

namespace zd::pemso::osdep {

class OSException : public exception::Exception {
public:
    OSException(NarrowString message, int32_t osError) : m_message(std::move(message)), m_osError(osError) {}
    const char* what() const noexcept override { return m_message.CStr(); }
    int32_t GetErrorCode() const override { return kErrGeneric; }
    virtual int32_t GetOSError() const { return m_osError; }  // an errno value

private:
    NarrowString m_message;
    int32_t m_osError;
};

class PosixError : public OSException {
public:
    using OSException::OSException;
    explicit PosixError(int32_t osError);  // has the system's text for the error
    int32_t GetErrorCode() const override;
};

ZD_EXCEPTION(NotResolvedException, exception::Exception, -1, "Not able to resolve the network name or address")

}  // namespace zd::pemso::osdep

namespace zd::pemso::qx {

// An error code of an engine function, with the engine's text for it or with the caller's.
class QXErrorException : public exception::Exception {
public:
    explicit QXErrorException(MgErr code);
    QXErrorException(MgErr code, const char* text);
    const char* what() const noexcept override { return m_message.CStr(); }
    int32_t GetErrorCode() const override { return m_code; }

private:
    NarrowString m_message;
    MgErr m_code;
};

}  // namespace zd::pemso::qx
