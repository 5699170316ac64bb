/*
 * Builds type descriptors, many of them from short texts, and keeps them for reuse.
 * InitEventDataTDs fills the table of event data and the names of the matrix typedefs, and
 * ReleaseEventDataTDs empties both. Outside that span gEventDataTDs is null and the matrix tests
 * find nothing. The getters for single types don't need these calls: each has a static holder of
 * its own and gives it the function that builds the type.
 */
#include "typedesc/BuiltinTypes.h"

#include <memory>

#include "mgcore/QXExcept.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDUDClassInst.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/TDTable.h"
#include "typedesc/TypeText.h"

namespace {

// The data that each kind of event adds to the common ones. Several kinds use these types:
#define POINT "cluster { i32, i32 }"
// These are macros because adjacent string literals join at compile time, which the table below
// relies on.
#define RECT "cluster { i16, i16, i16, i16 }"
#define MODIFIERS "cluster { bool, bool }"               // the platform's modifier keys
#define KEYS "cluster { bool, bool, bool, bool, bool }"  // the modifier keys that are held down
#define RANGE "cluster { dbl, dbl, dbl, dbl, dbl }"
#define LEGEND "cluster { u32, u8, u8, u8, u8, u8, i16, u32, u32, bool, u8, u8, u8, u8 }"

// A row's position is its index in gEventDataTDs. base is the row whose elements come first, or -1
// for none, and has to be an earlier row. Row 8, for example, has base 4, which has base 0: 13
// common elements, 4 from row 4 and its own i32 make 18. There must be kEventDataTDs rows, as a
// missing one would have null for its text.
constexpr struct {
    int32_t base;
    const char* added;
} kEventData[kEventDataTDs] = {
    {-1, "pointer, i32, i32, i32, i32, pointer, pointer, i32, i32, i32, u32, u32, pointer"},
    {0, "bool"},
    {0, "pointer, pointer"},
    {0, "menu, string, string"},
    {0, POINT ", u16, " MODIFIERS ", " KEYS},
    {0, POINT},
    {0, "i16, i16, i16, " MODIFIERS ", " KEYS ", object 36"},
    {0, "i16, " MODIFIERS ", " KEYS ", object 36"},
    {4, "i32"},
    {0, "string"},
    {0, "string, string, bool, " KEYS},
    {0, RECT ", " RECT ", " POINT},
    {10, "u8"},
    {4, "string"},
    {0, "menu"},
    {0, "i16, i32, i32, " RANGE},
    {0, "i32, i32, " LEGEND ", " LEGEND},
    {0, "i32, i32, i32, i32, cluster { dbl, dbl }"},
    {0, POINT ", u16, " MODIFIERS ", " KEYS R"(, array cluster { string "data name", variant "drag data" }, u32)"},
    {0, "i16, datalog i32"},
    {0, "i16"},
    {0, POINT ", u16, " MODIFIERS ", " KEYS ", array string, bool"},
    {0, "array string"},
    {0, "string, i32"},
    {0, "string, " POINT},
    {0, "string, string, i32"},
    {0, RECT ", " RECT},
    {0, "menu, string, string, " POINT ", object 6"},
    {14, POINT ", object 6"},
    {0, "array object 36"},
    {0, "path"},
    {0, "object 36, " POINT ", " MODIFIERS ", " KEYS},
    {0, "i16, i32, i32, " RANGE},
    {0, POINT ", i32, u16, cluster { bool, bool, bool }, cluster { bool }, " KEYS},
    {0, "i32, u64, string"},
};

// Owns the table; gEventDataTDs points into it for use elsewhere.
std::unique_ptr<TDImpPtr[]> gOwned;
QualifiedName gRealMatrix, gComplexMatrix, gRealMatrixSilver, gComplexMatrixSilver;

// Each name goes behind the ones before it, so a library is named ahead of the file in it.
QualifiedName NameOf(std::initializer_list<const char*> names) {
    QualifiedName result;
    for (const char* name : names)
        if (const MgErr err = result.Insert(std::string(name), result.Size()))
            ThrowMgErr(err, "naming a type definition");
    return result;
}

TDImpPtr MakeEventDataTD(const TDImpPtr* made, int32_t base, const char* added) {
    const TDWMultiContainer cluster = base < 0 ? MakeClusterTD() : made[base].WritableCluster();
    // The added types are parsed as a cluster of their own. Its elements are then appended one by
    // one, so they stand beside those of the base and not in a nested cluster.
    const TDImpPtr more = TypeFromText((std::string("cluster { ") + added + " }").c_str());
    for (uint32_t i = 0; i < more.NumElts(); i++) {
        const MgErr err = cluster.AppendEltTD(GetEltTDR(more, i));
        if (err) ThrowMgErr(err, "building the data of an event");
    }
    return cluster.Canonical();
}

// The name is set on a copy, so the type that was passed in keeps its own.
TDImpPtr Named(const TDImpPtr& type, const char* name) {
    const TDImpPtr copy = type.StrippedCopy();
    copy.SetName(name);
    return copy;
}

}  // namespace

const TDImpPtr* gEventDataTDs;

MgErr InitEventDataTDs() {
    const MgErr err = TryMgErr([] {
        gOwned = std::make_unique<TDImpPtr[]>(kEventDataTDs);
        // Has to go upwards, as MakeEventDataTD reads the finished base from the same array.
        for (int32_t i = 0; i < kEventDataTDs; i++)
            gOwned[i] = MakeEventDataTD(gOwned.get(), kEventData[i].base, kEventData[i].added);
        gRealMatrix = NameOf({"ZD_Matrix.qxlib", "RealMatrix.ctl"});
        gComplexMatrix = NameOf({"ZD_Matrix.qxlib", "ComplexMatrix.ctl"});
        gRealMatrixSilver = NameOf({"Real Matrix ZD_Silver.ctl"});
        gComplexMatrixSilver = NameOf({"Complex Matrix ZD_Silver.ctl"});
        // Set after the loop, so the pointer doesn't show a table that is partly filled.
        gEventDataTDs = gOwned.get();
        GetObjInfoTableIdx();
    });
    // The caller gets kErrNoMemory for an error of any kind, after the parts already made are
    // released.
    if (!err) return kErrNone;
    ReleaseEventDataTDs();
    return kErrNoMemory;
}

// Also runs when InitEventDataTDs fails halfway, so each step has to work without a finished
// table. The pointer is cleared before the array behind it is freed.
void ReleaseEventDataTDs() {
    DisposeObjInfoTableIdx();
    gEventDataTDs = nullptr;
    gOwned.reset();
    for (QualifiedName* name : {&gRealMatrix, &gComplexMatrix, &gRealMatrixSilver, &gComplexMatrixSilver})
        *name = QualifiedName();
}

// This and the next three refer to globals, so the value behind the reference is empty before
// InitEventDataTDs and after ReleaseEventDataTDs.
const QualifiedName& RealMatrixTypedefName() {
    return gRealMatrix;
}
const QualifiedName& ComplexMatrixTypedefName() {
    return gComplexMatrix;
}
const QualifiedName& RealMatrixSilverTypedefName() {
    return gRealMatrixSilver;
}
const QualifiedName& ComplexMatrixSilverTypedefName() {
    return gComplexMatrixSilver;
}
// Goes by the typedef's name and the two dimensions; the type of the elements isn't looked at. A
// typedef without a name is refused, since it would equal the empty names outside the span of
// InitEventDataTDs.
static bool IsMatrixOf(const TDImpPtr& type, const QualifiedName& name, const QualifiedName& silverName) {
    if (!type.IsArray() || type.NumDims() != 2 || !type.HasTypedef()) return false;
    const QualifiedName& its = type.GetTypedef()->Name();
    return its.Size() && (its == name || its == silverName);
}
bool TDIsListedTypedef2DArrayA(const TDImpPtr& type) {
    return IsMatrixOf(type, gRealMatrix, gRealMatrixSilver);
}
bool TDIsListedTypedef2DArrayB(const TDImpPtr& type) {
    return IsMatrixOf(type, gComplexMatrix, gComplexMatrixSilver);
}

// The static holder keeps the type, so the reference stays valid after the return. The getters
// below work the same way.
const TDImpPtr& GetStringUserEventRefnumTDR() {
    static StaticTDR holder;
    return holder.Get([] { return TypeFromText("userevent string"); });
}

const TDImpPtr& GetRootClassInstTDR() {
    static StaticTDR holder;
    return holder.Get(GetRootUDClassInstTD);
}

const TDImpPtr& GetLibraryVersionStateTDR() {
    static StaticTDR holder;
    return holder.Get([] { return TypeFromText(R"(cluster { entry 916 "Library Version", variant "State" })"); });
}

const TDImpPtr& GetEntry913ArrayTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeArrayTD(1, LazyInitTDRTableEntry(913)).Canonical(); });
}

// The text after the closing brace names the cluster itself. GetMutationHistoryTDR builds on this
// type, so a change to the fields or their order changes the history too.
const TDImpPtr& GetMutationRecordTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        return TypeFromText(R"(cluster {
            entry 916 "Library Version", u8 "Old Name Index", variant "Class Default Data",
            array u32 "Cluster Order Map", string "Parent Name", path "Parent Path", u32 "Qarnix Version",
            string "User Comments", u8 "Mutation Flags", u8 "Parent Old Name Index", u16 "Parent Levels Added",
            u16 "Parent Levels Removed"
        } "Mutation Record")");
    });
}

const TDImpPtr& GetMutationHistoryTDR() {
    static StaticTDR holder;
    // Canonical comes after Named, so the canonical type is the one with the name.
    return holder.Get([] { return Named(MakeArrayTD(1, GetMutationRecordTDR()), "Mutation History").Canonical(); });
}

const TDImpPtr& GetNetworkStreamRefnumTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeClassRefnumTDR("DataExchange", "NetworkStream"); });
}

const TDImpPtr& GetVariableObjectRefnumTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeClassRefnumTDR("Variable", "VariableObject"); });
}

// Gives an empty pointer if a step fails. The class name goes onto a copy of table entry 430,
// which leaves the shared entry unchanged.
TDImpPtr MakeClassRefnumTDR(const char* typeName, const char* className, uint16_t kind) {
    const TDOMIdImpPtr id = MakeEphemeralUserDefinedOMId(kind, typeName, className);
    const TDImpPtr tag = LazyInitTDRTableEntry(430).StrippedCopy();
    if (!id || SetTagClassNameC(tag, className)) return {};
    // The cast isn't checked at run time, so kind has to be one whose ids are TDIOBaseOMIdImp. The
    // tag has to be in the id before the refnum type is made from it.
    if (static_cast<TDIOBaseOMIdImp&>(*id).SetTagTD(tag)) return {};
    return MakeCanonicalRefnumTD(id);
}
