/*
 * Runs a program from the plugins folder, whose file name is the entry of a text list that the
 * enum's value selects, and hands back the number from its result terminal.
 */
#include "editor/PlugIns.h"

#include "context/QXContext.h"
#include "dialogs/Above.h"
#include "linker/LinkIdentity.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Files.h"
#include "server/CallVI.h"
#include "tdcore/SharedTDs.h"
#include "vi/VISet.h"

MgErr RunPlugIn(PlugIn which, int32_t* result) {
    constexpr int32_t kPrograms = 18400, kTerminals = 18401, kResult = 2;
    *result = 0;
    PathRef program;
    const std::string name = GetAppIndString(kPrograms, static_cast<int32_t>(which));
    if (name.empty() || FResDir(&program)) return kErrNoMemory;
    program.Append("plugins").Append(name);
    const QXContext* const context = QXContext::FindByName("ZD.QX.PlugIN");
    // CallVIByPath alone would search for the name in other places, too, and might find a user's program.
    const LinkIdentity identity = LinkIdentity::InitFromPath(AutoPath(program), context ? context->GetNumber() : 0);
    // A program that is already in memory will do even when its file is gone.
    if (FExists(AutoPath(program)) != 1 && !FindVIByIdentity(identity)) return kErrNotFound;
    const VICallParams values =
        VICallParams().Output(GetAppIndString(kTerminals, kResult).c_str(), GetInt32TDR(), result);
    const MgErr err = CallVIByPath(AutoPath(program), 0, values,
                                   context ? QXContextGetThisAppRefnum(context->GetNumber()) : UINT32_MAX);
    // A program that the installation lacks is an ordinary case, so kErrNotFound goes back without
    // a line in the log.
    if (err && err != kErrNotFound) DbgMsg(kDWarn) << program << " can't be called: " << err;
    return err;
}
