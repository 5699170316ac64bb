// Adds new members to libraries, with the help of dialogs that are VIs and come with the application.
#include <set>

#include "archives/PseudoPaths.h"
#include "dialogs/Above.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "project/LibraryProjectItem.h"
#include "project/Project.h"
#include "qxrt/Errors.h"
#include "tdcore/SharedTDs.h"
#include "vi/VICallParams.h"

// Adds a number to the name if an item has it already.
static std::string MakeUniqueBelow(CProjectItem& parent, const std::string& name) {
    std::set<std::string> taken;
    for (ProjectItemIterator children(&parent, true); const CProjectItem* const child = children.Next();)
        taken.insert(child->GetName());
    std::string unique = name;
    // Takes the first free number: if "X" and "X (1)" exist, "X" becomes "X (2)". The set is
    // finite, so the loop ends.
    for (uint32_t i = 1; taken.contains(unique); i++) unique = name + " (" + std::to_string(i) + ")";
    return unique;
}

MgErr CProjItemLibrary::NewProperty(std::string* name, PropertyDirection* direction, size_t longestName) {
    constexpr int32_t kTexts = 33451, kNewName = 1;
    const PathRef dialog = CreatePseudoPath(kPseudoResource, "plugins", "xinterface", "New Property Dialog.vi");
    // The project can change while the dialog is open, so the item is checked through this pointer
    // before it is used again.
    const std::shared_ptr<CProjectItem*> life = GetLife();
    AutoDSHandle<LStrHandle> wanted(StdStringToLStrHandle(MakeUniqueBelow(*this, GetAppIndString(kTexts, kNewName)))),
        chosen;
    uint8_t isCancelled = 0;
    // 1 stands for reading and 2 for writing; other values, including this initial 0, give
    // kReadAndWritten.
    uint16_t choice = 0;
    VICallParams params;
    // The texts name the inputs and outputs of the dialog VI and must stay the same as there,
    // including case and punctuation.
    params.Input("Prop Name In", GetStringTDR(), wanted.Var())
        .Output("canceled?", GetBooleanTDR(), &isCancelled)
        .Output("Prop Dir", GetUInt16TDR(), &choice)
        .Output("Prop Name Out", GetStringTDR(), chosen.Var());
    const MgErr err = CallVIByPath(AutoPath(ResolvePseudoPath(dialog, 0)), kCallAsDialog | kCallIsModal, params);
    // An error of the call is passed on. Cancelling and an item that vanished both give
    // kErrCancelled, and name and direction are left as they were.
    if (err || isCancelled || !*life) return err ? err : kErrCancelled;
    *name = MakeUniqueBelow(*this, LStrHandleToStdString(chosen.Get()).substr(0, longestName));
    *direction = choice == 1 ? kRead : choice == 2 ? kWritten : kReadAndWritten;
    return kErrNone;
}

PathRef CProjItemLibrary::GetNewAccessorDialogPath() {
    const PathRef dialog =
        CreatePseudoPath(kPseudoResource, "QXClassLibrary", "NewAccessors", "CLSUIP_NewAccessorDialog.vi");
    const PathRef path = ResolvePseudoPath(dialog, 0);
    // Callers can test the result with IsAPath instead of looking at the disk again.
    return path.Exists() ? path : PathRef();
}
