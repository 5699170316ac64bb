// A project over a document, without the framework for modules, without contexts and without a file:
//
//     SmallProject project(R"(<Item Name="My Computer" Type="My Computer"><Item Name="Main.vi" Type="VI"
//     URL="/t/Main.vi"/>
//                             </Item>)");
//     CProjectItem* const main = project.Find("Main.vi");
#pragma once
#include <gtest/gtest.h>

#include "libraries/ItemTypeNames.h"
#include "project/Project.h"

class SmallProject {
public:
    explicit SmallProject(const std::string& items, const PathRef& file = PathRef()) : m_project(new CProject) {
        // What the module of this machine says of it.
        static const MgErr isNamed = AddItemType("My Computer", kItemTypeThisMachine);
        EXPECT_EQ(isNamed, kErrNone);
        if (!CTypeAttributes::Has(kItemTypeThisMachine, kTypeIsTarget)) {
            const QXGuidType attributes[] = {MakeGuid(0x4FA77805, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
                                             MakeGuid(0x4FA77801, 0x5C83, 0x4BA2, 0xAA76E2EF72969839)};
            CTypeAttributes::AddTypeAttributes(kItemTypeThisMachine, 2, attributes);
        }
        m_project->SetPath(file);
        m_project->InitCProject();
        std::shared_ptr<CProjectData> document;
        const std::string text = "<Project Type=\"Project\" QXVersion=\"22308000\">" + items + "</Project>";
        EXPECT_EQ(LoadDomFromBuffer(file, text, &document), kErrNone);
        EXPECT_EQ(m_project->AttachDocument(document), kErrNone);
        CProjectItem::BuildItemTree(*m_project);
        EXPECT_EQ(m_project->CallAllCreationComplete(), kErrNone);
        m_guid = m_project->GetGUID();
    }
    ~SmallProject() {
        if (IsOpen()) m_project->RemoveProject();
    }
    SmallProject(const SmallProject&) = delete;
    SmallProject& operator=(const SmallProject&) = delete;

    bool IsOpen() const { return FindProjectItemByGUID(m_guid); }
    CProject* operator->() const { return m_project; }
    CProject& operator*() const { return *m_project; }
    CProjectItem* Find(const std::string& name) const { return m_project->FindDescendantByName(name); }

private:
    CProject* const m_project;  // deletes itself
    QXGuidType m_guid;
};
