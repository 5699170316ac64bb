// The objects of a VI's panel by their UIDs, small numbers from 1 that name an object as long as it exists, also in
// files and to remote users. Clones of a VI have maps of their own, with the same UIDs for the same objects.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class BasicObject;
class ObjectHeap;
class VirtualInstrument;

class HeapObjVector {
public:
    explicit HeapObjVector(VirtualInstrument* vi) : m_vi(vi) {}

    int32_t Count() const { return int32_t(m_objects.size()); }  // the highest UID
    BasicObject* GetObjID(int32_t uid) const;                    // null when there is none
    // Both return the UID, or 0 when memory runs out. An object that has the UID already moves to another one.
    uint32_t AddObject(BasicObject* object);
    uint32_t AddObjectWithID(BasicObject* object, uint32_t uid);
    void RemoveObject(BasicObject* object);
    void RemoveUID(uint32_t uid);
    void RemoveObjectsOfHeap(const ObjectHeap* heap);
    void Clear();
    void TransferUID(BasicObject* object, BasicObject* replacement);  // or, for null, frees it
    void ExchangeUIDs(uint32_t a, uint32_t b);
    std::vector<uint32_t> UIDsOfHeap(const ObjectHeap* heap) const;  // the highest first
    MgErr CopyFrom(const HeapObjVector& other);
    void Dump() const;  // to the debug output

    template <class Function>
    void ForEach(const Function& function) const {
        for (BasicObject* object : m_objects) {
            if (object) function(object);
        }
    }

private:
    static constexpr uint32_t kMaxUID = 1 << 24;
    bool IsValidUID(uint32_t uid) const;
    uint32_t NextFreeUID();
    bool Reserve(uint32_t uid);
    void MoveInClones(uint32_t from, uint32_t to);

    VirtualInstrument* const m_vi;
    std::vector<BasicObject*> m_objects;  // UID 1 first; the last is never null
    uint32_t m_taken = 0;                 // no UID up to this is free
};
