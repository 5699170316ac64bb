// Random bytes as saved values of all kinds: they are refused, or make values that can be asked, shown, saved and
// freed.
#include "Fuzz.h"
#include "Texts.h"
#include "data/DataManager.h"
#include "data/VariantText.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/Endianizer.h"
#include "qxrt/Variant.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDString.h"
#include "typedesc/DSTM.h"
#include "typedesc/OldTD.h"
#include "typedesc/Table.h"
#include "typedesc/TypeText.h"

namespace {

// Counts that are small, so that much is read before the end.
std::string SomeBytes(FuzzRandom& random) {
    // Up to 63 bytes: three in four stay 0, most of the others are below 8, and about one in 32
    // can be anything.
    std::string bytes(random() % 64, '\0');
    for (char& c : bytes)
        if (random() % 4 == 0) c = static_cast<char>(random() % 8 ? random() % 8 : random());
    return bytes;
}

std::vector<TDImpPtr> Types() {
    const TDImpPtr bounded = MakeArrayTDWithDims(2, GetStringTDR());
    // Bounds of 2 by 3, so that sizes from random bytes can also go beyond a limit.
    bounded.SetDimSize(0, 2);
    bounded.SetDimSize(1, 3);
    std::vector<TDImpPtr> types = {bounded.Canonical(), MakeSetTD(GetStringTDR()),
                                   MakeMapTD(GetInt8TDR(), GetVariantTDR()), MakeStringTD("", 5).Canonical()};
    for (const char* text :
         {"i32", "array 2 i16", "array string", "string", "cluster { string, array cluster { i8, string } }", "variant",
          "path", "waveform", "dynamicdata", "digitalwaveform", "error", "array bool", "time", "queue i32", "ext",
          "enum u8 { \"a\", \"b\" }"})
        types.push_back(TypeFromText(text));
    return types;
}

// An array behind an interface may have elements that aren't copied, and doesn't show them as text.
bool HoldsPointers(Value& value) {
    // Looks only into a value that is itself a variant; an empty one, or one without a type, holds
    // no pointers.
    const QxVariant* const variant = value.Type().IsVariant() ? *static_cast<QxVariant**>(value.Data()) : nullptr;
    return variant && variant->Type() && variant->Type().Traverse(
                                             [](const TDImpPtr& node) {
                                                 const uint16_t code = node.TypeCode();
                                                 return int32_t{code == kTCPStr || code == kTCCStr};
                                             },
                                             [](const TDImpPtr&) { return true; });
}

// Takes an accepted value through what programs may do with it. The results of the first calls are
// dropped, since they need only get through odd values. With whole false, the value may have been
// cut short, and the two saved forms may differ.
void Use(Value& value, bool whole) {
    const TDImpPtr& type = value.Type();
    IsDefaultDefaultValue(type, value.Data());
    CalcDataSpaceStats(value.Data(), type.DataSize(), type);
    std::string text;
    AppendDataAsText(text, type, value.Data(), 3, 1);
    Value copy(type);
    // Kept for later, because the text and the type decide below whether a failed copy is allowed.
    const MgErr copied = type.CopyData(value.Data(), copy.Data());
    // Within variants: pointers, which aren't copied, and the oldest Booleans, whose copies are those of today.
    if (text.find("???") != std::string::npos || HoldsPointers(value)) return;
    EXPECT_EQ(0, copied) << text;
    LongText saved, savedCopy;
    EXPECT_EQ(0, FlattenToLStrHandle(saved.Var(), type, value.Data()));
    EXPECT_EQ(0, FlattenToLStrHandle(savedCopy.Var(), type, copy.Data()));
    EXPECT_TRUE(!whole || saved.Str() == savedCopy.Str());  // of a value cut short, what is missing becomes the default
}

// Whoever looks whether a record is whole skips it, and a data log writes over what isn't.
TEST(SavedValuesFuzz, SkippedValuesEndWhereReadOnesDo) {
    const OpenTable table;
    std::vector<TDImpPtr> types = Types();
    for (const char* text : {"array 2 dbl", "array cxt", "array variant", "array path", "array waveform",
                             "cluster { ext, array enum u8 { \"a\" } }"})
        types.push_back(TypeFromText(text));
    uint32_t good = 0;
    const uint32_t runs = Fuzz(8000, [&](FuzzRandom& random) {
        const TDImpPtr& type = types[random() % types.size()];
        const std::string bytes = SomeBytes(random);
        Value value(type);
        MgErr errors[2] = {};
        size_t left[2];
        // The flag is also the index: entry 0 is for reading into value, entry 1 for reading with
        // no place to put anything. Each turn has its own buffer and reader, so both start at the
        // first byte.
        for (const bool skips : {false, true}) {
            MemInputBuf in(bytes.data(), bytes.size());
            QXDataReader reader(&in, GetRunningVersion(), 0, GetSwappingEndianizer(), QXDataReader::kFromFile);
            type.ReadData(reader, skips ? nullptr : value.Data(), 1, &errors[skips]);
            // An error may stand in the reader without being returned by ReadData.
            if (!errors[skips]) errors[skips] = reader.Status();
            left[skips] = reader.BytesLeft();
        }
        // When reading fails, nothing is asked of skipping, which may pass over bytes that make no
        // valid value.
        if (errors[0]) return;
        good++;
        EXPECT_EQ(0, errors[1]) << type.TypeCode();
        EXPECT_EQ(left[0], left[1]) << type.TypeCode();
    });
    // If nearly everything were refused, the checks above would prove little: of 8000 runs, more
    // than 400 must succeed.
    EXPECT_LT(runs / 20, good);
}

TEST(SavedValuesFuzz, RandomBytes) {
    const OpenTable table;
    const std::vector<TDImpPtr> types = Types();
    uint32_t good = 0;
    const uint32_t runs = Fuzz(4000, [&](FuzzRandom& random) {
        const TDImpPtr& type = types[random() % types.size()];
        const LongText bytes(SomeBytes(random));
        Value value(type);
        FlatForm form;
        // A quarter of the runs take the bytes as saved by another version.
        if (random() % 4 == 0) form.version = 0x04008000;
        const MgErr err = UnflattenFromLStrHandleTD(bytes.Get(), type, value.Data(), form, random() % 2);
        good += !err;
        if (!err) Use(value, true);

        // The cast finds its types by their index in this map: the same bytes, as a string, become
        // a value of type.
        DSTM map;
        uint32_t text, target;
        map.AddTD(GetStringTDR(), 0, &text);
        map.AddTD(type, 0, &target);
        Value cast(type);
        const LStrHandle source = bytes.Get();
        // Since % binds before <<, this argument is either 0 or 1 << 22.
        if (!TypeCast(&map, text, target, &source, cast.Data(), random() % 2 << 22, nullptr)) Use(cast, false);

        QxVariant* variant = nullptr;
        AutoDSHandle<> typeString;
        // If the type has no old type string, variant stays null, and asking for its text must
        // succeed all the same.
        if (!TDRToOldTDHandle(type, typeString.Var(), false))
            ConvertFlatGDataToQxVariant(bytes.Get(), typeString.Get(), &variant, nullptr);
        LongText shown;
        EXPECT_EQ(0, QxVariantGetContentsAsText(variant, 3, shown.Var()));
        QxVariantSetToEmpty(&variant);
    });
    // Here more than a tenth must succeed, which is over 400 of 4000 runs.
    EXPECT_LT(runs / 10, good);
}

}  // namespace
