// A context for the length of a test, and VIs to put into one.
#pragma once
#include <gtest/gtest.h>

#include <string>

#include "context/QXContext.h"
#include "tdcore/QualifiedName.h"
#include "vi/VIDisposal.h"
#include "vi/VIFactory.h"

// Keeps the number and not the pointer, so a context that closes during the test is just not found
// again: the destructor then does nothing, and the arrow operator yields null.
class TestContext {
public:
    explicit TestContext(uint32_t flags = 0) {
        MgErr err = -1;
        // If opening fails, the number stays 0 and the check below reports the error.
        if (const QXContext* const context = QXContext::Open(&err, MakeUniqueContextName(), flags))
            m_number = context->GetNumber();
        EXPECT_EQ(0, err);
    }
    ~TestContext() {
        if (QXContext* const context = QXContext::Find(m_number)) context->CloseNow();
    }
    TestContext(const TestContext&) = delete;
    TestContext& operator=(const TestContext&) = delete;
    operator uint64_t() const { return m_number; }
    QXContext* operator->() const { return QXContext::Find(m_number); }

private:
    uint64_t m_number = 0;
};

// The identity joins the name with the context's number. Inserting the VI into a set is left to
// the caller.
inline VirtualInstrument* NewTestVI(const std::string& name, uint64_t context, uint16_t kind = kStandardVI) {
    QualifiedName qualified;
    EXPECT_EQ(0, qualified.SetFromString(name));
    MgErr err = kErrNone;
    VirtualInstrument* const vi =
        CreateVI(static_cast<int16_t>(kind), LinkIdentity::Intern(qualified, context, nullptr), &err);
    EXPECT_EQ(0, err);
    return vi;
}
