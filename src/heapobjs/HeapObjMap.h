// Maps UIDs to the objects of a VI's panel. UIDs are small numbers from 1 on that name an object as long as it exists,
// also in files and to remote users. Each clone of a VI has its own map, with the same UIDs for the same objects.
#pragma once
#include <array>
#include <memory>
#include <vector>

#include "mgcore/MgTypes.h"

class BasicObject;
class ObjectHeap;
class VirtualInstrument;

// A sparse array of objects. Pages without objects take no memory, since a file may contain any UID.
class ObjectPages {
public:
    uint32_t Size() const { return m_size; }  // the index behind the last object
    BasicObject* Get(uint32_t i) const {
        return i < m_size && m_pages[i / kPage] ? (*m_pages[i / kPage])[i % kPage] : nullptr;
    }
    bool MakeRoom(uint32_t i);                  // false when memory runs out
    void Set(uint32_t i, BasicObject* object);  // the index must have room, unless the object is null
    MgErr CopyFrom(const ObjectPages& other);
    void Clear();

private:
    static constexpr uint32_t kPage = 512;
    using Page = std::array<BasicObject*, kPage>;
    std::vector<std::unique_ptr<Page>> m_pages;
    uint32_t m_size = 0;
};

class HeapObjVector {
public:
    explicit HeapObjVector(VirtualInstrument* vi) : m_vi(vi) {}

    int32_t Count() const { return int32_t(m_objects.Size()); }  // the highest UID in use
    BasicObject* GetObjID(int32_t uid) const;                    // null when there is none
    // Register an object, and answer its UID, or 0 when memory runs out. If another object has the UID already, that
    // one gets a new one.
    uint32_t AddObject(BasicObject* object);
    uint32_t AddObjectWithID(BasicObject* object, uint32_t uid);
    void RemoveObject(BasicObject* object);
    void RemoveUID(uint32_t uid);
    void RemoveObjectsOfHeap(const ObjectHeap* heap);
    void Clear();
    void TransferUID(BasicObject* object, BasicObject* replacement);  // gives the UID to another object; null frees it
    void ExchangeUIDs(uint32_t a, uint32_t b);
    std::vector<uint32_t> UIDsOfHeap(const ObjectHeap* heap) const;  // from the highest to the lowest
    MgErr CopyFrom(const HeapObjVector& other);
    void Dump() const;  // writes the map to the debug output

    template <class Function>
    void ForEach(const Function& function) const {
        for (uint32_t i = 0; i < m_objects.Size(); i++)
            if (BasicObject* const object = m_objects.Get(i)) function(object);
    }

private:
    static constexpr uint32_t kMaxUID = 1 << 24;
    bool IsValidUID(uint32_t uid) const;
    uint32_t NextFreeUID();
    bool Reserve(uint32_t uid);
    void MoveInClones(uint32_t from, uint32_t to);

    VirtualInstrument* const m_vi;
    ObjectPages m_objects;  // index 0 has UID 1
    uint32_t m_taken = 0;   // all UIDs up to this one are taken
};
