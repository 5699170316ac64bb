/*
 * Passes the calls of a program's nodes on to the run-time interface of their variable. A routine
 * finds the interface through the node's info, checks its kind where the call exists only for one
 * kind, looks up the data type in the data space and forwards. A node goes through
 * NewVariableNode, ReserveVariable, its reads and writes, UnreserveVariable and
 * DisposeVariableNode, in this order. No state is kept here: it lives in the node and in the info
 * that it points to.
 */
#include "variable/NodeRoutines.h"

#include "execsupp/ErrorClusters.h"
#include "execsys/DSHeader.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Execution.h"
#include "typedesc/DSTM.h"

namespace zd::variable {

// Kept out of line because RunTimeOf runs on each access and this path is rare. The text needs 19
// of the 24 bytes: 0x, 16 digits and the terminator.
[[gnu::cold, gnu::noinline]] static void ReportUnlinked(const VariableNode* node) {
    char text[24];
    std::snprintf(text, sizeof text, "0x%016llx", static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(node)));
    DbgMsg(kDWarn) << "SharedVariableNode didn't get patched to DS, nodeP=" << text;
}
IVariableRunTimeBase* RunTimeOf(const VariableNode* node) {
    // The report covers a null node and a node without info. A null runTime is passed on without
    // one, so callers must test the answer in any case.
    if (node && node->info) return node->info->runTime;
    ReportUnlinked(node);
    return nullptr;
}

const TDImpPtr& TypeOfNode(DSHeader* dataSpace, uint32_t type) {
    // Without a data space or type map the null type stands in, so callers can pass on a reference
    // without a test.
    return dataSpace && dataSpace->typeMap ? dataSpace->typeMap->Get(type).type : GetNullTDR();
}

// Answers the node's interface if it is of this kind, else null. Programs call the routines for the kind that the
// compiler recorded; with another kind these would call any function.
template <class Interface>
static Interface* InterfaceOf(const VariableNode* node, IVariableRunTimeBase::Kind kind) {
    IVariableRunTimeBase* const runTime = RunTimeOf(node);
    // The test of the kind is what makes the cast valid. A wrong kind gives null just as an
    // unlinked node does, but isn't reported.
    return runTime && runTime->GetKind() == kind ? static_cast<Interface*>(runTime) : nullptr;
}
static IVariableRunTimeProcs* ProcsOf(const VariableNode* node) {
    return InterfaceOf<IVariableRunTimeProcs>(node, IVariableRunTimeBase::kProcedures);
}
static IVariableRunTimeDataPointer* DataPointerOf(const VariableNode* node) {
    return InterfaceOf<IVariableRunTimeDataPointer>(node, IVariableRunTimeBase::kDataPointer);
}

MgErr NewVariableNode(uint32_t direction, uint32_t mode, uint32_t option, const uint64_t* configuration,
                      const RunTimeInfo* info, VariableNode** node) {
    *node = nullptr;
    // Without info the code is kErrNone although there is no node. The null node is reported
    // later, when a routine uses it.
    if (!info) return kErrNone;
    *node = reinterpret_cast<VariableNode*>(DSNewPClr(sizeof(VariableNode)));
    if (!*node) return kErrNoMemory;
    **node = {direction, mode, option, configuration ? *configuration : 0, nullptr, info};
    return kErrNone;
}

MgErr GetVariableDataPtr(const VariableNode* node, void** value) {
    // Looks at the node directly instead of calling DataPointerOf, so an unlinked node gives a
    // null value here without a report.
    const bool isLinked = node && node->info && node->info->runTime->GetKind() == IVariableRunTimeBase::kDataPointer;
    *value = isLinked ? static_cast<IVariableRunTimeDataPointer*>(node->info->runTime)->GetDataPtr(node) : nullptr;
    return kErrNone;
}

MgErr DisposeVariableNode(VariableNode* node) {
    // Frees only the node itself. What Reserve put into node->instance has to be released by
    // UnreserveVariable before, since the pointer to it goes away here.
    return DSDisposePtr(reinterpret_cast<UPtr>(node));
}

MgErr ReserveVariable(DSHeader* dataSpace, uint32_t type, VariableNode* node) {
    IVariableRunTimeBase* const runTime = RunTimeOf(node);
    return runTime ? runTime->Reserve(TypeOfNode(dataSpace, type), dataSpace, node) : kErrGeneric;
}
MgErr UnreserveVariable(DSHeader* dataSpace, uint32_t type, VariableNode* node) {
    IVariableRunTimeBase* const runTime = RunTimeOf(node);
    return runTime ? runTime->Unreserve(TypeOfNode(dataSpace, type), dataSpace, node) : kErrGeneric;
}

void LockVariable(const VariableNode* node) {
    // For variables that are reached by procedures this does nothing, so locking them is allowed
    // and has no effect.
    if (IVariableRunTimeDataPointer* const runTime = DataPointerOf(node)) runTime->LockData(node);
}
void UnlockVariable(const VariableNode* node) {
    if (IVariableRunTimeDataPointer* const runTime = DataPointerOf(node)) runTime->UnlockData(node);
}

MgErr ReadVariable(DSHeader* dataSpace, uint32_t type, VariableNode* node, void* value, ATime128* time,
                   uint32_t* failed, uint64_t passThrough) {
    // Only the fallback below sets *failed here; otherwise the interface has to set it.
    if (IVariableRunTimeProcs* const runTime = ProcsOf(node))
        return runTime->Read(TypeOfNode(dataSpace, type), dataSpace, node, value, time, failed, passThrough);
    *failed = 1;
    return kErrGeneric;
}
MgErr WriteVariable(DSHeader* dataSpace, uint32_t type, VariableNode* node, const void* value, uint32_t* failed,
                    uint64_t passThrough) {
    if (IVariableRunTimeProcs* const runTime = ProcsOf(node))
        return runTime->Write(TypeOfNode(dataSpace, type), dataSpace, node, value, failed, passThrough);
    *failed = 1;
    return kErrGeneric;
}

uint32_t GetVariableErrorText(const VariableNode* node, MgErr error, LStrHandle* text) {
    IVariableRunTimeProcs* const runTime = ProcsOf(node);
    std::string detail;
    // The formatting runs only if the interface supplies a detail, and its code is negated:
    // kErrNone becomes 1, an error becomes 0.
    return runTime && runTime->GetErrorText(node, error, &detail) && !FormatNodeErrorText(node, detail, text);
}

MgErr NewVariableHandler(const VariableNode* node, MagicCookie* handler, QE* element) {
    *handler = 0;
    IVariableRunTimeProcs* const runTime = ProcsOf(node);
    if (!runTime) return kErrGeneric;
    // Occurrence 0 means that the variable doesn't tell about new values; the caller then gets
    // handler 0 with kErrNone. Otherwise the handler keeps the element's address and queues it
    // each time, so the element must stay valid until DisposeVariableHandler.
    if (const MagicCookie occurrence = runTime->GetNewDataNotificationOccurrence(node))
        *handler = AllocOccurHdlr(
            occurrence, [](void* waiting) { EnQRunQ(static_cast<QE*>(waiting)); }, element);
    return kErrNone;
}
MgErr DisposeVariableHandler(MagicCookie handler) {
    // Accepts the 0 that NewVariableHandler gives for variables without an occurrence.
    if (handler) DeallocOccurHdlr(handler);
    return kErrNone;
}

MgErr FormatNodeErrorText(const VariableNode* node, const std::string& text, LStrHandle* out) {
    constexpr int32_t kTexts = 23778, kReading = 2, kWriting = 3;
    // Ensures that info exists, since the URL below is read from it, and reports an unlinked node.
    if (!RunTimeOf(node)) return kErrGeneric;
    std::string format;
    const uint32_t file = MGApp() ? MGApp()->GetAppResFile() : 0;
    // The direction selects the text: a writing node takes number 3 of the list, a reading one
    // number 2.
    if (const MgErr err = RGetIndStringHandle(file, format, kTexts, node->Writes() ? kWriting : kReading)) return err;
    // The first value is the URL stored with the variable, the second the interface's own text,
    // which for network variables is the URL actually used.
    return StdStringToLStrHandleSafe(FillText(format, {*node->info->url, text}), out);
}

}  // namespace zd::variable
