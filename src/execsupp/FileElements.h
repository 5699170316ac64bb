// Values read from open files, element by element or many at once.
#pragma once
#include <optional>

#include "data/DataManager.h"
#include "mgcore/FileBuffers.h"

// The width of the numbers in a type whose values hold nothing else and are saved as they are in memory, but for the
// byte order; 0 for all other types.
uint32_t PlainNumberWidth(const TDImpPtr& type);

// Turns errors of readers into those that programs know: a value that is cut short meets the end of the file.
MgErr AsFileError(MgErr err);

size_t SavedElementSize(const TDImpPtr& element, const FlatForm& form);  // 0 when it differs from value to value

class ElementReader {
public:
    ElementReader(File file, const TDImpPtr& element, const FlatForm& form);  // the type must outlive the reader
    // Reads whole elements into a place that holds values already, and answers how many: fewer than count at the end of
    // the file, or after an error.
    size_t Read(uint8_t* place, size_t count);
    MgErr Error() const { return m_error; }  // 4 at the end of the file

private:
    bool ReadValues(uint8_t* place, size_t count);

    const File m_file;
    const TDImpPtr& m_element;
    const FlatForm m_form;
    const uint32_t m_width;
    const size_t m_size;
    size_t m_savedSize = 0;  // 0 also when nobody knows how much the file holds
    MgErr m_error = kErrNone;
    std::optional<FileInputBuf> m_in;
    std::optional<QXDataReader> m_reader;
};

// Knows where the records of a data log lie. SeekNext moves the file to the next one: it is called before the first
// record, and before each that may not lie right behind the one before.
class RecordSource {
public:
    virtual MgErr SeekNext() = 0;
    virtual size_t Left() const = 0;    // records up to the end
    virtual size_t InARow() const = 0;  // how many lie one after the other from here; at least 1 when any are left
    virtual void Advance(size_t records) = 0;

protected:
    ~RecordSource() = default;
};

// Reads an array of the sizes in dims; a single size of -1 stands for all that follow. kErrEOF when the file holds
// fewer elements: then the array's outer sizes are cut, and the places that are left have default values.
MgErr ReadArrayOfElements(File file, const TDImpPtr& element, const int32_t* dims, int32_t nDims, const TDImpPtr& type,
                          void* data, const FlatForm& form, RecordSource* records = nullptr);
// Cuts the sizes of an array to those for its first got elements.
void RectangularizeArray(int32_t* dims, int32_t nDims, size_t got);

// Whether values of a string or array type may have any size.
bool HasAnySize(const TDImpPtr& type);
// Lets fill make a string or an array of any size, and turns that into a value of the given type where the type has
// limits. An error kErrEOF of fill counts as success.
template <class Fill>
MgErr FillPlainly(const TDImpPtr& plain, const TDImpPtr& type, void* data, Fill fill) {
    if (HasAnySize(type)) return fill(data);
    UHandle fresh = nullptr;
    MgErr err = fill(&fresh);
    if (!err || err == kErrEOF)
        if (const MgErr copied = plain.CopyDataConvert(type, &fresh, data)) err = copied;
    plain.DeflateDataEx(&fresh, true);
    return err;
}
