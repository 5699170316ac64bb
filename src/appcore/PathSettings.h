// What the application sets for paths and files.
#pragma once

// Sets the texts for a path that is none or too long, the file types that extensions stand for, and the path switches.
// Call it when the application's texts are open.
void SetUpPaths();
