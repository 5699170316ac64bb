// Documents that the user opens: with the words that start the application, from a desktop, or in a menu. For the UI
// thread.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class PathRef;
struct WEvent;

enum DocumentMode : uint16_t {
    kPrintDocument = 1,
    kNewFromDocument = 8,  // a template stays as it is: what opens is a copy with a name of its own
    kOnlyOfferDocument = 16,
};

// Files of types that the engine doesn't know are offered to programs that have registered for that event. 53: nobody
// opens it, and the user has been told, but with kOnlyOfferDocument.
MgErr OpenDocument(const PathRef& path, uint64_t context, uint16_t mode);

// Of an archive, or of the file of a built application: the programs that begin it. 7: there is none.
MgErr OpenTopLevelVIs(const PathRef& archive, uint64_t context, uint16_t mode);

// A built application may tell about itself: with a VI in its file whose name begins with "About". False without one.
bool OpenOwnAboutVI();

// The event weOpenDoc: a Path, which belongs to the event; the mode in the low 16 bits of the next word, and -2 above
// for no progress window; a context, or 0 for that of the application.
void OpenDocumentEvent(WEvent* event);
// Those that the user has chosen together: once he cancels one, the rest stays closed.
MgErr PostOpenDocuments(const std::vector<PathRef>& paths, uint64_t context);
MgErr TakeDocumentError();  // the first of those events since the last call; 0 when one has opened a document
