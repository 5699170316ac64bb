/*
 * Plays the OpenGL operations stored in a picture's data into an off-screen context and passes the
 * finished pixels to IMesaBuffer. RMRenderScene makes the shared renderer when it's first needed;
 * the renderer then walks the data, sizing each operation before carrying it out or recording it
 * in a numbered list. The sizing step and the step that carries operations out must agree on the
 * bytes each operation takes, or everything after it is misread. Lists and OpenGL state stay from
 * one scene to the next until ForgetPictureScenes drops the renderer.
 */
#include "QXManager/PictureScenes.h"

#include <GL/gl.h>
#include <dlfcn.h>

#include <algorithm>
#include <cfenv>
#include <iterator>
#include <map>
#include <memory>
#include <vector>

#include "QXManager/RenderBuffers.h"
#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "windows/GLContexts.h"

namespace {

// This is both the size of the off-screen context and the limit for what is drawn in it, so the
// viewport can't be larger than the context.
constexpr int32_t kMostPixels = 512;  // longest side of a scene

// The one list of the library's functions in use. It is expanded with two meanings of F: to
// declare the pointers and to look them up, so a function added here gets both.
#define GL_FUNCTIONS(F)                                                                                            \
    F(glVertex3f)                                                                                                  \
    F(glBegin)                                                                                                     \
    F(glEnd)                                                                                                       \
    F(glNormal3f)                                                                                                  \
    F(glLoadIdentity)                                                                                              \
    F(glTranslatef)                                                                                                \
    F(glRotatef)                                                                                                   \
    F(glScalef)                                                                                                    \
    F(glLoadMatrixf)                                                                                               \
    F(glMultMatrixf)                                                                                               \
    F(glMatrixMode)                                                                                                \
    F(glFrustum)                                                                                                   \
    F(glOrtho)                                                                                                     \
    F(glColor4ubv) F(glEnable) F(glDisable) F(glLightfv) F(glClearDepth) F(glClearColor) F(glClear) F(glBlendFunc) \
        F(glFrontFace) F(glPolygonMode) F(glMaterialfv) F(glShadeModel) F(glLightModelfv) F(glEnableClientState)   \
            F(glDisableClientState) F(glVertexPointer) F(glNormalPointer) F(glColorPointer) F(glTexCoordPointer)   \
                F(glEdgeFlagPointer) F(glDrawElements) F(glScissor) F(glViewport) F(glFinish) F(glReadPixels)
struct GLLibrary {
// The type comes from the declaration in gl.h. The :: is needed because the field has the same
// name as the function.
#define F(name) decltype(&::name) name;
    GL_FUNCTIONS(F)
#undef F
};

const GLLibrary* Library() {
    static GLLibrary functions;
    // The lookup runs once and its outcome is kept, so after a failure later calls return null
    // without trying again. The library is never closed, which keeps the pointers valid.
    static const bool complete = [] {
        void* library = dlopen("libGL.so.1", RTLD_NOW);
        bool found = library != nullptr;
// After the first function that isn't found, found stays false and the remaining pointers become
// null without a lookup. A partly filled table is never handed out.
#define F(name)                                                                                    \
    functions.name = found ? reinterpret_cast<decltype(&::name)>(dlsym(library, #name)) : nullptr; \
    found &= functions.name != nullptr;
        GL_FUNCTIONS(F)
#undef F
        return found;
    }();
    return complete ? &functions : nullptr;
}

// The values are the numbers in the data, so the order matters. Counting from 1 makes kPolygonMode
// 27; then it jumps to 33 for kMaterial.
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
    kBlend,
    kFrontFace,
    kPolygonMode,
    kMaterial = 33,
    kShadeModel,
    kLightModel,
};

// clang-format off
constexpr GLenum kCapabilities[] = {
    GL_ALPHA_TEST, GL_AUTO_NORMAL, GL_BLEND, GL_CLIP_PLANE0, GL_CLIP_PLANE1, GL_CLIP_PLANE2, GL_CLIP_PLANE3,
    GL_CLIP_PLANE4, GL_CLIP_PLANE5, GL_COLOR_LOGIC_OP, GL_COLOR_MATERIAL, GL_CULL_FACE, GL_DEPTH_TEST, GL_DITHER,
    GL_FOG, GL_INDEX_LOGIC_OP, GL_LIGHT0, GL_LIGHT1, GL_LIGHT2, GL_LIGHT3, GL_LIGHT4, GL_LIGHT5, GL_LIGHT6, GL_LIGHT7,
    GL_LIGHTING, GL_LINE_SMOOTH, GL_LINE_STIPPLE, GL_MAP1_COLOR_4, GL_MAP1_INDEX, GL_MAP1_NORMAL,
    GL_MAP1_TEXTURE_COORD_1, GL_MAP1_TEXTURE_COORD_2, GL_MAP1_TEXTURE_COORD_3, GL_MAP1_TEXTURE_COORD_4,
    GL_MAP1_VERTEX_3, GL_MAP1_VERTEX_4, GL_MAP2_COLOR_4, GL_MAP2_INDEX, GL_MAP2_NORMAL, GL_MAP2_TEXTURE_COORD_1,
    GL_MAP2_TEXTURE_COORD_2, GL_MAP2_TEXTURE_COORD_3, GL_MAP2_TEXTURE_COORD_4, GL_MAP2_VERTEX_3, GL_MAP2_VERTEX_4,
    GL_NORMALIZE, GL_POINT_SMOOTH, GL_POLYGON_OFFSET_FILL, GL_POLYGON_OFFSET_LINE, GL_POLYGON_OFFSET_POINT,
    GL_POLYGON_SMOOTH, GL_POLYGON_STIPPLE, GL_RESCALE_NORMAL, GL_SCISSOR_TEST, GL_STENCIL_TEST, GL_TEXTURE_1D,
    GL_TEXTURE_2D, GL_TEXTURE_3D, GL_TEXTURE_GEN_Q, GL_TEXTURE_GEN_R, GL_TEXTURE_GEN_S, GL_TEXTURE_GEN_T};
// The data name a capability by its place in this table: 12 is GL_DEPTH_TEST. The check notices a
// missing or extra entry, but not two that are swapped.
static_assert(std::size(kCapabilities) == 62);
constexpr GLenum kBlendSources[] = {
    GL_ZERO, GL_ONE, GL_DST_COLOR, GL_ONE_MINUS_DST_COLOR, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_DST_ALPHA,
    GL_ONE_MINUS_DST_ALPHA, GL_SRC_ALPHA_SATURATE};
constexpr GLenum kBlendDestinations[] = {
    GL_ZERO, GL_ONE, GL_SRC_COLOR, GL_ONE_MINUS_SRC_COLOR, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_DST_ALPHA,
    GL_ONE_MINUS_DST_ALPHA};
// clang-format on
struct Parameter {
    GLenum name;
    // How many floats follow in the data, four bytes each. It must also be as many as OpenGL reads
    // for this name.
    uint32_t count;
};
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
constexpr Parameter kLightModelParameters[] = {
    {GL_LIGHT_MODEL_AMBIENT, 4}, {GL_LIGHT_MODEL_LOCAL_VIEWER, 1}, {GL_LIGHT_MODEL_TWO_SIDE, 1}};

// For tables where a number beyond the end has a meaning of its own, given by the caller.
template <class Table>
GLenum EntryOr(const Table& table, size_t index, GLenum other) {
    return index < std::size(table) ? table[index] : other;
}
template <size_t kCount>
const Parameter& LastIfBeyond(const Parameter (&table)[kCount], size_t index) {
    return table[std::min(index, kCount - 1)];
}

// Bytes per element, in the order in which the arrays are stored. A 12 stands for three 32-bit
// numbers, which DrawArrays relies on to choose what to swap.
constexpr uint32_t kArrayElements[] = {12, 12, 4, 12, 1, 12};  // vertices, normals, colors, texture, edges, faces

// Larger than any number of bytes left, so Play's check for cut-off data also stops at unknown
// operations.
constexpr uint64_t kUnknown = UINT64_MAX;
// The size of an operation's data; more than what is left when the data are cut off.
uint64_t PayloadSize(uint16_t operation, const uint8_t* bytes, size_t left) {
    // Indexed by operation. The zeros for kDrawArrays and kLight are never used, as those have
    // their own cases. Where CarryOut reads floats up front, the size here must be four times its
    // entry in kFloatCounts.
    constexpr uint8_t kSizes[] = {0, 12, 2,  0,  12, 0, 12, 16, 12, 64, 64, 5, 0, 4,
                                  0, 1,  24, 24, 4,  2, 2,  0,  8,  16, 1,  2, 1, 2};
    // Two bytes choose the parameter and its floats follow: GL_DIFFUSE with four floats takes 2 +
    // 4 * 4 = 18 bytes.
    const auto withParameter = [&](const Parameter& parameter) { return 2 + uint64_t{parameter.count} * 4; };
    switch (operation) {
        case kDrawArrays: {
            // A reader of its own measures the arrays, so the caller's reader stays at the start
            // of the payload.
            MemInputBuf buffer(bytes, left);
            BinDataReader in(&buffer, GetSwappingEndianizer());
            for (const uint32_t element : kArrayElements) {
                const int32_t count = in.ReadInt32();
                // Dividing avoids a product that could overflow. With 35 bytes left and 12 per
                // element only 2 fit, so a count of 3 is refused.
                if (count < 0 || uint64_t(count) > buffer.BytesLeft() / element) return left + 1;
                in.ReadBytes(nullptr, size_t(count) * element);
            }
            // Six counts of four bytes plus the elements. One triangle with three vertices and no
            // other arrays takes 24 + 36 + 12 = 72 bytes.
            return in.Status() ? left + 1 : buffer.Position();
        }
        case kLight:
            // The 2 is more than what is left, so Play stops before anything is read.
            if (left < 2) return 2;
            // An unknown parameter has only its two bytes, just as CarryOut returns after reading
            // them.
            return bytes[1] < std::size(kLightParameters) ? withParameter(kLightParameters[bytes[1]]) : 2;
        case kMaterial:
            if (left < 2) return 2;
            // An unknown parameter counts as the first one, with four floats. CarryOut makes the
            // same choice.
            return withParameter(kMaterialParameters[bytes[1] < std::size(kMaterialParameters) ? bytes[1] : 0]);
        case kShadeModel:
            return 2;
        case kLightModel:
            // The index is a 16-bit number with its high byte first. Anything above 2 counts as
            // GL_LIGHT_MODEL_TWO_SIDE, which gives 2 + 4 = 6 bytes.
            return left < 2 ? 2 : withParameter(LastIfBeyond(kLightModelParameters, size_t{bytes[0]} << 8 | bytes[1]));
        default:
            return operation && operation < std::size(kSizes) ? kSizes[operation] : kUnknown;
    }
}

// Reads up to 16 floats in the order of the data. Elements from count on aren't set, so they
// mustn't be used.
struct Floats {
    Floats(BinDataReader& in, uint32_t count) {
        for (uint32_t i = 0; i < count; i++) v[i] = in.ReadFloat32();
    }
    float v[16];
};

// Draws the scenes of all pictures, which share one OpenGL context.
class SceneRenderer {
public:
    SceneRenderer(const GLLibrary& library, std::unique_ptr<GLContext> context)
        : gl(library), m_context(std::move(context)) {
        m_context->MakeCurrent();
        // The buffers are cleared only here, not before each scene; later clearing is up to the
        // scenes' own kClear operations.
        gl.glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        m_context->ReleaseCurrent();
    }

    // The size must fit in the context, and pixels needs width * height * 4 bytes. OpenGL delivers
    // the bottom row first.
    void Render(const uint8_t* data, size_t length, int32_t width, int32_t height, uint8_t* pixels) {
        m_context->MakeCurrent();
        gl.glScissor(0, 0, width, height);
        gl.glViewport(0, 0, width, height);
        m_steps = 0;
        // A list that the previous scene left open would otherwise swallow this scene's
        // operations.
        m_recorded = nullptr;
        Play(data, length, 0);
        // Reading pixels isn't allowed between glBegin and glEnd. Without an open glBegin this
        // call merely sets an OpenGL error.
        gl.glEnd();  // the scene may have forgotten it
        gl.glFinish();
        gl.glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
        m_context->ReleaseCurrent();
        std::fesetenv(FE_DFL_ENV);  // drivers leave another rounding mode behind
    }

private:
    static constexpr uint64_t kMostSteps = 10'000'000;  // for a scene: its lists may call each other again and again
    // Each nested list is a recursive call of Play, so this bounds the stack when a list calls
    // itself.
    static constexpr int kMostNested = 64;

    // Carries out operations. In pictures each has a length, which only tells how many there are; in lists there are no
    // lengths.
    void Play(const uint8_t* data, size_t length, int depth) {
        MemInputBuf buffer(data, length);
        BinDataReader in(&buffer, GetSwappingEndianizer());
        // left follows the stated lengths, while the reader moves by the real sizes. If the stated
        // lengths are too small, the checks on the buffer end the loop instead.
        for (auto left = static_cast<int64_t>(length); left > 0 && m_steps < kMostSteps;) {
            const uint16_t operation = in.ReadUInt16();
            const int32_t stated = depth ? 0 : in.ReadInt32();
            if (in.Status()) return;
            if (stated < 0) DbgMsg(kDWarn) << "This opcode doesn't fit in the data";
            const uint8_t* const payload = data + buffer.Position();
            const uint64_t size = PayloadSize(operation, payload, buffer.BytesLeft());
            if (size == kUnknown) DbgMsg(kDWarn) << "Unknown opcode in RMRenderScene";
            // From here on the whole payload is known to be there, so CarryOut reads without
            // checks of its own. In a list this ends only that list; its caller goes on.
            if (size > buffer.BytesLeft()) return;
            // Large operations cost more: 72 bytes count as 1 + 72 / 16 = 5 steps. Nested lists
            // draw on the same total.
            m_steps += 1 + size / 16;
            // A vertex has 12 bytes of data. It takes 12 + 6 in a picture, for the opcode and the
            // length, but 12 + 2 in a list.
            left -= depth ? int64_t(size) + 2 : int64_t{stated} + 6;
            // Only operations of the picture itself are recorded. When a list is called while
            // another is made, the call is recorded, not what the called list does.
            if (m_recorded && !depth && !Record(operation, payload, size)) {
                // The payload must be passed over here, since CarryOut, which would have read it,
                // is skipped.
                in.ReadBytes(nullptr, size);
                continue;
            }
            CarryOut(operation, in, depth);
        }
    }

    // Adds an operation to the list that is being made. False: it isn't to be carried out as well.
    bool Record(uint16_t operation, const uint8_t* payload, size_t size) {
        if (operation == kEndList) {
            m_recorded = nullptr;
            return false;
        }
        // A new list inside an open one is ignored. As the end isn't stored either, lists never
        // contain kNewList or kEndList, so no list is cleared while Play reads it.
        if (operation == kNewList) return false;
        // High byte first, as in pictures, so that Play can read both. A recorded vertex is 00 01
        // and its 12 bytes, without a length.
        const uint8_t code[] = {static_cast<uint8_t>(operation >> 8), static_cast<uint8_t>(operation)};
        m_recorded->insert(m_recorded->end(), code, code + 2);
        m_recorded->insert(m_recorded->end(), payload, payload + size);
        return m_draws;
    }

    // Must read exactly the bytes that PayloadSize counted, also for values it ignores, because
    // the next operation begins where the reader stops.
    void CarryOut(uint16_t operation, BinDataReader& in, int depth);
    void DrawArrays(BinDataReader& in);

    const GLLibrary& gl;
    const std::unique_ptr<GLContext> m_context;
    // By list number. A map keeps its elements in place when others are added, so m_recorded stays
    // valid.
    std::map<uint32_t, std::vector<uint8_t>> m_lists;
    std::vector<uint8_t>* m_recorded = nullptr;  // the list that is being made
    bool m_draws = false;                        // whether this list is drawn at the same time
    uint64_t m_steps = 0;
};

void SceneRenderer::CarryOut(uint16_t operation, BinDataReader& in, int depth) {
    constexpr uint8_t kFloatCounts[] = {0, 3, 0, 0, 3, 0, 3, 4, 3, 16, 16, 0, 0, 0, 0, 0, 6, 6, 0, 0, 0, 0, 0, 4};
    // These are read before the switch, so v is filled only for operations with a count in the
    // table. The other cases read their own data from in.
    const Floats floats(in, operation < std::size(kFloatCounts) ? kFloatCounts[operation] : 0);
    const float* const v = floats.v;
    switch (operation) {
        case kVertex:
            return gl.glVertex3f(v[0], v[1], v[2]);
        case kBegin:
            return gl.glBegin(in.ReadUInt16());
        case kEnd:
            return gl.glEnd();
        case kNormal:
            return gl.glNormal3f(v[0], v[1], v[2]);
        case kLoadIdentity:
            return gl.glLoadIdentity();
        case kTranslate:
            return gl.glTranslatef(v[0], v[1], v[2]);
        case kRotate:
            return gl.glRotatef(v[0], v[1], v[2], v[3]);
        case kScale:
            return gl.glScalef(v[0], v[1], v[2]);
        case kLoadMatrix:
            return gl.glLoadMatrixf(v);
        case kMultMatrix:
            return gl.glMultMatrixf(v);
        case kNewList: {
            // A number that is already in use is emptied and made anew; a new number gets an empty
            // list.
            m_recorded = &m_lists[in.ReadUInt32()];
            m_recorded->clear();
            m_draws = in.ReadUInt8() != 0;
            return;
        }
        case kCallList: {
            const auto list = m_lists.find(in.ReadUInt32());
            // Unknown numbers are ignored, and so is a call of the list being made, even when it
            // comes through another list.
            if (list != m_lists.end() && &list->second != m_recorded && depth < kMostNested)
                Play(list->second.data(), list->second.size(), depth + 1);
            return;
        }
        case kDrawArrays:
            return DrawArrays(in);
        case kMatrixMode: {
            constexpr GLenum kModes[] = {GL_MODELVIEW, GL_PROJECTION, GL_TEXTURE};
            if (const uint8_t mode = in.ReadUInt8(); mode < std::size(kModes)) gl.glMatrixMode(kModes[mode]);
            return;
        }
        case kFrustum:
            return gl.glFrustum(v[0], v[1], v[2], v[3], v[4], v[5]);
        case kOrtho:
            return gl.glOrtho(v[0], v[1], v[2], v[3], v[4], v[5]);
        case kColor:
            return gl.glColor4ubv(in.GetBytes(4));
        case kEnable:
        case kDisable: {
            const uint16_t capability = in.ReadUInt16();
            if (capability >= std::size(kCapabilities)) return;
            return (operation == kEnable ? gl.glEnable : gl.glDisable)(kCapabilities[capability]);
        }
        case kLight: {
            const uint8_t light = in.ReadUInt8(), index = in.ReadUInt8();
            if (index >= std::size(kLightParameters)) return;
            const Parameter& parameter = kLightParameters[index];
            // The light constants are consecutive, so light 2 is GL_LIGHT2. The temporary floats
            // live until the call returns.
            return gl.glLightfv(GL_LIGHT0 + GLenum{light}, parameter.name, Floats(in, parameter.count).v);
        }
        case kClearDepth:
            return gl.glClearDepth(in.ReadFloat64());
        case kClearColor:
            return gl.glClearColor(v[0], v[1], v[2], v[3]);
        case kClear: {
            constexpr GLbitfield kBuffers[] = {GL_COLOR_BUFFER_BIT, GL_DEPTH_BUFFER_BIT, GL_ACCUM_BUFFER_BIT,
                                               GL_STENCIL_BUFFER_BIT};
            const uint8_t which = in.ReadUInt8();
            GLbitfield buffers = 0;
            // Each bit stands for one buffer: 3 clears color and depth.
            for (size_t i = 0; i < std::size(kBuffers); i++)
                if (which >> i & 1) buffers |= kBuffers[i];
            return gl.glClear(buffers);
        }
        case kBlend: {
            const uint8_t source = in.ReadUInt8(), destination = in.ReadUInt8();
            // Source 4 with destination 5 gives GL_SRC_ALPHA and GL_ONE_MINUS_SRC_ALPHA, the usual
            // transparency. Numbers beyond the tables fall back to OpenGL's own defaults, GL_ONE
            // and GL_ZERO.
            return gl.glBlendFunc(EntryOr(kBlendSources, source, GL_ONE),
                                  EntryOr(kBlendDestinations, destination, GL_ZERO));
        }
        case kFrontFace:
            return gl.glFrontFace(in.ReadUInt8() ? GL_CW : GL_CCW);
        case kPolygonMode: {
            // Higher numbers mean both faces and filled polygons.
            constexpr GLenum kFaces[] = {GL_FRONT, GL_BACK}, kModes[] = {GL_POINT, GL_LINE};
            const uint8_t face = in.ReadUInt8(), mode = in.ReadUInt8();
            return gl.glPolygonMode(EntryOr(kFaces, face, GL_FRONT_AND_BACK), EntryOr(kModes, mode, GL_FILL));
        }
        case kMaterial: {
            // Unlike in kPolygonMode, both faces have a number here, 2, and anything higher means
            // the front.
            constexpr GLenum kFaces[] = {GL_FRONT, GL_BACK, GL_FRONT_AND_BACK};
            const uint8_t face = in.ReadUInt8(), index = in.ReadUInt8();
            const bool isKnown = index < std::size(kMaterialParameters);
            // The fallback to the first parameter keeps the number of floats read equal to what
            // PayloadSize counted.
            const Parameter& parameter = kMaterialParameters[isKnown ? index : 0];
            if (!isKnown) DbgMsg(kDWarnInternal) << "This needs to have an expected value";
            if (parameter.name == GL_COLOR_INDEXES) DbgMsg(kDWarnInternal) << "This is unsupported.";
            return gl.glMaterialfv(EntryOr(kFaces, face, GL_FRONT), parameter.name, Floats(in, parameter.count).v);
        }
        case kShadeModel:
            return gl.glShadeModel(in.ReadUInt16() ? GL_SMOOTH : GL_FLAT);
        case kLightModel: {
            const Parameter& parameter = LastIfBeyond(kLightModelParameters, in.ReadUInt16());
            return gl.glLightModelfv(parameter.name, Floats(in, parameter.count).v);
        }
        default:
            return;
    }
}

// Draws a body from arrays. The library reads as many elements of each array as the faces name.
void SceneRenderer::DrawArrays(BinDataReader& in) {
    // In the order of the first five arrays. The faces come last and have no state, as they are
    // passed to glDrawElements directly.
    constexpr GLenum kStates[] = {GL_VERTEX_ARRAY, GL_NORMAL_ARRAY, GL_COLOR_ARRAY, GL_TEXTURE_COORD_ARRAY,
                                  GL_EDGE_FLAG_ARRAY};
    // Whole 32-bit words keep the floats and indices aligned for the library.
    std::vector<uint32_t> arrays[std::size(kArrayElements)];
    size_t vertices = 0;
    for (size_t i = 0; i < std::size(arrays); i++) {
        // PayloadSize has already refused negative counts and arrays that don't fit in the data.
        const auto count = static_cast<size_t>(in.ReadInt32());
        if (!i) vertices = count;
        const bool areNumbers = kArrayElements[i] == 12;
        // Rounds up to whole words: five edge flags of one byte need (5 + 3) / 4 = 2 words.
        arrays[i].resize((count * kArrayElements[i] + 3) / 4);
        // Numbers are read one by one to put their bytes in the machine's order; floats go through
        // as plain bits. Colors and edge flags are single bytes and are copied as they are.
        if (areNumbers)
            for (uint32_t& value : arrays[i]) value = in.ReadUInt32();
        else
            in.ReadBytes(arrays[i].data(), count * kArrayElements[i]);
        if (i >= std::size(kStates)) continue;
        // An array shorter than the vertices is left out, because the library would read past its
        // end. With 8 vertices and 6 normals the body is drawn without these normals; extra
        // elements do no harm.
        if (count && count >= vertices)
            gl.glEnableClientState(kStates[i]);
        else
            gl.glDisableClientState(kStates[i]);
    }
    // The library keeps only the addresses and reads the arrays in glDrawElements, so the vectors
    // must live until then.
    gl.glVertexPointer(3, GL_FLOAT, 0, arrays[0].data());
    gl.glNormalPointer(GL_FLOAT, 0, arrays[1].data());
    gl.glColorPointer(4, GL_UNSIGNED_BYTE, 0, arrays[2].data());
    gl.glTexCoordPointer(3, GL_FLOAT, 0, arrays[3].data());
    gl.glEdgeFlagPointer(0, arrays[4].data());
    const std::vector<uint32_t>& faces = arrays[5];
    // One index out of range drops the whole body: with 8 vertices the highest allowed is 7. The
    // test for empty comes first since there would be no largest element.
    if (!faces.empty() && *std::max_element(faces.begin(), faces.end()) < vertices)
        gl.glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(faces.size()), GL_UNSIGNED_INT, faces.data());
    // The arrays are freed on return, so no later drawing may use their addresses.
    for (const GLenum state : kStates) gl.glDisableClientState(state);
}

// Null until the first scene that can be drawn, and again after ForgetPictureScenes.
std::unique_ptr<SceneRenderer> gRenderer;

}  // namespace

void RMRenderScene(const uint8_t* data, int32_t length, const Rect& r) {
    if (DEmptyRect(&r)) {
        DbgMsg(kDPrintf) << "Empty rect in RMRenderScene";
        return;
    }
    if (!gRenderer) {
        const GLLibrary* const library = Library();
        // A missing library is remembered by Library, but a context that couldn't be made is tried
        // again for the next scene.
        auto context = library ? NewGLXOffScreenContext(kMostPixels, kMostPixels) : nullptr;
        if (!context) {
            DbgMsg(kDWarnInternal) << "There is no OpenGL for the 3-D scenes of pictures";
            return;
        }
        gRenderer = std::make_unique<SceneRenderer>(*library, std::move(context));
    }
    // A rectangle of 600 by 300 is drawn as 512 by 300 from its top left corner; the rest of it
    // isn't touched.
    const int32_t width = std::min(RectWidth(&r), kMostPixels), height = std::min(RectHeight(&r), kMostPixels);
    std::vector<uint8_t> pixels(size_t(width) * size_t(height) * 4);
    // A negative length counts as no data, as it would become a huge number when converted to
    // size_t.
    gRenderer->Render(data, static_cast<size_t>(std::max(length, 0)), width, height, pixels.data());
    const Rect drawn = {r.top, r.left, static_cast<int16_t>(r.top + height), static_cast<int16_t>(r.left + width)};
    // Rows are width * 4 bytes apart, without padding, which is how glReadPixels stored them.
    IMesaBuffer(&drawn, pixels.data(), kWriteBuffer, width * 4, nullptr);
}

// Destroys the context together with all recorded lists. The next scene starts with a new
// renderer, while the library's functions stay loaded.
void ForgetPictureScenes() {
    gRenderer = nullptr;
}
