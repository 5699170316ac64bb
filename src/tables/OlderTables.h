// The tables of the first panels.
#pragma once
class BasicObject;

constexpr int32_t kOlderTableClass = 92;
bool OlderTableHasStrictRefs(const BasicObject* table);  // whether references to it tell the type of its value
