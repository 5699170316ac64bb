// Damages saved types at random: whatever the bytes say, they are refused, or make types that can be asked, hold
// values, and be saved and read again.
#include "Fuzz.h"
#include "Values.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDUtility.h"

namespace {

// Gives the saved bytes of the list, or an empty text if saving was refused. The bytes are copied
// before the handle that holds them is disposed of.
std::string Flat(PersistTDData& persist, const TMTypeList& list) {
    AutoDSHandle<> flat;
    if (FlattenListOfTypes(persist, list, nullptr, flat.Var(), false)) return "";
    return {reinterpret_cast<char*>(*flat), static_cast<size_t>(DSGetHandleSize(flat.Get()))};
}

// Makes a list with many kinds of types for the damage to work on. The same record, with a
// typedef, a string and an enum inside, is put into arrays, blocks, a map, a pointer and a
// function, so damage to it is met from many sides.
TMTypeList OneOfEachKind() {
    TMTypeList list;
    QualifiedName name;
    name.SetFromString("lib:T.ctl");
    const TDImpPtr defined = MakeNumericTD(kTCInt16, "defined");
    defined.SetTypedefAttr(MakeTypedefAttr(name, 5));
    const TDEnumImpPtr items(new TDEnumImp);
    // The writer fills the object that items points to, so this has to come before the enum type
    // is made from it.
    TDWEnum(items) << "on"
                   << "off";
    const TDImpPtr record = MakeClusterTD("record") << defined << GetStringTDR() << MakeEnumTD(kTCUInt16, items);
    const auto repeated = MakeRepeatedBlockTD();
    repeated.SetEltTD(record);
    repeated.SetRepeatCount(3);
    const TDImpPtr pane = MakeEmptyFunctionTD();
    pane.AppendEltTD(record);
    // A function needs one such entry for each element, added in the same order.
    AppendFunctionPtabEntry(pane, kPtabRequired);
    for (const TDImpPtr& type :
         {record, MakeArrayTDWithDims(2, record), TDImpPtr(repeated), MakeAlignedBlockTD(8, 4), MakeVoidBlockTD(record),
          MakeSetTD(GetInt32TDR()), MakeMapTD(GetInt32TDR(), record), pane, MakeFloat64WaveformTD(), MakeTimestampTD(),
          GetVariantTDR(), GetPathTDR(), GetTagTDR(), GetFixedPointTDR(), MakePtrToTD(record), MakePolyVITD(7)})
        if (type) list.Append(type);
    // Goes through all refnum kinds and leaves out those for which no type can be made.
    for (uint16_t kind = 0; kind < kRefnumKinds; kind++)
        if (const TDImpPtr refnum = MakeEphemeralRefnumTD(NewOMIdOfKind(kind))) list.Append(refnum);
    return list;
}

// Does with a type what a program might do. The results of the first questions don't matter, since
// a damaged type may give any answer; it just has to give one.
void Use(const TDImpPtr& type) {
    type->Hash();
    type.IsValid();
    type.ContainsContext();
    // Looks at the bit for names alone. Stripping may change other things, but not the names.
    EXPECT_EQ(0u, type.CmpTD(type.StrippedCopy(), kCmpNames) & kTDNamesDiffer);
    // The walk ends at the first node for which HasBoundedSize gives 1, and 0 means that there was
    // none.
    const bool takesRoom = type.Traverse([](const TDImpPtr& node) { return int32_t{HasBoundedSize(node)}; },
                                         [](const TDImpPtr&) { return true; });
    // A damaged count can ask for a huge value, so types with more than 100000 bytes get none
    // made.
    if (takesRoom || type.DataSize() > 100000 || type.IsFunction()) return;  // values may be as large as the type says
    Value value(type);
    EXPECT_EQ(0u, type.VerifyData(value.Data()));
    MgErr err = kErrNone;
    const std::string saved = Saved(type, value.Data(), 1, kRunningVersion, &err);
    // The outcome is not checked: reading may fail for a damaged type, but it must come back.
    if (!err) Load(type, saved, value.Data());
}

TEST(TypeRecordsFuzzTest, NoRecordDoesHarm) {
    const StartTypes types;
    PersistTDData persist(kRunningVersion);
    const std::string sound = Flat(persist, OneOfEachKind());
    // Without this, a failure to save would leave nothing to damage and the rest would test empty
    // input.
    ASSERT_FALSE(sound.empty());
    uint32_t read = 0;
    const uint32_t lists = Fuzz(2000, [&](FuzzRandom& random) {
        const std::string bytes = Damaged(sound, random);
        // Types are read with and without the cache in random turns, as the two ways must take the
        // same damage.
        gTDSwitches.flatTypeCacheEnabled = random() % 2;
        TMTypeList list, again;
        // Refusing damaged bytes is a good outcome, so the round simply ends.
        if (UnFlattenListOfTypesFromBuffer(persist, bytes.data(), bytes.size(), list, nullptr, false)) return;
        read++;
        for (const TDImpPtr& type : list)
            if (type) Use(type);
        const std::string copy = Flat(persist, list);
        // A list that could be read may still be refused when saved. What was saved, however, must
        // be readable.
        if (copy.empty()) return;
        ASSERT_EQ(0, UnFlattenListOfTypesFromBuffer(persist, copy.data(), copy.size(), again, nullptr, false));
        // Compared with the first copy and not with the damaged bytes, since saving may write the
        // same types in another form. For example, bytes X are read and saved as Y, and Y must
        // then come back as Y.
        ASSERT_EQ(copy, Flat(persist, again));
    });
    gTDSwitches.flatTypeCacheEnabled = false;
    EXPECT_GT(read, lists / 10) << "most lists are refused at once: nothing is tested";
}

}  // namespace
