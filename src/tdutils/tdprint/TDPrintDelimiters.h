// The punctuation of arrays and clusters in printed values: "[1, 2, ...]" and "{label => 1, ...}".
#pragma once
#include <string_view>

struct TDPrintDelimiters {
    std::string_view opening;
    std::string_view closing;
    std::string_view separator;  // between two elements
    std::string_view notShown;   // stands for elements that are left out
};
inline constexpr TDPrintDelimiters kArrayDelimiters = {"[", "]", ", ", "..."};
inline constexpr TDPrintDelimiters kClusterDelimiters = {"{", "}", ", ", "..."};
inline constexpr std::string_view kClusterLabelDelimiter = " => ";  // between an element's label and its value
