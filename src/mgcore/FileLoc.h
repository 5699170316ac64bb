// Where a log or text file lies.
#pragma once

// The order of the virtual functions is fixed.
class FileLoc {
public:
    virtual ~FileLoc() = default;
    virtual FileLoc* Clone() const = 0;  // the caller's; null when memory runs out
    virtual const char* GetPath() const = 0;
};
