#include <memory>
#include <unordered_map>

#include "Bench.h"
#include "TempFolder.h"
#include "appcore/QXMGAppInterface.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/LibraryLoading.h"
#include "libraries/ProjectData.h"
#include "libraries/QXLibrary.h"
#include "linker/ManyVIs.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathManager.h"
#include "mgcore/ServiceRegistry.h"

namespace {

std::string Items(int count) {
    std::string items;
    for (int i = 0; i < count; i++) {
        const std::string name = "Measure " + std::to_string(i) + ".vi";
        items += "\t<Item Name=\"" + name + "\" Type=\"VI\" URL=\"../" + name + "\"/>\n";
    }
    return items;
}
std::string Library(const std::string& items, const std::string& around = {}) {
    std::string text = "<?xml version='1.0' encoding='UTF-8'?>\n<Library QXVersion=\"22308000\">\n";
    if (!around.empty())
        text += "<Property Name=\"ZD.Lib.ContainingLib\" Type=\"Str\">" + around +
                "</Property><Property Name=\"ZD.Lib.ContainingLibPath\" Type=\"Str\">../" +
                around.substr(around.rfind(':') + 1) + "</Property>";
    return text + items + "</Library>";
}
LinkIdentity At(const TempFolder& folder, const char* file, const char* names, uint64_t context) {
    QualifiedName name;
    name.SetFromString(names);
    return LinkIdentity::Intern(name, context, AutoPath(PathRef(folder / file, PathRefFormatUnix())));
}
QXLibrary* Load(const LinkIdentity& identity) {
    LoadState load(identity, kLoadSearchesNot);
    MgErr err = kErrNone;
    return LoadQXLibraryFile(&err, identity, load);
}

void LoadOf(Bench& bench, int count) {
    MGSetApp(GetQXMGAppInterface());
    Keep(GetPathManagerService()->Acquire());
    const auto folder = std::make_shared<TempFolder>();
    const std::string text = Library(Items(count));
    folder->Write("Lab.qxlib", text);
    bench.Ours([=] {
        Keep(Load(At(*folder, "Lab.qxlib", "Lab.qxlib", 1)));
        CloseUnusedLibraries();
    });
    // Ours is slower: it gives each member its full path, an entry in the table of identities, and entries in the lists
    // of the library; and it reads the file.
    bench.Against("its document alone", [=] {
        std::shared_ptr<CProjectData> document;
        LoadDomFromBuffer(PathRef(*folder / "Lab.qxlib", PathRefFormatUnix()), text, &document);
        Keep(document.get());
    });
}

}  // namespace

BENCH(LoadLibrary, "a library that lists 10000 VIs, against reading its document") {
    LoadOf(bench, 10000);
}
BENCH(LoadLargeLibrary, "the same with 40000") {
    LoadOf(bench, 40000);
}

BENCH(MemberAccess, "who may use 10000 members, three libraries deep, against a map of their names") {
    constexpr int kMembers = 10000;
    MGSetApp(GetQXMGAppInterface());
    Keep(GetPathManagerService()->Acquire());
    const auto many = std::make_shared<ManyVIs>();
    const auto folder = std::make_shared<TempFolder>();
    const auto inner = [](const char* name) {
        return "<Item Name=\"" + std::string(name) + "\" Type=\"Library\" URL=\"../" + name + "\"/>";
    };
    folder->Write("A.qxlib", Library(inner("B.qxlib")));
    folder->Write("B.qxlib", Library(inner("C.qxlib"), "A.qxlib"));
    folder->Write("C.qxlib", Library(Items(kMembers), "A.qxlib:B.qxlib"));
    const LinkIdentity library = At(*folder, "C.qxlib", "A.qxlib:B.qxlib:C.qxlib", many->Context());
    Keep(Load(library));
    auto names = std::make_shared<std::unordered_map<std::string, int>>();
    for (int i = 0; i < kMembers; i++) {
        const std::string name = "A.qxlib:B.qxlib:C.qxlib:Measure " + std::to_string(i) + ".vi";
        const VirtualInstrument* const vi = many->Add(name);
        (new MemberToLibraryRef(library, *vi->linkObj, kVIToLibrary))->Load(nullptr);
        names->emplace(name, i);
    }
    const VirtualInstrument* const stranger = many->Add("Stranger.vi");
    bench.Ours([=] {
        for (int i = 0; i < kMembers; i++) Keep(IsVIAccessDenied(stranger, *many->vis[size_t(i)]));
    });
    bench.Against("unordered_map", [=] {
        for (int i = 0; i < kMembers; i++)
            Keep(names->find(many->vis[size_t(i)]->Identity().GetDisplayString())->second);
    });
}
