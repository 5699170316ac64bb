// Maps: values by unique keys, in the order of the keys.
#include <map>
#include <typeinfo>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "tdcore/Above.h"
#include "tdcore/GElements.h"

namespace {

// 0 leaves the choice to the types, and 1 and 2 name a way to store keys. As the numbers come from
// outside, they must keep their values.
enum GMapKind : uint32_t { kMapChosenByType, kMapGeneric, kMapStringKeys };  // compiled code passes them

// Keeps the pairs in a std::map whose comparator K also knows how to take, copy and free keys. The
// std::map frees nodes but not what keys and values own, so each path that drops a pair has to
// release both parts. The map holds one reference to the table of its values, and one to that of
// its keys when K is GValues.
template <class K>
class GMapOf final : public GMap {
    using Key = typename K::Stored;
    using Store = std::map<Key, GData, K>;
    using Cell = GIteratorCell<typename Store::const_iterator>;
    static constexpr uint64_t kNodeSize = 16;

public:
    // Takes over the caller's references to the tables and adds none.
    GMapOf(uint64_t context, const K& keys, const GValues& values) : GMap(context), m_store(keys), m_values(values) {}
    ~GMapOf() override {
        // The pairs must go before the references, because releasing them calls functions of the
        // tables.
        GMapOf::Clear();
        if constexpr (std::is_same_v<K, GValues>) Keys().Table()->Release();
        m_values.Table()->Release();
    }

    uint64_t Size() const override { return m_store.size(); }
    bool IsEmpty() const override { return m_store.empty(); }

    GMap* Clone() const override {
        auto* copy = new (std::nothrow) GMapOf(m_context, Keys(), m_values);
        if (!copy) return nullptr;
        // The copy needs its own references before Assign can fail, since its destructor gives
        // them back.
        if constexpr (std::is_same_v<K, GValues>) Keys().Table()->AddRef();
        m_values.Table()->AddRef();
        if (!copy->Assign(*this)) return copy;
        delete copy;
        return nullptr;
    }

    // After a failure the map is unchanged.
    MgErr Assign(const GMap& source) override {
        if (&source == this) return kErrNone;
        // The copies are collected in a separate store, and this map stays untouched until all of
        // them have been made.
        Store copies{Keys()};
        const auto add = [&](const void* key, void* value) {
            Key keyCopy;
            if (const MgErr failed = Keys().Take(const_cast<void*>(key), kGCopy, &keyCopy)) return failed;
            GData valueCopy;
            if (const MgErr failed = m_values.Copy(value, &valueCopy)) {
                Keys().Release(keyCopy);
                return failed;
            }
            // The pairs mostly arrive in order, so the end is a good hint. If two keys of the
            // source count as equal here, Place releases the second pair.
            Place(copies, copies.end(), keyCopy, valueCopy);
            return MgErr{kErrNone};
        };
        // Place throws when memory runs out, so the work runs inside TryMgErr.
        const MgErr err = TryMgErr([&] {
            const Store* from = StoreOf(source);
            if (!from)
                return ForEachGElement(source,
                                       [&](GIterator at) { return add(source.IterKey(at), source.IterValue(at)); });
            for (const auto& [key, value] : *from)
                if (const MgErr failed = add(K::AddressOf(key), value)) return failed;
            return MgErr{kErrNone};
        });
        if (!err) m_store.swap(copies);
        // After the swap this releases the former pairs of the map; after an error it releases the
        // copies made so far.
        ReleaseAll(copies);
        return err;
    }

    int32_t Compare(const GMap& other, bool equalityOnly, bool ignoreContext) const override {
        if (!ignoreContext && m_context != other.Context()) return m_context < other.Context() ? -1 : 1;
        // The size counts before the content: a map with the one key 5 comes before a map with the
        // keys 1 and 2. With equalityOnly the answer for different sizes is 1 either way.
        if (m_store.size() != other.Size()) return !equalityOnly && m_store.size() < other.Size() ? -1 : 1;
        const Store* theirs = StoreOf(other);
        // The other map stores its keys in another way, so its iterator moves in step with this
        // store. The sizes are equal here, so neither runs out before the other.
        if (!theirs) {
            auto a = m_store.begin();
            int32_t result = 0;
            const MgErr ended = ForEachGElement(other, [&](GIterator at) {
                result = GetCompareFunctor().Compare(K::AddressOf(a->first), other.IterKey(at));
                if (!result) result = m_values.Table()->Compare(a->second, other.IterValue(at));
                ++a;
                // A difference is reported as an error just to end the visit.
                return MgErr{result != 0};
            });
            // If no iterator could be made, result is still 0 and the answer is 1, so the maps do
            // not count as equal.
            return !ended ? 0 : result < 0 && !equalityOnly ? -1 : 1;
        }
        // Derives three results from a comparator that knows only "less", by asking it in both
        // directions.
        const auto order = [equalityOnly](const auto& less, auto a, auto b) {
            if (less(a, b)) return equalityOnly ? 1 : -1;
            return int32_t{less(b, a)};
        };
        for (auto a = m_store.begin(), b = theirs->begin(); a != m_store.end(); ++a, ++b) {
            if (const int32_t result = order(Keys(), a->first, b->first)) return result;
            if (const int32_t result = order(m_values, a->second, b->second)) return result;
        }
        return 0;
    }

    MgErr Insert(void* key, uint32_t keyMode, void* value, uint32_t valueMode, bool* alreadyPresent,
                 bool* sameValue) override {
        if (sameValue) *sameValue = false;
        return TryMgErr([&] {
            // One search answers two questions: whether the key exists, and where a new one
            // belongs. With the keys 10 and 20, a search for 15 finds 20; 15 is less, so it is
            // absent and goes before 20. A search for 20 finds 20, which is not greater, so it is
            // present.
            const auto at = m_store.lower_bound(K::View(key));
            const bool present = at != m_store.end() && !Keys()(K::View(key), at->first);
            if (alreadyPresent) *alreadyPresent = present;
            if (present) {
                // The stored key stays. An adopted key must still be disposed of, while a copied
                // or moved one remains with the caller.
                if (keyMode == kGAdopt) Keys().Drop(key);
                return Replace(at->second, value, valueMode, sameValue);
            }
            Key storedKey;
            if (const MgErr err = Keys().Take(key, keyMode, &storedKey)) {
                // The value has not been looked at yet, but an adopted block belongs to the map
                // even after a failure.
                if (valueMode == kGAdopt) m_values.Drop(value);
                return err;
            }
            GData storedValue;
            if (const MgErr err = m_values.Take(value, valueMode, &storedValue)) {
                Keys().Release(storedKey);
                return err;
            }
            Place(m_store, at, storedKey, storedValue);
            return MgErr{kErrNone};
        });
    }

    void Remove(const void* key, void* value, bool* notFound) override {
        const auto at = m_store.find(K::View(key));
        if (notFound) *notFound = at == m_store.end();
        if (at == m_store.end()) {
            // An unknown key gives the caller the default value and not the former content of the
            // variable.
            if (value) m_values.Table()->ResetData(value);
            return;
        }
        // The caller gets the stored value without a copy. What was in the caller's variable moves
        // into the block and is freed with it below.
        if (value) SwapBlock(value, at->second, m_values.Type().DataSize());
        // The pointers are copied out because erase frees the node. Releasing them afterwards
        // keeps the store from ever holding a freed key.
        const auto [storedKey, storedValue] = *at;
        m_store.erase(at);
        Keys().Release(storedKey);
        m_values.Release(storedValue);
    }

    // After an error the pairs that have been handled stay converted. The others stay as they were, unless their keys
    // are in use now.
    MgErr Transform(GDataConverter* keys, GDataConverter* values, bool* collided) override {
        if (collided) *collided = false;
        // A missing converter counts as success, so the pair's other half is still converted.
        const auto convert = [](GDataConverter* converter, const void* element) {
            return converter ? TryMgErr([&] { return converter->Convert(const_cast<void*>(element)); })
                             : MgErr{kErrNone};
        };
        MgErr err = kErrNone;
        // Values do not affect the order, so they can be converted where they are.
        if (!keys) {
            for (auto at = m_store.begin(); at != m_store.end() && !err; ++at) err = convert(values, at->second);
            return err;
        }
        // Changing keys inside the store would break its order. The nodes move to a second store
        // and come back one by one, each to the place of its new key.
        Store old{Keys()};
        old.swap(m_store);
        while (!old.empty()) {
            // The extracted node is used again for the insertion, so this needs no memory for
            // nodes. The loop goes on after an error, with no more conversions, to bring the
            // remaining pairs back.
            auto node = old.extract(old.begin());
            if (!err) err = convert(keys, K::AddressOf(node.key()));
            if (!err) err = convert(values, node.mapped());
            auto result = m_store.insert(std::move(node));
            if (result.inserted) continue;
            // If the keys 1 and 2 both become 0, the pair of 1 is in the store already. It keeps
            // its key and gets the value of 2. After an error the values are not exchanged.
            if (collided) *collided = true;
            // The later value replaces the earlier one.
            if (!err) std::swap(result.position->second, result.node.mapped());
            // The rejected node frees just itself, so its key and the losing value are released by
            // hand.
            Keys().Release(result.node.key());
            m_values.Release(result.node.mapped());
        }
        return err;
    }

    void Clear() override {
        ReleaseAll(m_store);
        m_store.clear();
    }
    uint32_t ClearMeasured(bool includeSelf) override {
        uint64_t bytes = 0;
        // Has to measure before Clear, which leaves nothing to count. The object itself is not
        // deleted here, even when its size is included.
        MemoryUsage(nullptr, &bytes);
        Clear();
        return static_cast<uint32_t>(includeSelf ? bytes : bytes - sizeof *this);
    }
    void MemoryUsage(uint64_t* blocks, uint64_t* bytes) const override {
        // The totals are added to the caller's counters, which therefore need a start value. Three
        // pairs start with 3 + 1 blocks and 3 * 16 bytes plus the object; the loop adds what keys
        // and values take.
        uint64_t moreBlocks = m_store.size() + 1, moreBytes = m_store.size() * kNodeSize + sizeof *this;
        for (const auto& [key, value] : m_store) {
            AddSizeOfValue(K::AddressOf(key), Keys().Type(), &moreBlocks, &moreBytes);
            AddSizeOfValue(value, m_values.Type(), &moreBlocks, &moreBytes);
        }
        if (blocks) *blocks += moreBlocks;
        if (bytes) *bytes += moreBytes;
    }
    // The block still belongs to the map. It keeps its address when Insert replaces the value, but
    // is gone once the pair is removed.
    void* Lookup(const void* key) const override {
        const auto at = m_store.find(K::View(key));
        return at == m_store.end() ? nullptr : at->second;
    }
    void GetFirstLast(const void** first, const void** last) const override {
        if (first) *first = m_store.empty() ? nullptr : K::AddressOf(m_store.begin()->first);
        if (last) *last = m_store.empty() ? nullptr : K::AddressOf(m_store.rbegin()->first);
    }

    MgErr NewIterator(GIterator* iterator) const override { return Cell::New(m_store.begin(), iterator); }
    void DisposeIterator(GIterator* iterator) const override { DisposeGIterator(iterator); }
    void IterBegin(GIterator iterator) const override { Cell::At(iterator) = m_store.begin(); }
    // Must not be called at the end, nor may the functions that read the key or value; callers ask
    // IterAtEnd first.
    void IterNext(GIterator iterator) const override { ++Cell::At(iterator); }
    bool IterAtEnd(GIterator iterator) const override { return Cell::At(iterator) == m_store.end(); }
    const void* IterKey(GIterator iterator) const override { return K::AddressOf(Cell::At(iterator)->first); }
    void* IterValue(GIterator iterator) const override { return Cell::At(iterator)->second; }
    void IterKeyValue(GIterator iterator, const void** key, void** value) const override {
        if (key) *key = IterKey(iterator);
        if (value) *value = IterValue(iterator);
    }
    void IterCopyPair(GIterator iterator, void* pair) const override {
        const uint32_t keySize = Keys().Type().DataSize();
        std::memcpy(pair, IterKey(iterator), keySize);
        // The value follows the key at the next offset that suits its alignment: after a 4-byte
        // key, a value aligned to 8 bytes starts at 8. The bytes in between are not written.
        std::memcpy(static_cast<uint8_t*>(pair) + m_values.Type().AlignOffset(keySize), IterValue(iterator),
                    m_values.Type().DataSize());
    }
    // At the end the caller gets its own endResult back and the pair stays unchanged. Otherwise
    // the iterator moves on after the copy, so a loop needs just this call.
    void* IterTakePair(GIterator iterator, void* endResult, void* pair) const override {
        if (IterAtEnd(iterator)) return endResult;
        IterCopyPair(iterator, pair);
        IterNext(iterator);
        return pair;
    }

    // Must agree with what WriteElements writes, which is keys and values without a count. The key
    // "ab" with a value of 4 bytes gives 4 + 2 + 4 = 10.
    size_t FlatElementsSize(QXDataWriter& writer) const override {
        size_t size = 0;
        for (const auto& [key, value] : m_store)
            size += Keys().FlatSize(writer, key) + m_values.FlatSize(writer, value);
        return size;
    }
    void WriteElements(QXDataWriter& writer) const override {
        for (const auto& [key, value] : m_store) {
            if (writer.Status()) return;
            Keys().Write(writer, key);
            m_values.Write(writer, value);
        }
    }
    // Adds to the pairs that are already there, and a count of zero or less reads nothing. After
    // an error the pairs read so far stay in the map.
    MgErr ReadElements(QXDataReader& reader, int32_t count) override {
        return TryMgErr([&] {
            for (int32_t i = 0; i < count; i++) {
                Key key;
                if (const MgErr err = Keys().Read(reader, &key)) return err;
                GData value;
                if (const MgErr err = m_values.Read(reader, &value)) {
                    Keys().Release(key);
                    return err;
                }
                const auto at = m_store.lower_bound(key);  // for sorted input this mostly is the end
                // Unlike Insert, a repeated key is an error here and replaces nothing.
                if (at != m_store.end() && !Keys()(key, at->first)) {
                    Keys().Release(key);
                    m_values.Release(value);
                    return MgErr{kErrDuplicateKey};
                }
                Place(m_store, at, key, value);
            }
            return MgErr{kErrNone};
        });
    }
    uint32_t VerifyElements(uint32_t) const override {
        uint32_t problems = 0;
        for (const auto& [key, value] : m_store) problems |= Keys().Verify(key) | m_values.Verify(value);
        return problems;
    }
    const TriStateCompareFunctor& GetCompareFunctor() const override { return Keys().Functor(); }
    // Maps with number keys answer the generic kind as well, in agreement with ClassifyGMapKind.
    uint32_t Kind() const override { return std::is_same_v<K, GStrings> ? kMapStringKeys : kMapGeneric; }

private:
    static const Store* StoreOf(const GMap& map) {  // null when the map stores keys in another way
        // Only the very same class makes the cast valid; a map with another K has a store of
        // another type.
        return typeid(map) == typeid(GMapOf) ? &static_cast<const GMapOf&>(map).m_store : nullptr;
    }
    // The store's comparator is the one place that holds K. The copy returned here is cheap and
    // adds no reference.
    K Keys() const { return m_store.key_comp(); }

    // Replaces the value of an existing key. With sameValue, an equal value changes nothing.
    MgErr Replace(GData stored, void* value, uint32_t mode, bool* sameValue) {
        // The values are compared only if the caller passes sameValue. If they are equal, a moved
        // value stays with the caller.
        if (sameValue && !m_values.Table()->Compare(value, stored)) {
            *sameValue = true;
            if (mode == kGAdopt) m_values.Drop(value);
            return kErrNone;
        }
        if (mode == kGCopy) return m_values.Table()->CopyData(value, stored);
        // The block in the store stays and just its content changes. After kGMove the caller
        // therefore holds the former value; after kGAdopt the adopted block holds it and is
        // dropped.
        SwapBlock(value, stored, m_values.Type().DataSize());
        if (mode == kGAdopt) m_values.Drop(value);
        return kErrNone;
    }
    // Adds a pair to the store, which then owns it. Without memory, or for an existing key, the pair is released.
    void Place(Store& store, typename Store::const_iterator at, const Key& key, GData value) const {
        try {
            // emplace_hint does not tell whether it added the pair or found the key, but the size
            // does.
            const size_t before = store.size();
            store.emplace_hint(at, key, value);
            if (store.size() > before) return;
            Keys().Release(key);
            m_values.Release(value);
        } catch (...) {
            // The pair belongs to nobody yet, so it is released before the exception goes on to
            // TryMgErr.
            Keys().Release(key);
            m_values.Release(value);
            throw;
        }
    }
    // The store still holds the freed pointers afterwards. It must be cleared or destroyed next,
    // without another search.
    void ReleaseAll(const Store& store) const {
        for (const auto& [key, value] : store) {
            Keys().Release(key);
            m_values.Release(value);
        }
    }

    Store m_store;
    const GValues m_values;
};

}  // namespace

// The type of the values has no influence.
uint32_t ClassifyGMapKind(const TDImpPtr& key, const TDImpPtr&) {
    return key.IsStringOrSubString() ? kMapStringKeys : kMapGeneric;
}

template <class K>
static GMap* NewGMapOf(uint64_t context, const K& keys, GDataDispatchTable* values) {
    // The map owns the references only if it was made; on null they remain with the caller.
    return new (std::nothrow) GMapOf<K>(context, keys, GValues(values));
}

GMap* NewGMap(uint32_t kind, const TDImpPtr& key, const TDImpPtr& value, uint64_t context, const void* keyOperations,
              const void* valueOperations) {
    if (!kind) kind = ClassifyGMapKind(key, value);
    if (kind > kMapStringKeys) {
        DbgMsg(kDAbort) << "Map specialization not implemented " << kind;
        return nullptr;
    }
    GDataDispatchTable* values = GetGDataDispatchTable(value, valueOperations);
    if (!values) return nullptr;
    GMap* map = nullptr;
    if (kind == kMapStringKeys) {
        map = NewGMapOf(context, GStrings(), values);
    } else {
        // An int32 key with a unit is stored as a plain number. Enums, and types without a case
        // here such as int16, go to the default and get a block for each key.
        switch (key.HasEnum() ? uint16_t{0}
                              : key.PlainCode()) {  // units don't matter here, but items limit the numbers
            case kTCInt32: map = NewGMapOf(context, GNumbers<int32_t>(), values); break;
            case kTCUInt32: map = NewGMapOf(context, GNumbers<uint32_t>(), values); break;
            case kTCInt64: map = NewGMapOf(context, GNumbers<int64_t>(), values); break;
            case kTCUInt64: map = NewGMapOf(context, GNumbers<uint64_t>(), values); break;
            case kTCFloat64: map = NewGMapOf(context, GNumbers<double>(), values); break;
            default:
                if (GDataDispatchTable* keys = GetGDataDispatchTable(key, keyOperations)) {
                    map = NewGMapOf(context, GValues(keys), values);
                    // No map exists whose destructor could give this reference back.
                    if (!map) keys->Release();
                }
        }
    }
    // Covers a failure in each branch above, including a missing table for the keys.
    if (!map) values->Release();
    return map;
}
