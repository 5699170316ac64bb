// Stands for the library for 3-D scenes. Its objects keep what they are given, and tell it again; views paint one
// colour. Tests read with TakeSceneLog what it was asked for, a line each, and with CountSceneObjects what has not been
// disposed of.
#include <GL/gl.h>
#include <dlfcn.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "qxscene/SceneInterface.h"

namespace {

std::string gLog;
// Goes up with each Counted object and down with its destruction, so a count that stays above its
// old value means that a reference was not given back.
std::atomic<int> gObjects;

// Lines longer than 255 characters are cut off by snprintf before the line end is added.
template <class... Values>
void Log(const char* format, Values... values) {
    char line[256];
    snprintf(line, sizeof line, format, values...);
    gLog += std::string(line) + "\n";
}

// A new object starts with one reference, which belongs to whoever created it.
struct Counted {
    Counted() { gObjects++; }
    virtual ~Counted() { gObjects--; }
    int references = 1;
};
// Used for pointers that are handed out as well as for those that are kept; each such reference
// has to be given back with Drop. Null passes through.
template <class T>
T* Hand(T* object) {  // with one more reference
    if (object) object->references++;
    return object;
}
// T must be the real class behind the interface, since the cast is not checked. The object goes
// with its last reference, and null is ignored.
template <class T, class Interface>
void Drop(Interface* object) {
    auto* const its = static_cast<T*>(object);
    if (its && !--its->references) delete its;
}

struct Matrix final : SceneMatrix, Counted {
    // The interface names the column first but the storage has the row first: GetElement(3, 0)
    // reads elements[0][3].
    float GetElement(int32_t column, int32_t row) const override { return elements[row][column]; }
    void SetElement(int32_t column, int32_t row, float value) override { elements[row][column] = value; }
    float elements[4][4] = {};
};
struct Image final : SceneImage, Counted {
    // Pixels take 4 bytes and the RGB copy 3, so an image of 2 by 3 has 24 and 18 bytes, all zero.
    // The width and height are declared before the vectors, which are sized by them.
    Image(uint32_t itsWidth, uint32_t itsHeight)
        : width(itsWidth), height(itsHeight), pixels(size_t{4} * width * height), rgb(size_t{3} * width * height) {}
    uint32_t GetWidth() const override { return width; }
    uint32_t GetHeight() const override { return height; }
    uint8_t* GetRow(uint32_t row) override { return pixels.data() + size_t{4} * width * row; }
    // A buffer of its own, which does not follow what is written through GetRow.
    const uint8_t* GetRGB() override { return rgb.data(); }
    uint32_t width, height;
    std::vector<uint8_t> pixels, rgb;
};

// Keeps whatever it is given under the number of the property, in separate maps for plain values,
// arrays and matrices, so the same number may be used in each.
template <class Interface>
struct Element : Interface, Counted {
    ~Element() override {
        for (auto& [id, matrix] : matrices) Drop<Matrix>(matrix);
    }
    bool IsSame(const SceneElement& other) const override { return &other == this; }
    // Cleared first, so a property that was never set, or was set with fewer bytes, reads as zeros
    // in the rest.
    void Get(uint32_t property, void* value, uint32_t size) override {
        const std::string& its = values[property];
        std::memset(value, 0, size);
        std::memcpy(value, its.data(), std::min<size_t>(size, its.size()));
    }
    int32_t Set(uint32_t property, const void* value, uint32_t size) override {
        values[property].assign(static_cast<const char*>(value), size);
        // The log shows the first four bytes at most. Shorter values leave the others zero, so a
        // single byte 1 appears as 00000001.
        uint32_t first = 0;
        std::memcpy(&first, value, std::min<size_t>(size, sizeof first));
        Log("set %08X %u %08X", property, size, first);
        return status;
    }
    // With a null pointer it only tells the count, from which the caller can make room for the
    // second call.
    int32_t GetElements(uint32_t property, void* to) override {
        if (to) std::memcpy(to, elements[property].second.data(), elements[property].second.size());
        return elements[property].first;
    }
    int32_t SetElements(uint32_t property, const void* from, int32_t count) override {
        // The count is in elements, and those of this property are wide characters: 3 of them take
        // 12 bytes on Linux. Others are taken as single bytes.
        const size_t size = property == 0xC07000 ? sizeof(wchar_t) : 1;
        elements[property] = {count, from ? std::string(static_cast<const char*>(from), size * size_t(count)) : ""};
        Log("elements %08X %d", property, count);
        return status;
    }
    SceneMatrix* GetMatrix(uint32_t property) override { return Hand(matrices[property]); }
    void SetMatrix(uint32_t property, SceneMatrix& matrix) override {
        // The new reference is taken before the old one is dropped. The other way round, setting
        // the matrix that is already there could delete it first.
        Drop<Matrix>(std::exchange(matrices[property], Hand(static_cast<Matrix*>(&matrix))));
    }
    int32_t Call(uint32_t method, const void* const* arguments, void* const* answers) override {
        std::string line;
        // The low byte of the method is left for the variant, whose bits 1 and 2 decide below how
        // the arguments are read.
        const bool isMesh = method >> 8 == 0x62A42C;
        for (int i = 0; i < 8; i++) {
            char text[32] = " -";
            uint32_t first = 0;
            // With bit 2 set all eight arguments of a mesh are arrays, otherwise those at 1, 2, 4,
            // 6 and 7. An array is logged by its count, with "?" if it is not given.
            if (isMesh && (method & 2 || i == 1 || i == 2 || i == 4 || i > 5)) {
                const auto* const array = static_cast<const SceneArray*>(arguments[i]);
                if (array) snprintf(text, sizeof text, " %d%s", array->count, array->isGiven ? "" : "?");
            } else if (arguments[i]) {
                // In mesh methods with bit 1 set the arguments after the first are single bytes;
                // reading four there would go past their end.
                std::memcpy(&first, arguments[i], isMesh && method & 1 && i ? 1 : sizeof first);
                snprintf(text, sizeof text, " %X", first);
            }
            line += text;
            if (answers[i]) {
                // An answer gets three numbers, 12 bytes, and the first tells its place: answer 0
                // gets 1, 8, 9 and answer 1 gets 2, 8, 9. The caller needs room for all three.
                const uint32_t numbers[] = {uint32_t(i + 1), 8, 9};
                std::memcpy(answers[i], numbers, sizeof numbers);
            }
        }
        Log("call %08X%s", method, line.c_str());
        return status;
    }
    std::map<uint32_t, std::string> values;
    std::map<uint32_t, std::pair<int32_t, std::string>> elements;
    std::map<uint32_t, Matrix*> matrices;
    static inline int32_t status = 0;
};

struct Texture final : Element<SceneTexture> {
    ~Texture() override { Drop<Image>(image); }
    // Compares the images and not the addresses, so two textures with the same image are the same,
    // and so are two without one.
    bool IsSame(const SceneElement& other) const override {
        const auto* const its = dynamic_cast<const Texture*>(&other);
        return its && its->image == image;
    }
    SceneImage* GetImage() override { return Hand(image); }
    int32_t SetImage(SceneImage& its) override {
        Drop<Image>(std::exchange(image, Hand(static_cast<Image*>(&its))));
        return 0;
    }
    Image* image = nullptr;
};

// One class serves every kind of drawable, with the interface of the height field, so the casts in
// Node hold for all of them.
struct Drawable : Element<SceneHeightField> {
    explicit Drawable(Kind its) : kind(its) {}
    uint32_t GetKind() const override { return kind; }
    int32_t GetRows() const override { return rows; }
    int32_t GetColumns() const override { return columns; }
    // Forgets the old heights; the new field is flat at 0.
    int32_t SetSize(int32_t itsRows, int32_t itsColumns) override {
        rows = itsRows;
        columns = itsColumns;
        heights.assign(size_t(rows) * size_t(columns), 0);
        return 0;
    }
    // Stored row by row: in a field of 2 rows and 3 columns, row 1 and column 2 is number 5. Both
    // must lie within the last SetSize.
    float GetHeight(int32_t row, int32_t column) const override { return heights[size_t(row * columns + column)]; }
    void SetHeight(int32_t row, int32_t column, float height) override {
        heights[size_t(row * columns + column)] = height;
    }
    const Kind kind;
    int32_t rows = 0, columns = 0;
    std::vector<float> heights;
};

// Objects, lights and clip planes are all nodes of this class and share one list of children, told
// apart by kind. A node holds one reference to its drawable, its texture and each entry of the
// list.
struct Node final : Element<SceneObject> {
    explicit Node(SceneNode::Kind its) : kind(its) {}
    ~Node() override {
        Drop<Drawable>(drawable);
        Drop<Texture>(texture);
        for (Node* const child : children) Drop<Node>(child);
    }
    uint32_t GetKind() const override { return kind; }
    SceneDrawable* GetDrawable() override { return Hand(drawable); }
    SceneTexture* GetTexture() override { return Hand(texture); }
    SceneNode* Child(int32_t index, SceneNode::Kind wanted) {
        for (Node* const child : children)
            if (child->kind == wanted && !index--) return Hand(child);
        return nullptr;
    }
    SceneNode* GetChild(int32_t index) override { return Child(index, kObject); }
    SceneNode* GetLight(int32_t index) override { return Child(index, kLight); }
    SceneNode* GetClipPlane(int32_t index) override { return Child(index, kClipPlane); }
    SceneNode* FindNode(const char* name, int32_t length) override {
        // A name is what SetElements stored under this property. It is compared by length, needs
        // no final zero, and is looked for among direct children only.
        for (Node* const child : children)
            if (child->elements[0x23F44800].second == std::string(name, size_t(length))) return Hand(child);
        return nullptr;
    }
    int32_t SetDrawable(SceneDrawable& its) override {
        Drop<Drawable>(std::exchange(drawable, Hand(static_cast<Drawable*>(&its))));
        return 0;
    }
    int32_t SetTexture(SceneTexture& its) override {
        Drop<Texture>(std::exchange(texture, Hand(static_cast<Texture*>(&its))));
        return 0;
    }
    int32_t Attach(SceneNode& node) {
        children.push_back(Hand(static_cast<Node*>(&node)));
        return 0;
    }
    int32_t AttachObject(SceneNode& node) override { return Attach(node); }
    int32_t AttachLight(SceneNode& node) override { return Attach(node); }
    int32_t AttachClipPlane(SceneNode& node) override { return Attach(node); }
    int32_t Detach(SceneNode& node) override {
        // Gives 9 for a node that is not a child. Otherwise the list's reference is dropped, and
        // the node lives on if someone else holds it.
        if (!std::erase(children, static_cast<Node*>(&node))) return 9;
        Drop<Node>(&node);
        return 0;
    }
    int32_t Update() override { return 24; }
    const SceneNode::Kind kind;
    Drawable* drawable = nullptr;
    Texture* texture = nullptr;
    std::vector<Node*> children;
};

// One thing lies behind all else, and in front of it the root, at even columns.
struct Pick final : ScenePick {
    int32_t GetNodeCount() const override { return node ? 1 : 0; }
    SceneNode* GetNode(int32_t) override { return Hand(node); }
    // Borrowed from the view without a reference; GetNode adds one for its caller.
    Node* node = nullptr;
};
struct PickList final : ScenePickList, Counted {
    int32_t GetCount() const override { return int32_t(picks.size()); }
    // Points into the list and carries no reference, so it is valid until the list is disposed of.
    ScenePick* GetPick(int32_t index) override { return &picks[size_t(index)]; }
    std::vector<Pick> picks;
};

// Finds the function at run time, with its type taken from the declaration in the header. The
// handle is static in each instance of the template, so the library is opened once per function
// type.
template <class Function>
Function* GL(const char* name) {
    static void* const library = dlopen("libGL.so.1", RTLD_NOW);
    return reinterpret_cast<Function*>(dlsym(library, name));
}

struct View final : Element<SceneView> {
    View(uint32_t itsWidth, uint32_t itsHeight) : width(itsWidth), height(itsHeight) {
        Log("view %u %u", width, height);
    }
    ~View() override { Drop<Node>(root); }
    SceneNode* GetRoot() override { return Hand(root); }
    void SetRoot(SceneNode* node) override {
        // Only a real change is logged, so setting the same root again leaves no line.
        if (node != root) Log(node ? "root" : "no root");
        Drop<Node>(std::exchange(root, Hand(static_cast<Node*>(node))));
    }
    // The copy shares the root, with a reference of its own, and gets the plain values except the
    // mouse mode. It logs like any new view, with "root" after that if there is one.
    SceneView* Clone(uint32_t itsWidth, uint32_t itsHeight, bool) override {
        auto* const copy = new View(itsWidth, itsHeight);
        copy->values = values;
        copy->values.erase(kMouseMode);
        copy->SetRoot(root);
        return copy;
    }
    void SetSize(uint32_t itsWidth, uint32_t itsHeight) override {
        width = itsWidth;
        height = itsHeight;
        Log("size %u %u", width, height);
    }
    void Render() override {  // red; with a scene green
        // Needs a current GL context, which the caller has to provide.
        GL<decltype(glClearColor)>("glClearColor")(root ? 0 : 1, root ? 1 : 0, 0, 1);
        GL<decltype(glClear)>("glClear")(GL_COLOR_BUFFER_BIT);
    }
    void ReleaseGL() override {}
    SceneImage* GetImage() override { return nullptr; }
    // At an even x with a root the list has two picks, the first without a node and the second
    // with the root; otherwise it is empty. The caller disposes of the list.
    ScenePickList* Pick(int32_t x, int32_t) override {
        auto* const list = new PickList;
        if (x % 2 == 0 && root) list->picks = {{}, {}};
        if (x % 2 == 0 && root) list->picks[1].node = root;
        return list;
    }
    bool FollowMouse(Phase phase, uint32_t keys, int32_t x, int32_t y) override {
        Log("mouse %d %u %d %d", phase, keys, x, y);
        return true;
    }
    uint32_t ModeForKeys(uint32_t keys) const override { return keys + 1; }
    uint32_t width, height;
    Node* root = nullptr;
};

}  // namespace

extern "C" {
// Empties the log. The text is kept in a static string, so the pointer holds until the next call.
const char* TakeSceneLog() {
    static std::string taken;
    taken = std::exchange(gLog, {});
    return taken.c_str();
}
int CountSceneObjects() {
    return gObjects;
}

// What the Create functions return carries one reference, to be given back with the matching
// Dispose function.
SceneView* CreateSceneView(uint32_t width, uint32_t height, uint8_t) {
    return new View(width, height);
}
void DisposeSceneView(SceneView* view) {
    Drop<View>(view);
}
// Checks only that the file can be opened and ignores what is in it: the result is an empty
// object, which the caller owns. On error 7 out is left alone.
int32_t ReadSceneFile(const char* path, SceneNode** out) {
    FILE* const file = fopen(path, "r");
    if (!file) return 7;
    fclose(file);
    *out = new Node(SceneNode::kObject);
    return 0;
}
// Leaves an empty file, also in place of one that had contents; the node is not looked at.
int32_t WriteSceneFile(SceneNode*, const char* path) {
    FILE* const file = fopen(path, "w");
    if (!file) return 7;
    fclose(file);
    return 0;
}
void SetSceneGraphPluginDirectory(const char*) {}
SceneDrawable* CreateSceneBox() {
    return new Drawable(SceneDrawable::kBox);
}
SceneDrawable* CreateSceneCone() {
    return new Drawable(SceneDrawable::kCone);
}
SceneDrawable* CreateSceneCylinder() {
    return new Drawable(SceneDrawable::kCylinder);
}
SceneDrawable* CreateSceneHeightField() {
    return new Drawable(SceneDrawable::kHeightField);
}
SceneDrawable* CreateSceneSphere() {
    return new Drawable(SceneDrawable::kSphere);
}
SceneDrawable* CreateSceneMesh() {
    return new Drawable(SceneDrawable::kMesh);
}
SceneDrawable* CreateSceneText() {
    return new Drawable(SceneDrawable::kText);
}
SceneNode* CreateSceneObject() {
    return new Node(SceneNode::kObject);
}
SceneNode* CreateSceneLight() {
    return new Node(SceneNode::kLight);
}
SceneNode* CreateSceneClipPlane() {
    return new Node(SceneNode::kClipPlane);
}
SceneTexture* CreateSceneTexture() {
    return new Texture;
}
SceneImage* CreateSceneImage(uint32_t width, uint32_t height) {
    return new Image(width, height);
}
SceneMatrix* CreateSceneMatrix() {
    return new Matrix;
}
// Gives back one reference; the drawable stays as long as a node still holds it. The other Dispose
// functions work alike.
void DisposeSceneDrawable(SceneDrawable* drawable) {
    Drop<Drawable>(drawable);
}
void DisposeSceneNode(SceneNode* node) {
    Drop<Node>(node);
}
void DisposeSceneTexture(SceneTexture* texture) {
    Drop<Texture>(texture);
}
void DisposeSceneImage(SceneImage* image) {
    Drop<Image>(image);
}
void DisposeSceneMatrix(SceneMatrix* matrix) {
    Drop<Matrix>(matrix);
}
void DisposePickResultList(ScenePickList* list) {
    Drop<PickList>(list);
}
}
