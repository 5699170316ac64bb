/*
 * Finds the wire color and the number of the help string for a type. For each question a fresh
 * visitor is sent to the type through Accept, keeps its answer in a field, and is read afterwards.
 * A kind without an override of its own is handled by that of a more general class, in the end by
 * VisitTD. Arrays, sets and maps ask GetTDColor again for what they contain, so nesting is
 * followed to any depth. The choice of palette is shared by all calls and remembered between them.
 */
#include "tdutils/TDColor.h"

#include <cstring>

#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "tdcore/Above.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/MDTManager.h"
#include "tdcore/TDMeasureDataImp.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDUDClassInst.h"
#include "tdutils/WireColors.h"

namespace {

// True when wires use the newer palette. The setting is read again when the one for its default changes.
bool UsesModernPalette() {
    // Both bits travel in one number, so a thread can't see an answer that belongs to another
    // default. That is also why relaxed access is enough.
    static int32_t state = -1;  // bit 0: the default when it was read, bit 1: the answer
    const int32_t modern = GetSetting("ModernBD");
    int32_t known = __atomic_load_n(&state, __ATOMIC_RELAXED);
    // Relies on the setting being 0 or 1, as it is compared with a single bit.
    if (known < 0 || (known & 1) != modern) {
        int32_t better = modern;
        // A nonzero result means that there is no usable value, and the default decides. With
        // modern 1 and a configured 0, known becomes 1 and the answer is false; once modern turns
        // 0, bit 0 no longer matches and the configuration is read again.
        if (CfgGetDefault(FourCC("Bool"), "BetterWireColors", &better)) better = modern;
        known = modern | (better ? 2 : 0);
        __atomic_store_n(&state, known, __ATOMIC_RELAXED);
    }
    return known & 2;
}

// The palette is fixed when the visitor is made. Many kinds have a pair of colors, of which Set
// takes one; the others write m_color directly and look the same in both palettes.
class GetColorVisitor final : public TDVisitor {
public:
    explicit GetColorVisitor(bool modern) : m_modern(modern) {}
    uint32_t Color() const { return m_color; }

    void VisitTD(const TDRead<TDImp>&) override { m_color = kNoTypeColor; }
    // An array of arrays of Booleans thus ends up with the color of a Boolean.
    void VisitArrayBase(const TDRead<TDArrayBaseImp>& td) override { m_color = GetTDColor(GetEltTDRFromContainer(td)); }
    void VisitSetCollection(const TDRead<TDSetCollectionImp>& td) override {
        m_color = GetTDColor(GetEltTDRFromContainer(td));
    }
    // A map has two elements to choose from and takes the color of element 1, not of element 0.
    void VisitMapCollection(const TDRead<TDMapCollectionImp>& td) override { m_color = GetTDColor(GetEltTDR(td, 1)); }
    void VisitSizedBlock(const TDRead<TDSizedBlockImp>&) override { m_color = 0; }
    void VisitBlockContainer(const TDRead<TDBlockContainerImp>&) override { m_color = 0; }
    void VisitVoid(const TDRead<TDVoidImp>&) override { m_color = 0; }
    void VisitInterfaceToData(const TDRead<TDInterfaceToDataImp>&) override { m_color = 0; }
    void VisitCluster(const TDRead<TDClusterImp>& td) override {
        // Must be asked before the numeric test and the general color, which would otherwise claim
        // the cluster. With the setting off, an error cluster is treated like any other.
        if (GetSetting("funkyErrClustWire") && td.IsErrorCluster()) return Set(0xA0A017, 0x7F7F00);
        if (td->IsNumericCluster()) return Set(0x77381A, 0x993300);
        Set(0xF017F0, 0xFF00FF);
    }
    void VisitMeasureData(const TDRead<TDMeasureDataImp>& td) override {
        constexpr uint32_t kDynamicData = 0x00007F;
        IMDTManagerForTDCore* manager = GetMDTManager();
        // Without a manager, or with a flavor that it doesn't know, the type gets the color of an
        // unknown type. The test for null comes first because the second test calls the manager.
        if (!manager || !manager->GetMDTClass(td->GetFlavor())) return VisitTD(TDRead<TDImp>(td));
        const bool isDigital = td.IsDigitalTable() || td.IsDigitalWaveform();
        // The dynamic kind is tested first, so it wins over digital. Digital data borrows the
        // color of Booleans.
        m_color = td.IsExpressDynamic() ? kDynamicData : GetTypeCodeWireColor(isDigital ? kTCBoolean : kTCMeasureData);
    }
    void VisitBasicNumeric(const TDRead<TDBasicNumericImp>& td) override {
        if (td.IsInteger()) return Set(0x4192F6, 0x0000FF);
        Set(0xF59433, 0xFF7F00);
    }
    void VisitFixedPoint(const TDRead<TDFixedPointImp>&) override { Set(0x614CCB, 0x666699); }
    void VisitUDClassInst(const TDRead<TDUDClassInstImp>& td) override {
        // Set beforehand, so that a class that can't be found still has a color. When Find
        // succeeds, which it reports with 0, the color of the class itself replaces this one.
        Set(0xE33067, 0xC10061);
        const TDUDClassInstOMIdRef id(td->OMId());
        UDClassPtr found;
        if (id && !id->Find(IUDClassMgr::kLoad, &found))
            m_color = found->WireColor();
        else
            DbgMsg(kDWarnInternal) << "Unknown UDClass in TDUDClassInstImp::Color";
    }
    void VisitBoolean(const TDRead<TDBooleanImp>&) override { Set(0x0D770D, 0x007F00); }
    void VisitRefnum(const TDRead<TDRefnumImp>& td) override {
        // A tag refnum shares its color with tags, variants and external data instead of that of
        // other refnums.
        if (td->IsTagRefnum()) return SetNamed();
        Set(0x0EC0C2, 0x007F7F);
    }
    void VisitStringBase(const TDRead<TDStringBaseImp>&) override { Set(0xF017F0, 0xFF00FF); }
    void VisitPict(const TDRead<TDPictImp>&) override { m_color = 0x0000FF; }
    void VisitPath(const TDRead<TDPathImp>&) override { Set(0x0EC0C2, 0x007F7F); }
    void VisitTagBase(const TDRead<TDTagBaseImp>&) override { SetNamed(); }
    void VisitQXVariant(const TDRead<TDQXVariantImp>&) override { SetNamed(); }
    void VisitExtData(const TDRead<TDExtDataImp>&) override { SetNamed(); }

private:
    void Set(uint32_t modern, uint32_t classic) { m_color = m_modern ? modern : classic; }
    void SetNamed() { Set(0xAD1CB6, 0x7F007F); }

    const bool m_modern;
    uint32_t m_color = kNoTypeColor;
};

// Looks the string up by tag type: 9 gives 243. A 0 in the table marks a type without a string, so
// 0, 6 and 18 end in the warning just like numbers from 22 on, and the answer is 0.
int32_t TagNameIndex(uint32_t tagType) {
    static constexpr int16_t kIndices[] = {0,   189, 44,  52,  40,  237, 0,   278, 279, 243, 244,
                                           223, 224, 225, 226, 227, 228, 229, 0,   282, 283, 284};
    if (tagType < std::size(kIndices) && kIndices[tagType]) return kIndices[tagType];
    DbgMsg(kDWarnInternal) << "What tag type are we??? TagType=" << tagType;
    return 0;
}

// Works like the color visitor, but answers with numbers of strings. Kinds that have no entry, not
// even through a more general class, get 28.
class GetHelpStringIndexVisitor final : public TDVisitor {
public:
    int32_t Index() const { return m_index; }

    void VisitTD(const TDRead<TDImp>&) override { m_index = 28; }
    void VisitArray(const TDRead<TDArrayImp>& td) override { m_index = ByDims(*td, 23, 206, 208); }
    void VisitArrayInterface(const TDRead<TDArrayInterfaceImp>& td) override {
        // The cast isn't checked at run time: it relies on the object behind an array interface
        // being derived from TDArrayBaseImp.
        m_index = ByDims(static_cast<const TDArrayBaseImp&>(*static_cast<const TDImpPtr&>(td)), 23, 206, 208);
    }
    void VisitSubArray(const TDRead<TDSubArrayImp>& td) override { m_index = ByDims(*td, 43, 207, 209); }
    void VisitPlivexRefnum(const TDRead<TDPlivexRefnumImp>& td) override {
        const char* name = IOClassName(td->OMId());
        // The name can be null, and strcmp must not be given that, so it is tested first. A null
        // name counts as any other name and gives 243.
        m_index = name && !std::strcmp(name, "Channel") ? 244 : 243;
    }
    void VisitDataValueRefnum(const TDRead<TDDataValueRefnumImp>& td) override {
        m_index = td->IsExternal() ? 383 : 320;
    }
    void VisitTagBase(const TDRead<TDTagBaseImp>& td) override { m_index = TagNameIndex(td->TagType()); }

    // clang-format off
#define NAMED(kind, index) void Visit##kind(const TDRead<TD##kind##Imp>&) override { m_index = index; }
    // Kinds whose string depends on nothing but the kind. Their order doesn't matter, but a kind
    // that already has a method above can't be listed too, as it would be defined twice.
    NAMED(ArrayDataPtr, 172) NAMED(TypeBlock, 32) NAMED(VoidBlock, 33) NAMED(DataLogRefnum, 27)
    NAMED(NotifierRefnum, 190) NAMED(QueueRefnum, 191) NAMED(UserEventRefnum, 218) NAMED(FIFORefnum, 321)
    NAMED(TevrinRefnum, 53) NAMED(VisaRefnum, 40) NAMED(IVIRefnum, 52) NAMED(UserDefinedRefnum, 197)
    NAMED(UserDefinedTagRefnum, 198) NAMED(UserDefinedTagFlattenRefnum, 238) NAMED(CallbackRefnum, 231)
    NAMED(EventRegRefnum, 215) NAMED(AutoRefnum, 46) NAMED(Boolean, 16) NAMED(Void, 15) NAMED(PtrTo, 39)
    NAMED(Ptr, 378) NAMED(PStr, 38) NAMED(CStr, 37) NAMED(InterfaceToData, 365) NAMED(PolyVI, 167) NAMED(Refnum, 41)
    NAMED(GenericRefnum, 30) NAMED(ByteStreamRefnum, 26) NAMED(KVRFFileRefnum, 322) NAMED(DeviceRefnum, 34)
    NAMED(OccurrenceRefnum, 35) NAMED(TCPNetConnRefnum, 36) NAMED(MenuRefnum, 50) NAMED(KelvastRefnum, 133)
    NAMED(UDPNetConnRefnum, 174) NAMED(IrdaNetConnRefnum, 193) NAMED(BlueToothRefnum, 252) NAMED(Pict, 29)
    NAMED(Path, 18) NAMED(QXVariant, 124) NAMED(OleVariant, 45) NAMED(DotNetRefnum, 216)
    NAMED(PythonSessionRefnum, 396) NAMED(SetCollection, 397) NAMED(MapCollection, 398)
    NAMED(TLSNetworkConfigRefnum, 402) NAMED(MATLABSessionRefnum, 408) NAMED(PythonObjectRefnum, 409);
#undef NAMED
    // clang-format on

private:
    // An array whose dimension is neither variable nor fixed counts as bounded. For plain arrays
    // the three cases give 23, 206 and 208.
    static int32_t ByDims(const TDArrayBaseImp& array, int32_t variable, int32_t fixed, int32_t bounded) {
        const int32_t code = array.DimSizeCode();
        return code == TDArrayBaseImp::kVariable ? variable : TDArrayBaseImp::IsFixed(code) ? fixed : bounded;
    }
    int32_t m_index = 0;
};

}  // namespace

// Reads the palette setting anew at each call, also for the element types that the visitor asks
// about.
uint32_t GetTDColor(const TDImpPtr& type) {
    GetColorVisitor visitor(UsesModernPalette());
    type.Accept(visitor);
    return visitor.Color();
}

int32_t GetHelpStringIndex(const TDImpPtr& type) {
    GetHelpStringIndexVisitor visitor;
    type.Accept(visitor);
    return visitor.Index();
}
