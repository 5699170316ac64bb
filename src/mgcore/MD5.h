// MD5 digests, which distinguish files, VIs and libraries. They give no security.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

using MD5Bytes = std::array<uint8_t, 16>;
MD5Bytes MD5Of(const void* bytes, size_t length);
