// A panel that shows what its VI has logged, one record at a time. Its toolbar browses the log meanwhile:
//
//     enter | leave | mark for deletion | up and down | number | how many there are, and when this one was written
//
// Leaving the mode, or the menu, deletes the marked records. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;
class VirtualInstrument;

bool IsRetrieving(const VirtualInstrument& vi);
void StartRetrieval(VirtualInstrument& vi);  // the user is told when there is nothing to show
void EndRetrieval(VirtualInstrument& vi);
void DropRetrieval(ObjectHeap* heap);                    // its window has gone: nobody is asked, nothing is deleted
void ShowRecord(VirtualInstrument& vi, int32_t record);  // pinned
int32_t RetrievedRecord(const VirtualInstrument& vi);    // -1: it shows none
void MarkRecord(VirtualInstrument& vi, bool isMarked);   // the one that shows
bool AnyRecordMarked(const VirtualInstrument& vi);
void PurgeMarkedRecords(VirtualInstrument& vi);
void ChangeLogFile(VirtualInstrument& vi);  // asks the user for another one

// The toolbar, whose buttons lie in the band. False: the panel doesn't show records, and it is the usual one.
bool DrawRetrievalBar(ObjectHeap* heap, const Rect& band);
bool RetrievalMouseDown(ObjectHeap* heap, const Rect& band, const WEvent& event);
// What is typed is the number of a record, unless a control has the focus. Other keys are no use then: nobody on the
// panel gets them.
enum class RecordKey { kForPanel, kTaken, kRefused };
RecordKey RetrievalKey(ObjectHeap* heap, const WEvent& key);
