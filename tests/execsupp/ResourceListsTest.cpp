/*
 * Adds 300 resources to a file, loads them as one list, saves that list as a second file and loads
 * it again, to show that names and bytes survive the round trip. The resource manager has to be
 * acquired first and released last.
 */
#include "qxrt/ResourceLists.h"

#include "TempFolder.h"
#include "TestApp.h"
#include "Texts.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/Files.h"
#include "qxrt/Resources.h"

TEST(ResourceListsTest, FilesBecomeListsAndBack) {
    const TestApp app;
    ASSERT_EQ(0, GetResourceManagerService()->Acquire());
    const TempFolder folder;
    PathRef first(folder / "first", PathRefFormatUnix()), second(folder / "second", PathRefFormatUnix()),
        nowhere(folder / "none/x", PathRefFormatUnix());
    ASSERT_EQ(0, RCreateFile(&first, 0, FourCC("QRNX"), FourCC("test"), 0666));
    uint32_t file;
    ASSERT_EQ(0, ROpenFile(&first, 0, &file, nullptr, nullptr));
    ResListHandle list = nullptr;
    ASSERT_EQ(0, REdLoadResFile(&first, &list, 0));
    // An empty file is no error; the list just stays null.
    EXPECT_EQ(nullptr, list);        // nothing in it
    constexpr int32_t kCount = 300;  // more than a list has room for at first
    for (int32_t i = 1; i <= kCount; i++) {
        // The first byte is the low byte of the id: 2 for id 2, 44 for id 300.
        const UHandle data = DSNewHandle(2);
        (*data)[0] = static_cast<uint8_t>(i);
        (*data)[1] = 7;
        ASSERT_EQ(0, RAdd(data, file, FourCC("AAAA"), i, i == 2 ? reinterpret_cast<ConstPStr>("\3two") : nullptr));
    }
    ASSERT_EQ(0, RCloseFile(file));

    ASSERT_EQ(0, REdLoadResFile(&first, &list, 0));
    ASSERT_EQ(uint32_t{kCount}, (*list)->count);
    // Ids start at 1 and entries at 0, so id 2, the only one with a name, is entry 1.
    EXPECT_EQ("two", StrOf((*list)->entries[1].name));
    EXPECT_EQ(nullptr, (*list)->entries[0].name);
    EXPECT_EQ("\2\7", StrOf((*list)->entries[1].data));
    EXPECT_EQ(0, REdSaveResFile(&second, &list, FourCC("test")));
    EXPECT_NE(0, REdSaveResFile(&second, &list, FourCC("test")));  // it exists, and stays
    EXPECT_NE(0, REdSaveResFile(&nowhere, &list, FourCC("test")));
    ResListHandle again = nullptr;
    ASSERT_EQ(0, REdLoadResFile(&second, &again, 0));
    ASSERT_EQ(uint32_t{kCount}, (*again)->count);
    EXPECT_EQ("two", StrOf((*again)->entries[1].name));
    // The caller owns a loaded list: its texts go first, since the list holds the only handles to
    // them here.
    for (ResListHandle one : {list, again}) {
        for (uint32_t i = 0; i < (*one)->count; i++)
            for (LStrHandle text : {(*one)->entries[i].name, (*one)->entries[i].data})
                if (text) DSDisposeHandle(reinterpret_cast<UHandle>(text));
        DSDisposeHandle(reinterpret_cast<UHandle>(one));
    }
    GetResourceManagerService()->Release();
}
