// Identities of items for the tests of the linker.
#pragma once
#include <gtest/gtest.h>

#include "linker/LinkIdentity.h"
#include "mgcore/PathRef.h"
#include "tdcore/QualifiedName.h"

inline LinkIdentity LinkId(const char* text, uint64_t context = 1, const char* path = "/a/b.vi") {
    QualifiedName name;
    EXPECT_EQ(0, name.SetFromString(text));
    return LinkIdentity::Intern(name, context, path ? AutoPath(PathRef(path, PathRefFormatUnix())).Get() : nullptr);
}
