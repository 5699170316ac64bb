// Prints a value of any type as one line of text with at most a given number of characters. Containers open level by
// level as far as there is room, so that a long array doesn't use up the room of its neighbours. The time that this
// takes depends on the length of the text, not on the number of elements.
//
// The printer is set up while the engine starts, and removed while it stops; conversions may run on several threads.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tdcore/TDImpPtr.h"

class TDPrint;

namespace TDP {

enum State : uint32_t { kHidden = 0, kPartlyShown = 1, kFullyShown = 2 };  // kFullyShown: the children may open now

// The text of one value. It is opened and closed in steps, and its length is always known.
class Node {
public:
    virtual ~Node() = default;
    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;

    State Expand();            // answers the new state
    virtual void Collapse() = 0;  // undoes the last Expand
    virtual State GetState() const = 0;
    virtual uint32_t CharCount() const = 0;
    virtual void AppendTo(std::string& text) const = 0;
    virtual const TDImpPtr& GetTD() const = 0;
    virtual Node* Child(size_t) { return nullptr; }  // made when first asked for; null after the last child
    virtual void UseShortForm() {}                   // for values in arrays

protected:
    Node() = default;
    virtual State DoExpand() = 0;
    void TellParent(uint32_t before, State stateBefore);  // call it after a change of the length or the state
    virtual void ChildChanged(uint32_t /*before*/, uint32_t /*after*/, State /*stateBefore*/, State /*stateAfter*/) {}
    void Adopt(Node& child) { child.m_parent = this; }
    void Promote(Node& child);  // shows the child now; its next step then changes nothing

private:
    Node* m_parent = nullptr;
    bool m_promoted = false;
};

// A value without parts. Refnums and numbers that print in their own way derive from this.
class BaseScalarNode : public Node {
public:
    void Collapse() override;
    State GetState() const override { return m_shown ? kFullyShown : kHidden; }
    uint32_t CharCount() const override { return m_shown ? static_cast<uint32_t>(m_text.size()) : 0; }
    void AppendTo(std::string& text) const override {
        if (m_shown) text += m_text;
    }

protected:
    virtual void ComputeText(std::string& text) = 0;  // called once, when the text is first needed
    State DoExpand() override;

private:
    std::string m_text;
    bool m_computed = false, m_shown = false;
};

class NodeCreationFunctor {
public:
    virtual std::unique_ptr<Node> Create(const TDImpPtr& type, const void* data, const TDPrint& printer) const = 0;

protected:
    ~NodeCreationFunctor() = default;
};

// Prints values for which the printer has no node.
class AppendTDRDescribedDataToStringFunctor {
public:
    virtual MgErr Append(const TDImpPtr& type, const void* data, std::string& text) const = 0;

protected:
    ~AppendTDRDescribedDataToStringFunctor() = default;
};

}  // namespace TDP

class TDPrint {
public:
    static MgErr CreateSingletonInstance();  // kErrBadArg: there is one already
    static TDPrint* GetSingletonInstance();
    static MgErr DisposeSingletonInstance();

    MgErr ConvertToString(const TDImpPtr& type, const void* data, std::string* text, uint32_t maximum) const;
    std::unique_ptr<TDP::Node> CreateNode(const TDImpPtr& type, const void* data) const;

    // kErrBadArg: the code or kind has a functor already, or has none to remove; otherwise 0. Functors are borrowed.
    MgErr RegisterNodeCreationFunctorForTypeCode(int16_t typeCode, const TDP::NodeCreationFunctor* functor);
    MgErr RegisterNodeCreationFunctorForRefnumKind(int16_t kind, const TDP::NodeCreationFunctor* functor);
    MgErr UnregisterNodeCreationFunctorForRefnumKind(int16_t kind);
    void SetUnknownTDRHandler(const TDP::AppendTDRDescribedDataToStringFunctor* handler) { m_handler = handler; }
    void ClearUnknownTDRHandler() { m_handler = nullptr; }
    const TDP::AppendTDRDescribedDataToStringFunctor& GetUnknownTDRHandler() const;
    static const TDP::AppendTDRDescribedDataToStringFunctor& GetDefaultUnknownTDRHandler();  // prints "<???>"

    struct BooleanTexts {
        std::string trueText, falseText, trueShort, falseShort;  // trueShort and falseShort are for arrays
    };
    void SetBooleanTexts(BooleanTexts texts) { m_booleans = std::move(texts); }
    const BooleanTexts& GetBooleanTexts() const { return m_booleans; }

private:
    TDPrint();
    std::map<int16_t, const TDP::NodeCreationFunctor*> m_byTypeCode, m_byRefnumKind;
    const TDP::AppendTDRDescribedDataToStringFunctor* m_handler = nullptr;
    BooleanTexts m_booleans;
};
