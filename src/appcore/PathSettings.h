// What paths and files take from the application.
#pragma once

// The texts for a path that is none or too long, the file types that extensions stand for, and the path switches. Comes
// after the application's texts are open.
void SetUpPaths();
