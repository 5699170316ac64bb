// The tree behind all paths: one element for each distinct path, shared by everybody who holds it.
//
//     [absolute] ── usr ─┬─ lib        "/usr/lib" is the element lib
//                        └─ (empty)    an up-level step
//
// An element lives as long as a path, a child, or the store (for the roots and the standard locations) refers to it.
// Its name, parent and depth never change, so whoever holds a reference reads them without a lock. Children, cached
// items, slots and locations belong to the one lock of the tree.
#pragma once
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "mgcore/PathRef.h"
#include "mgcore/ThMutex.h"

extern ThMutex gPathTreeMutex;  // null while the tree doesn't exist

// A value that is kept for a path until it expires. The order of the virtual functions is fixed.
class PathRef::CachedItem {
public:
    static constexpr uint32_t kForever = 0x7FFFFFFF;  // a lifetime without an end; others are in milliseconds

    virtual bool IsKindOf(const char* className) const;
    virtual ~CachedItem() = default;
    virtual bool IsExpired() const;
    virtual bool FlushOnInvalidate() const { return m_flushOnInvalidate; }
    virtual void SetLifetime(uint32_t ms);
    virtual size_t SizeEstimate() const { return sizeof *this; }
    virtual uint32_t RemainingTime() const;

protected:
    explicit CachedItem(bool flushOnInvalidate) : m_flushOnInvalidate(flushOnInvalidate) {}

private:
    int64_t m_expiry = 0;  // a time of MonotonicMs(), since an item may be kept for months
    bool m_forever = false;
    bool m_flushOnInvalidate;
};

class CachedBool final : public PathRef::CachedItem {  // an answer of the file system
public:
    CachedBool(uint32_t lifetimeMs, bool value) : CachedItem(true) { Set(lifetimeMs, value); }
    bool IsKindOf(const char* className) const override;
    void Set(uint32_t lifetimeMs, bool value) {
        SetLifetime(lifetimeMs);
        m_value = value;
    }
    bool Get() const { return m_value; }

private:
    bool m_value;
};

class CachedPathString final : public PathRef::CachedItem {  // a text made from the path alone
public:
    CachedPathString(uint32_t lifetimeMs, std::string value) : CachedItem(false) { Set(lifetimeMs, std::move(value)); }
    bool IsKindOf(const char* className) const override;
    size_t SizeEstimate() const override { return sizeof *this + m_value.capacity(); }
    void Set(uint32_t lifetimeMs, std::string value) {
        SetLifetime(lifetimeMs);
        m_value = std::move(value);
    }
    const std::string& Get() const { return m_value; }

private:
    std::string m_value;
};

enum PathCacheFlush : uint32_t {
    kFlushAll = 0,
    kFlushInvalidated = 1,  // expired items, and answers of the file system
    kFlushExpired = 2,
    kFlushTree = 3,  // all items, also those of the descendants
    kFlushForced = 4,
};

class PathItemElement {
public:
    PathItemElement() = default;
    ~PathItemElement();
    PathItemElement(const PathItemElement&) = delete;
    PathItemElement& operator=(const PathItemElement&) = delete;

    const std::string& Name() const { return m_name; }  // empty for an up-level step
    PathItemElement* Parent() const { return m_parent; }
    PathItemElement* Root() const { return m_root; }
    uint32_t Depth() const { return m_depth; }
    bool IsInUse() const { return __atomic_load_n(&m_inUse, __ATOMIC_RELAXED); }
    uint32_t Count() const { return __atomic_load_n(&m_count, __ATOMIC_ACQUIRE); }
    // The element above this one at that depth, which must not be larger than its own.
    const PathItemElement* Ancestor(uint32_t depth) const;

    // The text in Unix syntax, which is needed most. Null until it has been made; then it is as constant as the name.
    const std::string* UnixText() const { return __atomic_load_n(&m_unixText, __ATOMIC_ACQUIRE); }
    void KeepUnixText(const std::string& text);

    void Retain() { __atomic_fetch_add(&m_count, 1, __ATOMIC_RELAXED); }
    void Release();  // does nothing after the tree has ended

    // Call the functions below with the lock.
    void ReleaseLocked();
    enum CacheDirection { kUpwards = 0, kThisOnly = 1, kDownwards = 2 };
    // Finds the first element with an item under the key. Null when that item has expired, or is of another class.
    PathRef::CachedItem* FindCachedLocked(const char* key, const char* className, CacheDirection direction = kThisOnly,
                                          const PathItemElement** holder = nullptr) const;
    MgErr SetCachedLocked(const char* key, std::unique_ptr<PathRef::CachedItem> item);
    size_t FlushCacheLocked(PathCacheFlush mode);  // answers the number of freed bytes
    bool IsSaneLocked();
    double MemoryShareLocked() const;  // the memory for each of the element's references

private:
    friend class PathItemStorage;
    friend class PathItemWalk;
    using Cache = std::map<std::string, std::unique_ptr<PathRef::CachedItem>, std::less<>>;

    // The child still belongs to the tree.
    PathItemElement* FindChildLocked(std::string_view name, uint32_t hash) const;
    const PathItemElement* FindHolderLocked(std::string_view key, CacheDirection direction) const;
    void AddChildLocked(PathItemElement* child);
    void RemoveChildLocked(PathItemElement* child);
    template <class Visit>
    void ForEachChildLocked(Visit visit) const;
    bool IsSaneAloneLocked();

    std::string m_name;
    PathItemElement* m_parent = nullptr;  // for a free slot: the next free one
    uint32_t m_count = 0;                 // atomic; becomes 0 only under the lock
    uint32_t m_inUse = 0;
    bool m_childrenChecked = false;
    uint32_t m_hash = 0;  // the hash of the name
    // Lists of the children, chosen by the hashes of their names: a single one, or an array of a power of two.
    PathItemElement* m_onlyList = nullptr;
    PathItemElement** m_lists = &m_onlyList;
    uint32_t m_listMask = 0;
    uint32_t m_childCount = 0;
    PathItemElement* m_sibling = nullptr;  // the next one in the parent's list
    std::unique_ptr<Cache> m_cache;
    const std::string* m_unixText = nullptr;  // owned; atomic
    PathItemElement* m_root = nullptr;
    uint32_t m_depth = 0;
};

// The elements of a path from its first name to its last. The path must not change meanwhile.
class PathComponents {
public:
    explicit PathComponents(const PathItemElement* last);
    PathComponents(const PathComponents&) = delete;
    PathComponents& operator=(const PathComponents&) = delete;
    uint32_t size() const { return m_size; }
    const PathItemElement* const* begin() const { return m_first; }
    const PathItemElement* const* end() const { return m_first + m_size; }
    const std::string& operator[](uint32_t index) const { return m_first[index]->Name(); }

private:
    const uint32_t m_size;
    const PathItemElement* m_few[32];
    std::unique_ptr<const PathItemElement*[]> m_many;
    const PathItemElement** m_first;
};

// Walks through the tree name by name, holding the lock all the time, by the rules of PathRef::Append.
class PathItemWalk {
public:
    // Start must stay valid.
    explicit PathItemWalk(PathItemElement* start) : m_lock(gPathTreeMutex), m_element(start) {}
    ~PathItemWalk() {
        if (m_owned) m_element->ReleaseLocked();
    }
    MgErr Append(std::string_view name);
    PathItemElement* Take();  // answers the present element, with a reference for the caller

private:
    void MoveTo(PathItemElement* found);

    ThMutexScope m_lock;
    PathItemElement* m_element;
    bool m_owned = false;  // false: something that outlives the walk refers to the element
};

// Moves the path to the element that the steps reach from start. When one of them fails, the path stays. The path
// changes after the lock has been released.
template <class Steps>
MgErr WalkPath(PathRef* path, PathItemElement* start, Steps steps) {
    PathItemElement* end = nullptr;
    MgErr err;
    {
        PathItemWalk walk(start);
        err = steps(walk);
        if (!err) end = walk.Take();
    }
    if (!err) path->SetElement(end, true);
    return err;
}

// Owns all elements, which lie in blocks of slots. Also refers to elements that live without a path.
class PathItemStorage {
public:
    static constexpr uint32_t kSlotsPerBlock = 512;

    static MgErr Init();
    static void ReportLeaks();  // call it just before the end
    static MgErr Uninit();
    static size_t CountBlocks();

    // kErrBadArg for a kind above 4, kErrNotFound when there is no such root. Not-a-path has none: null and 0. The root
    // belongs to the store.
    static MgErr GetStandard(uint32_t kind, PathItemElement** root);
    static PathItemElement* Root(uint32_t kind) { return s_roots[kind]; }
    static bool Contains(const PathItemElement* element);  // whether the address is that of a slot

    // null removes the location.
    static MgErr SetLocation(const char* name, PathItemElement* element);
    // Answers a reference for the caller; null for an unknown name.
    static PathItemElement* GetLocation(const char* name);

private:
    friend class PathItemElement;
    friend class PathItemWalk;
    struct Block;

    // The new element takes over the caller's reference to the parent.
    static PathItemElement* NewElementLocked(std::string_view name, uint32_t hash, PathItemElement* parent);
    static void FreeElementLocked(PathItemElement* element);
    static bool AddBlockLocked();

    static PathItemElement* s_roots[5];
    static PathItemElement* s_free;        // free slots
    static std::vector<Block*>* s_blocks;  // sorted by address
    static std::map<std::string, PathItemElement*, std::less<>>* s_locations;
};

// Inline, since reading a text calls these for every name.

inline uint32_t HashPathName(std::string_view name) {
    constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;
    uint64_t hash = name.size();
    const auto mix = [&](const char* bytes, size_t size) {
        uint64_t word = 0;
        memcpy(&word, bytes, size);
        hash = (hash ^ word) * kFactor;
        hash ^= hash >> 32;
    };
    const char* at = name.data();
    size_t left = name.size();
    for (; left >= 8; at += 8, left -= 8) mix(at, 8);
    if (left >= 4) {
        mix(at, 4);
        mix(at + left - 4, 4);
    } else if (left) {
        const char few[4] = {at[0], at[left / 2], at[left - 1], 0};
        mix(few, 4);
    }
    return static_cast<uint32_t>(hash);
}

inline PathItemElement* PathItemElement::FindChildLocked(std::string_view name, uint32_t hash) const {
    PathItemElement* child = m_lists[hash & m_listMask];
    while (child && !(child->m_hash == hash && child->m_name == name)) child = child->m_sibling;
    return child;
}

inline void PathItemWalk::MoveTo(PathItemElement* found) {
    PathItemElement* left = m_element;
    m_element = found;
    if (!m_owned) return;
    found->Retain();
    left->ReleaseLocked();
}

inline MgErr PathItemWalk::Append(std::string_view name) {
    if (name == ".") return kErrNone;
    if (!m_element || m_element->m_root == PathItemStorage::s_roots[PathRef::kNull]) return kErrBadArg;
    if (name == "..") name = {};
    if (name.empty() && m_element->m_parent && !m_element->m_name.empty()) {
        MoveTo(m_element->m_parent);
        return kErrNone;
    }
    const uint32_t hash = HashPathName(name);
    if (PathItemElement* child = m_element->FindChildLocked(name, hash)) {
        MoveTo(child);
        return kErrNone;
    }
    PathItemElement* child = PathItemStorage::NewElementLocked(name, hash, m_element);
    if (!child) return kErrNoMemory;
    if (!m_owned) m_element->Retain();  // otherwise the child takes over the walk's reference
    m_element = child;
    m_owned = true;
    return kErrNone;
}

inline PathItemElement* PathItemWalk::Take() {
    if (!m_owned && m_element) m_element->Retain();
    m_owned = false;
    return m_element;
}
