// Asks the user what to do with an archive whose changes cannot be written back to it.
#include "archives/Above.h"
#include "debugger/ErrorTools.h"
#include "dialogs/Alerts.h"
#include "dialogs/FileDialog.h"
#include "mgcore/ResourceManager.h"
#include "windows/PostWork.h"

namespace {

// file is where the changed archive lies now, archive is where it should have gone, and why is the
// error that prevented this.
struct Rescued {
    PathRef file, archive;
    MgErr why;
};

constexpr int32_t kTexts = 14549, kNotWritten = 1, kPrompt = 2, kStaysThere = 3;

// Reports the last error, asks for a folder and tries to move the file there, until a move
// succeeds or the folder dialog returns an error, as it does on cancel. Then the user is told
// where the file stays.
void SaveElsewhere(const Rescued& rescued) {
    MgErr err = rescued.why;
    PathRef folder;
    do {
        ErrDialogStd(err, GetPathMessage(kTexts, kNotWritten, rescued.archive));
        FileDialogRequest request;
        request.options = kChoosesFolders | kChangesFolder | kMakesFolders | kMustExist;
        request.prompt = GetAppIndString(kTexts, kPrompt);
        request.start = PathRef(rescued.archive).Parent();
        request.opensOverOthers = true;
        if (FileDialogSinglePath(request, &folder)) {
            PathMessageAlertStd(kTexts, kStaysThere, rescued.file, true, {}, {}, 1);
            return;
        }
        // The moved file takes the archive's name, not the one it was rescued under.
        err = FMove(AutoPath(rescued.file), AutoPath(folder.Append(rescued.archive.ElementName())));
    } while (err);
}

}  // namespace

void OfferRescuedArchive(const PathRef& rescued, const PathRef& archive, MgErr why) {
    if (gDebugSwitches.unattended) return;
    // The work runs later, so it keeps copies of the paths.
    PostWork([its = Rescued{rescued, archive, why}] { SaveElsewhere(its); });
}
