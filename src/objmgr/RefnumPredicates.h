// The owner of a kind of refnums registers here how to recognise a valid refnum. Any thread may ask.
#pragma once
#include <initializer_list>

#include "mgcore/MgTypes.h"

// Gets the arguments of CallIsARefnumFunction, of which the second is the refnum. Not 0 means valid.
using IsARefnumFunction = int64_t (*)(int64_t, int64_t refnum, int64_t);

MgErr RegisterIsARefnumFunction(int32_t kind, IsARefnumFunction function);  // replaces the kind's earlier function
// The same, as long as the engine is loaded:
//
//     static const RefnumTest gMenus({kRefnumMenu}, [](int64_t, int64_t refnum, int64_t) -> int64_t { ... });
struct RefnumTest {
    RefnumTest(std::initializer_list<int32_t> kinds, IsARefnumFunction function) {
        for (const int32_t kind : kinds) RegisterIsARefnumFunction(kind, function);
    }
};
int64_t CallIsARefnumFunction(int32_t kind, int64_t first, int64_t refnum, int64_t third);
