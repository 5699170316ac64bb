// Pictures of VIs as data for programs.
#include "QXManager/Images.h"
#include "QXManager/Port.h"
#include "mgcore/MemoryManager.h"
#include "panel/VIDescription.h"
#include "panel/VIPanelImage.h"
#include "panel/VIPrinting.h"
#include "qxrt/ImageData.h"
#include "server/VIMethodsPriv.h"
#include "tdcore/TDContainer.h"
#include "vi/VI.h"
#include "windows/Windows.h"

namespace {

// The two requests that differ from a plain picture: 1016 gives pixels, colors and bounds as
// separate values, and 1062 takes a width and a height.
constexpr uint32_t kAsArrays = 1016, kInSize = 1062;

// Called twice by GetPanelPicture, for drawing and for the conversion, so both see the same depth.
PanelImageOptions OptionsOf(const MethodRequest& request) {
    const MethodParameters given(request);
    PanelImageOptions options;
    // The parameter has the opposite sense: true or a missing value gives isWhole = false.
    options.isWhole = !given.Bool(1, true);
    const int32_t depth = given.Number(2, 8);
    // Another depth becomes 8, for example 16.
    options.depth = depth == 1 || depth == 4 || depth == 24 || depth == 32 ? depth : 8;
    // Parameters 4 and 5 are sizes only for 1062. For 1016 they are outputs, the colors and the
    // bounds.
    if (request.id != kInSize) return options;
    options.width = given.Number(4);
    options.height = given.Number(5);
    return options;
}

}  // namespace

// Guards the swaps that treat a program's value as a raw ImageData: the size must be equal, and
// elements 2, 3 and 4 must be arrays of 1-byte, 1-byte and 4-byte numbers. A missing type passes,
// so the caller must then really have an ImageData there.
bool IsImageDataType(const TDImpPtr& type) {
    if (!type) return true;
    if (!type.IsCluster() || type.DataSize() != sizeof(ImageData) || type.NumElts() < 5) return false;
    return IsArrayOfNumbers(GetEltTDR(type, 2), 1) && IsArrayOfNumbers(GetEltTDR(type, 3), 1) &&
           IsArrayOfNumbers(GetEltTDR(type, 4), sizeof(uint32_t));
}

MgErr GetPanelPicture(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    // Without a place for the answer the panel isn't drawn at all.
    if (!given.Has(3) && !(request.id == kAsArrays && (given.Has(4) || given.Has(5)))) return kErrNone;
    int32_t image = 0;
    if (MgErr err = GetVIPanelImage(*ref.TargetVI(), OptionsOf(request), &image)) return err;
    ImageData made = {};
    // No image and no error together give an empty picture with zero bounds.
    const MgErr err = image ? IImageToImageData(image, OptionsOf(request).depth, &made) : MgErr{kErrNone};
    // Released before the error is looked at, so both ways out have let go of it.
    if (image) IRelease(image);
    if (err) {
        IDisposeImageData(&made);
        return err;
    }
    // Moves the bounds to the origin. The far sides must be computed before left and top are
    // cleared: left 10 and right 110 give 0 and 100.
    made.right = int16_t(made.right - made.left);
    made.bottom = int16_t(made.bottom - made.top);
    made.left = made.top = 0;
    if (request.id == kAsArrays) {
        // Swapping hands over the new array and leaves the program's old one in made, where the
        // disposal at the end frees it.
        if (UHandle* const pixels = given.Numbers(3, 1)) std::swap(*pixels, made.image);
        if (UHandle* const colors = given.Numbers(4, sizeof(uint32_t))) std::swap(*colors, made.colors);
        const QXDataPtr bounds = given.Value(5);
        const int16_t sides[] = {made.left, made.top, made.right, made.bottom};
        for (int32_t i = 0; i < 4 && bounds.data && bounds.type.NumElts() == 4; i++)
            bounds.Element(i).SetInt32(sides[i]);
    } else if (IsImageDataType(given.Value(3).type)) {
        // The test at the top has made sure that parameter 3 is given for these requests.
        std::swap(*static_cast<ImageData*>(given.Data(3)), made);
    }
    IDisposeImageData(&made);  // frees the caller's former image
    return kErrNone;
}

MgErr PrintPanel(VIRef& ref, MethodRequest& request) {
    constexpr uint32_t kAllOfIt = 1005, kIntoFile = 1045;
    const MethodParameters given(request);
    VirtualInstrument* const vi = ref.TargetVI();
    // Without a path, the printing function gets null in its place.
    if (request.id != kIntoFile)
        return PrintPanelToPostScriptFile(vi, request.id == kAllOfIt || given.Bool(1, false), nullptr, false);
    const Path path = given.GetPath(1);
    if (!FIsAPath(path)) return kErrNotFound;
    return PrintPanelToPostScriptFile(vi, given.Bool(3, false), path, given.Bool(2, false));
}

// Gives icons with 8, 4 and 1 bits for each pixel.
MgErr GetIcons(VIRef& ref, MethodRequest& request) {
    constexpr int32_t kDepths[] = {8, 4, 1};
    const MethodParameters given(request);
    if (!WStartUserInterface()) return kErrNotSupported;
    const int32_t icon = GetVIIcon(*ref.VI());
    if (!icon) return kErrNoMemory;
    const int32_t mask = IGetImageField(icon, kIconMask);  // 0: the icon covers all of its square
    for (int32_t i = 0; i < 3; i++) {
        // An output that is missing or has another type is passed over without an error.
        if (!given.Has(i + 1) || !IsImageDataType(given.Value(i + 1).type)) continue;
        ImageData made = {};
        MgErr err = IImageToImageData(icon, kDepths[i], &made);
        if (!err && mask) {
            int32_t kind = kIconMask;
            // The mask goes into a handle of its own, which made owns from here on, so the
            // disposal below also covers a failure.
            made.mask = DSNewHClr(sizeof(uint32_t));
            if (made.mask)
                IGetIconData(mask, &kind, made.mask, false);
            else
                err = kErrNoMemory;
        }
        // Swapped only on success, so a failed depth leaves the program's value as it was.
        // Pictures given for earlier depths stay.
        if (!err) std::swap(*static_cast<ImageData*>(given.Data(i + 1)), made);
        IDisposeImageData(&made);
        if (err) return err;
    }
    return kErrNone;
}
