// The words that the process was started with. Written once at start-up, read afterwards without locks.
#pragma once
#include "mgcore/MgTypes.h"

// The words before the first "--" are the engine's own. The program's user gets its name and the words behind. Borrows
// the words. 1 without words or when some are stored already, 53 in a real-time application, which has none.
MgErr SetCommandLine(int32_t count, char** words);
void SetAllArgsToUser(bool on);  // before the words are set: the engine gets none, the user all
void GetAppArgs(int32_t* count, char*** words);
void GetUserArgs(int32_t* count, char*** words);
MgErr ClearCommandLine();

// The preference file that the host asks for, or else the one behind the last "-pref" among the engine's words; null
// when there is none. The path is copied; null forgets it.
MgErr SetPrefFilePath(const char* path);
const char* GetPrefFilePath();

// Whether the word is an option of the managers and no document to open; skips the word that belongs to it.
bool IsManagerOption(const char* word, int32_t* index);
