// References to items that this engine has no objects for, such as .NET assemblies. They are read, and find their refee
// if it is in memory; without it nothing is missing.
#include <string>

#include "linker/FileLocator.h"
#include "linker/LinkInfo.h"
#include "linker/LinkRef.h"
#include "linker/LinkSaveInfo.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"

namespace {

struct OtherType {
    char type[5];
    char refee[5];  // empty: nothing can be the refee here, so the reference is read and dropped
    // The saved form. B: the beginning of every reference; T: the same with a type; O: the same with offsets. Then p: a
    // path; s: a text; g: an id as text; a: padding to 4; a digit: so many bytes; b: a Boolean; f: a field of newer
    // files; l: a list of numbers; A: the path of an assembly, which replaces the one before.
    char layout[8];
};
constexpr OtherType kOtherTypes[] = {
    {"VIXN", "XNod", "B84"},
    {"EiVr", "", "Bssssf"},  // items of FPGAs: references of the program, and of objects on its panel
    {"HpEr", "", "Bssslsb"},
    {"VIXF", "", "4pa"},  // files, in the form of older programs
    {"HOXF", "", "4pal"},
    {"XNFP", "", "4pal"},
    {"IVGV", "", "Bg"},
    {"AXVT", "", "O88888"},  // type libraries for automation on another platform
    {"DNVA", "DNAS", "BA"},  // .NET assemblies: references of programs, and of objects on their panels
    {"DNDA", "DNAS", "OA"},
};

class OtherLinkRef final : public LinkRef {
public:
    OtherLinkRef(const LinkIdentity& identity, LinkObj& refer, const OtherType& type)
        : LinkRef(identity, refer), m_type(type) {}
    uint32_t GetType() const override { return FourCC(m_type.type); }
    uint32_t GetRefeeType() const override { return FourCC(m_type.refee); }
    bool IsFriendRef() const override { return true; }
    bool KeepsRefee() const override { return AffectsRefer(); }

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override {
        const uint32_t type = GetRefeeType();
        return type == kControlLink || type == kAnyVILink ? LoadVILinkObj(err, GetIdentity(), type, load) : nullptr;
    }
    bool AffectsRefer() const override { return GetRefeeType() == kControlLink || GetRefeeType() == kAnyVILink; }
    const OtherType& m_type;
};

// Reads the path of an assembly. When it leads nowhere, the assembly's name replaces it. An assembly that belongs to
// the machine has no file of its own.
MgErr ReadAssemblyPath(QXDataReader& reader, const LinkObj& refer, LinkIdentity* assembly) {
    AutoPath saved;
    reader.ReadPath(saved.Var());
    if (const MgErr err = reader.Status()) return err;
    PathRef path = RealPath(PathRef(saved));
    if (path.IsOfRootKind(PathRef::kRelative) && FIsAPath(refer.GetIdentity().GetPath())) {
        PathRef beside(refer.GetIdentity().GetPath());
        beside.Append(path);
        path = beside.Exists() ? beside : PathRef();
    }
    if (!path.IsAPath()) path = PathRef(PathRef::kRelative).Append(assembly->GetQualifiedName()[0]);
    const bool isOfMachine = path.ToString().find("<GAC>") != std::string::npos;
    *assembly = assembly->WithPath(isOfMachine ? nullptr : AutoPath(path).Get());
    return assembly->IsNull() ? kErrNoMemory : kErrNone;
}

void Skip(QXDataReader& reader, char what) {
    std::string text;
    AutoPath path;
    switch (what) {
        case 'p':
            return reader.ReadPath(path.Var());
        case 's':
            return reader.ReadLStrString(text);
        case 'g':
            return reader.ReadBytes(nullptr, kGuidTextSize - 1);
        case 'a':
            return reader.Align(4);
        case 'f':
            if (reader.GetVersion() <= 0x08006098) return;
            [[fallthrough]];
        case 'b':
            reader.ReadBool();
            return;
        case 'l': {
            const int32_t count = reader.ReadInt32();
            return reader.ReadBytes(nullptr, count > 0 ? size_t{4} * static_cast<uint32_t>(count) : 0);
        }
        default:
            return reader.ReadBytes(nullptr, static_cast<size_t>(what - '0'));
    }
}

template <uint32_t row>
MgErr ReadOther(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    const OtherType& type = kOtherTypes[row];
    return TryMgErr([&]() -> MgErr {
        OffsetLinkSaveInfo saved;
        for (const char* what = type.layout; *what; what++) {
            MgErr err = kErrNone;
            if (*what == 'B')
                err = saved.LinkSaveInfo::Read(reader, refer);
            else if (*what == 'T')
                err = saved.TypedLinkSaveInfo::Read(reader, refer);
            else if (*what == 'O')
                err = saved.Read(reader, refer);
            else if (*what == 'A')
                err = ReadAssemblyPath(reader, refer, &saved.refee);
            else
                Skip(reader, *what);
            if (err || (err = reader.Status())) return err;
        }
        if (!*type.refee || FindHeldLinkRef(refer, saved.refee, FourCC(type.type))) return kErrNone;
        (new OtherLinkRef(saved.refee, refer, type))->Load(load);
        return kErrNone;
    });
}

template <uint32_t... rows>
struct Registrations {
    LinkRefTypeRegistration all[sizeof...(rows)] = {{FourCC(kOtherTypes[rows].type), ReadOther<rows>}...};
};
template <class T>
struct ForRows;
template <uint32_t... rows>
struct ForRows<std::integer_sequence<uint32_t, rows...>> {
    using Type = Registrations<rows...>;
};
const ForRows<std::make_integer_sequence<uint32_t, std::size(kOtherTypes)>>::Type gOthers;

}  // namespace
