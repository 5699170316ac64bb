// Annotations: marks that name a point of a graph. For the UI thread.
#pragma once
#include "graphs/GraphMarks.h"

struct NewAnnotation {
    enum Lock : int32_t { kFree, kToAnyPlot, kToOnePlot };
    std::string name;
    Point where = {};  // pixels
    int32_t lock = kFree, plot = 0;
    bool hasArrow = true, nameStays = false;
};
MgErr AddAnnotation(StdGraph* graph, const NewAnnotation& annotation);
MgErr CreateAnnotationDialog(StdGraph* graph, Point where);  // asks the user for the annotation's name and looks
void DeleteAnnotation(StdGraph* graph, int32_t annotation);
void DeleteAllAnnotations(StdGraph* graph);
