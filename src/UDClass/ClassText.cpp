/*
 * Gives the type printer its text for class values: a class name in parentheses. Registration
 * hands the printer a functor for the refnum kind of class instances; the functor makes a node for
 * a value, and the node gets its text from UDClassInstText.
 */
#include "UDClass/ClassText.h"

#include "UDClass/ClassTypes.h"
#include "UDClass/OMUDClassMgr.h"
#include "tdutils/tdprint/TDPrint.h"

std::string UDClassInstText(const TDImpPtr& type, const UDClassInst* inst) {
    const OMUDClassRef declared = OMUDClassMgr::Get() ? FindClassOfType(type) : OMUDClassRef();
    std::string name = "???";
    if (inst && declared) OMUDClassMgr::Get()->ClassToShow(*inst, *declared).Name().ToString(&name);
    return "(" + name + ")";
}

namespace {

class UDClassTDPNode final : public TDP::BaseScalarNode {
public:
    // Holds the instance pointer and no copy, so the value must live until the text is computed.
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
