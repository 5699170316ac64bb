#include "project/ChildValidation.h"

#include "SmallProject.h"

namespace {

constexpr char kItems[] = R"(<Item Name="My Computer" Type="My Computer">
    <Item Name="F" Type="Folder"><Item Name="G" Type="Folder"/></Item>
    <Item Name="C.qxclass" Type="QXClass" URL="/t/C.qxclass"><Item Name="C.ctl" Type="Class Private Data"/>
        <Item Name="In" Type="Folder"/></Item>
    <Item Name="L.qxlib" Type="Library" URL="/t/L.qxlib"><Item Name="m.vi" Type="VI" URL="/t/m.vi"/></Item>
    <Item Name="a.vi" Type="VI" URL="/t/a.vi"/><Item Name="" Type="VI"/>
    <Item Name="Dependencies" Type="Dependencies"/><Item Name="Build Specifications" Type="Build"/></Item>)";

TEST(ChildValidation, RefusesItemsInWrongPlaces) {
    const SmallProject project(kItems, PathRef("/t/p.qxproj", PathRefFormatUnix()));
    const struct {
        const char* parent;
        QXGuidType type;
        const char* path;
        ChildRefusal answer;
    } cases[] = {
        {"F", kItemTypeVI, "/t/b.vi", kChildAllowed},
        {"F", kItemTypeVI, "/t/a.vi", kChildFileIsUsed},
        {"F", kItemTypeDocument, "/t/p.qxproj", kChildFileIsUsed},
        {"F", kItemTypeTargetFolder, "", kChildRefused},
        {"F", kItemTypeProject, "", kChildRefused},
        {"L.qxlib", kItemTypeVI, "/u/m.vi", kChildIsInLibrary},
        {"L.qxlib", kItemTypePackedLibrary, "/t/x.qxlibp", kPackedLibraryInLibrary},
        {"In", kItemTypeLibrary, "/t/x.qxlib", kLibraryInClass},
        {"In", kItemTypeVI, "/u/C.ctl", kChildIsClassData},
        {"Dependencies", kItemTypeDAzav, "/t/x.qxsc", kChildRefused},
    };
    for (const auto& one : cases) {
        const PathRef path = *one.path ? PathRef(one.path, PathRefFormatUnix()) : PathRef();
        CProjectItem* const parent = project.Find(one.parent);
        ASSERT_TRUE(parent) << one.parent;
        EXPECT_EQ(ValidateNewChild(*parent, one.type, path.IsAPath() ? path.ElementName() : "n", path), one.answer)
            << one.parent << " " << one.path;
    }
    CProjectItem* const target = project.Find("My Computer");
    EXPECT_EQ(ValidateNewChild(*target, kItemTypeFolder, "F", PathRef()), kChildExists);
    EXPECT_EQ(ValidateNewChild(*target, kItemTypeFolder, "", PathRef()), kChildRefused);
    EXPECT_EQ(ValidateNewChild(*target, kItemTypeVI, "x.vi", PathRef("/t/y.vi", PathRefFormatUnix())), kChildRefused);
    EXPECT_EQ(ValidateNewChild(*target, kItemTypeVI, "new.vi", PathRef()), kChildWithoutFile);
    EXPECT_TRUE(IsChildPlacementRefused(*project, kItemTypeVI));
    EXPECT_FALSE(IsChildPlacementRefused(*project, kItemTypeTargetFolder));
    EXPECT_TRUE(IsChildPlacementRefused(*project.Find("a.vi"), kItemTypeVariable));
}

TEST(ChildValidation, ChecksTheTreeThatAFileHas) {
    const SmallProject project(kItems);
    const auto check = [](const auto& self, CProjectItem& parent) -> void {
        for (ProjectItemIterator children(&parent, true); CProjectItem* const child = children.Next();) {
            EXPECT_EQ(ValidateChild(parent, *child, 0), kChildAllowed) << child->GetName();
            self(self, *child);
        }
    };
    check(check, *project);
    CProjectItem *const folder = project.Find("F"), *const inner = project.Find("G");
    EXPECT_EQ(ValidateChild(*inner, *folder, kChildIsPlaced), kChildRefused) << "below itself";
    EXPECT_EQ(ValidateChild(*project.Find("My Computer"), *folder, kChildIsPlaced | kChildIsCopied), kChildRefused);
    EXPECT_EQ(ValidateChild(*project.Find("In"), *project.Find("L.qxlib"), kChildIsPlaced), kLibraryInClass);
    EXPECT_EQ(ValidateChild(*folder, *project.Find("Dependencies"), kChildIsPlaced), kChildRefused);
}

}  // namespace
