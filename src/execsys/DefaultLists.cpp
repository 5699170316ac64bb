/*
 * Fills the data space of a program with its first values, either from bytes that were saved with
 * the program or from another instance of it. Both ways go through ForEachDefault, which decodes
 * the list, checks type and place, and hands each value to a visitor that reads or copies it. An
 * error ends the walk, and values already written stay. MarkWhenAnswered stands apart: it calls
 * into an object's function table and notes the answer on the element.
 */
#include "execsys/DefaultLists.h"

#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "tdcore/QXData.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"

// Calls visit(type, offset) for each value in the list.
template <class Visit>
static MgErr ForEachDefault(const DSHeader* program, const uint32_t* list, int32_t count, Visit visit) {
    constexpr uint32_t kHasElement = 0x80000000;
    const DSTM* const types = program->typeMap;
    if (!types || !list) return kErrBadArg;
    for (int32_t i = 0; i < count; i++) {
        uint32_t offset = *list++;
        // 0x80000003 means type 3, with a third word to follow.
        const uint32_t word = *list++, index = word & ~kHasElement;
        if (index >= types->Count()) return kErrBadArg;
        TDImpPtr type = types->Get(index).type;
        if (word & kHasElement) {
            // Read before any check, so that the list stays in step when the entry is skipped.
            const uint32_t element = *list++;
            if (!type.IsCluster() || element >= type.NumElts()) {
                DbgMsg(kDWarn) << "bad subElt";
                continue;
            }
            offset += type.EltOffset(element);
            type = TDImpPtr(GetEltTDR(type, element));
        }
        // The range is checked before the visitor writes there.
        if (!program->dataSpace->Holds(offset, type.DataSize())) return kErrBadArg;
        if (const MgErr err = visit(type, offset)) return err;
    }
    return kErrNone;
}

MgErr UnflattenDefaultList(DSHeader* program, const uint8_t* saved, uint32_t size, uint32_t version,
                           const uint32_t* list, int32_t count) {
    MemInputBuf bytes(saved, size);
    QXDataReader reader(&bytes, version, DataSpaceContext(program), GetSwappingEndianizer());
    return ForEachDefault(program, list, count, [&](const TDImpPtr& type, uint32_t offset) {
        MgErr err = kErrNone;
        type.ReadData(reader, reinterpret_cast<uint8_t*>(program) + offset, 1, &err);
        return err ? err : reader.Status();
    });
}

MgErr CopyDefaultList(DSHeader* program, DataSpace* from, const uint32_t* list, int32_t count) {
    // With the same type map, the list's type indexes mean the same in both instances.
    if (!from || from->Header()->typeMap != program->typeMap) return kErrBadArg;
    const auto* const source = reinterpret_cast<const uint8_t*>(from->Header());
    return ForEachDefault(program, list, count, [&](const TDImpPtr& type, uint32_t offset) {
        if (!from->Holds(offset, type.DataSize())) return MgErr{kErrBadArg};
        return type.CopyData(source + offset, reinterpret_cast<uint8_t*>(program) + offset, 0,
                             DataSpaceContext(program));
    });
}

int32_t UsualDefaults() {
    return 1;
}

int32_t MarkWhenAnswered(void* object, QE* element, int32_t expected) {
    constexpr size_t kAsk = 30;  // the operation's index in the object's table
    using Ask = int32_t(void* object, QE* element, int32_t argument);
    element->mark = 0;
    const int32_t answer = (*static_cast<Ask***>(object))[kAsk](object, element, 1);
    // The mark stays 0 if the element is no longer current in its context after the call.
    if (answer == expected && element->context && element->context->currentElement == element) element->mark = 1;
    return answer;
}
