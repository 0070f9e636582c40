/* A PS-X EXE straight from the linker: 2048 bytes of header, then what goes into RAM. */
ENTRY(_start)

SECTIONS
{
    .header 0x8000F800 :
    {
        LONG(0x582D5350) LONG(0x45584520)   /* "PS-X EXE" */
        LONG(0) LONG(0)
        LONG(_start) LONG(0)                /* entry point, gp */
        LONG(__text_begin) LONG(__text_end - __text_begin)
        LONG(0) LONG(0)
        LONG(__bss_begin) LONG(__bss_end - __bss_begin)
        LONG(0x801FFFF0) LONG(0)            /* stack */
        . = 0x800;
    }
    .text 0x80010000 :
    {
        __text_begin = .;
        *(.text.start) *(.text .text.*)
        *(.rodata .rodata.*)
        *(.data .data.*)
        . = ALIGN(2048);
        __text_end = .;
    }
    .bss (NOLOAD) :
    {
        __bss_begin = .;
        *(.bss .bss.* COMMON)
        . = ALIGN(4);
        __bss_end = .;
    }
    /DISCARD/ : { *(*) }
}
