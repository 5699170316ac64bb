/*
 * Builds small project trees from XML and checks the names, signature text and aliases that the
 * engine derives from them. The item types must be registered before a tree that uses them is
 * parsed, so the suite's setup does that first. The first two tests need only a SmallProject. The
 * last starts a whole engine and has to let its project close before the engine stops.
 */
#include "project/EIOItems.h"

#include "IO/TagService.h"
#include "InstalledProject.h"
#include "SmallProject.h"
#include "context/QXContext.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "project/EIOSignatures.h"
#include "project/ProjectItemUtils.h"
#include "project/ProjectTexts.h"
#include "qxrt/Projects.h"
#include "variable/Above.h"

namespace {

constexpr char kTargetType[] = "{B824FFC7-1B3E-4521-A49E-679E3411987D}",
               kVIType[] = "{D60740D6-F254-4BBC-5675-8858F35B810E}",
               kLibraryType[] = "{ABC740D6-F254-4BBC-5675-8858F35B820E}";

class EIOItemsTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        EXPECT_EQ(0, AddItemType("FPGA Target", kItemTypeFPGATarget));
        EXPECT_EQ(0, AddItemType("FPGA FIFO", MakeGuid(0x0E15E0F5, 0xB1A1, 0x44BC, 0x9ECBB62BAA106375)));
    }
    // Takes exactly four characters and their terminator. No object of the kind gives an empty
    // string; more than one fails the test, as the first would then be an arbitrary pick.
    static std::string NameOf(const char (&kind)[5]) {
        const std::vector<LinkObj*> found = ListLinkObjs(FourCC(kind));
        EXPECT_LE(found.size(), 1u);
        return found.empty() ? "" : found[0]->GetIdentity().GetName();
    }
};

TEST_F(EIOItemsTest, AreKnownByWhereTheyStand) {
    {
        SmallProject project(
            R"(<Item Name="My Computer" Type="My Computer"><Item Name="Outside.vi" Type="VI" URL="/t/Outside.vi"/>
            <Item Name="Target1" Type="FPGA Target"><Item Name="a.b" Type="Library"><Item Name="F" Type="Folder">
                <Item Name="Main.vi" Type="VI" URL="/t/Main.vi"/></Item></Item>
                <Item Name="fifo.1" Type="FPGA FIFO"/></Item></Item>)");
        // The name joins library, target and VI with ">>", each as name, dot, type. Dots within a
        // name are escaped, so "a.b" turns into "a\.b"; the folder F between library and VI leaves
        // no trace.
        EXPECT_EQ(std::string("a\\.b.") + kLibraryType + ">>Target1." + kTargetType + ">>Main\\.vi." + kVIType,
                  NameOf("EiFV"));
        EXPECT_EQ(std::string("FPGA Target.") + kTargetType, NameOf("EiFT"));
        EXPECT_EQ("fifo.1", NameOf("EiFL"));
        // One each for the VI, the target and the FIFO. Outside.vi stands beside the target, not
        // below it, and gets none.
        EXPECT_EQ(3u, ListLinkObjs(kEIOLink).size());
        // The VI's name contains its target's, so a rename must reach it at once, and 300
        // characters must come through uncut.
        project.Find("Target1")->SetName(std::string(300, 'x'));
        EXPECT_EQ(std::string("a\\.b.") + kLibraryType + ">>" + std::string(300, 'x') + "." + kTargetType +
                      ">>Main\\.vi." + kVIType,
                  NameOf("EiFV"));
    }
    EXPECT_TRUE(ListLinkObjs(kEIOLink).empty());
}

TEST_F(EIOItemsTest, BuildsAreToldApartByTheirSettings) {
    SmallProject project(R"(<Item Name="Build" Type="Build"><Property Name="Comp.Version.Major" Type="Int">-1</Property>
        <Property Name="AllowEnableRemoval" Type="Int">1</Property><Property Name="RunWhenLoaded" Type="Bool">true</Property>
        <Property Name="Comp.Xilinx.SynthGoal" Type="Str">area</Property></Item>)");
    IqxProjectItem* wrapper = nullptr;
    ASSERT_LE(0, CProjectItem::GetWrapper(project.Find("Build"), &wrapper));
    IqxProjectPropertyBag* bag = nullptr;
    ASSERT_LE(0, wrapper->GetPropertyBag(&bag));
    AutoDSHandle<LStrHandle> text;
    EXPECT_EQ(0, GetBuildSpecSignatureString(bag, text.Var()));
    EXPECT_EQ(
        "FALSETRUE-1.0.0.0balancedbalancedbalancedbalancedbalancedFALSEFALSE"
        "balancedareanormaldefault(noTiming)standardFALSEFALSEFALSEFALSE",
        LStrHandleToStdString(text.Get()));
    EXPECT_EQ(1, GetBuildSpecSignatureString(bag, nullptr));
    EXPECT_EQ(1, GetBuildSpecSignatureString(nullptr, text.Var()));
    EXPECT_EQ(1, GetVISignatureString(nullptr, text.Var()));
    bag->Release();
    wrapper->Release();
}

class FPGAProjectTest : public InstalledProjectTest {};

TEST_F(FPGAProjectTest, AnFPGAIsNoMachine) {
    EXPECT_EQ(0, AddItemType("FPGA Target", kItemTypeFPGATarget));
    folder.Write("Lab.aliases", "[rig1]\nrig1 = 10.0.0.7\n\n[board]\nboard = 10.0.0.8\n");
    CProject* const project =
        Open(R"(<Item Name="My Computer" Type="My Computer"><Item Name="board" Type="FPGA Target"/></Item>)");
    ASSERT_TRUE(project);
    NameQuery query;
    query.context = project->FindTargetItem()->GetItemAppContext()->GetNumber();
    query.tagClass = "MachineAlias";
    TagNames names;
    EXPECT_EQ(0, RequestNames(query, NameProvider::kSearchAgain, &names));
    // The alias "board" is missing since an FPGA target of that name stands in the project.
    EXPECT_EQ(std::vector<std::string>{"rig1"}, ListNames(names));
    EXPECT_EQ("10.0.0.7", ResolveMachineAlias(query.context, "rig1")) << "programs of the project reach it by that";
    EXPECT_EQ("rig2", ResolveMachineAlias(query.context, "rig2"));
    // The project must be closed before TearDown stops the engine.
    project->EndCreation();
    PumpThrice();
}

}  // namespace
