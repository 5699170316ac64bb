// What the import of texts asks of the layer that shows panels on other machines.
#pragma once

class BasicObject;

// Notes that the texts of an object aren't those of its file any more, for viewers who come later.
void NoteTextsForViewers(const BasicObject& object);
