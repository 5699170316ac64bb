// INI files: ordered sections of ordered keys, read, changed and written back with the comments and the lines that
// nobody understands in their places.
//
// Names are compared without regard to letter case and surrounding white space; a second section or key of the same
// name adds to the first or replaces it. Texts are bytes. An object has no lock. Results are 1 for success, 0 for
// "there is none", and the negative codes below.
#pragma once
#include <cstdint>
#include <cstdio>
#include <iosfwd>

struct IniObject;

enum IniError : int32_t {
    kIniNoRoom = -2,    // a value cannot be split: the name leaves no room in a line
    kIniWideText = -3,  // a UTF-16 or UTF-32 file
    kIniNoFileName = -4,
    kIniEmptyName = -6,
    kIniNoMemory = -12,
    kIniNotWritable = -13,  // the target cannot be written or replaced
    kIniNotFound = -22,
    kIniWriteFailed = -28,
    kIniCannotRead = -5001,  // the file exists, but cannot be opened
    kIniReadFailed = -5002,
    kIniNoTemporary = -5003,  // the temporary file cannot be made
    kIniCannotWrite = -5004,  // the output file cannot be opened
    kIniNotInt = -5021,       // also a split character above 127
    kIniNotUInt = -5022,
    kIniNotBool = -5024,
};

enum IniReadFlags : int32_t {
    kIniReadEmptyValues = 1,   // a name and "=" alone are a key; else a line that is not understood
    kIniReadDoubleQuotes = 2,  // quotes around a value are taken off, remembered, and written again
    kIniReadSingleQuotes = 4,
    kIniReadColons = 8,     // ":" separates as well, and keys may stand before the first section: in "(null)"
    kIniReadComments = 16,  // comments, blank lines and lines that are not understood are kept; not when sorted
};

enum IniWriteFlags : int32_t {
    kIniWriteUTF8Mark = 1,
    kIniWriteSafely = 2,      // the file is always the old or the new one, and keeps its owner and permissions
    kIniWriteUniqueTemp = 4,  // the temporary file gets a name of its own; it always does
    kIniWriteBlanks = 8,      // " = " instead of "="
    kIniWriteComments = 16,
    kIniWriteSync = 32,  // the new file is on the disk then; after a safe write alone, it is the old or the new one
};

IniObject* IniNew(int32_t sorted);  // sorted: by name, else in the file's order; null when memory runs out
void IniFree(IniObject* ini);
int32_t IniSetReadOptions(IniObject* ini, int32_t readFlags);  // at first kIniReadDoubleQuotes
// Key lines above maxWidth bytes (-1: no limit) are written as several, named "<name> Line0001" and so on, which
// reading joins again; each ends behind a split character if there is one (0: anywhere). At first 80, 0 and 46.
int32_t IniSetWriteOptions(IniObject* ini, int32_t maxWidth, int32_t splitCharacter, int32_t writeFlags);
void IniSort(IniObject* ini);  // from now on new sections and keys are put in their places

// A read that fails leaves the object as it was.
int32_t IniLoadFile(IniObject* ini, const char* fileName);
int32_t IniReadStream(IniObject* ini, FILE* stream);
int32_t IniSaveFile(IniObject* ini, const char* fileName);
int32_t IniWriteStream(IniObject* ini, FILE* stream);
int32_t IniFileChanged(IniObject* ini);  // whether the file is no longer the one last loaded or saved

// Positions start at 1.
int32_t IniHasSection(IniObject* ini, const char* section);
int32_t IniHasKey(IniObject* ini, const char* section, const char* key);
int32_t IniSectionCount(IniObject* ini);
int32_t IniSectionNameAt(IniObject* ini, int32_t position, const char** name);
int32_t IniKeyCount(IniObject* ini, const char* section);
int32_t IniKeyNameAt(IniObject* ini, const char* section, int32_t position, const char** name);
int32_t IniKeyValueAt(IniObject* ini, const char* section, int32_t position, const char** value);

// The text as it stands in the file, valid until the key changes, and the text without its escapes, valid until the
// next call. The numbers are decimal, Booleans "True" and "False"; a blank value counts as none.
int32_t IniGetRaw(IniObject* ini, const char* section, const char* key, const char** value);
int32_t IniGetString(IniObject* ini, const char* section, const char* key, const char** value);
int32_t IniGetInt(IniObject* ini, const char* section, const char* key, int32_t* value);
int32_t IniGetUInt(IniObject* ini, const char* section, const char* key, uint32_t* value);
int32_t IniGetBool(IniObject* ini, const char* section, const char* key, int32_t* value);

// These make the section and the key when they are missing. quote: '"', '\'' or 0.
int32_t IniSetRaw(IniObject* ini, const char* section, const char* key, const char* value, char quote);
int32_t IniSetString(IniObject* ini, const char* section, const char* key, const char* text, int32_t quoted,
                     int32_t escaped);
int32_t IniSetQuotedString(IniObject* ini, const char* section, const char* key, const char* text);
int32_t IniSetInt(IniObject* ini, const char* section, const char* key, int32_t value);
int32_t IniSetBool(IniObject* ini, const char* section, const char* key, int32_t value);

int32_t IniRenameSection(IniObject* ini, const char* from, const char* to);  // to may be another section's name
int32_t IniRemoveKey(IniObject* ini, const char* section, const char* key);  // comments move to what follows
int32_t IniRemoveSection(IniObject* ini, const char* section);

// Looks for a file in folders that are separated by colons: 1 and its path in the first one where access() allows the
// mode, else 0 and an empty text.
int32_t FindFileInSearchList(const char* folders, std::string* path, const char* fileName, int32_t accessMode);
