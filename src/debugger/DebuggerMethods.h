// The methods that change a DebuggerState. Its mirrors on other machines get them, too.
#pragma once
#include <vector>

#include "debugger/PendingNode.h"
#include "remote/RMethod.h"

class DebuggerState;

// The ids of methods, with their numbers. They are sent to other machines: never renumber them. They aren't
// NotificationKinds.
enum DebuggerMethodId : uint32_t {
    kChangeUserBreakPoints = 11,  // node, flags, set
    kChangeDebugState = 12,       // flags, set
    kFire = 13,
    kEnQPendingNode = 14,
    kShowBreakNodeIdx = 15,     // object, whether it is a node
    kStartHilitingMethod = 16,  // the previous node, which isn't sent; node
    kSetTmpBreakPtAtCallerNIdx = 17,
    kSubVICallMethod = 18,         // whether it begins, node, callee
    kSetOpenFPWhenSteppedIn = 19,  // node, whether it is hierarchic
};

class DebuggerMethod : public RMethod {
public:
    using RMethod::RMethod;
    uint32_t TargetKind() const final;
    void Execute(RemoteObj& target) const final;

protected:
    virtual void Run(DebuggerState& state) const = 0;
};

// A method whose data are numbers only; the next two have other data.
class NumbersMethod final : public DebuggerMethod {
public:
    NumbersMethod(DebuggerMethodId id, uint32_t first = 0, uint32_t second = 0, uint32_t third = 0);
    std::shared_ptr<const RMethod> Clone() const override { return std::make_shared<NumbersMethod>(*this); }
    void Flatten(BinDataWriter& out, const RReceiver& receiver) const override;
    bool IsEqual(const RMethod& other) const override;
    void Dump(const char* prefix) const override;

    const uint32_t numbers[3];

private:
    void Run(DebuggerState& state) const override;
};

class FireMethod final : public DebuggerMethod {
public:
    explicit FireMethod(std::vector<int32_t> elements) : DebuggerMethod(kFire, 0), qeIndexes(std::move(elements)) {}
    std::shared_ptr<const RMethod> Clone() const override { return std::make_shared<FireMethod>(*this); }
    void Flatten(BinDataWriter& out, const RReceiver& receiver) const override;
    bool IsEqual(const RMethod& other) const override;
    void Dump(const char* prefix) const override;

    const std::vector<int32_t> qeIndexes;

private:
    void Run(DebuggerState& state) const override;
};

class EnQPendingNodeMethod final : public DebuggerMethod {
public:
    explicit EnQPendingNodeMethod(PendingNodeRef its) : DebuggerMethod(kEnQPendingNode, 0), node(std::move(its)) {}
    std::shared_ptr<const RMethod> Clone() const override { return std::make_shared<EnQPendingNodeMethod>(*this); }
    void Flatten(BinDataWriter& out, const RReceiver& receiver) const override;
    bool IsEqual(const RMethod& other) const override;
    void Dump(const char* prefix) const override;

    const PendingNodeRef node;

private:
    void Run(DebuggerState& state) const override;
};
