// Reads texts for 1000 VIs from one file of 10 MB. The alternative reads the same elements, but keeps nothing.
#include <expat.h>

#include <string>

#include "Bench.h"
#include "translation/VIStringsReader.h"

// Each control takes 191 bytes, so 50 of them in each of 1000 VIs make about 9.5 MB.
BENCH(VIStrings, "texts of 1000 VIs in 10 MB") {
    constexpr int kVIs = 1000, kControls = 50;
    std::string text;
    for (int vi = 0; vi < kVIs; vi++) {
        text += "<VI name=\"" + std::to_string(vi) + ".vi\"><TITLE>A window</TITLE><CONTENT>\n";
        for (int i = 0; i < kControls; i++)
            text += "<CONTROL ID=\"80\" name=\"number\"><DESC>" + std::string(120, 'x') +
                    "</DESC><TIP>a tip</TIP></CONTROL>\n";
        text += "</CONTENT></VI>\n";
    }
    bench.Ours([text] {
        const VIStringsFile file(text);
        // Looks up each VI by its name, so that the searches are measured along with the reading.
        for (int vi = 0; vi < kVIs; vi++) Keep(file.Section(std::to_string(vi) + ".vi").children.size());
    });
    // Ours copies all texts into a tree of elements.
    bench.Against("one pass of libexpat", [text] {
        const XML_Parser parser = XML_ParserCreate(nullptr);
        // Counts start tags and pieces of text alike, just to give the handlers some work. Expat
        // may deliver one text in several pieces, so this isn't the number of elements.
        size_t elements = 0;
        XML_SetUserData(parser, &elements);
        XML_SetElementHandler(
            parser, [](void* count, const XML_Char*, const XML_Char**) { ++*static_cast<size_t*>(count); },
            [](void*, const XML_Char*) {});
        XML_SetCharacterDataHandler(parser, [](void* count, const XML_Char*, int) { ++*static_cast<size_t*>(count); });
        // The text has a thousand VI elements side by side, but an XML document may have only one
        // root, so they are wrapped in another element. The last argument is 1 only for the final
        // piece, which tells expat that the document ends there.
        XML_Parse(parser, "<all>", 5, 0);
        XML_Parse(parser, text.data(), int(text.size()), 0);
        XML_Parse(parser, "</all>", 6, 1);
        XML_ParserFree(parser);
        Keep(elements);
    });
}
