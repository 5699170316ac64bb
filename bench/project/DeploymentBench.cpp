// Deployment of project items.
#include "Bench.h"
#include "libraries/ProjectData.h"
#include "project/DeploymentParts.h"
#include "project/RTProject.h"

namespace {
// An item whose children are set directly. It only points to them; Tree owns all nodes.
struct Node final : CPocoItem {
    using CPocoItem::CPocoItem;
    const std::vector<CPocoItem*>& GetChildren() const override { return below; }
    std::vector<CPocoItem*> below;
};
// A tree in which each node has ten children, as long as there are nodes.
struct Tree {
    explicit Tree(uint32_t count) {
        for (uint32_t i = 0; i < count; i++) nodes.push_back(std::make_unique<Node>(copy));
        // The parent of node i is (i - 1) / 10: nodes 1 to 10 are below node 0, and node 25 is
        // below node 2. Node 0 is the root, from which all others can be reached.
        for (uint32_t i = 1; i < count; i++) nodes[(i - 1) / 10]->below.push_back(nodes[i].get());
    }
    // Declared before the nodes, which are made with it, so that it is destroyed after them.
    CPocoManager copy{CopyFramework(), nullptr, nullptr, std::make_shared<std::vector<CopyExpert>>(), nullptr};
    std::vector<std::unique_ptr<Node>> nodes;
};
}  // namespace

BENCH(FlattenNodes, "the list of 40000 items") {
    // Four times 10000 is as many items as the large tree has, so both sides take equally long if
    // the time grows in proportion to the items.
    const Tree large(40000), small(10000);
    bench.Ours([&] { Keep(FlattenNodes(large.nodes[0].get()).size()); });
    bench.Against("10000 items, four times", [&] {
        for (int32_t i = 0; i < 4; i++) Keep(FlattenNodes(small.nodes[0].get()).size());
    });
}

// Counts the items of a type at all depths below the given one, which isn't counted itself.
static uint32_t CountType(const CProjectDataItem& above, const std::string& type) {
    uint32_t count = 0;
    const CProjectDataItem::List children = above.GetChildren();
    for (const CProjectDataItem::Ref& child : *children) count += (child->GetType() == type) + CountType(*child, type);
    return count;
}

BENCH(FindItemsOfRTProject, "all VIs among 50000 items of a project that is only deployed, once it was searched") {
    const std::shared_ptr<CProjectData> document = NewProjectDocument();
    CProjectDataItem::Ref folder;
    // Every hundredth item is a folder at the root and takes the 99 that follow it. That gives 500
    // folders, 25000 VIs from the odd numbers and 24500 documents.
    for (int32_t i = 0; i < 50000; i++) {
        if (i % 100 == 0)
            document->GetRootItem()->AppendChild(document->CreateItem("Folder", std::to_string(i)), &folder);
        else
            folder->AppendChild(document->CreateItem(i % 2 ? "VI" : "Document", std::to_string(i)));
    }
    const InterfaceRef project(NewComObject<CRTProject>(document, nullptr));
    const auto find = [&] {
        InterfaceRef<IqxEnumProjectItem> found;
        project->FindItemsByType(kItemTypeVI, found.Var());
    };
    // The first search runs outside the measurement, which is about repeated ones.
    find();
    bench.Ours(find);
    // Ours is slower: it makes an item for each VI, which it finds by the element.
    bench.Against("a walk over the elements", [&] { Keep(CountType(*document->GetRootItem(), "VI")); });
}
