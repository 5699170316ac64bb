/*
 * Checks that registered objects in foreign storage are destroyed in reverse order, and only once.
 */
#include "mgcore/MGPlacementDeletor.h"

#include <new>
#include <string>

namespace {

std::string gDestroyed;

struct Thing {
    char name;
    ~Thing() { gDestroyed += name; }
};

TEST(MGPlacementDeletorTest, DestroysTheNewestFirstAndForgetsThem) {
    alignas(Thing) char storage[2][sizeof(Thing)];
    Thing* x = new (storage[0]) Thing{'X'};
    // Holds on to the variable x itself, since DeleteAll sets it to null; x must therefore outlive
    // that call.
    MGPlacementDeletor::Register(new MGPlacementDelete<Thing>(x));
    Thing* y = new (storage[1]) Thing{'Y'};
    MGPlacementDeletor::Register(new MGPlacementDelete<Thing>(y));
    MGPlacementDeletor::DeleteAll();
    MGPlacementDeletor::DeleteAll();
    EXPECT_EQ("YX", gDestroyed);
    EXPECT_EQ(nullptr, x);
    EXPECT_EQ(nullptr, y);
}

}  // namespace
