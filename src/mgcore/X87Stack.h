// Extended-precision routines for compiled code that keeps its numbers on the floating-point unit's register stack:
// they replace their operands there by their results, and change nothing else but the flags, rax and r11. A complex
// number has its real part on top.
#pragma once

extern "C" {
// one operand
void X87StackSinh();
void X87StackCosh();
void X87StackTanh();
void X87StackAsinh();
void X87StackAcosh();
void X87StackAtanh();
void X87StackLnp1();
void X87StackPow();  // base on top, exponent below
// one complex operand
void X87StackCAcos();
void X87StackCAcosh();
void X87StackCAsin();
void X87StackCAsinh();
void X87StackCAtan();
void X87StackCAtanh();
void X87StackCRecip();
void X87StackCSinc();
void X87StackCCot();
void X87StackCTan();
void X87StackCTanh();
void X87StackCCos();
void X87StackCCosh();
void X87StackCDiv();  // the divisor on top
void X87StackCSin();
void X87StackCSinCos();  // leaves the cosine on top and the sine below
void X87StackCSinh();
}
