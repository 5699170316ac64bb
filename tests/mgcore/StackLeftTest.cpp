/*
 * Asks IsStackShort at the start of a thread with a stack of only 192 KiB, where the answer must
 * be no.
 */
#include "mgcore/StackLeft.h"

#include <pthread.h>

#include <gtest/gtest.h>

// Hosts call from threads with little room.
TEST(StackLeftTest, ASmallStackIsNotShortFromTheStart) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, 192 * 1024);
    pthread_t thread;
    const auto ask = [](void* answer) -> void* {
        *static_cast<bool*>(answer) = IsStackShort();
        return nullptr;
    };
    // Starts as true, so the test also fails if the thread leaves no answer.
    bool small = true;
    ASSERT_EQ(0, pthread_create(&thread, &attributes, ask, &small));
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
    EXPECT_FALSE(small);
}
