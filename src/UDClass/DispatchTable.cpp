/*
 * Builds a class's table from those of its parents. The rows of the parent class are copied first,
 * which keeps its methods in their places; then the interfaces add their methods and rows, and the
 * class's own methods replace inherited ones or go to the end. Last, the interface rows and the
 * list of data spaces are brought in line with the result.
 */
#include "UDClass/DispatchTable.h"

#include <algorithm>

#include "UDClass/OMUDClass.h"
#include "execsys/VIProgram.h"
#include "vi/VI.h"

int32_t DispatchRow::Find(std::string_view name) const {
    const auto found =
        std::find_if(entries.begin(), entries.end(), [&](const auto& entry) { return entry.name == name; });
    return found == entries.end() ? -1 : int32_t(found - entries.begin());
}

namespace {

// Builds a table. The first row has all methods that the class's values have, in the order in which they were added.
struct Builder {
    std::vector<DispatchEntry>& own;

    DispatchEntry* Find(const std::string& name) {
        const auto found =
            std::find_if(own.begin(), own.end(), [&](const DispatchEntry& entry) { return entry.name == name; });
        return found == own.end() ? nullptr : &*found;
    }
    // Methods of the parent class come before those of interfaces. When two interfaces have the same method, neither
    // counts: the class must have a method of its own.
    void Inherit(const DispatchEntry& entry, size_t ofClass) {
        DispatchEntry* const known = Find(entry.name);
        if (!known) return own.push_back(entry);
        // A place from ofClass on came from an interface. With three methods from the parent
        // class, places 0 to 2 stay as they are, and a clash at place 3 loses its VI. A later
        // interface can't bring it back, since a null VI differs from its own.
        if (size_t(known - own.data()) >= ofClass && known->vi != entry.vi) *known = {entry.name, nullptr, nullptr};
    }
    // Overwrites a known method where it stands, so that places already handed out to callers stay
    // valid.
    void Take(const ClassMethod& method) {
        DispatchEntry* const known = Find(method.name);
        DispatchEntry& entry = known ? *known : own.emplace_back();
        const VIProgram* const program = method.vi ? method.vi->Program() : nullptr;
        entry = {method.name, method.vi, program ? program->space.get() : nullptr};
    }
};

}  // namespace

static std::vector<DispatchRow> RowsOf(const OMUDClass& udClass) {
    const auto table = udClass.Dispatch();
    if (!table) throw std::bad_alloc();
    return table->rows;
}
std::unique_ptr<const DispatchTable> MakeDispatchTable(const OMUDClass& udClass) {
    auto table = std::make_unique<DispatchTable>();
    if (!udClass.GetSource() && !udClass.IsRoot() && !udClass.IsPlaceholder())
        return table;  // a placeholder has no known methods
    std::vector<DispatchRow>& rows = table->rows;
    const OMUDClass* const parentClass = udClass.GetParentClass();
    if (parentClass && !udClass.IsInterface()) rows = RowsOf(*parentClass);
    if (rows.empty()) rows.push_back({udClass.DispatchId(), {}});

    // The entries are kept outside the rows while those grow, as adding a row may move the others.
    // The first row gets them back at the end.
    std::vector<DispatchEntry> own = std::move(rows.front().entries);
    Builder builder{own};
    const size_t ofClass = own.size();
    for (const OMUDClassRef& parent : udClass.GetParentRefs()) {
        if (parent.Get() == parentClass) continue;
        const std::vector<DispatchRow> theirs = RowsOf(*parent);
        for (const DispatchRow& row : theirs)
            if (row.id && !table->FindRow(row.id)) rows.push_back(row);
        if (!theirs.empty())
            for (const DispatchEntry& entry : theirs.front().entries) builder.Inherit(entry, ofClass);
    }
    if (const ClassSource* const source = udClass.GetSource())
        for (const ClassMethod& method : source->GetMethods()) builder.Take(method);
    // Interface rows keep their own order of methods, but take the VI that this class uses for
    // each name.
    for (size_t i = 1; i < rows.size(); i++)
        for (DispatchEntry& entry : rows[i].entries)
            if (const DispatchEntry* const mine = builder.Find(entry.name)) entry = *mine;
    for (const DispatchEntry& entry : own) table->spaces.push_back(entry.space);
    rows.front().entries = std::move(own);
    return table;
}
