// The references of a data space: where its code expects the addresses of what it calls. Being bound writes them there,
// in the program's own data space and in those of its clones.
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
    void AddOffsets(const std::vector<int32_t>& offsets);  // what is there already stays
    bool RemoveOffset(int32_t offset);                     // true when that was the last one, and the reference is gone
    // A clone that came after the refee, and one that goes. The calls of VIs are bound when it is made.
    static void BindClone(DataSpace& clone);
    static void ReleaseClone(DataSpace& clone);

protected:
    MgErr AfterPatch(LinkObj* old) override;
    bool AffectsRefer() const override { return false; }
    void MergeFrom(LinkRef& other) override;
    DataSpace* GetDataSpace() const;
    // Null, and a report, where there can be none.
    void* PlaceAt(DataSpace& dataSpace, int32_t offset, uint32_t size) const;
    void** SlotAt(DataSpace& dataSpace, int32_t offset) const {
        return static_cast<void**>(PlaceAt(dataSpace, offset, sizeof(void*)));
    }
    // Without a refee the place becomes as it was.
    virtual void PatchOffset(DataSpace& dataSpace, int32_t offset) = 0;
    virtual void ReleaseOffset(DataSpace&, int32_t) {}  // what a place owns in a clone that goes

private:
    template <class Visit>
    static void ForEachOffset(DataSpace& clone, Visit visit);
    std::vector<int32_t> m_offsets;
};

// A call. Where the program gives its callee a clone, it does that itself, from the data space that it finds here.
class DSToDSLinkRef final : public DataSpaceLinkRef {
public:
    using DataSpaceLinkRef::DataSpaceLinkRef;
    // For a program that gets its callee while it runs: the reference that there is, or a new one, with the offset.
    // Null and an error when memory runs out.
    static DSToDSLinkRef* Create(MgErr* err, const LinkIdentity& refee, DSLinkObj& refer, int32_t offset);
    // Of calls that have a clone of their own where others share the callee's clones: their values stay.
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

// A VI that the program names without calling it, and one that it may call by reference.
class DSToStaticVILinkRef final : public DataSpaceLinkRef {
public:
    using DataSpaceLinkRef::DataSpaceLinkRef;
    uint32_t GetType() const override { return FourCC("DSSV"); }
    uint32_t GetRefeeType() const override { return FourCC("VIDS"); }
    bool IsFriendRef() const override { return true; }

private:
    void PatchOffset(DataSpace& dataSpace, int32_t offset) override;
};
// Code of an old kind of node, which nothing runs any more: the program is read, and broken.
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
    void PatchOffset(DataSpace& dataSpace, int32_t offset) override;  // the reference itself, with or without a refee
};
