#include "mgcore/StringListResource.h"

#include "ResFiles.h"
#include "Texts.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"

TEST(StringListResourceTest, HoldsTheStringsOfAWholeResource) {
    ASSERT_EQ(0, GetResourceManagerService()->Acquire());
    uint32_t file = 0;
    ASSERT_EQ(0, RCreateMemFile(&file, 0, 0));
    const struct {
        const char* what;
        std::string bytes;
        const char* first;  // null for an empty list
    } cases[] = {
        {"two strings", std::string("\0\0\0\2\3one\3two", 12), "one"},
        {"none", std::string(4, '\0'), nullptr},
        {"fewer than the count says", std::string("\0\0\0\3\3one\3two", 12), nullptr},
        {"a string that is cut off", std::string("\0\0\0\1\4one", 8), nullptr},
        {"no count", std::string(3, '\0'), nullptr},
        {"a negative count", std::string("\xFF\0\0\1\3one", 8), nullptr},
    };
    int32_t id = 0;
    for (const auto& c : cases) {
        UHandle data = HandleOf(c.bytes);
        ASSERT_EQ(0, RAdd(data, file, FourCC("STR#"), ++id, nullptr));
        StringListResource list(data);
        EXPECT_EQ(c.first != nullptr, list.Item(0) != nullptr) << c.what;
        if (!c.first) continue;
        EXPECT_EQ(c.first, StrOf(list.Item(0)));
        list.RemoveItem(0);
        EXPECT_EQ("two", StrOf(list.Item(0)));
    }
    RCloseFile(file);
    GetResourceManagerService()->Release();
}
