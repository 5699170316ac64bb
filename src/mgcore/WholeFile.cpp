/*
 * Writes all bytes to a replacement for the file and calls Finish only when everything has been
 * written.
 */
#include "mgcore/WholeFile.h"

#include <unistd.h>

#include <cerrno>

#include "mgcore/FileManager.h"
#include "mgcore/FileReplacement.h"

MgErr WriteWholeFile(const std::string& name, std::string_view bytes, const uint32_t* permissions) {
    FileReplacement replacement;
    if (const MgErr err = replacement.Begin(name, FGetDefPerm(0666))) return err;
    while (!bytes.empty()) {
        const ssize_t count = write(replacement.Descriptor(), bytes.data(), bytes.size());
        // An interrupted call wrote nothing and is repeated; after a partial write the loop goes
        // on with the rest.
        if (count < 0 && errno == EINTR) continue;
        // A count of 0 is an error too, or the loop might never end.
        if (count <= 0) return ErrnoToMgErr(-1);
        bytes.remove_prefix(static_cast<size_t>(count));
    }
    if (permissions) replacement.SetPermissions(*permissions & 0777);
    return replacement.Finish();
}
