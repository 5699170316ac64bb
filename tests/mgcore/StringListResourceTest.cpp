/*
 * Writes string lists as resources into a temporary file, reads them back and checks that
 * StringListResource offers either the whole list or nothing. The resource manager is acquired
 * before the file is made and released after it is closed. A second test checks that the engine's
 * indexed texts keep their quotes, line breaks and placeholders.
 */
#include "mgcore/StringListResource.h"

#include "AppTexts.h"
#include "FilesForTests.h"
#include "ResFiles.h"
#include "Texts.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"

TEST(StringListResourceTest, HoldsTheStringsOfAWholeResource) {
    ASSERT_EQ(0, GetResourceManagerService()->Acquire());
    constexpr uint32_t kType = FourCC("STR#");
    TempFolder folder;
    uint32_t file = 0;
    // The bytes are a count of four bytes, highest first, then each string behind its length byte:
    // 4 + (1 + 3) + (1 + 3) = 12 for "one" and "two". The sizes are given because the zeros would
    // end a C string.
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
    const AutoPath path(P(folder / "lists"));
    ASSERT_EQ(0, RCreateFile(path, 0, 0, 0, 0600));
    ASSERT_EQ(0, ROpenFile(path, 0, &file, nullptr, nullptr));
    // The index of a case is its resource ID, which the reading loop counts up in the same order.
    for (size_t i = 0; i < std::size(cases); i++)
        EXPECT_EQ(0, RAdd(HandleOf(cases[i].bytes), file, kType, static_cast<int32_t>(i), nullptr));
    ASSERT_EQ(0, RCloseFile(file));
    ASSERT_EQ(0, ROpenFile(path, 1, &file, nullptr, nullptr));
    int32_t id = 0;
    for (const auto& c : cases) {
        UHandle data = nullptr;
        ASSERT_EQ(0, RGet(file, kType, id++, &data));
        StringListResource list(data);
        // With a count of 3 and only two strings present, even the readable first one is withheld.
        EXPECT_EQ(c.first != nullptr, list.Item(0) != nullptr) << c.what;
        if (!c.first) continue;
        EXPECT_EQ(c.first, StrOf(list.Item(0)));
        // Removing an item moves the later ones down, so "two" is then at 0.
        list.RemoveItem(0);
        EXPECT_EQ("two", StrOf(list.Item(0)));
    }
    RCloseFile(file);
    GetResourceManagerService()->Release();
}

TEST(EngineTextsTest, MayHaveQuotesAndSeveralLines) {
    const AppTexts texts;
    // The text comes back as a format, with its %s not yet filled in.
    EXPECT_EQ("There is no VI for \"%s\".", GetAppIndString(14201, 3));
    EXPECT_EQ("The changed archive stays here:\n\n%s", GetAppIndString(14549, 3));
}
