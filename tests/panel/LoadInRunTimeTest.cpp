/*
 * Checks which stored form of a panel is loaded from a resource file, and which error a missing or
 * damaged one gives. Small builders make the same tiny panel as binary or as text; a table puts
 * such resources under one ID into a file, and LoadPanelHeap reads them into a new VI. The root's
 * flags differ from form to form and so tell which one was taken.
 */
#include "panel/LoadInRunTime.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <memory>

#include "DebugCapture.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "saveload/HeapStream.h"
#include "typedesc/InstrTypes.h"
#include "vi/VIFactory.h"
#include "vi/VISettings.h"

using namespace std::string_literals;

namespace {

std::string Counted(const std::string& bytes) {
    return HeapStream::Number(int32_t(bytes.size())) + bytes;
}
// The number in front is the size before packing, not that of the packed bytes. compress needs
// room for the worst case, which compressBound gives, and then sets length to what it used; the
// rest of the buffer is cut off.
std::string Packed(const std::string& bytes) {
    std::string out(compressBound(bytes.size()), '\0');
    uLongf length = out.size();
    compress(reinterpret_cast<Bytef*>(out.data()), &length, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
    return HeapStream::Number(int32_t(bytes.size())) + out.substr(0, length);
}
std::string Binary(int32_t flags) {  // a panel that is nothing but its flags
    return Counted(HeapStream().Object(kRootObjectTag, 201, 1).Int(172, flags).Close(kRootObjectTag).Bytes());
}
std::string Text(int32_t flags) {
    return Counted("<SL__rootObject class=\"part\" uid=\"1\"><objFlags>" + std::to_string(flags) +
                   "</objFlags></SL__rootObject>");
}

TEST(LoadInRunTimeTest, TheFirstFormOfAPanelThatAFileHasIsLoaded) {
    constexpr uint32_t kNow = 0x22308000;
    const struct {
        const char* what;
        uint32_t version;
        // The reference to char[5] takes a literal of exactly four characters, so a mistyped
        // resource type doesn't compile.
        std::vector<std::pair<const char (&)[5], std::string>> resources;
        MgErr err;
        // Flags 3 in the first case mean that FPHb won over FPHX with 1 and FPHc with 2. Where an
        // error is expected, this field isn't looked at.
        uint32_t flags;
    } cases[] = {
        {"binary before all others",
         kNow,
         {{"FPHX", Text(1)}, {"FPHc", Packed(Binary(2))}, {"FPHb", Packed(Binary(3))}},
         0,
         3},
        {"text", kNow, {{"FPHX", Text(1)}}, 0, 1},
        {"text of a version that had none", 0x08602003, {{"FPHX", Text(1)}}, 8, 0},
        {"not compressed yet", 0x08006100, {{"FPHb", Binary(4)}}, 0, 4},
        {"no panel", kNow, {}, 15, 0},
        {"another size than it says", kNow, {{"FPHb", "\x01" + Packed(Binary(3)).substr(1)}}, 74, 0},
        {"a stream longer than all there is", kNow, {{"FPHb", Packed("\x7F" + Binary(3).substr(1))}}, 74, 0},
        {"a graph without a type",
         kNow,
         {{"FPHb", Packed(Binary(3))}, {"GTMI", "\0\0\0\1\0\0\0\5\xFF\xFF\xFF\xFF"s}},
         1,
         0},
    };
    ASSERT_EQ(0, NewTypeManager());
    const std::string noTypes(6, '\0');
    for (const auto& c : cases) {
        DebugCapture messages;
        OpenResFile resources;
        for (const auto& [type, bytes] : c.resources) ASSERT_EQ(0, resources.Add(type, 7, bytes));
        // Goes into the file in each case, so that the cases differ just by their own resources
        // and version.
        ASSERT_EQ(0, resources.Add("DTHP", 7, noTypes));
        RFReader file(resources.operator->());
        const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
        vi->Settings().savedVersion = c.version;
        ASSERT_EQ(c.err, LoadPanelHeap(*vi, file, 7)) << c.what;
        // A failed load must not leave a half-read panel in the VI.
        if (c.err) {
            EXPECT_EQ(nullptr, vi->GetFPHeap());
            continue;
        }
        EXPECT_EQ(c.flags, HeapExtension(vi->GetFPHeap())->root->objFlags) << c.what;
        // Kept to show that the second load succeeds without replacing the panel: the pointer has
        // to stay the same.
        ObjectHeap* const panel = vi->GetFPHeap();
        EXPECT_EQ(0, LoadPanelHeap(*vi, file, 7));  // it has it
        EXPECT_EQ(panel, vi->GetFPHeap());
    }
    DisposeTypeManager();
}

}  // namespace
