// Values read from open files, element by element or many at once.
#pragma once
#include <optional>

#include "data/DataManager.h"
#include "mgcore/FileBuffers.h"

// The width of the numbers of which a type's values consist when their saved form is their form in memory but for the
// byte order; 0 for all other types.
uint32_t PlainNumberWidth(const TDImpPtr& type);

// Errors of readers as programs know them: a value that is cut short meets the end of the file.
MgErr AsFileError(MgErr err);

size_t SavedElementSize(const TDImpPtr& element, const FlatForm& form);  // 0 when it differs from value to value

class ElementReader {
public:
    ElementReader(File file, const TDImpPtr& element, const FlatForm& form);  // the type outlives it
    // The whole elements read into a place that holds values already: fewer than asked for at the end of the file, or
    // after an error.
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

// Where the records of a data log lie: moves the file to the next one. Called before the first and before each that
// need not lie behind the one before.
class RecordSource {
public:
    virtual MgErr SeekNext() = 0;
    virtual size_t Left() const = 0;    // records up to the end
    virtual size_t InARow() const = 0;  // how many follow each other from here; at least 1 when any are left
    virtual void Advance(size_t records) = 0;

protected:
    ~RecordSource() = default;
};

// An array of the sizes in dims; a single size of -1 stands for all that follow. 4 when the file holds fewer. The array
// then has its outer sizes cut, and defaults in the places that are left.
MgErr ReadArrayOfElements(File file, const TDImpPtr& element, const int32_t* dims, int32_t nDims, const TDImpPtr& type,
                          void* data, const FlatForm& form, RecordSource* records = nullptr);
// Sizes for the first got elements of an array with these sizes.
void RectangularizeArray(int32_t* dims, int32_t nDims, size_t got);

// Whether values of a string or array type may have any size.
bool HasAnySize(const TDImpPtr& type);
// Lets fill make a string or an array of any size, and turns that into a value of the given type where that has limits.
// 4 counts as success.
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
