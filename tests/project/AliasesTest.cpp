#include "project/Aliases.h"

#include <fstream>
#include <sstream>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "IO/Above.h"
#include "IO/TagVariants.h"
#include "TempFolder.h"
#include "Texts.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Instruments.h"

class AliasesTest : public ConfigTest {
protected:
    AliasesTest() { CleanupTagSupport(); }  // of the tests before
    ~AliasesTest() override { CleanupTagSupport(); }
    PathRef File(const std::string& name) const { return PathRef(folder / name, PathRefFormatUnix()); }
    void UseFile(const std::string& name) {
        const std::string path = folder / name;
        EXPECT_EQ(0, Config().Write(FourCC("NStr"), std::string("AliasFilePath"), &path, true));
    }
    std::string Saved(MachineAliasFile& aliases) {
        aliases.Save(File("saved.aliases"));
        std::stringstream text;
        text << std::ifstream(folder / "saved.aliases").rdbuf();
        return text.str();
    }
};

TEST_F(AliasesTest, NamesStandInAFileThatPeopleCanRead) {
    MachineAliasFile aliases;
    EXPECT_EQ(0, aliases.SetAddress("rig1", "10.0.0.7"));
    EXPECT_EQ(0, aliases.SetAddress("old", "gone"));
    EXPECT_EQ(0, aliases.SetAddress("old", ""));
    for (const char* name : {"a]b", "a=b", ";a", "[a", "a\nb", ""}) EXPECT_EQ(1, aliases.SetAddress(name, "x")) << name;
    EXPECT_EQ(1, aliases.SetAddress("rig2", "x\n[rig3]\nrig3 = y"));
    const std::string longName(77, 'n');  // there is no line for it
    EXPECT_EQ(1, aliases.SetAddress(longName, "x"));
    EXPECT_EQ(0, aliases.SetAddress(longName, ""));
    EXPECT_EQ("[rig1]\nrig1 = 10.0.0.7\n", Saved(aliases));
    for (const size_t size : {67, 70, 76}) {
        MachineAliasFile one;
        for (const size_t length : {1, 7, 8, 200}) {
            one.SetAddress(std::string(size, 'n'), std::string(length, 'a'));
            EXPECT_NO_THROW(Saved(one)) << size << " " << length;
        }
        EXPECT_EQ(0, one.SetAddress(std::string(size, 'n'), "a"));
    }
    Saved(aliases);

    MachineAliasFile again(File("saved.aliases"));
    LongText address;
    EXPECT_EQ(0, again.Resolve(LongText("rig1").Get(), address.Var()));
    EXPECT_EQ("10.0.0.7", address.Str());
    EXPECT_EQ(1, again.Resolve(LongText("other").Get(), address.Var()));
    EXPECT_EQ("other", address.Str());
    EXPECT_NO_THROW(MachineAliasFile{File("none.aliases")});
    EXPECT_THROW(again.Save(File("no folder/x")), std::exception);
}

TEST_F(AliasesTest, TheFileLiesBesideTheProgram) {
    const char* const cases[][2] = {{"/opt/app/myapp", "/opt/app/myapp.aliases"},
                                    {"/usr/lib/libengine.so.22.3", "/usr/lib/libengine.aliases"},
                                    {"/data/x.y.exe", "/data/x.y.aliases"},
                                    {"/home/a.b/proj", "/home/a.b/proj.aliases"},
                                    {"/data/resolver.socket.bin", "/data/resolver.aliases"}};
    for (const auto& [program, expected] : cases) {
        PathRef path;
        EXPECT_EQ(0, MakeAliasFilePath(PathRef(program, PathRefFormatUnix()), &path));
        EXPECT_EQ(expected, path.ToString(PathRefFormatUnix()));
    }
}

TEST_F(AliasesTest, TheProcessKnowsItsMachines) {
    std::ofstream(folder / "lab.aliases") << "[rig1]\nrig1 = 10.0.0.7\n[Rig2]\nRig2 = rig.example\n";
    UseFile("lab.aliases");
    EXPECT_EQ("rig.example", ResolveMachineAlias(0, "rig2"));
    EXPECT_EQ("10.9.9.9", ResolveMachineAlias(0, "10.9.9.9"));

    NameProvider* const provider = GetMachineAliasNameProvider(0);
    ASSERT_NE(nullptr, provider);
    TagNames names;
    EXPECT_EQ(0, provider->GetIOControlNames({}, 0, &names));
    ASSERT_EQ(2, names.Count());
    EXPECT_EQ("Rig2", StrOf((*names.names)->elt[1]));
    LStrArrayHandle addresses = nullptr;
    EXPECT_EQ(0, provider->GetIOControlAttributes({}, LongText("rig1").Get(), &addresses));
    EXPECT_EQ("10.0.0.7", StrOf((*addresses)->elt[0]));
    EXPECT_EQ(1, provider->GetIOControlAttributes({}, LongText("nobody").Get(), &addresses));
    EXPECT_EQ(nullptr, addresses);
}

TEST_F(AliasesTest, ADamagedFileStopsNobody) {
    std::ofstream(folder / "wide.aliases") << std::string("\xFF\xFE[\0r\0]\0", 8);
    DebugCapture messages;
    EXPECT_THROW(MachineAliasFile{File("wide.aliases")}, QXExcept);
    UseFile("wide.aliases");
    EXPECT_EQ("rig1", ResolveMachineAlias(0, "rig1"));
    EXPECT_TRUE(messages.Has(kDWarnInternal, "Failed to load alias file " + folder / "wide.aliases"));
}
