// Resource files by reference number; the C functions stand in the public header. RFReader and RFReadWrite are for code
// that holds a file itself.
#pragma once
#include <iosfwd>  // names std::string; whoever reads one includes <string>

#include "mgcore/MgTypes.h"
#include "qxrt/Resources.h"

class ResChain;
class ResFile;
class Resource;

// What a number stands for, never null: NULLResFile answers 13 for one that is unknown or of the other kind.
ResFile* FindResFile(uint32_t file);
ResChain* FindResChain(uint32_t fileOrChain);
// Makes a number for a file, which RCloseFile closes and deletes; 0 when memory runs out.
uint32_t RegisterResFile(ResFile* file);

// As the C functions, into texts of any length.
MgErr RGetStrResourceString(uint32_t file, std::string& text, int32_t id);
MgErr RGetIndStringHandle(uint32_t file, std::string& text, int32_t id, int32_t index);
MgErr RGetIndLStringString(uint32_t file, std::string& text, int32_t id, int32_t index, uint32_t listType);

// A text of the application's own resource file, from its lists in resource/strings.txt; empty when there is none.
std::string GetAppIndString(int32_t id, int32_t index);
std::string GetAppStrResource(int32_t id);  // a text alone

// The order of the virtual functions and of the fields is fixed.
class RFReader {
public:
    RFReader() = default;
    explicit RFReader(ResChain* file) : m_file(file) {}  // borrowed
    explicit RFReader(uint32_t refNum);                  // of a file or a chain, which stays open
    virtual ~RFReader();
    RFReader(const RFReader&) = delete;
    RFReader& operator=(const RFReader&) = delete;
    virtual uint32_t GetRefNum();  // a number for the file, made on first use and valid as long as this object

    MgErr Open(Path path, uint32_t permission, uint32_t* type, uint32_t* creator);  // and owns it
    MgErr Close();

    // The bytes where they are, valid until the file is closed or the resource changed.
    MgErr GetPtr(uint32_t type, int32_t id, const uint8_t** bytes, uint32_t* size);
    MgErr GetNamedPtr(uint32_t type, ConstPStr name, const uint8_t** bytes, uint32_t* size);
    // The caller owns the handle; the resource leaves memory.
    MgErr GetHandle(uint32_t type, int32_t id, UHandle* data);
    MgErr GetNamedHandle(uint32_t type, ConstPStr name, UHandle* data);

protected:
    bool m_owns = false;
    ResChain* m_file = nullptr;
    uint32_t m_refNum = 0;  // what GetRefNum made
};

class RFReadWrite : public RFReader {
public:
    RFReadWrite() = default;
    explicit RFReadWrite(uint32_t refNum);  // of a file
    uint32_t GetRefNum() override;

    MgErr AddFromPtr(const void* bytes, uint32_t size, uint32_t type, int32_t id, ConstPStr name);
    MgErr AddFromHandle(UHandle data, bool takeOver, uint32_t type, int32_t id, ConstPStr name);
    static MgErr Create(Path path, bool replace, uint32_t creator, uint32_t type, uint32_t permissions);

private:
    ResFile* GetFile();
};

class IServiceObject;
IServiceObject* GetResourceManagerService();
