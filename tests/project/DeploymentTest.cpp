#include "project/Deployment.h"

#include <gtest/gtest.h>

#include "XServer.h"
#include "appcore/EngineCore.h"
#include "libraries/BytesProperty.h"
#include "libraries/ProjectData.h"
#include "project/DependencyManager.h"
#include "project/DeployDialog.h"
#include "project/DeploymentWorld.h"
#include "project/PocoManager.h"
#include "project/Project.h"
#include "project/ProjectServerSite.h"
#include "project/RTProjectManager.h"
#include "variable/VariableManager.h"

namespace {

class DeploymentThreadTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(StartXServer());
        ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
        m_world = std::make_unique<DeploymentWorld>(folder);
    }
    void TearDown() override {
        m_world.reset();
        StopEngineCore();
    }
    DeploymentWorld& World() { return *m_world; }
    PathRef Write(const std::string& name, const std::string& members, const char* version = "22308000") {
        folder.Write(name, "<?xml version='1.0' encoding='UTF-8'?>\n<Library QXVersion=\"" + std::string(version) +
                               "\">" + members + "</Library>");
        return PathRef(folder / name, PathRefFormatUnix());
    }
    TempFolder folder;

private:
    std::unique_ptr<DeploymentWorld> m_world;
};

// As they stand in the files of libraries.
std::string Variable(const std::string& name) {
    zd::variable::Variable variable = zd::variable::VariableManager::Instance().NewVariable();
    variable.SetAttribute("Description:Description", "of " + name);
    const std::shared_ptr<CProjectData> document = NewProjectDocument();
    const CProjectDataItem::Ref item = document->CreateItem("Variable", name);
    zd::variable::VariableToPropertyBag(variable, item.get());
    document->GetRootItem()->AppendChild(item);
    TempFolder folder;
    const PathRef file(folder / "x.qxproj", PathRefFormatUnix());
    EXPECT_EQ(document->Save(&file), 0);
    const std::string text = folder.Read("x.qxproj");
    const size_t begin = text.find("<Item"), end = text.rfind("</Item>");
    return text.substr(begin, end + 7 - begin);
}

TEST_F(DeploymentThreadTest, BuiltApplicationsDeployTheVariablesOfLibraries) {
    Write("Inner.qxlib", Variable("Depth"));
    const PathRef library = Write("Tank.qxlib", Variable("Level") + R"(<Item Name="Main.vi" Type="VI" URL="../Main.vi"/>
            <Item Name="More" Type="Folder"><Item Name="Inner.qxlib" Type="Library" URL="../Inner.qxlib"/></Item>)");
    std::string found;
    uint32_t handle = 0;
    World().onItem = [&](IqxProjectItem& item) {
        InterfaceRef<IqxProjectPropertyBag> bag;
        ItemIdentifier identity;
        EXPECT_EQ(item.GetIM(&identity), 0);
        EXPECT_EQ(item.GetPropertyBag(bag.Var()), 0);
        found += DeploymentWorld::NameOf(&item);
        if (bag->GetUnsignedProperty(L"varHandle", &handle)) return found += " ", kHResultOK;
        const auto variable = zd::variable::VariableManager::Instance().GetVariable(handle);
        found += "(" + variable->GetName() + " " + *variable->FindAttribute("Description:Description") + ") ";
        return kHResultOK;
    };
    EXPECT_EQ(DeployRTProjectFromPaths({library}, "10.0.0.7", RTDeployment::kItems), 0);
    EXPECT_EQ(found, "Tank.qxlib Level(Level of Level) More Inner.qxlib Depth(Depth of Depth) ");
    EXPECT_ANY_THROW(zd::variable::VariableManager::Instance().GetVariable(handle)) << "nothing is left";

    EXPECT_EQ(DeployRTProjectFromPaths({library}, "", RTDeployment::kToDevice), 0);
    EXPECT_EQ(World().deviceItems, (std::vector<std::string>{"Tank.qxlib", "Level", "More", "Inner.qxlib", "Depth"}));
}

TEST_F(DeploymentThreadTest, RefusesWhatIsNoSoundLibrary) {
    const PathRef good = Write("Good.qxlib", "");
    folder.Write("Lab.qxproj", "<Project Type=\"Project\" QXVersion=\"22308000\"></Project>");
    const struct {
        const char* what;
        PathRef file;
        MgErr expected;
        std::string address = "";
    } cases[] = {
        {"good", good, 0},
        {"missing", PathRef(folder / "None.qxlib", PathRefFormatUnix()), 7},
        {"a project", PathRef(folder / "Lab.qxproj", PathRefFormatUnix()), 1},
        {"too new", Write("New.qxlib", "", "30008000"), 1125},
        {"too old", Write("Old.qxlib", "", "8008000"), 1452},
        {"lists itself", Write("Self.qxlib", R"(<Item Name="S" Type="Library" URL="../Self.qxlib"/>)"), 1},
        {"an endless address", good, 1, std::string(256, 'a')},
    };
    for (const auto& [what, file, expected, address] : cases)
        EXPECT_EQ(DeployRTProjectFromPaths({file}, address, RTDeployment::kItems), expected) << what;
    EXPECT_EQ(DeployRTProjectFromPaths({}, "", RTDeployment::kItems), 0);

    MgErr inner = 0;
    World().onItem = [&](IqxProjectItem&) {
        inner = DeployRTProjectFromPaths({good}, "", RTDeployment::kItems);
        return kHResultFail;
    };
    EXPECT_EQ(DeployRTProjectFromPaths({good}, "", RTDeployment::kItems), kHResultFail) << "an item that failed";
    EXPECT_EQ(inner, 1) << "it would wait for itself";
}

}  // namespace
