// The texts with which the typed-data printer writes arrays and clusters: "[1, 2, ...]" and "{label => 1, ...}".
#pragma once
#include <string_view>

struct TDPrintDelimiters {
    std::string_view opening;
    std::string_view closing;
    std::string_view separator;  // between two elements
    std::string_view notShown;   // in place of elements that are left out
};
inline constexpr TDPrintDelimiters kArrayDelimiters = {"[", "]", ", ", "..."};
inline constexpr TDPrintDelimiters kClusterDelimiters = {"{", "}", ", ", "..."};
inline constexpr std::string_view kClusterLabelDelimiter = " => ";  // between an element's label and its value
