// What the heap checker shows of types: a line on each value's type, details, and what to descend into.
#pragma once
#include <string>
#include <vector>

#include "tdcore/TDImpPtr.h"

// They append to the text.
MgErr GetHeapChkString(const TDImpPtr& type, LStrHandle* text);
MgErr GetHeapChkDetailsString(const TDImpPtr& type, LStrHandle* text);
MgErr GetHeapChkFullString(const TDImpPtr& type, LStrHandle* text);  // details, of refnums and tags only

struct HeapChkSubElement {
    TDImpPtr type;
    std::string label;
    int32_t offset = -1;  // from the start of the data; -1: it has none of its own
};
enum HeapChkMode : uint32_t { kHeapChkDetails = 0, kHeapChkShort = 1, kHeapChkFull = 2 };
// Appends them. 2 when memory runs out; those before stay.
MgErr GetHeapChkSubElements(const TDImpPtr& type, std::vector<HeapChkSubElement>* elements, uint32_t mode,
                            int32_t offset);
