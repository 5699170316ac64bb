// The references of a data space: places where its code expects the addresses of what it calls. When a reference is
// bound, it writes them there, in the program's own data space and in those of its clones.
#pragma once
#include "linker/LinkRef.h"

class DataSpace;
class DSLinkObj;

class DataSpaceLinkRef : public LinkRef {
public:
    DataSpaceLinkRef(const LinkIdentity& identity, LinkObj& refer, std::vector<int32_t> offsets)
        : LinkRef(identity, refer), m_offsets(std::move(offsets)) {}
    bool IsKindOf(uint32_t type) const override { return type == FourCC("DSLR") || LinkRef::IsKindOf(type); }
    const std::vector<int32_t>& GetOffsets() const { return m_offsets; }
    void AddOffsets(const std::vector<int32_t>& offsets);  // known offsets stay
    bool RemoveOffset(int32_t offset);                     // true when that was the last one, and the reference is gone
    // For a clone that is made after the refee was bound, and for one that goes. Calls of VIs are bound when a clone is
    // made.
    static void BindClone(DataSpace& clone);
    static void ReleaseClone(DataSpace& clone);

protected:
    MgErr AfterPatch(LinkObj* old) override;
    bool AffectsRefer() const override { return false; }
    void MergeFrom(LinkRef& other) override;
    DataSpace* GetDataSpace() const;
    // Null, and a report, when the data space has no such place.
    void* PlaceAt(DataSpace& dataSpace, int32_t offset, uint32_t size) const;
    void** SlotAt(DataSpace& dataSpace, int32_t offset) const {
        return static_cast<void**>(PlaceAt(dataSpace, offset, sizeof(void*)));
    }
    // Writes the refee's address. Without a refee the place gets its first value back.
    virtual void PatchOffset(DataSpace& dataSpace, int32_t offset) = 0;
    virtual void ReleaseOffset(DataSpace&, int32_t) {}  // frees what a place owns in a clone that goes

private:
    template <class Visit>
    static void ForEachOffset(DataSpace& clone, Visit visit);
    std::vector<int32_t> m_offsets;
};

// A call of a VI. When the callee gets a clone, the program makes that itself from the data space that it finds here.
class DSToDSLinkRef final : public DataSpaceLinkRef {
public:
    using DataSpaceLinkRef::DataSpaceLinkRef;
    // For a program that learns its callee while it runs: finds the reference or makes a new one, and adds the offset.
    // Null and an error when memory runs out.
    static DSToDSLinkRef* Create(MgErr* err, const LinkIdentity& refee, DSLinkObj& refer, int32_t offset);
    // Calls that keep their values, as they have a clone of their own where other calls share the callee's clones.
    const std::vector<int32_t>& GetCloneOffsets() const { return m_cloneOffsets; }
    void SetCloneOffsets(std::vector<int32_t> offsets) { m_cloneOffsets = std::move(offsets); }
    uint32_t GetType() const override { return FourCC("DSDS"); }
    uint32_t GetRefeeType() const override { return FourCC("VIDS"); }
    bool IsFriendRef() const override { return true; }

private:
    void PatchOffset(DataSpace& dataSpace, int32_t offset) override;
    void MergeFrom(LinkRef& other) override;
    std::vector<int32_t> m_cloneOffsets;
};

// A VI that the program names without calling it; it may call it by reference.
class DSToStaticVILinkRef final : public DataSpaceLinkRef {
public:
    using DataSpaceLinkRef::DataSpaceLinkRef;
    uint32_t GetType() const override { return FourCC("DSSV"); }
    uint32_t GetRefeeType() const override { return FourCC("VIDS"); }
    bool IsFriendRef() const override { return true; }

private:
    void PatchOffset(DataSpace& dataSpace, int32_t offset) override;
};
// Code of an old kind of node that can't run any more. Programs with it can be read, but are broken.
class DSToCINLinkRef final : public DataSpaceLinkRef {
public:
    using DataSpaceLinkRef::DataSpaceLinkRef;
    uint32_t GetType() const override { return FourCC("DSCN"); }
    uint32_t GetRefeeType() const override { return FourCC("QXSB"); }

private:
    void PatchOffset(DataSpace&, int32_t) override {}
};
class DSToCallByRefLinkRef final : public DataSpaceLinkRef {
public:
    DSToCallByRefLinkRef(const LinkIdentity& identity, LinkObj& refer, const std::vector<int32_t>& offsets);
    uint32_t GetType() const override { return FourCC("DSCB"); }
    uint32_t GetRefeeType() const override { return FourCC("BSVI"); }
    bool IsFriendRef() const override { return true; }

private:
    // Writes the reference itself, with or without a refee.
    void PatchOffset(DataSpace& dataSpace, int32_t offset) override;
};
