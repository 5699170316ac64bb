// Extended-precision arithmetic on the register stack of the floating-point unit.
#pragma once

void X87InitPowersOfTen();  // once at start-up, before any conversion between decimal text and extended numbers
