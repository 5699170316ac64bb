// What the user is told once when memory has run out somewhere: not inside the failure, but when the UI thread gets to
// it.
#pragma once
#include <cstddef>
#include <cstdint>

class IServiceObject;
IServiceObject* GetMemFullInfoStringsService();  // from here on, failures are noticed

enum MemFullText : int32_t {
    kMemFullInGeneral = 0,
    kMemFullLoading = 1,
    kMemFullSaving = 2,
    kMemFullProbe = 3,
    kMemFullAdding = 4,
    kMemFullDrawing = 5
};
bool MemFullPending(size_t* wanted = nullptr);  // wanted: how much the first failure since the last notice was for
void ClearMemFullNotice();                      // by who has found another way
void MMShowMemFullInfo(int32_t text);           // when there is one pending
