// Tells the user once that memory has run out. The notice isn't shown at the failure itself, but later, by the UI
// thread.
#pragma once
#include <cstddef>
#include <cstdint>

class IServiceObject;
IServiceObject* GetMemFullInfoStringsService();  // notices failures from its start on

enum MemFullText : int32_t {
    kMemFullInGeneral = 0,
    kMemFullLoading = 1,
    kMemFullSaving = 2,
    kMemFullProbe = 3,
    kMemFullAdding = 4,
    kMemFullDrawing = 5
};
// wanted: the size of the first failed request since the last notice.
bool MemFullPending(size_t* wanted = nullptr);
void ClearMemFullNotice();             // for callers that have managed without the memory
void MMShowMemFullInfo(int32_t text);  // shows the notice, if one is pending
