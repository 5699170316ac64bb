/*
 * Writes a rectangle as one string, to compare and print all edges together.
 */
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

// "top left bottom right"
inline std::string Text(const Rect& r) {
    return std::to_string(r.top) + " " + std::to_string(r.left) + " " + std::to_string(r.bottom) + " " +
           std::to_string(r.right);
}
