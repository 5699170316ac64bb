/*
 * Checks the text that FormatDownloadLogEntry makes of an error: its words and then the item's
 * name on a line of its own, or the bare number when the errors files don't know it.
 */
#include "protocols/RTLog.h"

#include <filesystem>

#include "TempFolder.h"
#include "TestApp.h"
#include "execsupp/qxerrors.h"
#include "mgcore/CoreServices.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"

namespace {

TEST(RTLogTest, ErrorsOfADownloadAreToldInWords) {
    const TestApp app;
    const TempFolder folder;
    // The path and the errors file are in place before the services start, so they can be found
    // whenever the texts are read.
    MGSetAppPath((folder / "app").c_str());
    std::filesystem::create_directories(folder / "errors/English");
    folder.Write("errors/English/Qarnix-errors.txt",
                 "<?XML Version=\"1.0\">\n<zddocument>\n<zdcomment>\n<zdfamily familyname=\"Engine\" "
                 "displayname=\"Engine\">\n</zdcomment>\n<zderror code=\"7\">\nnot found\n</zderror>\n</zddocument>\n");
    EXPECT_EQ(0, StartCoreServices());
    EXPECT_EQ(0, GetQXErrorsService()->Acquire());
    EXPECT_EQ("not found\nMain.vi", FormatDownloadLogEntry({DownloadLogKind::kError, 7, 0, "Main.vi"}));
    EXPECT_EQ("12345", FormatDownloadLogEntry({DownloadLogKind::kError, 12345, 0, {}})) << "it has no text";
    GetQXErrorsService()->Release();
    StopCoreServices();
    MGSetAppPath(nullptr);
}

}  // namespace
