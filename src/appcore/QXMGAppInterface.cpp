/*
 * Answers the managers' questions about the application through one shared object. Most answers
 * are constants; the name, the flags and the number of the text file come from state of this file,
 * which SetApplication and OpenAppResFile fill, so those calls belong before the questions. A
 * request for a text goes from GetAppString through ReadAppString to an entry of a numbered list,
 * and falls back on the caller's default. The state has no lock.
 */
#include "appcore/QXMGAppInterface.h"

#include <cstdio>
#include <cstring>

#include "appcore/Languages.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MGSingleton.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"

static uint32_t gAppResFile;
static char gName[1024] = "qxrt";
static bool gIsTopLevel, gHasPrograms;

// Reads texts that the managers know by numbers of their own. These numbers stand for runs of entries in the
// application's lists.
static MgErr ReadAppString(int32_t index, PStr out) {
    // The runs are laid end to end, so their order and counts fix what each index means; a change
    // in one shifts all that follow. Index 4 passes the first run (4 - 3 = 1) and becomes entry 2
    // of list 502. Index 42 becomes entry 46 of list 503. The counts add up to 88, so 88 and above
    // are bad arguments.
    static constexpr struct {
        int32_t list, entry, count;
    } kRuns[] = {{501, 1, 3},   {502, 1, 2}, {500, 1, 9}, {14400, 1, 1}, {503, 1, 27},
                 {503, 46, 27}, {504, 1, 8}, {505, 1, 1}, {10000, 1, 6}, {11502, 1, 4}};
    if (index < 0) return kErrBadArg;
    for (const auto& run : kRuns) {
        if (index < run.count) {
            const std::string text = GetAppIndString(run.list, run.entry + index);
            // An empty text counts as missing, so that GetAppString puts the default in its place.
            return text.empty() ? MgErr{kErrNotFound} : StdStringToPStrChecked(text, out);
        }
        index -= run.count;
    }
    return kErrBadArg;
}

namespace {

class QXMGAppInterface final : public MGAppInterface {
public:
    ~QXMGAppInterface() override { MGSetApp(nullptr); }
    const char* GetProductName() const override { return "Qarnix"; }
    const char* GetProductPrefix() const override { return "QX"; }
    uint32_t GetAppAPIVersion() const override { return 0x22308000; }
    uint32_t GetAppEditorVersion() const override { return 0x22318008; }
    const char* GetVersionString() const override { return "22.3.1f8"; }
    const char* GetBaseVersionString() const override { return "22.0"; }
    const char* GetVersionYear() const override { return "2022"; }
    const char* GetReleaseYear() const override { return "2022"; }
    bool IsRunTime() const override { return true; }
    bool IsFullFeatureRunTime() const override { return false; }
    bool IsRealTime() const override { return false; }
    bool QueryFlagReserved() const override { return false; }
    bool UsesConfiguredAppPath() const override { return false; }
    char* GetLanguage() override { return m_language; }
    const char* GetEmptyString() override { return ""; }
    MgErr QueryStatusReserved() override { return kErrNotSupported; }

    const char* GetSecondAppName() const override { return ""; }
    const char* GetAppName() const override { return gName; }
    const char* GetAppModDate() const override { return ""; }
    bool IsTopLevel() const override { return gIsTopLevel; }
    bool IsBoundApp() const override { return gHasPrograms; }

    MgErr GetAppString(int32_t index, PStr buffer, ConstPStr defaultText) override {
        const MgErr err = ReadAppString(index, buffer);
        if (!err) return kErrNone;
        // The error is returned even when the default was copied, so a caller can tell the two
        // apart. The length byte doesn't count itself: a default of 5 characters takes 6 bytes.
        buffer[0] = 0;
        if (defaultText) memmove(buffer, defaultText, defaultText[0] + size_t{1});
        return err;
    }
    uint32_t GetAppResFile() override { return gAppResFile; }
    void* GetAppSettingsWord() override { return nullptr; }

    // Nothing waits here: work for the user interface comes as events and tasks (windows/UITasks.h), and connections
    // have threads of their own.
    void SendPendingRTMessages() override {}
    bool HasPendingRTWork() override { return false; }
    void RunUIExecQueue(int32_t) override {}
    int32_t GetUIExecIdleState() override { return 0; }
    bool HasPendingNetworkWork() override { return HasPendingRTWork(); }
    void DoPendingNetworkWork() override { SendPendingRTMessages(); }

private:
    char m_language[32] = "English";
};

}  // namespace

MGAppInterface* GetQXMGAppInterface() {
    return &MGSingleton<QXMGAppInterface>();
}

void SetApplication(const char* name, bool isTopLevel, bool hasPrograms) {
    // A longer name is cut to 1023 bytes, which leaves room for the final zero. The name may be
    // the one from GetAppName(), which lies in this same buffer; memmove allows that.
    const size_t length = strnlen(name, sizeof gName - 1);
    memmove(gName, name, length);
    gName[length] = 0;
    gIsTopLevel = isTopLevel;
    gHasPrograms = hasPrograms;
}

MgErr OpenAppResFile() {
    PathRef path;
    MgErr err = FResDir(&path);
    // Each step runs only if the one before succeeded. TryMgErr gives an exception back as an
    // error code, and path keeps the last value it got, which the message below prints.
    if (!err) err = TryMgErr([&] { path = ChooseLanguage(path, "qxapp.rsc", GetQXMGAppInterface()->GetLanguage()); });
    if (!err) err = ROpenFile(&path, 1, &gAppResFile, nullptr, nullptr);
    if (err) {
        DbgMsg(kDWarn) << "The engine's texts cannot be read: " << err;
        std::fprintf(stderr, "Menus and dialogs have no texts: \"%s\" cannot be read (error %d).\n",
                     path.ToString(PathRefFormatUnix()).c_str(), err);
    }
    return err;
}

void CloseAppResFile() {
    // 0 stands for no open file, so a second call does nothing.
    if (gAppResFile) RCloseFile(gAppResFile);
    gAppResFile = 0;
}
