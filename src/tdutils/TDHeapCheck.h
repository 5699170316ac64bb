// Descriptions of types for the heap checker: a line for each value, its details, and its parts.
#pragma once
#include <string>
#include <vector>

#include "tdcore/TDImpPtr.h"

// These add a description to the text.
MgErr GetHeapChkString(const TDImpPtr& type, LStrHandle* text);
MgErr GetHeapChkDetailsString(const TDImpPtr& type, LStrHandle* text);
MgErr GetHeapChkFullString(const TDImpPtr& type, LStrHandle* text);  // adds details for refnums and tags only

struct HeapChkSubElement {
    TDImpPtr type;
    std::string label;
    int32_t offset = -1;  // from the start of the data; -1: the part has no data of its own
};
enum HeapChkMode : uint32_t { kHeapChkDetails = 0, kHeapChkShort = 1, kHeapChkFull = 2 };
// Adds the parts of a type to the list. kErrNoMemory when memory runs out; the parts before that stay in the list.
MgErr GetHeapChkSubElements(const TDImpPtr& type, std::vector<HeapChkSubElement>* elements, uint32_t mode,
                            int32_t offset);
