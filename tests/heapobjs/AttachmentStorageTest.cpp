/*
 * Checks that AttachmentRehostScratch moves the scratch copies of attachments to the scratch copy
 * of their host. Plain structs take the place of heap objects, and kAccess gives the tested code
 * its way to their class, scratch copy and host. The host lists live in the map from
 * GetAttachmentStorageMap, which outlasts a test, so the fixture fills it in its constructor and
 * erases its hosts in its destructor.
 */
#include "heapobjs/AttachmentStorage.h"

namespace {

struct Object {  // stands for a heap object
    int32_t classId = 375;
    BasicObject* host = nullptr;
    BasicObject* scratch = nullptr;

    operator BasicObject*() { return reinterpret_cast<BasicObject*>(this); }
    static Object& Of(BasicObject* object) { return *reinterpret_cast<Object*>(object); }
    static const Object& Of(const BasicObject* object) { return *reinterpret_cast<const Object*>(object); }
};

constexpr AttachmentAccess kAccess = {
    [](const BasicObject* object, int32_t classId) { return Object::Of(object).classId == classId; },
    [](BasicObject* object) { return Object::Of(object).scratch; },
    [](const BasicObject* attachment) { return Object::Of(attachment).host; },
    [](BasicObject* attachment, BasicObject* host) {
        AttachmentStorageMap& map = GetAttachmentStorageMap();
        // The attachment leaves the old list before it enters the new one, so it is never counted
        // under two hosts. A null host only takes it out.
        if (BasicObject* old = Object::Of(attachment).host) HObjListSearchDelete(map.FindOrAdd(old), attachment);
        if (host) {
            EXPECT_EQ(0, HObjListInsert(map.FindOrAdd(host), attachment, 0));
        }
        Object::Of(attachment).host = host;
    },
};

class AttachmentStorageTest : public testing::Test {
protected:
    AttachmentStorageTest() {
        for (int i = 0; i < 2; i++) {
            // Attachments and copies start on the same host, so its list holds 4.
            kAccess.setHost(m_attachments[i], m_host);
            kAccess.setHost(m_copies[i], m_host);
            m_attachments[i].scratch = m_copies[i];
        }
    }
    ~AttachmentStorageTest() override {
        for (Object* host : {&m_host, &m_hostCopy}) GetAttachmentStorageMap().Erase(*host);
    }
    static int32_t CountOf(BasicObject* host) {
        const HObjListHandle list = GetAttachmentStorageMap().Find(host);
        // -1 tells a host without a list from one whose list is empty.
        return list ? (*list)->cnt : -1;
    }
    Object m_host, m_hostCopy, m_attachments[2], m_copies[2];
};

TEST_F(AttachmentStorageTest, CopiesGoToTheCopyOfTheirHost) {
    m_host.scratch = m_hostCopy;
    AttachmentRehostScratch(m_attachments[0], kAccess);
    // Of the 4 entries, the 2 attachments stay and the 2 copies go, though only one attachment was
    // passed.
    EXPECT_EQ(2, CountOf(m_host));
    EXPECT_EQ(2, CountOf(m_hostCopy));
    EXPECT_TRUE(m_copies[1].host == m_hostCopy);
}

TEST_F(AttachmentStorageTest, CopiesLeaveAHostWithoutACopy) {
    m_attachments[0].host = nullptr;  // found through its copy
    AttachmentRehostScratch(m_attachments[0], kAccess);
    EXPECT_EQ(2, CountOf(m_host));
    EXPECT_EQ(nullptr, m_copies[0].host);
    EXPECT_EQ(-1, CountOf(m_hostCopy));
}

TEST_F(AttachmentStorageTest, OtherObjectsChangeNothing) {
    m_attachments[0].classId = 10;
    AttachmentRehostScratch(m_attachments[0], kAccess);
    AttachmentRehostScratch(nullptr, kAccess);
    EXPECT_EQ(4, CountOf(m_host));
}

}  // namespace
