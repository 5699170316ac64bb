#include "tdutils/VisionHelper.h"

#include <cstdlib>
#include <filesystem>

#include "ConfigFixture.h"
#include "typedesc/Table.h"

class VisionHelperTest : public ConfigTest {
protected:
    VisionHelperTest() {
        ThMutexCreate(&m_object.mutex, "image");
        s_object = &m_object;
    }
    ~VisionHelperTest() override {
        m_object.flat.clear();
        ThMutexDestroy(m_object.mutex);
    }
    void NameLibrary() {
        const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        const std::string file = folder / "tests/imageservice.so";
        EXPECT_EQ(0, Config().Write(FourCC("NStr"), std::string("ImageServiceLibrary"), &file, true));
    }
    static inline ImageRefObj* s_object;
    ImageRefObj m_object;
    VisionHelper m_helper{[](const void*) { return s_object; }};
};

TEST_F(VisionHelperTest, AnImageIsFlattenedOnceForSizeAndBytes) {
    NameLibrary();
    char image[] = "cat";
    m_object.image = image;
    uint32_t size = 0;
    uint8_t bytes[4];
    EXPECT_EQ(0, m_helper.FlattenVisionImage(&m_object, nullptr, &size));
    EXPECT_EQ(4u, size);
    m_object.image = nullptr;  // the bytes are there already
    EXPECT_EQ(0, m_helper.FlattenVisionImage(&m_object, bytes, &size));
    EXPECT_EQ(0, memcmp("icat", bytes, 4));
    EXPECT_TRUE(m_object.flat.empty());
    EXPECT_EQ(kErrGeneric, m_helper.FlattenVisionImage(&m_object, bytes, &size));
    EXPECT_EQ(0u, size);
    EXPECT_EQ(7, m_helper.FlattenVisionImage(&m_object, nullptr, &size)) << "what fails is not kept";
    EXPECT_TRUE(m_object.flat.empty());

    EXPECT_EQ(0, m_helper.UnflattenVisionImage(&m_object, bytes, 4));
    EXPECT_STREQ("cat", static_cast<char*>(m_object.image));
    free(m_object.image);
}

TEST_F(VisionHelperTest, WithoutTheLibraryThereAreNoImages) {
    uint32_t size = 1;
    EXPECT_EQ(kErrNoImageLibrary, m_helper.FlattenVisionImage(&m_object, nullptr, &size));
    EXPECT_EQ(kErrNoImageLibrary, m_helper.UnflattenVisionImage(&m_object, nullptr, 0));
}

TEST(VisionHelper, ImagesHaveATypeOfTheirOwn) {
    OpenTable open;
    EXPECT_TRUE(GetVisionHelper().GetVisionImageType().IsUserDefinedTagFlattenRefnum());
}
