#include "dialogs/FileFilters.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "dialogs/FolderList.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Files.h"

bool FitsPatterns(const std::string& name, const std::string& patterns) {
    for (size_t at = 0; at <= patterns.size();) {
        const size_t end = std::min(patterns.find(';', at), patterns.size());
        if (end > at && FStrFitsPat(patterns.data() + at, name.data(), int32_t(end - at), int32_t(name.size())))
            return true;
        at = end + 1;
    }
    return false;
}

bool FileFilter::Shows(const FolderItem& file) const {
    if (!types.empty()) return std::find(types.begin(), types.end(), file.type) != types.end();
    return patterns.empty() || FitsPatterns(file.name, patterns);
}
std::string FileFilter::Complete(const std::string& name) const {
    std::string whole = name;
    if (!types.empty() || (patterns.empty() && usualType)) {
        const uint32_t type = PathStringTypeFromExtension(name);
        const bool isGood =
            types.empty() ? type == usualType : std::find(types.begin(), types.end(), type) != types.end();
        if (!isGood) PathStringAppendTypeExtension(&whole, types.empty() ? usualType : types[0]);
        return whole;
    }
    if (patterns.empty() || FitsPatterns(name, patterns)) return whole;
    const std::string first = patterns.substr(0, patterns.find(';')), ending = PathStringGetExtension(first);
    const bool isPlain = !ending.empty() && ending.find_first_of("*?\\/") == ending.npos;
    return isPlain ? whole + "." + ending : whole;
}

// Reads the resource FDFL: the number of filters, and for each, with numbers of 4 bytes, the highest byte first:
//
//     label             its length in front, filled up with zeros to a multiple of 4 bytes
//     number of types
//     types             4 characters each
MgErr GetFileFilters(int32_t list, std::vector<FileFilter>* filters) {
    filters->clear();
    const uint8_t* bytes = nullptr;
    uint32_t size = 0;
    RFReader file(MGApp() ? MGApp()->GetAppResFile() : 0);
    if (const MgErr err = file.GetPtr(FourCC("FDFL"), list, &bytes, &size)) return err;
    std::string_view rest(reinterpret_cast<const char*>(bytes), size);
    bool isGood = true;
    const auto number = [&] {
        uint32_t value = 0;
        isGood = isGood && rest.size() >= 4;
        for (int i = 0; isGood && i < 4; i++) value = value << 8 | uint8_t(rest[size_t(i)]);
        rest.remove_prefix(isGood ? 4 : 0);
        return value;
    };
    const uint32_t count = number();
    for (uint32_t i = 0; isGood && i < count; i++) {
        FileFilter filter;
        const size_t length = rest.empty() ? 0 : uint8_t(rest[0]), room = (length + 4) & ~size_t{3};
        isGood = rest.size() >= room;
        if (!isGood) break;
        filter.label = rest.substr(1, length);
        rest.remove_prefix(room);
        const uint32_t types = number();
        isGood = isGood && types <= rest.size() / 4;
        if (!isGood) break;
        filter.types.resize(types);
        if (types) std::memcpy(filter.types.data(), rest.data(), 4 * types);
        rest.remove_prefix(4 * types);
        filters->push_back(std::move(filter));
    }
    if (!isGood) filters->clear();
    return isGood ? MgErr{kErrNone} : MgErr{kErrGeneric};
}
