// The linker's objects for a VI, its data space and its heaps. The data space and the heaps have references of their
// own, but they come and go with the VI.
#pragma once
#include "linker/LinkObj.h"

class DataSpace;

// Kinds of link objects, with their numbers in files. kAnyVILink stands for all kinds of VIs.
constexpr uint32_t kAnyVILink = FourCC("BSVI"), kVILink = FourCC("QXIN"), kControlLink = FourCC("QXCC"),
                   kPolymorphicVILink = FourCC("POLY"), kDataSpaceLink = FourCC("VIDS"), kHeapLink = FourCC("HEAP"),
                   kPanelLink = FourCC("FPHP");

class VILinkObj final : public LinkObj {
public:
    // The VI keeps a pointer to this object, and the destructor clears it.
    VILinkObj(VirtualInstrument& vi, uint32_t type, const LinkIdentity& identity);

    uint32_t GetType() const override { return m_type; }
    bool IsKindOf(uint32_t type) const override { return type == kAnyVILink || LinkObj::IsKindOf(type); }
    VirtualInstrument* GetVI() const override { return &m_vi; }
    bool MatchesIdentity(const LinkIdentity& identity, bool anyContext) const override;

private:
    ~VILinkObj() override;
    bool FindOwnErrors() override;
    void BadStateChanged() override;  // a bad VI can't run

    VirtualInstrument& m_vi;
    const uint32_t m_type;
};

class DSLinkObj final : public LinkObj {
public:
    DSLinkObj(DataSpace& dataSpace, const LinkIdentity& identity);

    uint32_t GetType() const override { return kDataSpaceLink; }
    VirtualInstrument* GetVI() const override;
    DataSpace& GetDataSpace() const { return m_dataSpace; }

private:
    DataSpace& m_dataSpace;
};

class HeapLinkObj final : public LinkObj {
public:
    HeapLinkObj(VirtualInstrument& vi, uint32_t kind, const LinkIdentity& identity);

    uint32_t GetType() const override { return m_kind; }  // the kind of the heap, such as kPanelLink
    bool IsKindOf(uint32_t type) const override { return type == kHeapLink || LinkObj::IsKindOf(type); }
    VirtualInstrument* GetVI() const override { return &m_vi; }

private:
    VirtualInstrument& m_vi;
    const uint32_t m_kind;
};

// These make a link object for an item that is being loaded. It belongs to the linker until Remove. Error kErrBadArg
// when the identity has one already.
VILinkObj* CreateVILinkObj(MgErr* err, VirtualInstrument& vi, uint32_t type, const LinkIdentity& identity,
                           LoadState* load);
DSLinkObj* CreateDSLinkObj(MgErr* err, DataSpace& dataSpace, const LinkIdentity& identity, LoadState* load);
HeapLinkObj* CreateHeapLinkObj(MgErr* err, VirtualInstrument& vi, uint32_t kind, const LinkIdentity& identity,
                               LoadState* load);

DSLinkObj* FindDSLinkObj(const DataSpace& dataSpace);  // null when it has none
HeapLinkObj* FindHeapLinkObj(const VirtualInstrument& vi, uint32_t kind);
// The VI that the object stands for, or is a part of; null for none.
VirtualInstrument* GetLinkObjVI(const LinkObj* object);
std::vector<LinkObj*> ListLinkObjsOf(const VirtualInstrument& vi);
void RemoveLinkObjsOf(VirtualInstrument& vi);  // call it before the VI or its data space goes
