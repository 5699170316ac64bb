/*
 * Checks how exceptions of several types become error codes inside a catch block, and how GUIDs
 * turn into text and back.
 */
#include "mgcore/QXExcept.h"

#include <stdexcept>
#include <string>

#include "DebugCapture.h"
#include "mgcore/QXGuid.h"

namespace {

TEST(QXExceptTest, KeepsTheEndOfALongFileName) {
    // The name has 39 characters and the object keeps the last 31, so the first 8, "01234567", are
    // gone from both the name and the message.
    const QXExcept made(7, "Path too long", "0123456789/0123456789/0123456789/abcdef", 120);
    EXPECT_STREQ("89/0123456789/0123456789/abcdef", made.GetFileName());
    EXPECT_STREQ("QXExcept. Err=7, File=89/0123456789/0123456789/abcdef, Line=120, Detail='Path too long'",
                 made.what());
    EXPECT_GT(made.GetStackChain().Count(), 0u);
}

template <class T>
MgErr Converted(const T& thrown) {
    try {
        throw thrown;
    } catch (...) {
        // Starts without an error, so the code that comes back stems from the exception being
        // handled.
        QXExcept caught(kErrNone, "", "test", 0);
        return GetExceptionInCatch(caught, "test", 1).GetErrorCode();
    }
}

TEST(QXExceptTest, TurnsWhatIsCaughtIntoAnErrorCode) {
    EXPECT_EQ(2, Converted(std::bad_alloc()));
    EXPECT_EQ(42, Converted(std::runtime_error("")));
    EXPECT_EQ(9, Converted(QXExcept(9, "", "", 0)));
    DebugCapture capture;
    // An int is no type the conversion knows, so it leaves as it came, after a warning with the
    // caller's file and line.
    EXPECT_THROW(Converted(5), int);
    EXPECT_TRUE(capture.Has(kDWarn, "GetExceptionInCatch() called from inside catch(...) -- test Line 1"));
}

TEST(QXGuidTest, TextAndBytesAgree) {
    QXGuidType guid, read;
    QXGuidGenerate(&guid);
    EXPECT_FALSE(QXGuidEqual(guid, *QXGuidNull()));
    char text[kGuidTextSize];
    ASSERT_EQ(0, QXGuidToString(guid, text));
    ASSERT_EQ(0, StringToQXGuid(text, &read));
    EXPECT_TRUE(QXGuidEqual(guid, read)) << text;

    ASSERT_EQ(0, StringToQXGuid("01234567-89ab-cdef-0011-223344556677", &read));
    EXPECT_EQ(0x01234567u, read.data1);
    EXPECT_EQ(0xcdef, read.data3);
    EXPECT_EQ(0x77, read.data4[7]);
    // The last group is one digit short.
    EXPECT_EQ(121, StringToQXGuid("01234567-89ab-cdef-0011-22334455667", &read));
}

}  // namespace
