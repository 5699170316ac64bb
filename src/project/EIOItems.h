// Items of FPGA targets in the graph of what is in memory: the targets themselves, their VIs, inputs and outputs,
// builds. They are known by where they stand in their project, not by a file. For the UI thread.
#pragma once
#include <memory>

#include "linker/ContainerItems.h"

class CProjectItem;

constexpr uint32_t kEIOLink = FourCC("EiLO");  // every link object of such an item is also of this kind

// The kind of link object for items of a type, such as "EiFV" for VIs; 0 for types that have none.
uint32_t GetEIOKind(const QXGuidType& type);
// The item's name and type, after those of the libraries around it up to its FPGA target. Empty for a VI or a build
// outside of FPGA targets.
std::string GetEIOScopeName(const CProjectItem& item);

// Owns the item's link object: makes it, and removes it together with the item.
class EIOItemLink {
public:
    static std::shared_ptr<EIOItemLink> Make(CProjectItem& item);  // null for an item that has none
    EIOItemLink() = default;
    ~EIOItemLink();
    EIOItemLink(const EIOItemLink&) = delete;
    EIOItemLink& operator=(const EIOItemLink&) = delete;
    MgErr Update(CProjectItem& item);  // gives the object the item's present name

private:
    LinkObj* m_object = nullptr;
};
