// The ways in which sets and maps store their elements. Each class defines what is stored for an element, what a
// pointer to an element means, and the order of elements: it is the comparator of the ordered store.
#pragma once
#include "mgcore/MemoryManager.h"
#include "tdcore/GDataDispatchTable.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDUtility.h"

// The overload is chosen by the argument's type and its value is ignored. A new number type for
// GNumbers needs an overload here.
inline const TDImpPtr& NumberTD(int32_t) { return GetInt32TDR(); }
inline const TDImpPtr& NumberTD(uint32_t) { return GetUInt32TDR(); }
inline const TDImpPtr& NumberTD(int64_t) { return GetInt64TDR(); }
inline const TDImpPtr& NumberTD(uint64_t) { return GetUInt64TDR(); }
inline const TDImpPtr& NumberTD(double) { return GetFloat64TDR(); }

// Stores numbers. A pointer to an element is the address of the number.
template <class T>
class GNumbers {
    using Word = std::conditional_t<std::is_same_v<T, double>, uint64_t, T>;  // the type in the saved form

public:
    using Stored = T;
    static constexpr bool kOwns = false;
    // The store needs a strict order, which a plain < does not give with NaN. (1, NaN) is true,
    // (NaN, 1) is false, and (NaN, NaN) is false both ways, so NaNs count as one key. For integers
    // the second part is false.
    bool operator()(T a, T b) const { return a < b || (b != b && a == a); }  // NaN comes after every number
    static T View(const void* element) { return *static_cast<const T*>(element); }
    static const void* AddressOf(const T& stored) { return &stored; }
    // Numbers have nothing to hand over, so kGMove copies just as kGCopy does. With kGAdopt the
    // caller's block is freed once its number has been read.
    static MgErr Take(void* element, uint32_t mode, T* stored) {
        *stored = View(element);
        return mode == kGAdopt ? DSDisposePtr(static_cast<UPtr>(element)) : MgErr{kErrNone};
    }
    // Gets rid of an adopted element that was not stored. Release, in contrast, frees what a
    // stored element owns.
    static void Drop(void* element) { DSDisposePtr(static_cast<UPtr>(element)); }
    static void Release(T) {}
    static MgErr Copy(T from, T* to) {
        *to = from;
        return kErrNone;
    }
    static size_t FlatSize(QXDataWriter&, T) { return sizeof(T); }
    // A double is written as its bit pattern, so 1.0 becomes the word 0x3FF0000000000000, and NaNs
    // and negative zero keep their bits.
    static void Write(QXDataWriter& writer, T value) { writer.Write(__builtin_bit_cast(Word, value)); }
    static MgErr Read(QXDataReader& reader, T* value) {
        *value = __builtin_bit_cast(T, reader.Read<Word>());
        return reader.Status();
    }
    static uint32_t Verify(T) { return 0; }
    static const TDImpPtr& Type() { return NumberTD(T()); }
    static const TriStateCompareFunctor& Functor() {
        static const struct final : TriStateCompareFunctor {
            int32_t Compare(const void* a, const void* b) const override {
                const GNumbers less;
                // For 1 and 2 this gives 0 - 1 = -1. Subtracting the numbers themselves could
                // overflow, and would not order NaN.
                return int32_t{less(View(b), View(a))} - int32_t{less(View(a), View(b))};
            }
        } functor;
        return functor;
    }
};

// Stores strings as handles. A pointer to an element is the address of a handle variable.
class GStrings {
public:
    using Stored = LStrHandle;
    static constexpr bool kOwns = true;
    bool operator()(LStrHandle a, LStrHandle b) const { return CompareLStrHandles(a, b) < 0; }
    static LStrHandle View(const void* element) { return *static_cast<const LStrHandle*>(element); }
    static const void* AddressOf(const LStrHandle& stored) { return &stored; }
    // kGMove and kGAdopt both take the handle and leave null in the caller's variable, so that the
    // string has one owner. These two cannot fail.
    static MgErr Take(void* element, uint32_t mode, LStrHandle* stored) {
        auto* variable = static_cast<LStrHandle*>(element);
        if (mode == kGCopy) return Copy(*variable, stored);
        *stored = *variable;
        *variable = nullptr;
        return kErrNone;
    }
    static void Drop(void* element) { DSDisposeHandleVar(static_cast<UHandle*>(element)); }
    static void Release(LStrHandle stored) { DSDisposeHandle(reinterpret_cast<UHandle>(stored)); }
    static MgErr Copy(LStrHandle from, LStrHandle* to) {
        *to = nullptr;
        return DSCopyHandle(reinterpret_cast<UHandle*>(to), reinterpret_cast<UHandle>(from));
    }
    static size_t FlatSize(QXDataWriter&, LStrHandle value) {
        // The length takes 4 bytes, so "abc" needs 7 and a null handle 4.
        return 4 + (value ? static_cast<size_t>((*value)->cnt) : 0);
    }
    static void Write(QXDataWriter& writer, LStrHandle value) { writer.WriteLStr(value ? *value : nullptr); }
    static MgErr Read(QXDataReader& reader, LStrHandle* value) {
        MgErr err = kErrNone;
        *value = nullptr;
        GetStringTDR().ReadData(reader, value, 1, &err);
        // Frees a string that was read in part, because callers release nothing after a failed
        // Read.
        if (err) DSDisposeHandleVar(reinterpret_cast<UHandle*>(value));
        return err;
    }
    // The type functions expect the address of a handle variable; here that is the parameter
    // itself.
    static uint32_t Verify(LStrHandle value) { return GetStringTDR().VerifyData(&value); }
    static const TDImpPtr& Type() { return GetStringTDR(); }
    static const TriStateCompareFunctor& Functor() { return GetLStrHandleCompareFunctor(); }
};

// Stores values of any type, each in a block of its own. A pointer to an element is the address of the block. The
// collection holds a reference to the table.
class GValues {
public:
    using Stored = GData;
    static constexpr bool kOwns = true;
    // Adds no reference. The ordered store copies its comparator freely, so the collection alone
    // counts the references, and the table must outlive these copies.
    explicit GValues(GDataDispatchTable* table) : m_table(table) {}
    bool operator()(GData a, GData b) const { return m_table->LessThan(a, b); }
    // The pointer to an element and the stored value are the same block, so View and AddressOf
    // just pass it through.
    static GData View(const void* element) { return const_cast<void*>(element); }
    static const void* AddressOf(const GData& stored) { return stored; }
    // An adopted block becomes the stored one, so it must be a block that DisposeData can free.
    // Otherwise a default value is made first and then filled, or exchanged with the caller's
    // value, which leaves the caller a valid default. After an error the stored pointer is null.
    MgErr Take(void* element, uint32_t mode, GData* stored) const {
        if (mode == kGAdopt) {
            *stored = element;
            return kErrNone;
        }
        *stored = nullptr;
        MgErr err = m_table->NewData(stored);
        if (!err && mode == kGCopy) err = m_table->CopyData(element, *stored);
        if (!err && mode == kGMove) SwapBlock(element, *stored, m_table->Type().DataSize());
        if (err) m_table->DisposeData(stored);
        return err;
    }
    // DisposeData clears just this parameter; the caller's own pointer still holds the old address
    // and must not be used.
    void Drop(void* element) const { m_table->DisposeData(&element); }
    void Release(GData stored) const { m_table->DisposeData(&stored); }
    MgErr Copy(GData from, GData* to) const { return Take(from, kGCopy, to); }
    size_t FlatSize(QXDataWriter& writer, GData value) const { return m_table->Type().FlatDataSize(writer, value); }
    void Write(QXDataWriter& writer, GData value) const {
        // Starts from the writer's status, so that an earlier error is passed on and not
        // overwritten with success.
        MgErr err = writer.Status();
        m_table->Type().WriteData(writer, value, 1, &err);
        writer.SetStatus(err);
    }
    MgErr Read(QXDataReader& reader, GData* value) const {
        *value = nullptr;
        MgErr err = m_table->NewData(value);
        if (!err) m_table->Type().ReadData(reader, *value, 1, &err);
        // Disposes of the value even when it was read in part, so a failed Read leaves the caller
        // nothing to free.
        if (err) m_table->DisposeData(value);
        return err;
    }
    uint32_t Verify(GData value) const { return m_table->Type().VerifyData(value); }
    const TDImpPtr& Type() const { return m_table->Type(); }
    const TriStateCompareFunctor& Functor() const { return m_table->GetCompareFunctor(); }
    GDataDispatchTable* Table() const { return m_table; }

private:
    GDataDispatchTable* m_table;
};

// An iterator, in a block of one word.
template <class Position>
struct GIteratorCell {
    // An iterator of std::map fits, being a single pointer to a node.
    static_assert(sizeof(Position) == sizeof(void*));
    static MgErr New(Position first, GIterator* iterator) {
        if (!iterator) return kErrNone;
        *iterator = new (std::nothrow) Position(first);
        return *iterator ? kErrNone : kErrNoMemory;
    }
    static Position& At(GIterator iterator) { return *static_cast<Position*>(iterator); }
};
inline void DisposeGIterator(GIterator* iterator) {
    if (!iterator) return;
    // Frees the word without a destructor, as the position's type is unknown here. Positions must
    // therefore need no destruction.
    operator delete(*iterator);
    *iterator = nullptr;
}
