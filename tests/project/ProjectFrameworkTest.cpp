// Projects with all that an installed engine has: its modules, contexts and settings.
#include <gtest/gtest.h>

#include "TempFolder.h"
#include "XServer.h"
#include "appcore/EngineCore.h"
#include "context/QXContext.h"
#include "project/ItemIdentifiers.h"
#include "project/Project.h"
#include "project/ProjectModel.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectUtils.h"

namespace {

class ProjectFrameworkTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(StartXServer());
        ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    }
    void TearDown() override { StopEngineCore(); }
    CProject* Open(const std::string& items) {
        folder.Write("Lab.qxproj",
                     "<?xml version='1.0' encoding='UTF-8'?>\n<Project Type=\"Project\" QXVersion=\"22308000\">" +
                         items + "</Project>");
        MgErr err = kErrNone;
        CProject* const project =
            CProject::LoadProjectFromPath(PathRef(folder / "Lab.qxproj", PathRefFormatUnix()), 1, &err);
        EXPECT_EQ(err, kErrNone);
        return project;
    }
    TempFolder folder;
};

constexpr char kItems[] = R"(<Item Name="My Computer" Type="My Computer">
    <Item Name="Parts" Type="Folder"><Item Name="Read.vi" Type="VI" URL="../Parts/Read.vi"/></Item>
    <Item Name="Main.vi" Type="VI" URL="../Main.vi"/>
    <Item Name="Dependencies" Type="Dependencies"/><Item Name="Build Specifications" Type="Build"/></Item>)";

TEST_F(ProjectFrameworkTest, OpensAProjectFileWithTheEngineAlone) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    CProjectItem* const main = project->FindDescendantByName("Main.vi");
    ASSERT_TRUE(main);
    EXPECT_EQ(main->GetTypeName(), "VI");
    ASSERT_TRUE(main->GetTarget());
    EXPECT_EQ(main->GetTarget()->GetName(), "My Computer");
    EXPECT_EQ(main->GetResolvedPath().ToString(), folder / "Main.vi");
    ASSERT_TRUE(main->GetItemAppContext());
    EXPECT_TRUE(project->GetContext());
    project->StartNormalLifetimeManagement();
}

}  // namespace
