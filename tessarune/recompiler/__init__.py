"""Translates guest machine code into C units for the runtime.

The road of one run: `project` reads the configuration and finds the code (`disc`, `executable`),
`discovery` follows it, `functions` divides it into functions and blocks, `emitter` writes each
function as C, and the `*_unit` modules add the tables by which the runtime finds the functions.
"""
