// A list of short strings from a resource file, as the application's texts are stored: a 32-bit count in the file's
// byte order, and the strings.
#pragma once
#include "mgcore/Strings.h"

class StringListResource {
public:
    // Takes the handle out of its file; a damaged resource gives an empty list.
    explicit StringListResource(UHandle resource);
    ~StringListResource() { Dispose(); }
    StringListResource(const StringListResource&) = delete;
    StringListResource& operator=(const StringListResource&) = delete;

    ConstPStr Item(int32_t index) const;  // index counts from 0; null for an empty list; valid until the list changes
    void RemoveItem(int32_t index);
    void Dispose();

private:
    CPStrHandle m_list = nullptr;
};
