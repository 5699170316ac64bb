#include "project/Project.h"

#include "DebugCapture.h"
#include "SmallProject.h"
#include "TempFolder.h"
#include "project/ProjectLocalSettings.h"

namespace {

TEST(Project, MakesNamesThatNoItemHas) {
    const SmallProject project(R"-(<Item Name="B" Type="Folder"/><Item Name="B (2)" Type="Folder"/>
        <Item Name="B ( 4 ) x" Type="Folder"/><Item Name="C (2)" Type="Folder"/>)-");
    EXPECT_EQ(project->MakeUniqueName("B"), "B (3)");
    EXPECT_EQ(project->MakeUniqueName("C"), "C");
    EXPECT_EQ(project->MakeUniqueName("C (2)"), "C (2) (2)");
}

TEST(Project, HasItsCompanionsBesideItsFile) {
    PathRef file;
    EXPECT_EQ(CProject::GetCompanionFile(PathRef("/home/a.b/proj", PathRefFormatUnix()), "aliases", &file), kErrNone);
    EXPECT_EQ(file.ToString(PathRefFormatUnix()), "/home/a.b/proj.aliases");
    EXPECT_EQ(CProject::GetCompanionFile(PathRef("/home/p.x.qxproj", PathRefFormatUnix()), "qxlps", &file), kErrNone);
    EXPECT_EQ(file.ToString(PathRefFormatUnix()), "/home/p.x.qxlps");
    EXPECT_NE(CProject::GetCompanionFile(PathRef(), "qxlps", &file), kErrNone);
}

TEST(Project, ClosesWhenNobodyHoldsIt) {
    const DebugCapture reports;
    const SmallProject project("<Item Name=\"a.vi\" Type=\"VI\"/>");
    project->AddCreationHold();
    CProjectItem* const item = project.Find("a.vi");
    item->AddVIServerRef(1);
    project->StartNormalLifetimeManagement();
    project->StartNormalLifetimeManagement();
    EXPECT_TRUE(project.IsOpen());
    project->StartNormalLifetimeManagement();  // one too many is reported, and changes nothing
    item->RemoveVIServerRef(2);
    EXPECT_TRUE(project.IsOpen());
    item->RemoveVIServerRef(1);
    EXPECT_FALSE(project.IsOpen());
}

TEST(Project, FindsAnItemThatStandsForAFileAlready) {
    const SmallProject project(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="F" Type="Folder"><Item Name="a.vi" Type="VI" URL="/t/a.vi"/></Item>
        <Item Name="Dependencies" Type="Dependencies"><Item Name="b.vi" Type="VI" URL="/t/b.vi"/></Item></Item>)");
    CProject::Wanted wanted;
    wanted.parent = project.Find("My Computer");
    wanted.path = PathRef("/t/a.vi", PathRefFormatUnix());
    wanted.type = &kItemTypeVI;
    EXPECT_EQ(project->FindExistingProjectItem(wanted), project.Find("a.vi"));
    wanted.skipped = project.Find("a.vi");
    EXPECT_EQ(project->FindExistingProjectItem(wanted), nullptr);
    wanted.path = PathRef("/t/b.vi", PathRefFormatUnix());
    EXPECT_EQ(project->FindExistingProjectItem(wanted), nullptr);
    wanted.withDependencies = true;
    EXPECT_EQ(project->FindExistingProjectItem(wanted), project.Find("b.vi"));

    // Adding what something depended on moves it.
    CProjectItem *const used = project.Find("b.vi"), *added = nullptr;
    EXPECT_EQ(project.Find("F")->AddItem(kItemTypeVI, "", wanted.path, &added), kErrNone);
    EXPECT_EQ(added, used);
    EXPECT_EQ(used->GetParent(), project.Find("F"));
}

TEST(ProjectLocalSettings, AreKeptBesideTheProject) {
    const TempFolder folder;
    const PathRef file(folder / "p.qxlps", PathRefFormatUnix());
    {
        ProjectLocalSettings settings(file);
        settings.SetInteger("a]=b", ";x=1", -3);
        settings.SetString("texts", std::string(59, 'n'), std::string(200, 'v') + "\\n\"\n");
        settings.SetString("texts", "n", "gone");
        settings.SetBoolean("texts", "n", true);
        settings.SetInteger("texts", "", 5);
        settings.SetInteger("", "", 6);
    }
    {
        ProjectLocalSettings settings(file);
        int32_t number = 0;
        std::string text;
        bool on = false;
        EXPECT_TRUE(settings.GetInteger("a]=b", ";x=1", &number));
        EXPECT_EQ(number, -3);
        EXPECT_TRUE(settings.GetString("texts", std::string(59, 'n'), &text));
        EXPECT_EQ(text, std::string(200, 'v') + "\\n\"\n");
        EXPECT_FALSE(settings.GetString("texts", "n", &text));
        EXPECT_TRUE(settings.GetBoolean("texts", "n", &on));
        for (const auto& [section, value] : {std::pair("texts", 5), std::pair("", 6)}) {
            EXPECT_TRUE(settings.GetInteger(section, "", &number));
            EXPECT_EQ(number, value);
            settings.RemoveItem(section, "");
        }
        settings.RemoveSection("texts");
        settings.RemoveSection("a]=b");
        settings.RemoveSection("");
    }
    EXPECT_FALSE(file.IsFile());
}

}  // namespace
