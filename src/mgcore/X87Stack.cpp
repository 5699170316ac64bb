#include "mgcore/X87Stack.h"

#include <cmath>
#include <complex>
#include <cstddef>

#include "mgcore/X87.h"

// The number of registers that a routine takes and leaves, and the function that computes them; registers[0] is the top
// of the stack.
struct StackRoutine {
    void (*compute)(long double* registers);
    int32_t operands;
    int32_t results;
};
static_assert(offsetof(StackRoutine, operands) == 8 && offsetof(StackRoutine, results) == 12);

// Calls the routine that r11 points to. The operands are taken off the stack first; then the caller's registers are
// saved (FXSAVE has those of the unit and xmm0 to xmm15), so that the C library finds an empty unit and may change
// everything.
//
//     rsp + 0    state of the unit, 512 bytes
//     rsp + 512  four registers of 16 bytes
asm(R"(
    .text
    .type X87StackCall, @function
X87StackCall:
    push %rbp
    mov %rsp, %rbp
    push %rbx
    push %rcx
    push %rdx
    push %rsi
    push %rdi
    push %r8
    push %r9
    push %r10
    sub $576, %rsp
    and $-64, %rsp
    mov %r11, %rbx
    lea 512(%rsp), %rdi
    mov 8(%rbx), %ecx
1:  fstpt (%rdi)
    add $16, %rdi
    dec %ecx
    jnz 1b
    fxsave64 (%rsp)
    fninit
    lea 512(%rsp), %rdi
    call *(%rbx)
    fxrstor64 (%rsp)
    mov 12(%rbx), %ecx
    shl $4, %ecx
2:  sub $16, %ecx
    fldt 512(%rsp, %rcx)
    jnz 2b
    lea -64(%rbp), %rsp
    pop %r10
    pop %r9
    pop %r8
    pop %rdi
    pop %rsi
    pop %rdx
    pop %rcx
    pop %rbx
    pop %rbp
    ret
    .size X87StackCall, . - X87StackCall
)");

#define STACK_ROUTINE(name, operands, results, statement)                                  \
    static void Compute##name(long double* st) { statement; }                              \
    extern "C" {                                                                           \
    extern const StackRoutine kX87Stack##name;                                             \
    const StackRoutine kX87Stack##name = {Compute##name, operands, results};               \
    }                                                                                      \
    asm(".text\n.globl X87Stack" #name "\n.hidden X87Stack" #name "\n.type X87Stack" #name \
        ", @function\n"                                                                    \
        "X87Stack" #name ": lea kX87Stack" #name                                           \
        "(%rip), %r11\njmp X87StackCall\n"                                                 \
        ".size X87Stack" #name ", . - X87Stack" #name "\n");

#define REAL(name, expression) STACK_ROUTINE(name, 1, 1, st[0] = expression)
#define COMPLEX(name, expression) STACK_ROUTINE(name, 2, 2, Put(st, expression))

using Complex = std::complex<long double>;
static Complex Z(const long double* st) { return {st[0], st[1]}; }
static ExtendedPair Pair(const long double* st) { return {st[0], st[1]}; }
static void Put(long double* st, const Complex& z) { st[0] = z.real(), st[1] = z.imag(); }
static void Put(long double* st, const ExtendedPair& z) { st[0] = z.re, st[1] = z.im; }

REAL(Sinh, std::sinh(st[0]))
REAL(Cosh, std::cosh(st[0]))
REAL(Tanh, std::tanh(st[0]))
REAL(Asinh, X87Asinh(st[0]))
REAL(Acosh, X87Acosh(st[0]))
REAL(Atanh, X87Atanh(st[0]))
REAL(Lnp1, std::log1p(st[0]))
STACK_ROUTINE(Pow, 2, 1, st[0] = X87Pow(st[0], st[1]))

COMPLEX(CAcos, std::acos(Z(st)))
COMPLEX(CAcosh, X87CAcosh(Pair(st)))
COMPLEX(CAsin, std::asin(Z(st)))
COMPLEX(CAsinh, std::asinh(Z(st)))
COMPLEX(CAtan, X87CAtan(Pair(st)))
COMPLEX(CAtanh, std::atanh(Z(st)))
COMPLEX(CRecip, X87CRecip(Pair(st)))
COMPLEX(CSinc, X87CSinc(Pair(st)))
COMPLEX(CCot, X87CRecip((Put(st, std::tan(Z(st))), Pair(st))))
COMPLEX(CTan, std::tan(Z(st)))
COMPLEX(CTanh, std::tanh(Z(st)))
COMPLEX(CCos, std::cos(Z(st)))
COMPLEX(CCosh, std::cosh(Z(st)))
COMPLEX(CSin, std::sin(Z(st)))
COMPLEX(CSinh, std::sinh(Z(st)))
STACK_ROUTINE(CDiv, 4, 2, Put(st, X87CDiv(Pair(st + 2), Pair(st))))
STACK_ROUTINE(CSinCos, 2, 4, Put(st + 2, std::sin(Z(st))); Put(st, std::cos(Z(st))))
