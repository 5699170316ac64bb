// A network disk whose server has gone keeps whoever asks for a file there for ever. The user interface looks first.
#pragma once
#include <cstdint>

class PathRef;

// Waits a second at most, and not again while the last question to that disk has no answer.
bool DiskAnswers(const PathRef& path);
// The same for what the links in a folder lead to. When they don't, FListDirOpt can list the links themselves.
bool LinksAnswer(const PathRef& folder);
constexpr uint32_t kDirLinksStay = 0x80000000;
