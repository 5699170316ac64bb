// Items of FPGA targets in the graph of what is in memory: the targets themselves, their VIs, inputs and outputs,
// builds. They are known by where they stand in their project, not by a file. For the UI thread.
#pragma once
#include <memory>

#include "linker/ContainerItems.h"

class CProjectItem;

constexpr uint32_t kEIOLink = FourCC("EiLO");  // a kind that all of these are of

// Of a type that has such items its kind, such as "EiFV" for VIs; 0 for others.
uint32_t GetEIOKind(const QXGuidType& type);
// The names of the libraries around the item up to its FPGA target, and its own, each with its type. Empty for a VI or
// a build that stands in no FPGA target.
std::string GetEIOScopeName(const CProjectItem& item);

// The item's link object, which comes and goes with it.
class EIOItemLink {
public:
    static std::shared_ptr<EIOItemLink> Make(CProjectItem& item);  // null for an item that has none
    EIOItemLink() = default;
    ~EIOItemLink();
    EIOItemLink(const EIOItemLink&) = delete;
    EIOItemLink& operator=(const EIOItemLink&) = delete;
    MgErr Update(CProjectItem& item);  // by the names as they are now

private:
    LinkObj* m_object = nullptr;
};
