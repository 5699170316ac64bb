// What objects of panels look like, as images for programs. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"
#include "mgcore/PathRef.h"
#include "qxrt/ImageData.h"

struct MethodCall;

// All of the object, also what is scrolled out of sight or lies in a closed panel, on a ground of that colour. The
// record must be valid or all zeros; its rectangle begins at (0, 0). 1: there is nothing to see.
MgErr GetObjectImage(BasicObject* object, int32_t depth, uint32_t ground, ImageData* data);

// The method by which programs ask for that: as one record, or in parts.
uint32_t ImageMethod(BasicObject* control, bool asRecord, MethodCall& call);

// Into a bitmap file, of a depth of 1, 4, 8 or 24. 1: the record contradicts itself.
MgErr WriteBMPData(const PathRef& path, const ImageData& image);

// For other programs: without the bars, tools and legends that say nothing there.
struct ObjectExport {
    bool isDrawing = false;       // .eps, which others print in any size; else a bitmap
    bool isForClipboard = false;  // no drawings
    bool mayReplace = false;      // a file that is there; else the user is asked
    bool hidesGrid = false;       // of graphs
    PathRef path;                 // the usual extension is added when it has another one
    bool HasUsualExtension() const;
};
MgErr ExportObject(BasicObject* control, const ObjectExport& request);
// The same for programs. The parameters: 0 a bitmap, 1 a drawing | whether it is for the clipboard | the path | whether
// a file that is there may be replaced. 1088: another type.
uint32_t ExportMethod(BasicObject* control, MethodCall& call);
