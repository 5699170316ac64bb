// The common part of type descriptors, their attributes and object-manager ids: an atomic reference count, a cached
// hash, and the counted reference that holds such objects.
#pragma once
#include "mgcore/MgTypes.h"

class TDRefCountedObj {
public:
    TDRefCountedObj() = default;
    TDRefCountedObj(const TDRefCountedObj&) = delete;
    TDRefCountedObj& operator=(const TDRefCountedObj&) = delete;
    virtual ~TDRefCountedObj();

    void AddRef() const { __atomic_add_fetch(&m_refCount, 1, __ATOMIC_RELAXED); }
    void ReleaseRef() const {  // the last release destroys the object
        if (__atomic_sub_fetch(&m_refCount, 1, __ATOMIC_ACQ_REL) == 0) delete this;
    }
    uint32_t RefCount() const { return __atomic_load_n(&m_refCount, __ATOMIC_ACQUIRE); }

private:
    mutable uint32_t m_refCount = 0;  // the first reference makes it 1
};

class TDRefCountedHashedObj : public TDRefCountedObj {
public:
    virtual uint32_t Hash() const;  // cached until the object changes
    virtual uint32_t ComputeHash() const = 0;

    // Every change of the object must call it first.
    void ClearHash() { __atomic_store_n(&m_cachedHash, 0, __ATOMIC_RELAXED); }

protected:
    // The hash and a bit that marks it as valid, in one word: several threads may fill the cache of a shared object.
    static constexpr uint64_t kHashValid = uint64_t{1} << 32;
    bool HasValidHash(uint32_t* hash) const {
        const uint64_t cached = __atomic_load_n(&m_cachedHash, __ATOMIC_RELAXED);
        *hash = static_cast<uint32_t>(cached);
        return (cached & kHashValid) != 0;
    }
    uint32_t CacheHash(uint32_t hash) const {
        __atomic_store_n(&m_cachedHash, kHashValid | hash, __ATOMIC_RELAXED);
        return hash;
    }
    // False when both hashes are known and differ: then the objects aren't equal.
    bool MayEqual(const TDRefCountedHashedObj& other) const {
        uint32_t mine, theirs;
        return !HasValidHash(&mine) || !other.HasValidHash(&theirs) || mine == theirs;
    }

private:
    mutable uint64_t m_cachedHash = 0;
};

constexpr uint32_t RotateLeft32(uint32_t value, uint32_t bits) {
    bits &= 31;
    return bits ? value << bits | value >> (32 - bits) : value;
}

// A counted reference to an object, or null. Several references to one object may be used on different threads.
template <class T>
class TDCountedRef {
public:
    TDCountedRef() = default;
    explicit TDCountedRef(T* object) : m_object(object) {
        if (m_object) m_object->AddRef();
    }
    TDCountedRef(const TDCountedRef& other) : TDCountedRef(other.m_object) {}
    TDCountedRef(TDCountedRef&& other) noexcept : m_object(other.m_object) { other.m_object = nullptr; }
    ~TDCountedRef() {
        if (m_object) m_object->ReleaseRef();
    }
    TDCountedRef& operator=(const TDCountedRef& other) {
        Assign(other.m_object);
        return *this;
    }
    TDCountedRef& operator=(TDCountedRef&& other) noexcept {
        T* old = m_object;
        m_object = other.m_object;
        other.m_object = old;
        return *this;
    }
    void Assign(T* object) {
        if (object == m_object) return;
        if (object) object->AddRef();
        T* old = m_object;
        m_object = object;
        if (old) old->ReleaseRef();
    }
    void Release() { Assign(nullptr); }

    T* Get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    bool IsSame(const TDCountedRef& other) const { return m_object == other.m_object; }

protected:
    T* m_object = nullptr;
};
