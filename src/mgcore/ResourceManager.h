// Resource files by reference number; see also the public header. RFReader and RFReadWrite are for code that holds a
// file itself.
#pragma once
#include <iosfwd>  // for std::string; whoever reads one includes <string>

#include "mgcore/MgTypes.h"
#include "qxrt/Resources.h"

class ResChain;
class ResFile;
class Resource;

// The file or chain of a number; never null: NULLResFile, which answers 13, for an unknown number or one of the other
// kind.
ResFile* FindResFile(uint32_t file);
ResChain* FindResChain(uint32_t fileOrChain);
// Gives a file a number. RCloseFile closes and deletes the file. 0 when memory runs out.
uint32_t RegisterResFile(ResFile* file);

// These do the same as the C functions, with texts of any length.
MgErr RGetStrResourceString(uint32_t file, std::string& text, int32_t id);
MgErr RGetIndStringHandle(uint32_t file, std::string& text, int32_t id, int32_t index);
MgErr RGetIndLStringString(uint32_t file, std::string& text, int32_t id, int32_t index, uint32_t listType);

// A text from a list in the application's own resource file, which is made of resource/strings.txt; empty for none.
std::string GetAppIndString(int32_t id, int32_t index);
std::string GetAppStrResource(int32_t id);  // a single text from that file

// The order of the virtual functions and of the fields is fixed.
class RFReader {
public:
    RFReader() = default;
    explicit RFReader(ResChain* file) : m_file(file) {}  // the file must outlive the reader
    explicit RFReader(uint32_t refNum);                  // the file or chain stays open
    virtual ~RFReader();
    RFReader(const RFReader&) = delete;
    RFReader& operator=(const RFReader&) = delete;
    virtual uint32_t GetRefNum();  // a number for the file; made at the first call, and valid as long as this object

    MgErr Open(Path path, uint32_t permission, uint32_t* type, uint32_t* creator);  // the reader owns the file
    MgErr Close();

    // Answers the bytes in their place, valid until the file is closed or the resource is changed.
    MgErr GetPtr(uint32_t type, int32_t id, const uint8_t** bytes, uint32_t* size);
    MgErr GetNamedPtr(uint32_t type, ConstPStr name, const uint8_t** bytes, uint32_t* size);
    // The caller owns the handle, and the resource leaves memory.
    MgErr GetHandle(uint32_t type, int32_t id, UHandle* data);
    MgErr GetNamedHandle(uint32_t type, ConstPStr name, UHandle* data);

protected:
    bool m_owns = false;
    ResChain* m_file = nullptr;
    uint32_t m_refNum = 0;  // made by GetRefNum
};

class RFReadWrite : public RFReader {
public:
    RFReadWrite() = default;
    explicit RFReadWrite(uint32_t refNum);  // the number must be that of a file
    uint32_t GetRefNum() override;

    MgErr AddFromPtr(const void* bytes, uint32_t size, uint32_t type, int32_t id, ConstPStr name);
    MgErr AddFromHandle(UHandle data, bool takeOver, uint32_t type, int32_t id, ConstPStr name);
    static MgErr Create(Path path, bool replace, uint32_t creator, uint32_t type, uint32_t permissions);

private:
    ResFile* GetFile();
};

class IServiceObject;
IServiceObject* GetResourceManagerService();
