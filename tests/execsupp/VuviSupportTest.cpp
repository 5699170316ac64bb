/*
 * Checks a store of named data objects that can be locked, with all operations going through
 * VuviSupport_Run. The fixture keeps that call's arguments as members, so the object and data of
 * one operation are there for the next. Flags go in as a request and come back as the outcome.
 * Those who can't get a lock wait in a queue under an occurrence of their own.
 */
#include "qxrt/VuviSupport.h"

#include "Texts.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThThread.h"

namespace {

class VuviSupportTest : public testing::Test {
protected:
    VuviSupportTest() {
        EXPECT_EQ(0, GetThThreadService()->Acquire());
        EXPECT_EQ(0, GetOccurrenceManagerService()->Acquire());
        EXPECT_EQ(0, VuviSupport_Init(&m_store));
    }
    ~VuviSupportTest() override {
        EXPECT_EQ(0, VuviSupport_Dispose(&m_store));
        // A second disposal is refused with 1 and does no harm.
        EXPECT_EQ(1, VuviSupport_Dispose(&m_store));
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
    }
    // Flags and name are set afresh for each call, and both may be overwritten by it; m_object and
    // m_data are passed on as the last call left them.
    MgErr Run(uint16_t operation, uint32_t flags = 0, const std::string& name = "", MagicCookie occurrence = 0) {
        m_flags = flags;
        m_name = LongText(name);
        return VuviSupport_Run(&m_store, &operation, &m_object, m_name.Get(), m_data.Get(), &m_flags, &occurrence,
                               &m_list, m_error.Get(), &m_info);
    }
    VuviStore* m_store = nullptr;
    MagicCookie m_object = 0;
    uint32_t m_flags = 0;
    LongText m_name, m_data = LongText("first"), m_error = LongText("");
    UHandle m_list = nullptr;
    VuviObjectInfo m_info = {};
};

TEST_F(VuviSupportTest, ObjectsHaveUniqueNames) {
    EXPECT_EQ(0, Run(kVuviOpen, kVuviFind | kVuviCreate, "a"));
    EXPECT_EQ(uint32_t{kVuviCreated}, m_flags);
    // The text is filled in although the call succeeds, because the search failed before the
    // object was created.
    EXPECT_EQ("Currently, there exist no object with the name 'a'.", m_error.Str());
    const MagicCookie a = m_object;
    EXPECT_EQ(1, Run(kVuviOpen, kVuviCreate, "a"));
    // A refused creation still hands out the object that has the name.
    EXPECT_EQ(a, m_object);
    EXPECT_EQ("An object with the name 'a' already exists.", m_error.Str());
    EXPECT_EQ(0, Run(kVuviOpen, kVuviCreate));
    EXPECT_EQ(0, Run(kVuviOpen, kVuviCreate));  // those without a name don't count
    EXPECT_EQ(0, Run(kVuviList));
    // The list starts with its count: "a" and the two without a name. The refused creation added
    // none.
    EXPECT_EQ(3, *reinterpret_cast<int32_t*>(*m_list));
    EXPECT_EQ(0, Run(kVuviOpen, kVuviFind, "a"));
    EXPECT_EQ(a, m_object);
    EXPECT_EQ(0, Run(kVuviDelete));
    EXPECT_EQ("a", m_name.Str());
    EXPECT_EQ(1, Run(kVuviGetData));
    EXPECT_TRUE(m_error.Str().ends_with(" is not valid.")) << m_error.Str();
    EXPECT_EQ(1, Run(10));
    EXPECT_TRUE(m_error.Str().starts_with("Invalid operation (10) on object 0x")) << m_error.Str();
    DSDisposeHandle(m_list);
}

TEST_F(VuviSupportTest, TheLockGoesToWhoWaitsLongest) {
    EXPECT_EQ(0, Run(kVuviOpen, kVuviCreate));
    EXPECT_EQ(5, Run(kVuviSetDataAndUnlock));
    const MagicCookie second = AllocOccur(), third = AllocOccur();
    EXPECT_EQ(0, Run(kVuviLock));
    EXPECT_EQ(0u, m_flags);
    // Flags of 3 mean that the caller was put in the queue, 0 that it has the lock.
    for (const MagicCookie waiter : {second, third}) {
        EXPECT_EQ(0, Run(kVuviLock, 0, "", waiter));
        EXPECT_EQ(3u, m_flags);
    }
    EXPECT_EQ(0, Run(kVuviLock, kVuviStillWaiting, "", second));
    EXPECT_EQ(3u, m_flags);
    m_data = LongText("changed");
    EXPECT_EQ(0, Run(kVuviSetDataAndUnlock));
    // Emptied so that "changed" below must come from the store.
    m_data = LongText("");
    EXPECT_EQ(0, Run(kVuviLock, kVuviStillWaiting, "", second));
    EXPECT_EQ(0u, m_flags);
    EXPECT_EQ("changed", m_data.Str());
    // The third gives up its place. Otherwise the unlock that follows would hand it the lock, and
    // the plain request after that would have to wait.
    EXPECT_EQ(0, Run(kVuviLock, kVuviStillWaiting | kVuviCancel, "", third));
    EXPECT_EQ(1u, m_flags);
    EXPECT_EQ(0, Run(kVuviSetDataAndUnlock, kVuviOnlyUnlock));
    EXPECT_EQ(0, Run(kVuviLock));  // nobody else has it
    EXPECT_EQ(0u, m_flags);
    EXPECT_EQ(0, Run(kVuviInfo));
    // 7 is the length of "changed".
    EXPECT_EQ(7, m_info.size);
    EXPECT_EQ(2u, m_info.sets);
    EXPECT_EQ(1, m_info.isLocked);
    DSDisposeHandle(reinterpret_cast<UHandle>(m_info.name));
    DeallocOccur(second);
    DeallocOccur(third);
}

}  // namespace
