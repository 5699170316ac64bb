/*
 * Builds the type descriptors by which the flattened data of old bitfiles is taken apart. Small
 * helpers make one named element each, larger ones nest these into controls and whole layouts, and
 * the public functions at the end keep the finished types in static holders. Both the names and
 * the order of the elements matter: flattened data follows the order of the type, and
 * OldBitfileValue later finds elements by name. A changed name or a moved element therefore breaks
 * the reading of existing bitfiles.
 */
#include "fpga/OldBitfileTypes.h"

#include <initializer_list>

#include "tdcore/StaticTDR.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDPath.h"
#include "tdcore/TDVariant.h"

namespace {

// The elements are appended in the order of the list, so the order in the source is the order in
// the data.
TDImpPtr Cluster(const char* name, std::initializer_list<TDImpPtr> elements) {
    TDWMultiContainer cluster = MakeClusterTD(name);
    for (const TDImpPtr& element : elements) cluster << element;
    return cluster;
}
// The array has one dimension, and its size isn't set here, because the data brings it.
TDImpPtr List(const char* name, const TDImpPtr& element) {
    return MakeArrayTDWithDims(1, element, name);
}
TDImpPtr Text(const char* name) {
    return MakeStringTD(name);
}
TDImpPtr Flag(const char* name) {
    return MakeBooleanTD(name);
}
TDImpPtr U32(const char* name) {
    return MakeNumericTD(kTCUInt32, name);
}
TDImpPtr I32(const char* name) {
    return MakeNumericTD(kTCInt32, name);
}
TDImpPtr U8(const char* name) {
    return MakeNumericTD(kTCUInt8, name);
}
TDImpPtr Bytes(const char* name) {
    return List(name, U8("Numeric"));
}
TDImpPtr Words(const char* name) {
    return List(name, MakeNumericTD(kTCInt16, "Numeric"));
}
// The code gives the width and sign of all four numbers: images use signed 16-bit corners,
// connector bounds unsigned ones.
TDImpPtr Corners(const char* name, uint16_t code) {
    return Cluster(name, {MakeNumericTD(code, "left"), MakeNumericTD(code, "top"), MakeNumericTD(code, "right"),
                          MakeNumericTD(code, "bottom")});
}
TDImpPtr Image(const char* name) {
    return Cluster(name, {I32("image type"), I32("image depth"), Bytes("image"), Bytes("mask"),
                          List("colors", U32("Numeric")), Corners("Rectangle", kTCInt16)});
}

// The names and the IDs are separate arrays, so one member is spread over the same index of both.
TDImpPtr Grouping() {
    return Cluster("Grouping",
                   {Flag("Grouped"), List("Member Names", Text("Member Name")), List("Member IDs", U32("Numeric"))});
}
TDImpPtr Typedef() {
    return Cluster("Typedef", {Flag("Typedef"), MakePathTD("Path")});
}
TDImpPtr ClusterInformation() {
    return Cluster("Cluster Information", {List("Name Hierarchy", Text("Name")), List("Item Order", U32("ID"))});
}
// Wraps the control in a cluster of one element. As both callers pass a cluster that is itself
// called "Sub Controls", the name occurs three times in a row: the array, its element, and the
// cluster with the fields. Code that reads a field has to go through all three.
TDImpPtr SubControls(const TDImpPtr& control) {
    return List("Sub Controls", Cluster("Sub Controls", {control}));
}

// The flag chooses how types are stored, both for the control and for its top level: as an array
// of 16-bit words or as a string. The element's name changes along with its type, so a reader must
// ask for the right one.
TDImpPtr OldSubControl(bool hasWords) {
    return Cluster(
        "Sub Controls",
        {ClusterInformation(), Typedef(), MakeVariantTD("Additional Params"), Text("Type Information"),
         U8("Mechanical Action"), Flag("Cluster"), U32("ID"),
         hasWords ? Words("Type Descriptor (Full)") : Text("FlattenedType"), I32("Representation"), Text("Name"),
         U32("Class"), U32("Size"),
         Cluster("Top Level", {Text("Top Level Name"), hasWords ? Words("Top Level TD") : Text("Top Level flat type"),
                               I32("Level")})});
}
TDImpPtr OldControl(BitfileLayout layout) {
    // Relies on the order of the enumeration: k03 and k04 have words, k05 and k06 have text.
    const bool hasWords = layout <= BitfileLayout::k04;
    const TDImpPtr control = Cluster(
        "Control", {Text("Name"),
                    Flag("Hidden"),
                    Flag("Indicator"),
                    hasWords ? Words("Type Descriptor (Full)") : Text("FlattenedType"),
                    Cluster("Connector Pane", {Flag("Is On Connector Pane"), Corners("Connector Bounds", kTCUInt16),
                                               Flag("Required"), Flag("Optional")}),
                    Grouping(),
                    U32("Address"),
                    U32("Size"),
                    U32("Class"),
                    Flag("Internal"),
                    MakeVariantTD("Additional Params"),
                    Text("Type Information"),
                    Typedef(),
                    U32("ID"),
                    Flag("Cluster"),
                    Flag("Bidirectional"),
                    I32("Representation"),
                    Flag("Synchronous"),
                    U8("Mechanical Action"),
                    SubControls(OldSubControl(hasWords))});
    // The flag comes after the sub controls, at the very end, so it can simply be appended to the
    // elements that the four layouts share.
    if (layout == BitfileLayout::k06) control.AppendEltTD(Flag("Access May Timeout"));
    return control;
}

// Serves the first four layouts only. kLast would be index 4 in a table of four names, so
// GetOldBitfileTDR sends it to MakeLastLayout instead.
TDImpPtr MakeOldLayout(BitfileLayout layout) {
    constexpr const char* kNames[] = {"Bitfile Version 03", "Bitfile Version 04", "Bitfile Version 05",
                                      "Bitfile Version 06"};
    const bool isFirst = layout == BitfileLayout::k03;
    const TDImpPtr bitfile = Cluster("Bitfile", {U32("Version"), Bytes(isFirst ? "Signature" : "FPGA Signature"),
                                                 Text("Time Stamp"), Text("Advanced Compile Status")});
    // From k04 on, two more signatures follow the compile status. The first cluster thus has four
    // elements in k03 and six in the others.
    if (!isFirst) {
        bitfile.AppendEltTD(Bytes("Signature (Guids)"));
        bitfile.AppendEltTD(Bytes("Signature (Names)"));
    }
    // The array of controls has an empty name. The number in the provider data is called "Version"
    // in k04 and "version" elsewhere, which is why ApplyProviderData takes it by its index.
    return Cluster(
        kNames[static_cast<size_t>(layout)],
        {bitfile,
         Cluster("VI", {Text("Name"), List("", OldControl(layout)),
                        Cluster("Icon", {Image("Monochrome"), Image("Color16"), Image("Color256")}),
                        U32("Connector Pattern")}),
         Cluster("Project",
                 {List("Provider Data Array",
                       Cluster("Provider Data", {U32(layout == BitfileLayout::k04 ? "Version" : "version"),
                                                 MakeVariantTD("Data"), Text("Description")})),
                  Text("Target Class"), List("Hardware Components", Text("")), Flag("AutoRun when downloaded?")})});
}
// This layout has no provider data: the bitstream version, the compilation results and the flag
// for several clocks are fields of their own. There is one icon instead of three, and types are
// stored as text throughout.
TDImpPtr MakeLastLayout() {
    const TDImpPtr control = Cluster(
        "Control",
        {Text("Name"), Flag("Hidden"), Flag("Indicator"), Text("FlattenedType"), Grouping(), U32("Address"),
         U32("Size"), U32("Class"), Flag("Internal"), Typedef(), U32("ID"), Flag("Bidirectional"), Flag("Synchronous"),
         U8("Mechanical Action"),
         SubControls(Cluster("Sub Controls", {Text("Name"), Text("FlattenedType"), ClusterInformation(), Typedef()})),
         Flag("Access May Timeout"), Flag("Register Node")});
    return Cluster("Current Bitfile Structure",
                   {Cluster("Bitfile", {Bytes("SignatureRegister"), Bytes("SignatureGuids"), Bytes("SignatureNames"),
                                        Text("TimeStamp"), Text("CompileStatus"), U32("BitstreamVersion")}),
                    Cluster("VI", {Text("Name"), List("", control), Image("Icon")}),
                    Cluster("Project", {Text("TargetClass"), Flag("AutoRunWhenDownloaded?"), Text("CompilationResults"),
                                        Flag("MultipleUserClocks")})});
}

}  // namespace

const TDImpPtr& GetBitfileEnvelopeTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        return Cluster("read v1-6",
                       {U32("Version"), Bytes("Signature"), Text("Description"), Text("XML"), Bytes("Bitstream")})
            .Canonical();
    });
}
// Each layout has its own holder, found by the value of the enumeration. A new layout needs a
// larger kBitfileLayouts as well, or the index runs past the array.
const TDImpPtr& GetOldBitfileTDR(BitfileLayout layout) {
    static StaticTDR holders[kBitfileLayouts];
    return holders[static_cast<size_t>(layout)].Get(
        [&] { return (layout == BitfileLayout::kLast ? MakeLastLayout() : MakeOldLayout(layout)).Canonical(); });
}

const TDImpPtr& GetOldDmaChannelTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        return Cluster("", {Text("Name"), U32("Depth"), Flag("Write?"), U32("DMA Channel"), U32("Base Address")})
            .Canonical();
    });
}
// The first five elements equal those of the older entry, so ReadChannel can read them by the same
// names from either type.
const TDImpPtr& GetTypedDmaChannelTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        return Cluster("", {Text("Name"), U32("Depth"), Flag("Write?"), U32("DMA Channel"), U32("Base Address"),
                            U32("Data Width"), U32("Data Type"), MakeVariantTD("FXP Properties")})
            .Canonical();
    });
}
