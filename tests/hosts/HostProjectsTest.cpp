// A host reads a project.
#include <gtest/gtest.h>

#include "TempFolder.h"
#include "Texts.h"
#include "XServer.h"
#include "appcore/EngineCore.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Hosts.h"

namespace {

// Each test has an engine of its own. The work is in SetUp() and TearDown() rather than in a
// constructor, so that a test can also stop and restart the engine in its middle.
class HostProjectsThreadTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(StartXServer());
        ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    }
    void TearDown() override { StopEngineCore(); }
    const QXHostFunctions& qx = *GetCInterfaceFunctionTable();
    const TempFolder folder;
};

TEST_F(HostProjectsThreadTest, TheItemsOfAProjectHaveNames) {
    constexpr uint32_t kName = 0x27109401, kItemOfProject = 0x27109403, kChildren = 0x35B53C08, kItemName = 0x35B53C01;
    // The project has one item at its top, "My Computer", and the other two are inside that one.
    folder.Write("Lab.qxproj", R"(<?xml version='1.0' encoding='UTF-8'?>
        <Project Type="Project" QXVersion="22308000"><Item Name="My Computer" Type="My Computer">
        <Item Name="Dependencies" Type="Dependencies"/><Item Name="Build Specifications" Type="Build"/></Item></Project>)");
    char text[256] = {};
    uint32_t project = 0, application = 0, root = 0;
    EXPECT_NE(0, qx.OpenProject(0, (folder / "None.qxproj").c_str(), &project, &application, text));
    ASSERT_EQ(0, qx.OpenProject(0, (folder / "Lab.qxproj").c_str(), &project, &application, text)) << text;
    EXPECT_NE(0u, application);
    {  // the handles go before the engine that made them
        AutoDSHandle<LStrHandle> name, itemName;
        EXPECT_EQ(0, qx.GetProjectProperty(project, kName, name.Var(), text)) << text;
        EXPECT_EQ("Lab.qxproj", StrOf(name.Get()));
        ASSERT_EQ(0, qx.GetProjectProperty(project, kItemOfProject, &root, text)) << text;
        AutoDSHandle<> children;
        ASSERT_EQ(0, qx.GetItemProperty(root, kChildren, children.Var(), text)) << text;
        // The array starts with its count, and the references follow. The root has one child, so
        // items[0] is 1 and items[1] is that child; the two inner items aren't counted.
        const auto* const items = reinterpret_cast<const uint32_t*>(*children);
        ASSERT_EQ(1u, items[0]);
        uint32_t item = items[1];
        EXPECT_EQ(0, qx.GetItemProperty(item, kItemName, itemName.Var(), text)) << text;
        EXPECT_EQ("My Computer", StrOf(itemName.Get()));
        EXPECT_EQ(0, qx.CloseProjectItem(&item));
    }
    EXPECT_EQ(0, qx.CloseProject(&project, &application));
    EXPECT_EQ(0u, project);

    // The reference in root was not closed. The engine has to stop all the same, and to start
    // again in the same process and open the same file.
    TearDown();  // with a reference that was left
    SetUp();
    // A host that doesn't want the application passes nullptr, to open and to close.
    ASSERT_EQ(0, qx.OpenProject(0, (folder / "Lab.qxproj").c_str(), &project, nullptr, text)) << text;
    EXPECT_EQ(0, qx.CloseProject(&project, nullptr));
}

}  // namespace
