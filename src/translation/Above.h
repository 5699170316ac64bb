// What the import of texts asks of the layer that shows panels on other machines.
#pragma once

class BasicObject;

// Tells viewers the texts of an object, which aren't those of its file any more, also those who come later.
void TellViewersOfTexts(const BasicObject& object);
