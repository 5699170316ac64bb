#include "project/ProjectRegistrar.h"

#include <cstdlib>
#include <filesystem>

#include "ConfigFixture.h"
#include "extcode/ExternalCode.h"
#include "project/ComObject.h"
#include "project/ItemTypes.h"
#include "project/ProjectTexts.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

class ProjectRegistrarTest : public ConfigTest {
protected:
    ProjectRegistrarTest() { EXPECT_EQ(0, GetExternalCodeService()->Acquire()); }
    ~ProjectRegistrarTest() override { GetExternalCodeService()->Release(); }
    void AddModule(const std::string& name) {
        const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/projectparts.so";
        std::filesystem::copy_file(built, folder / name);
    }
    InterfaceRef<CZDComObject<CProjectRegistrar>> Make(CProjectRegistrar::Environment environment) {
        Put("[testRT]\nprojectProviderSearchPaths=\"" + folder.Path().string() + "\"\n");
        return InterfaceRef(NewComObject<CProjectRegistrar>(environment));
    }
};

std::string FilesOf(const CProjectRegistrar& registrar) {
    std::string files;
    for (const auto& one : registrar.GetRecords()) files += one.module.substr(one.module.rfind('/') + 1) + " ";
    return files;
}

TEST_F(ProjectRegistrarTest, KeepsTheProvidersThatServeProjects) {
    for (const char* name : {"a-kind5.pzx", "b-plain.PZX", "c.pzx", "qxdesktop.pzx.old", "QXDESKTOP.PZX"})
        AddModule(name);
    folder.Write("broken.pzx", "no library");
    const auto edits = Make(CProjectRegistrar::kEditsProjects);
    ComponentInfo info;
    const QXGuidType id = MakeGuid(1, 2, 3, 4);
    EXPECT_LT(edits->GetComponentInfo(id, &info), 0) << "one of the two that every project needs is missing";
    EXPECT_EQ(FilesOf(*edits.Get()), "QXDESKTOP.PZX b-plain.PZX c.pzx ");
    ASSERT_EQ(edits->GetComponentInfo(id, &info), 0);
    EXPECT_EQ(Utf8FromWide(info.module), folder / "QXDESKTOP.PZX");
    EXPECT_EQ(info.value, 77u);
    EXPECT_EQ(info.value56 * 100 + info.value64 * 10 + info.value68, 134u);
    std::free(info.module);
    EXPECT_LT(edits->GetComponentInfo({}, &info), 0);

    AddModule("qxprojectproxy.pzx");
    const auto runs = Make(CProjectRegistrar::kRunsProjects);
    InterfaceRef<IpzsEnumComponent> components;
    ASSERT_EQ(runs->EnumComponents(6, components.Var()), 0);
    ComponentInfo infos[4];
    uint32_t count = 0;
    EXPECT_EQ(components->Next(4, infos, &count), 1);
    EXPECT_EQ(count, 3u);
    EXPECT_EQ(components->Next(1, infos + 3, &count), 1);
    EXPECT_EQ(count, 0u);
    for (uint32_t i = 0; i < 3; i++) std::free(infos[i].module);
}

}  // namespace
