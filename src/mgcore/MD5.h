// MD5 digests, by which files, VIs and libraries are told apart. They protect nothing.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

using MD5Bytes = std::array<uint8_t, 16>;
MD5Bytes MD5Of(const void* bytes, size_t length);
