/* All of it in one piece, for any address. In front stand the places that makevi needs. */
ENTRY(InitCode)
SECTIONS {
    . = 0;
    .code : {
        LONG(InitCode) LONG(gRoutines) LONG(gChart) LONG(gCallee)
        *(.text .text.* .rodata .rodata.*)
        . = ALIGN(16);
        *(.data .data.* .bss .bss.* COMMON)
        LONG(0)
    }
    /DISCARD/ : { *(.comment .note* .eh_frame* .debug*) }
}
