// The colours along a scale: a bar beside a straight one, a ring along the arc of a circular one.
#pragma once

class Cosmetic;
class Scale;

void DrawColorRamp(const Scale* scale, const Cosmetic* ramp);
