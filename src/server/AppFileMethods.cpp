// What programs ask the application of VIs that lie in files, without loading them.
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "saveload/VIFileInfo.h"
#include "server/AppCalls.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"

using Text = AutoDSHandle<LStrHandle>;

static MgErr GiveText(const AppCall& call, int32_t index, Text& text) {
    std::string words;
    if (text) QXDataPtr{GetStringTDR(), text.Var()}.GetString(&words);
    return call.given.Give(index, words);
}

MgErr GetFileVersion(const AppCall& call) {
    uint32_t version = 0;
    Text text;
    if (!call.given.Has(0) && !call.given.Has(2)) return kErrNone;
    if (MgErr err = ReadSavedVersionAndText(call.given.GetPath(1), &version, text.Var())) return err;
    call.given.Give(2, static_cast<int32_t>(version));
    return GiveText(call, 0, text);
}

// Its description, or the title of its window.
MgErr GetFileText(const AppCall& call) {
    constexpr uint32_t kTitle = 2054;
    if (!call.given.Has(2)) return kErrNone;
    const bool wantsTitle = call.request.id == kTitle;
    uint8_t title[256] = {};
    Text description;
    VIDocumentation wanted;
    if (wantsTitle)
        wanted.title = title;
    else
        wanted.description = description.Var();
    if (MgErr err = ReadVIDocumentation(call.given.GetPath(1), wanted)) return err;
    if (!wantsTitle) return GiveText(call, 2, description);
    return call.given.Give(2, std::string(reinterpret_cast<const char*>(title) + 1, title[0]));
}
MgErr GetFileHelp(const AppCall& call) {
    Text tag, text;
    bool flag = false;
    AutoPath path{PathRef()};
    Path own = path.Get();
    VIDocumentation wanted;
    wanted.helpPath = &own;
    wanted.helpTag = tag.Var();
    wanted.helpText = text.Var();
    wanted.helpFlag = &flag;
    if (MgErr err = ReadVIDocumentation(call.given.GetPath(1), wanted)) return err;
    const QXDataPtr to = call.given.Value(2);
    if (to.data && (!to.type || to.type.IsPath()))
        if (MgErr err = PathRef(own).CopyToPath(static_cast<Path*>(to.data))) return err;
    call.given.Give(5, flag);
    const MgErr err = GiveText(call, 3, tag);
    return err ? err : GiveText(call, 4, text);
}
MgErr GetFileRevision(const AppCall& call) {
    uint32_t revision = 0;
    if (!call.given.Has(2)) return kErrNone;
    const MgErr err = ReadVIRevision(call.given.GetPath(1), &revision);
    if (!err) call.given.Give(2, static_cast<int32_t>(revision));
    return err;
}
