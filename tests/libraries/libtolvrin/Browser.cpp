// A browser of the network for tests, which always finds the same:
//
//     \\localhost   Plant            Temp (a number), Name (a text), Line (a number, and a container)   Speed
//     \\other       nothing below
#include <cwchar>
#include <string>
#include <vector>

#include "variable/dynamic/BrowseCache.h"

namespace {

using Item = zd::variable::ITrevanoBrowser::Item;

// A thing is found when its folder equals the browser's location to the letter, so each child
// spells out its parent's whole path.
struct Entry {
    const wchar_t *folder, *name;
    uint16_t flags, kind, typeCode, access;
};
// Next hands out the entries of one folder in this order. Line is both an entry of Plant and, by
// the last row's folder, a place that holds Speed.
constexpr Entry kEntries[] = {
    {L"\\\\", L"localhost", 0, 1, 0, 0},
    {L"\\\\", L"other", 0, 1, 0, 0},
    {L"\\\\localhost", L"Plant", 0, 2, 0, 0},
    {L"\\\\localhost\\Plant", L"Temp", 1, 4, 3, 3},
    {L"\\\\localhost\\Plant", L"Name", 1, 4, 4101, 1},
    {L"\\\\localhost\\Plant", L"Line", 0, 4, 3, 3},
    {L"\\\\localhost\\Plant", L"Hidden", 1, 3, 3, 3},
    {L"\\\\localhost\\Plant\\Line", L"Speed", 1, 4, 9, 3},
};

class Browser final : public zd::variable::ITrevanoBrowser {
public:
    const wchar_t* GetLocation() override { return m_location.c_str(); }
    // Brings the path to the spelling of the table, so that "\\.\Plant\" finds what
    // "\\localhost\Plant" does, and starts the search again.
    int32_t Navigate(const wchar_t* path) override {
        m_location = path;
        if (m_location.starts_with(L"\\\\.")) m_location.replace(2, 1, L"localhost");
        // The root "\\" has just two characters and must keep them, or its entries would no longer
        // match.
        if (m_location.size() > 2 && m_location.ends_with(L'\\')) m_location.pop_back();
        m_next = 0;
        return m_location.starts_with(L"\\\\away") ? -1 : 0;
    }
    int32_t Refresh(const wchar_t* path) override { return Navigate(path); }
    // Goes on behind the entry found last. At the end it answers -1, and keeps doing so until
    // Navigate sets m_next back.
    int32_t Next(uint32_t, Item* item) override {
        for (; m_next < std::size(kEntries); m_next++) {
            const Entry& entry = kEntries[m_next];
            if (m_location != entry.folder) continue;
            // The return below skips the loop's own increment; without this step the same entry
            // would come for ever.
            m_next++;
            item->parts = Item::kHasTypeCode;
            item->name = entry.name;
            item->flags = entry.flags;
            item->kind = entry.kind;
            item->typeCode = entry.typeCode;
            item->access = entry.access;
            return 0;
        }
        return -1;
    }
    // There is no count of references: the first call ends the object that NewTrevanoBrowser made.
    void Release() override { delete this; }

private:
    std::wstring m_location;
    size_t m_next = 0;
};

}  // namespace

extern "C" int32_t NewTrevanoBrowser(void*, void*, zd::variable::ITrevanoBrowser** browser) {
    *browser = new Browser;
    return 1;
}
