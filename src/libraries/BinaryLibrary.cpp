/*
 * Rebuilds a library's project document from the compact form that images hold. ReadBinaryLibrary
 * checks the header and hands the rest to one LibraryBin, whose ReadElement makes an item, hangs
 * it below its parent, and calls itself for the children before ReadProperty fills in the item's
 * own values. Texts, paths and identities are looked up in the tables of the image, and one
 * running total limits what is copied from them for the whole document. The first error ends the
 * reading, and the caller gets a document only when everything could be read.
 */
#include "libraries/BinaryLibrary.h"

#include <map>

#include "BIMG/ObjectConsolidatorReader.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryItem.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"

namespace {

// The root has depth 0, so an element at depth 256 is still read and one at 257 is refused, which
// bounds the recursion. kLastKind bounds the number that is cast to ItemKind.
constexpr uint32_t kMostNested = 256, kLastKind = kNewLibraryItem;

class LibraryBin {
public:
    LibraryBin(const ObjectConsolidatorReader& tables, CProjectData& document)
        : m_tables(tables), m_document(document) {}
    MgErr ReadElement(SectionReader in, CProjectDataItem* parent, uint32_t depth);

private:
    MgErr ReadProperty(SectionReader in, CProjectDataItem& item);
    // Every use copies the text: a damaged file of a few bytes could ask for any amount of memory.
    std::string ReadText(SectionReader& in) {
        // An index past the table fails before GetText is asked for it. m_copied grows with each
        // use, also of the same text: one of 1000 bytes that 50 elements name counts as 50000.
        const uint32_t index = in.ReadUInt32();
        if (index >= m_tables.CountTexts() || (m_copied += m_tables.GetText(index).size()) > kMostMemoryForNothing)
            in.Fail();
        return in.Status() ? std::string() : std::string(m_tables.GetText(index));
    }
    const std::string& NameOfType(const std::string& type) {
        // The type's own text is the first value, so a type that is no braced GUID stays as its
        // own name. The returned reference remains valid when more types are added, since a map
        // doesn't move its entries.
        const auto [found, isNew] = m_typeNames.try_emplace(type, type);
        QXGuidType guid;
        if (isNew && BracedTextToGuid(type, &guid)) found->second = GetItemTypeName(guid);
        return found->second;
    }
    template <class F>
    static MgErr ForEach(SectionReader list, F read) {
        while (list.BytesLeft()) {
            // A length, then that many bytes: 00 00 00 05 is followed by 5 bytes, and the list
            // moves on by 9. Each entry gets a reader that ends with it, so damage inside can't
            // make it read into the next entry.
            const std::span<const uint8_t> one = list.ReadBytes(list.ReadUInt32());
            if (list.Status()) break;
            if (const MgErr err = read(SectionReader(one))) return err;
        }
        return list.Status();
    }

    const ObjectConsolidatorReader& m_tables;
    CProjectData& m_document;
    size_t m_copied = 0;
    std::map<std::string, std::string> m_typeNames;  // shared, since thousands of elements have few types
};

// The label of an element. Builders rename files, and put libraries into others: the new names count. Friends and
// parents have the names of their libraries in front.
std::string LabelOf(const std::string& name, const std::string& type, const LinkIdentity& identity) {
    if (!PathRef(identity.GetPath()).IsAPath()) return name;
    if (type == "Friended VI" || type == "Friended Library" || type == "Parent") return identity.GetDisplayString();
    if (identity.GetName() == name) return name;
    const LibraryItemKind kind = LibraryItemKindOfType(GetItemTypeFromName(type));
    // An element named a.vi whose identity is now called b.vi gets the label b.vi. Items of other
    // kinds keep the name that the library has for them.
    const bool isFile =
        kind == LibraryItemKind::kVI || kind == LibraryItemKind::kLibrary || kind == LibraryItemKind::kFile;
    return isFile ? identity.GetName() : name;
}

MgErr LibraryBin::ReadElement(SectionReader in, CProjectDataItem* parent, uint32_t depth) {
    const uint32_t kind = in.ReadUInt32();
    const std::string url = ReadText(in);
    const uint32_t identity = in.ReadUInt32();
    const std::string type = ReadText(in), name = ReadText(in);
    // The numbers of children and properties are read only to get past them: the byte counts
    // decide where each list ends.
    in.ReadUInt32();
    const uint32_t childBytes = in.ReadUInt32();
    in.ReadUInt32();
    const uint32_t propertyBytes = in.ReadUInt32();
    const SectionReader children(in.ReadBytes(childBytes)), properties(in.ReadBytes(propertyBytes));
    // One check covers all the reads above. It has to come before kind is cast and before identity
    // serves as an index.
    if (in.Status() || kind > kLastKind || identity >= m_tables.CountIdentities() || depth > kMostNested)
        return kErrPastEnd;

    const CProjectDataItem::Ref item = CProjectDataItem::Make(&m_document, static_cast<ItemKind>(kind));
    if (parent) {
        const LinkIdentity its = m_tables.GetIdentity(identity);
        const PathRef path(its.GetPath());
        const std::string label = LabelOf(name, NameOfType(type), its);
        // The path of the identity goes before the stored URL, which serves only when there is no
        // such path.
        const std::string place = path.IsAPath() ? path.ToString(PathRefFormatDisplay()) : url;
        // Both texts may come from the identity and not from ReadText, so they are counted here
        // too.
        if ((m_copied += label.size() + place.size()) > kMostMemoryForNothing) return kErrPastEnd;
        item->SetLabel(label);
        item->SetURL(place);
        parent->AppendChild(item);
    } else {
        // The root item gets no label or URL here; ReadBinaryLibrary gives the URL to the document
        // itself.
        m_document.SetRootItem(item);
    }
    item->SetType(NameOfType(type));
    const MgErr err = ForEach(children, [&](SectionReader one) { return ReadElement(one, item.get(), depth + 1); });
    return err ? err : ForEach(properties, [&](SectionReader one) { return ReadProperty(one, *item); });
}

MgErr LibraryBin::ReadProperty(SectionReader in, CProjectDataItem& item) {
    const std::string name = ReadText(in);
    const std::span<const uint8_t> type = in.ReadBytes(1);
    const auto path = [&] {
        // An index past the table gives an empty path and makes the reader fail, which the status
        // returned at the end reports.
        const uint32_t index = in.ReadUInt32();
        const PathRef its = index < m_tables.CountPaths() ? m_tables.GetPath(index) : PathRef();
        if (index >= m_tables.CountPaths() || (m_copied += its.ToString().size()) > kMostMemoryForNothing) in.Fail();
        return in.Status() ? PathRef() : its;
    };
    // A missing type byte counts as kNoProp and ends in the default case, as an error. When
    // reading a value fails, the setter may still run with an empty one; the returned status then
    // makes ReadBinaryLibrary drop the whole document.
    switch (type.empty() ? uint8_t{kNoProp} : type[0]) {
        case kStrProp:
            item.SetString(name, ReadText(in), true);
            break;
        case kRefProp:
            item.SetRef(name, ReadText(in), true);
            break;
        case kXmlProp:
            item.SetXml(name, ReadText(in), true);
            break;
        case kPathProp:
            item.SetPath(name, path(), true);
            break;
        case kPathRelProp:
            item.SetPathRel(name, path(), true);
            break;
        case kIntProp:
            item.SetInt(name, static_cast<int32_t>(in.ReadUInt32()), true);
            break;
        case kUIntProp:
            item.SetUInt(name, in.ReadUInt32(), true);
            break;
        case kBoolProp: {
            const std::span<const uint8_t> value = in.ReadBytes(1);
            item.SetBool(name, !value.empty() && value[0], true);
            break;
        }
        case kDblProp: {
            const uint64_t high = in.ReadUInt32(), low = in.ReadUInt32();
            // The high word comes first: 0x3FF00000 and 0 give 1.0. Both are 64 bits wide because
            // the shift by 32 needs it. SetDouble takes its flag before the value, unlike the
            // other setters here.
            item.SetDouble(name, true, __builtin_bit_cast(double, high << 32 | low));
            break;
        }
        case kBinProp: {
            const std::span<const uint8_t> value = in.ReadBytes(in.ReadUInt32());
            // Made with an explicit size, so that zero bytes inside the value are kept.
            item.SetBin(name, std::string(reinterpret_cast<const char*>(value.data()), value.size()), true);
            break;
        }
        default:
            return kErrPastEnd;
    }
    return in.Status();
}

}  // namespace

MgErr ReadBinaryLibrary(std::span<const uint8_t> bytes, const ObjectConsolidatorReader& tables, const PathRef& path,
                        std::shared_ptr<CProjectData>* out) {
    constexpr uint32_t kMagic = 0x8F219B25, kFormat = 2;
    return TryMgErr([&]() -> MgErr {
        SectionReader in(bytes);
        const uint32_t magic = in.ReadUInt32(), format = in.ReadUInt32(), version = in.ReadUInt32();
        if (in.Status() || magic != kMagic || format != kFormat) return kErrPastEnd;
        auto document = std::make_shared<CProjectData>();
        document->SetURL(path.ToString(PathRefFormatDisplay()));
        // Without a parent, the element becomes the root at depth 0. Bytes that follow it are not
        // looked at.
        if (const MgErr err = LibraryBin(tables, *document).ReadElement(in, nullptr, 0)) return err;
        document->SetVersion(version);
        *out = std::move(document);
        return kErrNone;
    });
}
