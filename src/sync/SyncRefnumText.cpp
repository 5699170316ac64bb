/*
 * Builds the text that shows a queue or notifier refnum: its name, if wanted its count, and its
 * number in hex. RefnumToDisplayText asks the status functions and turns their expected errors
 * into texts of their own. The type printer gets there through gNodes, which makes a node for each
 * value, once RegisterSyncRefnumNodes has run.
 */
#include "sync/SyncRefnumText.h"

#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "sync/SyncObjects.h"
#include "tdcore/Above.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdutils/tdprint/TDPrint.h"

namespace {

// These are ids of string resources, counted up from 13000 to 13005, so an entry put in the middle
// shifts all after it.
enum Texts { kNoName = 13000, kNoRefnum, kInvalid, kOfOtherContext, kQueueCount, kNotifierCount };

// Replaces the first %d by hand, so a resource text without one is shown unchanged.
std::string CountText(int32_t id, int32_t count) {
    std::string text = GetAppStrResource(id);
    const size_t at = text.find("%d");
    return at == std::string::npos ? text : text.replace(at, 2, std::to_string(count));
}

class SyncRefnumNode final : public TDP::BaseScalarNode {
public:
    // Refnum and context are taken now, so the node doesn't need data later; memcpy also copes
    // with an unaligned address.
    SyncRefnumNode(const TDImpPtr& type, const void* data) : m_type(type), m_context(GetRefnumConversionContext()) {
        std::memcpy(&m_refnum, data, sizeof m_refnum);
    }
    const TDImpPtr& GetTD() const override { return m_type; }

protected:
    void ComputeText(std::string& text) override {
        // On an error, text keeps what it held before.
        AutoDSHandle<LStrHandle> shown;
        if (!RefnumToDisplayText(m_type, m_refnum, m_context, shown.Var(), true))
            LStrHandleToStdStringAssign(shown.Get(), &text);
    }

private:
    TDImpPtr m_type;
    uint64_t m_context;
    uint32_t m_refnum;
};

class SyncRefnumNodes final : public TDP::NodeCreationFunctor {
    std::unique_ptr<TDP::Node> Create(const TDImpPtr& type, const void* data, const TDPrint&) const override {
        return std::make_unique<SyncRefnumNode>(type, data);
    }
};
const SyncRefnumNodes gNodes;

}  // namespace

MgErr RefnumToDisplayText(const TDImpPtr& type, uint32_t refnum, uint64_t context, LStrHandle* text, bool withCounts) {
    if (!refnum) return StdStringToLStrHandleSafe(GetAppStrResource(kNoRefnum), text);
    int32_t count = 0, countText = kQueueCount;
    // Stays in place for a type of neither kind, which is then shown as invalid.
    MgErr err = kErrBadArg;
    AutoDSHandle<LStrHandle> name;
    if (type.IsQueueRefnum()) {
        err = GetQueueStatus(context, refnum, name.Var(), &count);
    } else if (type.IsNotifierRefnum()) {
        err = GetNotifierStatus(context, refnum, name.Var(), &count);
        countText = kNotifierCount;
    } else {
        DbgMsg(kDWarn) << "New refnum type... need to add support here.";
    }
    std::string shown;
    if (err == kErrBadArg)
        shown = GetAppStrResource(kInvalid);
    else if (err == kErrQueueOfOtherContext || err == kErrNotifierOfOtherContext)
        shown = GetAppStrResource(kOfOtherContext);
    else if (err)
        return err;
    else
        shown = (name && (*name)->cnt
                     ? std::string(reinterpret_cast<char*>((*name)->str), static_cast<size_t>((*name)->cnt))
                     : GetAppStrResource(kNoName)) +
                (withCounts ? CountText(countText, count) : "");
    // Room enough: the prefix, at most eight hex digits and the final zero take 14 bytes. Refnum
    // 26 gives " - 0x1a".
    char value[24];
    snprintf(value, sizeof value, " - 0x%x", refnum);
    return StdStringToLStrHandleSafe(shown + value, text);
}

MgErr RegisterSyncRefnumNodes() {
    TDPrint* printer = TDPrint::GetSingletonInstance();
    if (!printer) return kErrGeneric;
    const MgErr err = printer->RegisterNodeCreationFunctorForRefnumKind(kRefnumNotifier, &gNodes);
    return err ? err : printer->RegisterNodeCreationFunctorForRefnumKind(kRefnumQueue, &gNodes);
}
void UnregisterSyncRefnumNodes() {
    TDPrint* printer = TDPrint::GetSingletonInstance();
    // Unlike in registration, a missing printer is no error here, as there is nothing to remove
    // from.
    if (!printer) return;
    printer->UnregisterNodeCreationFunctorForRefnumKind(kRefnumNotifier);
    printer->UnregisterNodeCreationFunctorForRefnumKind(kRefnumQueue);
}
