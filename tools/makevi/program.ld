/* All of it in one piece, for any address. In front stand the places that makevi needs. */
ENTRY(InitCode)
SECTIONS {
    . = 0;
    gBlock = .;
    .code : {
        LONG(InitCode) LONG(gRoutines) LONG(gChart) LONG(gCallee)
        *(.text .text.* .rodata .rodata.*)
        . = ALIGN(16);
        *(.data .data.* .bss .bss.* COMMON)
    }
    .rela.dyn : {
        gFirstPointer = .;
        *(.rela .rela.*)
        gPointersEnd = .;
        LONG(0)
    }
    .linker : { *(.dynamic .dynsym .dynstr .hash .gnu.hash .got .got.plt .plt .interp .gnu.version*) }
    /DISCARD/ : { *(.comment .note* .eh_frame* .debug*) }
}
