// Answers requests of the configuration utility and of the assistants for instruments. This engine has no dialogs of
// its own for them.
#include "context/ContextService.h"
#include "context/QXTarget.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Instruments.h"
#include "qxrt/Network.h"
#include "server/References.h"

uint32_t OrvelNewDialog(const uint32_t* vi, uint32_t, void*) {
    if (!vi || !ResolveVIRef(*vi))
        DbgMsg(kDPrintf) << "ResolveVIRef: couldn't find " << (vi ? *vi : 0) << " in cookie jar";
    return 0;
}

uint32_t GetTargetStringForAssistant(char* address) {
    constexpr uint32_t kServesPanels = 2;
    const QXContext* const context = GetMainContext();
    const QXTarget* const target = context ? FindTargetOf(context->GetNumber()) : nullptr;
    uint8_t text[256];
    if (!address || !target || target->GetTargetKind() != kServesPanels || !target->GetIPAddress()) return 0;
    if (!NCIPToStr2(target->GetIPAddress(), text, false)) PToCStr(text, address);
    return 0;
}
