#include <expat.h>

#include "Bench.h"
#include "appcore/QXMGAppInterface.h"
#include "libraries/ProjectData.h"
#include "libraries/ProjectDataWriter.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathManager.h"
#include "mgcore/ServiceRegistry.h"

static std::string MakeProject() {
    const std::shared_ptr<CProjectData> document = NewProjectDocument();
    document->SetURL("/home/lab/rig.qxproj");
    for (int i = 0; i < 200; i++) {
        const CProjectDataItem::Ref folder = document->CreateItem("Folder", "Folder " + std::to_string(i));
        document->GetRootItem()->AppendChild(folder);
        for (int j = 0; j < 100; j++) {
            const CProjectDataItem::Ref item = document->CreateItem("VI", "Measure " + std::to_string(j) + ".vi");
            item->SetURL("/home/lab/" + folder->GetLabel() + "/" + item->GetLabel());
            item->SetInt("Priority", j, true);
            folder->AppendChild(item);
        }
    }
    std::string text;
    WriteDocument(*document, 0x22308000, &text);
    return text;
}

BENCH(ProjectRead, "a project of 20000 VIs read into a document") {
    MGSetApp(GetQXMGAppInterface());
    Keep(GetPathManagerService()->Acquire());
    static const std::string text = MakeProject();
    bench.Ours([] {
        std::shared_ptr<CProjectData> document;
        LoadDomFromBuffer(PathRef("/home/lab/rig.qxproj", PathRefFormatUnix()), text, &document);
        Keep(document.get());
    });
    // Ours is slower: it gives each element an ID, its full path, and an entry in its parent's list of names; and it
    // releases all of them.
    bench.Against("expat without a document", [] {
        const XML_Parser parser = XML_ParserCreate("utf-8");
        Keep(XML_Parse(parser, text.data(), static_cast<int>(text.size()), XML_TRUE));
        XML_ParserFree(parser);
    });
}
