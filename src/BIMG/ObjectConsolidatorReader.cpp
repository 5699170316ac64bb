#include "BIMG/ObjectConsolidatorReader.h"

#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"

constexpr uint32_t kDeepestPath = 256, kMostNames = 256;  // those of real images stay far below

MgErr ObjectConsolidatorReader::ReadTexts(std::span<const uint8_t> stream) {
    return TryMgErr([&]() -> MgErr {
        SectionReader in(stream);
        uint32_t sizes[4];
        for (uint32_t& size : sizes) size = in.ReadUInt32();
        SectionReader texts(in.ReadBytes(sizes[0]));
        m_pathList = in.ReadBytes(sizes[1]);
        m_nameList = in.ReadBytes(sizes[2]);
        m_identityList = in.ReadBytes(sizes[3]);
        if (const MgErr err = in.Status()) return err;
        while (texts.BytesLeft()) {
            const std::span<const uint8_t> text = texts.ReadBytes(texts.ReadUInt32());
            const std::span<const uint8_t> end = texts.ReadBytes(1);
            if (texts.Status() || end[0]) return kErrPastEnd;
            m_texts.emplace_back(reinterpret_cast<const char*>(text.data()), text.size());
        }
        for (const PathRef::RootKind kind : {PathRef::kAbsolute, PathRef::kRelative, PathRef::kUNC, PathRef::kNotAPath})
            m_paths.emplace_back(kind);
        m_identities.resize(m_identityList.size() / 8);
        return texts.Status();
    });
}
MgErr ObjectConsolidatorReader::AddBasePath(const PathRef& path) {
    return TryMgErr([&] { m_paths.push_back(path); });
}

MgErr ObjectConsolidatorReader::ReadPaths() {
    return TryMgErr([&]() -> MgErr {
        SectionReader in(m_pathList);
        m_paths.reserve(m_paths.size() + m_pathList.size() / 8);
        while (in.BytesLeft()) {
            const uint32_t folder = in.ReadUInt32(), name = in.ReadUInt32();
            if (in.Status() || folder >= m_paths.size() || name >= m_texts.size()) return kErrPastEnd;
            if (m_paths[folder].Depth() >= kDeepestPath) return kErrPastEnd;
            PathRef path = m_paths[folder];
            path.Append(std::string(m_texts[name]));
            m_paths.push_back(std::move(path));
        }
        return in.Status();
    });
}

MgErr ObjectConsolidatorReader::ReadNames() {
    return TryMgErr([&]() -> MgErr {
        SectionReader in(m_nameList);
        while (in.BytesLeft()) {
            QualifiedName name;
            uint32_t left = in.ReadUInt32();
            if (left > kMostNames) return kErrPastEnd;
            for (; left; left--) {
                const uint32_t text = in.ReadUInt32();
                if (in.Status() || text >= m_texts.size()) return kErrPastEnd;
                const std::string_view part = m_texts[text];
                if (part.size() > 255) return kErrPastEnd;  // names are never longer
                if (const MgErr err = name.InsertBytes(part.data(), part.size(), name.Size())) return err;
            }
            if (!MayCopy(name)) return kErrPastEnd;
            m_names.push_back(std::move(name));
        }
        return in.Status();
    });
}

bool ObjectConsolidatorReader::MayCopy(const QualifiedName& name) {
    size_t size = 0;
    for (int32_t i = 0; i < name.Size(); i++) size += sizeof name[i] + name[i].size();
    return (m_copied += size) <= kMostMemoryForNothing;
}

MgErr ObjectConsolidatorReader::ReadIdentities(uint32_t piece) {
    return TryMgErr([&]() -> MgErr {
        if (m_identityList.size() % 8) return kErrPastEnd;
        const ItemRange range = WorkRange(static_cast<uint32_t>(m_identities.size()), piece);
        SectionReader in(m_identityList.subspan(size_t{8} * range.first));
        for (uint32_t i = range.first; i < range.end; i++) {
            const uint32_t path = in.ReadUInt32(), name = in.ReadUInt32();
            if (path >= m_paths.size() || name >= m_names.size() || !MayCopy(m_names[name])) return kErrPastEnd;
            m_identities[i] = LinkIdentity::Intern(m_names[name], m_context, AutoPath(m_paths[path]));
            if (m_identities[i].IsNull()) return kErrNoMemory;
        }
        return kErrNone;
    });
}
