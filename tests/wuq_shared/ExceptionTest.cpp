#include "wuq_shared/Exception.h"

#include <new>
#include <stdexcept>
#include <string>

#include "wuq_shared/qx/ThrowIfQXError.h"

namespace zd::pemso {

using namespace exception;

TEST(SharedExceptionTest, HasItsTextAndCode) {
    const struct {
        const Exception& exception;
        uint32_t code;
        const char* text;
    } cases[] = {
        {Exception(), 0xFFFFFFFF, "unspecified exception"},
        {OutOfRange2("here"), 0x8ABC7007, "Out of range: here"},
        {BoundExceeded2("far"), 0x8ABC7007, "A request was made that would exceed the bounds: far"},
        {NullRefnum(), 0x8ABC701D, "A null refnum was provided as input"},
        {AccessDenied(), 0x8ABC7019, "Access denied."},
        {SyntaxError(L""), 0x8ABC7004, "SyntaxError"},
        {SyntaxError(L"x"), 0x8ABC7004, "SyntaxError: x"},
        {osdep::PosixError("gone", 2), 7, "gone"},
        {osdep::PosixError("no symbol", 0), 0, "no symbol"},
        {osdep::PosixError(13), 42, "Permission denied"},
        {qx::QXErrorException(-375099), static_cast<uint32_t>(-375099),
         "Error Code: -375099 (fffa46c5): Unknown error code or error text unavailable."},
        {qx::QXErrorException(1, "why"), 1, "Error Code: 1 (00000001): why"},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(c.text, c.exception.what());
        EXPECT_EQ(c.code, static_cast<uint32_t>(ExceptionToErrorCode(c.exception))) << c.text;
    }
    EXPECT_EQ(2, ExceptionToErrorCode(std::bad_alloc()));
    EXPECT_EQ(0x80004005, static_cast<uint32_t>(ExceptionToErrorCode(std::runtime_error("other"))));
}

TEST(SharedExceptionTest, ReportsWhereItWasThrownWhenSwitchedOn) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(1, ReportUnexpectedException(qx::QXErrorException(1), "Boundary", 7));
    EXPECT_EQ("", testing::internal::GetCapturedStderr());

    SetReleaseAssertions(true);
    testing::internal::CaptureStderr();
    try {
        ZDThrow(NotFound2(NarrowString(2000, 'x')));
    } catch (const std::exception& caught) {
        EXPECT_EQ(0x8ABC700A, static_cast<uint32_t>(ReportUnexpectedException(caught, "Boundary", 7)));
    }
    SetReleaseAssertions(false);
    const std::string report = testing::internal::GetCapturedStderr();
    const std::string start =
        "Boundary(7): Release Assertion failed: \n        Unexpected zd::pemso::exception caught \n"
        "        Thrown From File: tests\n        Thrown From Line:";
    EXPECT_EQ(start, report.substr(0, start.size()));
    EXPECT_EQ("x\a\n", report.substr(report.size() - 3));
    EXPECT_LT(report.size(), 1100u);
}

TEST(SharedExceptionTest, EngineErrorsThrow) {
    qx::ThrowIfQXError(0);
    try {
        qx::ThrowIfQXError(116);
        FAIL();
    } catch (const qx::QXErrorException& caught) {
        EXPECT_EQ(116, caught.GetErrorCode());
        EXPECT_STREQ("zd/pemso/qx/ThrowIfQXError", caught.file);
        EXPECT_EQ(75u, caught.line);
    }
}

}  // namespace zd::pemso
