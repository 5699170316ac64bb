// Graphs and charts of all kinds: see graphType.
#pragma once
#include "graphs/GraphData.h"
#include "heapobjs/DDO.h"

class StdGraph final : public DDO {
public:
    uint32_t histTD;        // of a chart: the number of its history's type among the VI's types; 0: none
    uint32_t histDSOffset;  // the place of the history in the VI's data space; 0: none
    int32_t histTDOffset;
    uint32_t cachedImage;  // the pixmap with the drawn plots; 0: none
    int32_t pMapOfst;
    BasicObject* legendLbl;
    int32_t activePlot;
    int32_t textDivider;
    int32_t activeXScale;
    int32_t activeYScale;
    int16_t graphCursor;  // the active tool of its palette: 0 to 7
    int16_t graphType;    // GraphType
    uint32_t lastAutoScale;
    float autoScaleDelay;
    int32_t activeBus;
    GraphPrivateData* graphData;  // owned; null until it is needed. See EnsureGraphData
    IntensityData* intensity;     // owned; only graphs that show an image have it
    int32_t tdOffset;
    int32_t colorTDO;
    struct ChartPicture* picture;      // owned; a chart's, once it has been drawn. See graphs/Charts.h
    struct StripChartRec* ownHistory;  // owned; the history of a chart whose program has none
    int32_t drawnPlots;                // of a chart: how many plots it had when it was drawn last
    int32_t roomForTexts;  // what plot areas have given to longer texts at their left, until these have a new format

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    MgErr CopyPrivateData(DDO* source) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    void* DataPtr(BasicObject* part, int32_t mode) override;
    uint32_t SetIndicator(bool indicator) override;
    uint32_t MarkForRedraw() override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;  // see GraphActions.h
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    bool HasItemScale(const Scale* scale, int32_t marker, std::string* text, double* value) const override;
    uint32_t Property(PropCall& call) override;  // see graphs/GraphProperties.h
    uint32_t Method(MethodCall& call) override;  // see GraphMethods.cpp
    uint32_t Message(int32_t code, ObjMessage& message) override;
    int32_t RefClass() const override;

    bool IsChart() const { return IsChartType(graphType); }
};

// Makes missing records, with default values.
MgErr EnsureGraphData(StdGraph* graph);
MgErr EnsureIntensityData(StdGraph* graph);
