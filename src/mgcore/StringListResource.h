// A list of short strings out of a resource file, as the application's texts come: a 32-bit count in the file's byte
// order and the strings.
#pragma once
#include "mgcore/Strings.h"

class StringListResource {
public:
    explicit StringListResource(UHandle resource);  // takes it out of its file; a damaged one gives an empty list
    ~StringListResource() { Dispose(); }
    StringListResource(const StringListResource&) = delete;
    StringListResource& operator=(const StringListResource&) = delete;

    ConstPStr Item(int32_t index) const;  // from 0; null for an empty list; valid until the list changes
    void RemoveItem(int32_t index);
    void Dispose();

private:
    CPStrHandle m_list = nullptr;
};
