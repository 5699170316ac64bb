// Arrays as tables of text, one row a line, and back. Pages of arrays with more dimensions have a header such as
// "[1, 0, 0]" and end with an empty line.
#include <algorithm>
#include <charconv>
#include <vector>

#include "execsupp/FormatLanguage.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"

namespace {

// A format given by the caller wins. A null or empty one gives "%s" for strings and "%g" for the
// rest. The result may point into the caller's bytes, so these must outlive it.
std::string_view ElementFormat(const TDImpPtr& element, int32_t length, const uint8_t* format) {
    const std::string_view given = TextOf(format, length);
    return !given.empty() ? given : element.IsStringOrSubString() ? "%s" : "%g";
}

// Appends the whole table to one string by recursion, one dimension a level. The writer keeps
// pointers and references to the dimensions, the element type and the delimiter, so the caller's
// data must outlive it.
class TableWriter {
public:
    TableWriter(const SliceRec& array, int32_t nDims, const TDImpPtr& element, std::string_view format,
                std::string_view delimiter)
        : m_dims(array.dims),
          m_nDims(nDims),
          m_element(element),
          m_format(format, FormatReader::kToFormat),
          m_delimiter(delimiter),
          m_indices(static_cast<size_t>(nDims)) {}

    // Starts with dimension 0 and the first element. The last dimension writes the cells of one
    // row, and the outer ones call Write again for each index. For 2 by 3 elements the outer level
    // runs twice, and each inner call adds three cells, two delimiters and a line end. The first
    // error stops everything.
    MgErr Write(int32_t dimension, uint8_t* data) {
        const SubArrayDim& dim = m_dims[dimension];
        // The stride counts bytes and comes from the slice, so neighbours in the table need not be
        // neighbours in memory.
        for (int64_t i = 0; i < dim.size; i++, data += dim.stride) {
            if (dimension == m_nDims - 1) {
                if (i) m_text += m_delimiter;
                if (const MgErr err = m_format.Write(m_element, data, &m_text)) return err;
                continue;
            }
            // Must be set before Header and the recursion, because Header reads it.
            m_indices[static_cast<size_t>(dimension)] = i;
            // With one or two dimensions this is never true, since the number compared is
            // negative. With three, each index of dimension 0 is a page.
            const bool isPage = dimension == m_nDims - 3;
            if (isPage) Header();
            if (const MgErr err = Write(dimension + 1, data)) return err;
            if (isPage) m_text += '\n';
        }
        // A row without elements adds no line end, so an array of 3 by 0 elements gives an empty
        // text.
        if (dimension == m_nDims - 1 && dim.size > 0) m_text += '\n';
        return kErrNone;
    }
    const std::string& Text() const { return m_text; }

private:
    // Writes the last two indices as 0 whatever m_indices holds, because the row index is stored
    // there too. In an array of 2 by 3 by 4, m_indices[1] is still 2 from the first page when the
    // header "[1, 0, 0]" of the second is written.
    void Header() {
        m_text += '[';
        for (size_t i = 0; i < m_indices.size(); i++)
            m_text += (i ? ", " : "") + std::to_string(i + 2 < m_indices.size() ? m_indices[i] : 0);
        m_text += "]\n";
    }

    const SubArrayDim* const m_dims;
    const int32_t m_nDims;
    const TDImpPtr& m_element;
    const FormatOfOne m_format;
    const std::string_view m_delimiter;
    std::vector<int64_t> m_indices;
    std::string m_text;
};

// Finds the fields of a text. In a one-dimensional array line ends belong to the fields.
class TableReader {
public:
    TableReader(std::string_view text, int32_t nDims, std::vector<std::string_view> delimiters)
        : m_text(text), m_nDims(nDims), m_delimiters(std::move(delimiters)) {
        // Without a delimiter the fields are parted by tabs. The views refer to bytes of the
        // caller, as does the text.
        if (m_delimiters.empty()) m_delimiters.push_back("\t");
        // Row takes the first delimiter that fits, so the longest must come first: with "," and
        // ",," the text ",," is one delimiter and not two.
        std::stable_sort(m_delimiters.begin(), m_delimiters.end(), [](auto a, auto b) { return a.size() > b.size(); });
        // Reading the first byte needs delimiters that are not empty; the function Delimiters sees
        // to that.
        for (std::string_view one : m_delimiters) m_mayEnd[static_cast<uint8_t>(one[0])] = true;
        // The first is the longest after sorting, so if it is one byte long, all are.
        m_areBytes = m_delimiters[0].size() == 1;
        if (nDims > 1) m_mayEnd['\r'] = m_mayEnd['\n'] = true;
    }

    struct Page {
        std::vector<int32_t> indices;  // of the outer dimensions
        struct Field {
            uint32_t start, end;  // positions in the text
        };
        std::vector<Field> fields;
        // Each entry is one past the last field of its row: rows of three and two fields give 3
        // and 5.
        std::vector<size_t> rowEnds;  // positions in the fields
    };
    // Each turn of the outer loop makes a page and each turn of the inner one a row. With up to
    // two dimensions the inner loop runs to the end of the text, so there is one page at most.
    // Each Row and each Header moves m_at forward, which is what ends the loops.
    std::vector<Page> Read() {
        std::vector<Page> pages;
        while (m_at < m_text.size()) {
            Page page;
            if (m_nDims > 2) page.indices = Header();
            while (m_at < m_text.size()) {
                if (m_nDims > 2 && LineEnd(m_at)) {
                    m_at += LineEnd(m_at);
                    break;
                }
                const size_t start = m_at;
                Row(&page.fields);
                page.rowEnds.push_back(page.fields.size());
                if (page.rowEnds.size() > 1 || m_nDims > 2) continue;
                // Reserves room for the others, since most rows are like the first one.
                const size_t alike = std::min((m_text.size() - start) / (m_at - start) + 2, m_text.size() - m_at);
                page.rowEnds.reserve(alike);
                page.fields.reserve(std::min(alike * page.fields.size(), m_text.size()));
            }
            pages.push_back(std::move(page));
        }
        return pages;
    }

private:
    // A "\r\n" counts as one line end; taken as two, it would add an empty row, or end a page too
    // early.
    size_t LineEnd(size_t at) const {  // the length of a line end there, or 0
        if (at >= m_text.size() || (m_text[at] != '\r' && m_text[at] != '\n')) return 0;
        return m_text.substr(at).starts_with("\r\n") ? 2 : 1;
    }
    // Takes the first line of a page and returns exactly nDims - 2 indices, which the code for the
    // sizes relies on. With three dimensions "[1, 0, 0]" gives just the 1. Missing, unreadable and
    // negative numbers become 0, as from_chars leaves the index alone when it fails.
    std::vector<int32_t> Header() {
        const size_t end = std::min(m_text.find_first_of("\r\n", m_at), m_text.size());
        std::string_view line = m_text.substr(m_at, end - m_at);
        m_at = end + LineEnd(end);
        std::vector<int32_t> indices;
        if (line.starts_with('[')) line.remove_prefix(1);
        while (indices.size() + 2 < static_cast<size_t>(m_nDims)) {
            line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
            int32_t index = 0;
            std::from_chars(line.data(), line.data() + line.size(), index);
            indices.push_back(std::max(index, 0));
            const size_t comma = line.find(',');
            line.remove_prefix(comma == std::string_view::npos ? line.size() : comma + 1);
        }
        return indices;
    }
    // Adds the fields of one row and leaves m_at behind its line end. A delimiter at the end of a
    // row is followed by an empty field, so "a\t" has two fields.
    void Row(std::vector<Page::Field>* fields) {
        size_t start = m_at;
        for (size_t at = m_at;;) {
            while (at < m_text.size() && !m_mayEnd[static_cast<uint8_t>(m_text[at])]) at++;
            // Line ends are looked for before delimiters, so with several dimensions a delimiter
            // that starts with a line end never parts fields.
            if (at == m_text.size() || (m_nDims > 1 && LineEnd(at))) {
                const std::string_view last = m_text.substr(start, at - start);
                // A one-dimensional text may close with a line end that is no part of the data:
                // "1\t2\n" gives "1" and "2". Just one is removed, and just from the last field.
                const size_t lineEnd =
                    m_nDims > 1 ? 0 : last.ends_with("\r\n") ? 2 : last.ends_with('\r') || last.ends_with('\n');
                fields->push_back({static_cast<uint32_t>(start), static_cast<uint32_t>(at - lineEnd)});
                m_at = at + LineEnd(at);
                return;
            }
            // If all delimiters are single bytes, the byte found is a whole delimiter and the
            // search below is skipped. Otherwise the length may stay 0, and the byte belongs to
            // the field.
            size_t length = m_areBytes;
            for (std::string_view one : m_delimiters)
                if (!length && m_text.substr(at).starts_with(one)) length = one.size();
            if (length) {
                fields->push_back({static_cast<uint32_t>(start), static_cast<uint32_t>(at)});
                start = at + length;
            }
            at += std::max<size_t>(length, 1);
        }
    }

    const std::string_view m_text;
    const int32_t m_nDims;
    std::vector<std::string_view> m_delimiters;  // the longest first
    bool m_mayEnd[256] = {};  // whether a field may end at such a byte
    bool m_areBytes;          // whether each delimiter is a single byte
    size_t m_at = 0;
};

// The delimiter is either plain bytes or a handle to an array of strings, for which the length is
// not used. An empty single delimiter or a null array leaves the list empty, which means tabs; an
// empty string within an array is an error.
MgErr Delimiters(int32_t length, const void* delimiter, bool isArray, std::vector<std::string_view>* out) {
    if (!isArray) {
        const std::string_view one = TextOf(static_cast<const uint8_t*>(delimiter), length);
        if (!one.empty()) out->push_back(one);
        return kErrNone;
    }
    const auto array = static_cast<LStrArrayHandle>(const_cast<void*>(delimiter));
    for (int32_t i = 0; array && i < (*array)->cnt; i++) {
        out->push_back(TextOf((*array)->elt[i]));
        if (out->back().empty()) return kErrBadArg;
    }
    return kErrNone;
}

}  // namespace

MgErr ArrayToTable(const SliceRec* array, const DSTM* types, uint32_t type, int32_t formatLength, const uint8_t* format,
                   LStrHandle* output, int32_t delimiterLength, const uint8_t* delimiter) try {
    const TDImpPtr& td = types->Get(type).type;
    if (!array || !output || !td.IsArrayBase()) return kErrBadArg;
    const auto nDims = static_cast<int32_t>(td.NumDims());
    const TDImpPtr& element = GetEltTDRFromContainer(td);
    const std::string_view given = TextOf(delimiter, delimiterLength);
    TableWriter writer(*array, nDims, element, ElementFormat(element, formatLength, format),
                       given.empty() ? "\t" : given);
    // The output is set only after the whole text has been made, so an error in an element leaves
    // it as it was.
    if (const MgErr err = writer.Write(0, array->data)) return err;
    return StdStringToLStrHandleSafe(writer.Text(), output);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Reads the text twice in effect: first as positions of fields, which give the sizes, then to
// convert the fields into an array of that size. Rows may differ in length; the longest row and
// the page with the most rows decide.
MgErr TableToArray(int32_t length, const uint8_t* text, int32_t formatLength, const uint8_t* format, const DSTM* types,
                   uint32_t type, UHandle* array, int32_t delimiterLength, const void* delimiter,
                   int32_t delimiterIsArray) try {
    const TDImpPtr& td = types->Get(type).type;
    if (!array || !td.IsArray()) return kErrBadArg;
    std::vector<std::string_view> delimiters;
    if (const MgErr err = Delimiters(delimiterLength, delimiter, delimiterIsArray != 0, &delimiters)) return err;
    const std::string_view whole = TextOf(text, length);
    if (whole.empty()) {
        td.DeflateData(array, array + 1, true);
        *array = nullptr;
        return kErrNone;
    }

    const auto nDims = static_cast<int32_t>(td.NumDims());
    const auto pages = TableReader(whole, nDims, std::move(delimiters)).Read();
    size_t rows = 0, columns = 0;
    std::vector<int32_t> sizes(static_cast<size_t>(nDims), 1);
    for (const TableReader::Page& page : pages) {
        rows = std::max(rows, page.rowEnds.size());
        size_t start = 0;
        for (const size_t end : page.rowEnds) {
            columns = std::max(columns, end - start);
            start = end;
        }
    }
    // The headers tell where each page belongs, if there is a page for each place.
    size_t places = 1;
    // For pages [0, 0], [0, 1], [1, 0] and [1, 1] the sizes are 2 and 2, and the 4 places equal
    // the 4 pages. The product is left alone once it exceeds the number of pages, so that it can't
    // overflow.
    for (size_t i = 0; i + 2 < sizes.size(); i++) {
        for (const TableReader::Page& page : pages)
            sizes[i] = std::max(sizes[i], page.indices[i] == INT32_MAX ? INT32_MAX : page.indices[i] + 1);
        places = places > pages.size() ? places : places * static_cast<size_t>(sizes[i]);
    }
    // If the numbers differ, the headers are ignored and the pages are stacked along the third
    // dimension from the end, the others being 1.
    if (nDims > 2 && places != pages.size()) {
        std::fill(sizes.begin(), sizes.end(), 1);
        sizes[sizes.size() - 3] = static_cast<int32_t>(pages.size());
    }
    if (nDims > 1) sizes[sizes.size() - 2] = static_cast<int32_t>(rows);
    sizes.back() = static_cast<int32_t>(columns);

    size_t count;
    if (!static_cast<const TDArrayBaseImp&>(*td).CountElts(sizes.data(), &count)) return kErrNoMemory;
    // New elements have their default values; so do the fields that are missing.
    if (const MgErr err = SetArraySizeFromTDPtr(td, array, 0)) return err;
    if (const MgErr err = SetArraySizeFromTDPtr(td, array, count)) return err;
    if (!*array) return kErrNone;
    // The sizes stand in front of the elements, one int32_t for each dimension.
    std::copy(sizes.begin(), sizes.end(), reinterpret_cast<int32_t*>(**array));

    const TDImpPtr& element = GetEltTDRFromContainer(td);
    const FormatOfOne elementFormat(ElementFormat(element, formatLength, format), FormatReader::kToScan);
    const uint32_t size = element.DataSize();
    uint8_t* place = ArrayElts(td, *array);
    for (const TableReader::Page& page : pages) {
        size_t field = 0;
        // The place moves on by a full row even if the page has fewer rows or the row fewer
        // fields. With 3 columns of 8 bytes each row takes 24, and a row of two fields leaves the
        // last 8 at their default. Pages are stored in the order of the text.
        for (size_t row = 0; row < rows; row++, place += columns * size)
            for (size_t column = 0; row < page.rowEnds.size() && field < page.rowEnds[row]; column++) {
                const auto [start, end] = page.fields[field++];
                elementFormat.Scan(whole.substr(start, end - start), element, place + column * size, types);
            }
    }
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
