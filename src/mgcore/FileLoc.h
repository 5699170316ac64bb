// The place of a log or text file.
#pragma once

// The order of the virtual functions is fixed.
class FileLoc {
public:
    virtual ~FileLoc() = default;
    virtual FileLoc* Clone() const = 0;  // the caller owns it; null when memory runs out
    virtual const char* GetPath() const = 0;
};

enum FileLocKind : int {  // kinds that aren't listed use the name as it is
    kFileLocTemporary = 0,
    kFileLocFullName = 1,
    kFileLocTemporary2 = 2,
    kFileLocFullName2 = 3,
    kFileLocLog = 4,  // real-time targets have a folder for these
};

// In a folder that all users share, the user's name is added, unless the name contains it. The caller owns the result.
// Null for a null name or one that is too long, and when memory runs out.
FileLoc* NewFileLoc(int kind, const char* fileName, bool addTxt);
