// What objects of panels look like, as images for programs. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"
#include "mgcore/PathRef.h"
#include "qxrt/ImageData.h"

struct MethodCall;

// An image of the whole object, also of what is scrolled out of sight or lies in a closed panel, on a ground of that
// colour. The record must be valid or all zeros; its rectangle begins at (0, 0). Error kErrBadArg: there is nothing to
// see.
MgErr GetObjectImage(BasicObject* object, int32_t depth, uint32_t ground, ImageData* data);

// The method by which programs ask for the image: as one record, or in parts.
uint32_t ImageMethod(BasicObject* control, bool asRecord, MethodCall& call);

// Writes the image into a bitmap file, of a depth of 1, 4, 8 or 24. Error kErrBadArg: the record contradicts itself.
MgErr WriteBMPData(const PathRef& path, const ImageData& image);

// How an object's image is saved or copied for other programs. It is without bars, tools and legends, which say nothing
// there.
struct ObjectExport {
    bool isDrawing = false;       // an .eps file, which prints in any size; else a bitmap
    bool isForClipboard = false;  // only for bitmaps
    bool mayReplace = false;      // an existing file; else the user is asked
    bool hidesGrid = false;       // for graphs
    PathRef path;                 // gets the usual extension when it has another one
    bool HasUsualExtension() const;
};
MgErr ExportObject(BasicObject* control, const ObjectExport& request);
// The same for programs. Parameters: 0 a bitmap, 1 a drawing | whether it is for the clipboard | the path | whether an
// existing file may be replaced. Error kErrBadMethodArg: another type.
uint32_t ExportMethod(BasicObject* control, MethodCall& call);
