// Shows the logged data of a VI on its panel, one record at a time. Meanwhile the toolbar browses the log:
//
//     enter | leave | mark for deletion | up and down | number | how many there are, and when this one was written
//
// Leaving the mode, or the menu, deletes the marked records. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;
class VirtualInstrument;

bool IsRetrieving(const VirtualInstrument& vi);
void StartRetrieval(VirtualInstrument& vi);  // tells the user when the log is empty
void EndRetrieval(VirtualInstrument& vi);
void DropRetrieval(ObjectHeap* heap);                    // the window has gone: nobody is asked, and nothing deleted
void ShowRecord(VirtualInstrument& vi, int32_t record);  // numbers beyond the log show its first or last record
int32_t RetrievedRecord(const VirtualInstrument& vi);    // -1: the panel shows no record
void MarkRecord(VirtualInstrument& vi, bool isMarked);   // marks the record that is shown for deletion
bool AnyRecordMarked(const VirtualInstrument& vi);
void PurgeMarkedRecords(VirtualInstrument& vi);
void ChangeLogFile(VirtualInstrument& vi);  // asks the user for another file

// Draws the toolbar, whose buttons lie in the band. False: the panel shows no records, and has its usual toolbar.
bool DrawRetrievalBar(ObjectHeap* heap, const Rect& band);
bool RetrievalMouseDown(ObjectHeap* heap, const Rect& band, const WEvent& event);
// Keys are for the number box, unless a control has the focus. Keys that the box can't use are refused, so that they
// don't operate the panel.
enum class RecordKey { kForPanel, kTaken, kRefused };
RecordKey RetrievalKey(ObjectHeap* heap, const WEvent& key);
