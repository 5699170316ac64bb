/*
 * Implements a container type that holds no data of its own and passes on its element's alignment
 * in the layout of one platform. Versions before the markers existed can't store it, so asking for
 * its size there already fails.
 */
#include "tdcore/TDAlignmentMarker.h"

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDTypeFactory.h"

namespace {
// The characters stand with the first one in the lowest byte, to match the value of
// GetPlatformCode.
constexpr uint32_t kPaddedPlatform = 'w' | 'x' << 8 | '6' << 16 | '4' << 24;
constexpr uint32_t kFirstWithMarkers = 0x08602000;
}  // namespace

TD_ACCEPT(TDAlignmentMarkerImp, AlignmentMarker)
TDImpPtr TDAlignmentMarkerImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDAlignmentMarkerImp); }

MgErr TDAlignmentMarkerImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    // TDImp::FlattenTD asks for the size before it writes, so the error comes before any byte of
    // the record.
    if (writer.GetVersion() >= kFirstWithMarkers) return TDSingleContainerImp::FlatTDSize(size, writer, index);
    DbgMsg(kDWarn) << "Invalid type write";
    return kErrGeneric;
}

uint32_t TDAlignmentMarkerImp::Alignment(const ITargetPlatformAlignment* layout) const {
    // An alignment of 1 moves nothing, which is the answer without a layout, without an element
    // and for other platforms.
    return Elt() && layout && layout->GetPlatformCode() == kPaddedPlatform ? Elt()->Alignment(layout) : 1;
}

uint32_t TDAlignmentMarkerImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    if (!other.IsAlignmentMarker()) return kTDDifferent;
    const TDImpPtr& theirs = static_cast<const TDAlignmentMarkerImp&>(other).Elt();
    // Two markers compare as their elements do; if either has none, they count as different.
    return Elt() && theirs ? Elt().CmpTD(theirs, options) : uint32_t{kTDDifferent};
}

void RegisterAlignmentMarkerFactory() {
    static TDSimpleFactory<TDAlignmentMarkerImp> factory;
    RegisterTypeFactory(kTCAlignmentMarker, &factory);
}
