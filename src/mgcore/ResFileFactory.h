// Opens and makes resource files. Read-only ".rsc" files, which hold the engine's texts, are opened once and shared by
// everybody who opens them. The caller deletes a file after closing it, unless Close answers 10: then others use it
// still.
#pragma once
#include "mgcore/Path.h"

class QXResFile;
class ResFile;

class ResFileFactory {
public:
    static MgErr Start();  // reads the settings
    static void Stop();

    // type and creator may be null; for a file that is shared already they stay 0
    static MgErr ROpenFile(Path path, uint32_t permission, ResFile** file, uint32_t* type, uint32_t* creator);
    static MgErr ROpenFileNoCache(UHandle image, uint32_t permission, ResFile** file, uint32_t* type,
                                  uint32_t* creator);
    static MgErr ROpenFileOrApp(Path path, uint32_t permission, ResFile** file);
    static MgErr RCreateMemFile(uint32_t creator, uint32_t type, ResFile** file);
    static MgErr RCreateFile(Path path, bool replace, uint32_t creator, uint32_t type, uint32_t permissions);
    static MgErr RGetFileTypeCreator(Path path, uint32_t* type, uint32_t* creator);
    static MgErr RGetModDate(Path path, uint32_t* date, int32_t* readOnly);

    static MgErr EndSharing(const QXResFile* file);  // counts one user less; kErrDuplicatePath when there are others
};
