// The words with which the process was started. They are set once at start-up, and then read without locks.
#pragma once
#include "mgcore/MgTypes.h"

// Stores the words without copying them. The words before the first "--" are for the engine; the program's user gets
// its name and the words behind. kErrBadArg without words or when some are stored already, kErrNotSupported in a
// real-time application, which has none.
MgErr SetCommandLine(int32_t count, char** words);
void SetAllArgsToUser(bool on);  // call it before the words are set: the user gets all words, the engine none
void GetAppArgs(int32_t* count, char*** words);
void GetUserArgs(int32_t* count, char*** words);
MgErr ClearCommandLine();

// The preference file that the host asks for, or else the one behind the last "-pref" among the engine's words; null
// when there is none. The path is copied; null forgets it.
MgErr SetPrefFilePath(const char* path);
const char* GetPrefFilePath();
const char* GetTypedPrefFilePath();  // the one behind "-pref" alone

// Whether the word is an option of the managers, and no document to open. *index moves over the option's own word.
bool IsManagerOption(const char* word, int32_t* index);
