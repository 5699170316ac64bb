/*
 * Finds help documents and opens them in the way that suits their kind. A document comes as a
 * number in a list or as a path, which FindHelpDocument makes whole against a base path or the
 * help folder. HelpOpenDocument then decides: launcher URLs and PDFs go to the desktop, VIs to the
 * editor and pages to the browser, inside an index page if their folder has one. A path may end in
 * a "#" place, which SplitAnchor takes off before files are looked for.
 */
#include "help/HelpDocuments.h"

#include <algorithm>
#include <cstdio>
#include <fstream>

#include "archives/PseudoPaths.h"
#include "dialogs/Above.h"
#include "editor/Documents.h"
#include "execsys/UIThreadCall.h"
#include "extcode/SystemExec.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Desktop.h"
#include "qxrt/Files.h"
#include "qxrt/Help.h"
#include "windows/LaunchDocuments.h"

namespace {

constexpr std::string_view kLauncher = "zdhelplauncher:";  // URLs that the desktop gives to a program for them

// Changes ASCII letters only, whatever the locale, and leaves the other bytes of a UTF-8 name
// alone.
std::string Lower(std::string text) {
    for (char& c : text)
        if (c >= 'A' && c <= 'Z') c = char(c + 32);
    return text;
}

// Without the place in it, which goes to *anchor with its "#".
PathRef SplitAnchor(const PathRef& document, std::string* anchor) {
    std::string name = document.ElementName();
    const size_t mark = name.rfind('#');
    // A real file is tested first, so "a#b.html" on disk stays whole, while "Strings.html#Tables"
    // gives "Strings.html" and "#Tables".
    if (mark == std::string::npos || document.IsFile()) return document;  // a file's name can have a "#"
    *anchor = name.substr(mark);
    PathRef file = document.Parent();
    return file.AppendName(name.substr(0, mark)) ? document : file;
}

bool EndsWith(std::string name, std::initializer_list<std::string_view> endings) {
    name = Lower(name);
    return std::any_of(endings.begin(), endings.end(), [&](std::string_view one) { return name.ends_with(one); });
}
bool IsPage(const std::string& name) {
    return EndsWith(name, {".html", ".htm"});
}

// The result is a path only if it exists, so callers such as HelpDocumentExists need just ask
// IsAPath.
PathRef InHelpFolder(std::initializer_list<const char*> names) {
    PathRef path = ResolvePseudoPath(CreatePseudoPath(kPseudoHelpDir), 0);
    for (const char* const name : names)
        if (!path.IsAPath() || path.AppendName(name)) return {};
    return path.Exists() ? path : PathRef();
}

std::string UrlOfFile(const PathRef& file) {
    std::string url = "file://";
    for (const char c : file.ToString(PathRefFormatUnix())) {
        const bool isPlain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                             std::string_view("/-._~").find(c) != std::string_view::npos;
        char code[4];
        // The cast matters where char is signed: byte C3 would otherwise be printed as FFFFFFC3
        // and cut short by the buffer. A space becomes %20, and "#" is coded too, so a place must
        // be added after this.
        snprintf(code, sizeof code, "%%%02X", static_cast<unsigned char>(c));
        isPlain ? url += c : url += code;
    }
    return url;
}

// A folder of pages may have one that shows them beside their contents: a file in it names it, or it is the usual one
// of the engine's own books.
PathRef IndexPageFor(const PathRef& document) {
    constexpr size_t kLongestName = 255;
    const PathRef folder = document.Parent();
    constexpr const char* kRunTimeIndex = "rt_index.htm";
    PathRef list = folder;
    if (list.AppendName("index.txt")) return {};
    // Without index.txt, only the engine's own books get an index page, found by their attributes
    // file or by the folder that a listed book lies in.
    if (!list.IsFile()) {
        if (IsHelpBook(folder)) return InHelpFolder({"html", kRunTimeIndex});
        // The run-time list is shorter than this count; for the numbers beyond it GetHelpPath
        // gives an empty path, which is passed over.
        for (const HelpList books : {HelpList::kRunTime, HelpList::kUsual})
            for (int32_t i = 0; i < 102; i++)
                if (const PathRef book = GetHelpPath(i, books);
                    book.IsAPath() && !book.Ordering(folder, PathRef::kExact))
                    return InHelpFolder({"html", books == HelpList::kRunTime ? kRunTimeIndex : "index.htm"});
        return {};
    }
    std::string name(kLongestName, 0);
    std::ifstream file(list.ToString(PathRefFormatUnix()), std::ios::binary);
    file.read(name.data(), kLongestName);
    // A file shorter than the buffer ends the read early, so the count of bytes read sets the
    // length. Only the first line is used.
    name.resize(size_t(file.gcount()));
    name.erase(std::find_if(name.begin(), name.end(), [](char c) { return c == '\r' || c == '\n'; }), name.end());
    if (name.empty()) return {};
    // The name counts from the folder's parent, not from the folder with index.txt in it. A name
    // that isn't relative means no index page.
    PathRef page = folder.Parent();
    const PathRef relative(name, PathRefFormatUnix());
    if (!relative.IsOfRootKind(PathRef::kRelative)) return {};
    page.Append(relative);
    return page.IsFile() ? page : PathRef();
}

MgErr OpenWithDesktop(const std::string& url) {
    SystemCommandResult result;
    constexpr int32_t kLongestStart = 1;
    const std::string command = UnlessItLasts("exec xdg-open " + QuotedForShell(url), kLongestStart);
    // A failure to run the command and a nonzero exit code give the same error.
    return SystemExec({command}, &result) || result.exitCode ? MgErr{kErrBadArg} : MgErr{kErrNone};
}

// Only these places have pages of their own there.
constexpr std::string_view kPlacesWithPages[] = {
    "Types_of_Graphs_and_Charts.html#XY_Graphs",
    "Types_of_Graphs_and_Charts.html#Waveform_Charts",
    "Types_of_Graphs_and_Charts.html#Waveform_Graphs",
    "Types_of_Graphs_and_Charts.html#Intensity_Graphs",
    "Types_of_Graphs_and_Charts.html#Intensity_Charts",
    "Types_of_Graphs_and_Charts.html#Digital_Waveform_Graphs",
    "Types_of_Graphs_and_Charts.html#Mixed_Signal_Graphs",
    "Grouping_Data_with.html#Arrays",
    "Grouping_Data_with.html#Clusters",
    "Grouping_data_with_collections.html#Sets",
    "Grouping_data_with_collections.html#Maps",
    "Strings.html#Tables",
    "Creating_DAQ_App.html#Waveform_Control__and_Digital_Waveform_Control"};

// "Strings.html#Tables" becomes "_strings_tables".
std::string WithTopic(std::string url, std::string topic) {
    // Line breaks and outer blanks go first, as the list is compared with the whole topic.
    std::erase_if(topic, [](char c) { return c == '\n' || c == '\r'; });
    TrimBlanks(&topic);
    const size_t page = topic.find(".html#");
    const bool hasPage =
        std::find(std::begin(kPlacesWithPages), std::end(kPlacesWithPages), topic) != std::end(kPlacesWithPages) ||
        topic.find(".html#parent") != topic.npos || topic.find(".html#instance") != topic.npos;
    // Joins page and place with "_" before the cut below, which would otherwise drop the place:
    // "Strings.html#Lists" ends up as "_strings" only. The search has surely succeeded here, since
    // each accepted form contains ".html#".
    if (hasPage) topic.replace(page, 6, "_");
    topic.resize(std::min({topic.find('#'), topic.find(".html"), topic.size()}));
    if (topic.starts_with("/")) topic.erase(0, 1);
    // The whole URL is put in lower case, not just the topic.
    return Lower(topic.empty() ? url : url + "_" + topic);
}

// A book of the engine's own by its file's name: "qxhelp.chm". Such books are pages of a program that the desktop
// opens.
bool LauncherURLOf(const std::string& name, std::string* url) {
    // With the setting on, "QXHelp.chm" gives the context "qxcore_qxhelp". The URL is written only
    // when the answer is true.
    const std::string book = Lower(name);
    if (!GetSetting("FeatureToggle.Editor.EnableChmToUrlTransformation") || !book.starts_with("qx") ||
        !book.ends_with(".chm"))
        return false;
    *url = "zdhelplauncher://docs/csh?context=qxcore_" + book.substr(0, book.size() - 4);
    return true;
}
// Or a path is such a URL itself, although paths keep only one of its slashes.
bool LauncherURLOf(const PathRef& document, std::string* url) {
    constexpr std::string_view kAsPath = "zdhelplauncher:/docs";
    const std::string text = document.ToString(PathRefFormatUnix());
    // A path that isn't such a URL is judged by its last element, as a book's name.
    if (!text.starts_with(kLauncher)) return LauncherURLOf(document.ElementName(), url);
    *url = text.starts_with(kAsPath) ? "zdhelplauncher://docs" + text.substr(kAsPath.size()) : text;
    return true;
}

}  // namespace

// Numbers count from 0 but the strings from 1, and the list's value is itself the ID of the
// strings. A number out of range, an empty name and a file that isn't there all give an empty
// path.
PathRef GetHelpPath(int32_t number, HelpList list) {
    const int32_t count = list == HelpList::kUsual ? 102 : 2;
    if (number < 0 || number >= count) return {};
    const std::string name = GetAppIndString(int32_t(list), number + 1);
    return name.empty() ? PathRef() : InHelpFolder({"html", name.c_str()});
}
// The mark is a file beside the folder: for a folder "guide.book" it is "guide_attributes.xml". A
// name without a dot is never a book.
bool IsHelpBook(const PathRef& folder) {
    const std::string name = folder.ElementName();
    const size_t dot = name.find('.');
    return dot != name.npos && folder.Parent().Append(name.substr(0, dot) + "_attributes.xml").IsFile();
}
bool HelpDocumentExists(int32_t number) {
    return GetHelpPath(number).IsAPath();
}
// A document that isn't there makes an empty path, for which HelpOpenDocument returns kErrBadArg.
MgErr OpenHelpTopic(int32_t number, const char* topic) {
    return HelpOpenDocument(GetHelpPath(number), topic ? topic : "");
}

// False: there is no such file.
static bool ResolveHelpPath(PathRef* document, const PathRef& base) {
    std::string url;
    if (!document->IsAPath()) return false;
    // Such a URL counts as found, though no file is looked for.
    if (LauncherURLOf(*document, &url)) return true;
    if (GetPseudoPathType(*document) >= 0) {
        *document = ResolvePseudoPath(*document, 0);
    } else if (document->IsOfRootKind(PathRef::kRelative)) {
        // A relative path is taken from the folder of base, so without a base it can't be found.
        if (!base.IsAPath()) return false;
        PathRef whole = base.Parent();
        whole.Append(*document);
        *document = whole;
    }
    std::string anchor;
    // The place stays in *document; it is split off here only to test the file.
    return document->IsFile() || SplitAnchor(*document, &anchor).IsFile();
}

// The topic is a page in a folder of the help folder.
static bool FindPageOfBook(const std::string& book, PathRef* document, std::string* topic) {
    // For the book "guide", the topic "intro.html#start" becomes html/guide/intro.html#start in
    // the help folder. The topic is emptied because the path now holds it, and left in place it
    // would be added to the URL again.
    if (!IsPage(topic->substr(0, topic->find('#')))) return false;
    const PathRef page(*topic, PathRefFormatUnix());
    if (!page.IsOfRootKind(PathRef::kRelative)) return false;
    *document = ResolvePseudoPath(CreatePseudoPath(kPseudoHelpDir, "html", book.c_str()), 0);
    document->Append(page);
    topic->clear();
    return ResolveHelpPath(document, {});
}
bool FindHelpDocument(PathRef* document, std::string* topic, const PathRef& base) {
    // Read first, because ResolveHelpPath can change *document even when it fails, and the second
    // attempt needs the name as it was given.
    const std::string name = document->ElementName();
    return ResolveHelpPath(document, base) || FindPageOfBook(name, document, topic);
}

MgErr HelpOpenDocument(const PathRef& document, const std::string& topic, uint64_t context) {
    if (!document.IsAPath()) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        std::string anchor, launched;
        const PathRef file = SplitAnchor(document, &anchor);
        const std::string name = file.ElementName();
        // Comes before the tests of files, as a launcher URL has none. Both forms are tried, since
        // a "#" at the end would hide the ".chm" of a book.
        if (LauncherURLOf(document, &launched) || LauncherURLOf(file, &launched))
            return OpenWithDesktop(WithTopic(launched, topic));
        if (EndsWith(name, {".vi"})) return PostOpenDocument(file, 0, context);
        if (EndsWith(name, {".pdf"})) return OpenWithDesktop(UrlOfFile(file));
        if (!IsPage(name)) return kErrNotSupported;
        if (!file.IsFile()) return kErrNotFound;
        std::string url = UrlOfFile(file);
        if (const PathRef index = IndexPageFor(file); index.IsAPath()) {
            const std::string whole = UrlOfFile(index);
            // The page is passed to the index relative to the folder they share: for
            // html/book/a.html and html/index.htm the URL ends in "index.htm?book/a.html". The
            // search for the slash starts before the first difference, because that can be a slash
            // itself, as with "rt/a.html" beside "rt_index.htm".
            const auto differs = std::mismatch(url.begin(), url.end(), whole.begin(), whole.end()).first;
            url = whole + "?" + url.substr(url.rfind('/', size_t(differs - url.begin()) - 1) + 1);
        } else if (!topic.empty()) {
            url += "#" + topic;
        }
        // The place from the path goes last in either case; the topic is used only when there is
        // no index page.
        return WWWOpenURLInBrowser((url + anchor).c_str());
    });
}

MgErr OpenHelpPage(const std::string& url, const std::string& topic) {
    // Only launcher URLs take the topic; for others it is left out.
    return url.starts_with(kLauncher) ? OpenWithDesktop(WithTopic(url, topic)) : WWWOpenURLInBrowser(url.c_str());
}

int32_t GetRsrcIDFromName() {
    return 0;
}

MgErr ControlOnlineHelp(Path path, LStrHandle* topic, int32_t command, Path base) {
    constexpr int32_t kCommands = 3;  // all of them open the document at its topic
    constexpr size_t kLongestTopic = 255;
    if (command < 0 || command >= kCommands) return kErrBadArg;
    return CallOnUIThread([&]() -> MgErr {
        return TryMgErr([&]() -> MgErr {
            constexpr int32_t kUsualDocument = 1;
            // Without a path, document 1 of the usual list is opened.
            PathRef document = path ? PathRef(path) : GetHelpPath(kUsualDocument);
            std::string place = topic ? LStrHandleToStdString(*topic) : "";
            place.resize(std::min(place.size(), kLongestTopic));
            // Its answer isn't needed: what wasn't found is reported by HelpOpenDocument, as
            // kErrNotFound for a page that is missing.
            FindHelpDocument(&document, &place, base ? PathRef(base) : PathRef());
            return HelpOpenDocument(document, place);
        });
    });
}
