/*
 * Checks how the image behind a refnum becomes bytes and an image again. The fixture's two lambdas
 * read and set the object of a refnum, and NameLibrary writes the path of the image library into
 * the config; a test that skips it gets kErrNoImageLibrary. A size query flattens and keeps the
 * bytes, and the next call with a buffer takes them away.
 */
#include "tdutils/VisionHelper.h"

#include <cstdlib>
#include <filesystem>

#include "ConfigFixture.h"
#include "typedesc/Table.h"

class VisionHelperTest : public ConfigTest {
protected:
    void NameLibrary() {
        // The path starts at the running executable, so the library is found from whatever
        // directory the tests are started in.
        const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        const std::string file = folder / "tests/imageservice.so";
        EXPECT_EQ(0, Config().Write(FourCC("NStr"), std::string("ImageServiceLibrary"), &file, true));
    }
    // The value of a refnum is its object, which the library knows as a text.
    static inline std::shared_ptr<FlatImage> s_flat = std::make_shared<FlatImage>();
    // s_flat is static, so the lambdas reach it without a capture.
    VisionHelper m_helper{{[](const void* refnum, std::shared_ptr<FlatImage>* flat) {
                               *flat = s_flat;
                               return *static_cast<void* const*>(refnum);
                           },
                           [](void* refnum, void* object) { *static_cast<void**>(refnum) = object; }}};
};

TEST_F(VisionHelperTest, AnImageIsFlattenedOnceForSizeAndBytes) {
    NameLibrary();
    char image[] = "cat", other[] = "cow";
    void* refnum = image;
    uint32_t size = 0;
    uint8_t bytes[4];
    EXPECT_EQ(0, m_helper.FlattenVisionImage(&refnum, nullptr, &size));
    EXPECT_EQ(4u, size);
    refnum = other;  // the bytes are there already
    EXPECT_EQ(0, m_helper.FlattenVisionImage(&refnum, bytes, &size));
    EXPECT_EQ(0, memcmp("icat", bytes, 4));
    // The call before has taken the bytes, so another one without a new size query fails and sets
    // the size to 0.
    EXPECT_EQ(kErrGeneric, m_helper.FlattenVisionImage(&refnum, bytes, &size));
    EXPECT_EQ(0u, size);
    refnum = nullptr;
    EXPECT_EQ(0, m_helper.FlattenVisionImage(&refnum, nullptr, &size));
    EXPECT_EQ(0u, size);

    EXPECT_EQ(0, m_helper.UnflattenVisionImage(&refnum, bytes, 4)) << "a refnum without an object gets one";
    EXPECT_STREQ("cat", static_cast<char*>(refnum));
    free(refnum);
}

TEST_F(VisionHelperTest, WithoutTheLibraryThereAreNoImages) {
    uint32_t size = 1;
    void* refnum = nullptr;
    EXPECT_EQ(kErrNoImageLibrary, m_helper.FlattenVisionImage(&refnum, nullptr, &size));
    EXPECT_EQ(kErrNoImageLibrary, m_helper.UnflattenVisionImage(&refnum, nullptr, 0));
}

TEST(VisionHelper, ImagesHaveATypeOfTheirOwn) {
    OpenTable open;
    EXPECT_TRUE(GetVisionHelper().GetVisionImageType().IsUserDefinedTagFlattenRefnum());
}
