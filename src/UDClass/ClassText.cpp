#include "UDClass/ClassText.h"

#include "UDClass/ClassTypes.h"
#include "UDClass/OMUDClassMgr.h"
#include "tdutils/tdprint/TDPrint.h"

std::string UDClassInstText(const TDImpPtr& type, const UDClassInst* inst) {
    const OMUDClassRef declared = OMUDClassMgr::Get() ? FindClassOfType(type) : OMUDClassRef();
    const OMUDClass* shown = inst ? declared.Get() : nullptr;
    std::vector<const OMUDClass*> below;  // the type's class, the value's own first
    if (shown)
        for (const OMUDClass* at = &ClassOf(*inst); at && at->IsDescendantOf(*shown); at = at->GetParentClass())
            below.push_back(at);
    for (; !below.empty() && shown->IsNameShownInProbes(); below.pop_back()) shown = below.back();
    return "(" + (shown ? shown->Identity().GetDisplayString() : "???") + ")";
}

namespace {

class UDClassTDPNode final : public TDP::BaseScalarNode {
public:
    UDClassTDPNode(const TDImpPtr& type, const void* data)
        : m_type(type), m_inst(data ? *static_cast<UDClassInst* const*>(data) : nullptr) {}
    const TDImpPtr& GetTD() const override { return m_type; }

protected:
    void ComputeText(std::string& text) override { text = UDClassInstText(m_type, m_inst); }

private:
    const TDImpPtr m_type;
    const UDClassInst* const m_inst;
};

class UDClassNodeCreationFunctor final : public TDP::NodeCreationFunctor {
    std::unique_ptr<TDP::Node> Create(const TDImpPtr& type, const void* data, const TDPrint&) const override {
        return std::make_unique<UDClassTDPNode>(type, data);
    }
};
const UDClassNodeCreationFunctor gNodes;

}  // namespace

MgErr RegisterUDClassNodes() {
    TDPrint* const printer = TDPrint::GetSingletonInstance();
    return printer ? printer->RegisterNodeCreationFunctorForRefnumKind(kRefnumUDClassInst, &gNodes) : kErrGeneric;
}
void UnregisterUDClassNodes() {
    if (TDPrint* const printer = TDPrint::GetSingletonInstance())
        printer->UnregisterNodeCreationFunctorForRefnumKind(kRefnumUDClassInst);
}
