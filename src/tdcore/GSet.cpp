// Sets: unique elements in ascending order.
#include <set>
#include <typeinfo>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "tdcore/Above.h"
#include "tdcore/GElements.h"

namespace {

enum GSetKind : uint32_t {  // compiled code passes them
    kSetChosenByType,
    kSetGeneric,
    kSetStrings,
    kSetInt64,
    kSetUInt64,
    kSetInt32,
    kSetUInt32,
    kSetInt16,
    kSetUInt16,
    kSetInt8,
    kSetUInt8,
};
template <class E>
struct GSetKindOf;
template <> struct GSetKindOf<GValues> { static constexpr GSetKind kKind = kSetGeneric; };
template <> struct GSetKindOf<GStrings> { static constexpr GSetKind kKind = kSetStrings; };
template <class T>
struct GSetKindOf<GNumbers<T>> {
    static constexpr GSetKind kSigned = sizeof(T) == 8   ? kSetInt64
                                        : sizeof(T) == 4 ? kSetInt32
                                        : sizeof(T) == 2 ? kSetInt16
                                                         : kSetInt8;
    static constexpr uint32_t kKind = kSigned + std::is_unsigned_v<T>;
};

template <class E>
class GSetOf final : public GSet {
    using Stored = typename E::Stored;
    using Store = std::set<Stored, E>;
    using Cell = GIteratorCell<typename Store::const_iterator>;
    // The sizes that are reported to programs: those of the objects for which the figures were defined.
    static constexpr uint64_t kOwnSize = std::is_same_v<E, GValues> ? 72 : 64, kNodeSize = 16;

public:
    GSetOf(uint64_t context, const E& elements) : GSet(context), m_store(elements) {}
    ~GSetOf() override {
        GSetOf::Clear();
        if constexpr (std::is_same_v<E, GValues>) Elements().Table()->Release();
    }

    uint64_t Size() const override { return m_store.size(); }
    bool IsEmpty() const override { return m_store.empty(); }

    GSet* Clone() const override {
        auto* copy = new (std::nothrow) GSetOf(m_context, Elements());
        if (!copy) return nullptr;
        if constexpr (std::is_same_v<E, GValues>) Elements().Table()->AddRef();
        if (!copy->Assign(*this)) return copy;
        delete copy;
        return nullptr;
    }

    // After a failure the set is unchanged.
    MgErr Assign(const GSet& source) override {
        if (&source == this) return kErrNone;
        Store copies{Elements()};
        const MgErr err = TryMgErr([&] {
            const Store* from = StoreOf(source);
            if (!from)
                return ForEachGElement(source, [&](GIterator at) {
                    Stored copy;
                    const MgErr failed = Elements().Take(const_cast<void*>(source.IterElement(at)), kGCopy, &copy);
                    if (!failed) Place(copies, copies.end(), copy);
                    return failed;
                });
            for (const Stored& element : *from) {
                Stored copy;
                if (const MgErr failed = Elements().Copy(element, &copy)) return failed;
                Place(copies, copies.end(), copy);
            }
            return MgErr{kErrNone};
        });
        if (!err) m_store.swap(copies);
        ReleaseAll(copies);
        return err;
    }

    int32_t Compare(const GSet& other, bool equalityOnly, bool ignoreContext) const override {
        if (!ignoreContext && m_context != other.Context()) return m_context < other.Context() ? -1 : 1;
        if (m_store.size() != other.Size()) return !equalityOnly && m_store.size() < other.Size() ? -1 : 1;
        const Store* theirs = StoreOf(other);
        if (!theirs) {
            auto a = m_store.begin();
            int32_t order = 0;
            const MgErr ended = ForEachGElement(other, [&](GIterator at) {
                order = GetCompareFunctor().Compare(E::AddressOf(*a++), other.IterElement(at));
                return MgErr{order != 0};
            });
            return !ended ? 0 : order < 0 && !equalityOnly ? -1 : 1;
        }
        for (auto a = m_store.begin(), b = theirs->begin(); a != m_store.end(); ++a, ++b) {
            const bool less = Elements()(*a, *b);
            if (less || Elements()(*b, *a)) return less && !equalityOnly ? -1 : 1;
        }
        return 0;
    }

    MgErr Insert(void* element, uint32_t mode, bool* alreadyPresent) override {
        if (E::kOwns && mode > kGAdopt) return kErrNone;
        return TryMgErr([&] {
            const auto at = m_store.lower_bound(E::View(element));
            const bool present = at != m_store.end() && !Elements()(E::View(element), *at);
            if (alreadyPresent) *alreadyPresent = present;
            if (present) {
                if (mode == kGAdopt) Elements().Drop(element);
                return MgErr{kErrNone};
            }
            Stored stored;
            if (const MgErr err = Elements().Take(element, mode, &stored)) return err;
            Place(m_store, at, stored);
            return MgErr{kErrNone};
        });
    }

    void Remove(const void* element, bool* notFound) override {
        const auto at = m_store.find(E::View(element));
        if (notFound) *notFound = at == m_store.end();
        if (at == m_store.end()) return;
        const Stored stored = *at;
        m_store.erase(at);
        Elements().Release(stored);
    }

    // After an error the elements that have been handled stay converted, and the others stay as they were.
    MgErr Transform(GDataConverter& converter, bool* collided) override {
        *collided = false;
        Store old{Elements()};
        old.swap(m_store);
        MgErr err = kErrNone;
        if constexpr (!E::kOwns) {
            err = TryMgErr([&] {
                for (Stored element : old) {
                    if (const MgErr failed = converter.Convert(&element)) return failed;
                    if (!m_store.insert(element).second) *collided = true;
                }
                return MgErr{kErrNone};
            });
            if (err) m_store.swap(old);  // numbers aren't converted in place: nothing has changed
            return err;
        }
        while (!old.empty()) {
            auto node = old.extract(old.begin());
            if (!err) err = TryMgErr([&] { return converter.Convert(const_cast<void*>(E::AddressOf(node.value()))); });
            const auto result = m_store.insert(std::move(node));
            if (result.inserted) continue;
            *collided = true;
            Elements().Release(result.node.value());
        }
        return err;
    }

    void Clear() override {
        ReleaseAll(m_store);
        m_store.clear();
    }
    uint32_t ClearMeasured(bool includeSelf) override {
        uint64_t bytes = 0;
        MemoryUsage(nullptr, &bytes);
        Clear();
        return static_cast<uint32_t>(includeSelf ? bytes : bytes - kOwnSize);
    }
    void MemoryUsage(uint64_t* blocks, uint64_t* bytes) const override {
        uint64_t moreBlocks = m_store.size() + 1, moreBytes = m_store.size() * kNodeSize + kOwnSize;
        if constexpr (E::kOwns) {
            for (const Stored& element : m_store)
                AddSizeOfValue(E::AddressOf(element), Elements().Type(), &moreBlocks, &moreBytes);
            if (blocks) *blocks += moreBlocks;
            if (bytes) *bytes += moreBytes;
        } else {
            if (blocks) *blocks = moreBlocks;
            if (bytes) *bytes = moreBytes + m_store.size() * sizeof(Stored);
        }
    }
    bool Contains(const void* element) const override { return m_store.count(E::View(element)) != 0; }
    void GetFirstLast(const void** first, const void** last) const override {
        if (first) *first = m_store.empty() ? nullptr : E::AddressOf(*m_store.begin());
        if (last) *last = m_store.empty() ? nullptr : E::AddressOf(*m_store.rbegin());
    }

    MgErr NewIterator(GIterator* iterator) const override { return Cell::New(m_store.begin(), iterator); }
    void DisposeIterator(GIterator* iterator) const override { DisposeGIterator(iterator); }
    void IterBegin(GIterator iterator) const override { Cell::At(iterator) = m_store.begin(); }
    void IterNext(GIterator iterator) const override { ++Cell::At(iterator); }
    bool IterAtEnd(GIterator iterator) const override { return Cell::At(iterator) == m_store.end(); }
    const void* IterElement(GIterator iterator) const override { return E::AddressOf(*Cell::At(iterator)); }
    const void* IterTake(GIterator iterator, const void* endResult) const override {
        return IterAtEnd(iterator) ? endResult : E::AddressOf(*Cell::At(iterator)++);
    }

    size_t FlatElementsSize(QXDataWriter& writer) const override {
        if constexpr (!E::kOwns) return m_store.size() * sizeof(Stored);
        size_t size = 0;
        for (const Stored& element : m_store) size += Elements().FlatSize(writer, element);
        return size;
    }
    void WriteElements(QXDataWriter& writer) const override {
        for (const Stored& element : m_store) {
            if (writer.Status()) return;
            Elements().Write(writer, element);
        }
    }
    MgErr ReadElements(QXDataReader& reader, int32_t count) override {
        return TryMgErr([&] {
            for (int32_t i = 0; i < count; i++) {
                Stored element;
                if (const MgErr err = Elements().Read(reader, &element)) return err;
                const size_t before = m_store.size();
                const auto at = m_store.lower_bound(element);  // for sorted input this mostly is the end
                if (at == m_store.end() || Elements()(element, *at)) Place(m_store, at, element);
                if (m_store.size() > before) continue;
                Elements().Release(element);
                return MgErr{kErrDuplicateElement};
            }
            return reader.Status();
        });
    }
    uint32_t VerifyElements(uint32_t) const override {
        uint32_t problems = 0;
        if constexpr (E::kOwns)
            for (const Stored& element : m_store) problems |= Elements().Verify(element);
        return problems;
    }
    const TriStateCompareFunctor& GetCompareFunctor() const override { return Elements().Functor(); }
    uint32_t Kind() const override { return GSetKindOf<E>::kKind; }

private:
    static const Store* StoreOf(const GSet& set) {  // null when the set stores elements in another way
        return typeid(set) == typeid(GSetOf) ? &static_cast<const GSetOf&>(set).m_store : nullptr;
    }
    E Elements() const { return m_store.key_comp(); }
    // Adds an element to the store, which then owns it. Without memory, or if it exists already, the element is
    // released.
    void Place(Store& store, typename Store::const_iterator at, const Stored& element) const {
        try {
            const size_t before = store.size();
            store.emplace_hint(at, element);
            if (store.size() == before) Elements().Release(element);
        } catch (...) {
            Elements().Release(element);
            throw;
        }
    }
    void ReleaseAll(const Store& store) const {
        if constexpr (E::kOwns)
            for (const Stored& element : store) Elements().Release(element);
    }

    Store m_store;
};

}  // namespace

uint32_t ClassifyGSetKind(const TDImpPtr& element) {
    if (element.IsStringOrSubString()) return kSetStrings;
    if (element.IsRefnum()) return !element.ShapeCode() && element.DataSize() == 4 ? kSetUInt32 : kSetGeneric;
    switch (element.TypeCode()) {
        case kTCInt8: return kSetInt8;
        case kTCInt16: return kSetInt16;
        case kTCInt32: return kSetInt32;
        case kTCInt64: return kSetInt64;
        case kTCUInt8: return kSetUInt8;
        case kTCUInt16: return kSetUInt16;
        case kTCUInt32: return kSetUInt32;
        case kTCUInt64: return kSetUInt64;
        default: return kSetGeneric;
    }
}

template <class E>
static GSet* New(uint64_t context, const E& elements = E()) {
    return new (std::nothrow) GSetOf<E>(context, elements);
}

GSet* NewGSet(uint32_t kind, const TDImpPtr& element, uint64_t context, const void* operations) {
    switch (kind ? kind : ClassifyGSetKind(element)) {
        case kSetGeneric: {
            GDataDispatchTable* table = GetGDataDispatchTable(element, operations);
            if (!table) return nullptr;
            GSet* set = New(context, GValues(table));
            if (!set) table->Release();
            return set;
        }
        case kSetStrings: return New<GStrings>(context);
        case kSetInt64: return New<GNumbers<int64_t>>(context);
        case kSetUInt64: return New<GNumbers<uint64_t>>(context);
        case kSetInt32: return New<GNumbers<int32_t>>(context);
        case kSetUInt32: return New<GNumbers<uint32_t>>(context);
        case kSetInt16: return New<GNumbers<int16_t>>(context);
        case kSetUInt16: return New<GNumbers<uint16_t>>(context);
        case kSetInt8: return New<GNumbers<int8_t>>(context);
        case kSetUInt8: return New<GNumbers<uint8_t>>(context);
        default: DbgMsg(kDAbort) << "Set specialization not implemented in Factory " << kind; return nullptr;
    }
}

GIterator NewGSetIterator(uint32_t kind, const TDImpPtr&) {
    if (kind <= kSetUInt8) return new (std::nothrow) std::set<int>::const_iterator();
    DbgMsg(kDAbort) << "Set specialization not implemented in IteratorFactory " << kind;
    return nullptr;
}
void DisposeGSetIterator(uint32_t kind, const TDImpPtr&, GIterator* iterator) {
    if (kind <= kSetUInt8)
        DisposeGIterator(iterator);
    else if (iterator)
        DbgMsg(kDAbort) << "Set specialization not implemented in IteratorUnfactory " << kind;
}
