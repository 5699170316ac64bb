// A scene is a stream of operations of OpenGL. All numbers are big-endian:
//
//     u16 operation | i32 size of what follows | its arguments
//
// Anyone may have made it: counts hold no more than the bytes that are there, faces only vertices that there are, and
// lists that call each other end.
#include "QXManager/SceneStream.h"

#include <GL/gl.h>  // first: it needs the macros that our wrapper removes
#include <dlfcn.h>

#include <algorithm>
#include <map>
#include <memory>
#include <vector>

#include "QXManager/RenderBuffers.h"
#include "mgcore/BinData.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Endianizer.h"
#include "mgcore/QXExcept.h"
#include "windows/GLContexts.h"

namespace {

// Plays a stream of OpenGL calls into an off-screen context and copies the pixels to the port.
// RMRenderScene limits the size, makes or reuses the context and hands the bytes to a ScenePlayer,
// whose loop reads one operation after another and lets PlayOne turn it into GL calls. Where the
// stream holds an index, a table gives the GL constant. SceneLists keeps what display lists cost,
// and CallList asks it before it runs one. Context and lists outlive a scene and belong together,
// so RMForgetScenes drops both.
constexpr int32_t kMostPixels = 512;

// Expanded twice, once to declare a pointer for each function and once to look it up, so a new GL
// call needs just its name here.
#define GL_FUNCTIONS(F)                                                                                                \
    F(glBegin)                                                                                                         \
    F(glBlendFunc) F(glCallList) F(glClear) F(glClearColor) F(glClearDepth) F(glColor4ubv) F(glColorPointer)           \
        F(glDisable) F(glDisableClientState) F(glDrawElements) F(glEdgeFlagPointer) F(glEnable) F(glEnableClientState) \
            F(glEnd) F(glEndList) F(glFinish) F(glFrontFace) F(glFrustum) F(glLightModelfv) F(glLightfv)               \
                F(glLoadIdentity) F(glLoadMatrixf) F(glMaterialfv) F(glMatrixMode) F(glMultMatrixf) F(glNewList)       \
                    F(glNormal3f) F(glNormalPointer) F(glOrtho) F(glPixelStorei) F(glPolygonMode) F(glReadPixels)      \
                        F(glRotatef) F(glScalef) F(glScissor) F(glShadeModel) F(glTexCoordPointer) F(glTranslatef)     \
                            F(glVertex3f) F(glVertexPointer) F(glViewport)
struct GLFunctions {
#define F(name) decltype(&::name) name = nullptr;
    GL_FUNCTIONS(F)
#undef F
};
const GLFunctions* LoadGL() {  // null when it lacks something
    // Runs once, and a failure is kept too: later scenes don't try again. The library stays open,
    // as the pointers lead into it.
    static const GLFunctions* const loaded = []() -> const GLFunctions* {
        static GLFunctions functions;
        void* const library = dlopen("libGL.so.1", RTLD_NOW);
        bool complete = library;
#define F(name) \
    if (complete) complete = (functions.name = reinterpret_cast<decltype(&::name)>(dlsym(library, #name))) != nullptr;
        // The first name that isn't found makes complete false, and the rest are passed over.
        GL_FUNCTIONS(F)
#undef F
        return complete ? &functions : nullptr;
    }();
    return loaded;
}

// What it costs to call a list, with those that it calls. They stay for later scenes.
class SceneLists {
public:
    static constexpr uint64_t kMostCost = 10'000'000;
    void Begin(uint32_t list) {
        m_open = list;
        m_isOpen = true;
        // End has moved the contents away, so m_new must be set afresh before it is used again.
        m_new = {};
    }
    void End() {
        // Takes the place of an earlier list with this number, as it does in OpenGL.
        if (m_isOpen) m_lists[m_open] = std::move(m_new);
        m_isOpen = false;
    }
    bool IsOpen() const { return m_isOpen; }
    void Add(uint64_t cost) {
        // An operation outside a list runs just once, so it isn't counted.
        if (m_isOpen) m_new.own += cost;
    }
    // Needs an open list. A list that is called twice stands here twice, since it runs twice.
    void AddCall(uint32_t list) { m_new.calls.push_back(list); }
    // Works from the lists as they are now, so a called list that was defined later, or defined
    // again, counts with its present contents.
    uint64_t CostOf(uint32_t list) {  // above the most: it never ends, or nearly so
        std::map<uint32_t, uint64_t> known;
        return CostOf(list, known, 0);
    }

private:
    struct List {
        uint64_t own = 0;
        std::vector<uint32_t> calls;
    };
    // Adds up the operations of a list and the costs of those it calls, and one for the list
    // itself. A list of three operations and its end has an own cost of 4 and costs 5; one that
    // calls it twice and ends has 3, and costs 1 + 3 + 5 + 5 = 14. known keeps each result, so a
    // chain of lists that each call the one before twice takes one step per list, though the cost
    // doubles along it.
    uint64_t CostOf(uint32_t list, std::map<uint32_t, uint64_t>& known, int32_t depth) {
        constexpr int32_t kMostNested = 64;  // of OpenGL
        const auto found = m_lists.find(list);
        // glCallList does nothing for a list that isn't there.
        if (found == m_lists.end()) return 0;
        if (depth > kMostNested) return kMostCost + 1;
        // emplace leaves an existing entry alone. A list that is met again while still open finds
        // the value above the most, which passes up to the lists on the circle; a finished one
        // finds its result.
        const auto [place, isNew] = known.emplace(list, kMostCost + 1);  // as long as it is open: a circle
        if (!isNew) return place->second;
        uint64_t cost = 1 + found->second.own;
        for (const uint32_t called : found->second.calls) {
            // Ends the sum before it can overflow, as one call adds no more than kMostCost + 1.
            if (cost > kMostCost) break;
            cost += CostOf(called, known, depth + 1);
        }
        return known[list] = std::min(cost, kMostCost + 1);
    }
    std::map<uint32_t, List> m_lists;
    List m_new;
    uint32_t m_open = 0;
    bool m_isOpen = false;
};

// The stream names a capability by its place in this table, so the order is part of the format: 2
// is GL_BLEND, 12 is GL_DEPTH_TEST.
constexpr GLenum kCapabilities[] = {GL_ALPHA_TEST,
                                    GL_AUTO_NORMAL,
                                    GL_BLEND,
                                    GL_CLIP_PLANE0,
                                    GL_CLIP_PLANE1,
                                    GL_CLIP_PLANE2,
                                    GL_CLIP_PLANE3,
                                    GL_CLIP_PLANE4,
                                    GL_CLIP_PLANE5,
                                    GL_COLOR_LOGIC_OP,
                                    GL_COLOR_MATERIAL,
                                    GL_CULL_FACE,
                                    GL_DEPTH_TEST,
                                    GL_DITHER,
                                    GL_FOG,
                                    GL_INDEX_LOGIC_OP,
                                    GL_LIGHT0,
                                    GL_LIGHT1,
                                    GL_LIGHT2,
                                    GL_LIGHT3,
                                    GL_LIGHT4,
                                    GL_LIGHT5,
                                    GL_LIGHT6,
                                    GL_LIGHT7,
                                    GL_LIGHTING,
                                    GL_LINE_SMOOTH,
                                    GL_LINE_STIPPLE,
                                    GL_MAP1_COLOR_4,
                                    GL_MAP1_INDEX,
                                    GL_MAP1_NORMAL,
                                    GL_MAP1_TEXTURE_COORD_1,
                                    GL_MAP1_TEXTURE_COORD_2,
                                    GL_MAP1_TEXTURE_COORD_3,
                                    GL_MAP1_TEXTURE_COORD_4,
                                    GL_MAP1_VERTEX_3,
                                    GL_MAP1_VERTEX_4,
                                    GL_MAP2_COLOR_4,
                                    GL_MAP2_INDEX,
                                    GL_MAP2_NORMAL,
                                    GL_MAP2_TEXTURE_COORD_1,
                                    GL_MAP2_TEXTURE_COORD_2,
                                    GL_MAP2_TEXTURE_COORD_3,
                                    GL_MAP2_TEXTURE_COORD_4,
                                    GL_MAP2_VERTEX_3,
                                    GL_MAP2_VERTEX_4,
                                    GL_NORMALIZE,
                                    GL_POINT_SMOOTH,
                                    GL_POLYGON_OFFSET_FILL,
                                    GL_POLYGON_OFFSET_LINE,
                                    GL_POLYGON_OFFSET_POINT,
                                    GL_POLYGON_SMOOTH,
                                    GL_POLYGON_STIPPLE,
                                    GL_RESCALE_NORMAL,
                                    GL_SCISSOR_TEST,
                                    GL_STENCIL_TEST,
                                    GL_TEXTURE_1D,
                                    GL_TEXTURE_2D,
                                    GL_TEXTURE_3D,
                                    GL_TEXTURE_GEN_Q,
                                    GL_TEXTURE_GEN_R,
                                    GL_TEXTURE_GEN_S,
                                    GL_TEXTURE_GEN_T};
// Notices an entry that was lost or added, which would move those after it, but not two that
// changed places.
static_assert(std::size(kCapabilities) == 62);

// A GL parameter and how many floats the stream holds for it. That must be as many as GL reads,
// since the array goes to GL without a length.
struct Parameter {
    GLenum name;
    int32_t floats;
};
// Here and in kMaterialParameters the stream gives the place in the table, so entries must keep
// their order.
constexpr Parameter kLightParameters[] = {{GL_AMBIENT, 4},
                                          {GL_DIFFUSE, 4},
                                          {GL_SPECULAR, 4},
                                          {GL_POSITION, 4},
                                          {GL_SPOT_DIRECTION, 3},
                                          {GL_SPOT_EXPONENT, 1},
                                          {GL_SPOT_CUTOFF, 1},
                                          {GL_CONSTANT_ATTENUATION, 1},
                                          {GL_LINEAR_ATTENUATION, 1},
                                          {GL_QUADRATIC_ATTENUATION, 1}};
constexpr Parameter kMaterialParameters[] = {{GL_AMBIENT, 4},      {GL_DIFFUSE, 4},   {GL_SPECULAR, 4},
                                             {GL_EMISSION, 4},     {GL_SHININESS, 1}, {GL_AMBIENT_AND_DIFFUSE, 4},
                                             {GL_COLOR_INDEXES, 3}};
// The places in both tables are the stream's numbers. The tables differ: 2 is GL_DST_COLOR for the
// source, but GL_SRC_COLOR for the destination.
constexpr GLenum kSourceFactors[] = {GL_ZERO,
                                     GL_ONE,
                                     GL_DST_COLOR,
                                     GL_ONE_MINUS_DST_COLOR,
                                     GL_SRC_ALPHA,
                                     GL_ONE_MINUS_SRC_ALPHA,
                                     GL_DST_ALPHA,
                                     GL_ONE_MINUS_DST_ALPHA,
                                     GL_SRC_ALPHA_SATURATE};
constexpr GLenum kDestinationFactors[] = {GL_ZERO,      GL_ONE,
                                          GL_SRC_COLOR, GL_ONE_MINUS_SRC_COLOR,
                                          GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA,
                                          GL_DST_ALPHA, GL_ONE_MINUS_DST_ALPHA};
// An index past the table gives the caller's value for that case, and the scene goes on.
template <size_t N>
GLenum Pick(const GLenum (&table)[N], uint32_t index, GLenum beyond) {
    return index < N ? table[index] : beyond;
}

// Plays one stream. It refers to the GL functions and the lists without owning them, so both must
// outlive it, while the cost of its calls starts at 0 with each scene.
class ScenePlayer {
public:
    // m_in reads from m_buffer, so m_buffer must stay declared before it: members are set up in
    // the order of their declaration.
    ScenePlayer(const GLFunctions& gl, SceneLists& lists, const uint8_t* data, int32_t length)
        : m_gl(gl),
          m_lists(lists),
          m_buffer(data, size_t(length)),
          m_in(&m_buffer, GetSwappingEndianizer()),
          m_left(length) {}
    void Play();

private:
    // These are the numbers in the stream. kPolygonMode is 27 and kMaterial 33; those between have
    // no name and end the scene, as other unknown numbers do.
    enum Operation : uint16_t {
        kVertex = 1,
        kBegin,
        kEnd,
        kNormal,
        kLoadIdentity,
        kTranslate,
        kRotate,
        kScale,
        kLoadMatrix,
        kMultMatrix,
        kNewList,
        kEndList,
        kCallList,
        kDrawArrays,
        kMatrixMode,
        kFrustum,
        kOrtho,
        kColor,
        kEnable,
        kDisable,
        kLight,
        kClearDepth,
        kClearColor,
        kClear,
        kBlendFunction,
        kFrontFace,
        kPolygonMode,
        kMaterial = 33,
        kShadeModel,
        kLightModel,
    };
    struct Floats {
        float at[16];
    };
    // count may be 16 at most, enough for a matrix. Floats that aren't asked for stay 0.
    Floats Take(int32_t count) {
        Floats out = {};
        for (int32_t i = 0; i < count; i++) out.at[i] = m_in.ReadFloat32();
        return out;
    }
    bool PlayOne(uint16_t operation);
    void CallList(uint32_t list);
    void DrawArrays();
    void SetMaterial();
    template <class Element>
    std::vector<Element> TakeArray(uint32_t parts, Element (BinDataReader::*read)());

    const GLFunctions& m_gl;
    SceneLists& m_lists;
    MemInputBuf m_buffer;
    BinDataReader m_in;
    int64_t m_left;
    uint64_t m_cost = 0;
};

void ScenePlayer::Play() {
    constexpr int32_t kHeader = 6;
    while (m_left > 0) {
        const uint16_t operation = m_in.ReadUInt16();
        const int32_t size = m_in.ReadInt32();
        if (m_in.Status()) break;
        // size counts down what is left, but doesn't move the reader, as each operation takes its
        // own arguments. In 64 bits even the largest size and the header add up without overflow.
        m_left -= int64_t{size} + kHeader;
        if (size < 0) DbgMsg(kDWarn) << "This opcode doesn't fit in the data";
        // Comes before the operation is played, so the end of a list counts as part of it, and its
        // beginning doesn't.
        m_lists.Add(1);
        if (!PlayOne(operation)) {
            DbgMsg(kDWarn) << "Unknown opcode in RMRenderScene";
            break;
        }
        if (m_in.Status()) break;
    }
    // What it has left open would take in all later scenes.
    m_gl.glEnd();
    // Closed in GL and in m_lists alike, so that the two agree on whether a list is open.
    if (m_lists.IsOpen()) m_gl.glEndList();
    m_lists.End();
}

void ScenePlayer::CallList(uint32_t list) {
    const uint64_t cost = m_lists.CostOf(list);
    if (m_lists.IsOpen()) {
        m_lists.AddCall(list);  // it counts when this one is called
    } else {
        // The limit holds for the calls of the whole scene. If a list costs 6 million, its first
        // call runs and its second, which would make 12, is left out; a cheaper call after that
        // may still run.
        if (m_cost + cost > SceneLists::kMostCost) return;
        m_cost += cost;
    }
    m_gl.glCallList(list);
}

template <class Element>
std::vector<Element> ScenePlayer::TakeArray(uint32_t parts, Element (BinDataReader::*read)()) {
    const int32_t count = m_in.ReadInt32();
    std::vector<Element> out;
    // Checked before the memory is taken, and by division, so that a huge count can't overflow a
    // product. With 120 bytes left and three floats to an item, 12 bytes each, a count of 10
    // passes and 11 gives an empty array.
    if (count <= 0 || uint64_t(count) > m_buffer.BytesLeft() / (parts * sizeof(Element))) return out;
    out.resize(size_t(count) * parts);
    // One at a time, so that the reader puts the bytes of each number in the right order.
    for (Element& one : out) one = (m_in.*read)();
    return out;
}
void ScenePlayer::DrawArrays() {
    // The declarations follow the order of the stream: vertices, normals, colours, texture places,
    // edge flags, faces. Changing their order changes what is read.
    const std::vector<float> vertices = TakeArray(3, &BinDataReader::ReadFloat32),
                             normals = TakeArray(3, &BinDataReader::ReadFloat32);
    const std::vector<uint8_t> colors = TakeArray(4, &BinDataReader::ReadUInt8);
    const std::vector<float> places = TakeArray(3, &BinDataReader::ReadFloat32);
    const std::vector<uint8_t> edges = TakeArray(1, &BinDataReader::ReadUInt8);
    const std::vector<uint32_t> faces = TakeArray(3, &BinDataReader::ReadUInt32);
    const size_t count = vertices.size() / 3;
    const auto use = [&](GLenum array, const auto& values, size_t parts) {
        // An array is used if it reaches all vertices, as GL would read past the end of a shorter
        // one. 10 vertices need 30 floats of normals and 40 bytes of colours; with fewer, GL takes
        // its current normal or colour.
        const bool isWhole = count && values.size() >= count * parts;
        (isWhole ? m_gl.glEnableClientState : m_gl.glDisableClientState)(array);
        return isWhole;
    };
    if (use(GL_VERTEX_ARRAY, vertices, 3)) m_gl.glVertexPointer(3, GL_FLOAT, 0, vertices.data());
    if (use(GL_NORMAL_ARRAY, normals, 3)) m_gl.glNormalPointer(GL_FLOAT, 0, normals.data());
    if (use(GL_COLOR_ARRAY, colors, 4)) m_gl.glColorPointer(4, GL_UNSIGNED_BYTE, 0, colors.data());
    if (use(GL_TEXTURE_COORD_ARRAY, places, 3)) m_gl.glTexCoordPointer(3, GL_FLOAT, 0, places.data());
    if (use(GL_EDGE_FLAG_ARRAY, edges, 1)) m_gl.glEdgeFlagPointer(0, edges.data());
    // One index past the vertices drops the whole drawing. Without vertices no index can pass.
    const bool isSound =
        !faces.empty() && std::ranges::all_of(faces, [count](uint32_t vertex) { return vertex < count; });
    // In a list, drawing costs as much as it has indices: 100 triangles add 300 to the 1 for the
    // operation.
    m_lists.Add(faces.size());
    // While a list is open GL copies the elements into it, so it can be called after these vectors
    // are gone.
    if (isSound) m_gl.glDrawElements(GL_TRIANGLES, GLsizei(faces.size()), GL_UNSIGNED_INT, faces.data());
    for (const GLenum array :
         {GL_VERTEX_ARRAY, GL_NORMAL_ARRAY, GL_COLOR_ARRAY, GL_TEXTURE_COORD_ARRAY, GL_EDGE_FLAG_ARRAY})
        m_gl.glDisableClientState(array);  // they go now
}

void ScenePlayer::SetMaterial() {
    constexpr uint32_t kColorIndexes = 6;
    const uint8_t face = m_in.ReadUInt8(), which = m_in.ReadUInt8();
    if (which == kColorIndexes) DbgMsg(kDWarn) << "This is unsupported.";
    const bool isKnown = which < std::size(kMaterialParameters);
    if (!isKnown) DbgMsg(kDWarn) << "This needs to have an expected value";
    // An unknown number is treated as the first entry, GL_AMBIENT: four floats are read and set.
    const Parameter& parameter = kMaterialParameters[isKnown ? which : 0];
    const Floats values = Take(parameter.floats);
    // 1 is the back, 2 both sides, and other numbers the front.
    m_gl.glMaterialfv(face == 1 ? GL_BACK : face == 2 ? GL_FRONT_AND_BACK : GL_FRONT, parameter.name, values.at);
}

// Answers false for an unknown operation alone, which ends the scene. Arguments outside their
// range are replaced, ignored or left for GL to refuse, and the answer is still true.
bool ScenePlayer::PlayOne(uint16_t operation) {
    const auto threeFloats = [this](void (*call)(GLfloat, GLfloat, GLfloat)) {
        const Floats f = Take(3);
        call(f.at[0], f.at[1], f.at[2]);
    };
    // The stream holds floats here, while glFrustum and glOrtho take doubles.
    const auto sixFloats = [this](void (*call)(GLdouble, GLdouble, GLdouble, GLdouble, GLdouble, GLdouble)) {
        const Floats f = Take(6);
        call(double(f.at[0]), double(f.at[1]), double(f.at[2]), double(f.at[3]), double(f.at[4]), double(f.at[5]));
    };
    switch (Operation{operation}) {
        case kVertex:
            threeFloats(m_gl.glVertex3f);
            return true;
        case kBegin:
            // This is GL's own number, not a place in a table. GL refuses one that it doesn't
            // know, and then nothing is begun.
            m_gl.glBegin(GLenum(m_in.ReadInt16()));
            return true;
        case kEnd:
            m_gl.glEnd();
            return true;
        case kNormal:
            threeFloats(m_gl.glNormal3f);
            return true;
        case kLoadIdentity:
            m_gl.glLoadIdentity();
            return true;
        case kTranslate:
            threeFloats(m_gl.glTranslatef);
            return true;
        case kRotate: {
            const Floats f = Take(4);
            m_gl.glRotatef(f.at[0], f.at[1], f.at[2], f.at[3]);
            return true;
        }
        case kScale:
            threeFloats(m_gl.glScalef);
            return true;
        case kLoadMatrix:
            // The temporary array lives until the call is over, so GL can read from it.
            m_gl.glLoadMatrixf(Take(16).at);
            return true;
        case kMultMatrix:
            m_gl.glMultMatrixf(Take(16).at);
            return true;
        case kNewList: {
            const uint32_t list = m_in.ReadUInt32();
            const bool runs = m_in.ReadUInt8() != 0;
            // Comes after both arguments are read, so that the reader stands at the next
            // operation. GL can't define a list inside another, and 0 is no list; m_lists must not
            // begin one that GL would refuse.
            if (m_lists.IsOpen() || !list) return true;
            m_gl.glNewList(list, runs ? GL_COMPILE_AND_EXECUTE : GL_COMPILE);
            m_lists.Begin(list);
            return true;
        }
        case kEndList:
            if (m_lists.IsOpen()) m_gl.glEndList();
            m_lists.End();
            return true;
        case kCallList:
            CallList(m_in.ReadUInt32());
            return true;
        case kDrawArrays:
            DrawArrays();
            return true;
        case kMatrixMode: {
            constexpr GLenum kModes[] = {GL_MODELVIEW, GL_PROJECTION, GL_TEXTURE};
            const uint8_t mode = m_in.ReadUInt8();
            // An unknown number leaves the mode as it was.
            if (mode < std::size(kModes)) m_gl.glMatrixMode(kModes[mode]);
            return true;
        }
        case kFrustum:
            sixFloats(m_gl.glFrustum);
            return true;
        case kOrtho:
            sixFloats(m_gl.glOrtho);
            return true;
        case kColor: {
            uint8_t color[4] = {};
            m_in.ReadBytes(color, sizeof color);
            m_gl.glColor4ubv(color);
            return true;
        }
        case kEnable:
        case kDisable: {
            const uint16_t index = m_in.ReadUInt16();
            // An index past the table changes nothing.
            if (index < std::size(kCapabilities))
                (operation == kEnable ? m_gl.glEnable : m_gl.glDisable)(kCapabilities[index]);
            return true;
        }
        case kLight: {
            const uint8_t light = m_in.ReadUInt8(), which = m_in.ReadUInt8();
            if (which >= std::size(kLightParameters)) return true;
            const Floats values = Take(kLightParameters[which].floats);
            // GL numbers its lights one after another, and refuses a number that is none of them.
            m_gl.glLightfv(GLenum(GL_LIGHT0 + light), kLightParameters[which].name, values.at);
            return true;
        }
        case kClearDepth:
            m_gl.glClearDepth(m_in.ReadFloat64());
            return true;
        case kClearColor: {
            const Floats f = Take(4);
            m_gl.glClearColor(f.at[0], f.at[1], f.at[2], f.at[3]);
            return true;
        }
        case kClear: {
            constexpr GLbitfield kBuffers[] = {GL_COLOR_BUFFER_BIT, GL_DEPTH_BUFFER_BIT, GL_ACCUM_BUFFER_BIT,
                                               GL_STENCIL_BUFFER_BIT};
            const uint8_t bits = m_in.ReadUInt8();
            GLbitfield buffers = 0;
            // Bit 0 is colour, 1 depth, 2 accumulation and 3 stencil, so 3 clears colour and
            // depth. Higher bits are ignored.
            for (size_t i = 0; i < std::size(kBuffers); i++) buffers |= bits >> i & 1 ? kBuffers[i] : 0;
            m_gl.glClear(buffers);
            return true;
        }
        case kBlendFunction: {
            const uint8_t source = m_in.ReadUInt8(), destination = m_in.ReadUInt8();
            // GL_ONE and GL_ZERO, for unknown numbers, are what GL starts with: new pixels replace
            // the old.
            m_gl.glBlendFunc(Pick(kSourceFactors, source, GL_ONE), Pick(kDestinationFactors, destination, GL_ZERO));
            return true;
        }
        case kFrontFace:
            m_gl.glFrontFace(m_in.ReadUInt8() ? GL_CW : GL_CCW);
            return true;
        case kPolygonMode: {
            constexpr GLenum kFaces[] = {GL_FRONT, GL_BACK}, kModes[] = {GL_POINT, GL_LINE};
            const uint8_t face = m_in.ReadUInt8(), mode = m_in.ReadUInt8();
            // Numbers above 1 mean both faces, or filled polygons.
            m_gl.glPolygonMode(Pick(kFaces, face, GL_FRONT_AND_BACK), Pick(kModes, mode, GL_FILL));
            return true;
        }
        case kMaterial:
            SetMaterial();
            return true;
        case kShadeModel:
            m_gl.glShadeModel(m_in.ReadUInt16() ? GL_SMOOTH : GL_FLAT);
            return true;
        case kLightModel: {
            constexpr Parameter kModels[] = {
                {GL_LIGHT_MODEL_AMBIENT, 4}, {GL_LIGHT_MODEL_LOCAL_VIEWER, 1}, {GL_LIGHT_MODEL_TWO_SIDE, 1}};
            // Numbers above 2 are taken as 2, which keeps the index within the table.
            const Parameter& model = kModels[std::min<uint16_t>(m_in.ReadUInt16(), 2)];
            m_gl.glLightModelfv(model.name, Take(model.floats).at);
            return true;
        }
    }
    return false;
}

// One context for all scenes, which keeps what they set; it goes when the display is closed.
std::unique_ptr<GLContext> gContext;
// Describes the display lists inside gContext, so it is valid for that context alone.
SceneLists gLists;

}  // namespace

// A new context has none of the old display lists, so their costs must go with the old one. The
// next scene makes a context again.
void RMForgetScenes() {
    gContext.reset();
    gLists = {};
}

void RMRenderScene(const uint8_t* data, int32_t length, Rect r) {
    if (DEmptyRect(&r)) {
        DbgMsg(kDPrintf) << "Empty rect in RMRenderScene";
        return;
    }
    // The context is no larger than this. A greater rectangle is cut, not scaled: 700 by 100
    // becomes 512 by 100, with the same upper left corner.
    const int32_t width = std::min<int32_t>(r.right - r.left, kMostPixels),
                  height = std::min<int32_t>(r.bottom - r.top, kMostPixels);
    r.right = int16_t(r.left + width);
    r.bottom = int16_t(r.top + height);
    const GLFunctions* const gl = LoadGL();
    // Noted before the context is made, as it decides below whether the buffers are cleared.
    const bool isFirst = !gContext;
    if (gl && isFirst) gContext = NewGLXOffScreenContext(kMostPixels, kMostPixels);
    // A context is made only with a complete set of functions, so behind this check gl isn't null
    // either.
    if (!gContext) {
        DbgMsg(kDWarnInternal) << "There is no OpenGL for a scene in a picture";
        return;
    }
    std::vector<uint8_t> pixels;
    const MgErr err = TryMgErr([&] {
        pixels.resize(size_t{4} * size_t(width) * size_t(height));
        gContext->MakeCurrent();
        // A new context has undefined contents. Later scenes find what the last one left, unless
        // they clear it themselves.
        if (isFirst) gl->glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        // Sets the box but not the test, which a scene turns on with GL_SCISSOR_TEST. Both boxes
        // are set for each scene, as its size may differ from the last.
        gl->glScissor(0, 0, width, height);
        gl->glViewport(0, 0, width, height);
        // A negative length would become a huge size_t, so it counts as an empty scene.
        ScenePlayer(*gl, gLists, data, std::max(length, 0)).Play();
        gl->glFinish();
        // Rows follow each other without gaps, four bytes to a pixel, as the size of pixels
        // expects. glReadPixels gives the bottom row first.
        gl->glPixelStorei(GL_PACK_ALIGNMENT, 1);
        gl->glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    });
    // Stands outside the block above, so the context is released when that ends in an error, too.
    gContext->ReleaseCurrent();
    // After an error nothing is drawn, not even the part that was played.
    if (!err) IDrawRenderBuffer(&r, pixels.data(), kWriteBuffer, nullptr);
}
