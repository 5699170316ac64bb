// Where a log or text file lies.
#pragma once

// The order of the virtual functions is fixed.
class FileLoc {
public:
    virtual ~FileLoc() = default;
    virtual FileLoc* Clone() const = 0;  // the caller's; null when memory runs out
    virtual const char* GetPath() const = 0;
};

enum FileLocKind : int {  // the others take the name as it is
    kFileLocTemporary = 0,
    kFileLocFullName = 1,
    kFileLocTemporary2 = 2,
    kFileLocFullName2 = 3,
    kFileLocLog = 4,  // real-time targets have a folder for these
};

// In a folder for everybody the name gets the user's, unless it is there. The caller's; null for a null name, for one
// that is too long, and when memory runs out.
FileLoc* NewFileLoc(int kind, const char* fileName, bool addTxt);
