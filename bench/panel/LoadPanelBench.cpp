/*
 * Times loading a panel from its binary form against expat parsing similar content as XML, and
 * then reading single numbers from a stream of objects against memcpy. The inputs are built before
 * the timed bodies, which therefore measure only reading. The panel needs a VI with a list of
 * types and a heap attached to it before LoadHeap is called.
 */
#include <expat.h>
#include <gtest/gtest.h>

#include <cstring>

#include "../../tests/panel/PanelOfVI.h"
#include "Bench.h"
#include "PanelApp.h"
#include "saveload/LoadContext.h"
#include "saveload/LoadFormat.h"
#include "vi/VIKinds.h"

namespace {

constexpr int32_t kControls = 2500, kFields = 1000000;  // fields: in each of four objects

// Writes four objects for each control: the fPDCO, its stdNum, the numLabel and its textHair. With
// 2500 controls that makes the 10000 objects of the benchmark's title, besides the two at the
// root.
std::string PanelAsXML() {
    const auto part = [](int id, int top, int height) {
        return "<partID>" + std::to_string(id) + "</partID><bounds>(" + std::to_string(top) + ", 10, " +
               std::to_string(top + height) + ", 110)</bounds>";
    };
    std::string text = "<SL__rootObject class=\"oHExt\" uid=\"1\"><root class=\"supC\" uid=\"2\"><ddoList elements=\"" +
                       std::to_string(kControls) + "\">";
    for (int32_t i = 0; i < kControls; i++) {
        // Ends in 1, and the objects around it append a 0 or a 2, so no two ids are equal: the
        // first control has 11, 110 and 112, the second 21, 210 and 212. The root objects have 1
        // and 2.
        const std::string uid = std::to_string(10 * i + 11);
        text +=
            "<SL__arrayElement class=\"fPDCO\" uid=\"" + uid +
            "0\"><typeDesc>1</typeDesc><ddo class=\"stdNum\" uid=\"" + uid + "\"><typeDesc>1</typeDesc>" +
            part(82, 30 * i, 20) + "<partsList elements=\"1\"><SL__arrayElement class=\"numLabel\" uid=\"" + uid +
            "2\">" + part(10, 0, 20) +
            "<format>\"%d\"</format><textRec class=\"textHair\"><mode>0</mode><text></text><view>(0, 0, 20, "
            "100)</view><bgColor>00FFFFFF</bgColor></textRec></SL__arrayElement></partsList></ddo></SL__arrayElement>";
    }
    return text + "</ddoList></root></SL__rootObject>";
}

}  // namespace

BENCH(LoadPanel, "a panel of 10000 objects out of its file, against expat over the same as XML") {
    const PanelApp desktop;
    const std::string panel = StreamOfPanel(kControls), text = PanelAsXML();
    StandardVI vi{LinkIdentity()};
    uint32_t index = 0;
    gTypeManager->NewInstrTypeRec(vi.Settings());
    // Adds one integer type for each control; the index is overwritten each time, and nothing here
    // reads it.
    for (int i = 0; i < kControls; i++) gTypeManager->AddType(vi.Settings(), GetInt32TDR(), &index);
    bench.Ours([&] {
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        // The heap is attached before loading and detached afterwards, so each run starts with a
        // new heap.
        vi.SetFPHeap(heap);
        Keep(LoadHeap(heap, kBinary2, panel.data(), panel.size(), 0x22308000, nullptr));
        vi.SetFPHeap(nullptr);
    });
    bench.Against("expat", [&] {
        const XML_Parser parser = XML_ParserCreate("utf-8");
        // The whole text goes in as one final piece. No handlers are set, so expat checks and
        // splits the text but builds no objects.
        Keep(XML_Parse(parser, text.data(), static_cast<int>(text.size()), XML_TRUE));
        XML_ParserFree(parser);
    });
}

BENCH(HeapFields, "a million numbers of a stream of objects, against memcpy by the same headers") {
    HeapStream stream;
    for (int32_t i = 0; i < kFields; i++) stream.Int(5, i);
    const std::string& bytes = stream.Bytes();
    bench.Ours([&] {
        // The tag 5 is the one the stream was written with, and kEndOfTags closes the table.
        static const SLTag kTags[] = {{5, "five"}, kEndOfTags};
        LoadContext context(bytes.data(), bytes.size());
        const std::unique_ptr<LoadFormat> reader(MakeHeapLoader(kBinary2, 0, context));
        for (int32_t i = 0; i < kFields; i++) {
            const SLTag* tag = nullptr;
            int32_t value = 0;
            // The three calls belong together in this order: the first sets tag, which the last
            // needs to end the same object.
            reader->BeginObjectInTable(kTags, &tag);
            reader->ReadInt32(&value);
            reader->EndObject(*tag);
            Keep(value);
        }
    });
    // Ours reads each number as an object: it looks up the tag, and finds the object's end, whatever its size and type.
    bench.Against("memcpy", [&] {
        for (size_t at = 0; at + 3 <= bytes.size();) {  // each value: two bytes of header, the size, the value
            int32_t value = 0;
            const auto size = static_cast<uint8_t>(bytes[at + 2]);
            // Copies at most four bytes into a value that starts as zero, so a shorter number
            // leaves the other bytes zero and a longer one can't overrun it. The position still
            // moves by the full size: 4 bytes in all for a size of 1.
            std::memcpy(&value, &bytes[at + 3], std::min<size_t>(size, sizeof value));
            Keep(value);
            at += 3 + size_t{size};
        }
    });
}
