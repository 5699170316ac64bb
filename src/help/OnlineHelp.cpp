/*
 * Finds the help of a VI and opens it. A search first settles which VI's help counts: its own, or
 * that of a parent class's method with the same name. The settings of that VI then yield a URL or
 * a document, while dialogs lead to a page of one common book. Callers may only ask whether help
 * exists, or pass the filled OnlineHelp on to be opened, where a URL takes precedence over the
 * document.
 */
#include "help/OnlineHelp.h"

#include <algorithm>
#include <vector>

#include "UDClass/UDClassLibrary.h"
#include "dialogs/Above.h"
#include "dialogs/DialogPanel.h"
#include "help/HelpDocuments.h"
#include "linker/LinkRef.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/VIDescription.h"
#include "qxrt/Errors.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

MgErr GetAltHelpTagFromRsc(std::string* tag, int32_t id, HelpTopics kind) {
    // The values of HelpTopics are indexes into this table, so both must keep the same order.
    static constexpr uint32_t kTypes[] = {FourCC("NODH"), FourCC("ERRH"), FourCC("DLGH"), FourCC("NOEG")};
    const uint8_t* text = nullptr;
    uint32_t size = 0;
    RFReader file(MGApp() ? MGApp()->GetAppResFile() : 0);
    const MgErr err = file.GetPtr(kTypes[int32_t(kind)], id, &text, &size);
    if (err) DbgMsg(kDPrintf) << "No object help rsrc ID " << id;
    if (err || !size) return err ? err : MgErr{kErrBadArg};
    // The first byte holds the length of the text. It is capped by what the resource really has: a
    // length of 20 in a resource of 10 bytes gives 9 characters.
    tag->assign(reinterpret_cast<const char*>(text + 1), std::min<size_t>(text[0], size - 1));
    return kErrNone;
}

// One book explains all dialogs of the engine.
static bool FindHelpOfDialog(const VirtualInstrument& vi, OnlineHelp* help) {
    constexpr int32_t kDialogBook = 4;
    const int32_t id = DialogResourceId(vi.GetFPHeap());
    const std::string book = id ? GetAppIndString(int32_t(HelpList::kUsual), kDialogBook + 1) : "";
    if (book.empty()) return false;
    // The result may be ignored: without a topic for this dialog, help->topic stays empty and the
    // book is still found.
    GetAltHelpTagFromRsc(&help->topic, id, HelpTopics::kDialogs);
    help->document = PathRef(book, PathRefFormatUnix());
    return FindHelpDocument(&help->document, &help->topic, {});
}

static bool HasOwnHelp(VirtualInstrument& vi) {
    LoadVIDescription(vi);
    return HasHelp(vi);
}
// A method that has no help of its own is explained by the nearest one that it takes the place of.
static const VirtualInstrument& FindHelpOwner(VirtualInstrument& vi) {
    const UDClassLibrary* const owner = HasOwnHelp(vi) ? nullptr : GetOwningClass(vi);
    // Serves both as the queue of the search and as the list of classes already seen. It holds
    // just a null if the VI has its own help or no class, and then the loop doesn't run.
    std::vector<const UDClassLibrary*> classes{owner};
    for (size_t i = 0; owner && i < classes.size(); i++)
        for (const UDClassLibrary* const parent : classes[i]->GetParents()) {
            // A class reached by two ways is searched once, which also ends the loop if parents
            // form a circle.
            if (std::ranges::find(classes, parent) != classes.end()) continue;
            classes.push_back(parent);
            const LinkRef* const ref = parent->FindMemberVILinkRef(vi.GetMasterVI()->Identity().GetName());
            VirtualInstrument* const method = ref && ref->GetRefee() ? ref->GetRefee()->GetVI() : nullptr;
            if (method && HasOwnHelp(*method)) return *method;
        }
    return vi;
}

bool FindOnlineHelp(VirtualInstrument& user, OnlineHelp* help) {
    // Settings and path both come from the VI that owns the help, so a relative document is looked
    // for beside the parent's method, not beside the user's VI.
    const VirtualInstrument& vi = FindHelpOwner(user);
    const VISettingsRecord& its = vi.Settings();
    *help = {};
    if (vi.GetKind() == kDialogVI) return FindHelpOfDialog(vi, help);
    help->topic = LStrHandleToStdString(its.helpTag.Get());
    if (its.helpFlagB) {
        help->url = LStrHandleToStdString(its.helpDocument.Get());
        return !help->url.empty();
    }
    if (!its.helpPath) return false;
    help->document = PathRef(its.helpPath);
    return FindHelpDocument(&help->document, &help->topic, PathRef(vi.Identity().GetPath()));
}

bool VIHasOnlineHelp(VirtualInstrument& vi) {
    OnlineHelp help;
    return FindOnlineHelp(vi, &help);
}
MgErr OpenHelpOfVI(VirtualInstrument& vi) {
    OnlineHelp help;
    return FindOnlineHelp(vi, &help) ? OpenOnlineHelp(help) : MgErr{kErrNotFound};
}

MgErr OpenOnlineHelp(const OnlineHelp& help) {
    return help.url.empty() ? HelpOpenDocument(help.document, help.topic) : OpenHelpPage(help.url, help.topic);
}
