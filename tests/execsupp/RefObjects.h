// The lists of refnum objects for tests, as long as it lives, and refnum types for them.
#pragma once
#include "DebugCapture.h"
#include "Texts.h"
#include "execsupp/RefObjList.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/Values.h"

class RefObjects : public testing::Test {
protected:
    RefObjects() { EXPECT_EQ(0, GetRefObjListService()->Acquire()); }
    ~RefObjects() override { GetRefObjListService()->Release(); }  // an engine may still use them

    static TDImpPtr ClassType(const char* className, const char* interface = "") {
        return MakeEphemeralRefnumTD(MakeEphemeralUserDefinedOMId(kRefnumUserDefinedTag, className, interface));
    }
    static RefObject* Find(const std::string& name, const TDImpPtr& type, uint64_t owner = 0,
                           int32_t caseFlag = kCaseOfClass) {
        RefObject* object = nullptr;
        EXPECT_EQ(0, FindOrAddRefObjForTD(*LongText(name), &object, type, false, true, nullptr, owner, caseFlag));
        return object;
    }
    StartTypes m_types;
    DebugCapture m_messages;
    const TDImpPtr m_visa = NewRefnumTDOfKind(kRefnumVisa), m_ivi = NewRefnumTDOfKind(kRefnumIVI);
};
