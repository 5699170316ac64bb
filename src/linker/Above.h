// What closing asks of the floors above.
#pragma once

class LinkObj;

// A class of which there are values still: it stays when all that used it has gone, but not what it uses itself.
bool IsKeptForValues(const LinkObj& object);
