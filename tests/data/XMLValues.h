// Values of all kinds and their XML text, for tests.
#pragma once
#include <gtest/gtest.h>

#include <array>
#include <string>

#include "../tdcore/Values.h"
#include "Texts.h"
#include "data/StartWaveforms.h"
#include "data/XMLDataWriter.h"
#include "qxrt/Paths.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDUDClassInst.h"

struct XMLKinds {  // types with more than a name
    // Changes a copy of the type's item names and sets it back when complete. The order of the
    // items gives their values, the first being 0, and the code chooses the integer width.
    static TDImpPtr Enum(uint16_t code, std::initializer_list<const char*> items) {
        const TDImpPtr type = MakeNumericTD(code);
        TDWEnum names(type.GetEnum());
        for (const char* item : items) names << item;
        EXPECT_EQ(0, type.SetEnum(names.Get()));
        return type;
    }
    static TDImpPtr Fixed(bool isSigned, int32_t wordLength, int32_t integerLength) {
        const TDWFixedPoint type = MakeFixedPointTD();
        type->SetEncoding(isSigned, wordLength, integerLength);
        return type;
    }
};

class XMLTest : public testing::Test, protected XMLKinds {
protected:
    // Takes the address of the value, or null for a text that describes the type alone.
    static std::string TextAt(const TDImpPtr& type, const void* data, uint32_t options = 0) {
        LongText text;
        EXPECT_EQ(0, FlattenToXML(text.Var(), type, data, options, false));
        return text.Str();
    }
    // Passes the address of the value, so T must have the memory layout of the type. For strings
    // and arrays the value is the handle itself.
    template <class T>
    static std::string Text(const TDImpPtr& type, const T& value, uint32_t options = 0) {
        return TextAt(type, &value, options);
    }
    template <class T>
    static std::string Number(uint16_t code, T value) {
        return Text(MakeNumericTD(code, "n"), value);
    }
    // The text must contain a Val element. The 5 skips its opening tag, and entities stay escaped.
    static std::string Val(const std::string& text) {  // what its first value is
        const size_t start = text.find("<Val>") + 5;
        return text.substr(start, text.find("</Val>") - start);
    }

private:
    // Declared first, so it is built before the waveforms and destroyed after them, anew for each
    // test.
    StartTypes m_types;
    StartWaveforms m_waveforms;
};
