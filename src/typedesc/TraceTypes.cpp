/*
 * Builds the types of tracing data on request and keeps each in a static holder of its function.
 * The records are described as text for TypeFromText; the other types are put together from them,
 * as arrays or as elements of a larger cluster. A getter calls those of its parts, so callers can
 * use them in any order.
 */
#include "typedesc/TraceTypes.h"

#include "tdcore/QualifiedName.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "typedesc/TypeText.h"

// The name is set on a copy, as the type passed in may be interned and shared with others. The
// result is null if the name or the attribute can't be set.
static TDImpPtr AsTypedef(const TDImpPtr& type, const char* file) {
    QualifiedName name;
    if (name.Insert(std::string(file), 0)) return {};
    const TDImpPtr copy = type.StrippedCopy();
    return copy.SetTypedefAttr(MakeTypedefAttr(name, 0)) ? TDImpPtr() : copy.Canonical();
}

// Makes an array of one dimension; the element keeps its own name, such as "traceEvent".
static TDImpPtr ArrayOf(const TDImpPtr& element) {
    return MakeArrayTD(1, element).Canonical();
}

const TDImpPtr& GetTraceEventTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        return TypeFromText(R"(cluster {
            time "timestamp", u16 "eventType", u16 "eventSubType", u32 "callChainID", u32 "dataSpaceID", u16 "threadID",
            u16 "cpuID", string "userString",
            cluster { u32 "a", u32 "b", u32 "c", u32 "d", u32 "e", u32 "f", u32 "g" } "other"
        } "traceEvent")");
    });
}

const TDImpPtr& GetDataSpaceMapTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        return TypeFromText(
            R"(cluster { u32 "dataSpaceID", cluster { string "name", path "path" } "vi" } "dataSpaceMap")");
    });
}

const TDImpPtr& GetCallChainMapTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        return TypeFromText(
            R"(cluster { u32 "chainID", cluster { u32 "dataSpaceID", u32 "callerChainID" } "vi" } "callChainMap")");
    });
}

const TDImpPtr& GetTraceDataTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        // Elements are appended from left to right, so the events are element 1, counted from 0,
        // and the flag is the last one. Inserting one shifts those behind it for code that goes by
        // position.
        return (MakeClusterTD("trace data")
                << MakeStringTD("AppInstanceName") << MakeArrayTD(1, GetTraceEventTDR(), "Event Data")
                << MakeArrayTD(1, GetDataSpaceMapTDR(), "dsLegend")
                << MakeArrayTD(1, GetCallChainMapTDR(), "callChainTable") << MakeBooleanTD("Overflowed?"))
            .Canonical();
    });
}

const TDImpPtr& GetTraceOptionsTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        // The raw string needs the delimiter "type": the element names that end in a parenthesis
        // are followed by a quote, which would end a plain raw string there.
        return AsTypedef(TypeFromText(R"type(cluster {
            bool "event structure", bool "show timeout events", bool "queues and notifiers", bool "user string",
            bool "vi execution (high level)", bool "vi execution (low level)", bool "reference leaks",
            bool "unhandled error I/O", bool "memory", i32 "memory threshold"
        } "options")type"),
                         "QXKWTEventTracingOptions.ctl");
    });
}

const TDImpPtr& GetTraceMasterClusterArrayTDR() {
    static StaticTDR holder;
    // The typedef belongs to the array, not to the cluster that is its element.
    return holder.Get([] { return AsTypedef(ArrayOf(GetTraceDataTDR()), "QXKWTMasterClusterArray.ctl"); });
}
const TDImpPtr& GetTraceEventBufferTDR() {
    static StaticTDR holder;
    return holder.Get([] { return ArrayOf(GetTraceEventTDR()); });
}
const TDImpPtr& GetTraceDSLegendTDR() {
    static StaticTDR holder;
    return holder.Get([] { return ArrayOf(GetDataSpaceMapTDR()); });
}
const TDImpPtr& GetTraceCallChainTableTDR() {
    static StaticTDR holder;
    return holder.Get([] { return ArrayOf(GetCallChainMapTDR()); });
}
