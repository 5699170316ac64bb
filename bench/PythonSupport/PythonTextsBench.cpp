// Texts for Python, with the stand-in library of the tests.
#include <gtest/gtest.h>

#include <dlfcn.h>

#include <vector>

#include "Bench.h"
#include "PythonSupport/PythonTypes.h"
#include "Texts.h"
#include "libraries/libzdPythonInterface/libzdPythonInterface.h"
#include "mgcore/StringUtils.h"
#include "typedesc/Table.h"

BENCH(PythonTexts, "a million short texts to Python and back") {
    // Loaded ahead of LoadPythonInterface, and with RTLD_GLOBAL, so that libraries loaded later
    // can resolve their symbols in it.
    void* const library = dlopen((BuiltFolder() + "../tests/libzdPythonInterface.so").c_str(), RTLD_NOW | RTLD_GLOBAL);
    // Without the interface nothing is timed, and the benchmark ends without printing a line.
    if (LoadPythonInterface()) return;
    const auto convert =
        reinterpret_cast<decltype(&PythonTextsThereAndBack)>(dlsym(library, "PythonTextsThereAndBack"));
    std::vector<LongText> texts;
    std::vector<LStrHandle> handles;
    for (int32_t i = 0; i < 1000; i++) texts.emplace_back("channel " + std::to_string(i));
    // Collected after texts has reached its final size. The handles belong to the texts, which
    // must outlive the runs.
    for (LongText& text : texts) handles.push_back(*text.Var());
    const PythonSerializerScope serializer;
    bench.Ours([&] {
        // 1000 calls with 1000 texts each make the million.
        for (int32_t i = 0; i < 1000; i++) convert(serializer.Get(), handles.data(), 1000);
    });
    bench.Against("the conversions alone", [&] {
        std::string utf8;
        for (int32_t i = 0; i < 1000; i++)
            for (const LStrHandle text : handles) {
                // The length comes from cnt, since these strings aren't ended by a zero.
                SystemStdStringToUTF8(std::string(reinterpret_cast<char*>((*text)->str), size_t((*text)->cnt)), &utf8);
                Keep(StdStringToSystem(utf8, kUTF8Text));
            }
    });
    UnloadPythonInterface();
}
