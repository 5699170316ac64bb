// Opens documents that the user names when he starts the application, or chooses on a desktop or in a menu. For the UI
// thread.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class PathRef;
struct WEvent;

enum DocumentMode : uint16_t {
    kPrintDocument = 1,
    kNewFromDocument = 8,  // the template stays closed: a copy with a name of its own opens
    kOnlyOfferDocument = 16,
};

// Completes a relative path that the user has given: in the working folder, or else in that of the libraries. When the
// file is in neither, the working folder is meant.
PathRef WithFolder(const PathRef& path);

// Files of types that the engine doesn't know are offered to programs that have registered for that event. Error
// kErrNotSupported: nobody opens the file. The user has been told, except with kOnlyOfferDocument.
MgErr OpenDocument(const PathRef& path, uint64_t context, uint16_t mode);

// Opens the VIs that begin the programs of an archive, or of a built application's file. Error kErrNotFound: there are
// none.
MgErr OpenTopLevelVIs(const PathRef& archive, uint64_t context, uint16_t mode);

// Opens the VI with which a built application tells about itself: its name in the file begins with "About". False when
// there is none.
bool OpenOwnAboutVI();

// Handles the event weOpenDoc. Its words: a Path, which belongs to the event; the mode in the low 16 bits, and -2 above
// them for no progress window; a context, or 0 for the application's own.
void OpenDocumentEvent(WEvent* event);
// Opens documents that the user has chosen together. When he cancels one, the rest stays closed.
MgErr PostOpenDocuments(const std::vector<PathRef>& paths, uint64_t context);
// The first error among the documents that the application was started with. What its user opens later is told to him
// alone.
MgErr TakeDocumentError();
void LeaveDocumentsToUser();  // the start is over
