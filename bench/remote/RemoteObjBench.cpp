/*
 * Measures three ways in which methods reach an object: through transactions that a builder hands
 * to a callback, through bytes and back, and by a direct call in the process. The first and the
 * last add to a sum that is kept at the end, so that the compiler can't drop the work; the second
 * keeps what it has read back. Each is set against a plain loop with comparable work.
 */
#include <deque>

#include "Bench.h"
#include "debugger/DebuggerMethods.h"
#include "remote/Counters.h"

BENCH(TransactionsOfOneMethod, "a million transactions of one method, delivered") {
    constexpr int32_t kMany = 1000000;
    // Receives the builder's transactions and executes them at once on its own object.
    struct Owner final : ICallBackCommitMethod {
        void CommitTransaction(const RTransaction& transaction) override { object.ExecuteTransaction(transaction); }
        Counter object;
    } owner;
    TxBuilder builder(&owner, 1, owner.object.ServerRef());
    const Add one(1);
    bench.Ours([&] {
        for (int32_t i = 0; i < kMany; i++) {
            builder.AddMethod(one);
            builder.EndTransaction();
        }
    });
    std::deque<std::shared_ptr<const RMethod>> queue;
    // Ours is slower: a transaction is a list of methods, which moves through the queue together with its kind and its
    // object.
    bench.Against("copies in a std::deque, and a virtual call", [&] {
        // The queue holds one method at most: each is executed and removed before the next is
        // added.
        for (int32_t i = 0; i < kMany; i++) {
            queue.push_back(one.Clone());
            queue.front()->Execute(owner.object);
            queue.pop_front();
        }
    });
    Keep(owner.object.sum);
}

BENCH(FlatMethods, "1000 methods flattened and read back, of 250 numbers each") {
    RTransaction transaction;
    std::vector<int32_t> numbers(250, 7);
    for (int32_t i = 0; i < 1000; i++) transaction.methods.push_back(std::make_shared<FireMethod>(numbers));
    // Has to follow the loop above, since the size depends on the methods in the list.
    std::vector<uint8_t> bytes(transaction.FlatSize({}));
    bench.Ours([&] {
        StaticOutputBuf buffer(bytes.data(), bytes.size());
        BinDataWriter out(&buffer, GetSwappingEndianizer());
        transaction.Flatten(out, {});
        Keep(RTransaction::UnFlatten(0, bytes.data(), bytes.size()));
    });
    // Ours is slower: it writes the whole megabyte before reading it back, while the copies of the loop stay in the
    // cache.
    bench.Against("a loop that copies and swaps the bytes", [&] {
        // Two passes, one for writing and one for reading, each over 1000 * 250 * 4 = 1,000,000
        // bytes.
        for (int32_t there = 0; there < 2; there++) {
            for (const auto& method : transaction.methods) {
                // The cast holds because the list was filled with FireMethod objects alone.
                const auto& its = static_cast<const FireMethod&>(*method).qeIndexes;
                std::vector<uint32_t> copy(its.size());
                for (size_t i = 0; i < its.size(); i++) copy[i] = __builtin_bswap32(static_cast<uint32_t>(its[i]));
                Keep(copy.data());
            }
        }
    });
}

BENCH(MethodToAnObject, "ten million methods to an object in the process") {
    constexpr int32_t kMany = 10000000;
    Counter object;
    const Add one(1);
    bench.Ours([&] {
        for (int32_t i = 0; i < kMany; i++) object.ExecuteMethod(one);
    });
    const RMethod& method = one;
    bench.Against("a virtual call", [&] {
        for (int32_t i = 0; i < kMany; i++) {
            Keep(&method);
            method.Execute(object);
        }
    });
    Keep(object.sum);
}
