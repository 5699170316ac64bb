/*
 * Turns two kinds of model files into a SolidModel, scaled so that the larger of its extents in x
 * and y is 1. Patch files are read through Numbers, text ones after BytesOfText has made them
 * binary, and a read past the end refuses the file. Mesh files are read chunk by chunk into a
 * Mesh, which drops bad faces, is scaled, splits its points at sharp edges and then sums up its
 * normals. Both fill the model only when they succeed.
 */
#include "QXManager/ModelFiles.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <string>
#include <utility>

#include "QXManager/SolidModels.h"

namespace {

class Numbers {  // reads the numbers of a file
public:
    explicit Numbers(std::string_view bytes) : m_left(bytes) {}
    bool HasFailed() const { return m_hasFailed; }
    size_t BytesLeft() const { return m_left.size(); }
    template <class T>
    T Read() {
        T value = 0;
        if (m_left.size() < sizeof value) {
            m_hasFailed = true;
            // With nothing left, every later read fails as well and gives 0, so callers can ask
            // once at the end.
            m_left = {};
            return 0;
        }
        std::memcpy(&value, m_left.data(), sizeof value);
        m_left.remove_prefix(sizeof value);
        return value;
    }
    bool Skip(size_t size) {
        if (size > m_left.size()) return false;
        m_left.remove_prefix(size);
        return true;
    }
    SolidPoint ReadPoint() {
        const float x = Read<float>(), y = Read<float>(), z = Read<float>();
        return {x, y, z};
    }

private:
    std::string_view m_left;
    bool m_hasFailed = false;
};

// Turns a text file of patches into the bytes of a "ptc" file.
std::string BytesOfText(std::string_view text) {
    std::string bytes;
    const auto add = [&](bool isWhole) {
        // from_chars takes neither leading blanks nor a plus sign. If no number follows, the text
        // becomes empty and the call below fails.
        text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n+"), text.size()));
        double number = 0;  // with a point, whatever the host's language has
        const auto [next, error] = std::from_chars(text.data(), text.data() + text.size(), number);
        // The text stays where it is, so all later calls fail too and add nothing to the bytes.
        if (error != std::errc()) return -1.0;
        text.remove_prefix(static_cast<size_t>(next - text.data()));
        const auto whole = static_cast<uint32_t>(std::clamp(number, 0.0, 4e9));
        const auto real = static_cast<float>(number);
        bytes.append(isWhole ? reinterpret_cast<const char*>(&whole) : reinterpret_cast<const char*>(&real), 4);
        return number;
    };
    add(true);
    // Runs until a kind is missing or negative, whatever the count says. Kind 0 has 3 * 16 = 48
    // numbers behind it, kind 1 has 45, others none.
    for (double kind = add(true); kind >= 0; kind = add(true))
        for (int i = 0; i < 3 * (kind == 0 ? 16 : kind == 1 ? 15 : 0); i++) add(false);
    return bytes;
}

// The extent of a body, by which it is brought to the size of all others.
struct Extent {
    float x = 0, y = 0, lowest = HUGE_VALF;
    bool isFinite = true;
    void Add(const SolidPoint& p) {
        // max and min can pass over a NaN without a trace, so it is remembered here and refuses
        // the whole body.
        isFinite = isFinite && std::isfinite(p.x) && std::isfinite(p.y) && std::isfinite(p.z);
        x = std::max(x, std::abs(p.x));
        y = std::max(y, std::abs(p.y));
        lowest = std::min(lowest, p.z);
    }
    float Largest() const { return std::max(x, y); }
    bool HasSize() const { return isFinite && x > 1e-6f && y > 1e-6f; }
};

SolidPoint operator-(const SolidPoint& a, const SolidPoint& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
float Dot(const SolidPoint& a, const SolidPoint& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
void AddScaled(SolidPoint* sum, const SolidPoint& p, float by) {
    sum->x += p.x * by;
    sum->y += p.y * by;
    sum->z += p.z * by;
}
// The normal of a face at one of its corners. Its length is the angle of the corner.
SolidPoint CornerNormal(const SolidPoint& corner, const SolidPoint& before, const SolidPoint& after) {
    const SolidPoint a = before - corner, b = after - corner;
    SolidPoint normal = {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x}, scaled = {};
    const float area = std::sqrt(Dot(normal, normal)), lengths = std::sqrt(Dot(a, a) * Dot(b, b));
    // Corners in one line have no direction and add nothing. Rounding can bring the cosine just
    // above 1, where acos gives NaN, hence the clamp.
    if (area > 0 && lengths > 0)
        AddScaled(&scaled, normal, std::acos(std::clamp(Dot(a, b) / lengths, -1.f, 1.f)) / area);
    return scaled;
}

// smoothing is either empty or has one entry for each face. Whatever changes the faces must keep
// this.
struct Mesh {
    std::vector<SolidPoint> points;
    std::vector<SolidFace> faces;
    std::vector<uint32_t> smoothing;  // the smoothing groups of each face; empty: all faces are smooth together

    void Read(Numbers in) {
        constexpr size_t kHeader = 6;
        // Walks the chunks as one flat list. Of a chunk that holds others only the beginning is
        // passed over, so the inner ones come next.
        while (in.BytesLeft() >= kHeader) {
            const auto type = in.Read<uint16_t>();
            const auto size = in.Read<uint32_t>();
            if (type == 0x4D4D || type == 0x3D3D || type == 0x4100) continue;  // these chunks begin with further chunks
            if (type == 0x4000) {
                // Read gives 0 at the end of the bytes too, so a name without its 0 can't hold up
                // the loop.
                while (in.Read<char>()) {
                }
                continue;
            }
            // The size counts the 6 bytes already read. A smaller one, or one past the end, stops
            // the reading, but what was found so far is kept.
            if (!ReadData(type, in) && (size < kHeader || !in.Skip(size - kHeader))) return;
        }
    }
    // False for chunks that aren't needed. Further chunks may follow within this one.
    bool ReadData(uint16_t type, Numbers& in) {
        if (type == 0x4110) {
            points.resize(std::min<size_t>(in.Read<uint16_t>(), in.BytesLeft() / 12));
            for (SolidPoint& point : points) point = in.ReadPoint();
        } else if (type == 0x4120) {
            faces.resize(std::min<size_t>(in.Read<uint16_t>(), in.BytesLeft() / 8));
            smoothing.clear();
            for (SolidFace& face : faces) {
                for (uint16_t& corner : face) corner = in.Read<uint16_t>();
                in.Read<uint16_t>();
            }
        } else if (type == 0x4150) {
            // If the data end early, the remaining faces get 0 and are smooth with no other face.
            smoothing.resize(faces.size());
            for (uint32_t& bits : smoothing) bits = in.Read<uint32_t>();
        } else {
            return false;
        }
        return true;
    }
    // Drops faces with corners that don't exist, or that are the same.
    void DropBadFaces() {
        // Kept faces move to the front, and their groups with them. Later steps use corners as
        // indices without a check, and rely on a face being listed just once at a point.
        size_t kept = 0;
        for (size_t i = 0; i < faces.size(); i++) {
            const auto [a, b, c] = faces[i];
            if (std::max({a, b, c}) >= points.size() || a == b || b == c || a == c) continue;
            if (!smoothing.empty()) smoothing[kept] = smoothing[i];
            faces[kept++] = faces[i];
        }
        faces.resize(kept);
        if (!smoothing.empty()) smoothing.resize(kept);
    }

    std::vector<std::vector<uint32_t>> FacesAtPoints() const {
        std::vector<std::vector<uint32_t>> all(points.size());
        for (uint32_t i = 0; i < faces.size(); i++)
            for (const uint16_t corner : faces[i]) all[corner].push_back(i);
        return all;
    }
    // Where faces meet that aren't smooth together, each group gets a point of its own.
    void SplitAtEdges() {
        if (smoothing.empty()) return;
        std::vector<std::vector<uint32_t>> at = FacesAtPoints();
        for (size_t point = 0; point < at.size(); point++) {
            for (std::vector<uint32_t>& left = at[point]; !left.empty();) {
                // Collects the faces that hang together through shared bits. With bits 1, 3 and 2
                // at a point, it starts from 2, the 3 joins and makes the bits 3, and this brings
                // in the 1: a single group, no split. A face without bits stays alone.
                std::vector<uint32_t> group = {left.back()};
                left.pop_back();
                uint32_t bits = smoothing[group[0]];
                for (uint32_t before = 0; before != bits;) {  // faces that join may bring further ones with them
                    before = bits;
                    const auto joins = std::partition(left.begin(), left.end(),
                                                      [&](uint32_t face) { return !(smoothing[face] & before); });
                    for (auto face = joins; face != left.end(); ++face) bits |= smoothing[*face];
                    group.insert(group.end(), joins, left.end());
                    left.erase(joins, left.end());
                }
                // Corners have 16 bits, so 65535 is the last index. Once there are 65536 points,
                // no more are made, and the faces left share this one.
                if (left.empty() || points.size() > UINT16_MAX) break;  // the last group keeps the point
                // The new point's index is the size before it is appended, so this must come
                // first.
                for (const uint32_t face : group)
                    std::replace(faces[face].begin(), faces[face].end(), uint16_t(point), uint16_t(points.size()));
                points.push_back(SolidPoint(points[point]));
            }
        }
    }
    std::vector<SolidPoint> Normals() const {
        std::vector<SolidPoint> normals(points.size(), SolidPoint{});
        // Corners are taken with their neighbours in the same turn, so the three normals of a face
        // point the same way: down the z axis for (0,0,0), (1,0,0), (0,1,0). The sums aren't
        // brought to length 1.
        for (const auto [a, b, c] : faces) {
            AddScaled(&normals[a], CornerNormal(points[a], points[c], points[b]), 1);
            AddScaled(&normals[b], CornerNormal(points[b], points[a], points[c]), 1);
            AddScaled(&normals[c], CornerNormal(points[c], points[b], points[a]), 1);
        }
        return normals;
    }
};

}  // namespace

bool ReadPatchModel(std::string_view file, bool isText, float lift, SolidModel* model) {
    constexpr float kUnit = 0.01f;
    const std::string fromText = isText ? BytesOfText(file) : std::string();
    // Only views the bytes, so fromText must live as long.
    Numbers in(isText ? std::string_view(fromText) : file);
    const auto count = in.Read<uint32_t>();
    std::vector<SolidPatch> patches;
    Extent extent;
    for (uint32_t left = count; left && !in.HasFailed(); left--) {
        const auto kind = in.Read<uint32_t>();
        // Has no points to read, but counts as one of the patches.
        if (kind > 1) continue;
        SolidPatch& patch = patches.emplace_back();
        patch.isTriangle = kind == 1;
        for (size_t i = 0; i < (patch.isTriangle ? 15 : 16); i++) {
            SolidPoint point{};
            AddScaled(&point, in.ReadPoint(), kUnit);
            extent.Add(point);
            patch.x[i] = point.x;
            patch.y[i] = point.y;
            patch.z[i] = point.z;
        }
    }
    if (in.HasFailed() || !extent.HasSize()) return false;
    for (SolidPatch& patch : patches) {
        for (size_t i = 0; i < 16; i++) {
            patch.x[i] /= extent.Largest();
            patch.y[i] /= extent.Largest();
            // Puts the lowest point at the height of lift. With the lowest at -0.5, a lift of 0.1
            // and a largest extent of 2, a z of 0.5 becomes (0.5 + 0.5 + 0.1) / 2 = 0.55.
            patch.z[i] = (patch.z[i] - extent.lowest + lift) / extent.Largest();
        }
    }
    model->patches = std::move(patches);
    model->aspect = extent.x / extent.y;
    return true;
}

bool ReadMeshModel(std::string_view file, SolidModel* model) {
    Mesh mesh;
    mesh.Read(Numbers(file));
    mesh.DropBadFaces();
    Extent extent;
    for (const SolidPoint& point : mesh.points) extent.Add(point);
    if (mesh.faces.empty() || !extent.HasSize()) return false;
    for (SolidPoint& point : mesh.points) {
        const SolidPoint stored = std::exchange(point, SolidPoint{});
        AddScaled(&point, stored, 1 / extent.Largest());
    }
    // Normals are summed for each point, so the split must come before them, or sharp edges would
    // look round.
    mesh.SplitAtEdges();
    model->normals = mesh.Normals();
    model->points = std::move(mesh.points);
    model->faces = std::move(mesh.faces);
    model->aspect = extent.x / extent.y;
    return true;
}
