/*
 * Turns a typed value into text by way of a tree of nodes. CreateNode picks the node for a type,
 * containers make their children on demand, and Unfold opens nodes step by step while the root's
 * length stays within the limit. Each change climbs through TellParent and ChildChanged, so the
 * root knows its new length without a walk through the tree. At the end AppendTo writes what is
 * open; it has to agree with CharCount to the byte.
 */
#include "tdutils/tdprint/TDPrint.h"

#include <deque>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDRefnumImp.h"
#include "tdutils/tdprint/TDPrintDelimiters.h"

namespace TDP {

// A promoted node was already opened by its container, so this step is used up without a change.
// The length stays as it was, and Unfold has no reason to collapse the node.
State Node::Expand() {
    if (!m_promoted) return DoExpand();
    m_promoted = false;
    return GetState();
}
void Node::TellParent(uint32_t before, State stateBefore) {
    if (m_parent) m_parent->ChildChanged(before, CharCount(), stateBefore, GetState());
}
void Node::Promote(Node& child) {
    child.DoExpand();
    child.m_promoted = true;
}

State BaseScalarNode::DoExpand() {
    if (!m_computed) ComputeText(m_text);
    m_computed = true;
    // Length and state have to be read before m_shown changes, as the parent works with the
    // difference. A text "3.5" goes from 0 to 3.
    const uint32_t before = CharCount();
    const State stateBefore = GetState();
    m_shown = true;
    TellParent(before, stateBefore);
    return kFullyShown;
}
void BaseScalarNode::Collapse() {
    const uint32_t before = CharCount();
    const State stateBefore = GetState();
    m_shown = false;
    TellParent(before, stateBefore);
}

namespace {

class UnknownTDRTypeScalarNode final : public BaseScalarNode {
public:
    UnknownTDRTypeScalarNode(const TDImpPtr& type, const void* data, const TDPrint& printer)
        : m_type(type), m_data(data), m_printer(printer) {}
    const TDImpPtr& GetTD() const override { return m_type; }

private:
    void ComputeText(std::string& text) override {
        if (!m_printer.GetUnknownTDRHandler().Append(m_type, m_data, text)) return;
        text.clear();
        TDPrint::GetDefaultUnknownTDRHandler().Append(m_type, m_data, text);
    }
    const TDImpPtr m_type;
    const void* const m_data;
    const TDPrint& m_printer;
};

class BooleanNode final : public BaseScalarNode {
public:
    BooleanNode(const TDImpPtr& type, const void* data, const TDPrint& printer)
        : m_type(type), m_data(data), m_printer(printer) {}
    const TDImpPtr& GetTD() const override { return m_type; }
    // Has to come before the node first opens, because ComputeText runs once and its text is kept.
    // ArrayNode calls it right after making the child.
    void UseShortForm() override { m_short = true; }

private:
    void ComputeText(std::string& text) override {
        const TDPrint::BooleanTexts& texts = m_printer.GetBooleanTexts();
        if (*static_cast<const uint8_t*>(m_data))
            text = m_short ? texts.trueShort : texts.trueText;
        else
            text = m_short ? texts.falseShort : texts.falseText;
    }
    const TDImpPtr m_type;
    const void* const m_data;
    const TDPrint& m_printer;
    bool m_short = false;
};

class FixedPointScalarNode final : public BaseScalarNode {
public:
    FixedPointScalarNode(const TDImpPtr& type, const void* data, const TDPrint& printer)
        : m_type(type), m_data(data), m_printer(printer) {}
    const TDImpPtr& GetTD() const override { return m_type; }

private:
    void ComputeText(std::string& text) override {
        // The handler gets the number as a floating-point value, with the type of GetFloatExtTDR
        // instead of m_type.
        const QXLocalValue value(GetFloatExtTDR());
        m_type.CopyDataConvert(value.type, m_data, value.data);
        m_printer.GetUnknownTDRHandler().Append(value.type, value.data, text);
    }
    const TDImpPtr m_type;
    const void* const m_data;
    const TDPrint& m_printer;
};

// The base of arrays and clusters. Children open in their order, so that the visible ones come first.
class ContainerNode : public Node {
public:
    void Collapse() override { SetState(m_state == kFullyShown ? kPartlyShown : kHidden); }
    State GetState() const override { return m_state; }
    const TDImpPtr& GetTD() const override { return m_type; }

    uint32_t CharCount() const override {
        if (m_state == kHidden) return 0;
        const auto length = [](std::string_view text) { return static_cast<uint32_t>(text.size()); };
        const uint32_t brackets = length(m_delimiters.opening) + length(m_delimiters.closing);
        if (m_state == kPartlyShown) return brackets + length(m_delimiters.notShown);
        // The "..." counts as an item and takes a separator too. With 3 elements and only "1"
        // shown, the brackets make 2, the text 1, the dots 3 and one separator 2: 8, as in "[1,
        // ...]". Without items, the test for 0 keeps the subtraction from wrapping.
        const size_t items = m_shown + (m_shown < m_total);
        return brackets + m_shownChars + (m_shown < m_total ? length(m_delimiters.notShown) : 0) +
               static_cast<uint32_t>(items ? items - 1 : 0) * length(m_delimiters.separator);
    }
    void AppendTo(std::string& text) const override {
        if (m_state == kHidden) return;
        text += m_delimiters.opening;
        bool first = true;
        const auto separate = [&] {
            if (!first) text += m_delimiters.separator;
            first = false;
        };
        // Unfold opens children in their order, so the first hidden one ends the list. A partly
        // shown container skips even children that are open.
        for (const auto& child : m_children) {
            if (m_state != kFullyShown || child->GetState() == kHidden) break;
            separate();
            child->AppendTo(text);
        }
        if (m_state == kPartlyShown || m_shown < m_total) {
            separate();
            text += m_delimiters.notShown;
        }
        text += m_delimiters.closing;
    }
    // Makes the missing nodes up to the index and no more. The vector may move its pointers as it
    // grows, but the nodes stay in place, so Unfold can hold on to them.
    Node* Child(size_t index) override {
        while (m_children.size() <= index && m_children.size() < m_total) {
            m_children.push_back(MakeChild(m_children.size()));
            Adopt(*m_children.back());
        }
        return index < m_children.size() ? m_children[index].get() : nullptr;
    }

protected:
    ContainerNode(const TDImpPtr& type, size_t total, const TDPrintDelimiters& delimiters, const TDPrint& printer)
        : m_type(type), m_printer(printer), m_total(total), m_delimiters(delimiters) {}
    virtual std::unique_ptr<Node> MakeChild(size_t index) = 0;
    State DoExpand() override {
        SetState(m_state == kHidden ? kPartlyShown : kFullyShown);
        return m_state;
    }

    const TDImpPtr m_type;
    const TDPrint& m_printer;

private:
    void SetState(State state) {
        if (state == m_state) return;
        // The old length is read before the first child opens, and m_state changes afterwards.
        // Until then ChildChanged adds up the child's length without telling the parent, which so
        // hears of both changes as one.
        const uint32_t before = CharCount();
        const State stateBefore = m_state;
        if (state == kFullyShown)  // a container opens together with its first child
            if (Node* first = Child(0))
                if (first->GetState() == kHidden) Promote(*first);
        m_state = state;
        TellParent(before, stateBefore);
    }
    void ChildChanged(uint32_t before, uint32_t after, State stateBefore, State stateAfter) override {
        // The old length has to be taken before the sums change. The differences rely on unsigned
        // wrapping: when a child shrinks from 5 to 2, the sum still ends up 3 lower. States decide
        // what counts as shown, since an open child may have an empty text.
        const uint32_t total = CharCount();
        m_shownChars += after - before;
        m_shown += (stateAfter != kHidden) - (stateBefore != kHidden);
        if (m_state == kFullyShown) TellParent(total, m_state);
    }

    const size_t m_total;  // the number of elements
    size_t m_shown = 0;
    uint32_t m_shownChars = 0;
    State m_state = kHidden;
    const TDPrintDelimiters& m_delimiters;
    std::vector<std::unique_ptr<Node>> m_children;  // only the children that were asked for
};

class ArrayNode final : public ContainerNode {
public:
    ArrayNode(const TDImpPtr& type, const void* data, const TDPrint& printer)
        : ArrayNode(QXDataPtr{type, const_cast<void*>(data)}, printer) {}

private:
    ArrayNode(const QXDataPtr& array, const TDPrint& printer)
        : ContainerNode(array.type, static_cast<size_t>(array.ArrayElementCount()), kArrayDelimiters, printer),
          m_array(array) {}
    std::unique_ptr<Node> MakeChild(size_t index) override {
        const QXDataPtr element = m_array.Element(static_cast<int32_t>(index));
        std::unique_ptr<Node> child = m_printer.CreateNode(element.type, element.data);
        child->UseShortForm();
        return child;
    }
    const QXDataPtr m_array;
};

// An element of a cluster: "0 => 3.5" at first, and with its name in a later step.
class ContentOfClusterNode final : public Node {
public:
    ContentOfClusterNode(size_t position, std::unique_ptr<Node> value)
        : m_position(std::to_string(position)), m_value(std::move(value)) {
        Adopt(*m_value);
    }
    void Collapse() override {
        if (m_named)
            Name(false);
        else
            m_value->Collapse();
    }
    State GetState() const override { return Reported(m_value->GetState()); }
    uint32_t CharCount() const override { return Labelled(m_value->CharCount(), m_value->GetState()); }
    void AppendTo(std::string& text) const override {
        if (m_value->GetState() == kHidden) return;
        text += Label();
        text += kClusterLabelDelimiter;
        m_value->AppendTo(text);
    }
    const TDImpPtr& GetTD() const override { return m_value->GetTD(); }
    Node* Child(size_t index) override { return m_value->Child(index); }

private:
    // The value opens completely before its name appears. For a longer array named "gain" the
    // steps are "0 => [...]", "0 => [1, ...]" and "gain => [1, ...]".
    State DoExpand() override {
        if (m_value->GetState() != kFullyShown) return Reported(m_value->Expand());
        Name(true);
        return kFullyShown;
    }
    void Name(bool named) {
        const uint32_t before = CharCount();
        const State stateBefore = GetState();
        m_named = named;
        TellParent(before, stateBefore);
    }
    // The value has changed already, so its old length and state come from the parameters. When
    // "3.5" opens at position 0, the parent hears of 0 before and 1 + 4 + 3 = 8 now.
    void ChildChanged(uint32_t before, uint32_t, State stateBefore, State) override {
        TellParent(Labelled(before, stateBefore), Reported(stateBefore));
    }
    // Reports an open value as kPartlyShown until its name is shown. That brings the node back for
    // another step in Unfold, and holds back its children until then.
    State Reported(State state) const { return state == kFullyShown && !m_named ? kPartlyShown : state; }
    uint32_t Labelled(uint32_t count, State state) const {
        return state == kHidden ? 0 : count + static_cast<uint32_t>(Label().size() + kClusterLabelDelimiter.size());
    }
    std::string_view Label() const {
        if (!m_named) return m_position;
        // The name is a Pascal string, with its length in the first byte.
        ConstPStr name = m_value->GetTD().GetName();
        return {reinterpret_cast<const char*>(name + 1), name[0]};
    }

    const std::string m_position;
    const std::unique_ptr<Node> m_value;
    bool m_named = false;
};

class ClusterNode final : public ContainerNode {
public:
    ClusterNode(const TDImpPtr& type, const void* data, const TDPrint& printer)
        : ContainerNode(type, type.NumElts(), kClusterDelimiters, printer), m_data(data) {}

private:
    std::unique_ptr<Node> MakeChild(size_t index) override {
        const auto i = static_cast<uint32_t>(index);
        const auto* element = static_cast<const uint8_t*>(m_data) + m_type.EltOffset(i);
        return std::make_unique<ContentOfClusterNode>(index, m_printer.CreateNode(GetEltTDR(m_type, i), element));
    }
    const void* const m_data;
};

template <class T>
const NodeCreationFunctor* Creates() {
    static const struct final : NodeCreationFunctor {
        std::unique_ptr<Node> Create(const TDImpPtr& type, const void* data, const TDPrint& printer) const override {
            return std::make_unique<T>(type, data, printer);
        }
    } functor;
    return &functor;
}

// Opens the nodes step by step, level by level, until the next step wouldn't fit.
void Unfold(Node& root, uint32_t maximum) {
    struct Range {  // the children of a node, from an index on
        Node* node;
        size_t next;
    };
    std::deque<Node*> again{&root};  // nodes of this level with steps left
    std::deque<Range> level, below;
    // Within a level, new children get their first step before a waiting node gets its next one.
    // The level below has to wait until both lists are used up.
    for (;;) {
        Node* node = nullptr;
        while (!node && !level.empty()) {
            node = level.front().node->Child(level.front().next++);
            if (!node) level.pop_front();
        }
        if (!node && !again.empty()) {
            node = again.front();
            again.pop_front();
        }
        if (!node) {
            if (below.empty()) return;
            level.swap(below);
            continue;
        }
        const State state = node->Expand();
        // The first step that goes too far is undone and ends the work. With elements that print
        // as 1, 2 and 3 and a maximum of 8, "[...]" takes 5 and "[1, ...]" takes 8; "[1, 2, ...]"
        // would take 11. If even the root's first step doesn't fit, the text is empty.
        if (root.CharCount() > maximum) {
            node->Collapse();
            return;
        }
        if (state != kFullyShown)
            again.push_back(node);
        else if (node->Child(0))
            below.push_back({node, 0});
    }
}

}  // namespace
}  // namespace TDP

using namespace TDP;

static TDPrint* gPrinter;

TDPrint::TDPrint() {
    // Registration doesn't replace entries, so these five codes keep their nodes. Types without an
    // entry go to the handler for unknown types.
    m_byTypeCode = {{kTCArray, Creates<ArrayNode>()},
                    {kTCSubArray, Creates<ArrayNode>()},
                    {kTCCluster, Creates<ClusterNode>()},
                    {kTCBoolean, Creates<BooleanNode>()},
                    {kTCFixedPoint, Creates<FixedPointScalarNode>()}};
}

MgErr TDPrint::CreateSingletonInstance() {
    if (gPrinter) {
        DbgMsg(kDWarnInternal) << "Duplicate or mismatched calls to TDPrint::CreateSingletonInstance";
        return kErrBadArg;
    }
    gPrinter = new TDPrint;
    return kErrNone;
}
TDPrint* TDPrint::GetSingletonInstance() {
    if (!gPrinter)
        DbgMsg(kDDump)
            << "TDPrint::GetSingletonInstance called without valid call to CreateSingletonInstance(), returning NULL";
    return gPrinter;
}
MgErr TDPrint::DisposeSingletonInstance() {
    if (!gPrinter) {
        DbgMsg(kDWarnInternal) << "Duplicate or mismatched calls to TDPrint::DisposeSingletonInstance";
        return kErrBadArg;
    }
    // Nodes keep a reference to the printer, and conversions use it without a lock, so both have
    // to be finished by now.
    delete gPrinter;
    gPrinter = nullptr;
    return kErrNone;
}

MgErr TDPrint::RegisterNodeCreationFunctorForTypeCode(int16_t typeCode, const NodeCreationFunctor* functor) {
    return m_byTypeCode.emplace(typeCode, functor).second ? kErrNone : kErrBadArg;
}
MgErr TDPrint::RegisterNodeCreationFunctorForRefnumKind(int16_t kind, const NodeCreationFunctor* functor) {
    return m_byRefnumKind.emplace(kind, functor).second ? kErrNone : kErrBadArg;
}
MgErr TDPrint::UnregisterNodeCreationFunctorForRefnumKind(int16_t kind) {
    return m_byRefnumKind.erase(kind) ? kErrNone : kErrBadArg;
}

const AppendTDRDescribedDataToStringFunctor& TDPrint::GetDefaultUnknownTDRHandler() {
    static const struct final : AppendTDRDescribedDataToStringFunctor {
        MgErr Append(const TDImpPtr&, const void*, std::string& text) const override {
            text += "<??" "?>";
            return kErrNone;
        }
    } handler;
    return handler;
}
const AppendTDRDescribedDataToStringFunctor& TDPrint::GetUnknownTDRHandler() const {
    return m_handler ? *m_handler : GetDefaultUnknownTDRHandler();
}

// Refnums are looked up by kind and other types by type code, so an entry for a type code doesn't
// affect refnums. The nodes of this file keep the data pointer without copying the value, which
// therefore has to outlive them.
std::unique_ptr<Node> TDPrint::CreateNode(const TDImpPtr& type, const void* data) const {
    const bool isRefnum = type.IsRefnum();
    const auto& functors = isRefnum ? m_byRefnumKind : m_byTypeCode;
    const auto found = functors.find(
        static_cast<int16_t>(isRefnum ? static_cast<const TDRefnumImp&>(*type).RefnumKind() : type.TypeCode()));
    return (found == functors.end() ? Creates<UnknownTDRTypeScalarNode>() : found->second)->Create(type, data, *this);
}

MgErr TDPrint::ConvertToString(const TDImpPtr& type, const void* data, std::string* text, uint32_t maximum) const {
    if (!text) return kErrBadArg;
    return TryMgErr([&] {
        const std::unique_ptr<Node> root = CreateNode(type, data);
        Unfold(*root, maximum);
        // The old text is kept until here, so an exception in Unfold leaves it as it was. The
        // maximum counts bytes, not the characters of a multibyte text.
        text->clear();
        text->reserve(root->CharCount());
        root->AppendTo(*text);
        // Registered nodes may bring their own CharCount and AppendTo; if the two disagree, the
        // limit was checked against a wrong length.
        if (text->size() != root->CharCount())
            DbgMsg(kDWarnInternal)
                << "TDPrint::ConvertToString: TDR's generated string does not match anticipated size.";
    });
}
