// What a project keeps for its items and its programs.
#include "SmallProject.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "project/ProjectCfgAccess.h"
#include "project/ProjectFind.h"
#include "project/ProjectSymbols.h"

namespace {

TEST(ProjectSymbols, HideThoseOfTheMachine) {
    const SmallProject project("");
    project->GetDataItem()->SetString("CCSymbols", "A;B,x,y;C,2;", true);
    ProjectSymbols symbols(*project);
    std::vector<std::string> names;
    std::string value = "old";
    EXPECT_EQ(symbols.GetSymbolValue(0, "B", &value), kErrNone);
    EXPECT_EQ(value, "x,y");
    EXPECT_EQ(symbols.GetSymbolValue(0, "A", &value), kErrNone);
    EXPECT_EQ(value, "");
    EXPECT_EQ(symbols.SetSymbolValue("D", "4"), kErrNone);
    EXPECT_EQ(symbols.SetSymbolValue("C", "3"), kErrNone);
    EXPECT_NE(symbols.SetSymbolValue("C", "3;E,5"), kErrNone);
    EXPECT_NE(symbols.SetSymbolValue("C,D", "3"), kErrNone);
    std::string text;
    project->GetDataItem()->GetString("CCSymbols", &text);
    EXPECT_EQ(text, "A,;B,x,y;C,3;D,4");
}

TEST(ProjectCfgAccess, KeepsSettingsWithTheItem) {
    const SmallProject project("<Item Name=\"My Computer\" Type=\"My Computer\"/>");
    CProjectCfgAccess settings(project.Find("My Computer")->GetDataItem());
    int32_t number = 7;
    EXPECT_EQ(settings.Read(FourCC("I32 "), std::string("server.tcp.port"), &number), kErrNoSetting);
    EXPECT_EQ(number, 7);
    EXPECT_EQ(settings.Write(FourCC("I32 "), std::string("server.tcp.port"), &number, false), kErrNone);
    number = 0;
    EXPECT_EQ(settings.Read(FourCC("I32 "), std::string("server.tcp.port"), &number), kErrNone);
    EXPECT_EQ(number, 7);
    project.Find("My Computer")->GetDataItem()->SetString("list", "a:bc:", true);
    const AutoDSHandle<> list(DSNewHandle(0));
    EXPECT_EQ(settings.Read(FourCC("CPSt"), std::string("list"), list.Get()), kErrNone);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(*list.Get()), static_cast<size_t>(DSGetHandleSize(list.Get()))),
              std::string("\3\0\0\0\1a\2bc\0", 10));
    uint8_t text[256];
    PStr buffer = text;
    constexpr uint32_t kP255 = 12;  // the short number of the type
    for (const uint32_t type : {FourCC("P255"), kP255}) {
        text[0] = 0;
        EXPECT_EQ(settings.Read(type, std::string("list"), &buffer), kErrNone);
        EXPECT_EQ(PStrToStdString(text), "a:bc:");
        EXPECT_EQ(settings.Write(type, std::string("copy"), &buffer, false), kErrNone);
    }
    EXPECT_EQ(settings.Read(FourCC("PStr"), std::string("copy"), list.Get()), kErrNone);
    EXPECT_EQ(PStrToStdString(*list.Get()), "a:bc:");
    const AutoPath folder(PathRef("/lab/data", PathRefFormatUnix()));
    AutoPath same{PathRef()};
    EXPECT_EQ(settings.Write(FourCC("Path"), std::string("folder"), folder.Get(), false), kErrNone);
    EXPECT_EQ(settings.Read(FourCC("Path"), std::string("folder"), same.Get()), kErrNone);
    EXPECT_EQ(PathRef(same.Get()).ToString(PathRefFormatUnix()), "/lab/data");
    project.Find("My Computer")->GetDataItem()->SetString("list", std::string(256, 'x'), true);
    EXPECT_EQ(settings.Read(FourCC("CPSt"), std::string("list"), list.Get()), kErrBadSettingText);
    // As servers keep who may do what.
    const std::vector<std::string> hosts{"+*.lab", "-guest"};
    std::vector<std::string> read;
    EXPECT_EQ(settings.Write(FourCC("NStV"), std::string("server.tcp.access"), &hosts, false), kErrNone);
    EXPECT_EQ(settings.Read(FourCC("NStV"), std::string("server.tcp.access"), &read), kErrNone);
    EXPECT_EQ(read, hosts);
}

TEST(ProjectFind, MatchesPathsAndNames) {
    const SmallProject project(R"(<Item Name="Read (1).vi" Type="VI" URL="/t/Sensors/Read.vi"/>
        <Item Name="Readout.vi" Type="VI"/>)");
    const struct {
        const char* pattern;
        uint32_t options;
        size_t count;
    } searches[] = {{"read", 0, 2},
                    {"read", CProjectFindCriteria::kMatchesCase, 0},
                    {"Read", CProjectFindCriteria::kWholeWords, 1},
                    {"(1)", 0, 1},
                    {"sensors/", 0, 1},
                    {"^Read.*t", CProjectFindCriteria::kIsExpression, 1},
                    {"(", CProjectFindCriteria::kIsExpression, 0},
                    {"", 0, 0}};
    for (const auto& search : searches) {
        std::vector<QXGuidType> found;
        FindItemsByCriteria(*project, CProjectFindCriteria(search.pattern, search.options), &found);
        EXPECT_EQ(found.size(), search.count) << search.pattern << search.options;
    }
}

TEST(PersistentIDs, AreClaimedByTheItemsThatAreThere) {
    const SmallProject project(R"(<Item Name="x" Type="Variable"/>)");
    const QXGuidType persistent = MakeGuid(1, 2, 3, 4);
    EXPECT_TRUE(QXGuidEqual(project->GetPersistentID(*project.Find("x")), *QXGuidNull()));
    project->SetPersistentID(project.Find("x")->GetGUID(), persistent);
    EXPECT_TRUE(QXGuidEqual(project->GetPersistentID(*project.Find("x")), persistent));
    EXPECT_TRUE(project->RemovePersistentID(project.Find("x")->GetGUID()));
    EXPECT_FALSE(project->RemovePersistentID(project.Find("x")->GetGUID()));
}

}  // namespace
